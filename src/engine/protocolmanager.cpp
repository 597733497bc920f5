/*
 * Picks the protocol version of a connection and keeps the object that speaks it. A connection
 * starts with the object of its highest enabled version. When the peer's version is known, it is
 * matched against the mask in the handle, the mask is narrowed to the one agreed bit, and the
 * object is swapped if its class differs. Replaced objects move to a list, whose length also
 * limits the swaps that an agreed version can cause. If nothing matches, the peer is told and an
 * exception is thrown.
 */
#include "engine/protocolmanager.h"

#include <algorithm>
#include <optional>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "codec/tls/extensions.h"
#include "codec/tls/handshake.h"
#include "codec/tls13/extensions.h"
#include "engine/alerts.h"
#include "record/v2clear.h"
#include "state/connection.h"
#include "state/environment/hellos.h"

namespace {

struct Version {
    std::uint32_t bit;
    ProtocolVersion version;
};

// Highest first: the order in which a version is chosen.
// clang-format off
constexpr Version versions[] = {
    {ProtocolMask::TLSV13, {3, 4}},
    {ProtocolMask::TLSV12, {3, 3}},
    {ProtocolMask::TLSV11, {3, 2}},
    {ProtocolMask::TLSV10, {3, 1}},
    {ProtocolMask::SSLV3, {3, 0}},
    {ProtocolMask::SSLV2, {2, 0}},
};
// clang-format on

// A server chooses its highest version up to the offered one. A client accepts only the version that the server names.
const Version* findAgreedVersion(const SSLHandle& handle, ProtocolVersion offered) {
    if (handle.isServer && offered.major > 3)
        offered.major = 3;  // a client of some later protocol: answer with the best that this side knows
    // TLS 1.3 and SSL 2.0 are never agreed here, even if enabled. A server with TLS 1.3 and 1.2
    // that is offered {3, 4} therefore settles on {3, 3}.
    const std::uint32_t mask = handle.enabledProtocols & ~(ProtocolMask::TLSV13 | ProtocolMask::SSLV2);
    const auto found = std::ranges::find_if(versions, [&](const Version& ours) {
        // With TLS 1.2 and 1.0 enabled and {3, 2} offered, a server skips {3, 3} as too high and
        // takes {3, 1}. A client finds nothing, because {3, 2} itself is not enabled.
        return (mask & ours.bit) != 0 && (handle.isServer ? !(offered < ours.version) : offered == ours.version);
    });
    return found != std::end(versions) ? found : nullptr;
}

}  // namespace

std::shared_ptr<SSLProtocolManager> SSLProtocolManager::Create(SSLHandle* handle, Maker make) {
    // The constructor is protected, so std::make_shared cannot reach it. The manager has to exist
    // before its first protocol object, which receives a pointer to it.
    std::shared_ptr<SSLProtocolManager> manager(new SSLProtocolManager(handle, make));
    manager->d_protocol = manager->makeProtocol(handle->enabledProtocols);
    if (!manager->d_protocol && (handle->enabledProtocols & ProtocolMask::anyDTLS) == 0)  // DTLS creates its object later
        throwError<ZVTSSLException>(ZVT_ERROR_NO_CIPHERS, "No protocol could be enabled");
    return manager;
}

// The table is sorted from high to low, so the first enabled bit is the highest version. Unlike
// the agreement on a hello, this also considers TLS 1.3 and SSL 2.0. Returns null if the mask has
// none of the bits in the table, as with DTLS alone.
std::shared_ptr<SSLProtocol> SSLProtocolManager::makeProtocol(std::uint32_t protocolMask) {
    for (const Version& candidate : versions) {
        if (protocolMask & candidate.bit)
            return d_make(candidate.bit, d_handle, this);
    }
    return nullptr;
}

SSLProtocol& SSLProtocolManager::current() const {
    if (!d_protocol)
        throwError(ZVTError::invalidPointer, "Attempting to use invalid object pointer");
    return *d_protocol;
}

void SSLProtocolManager::resetInitialProtocol(std::uint32_t protocolMask) {
    std::shared_ptr<SSLProtocol> protocol = makeProtocol(protocolMask);
    // Checked before the exchange, so that a failure leaves the current object in place.
    if (!protocol)
        throwError<ZVTSSLException>(ZVT_ERROR_NO_CIPHERS, "No protccol could be enabled");
    d_retired.push_back(std::exchange(d_protocol, std::move(protocol)));
}

void SSLProtocolManager::standBy(std::shared_ptr<SSLProtocol> protocol, SSLV2Engine& engine) {
    d_sslv2Protocol = std::move(protocol);
    d_sslv2 = &engine;
}

SSLV2Engine* SSLProtocolManager::getSSLV2Engine() const {
    // Once setProtocol has narrowed the mask to another version, the SSL 2.0 bit is gone and this
    // returns null, although the object is still kept.
    return (d_handle->enabledProtocols & ProtocolMask::SSLV2) != 0 ? d_sslv2 : nullptr;
}

bool SSLProtocolManager::knowsLaterVersion(ProtocolVersion offered) const {
    return findAgreedVersion(*d_handle, offered) != nullptr;
}

// Needs an earlier standBy, because the engine pointer is dereferenced without a check.
SSLV2Engine& SSLProtocolManager::changeToSSLV2() {
    d_handle->version = {2, 0};
    d_handle->enabledProtocols = ProtocolMask::SSLV2;
    d_retired.push_back(std::exchange(d_protocol, d_sslv2Protocol));
    return *d_sslv2;
}

int SSLProtocolManager::setProtocol(ProtocolVersion offered) {
    if (const Version* const agreed = findAgreedVersion(*d_handle, offered)) {
        d_handle->version = agreed->version;
        // From now on the mask has a single bit, so a later hello can agree only on this version
        // unless the mask is set anew.
        d_handle->enabledProtocols = agreed->bit;
        pushProtocol(d_make(agreed->bit, d_handle, this));
        return 0;
    }

    if (d_handle->isServer)
        d_handle->handshakeBuffer.append(d_handle->recordLength, d_handle->recordData);
    refuseVersion(offered);
}

void SSLProtocolManager::refuseVersion(ProtocolVersion offered) {
    const std::uint32_t mask = d_handle->enabledProtocols;
    traceMessage([&](std::ostream& out) {
        // std::hex stays in effect for the rest of the stream, so the mask is printed in
        // hexadecimal too. Version {3, 1} appears as 31.
        out << "Version mis-match, receiving " << std::hex << int(offered.major) << int(offered.minor) << " but only support (mask) " << mask;
    });
    if (offered.major == SSLV2Number::version && (mask & ProtocolMask::anyDTLS) == 0) {  // such a peer does not know alerts
        // Set before the error is sent, so the connection counts as failed even if sending throws.
        d_handle->hasFailed = true;
        sendV2Error(*d_handle, SSLV2ErrorCode::noCipher);
    } else {
        current().SendAlert(Alert::fatal, Alert::handshakeFailure);
    }
    throwError<ZVTSSLException>(Code::Engine::noCiphers, "no matching");
}

void SSLProtocolManager::pushProtocol(std::shared_ptr<SSLProtocol> protocol) {
    // An agreement on the version that is already running keeps the current object and drops the
    // new one. It does not count towards the limit below.
    if (d_protocol && d_protocol->getClassName() == protocol->getClassName()) {
        traceMessage("switching to same class");
        return;
    }
    d_retired.push_back(std::exchange(d_protocol, std::move(protocol)));
    // The exchange has already happened, so the new object sends the alert. With a limit of 3, the
    // fourth retired object ends the connection's attempt.
    if (getRetiredProtocolCount() > d_handle->connection->environment->hellos->retiredProtocolLimit) {
        traceMessage("too many renegotiations");
        current().SendAlert(Alert::fatal, Alert::handshakeFailure);
        throwError<ZVTSSLException>(Code::Engine::badMessage, "bad decode");
    }
}

// Decodes the current hello only to look for the extension. `version` is written only when true is
// returned.
bool SSLProtocolManager::getTLSSupportedVersionExtn(ProtocolVersion& version) {
    std::optional<SSLV3SingleExtension> extension;
    try {
        SSLV3Handshake message;
        d_handle->decodeCurrentRecord(message);
        SSLV3ClientHello hello;
        zvtsslData body(message.hs_body.getValue());
        hello.decode(body);
        for (unsigned i = 0; i < hello.extensions.list.count() && !extension; ++i) {
            if (hello.extensions.list.at(i).extension_type.get() == ExtensionType::supportedVersions)
                extension.emplace(hello.extensions.list.at(i));
        }
    } catch (const ZVTException&) {
        return false;  // the caller that processes the hello reports what is wrong with it
    }
    if (!extension)
        return false;
    TLSV13Extension_SupportedVersions_ClientHello offered;
    try {
        offered.assign(*extension);
    } catch (const ZVTException&) {
        // A hello that cannot be decoded is left to the caller, but a malformed extension is
        // answered with an alert right here.
        failWithAlert(current(), Alert::decodeError, Code::Engine::badPeer, "Supported versions badly formatted");
    }

    // The client's order decides, not ours. Check what the connection allows, because the handle's own mask may already be narrower.
    const std::uint32_t allowed = d_handle->connection->settings.protocolMask;
    // If the client lists {3, 4}, {3, 2}, {3, 3} and this side allows TLS 1.2 and 1.1, the first
    // entry is skipped and {3, 2} is chosen, although {3, 3} is higher. Entries that are not in
    // the table are skipped in the same way.
    for (const auto& entry : offered.versions) {
        const ProtocolVersion candidate{static_cast<std::uint8_t>(entry.major.get()), static_cast<std::uint8_t>(entry.minor.get())};
        const bool known = std::any_of(std::begin(versions), std::end(versions), [&](const Version& ours) {
            return ours.bit != ProtocolMask::TLSV13 && ours.bit != ProtocolMask::SSLV2 && (allowed & ours.bit) && ours.version == candidate;
        });
        if (known) {
            version = candidate;
            return true;
        }
    }
    d_handle->handshakeBuffer.append(d_handle->recordLength, d_handle->recordData);
    current().SendAlert(Alert::fatal, Alert::handshakeFailure);
    throwError<ZVTSSLException>(Code::Engine::noCiphers, "no matching protocols");
}
