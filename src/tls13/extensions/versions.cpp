// supported_versions: a client lists its versions, a server confirms TLS 1.3.

#include <algorithm>

#include "codec/codes.h"
#include "codec/numbers.h"
#include "tls13/extensions/processors.h"

namespace {

struct Version {
    std::uint32_t mask;
    unsigned minor;
};
// Each mask is tested against enabledProtocols, and minor follows major 3, so TLS 1.3 is {3, 4}.
// The newest version stands first, and getEnabledVersions keeps this order for the client's offer.
constexpr Version versions[] = {{ProtocolMask::TLSV13, 4}, {ProtocolMask::TLSV12, 3}, {ProtocolMask::TLSV11, 2}, {ProtocolMask::TLSV10, 1}};

}  // namespace

// Bits without a row in the table are ignored. The result may be empty: encode throws then, and
// decode finds no common version and refuses.
std::vector<TLSV13Version> getEnabledVersions(const SSLHandle& engine) {
    std::vector<TLSV13Version> enabled;
    for (const Version& version : versions) {
        if (engine.enabledProtocols & version.mask)
            enabled.emplace_back(3, version.minor);
    }
    return enabled;
}

void tls13ClientHelloSupportedVersions::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_SupportedVersions_ClientHello offer;
    for (const TLSV13Version& version : getEnabledVersions(engine))
        offer.versions.push_back(version);
    if (offer.versions.empty())
        throwError<ZVTSSLException>(Code::wrongState, "No supported version from the api.");
    write(extension, offer);
}

void tls13ClientHelloSupportedVersions::decode(TLSV13SingleExtension& extension) {
    const auto offer = read<TLSV13Extension_SupportedVersions_ClientHello>(extension);
    const std::vector<TLSV13Version> own = getEnabledVersions(engine);
    // Compares wire values, so a number unknown here matches nothing and is passed over.
    const auto isOwn = [&](const TLSV13Version& version) {
        return std::ranges::any_of(own, [&](const TLSV13Version& other) { return other.getValue() == version.getValue(); });
    };
    // TLS 1.3 is chosen wherever it is in the list: a client that has offered it treats any other answer as an attack.
    auto found = std::ranges::find_if(offer.versions,
                                      [&](const TLSV13Version& version) { return version.getValue() == WireVersion::TLS13 && isOwn(version); });
    // The version found now only separates a fallback from a refusal, as the exception below does
    // not carry it. With TLS 1.3 and 1.2 enabled, an offer of {3, 3} leads to the fallback, and
    // {3, 1} alone is refused.
    if (found == offer.versions.end())
        found = std::ranges::find_if(offer.versions, isOwn);
    if (found == offer.versions.end())
        refuse(Alert::protocolVersion, Code::unsupported);
    if (found->getValue() != WireVersion::TLS13)
        throwError<ZVTSSLException>(Code::fallbackSignal, "fallback");
    present = true;
}

void tls13ServerHelloSupportedVersions::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_SupportedVersions_ServerHello answer;
    // decode lets only TLS 1.3 pass, so the answer is a constant.
    answer.selected_version.set(3, 4);
    write(extension, answer);
}

void tls13ServerHelloSupportedVersions::decode(TLSV13SingleExtension& extension) {
    const auto answer = read<TLSV13Extension_SupportedVersions_ServerHello>(extension);
    // Older versions are negotiated without this extension, so any other value is illegal here.
    // engine.version is set only after this check.
    if (answer.selected_version.getValue() != WireVersion::TLS13)
        refuse(Alert::illegalParameter, Code::badMessage);
    engine.version = {3, 4};
    present = true;
}
