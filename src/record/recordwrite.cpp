#include "record/recordwrite.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "record/codes.h"
#include "record/keys.h"
#include "record/limits.h"
#include "record/protection.h"
#include "record/sending.h"
#include "record/socketio.h"
#include "state/connection.h"
#include "state/environment/records.h"

namespace {

constexpr unsigned recordHeaderLength = 5;

// Until the hellos have settled the version, records carry the highest enabled one.
ProtocolVersion getRecordVersion(const SSLHandle& shp) {
    return shp.version.major != 0 ? shp.version : getHighestV3Version(shp.enabledProtocols);
}

// SSLv3 and TLS 1.0 chain their CBC records, so an attacker knows the IV of a record before choosing its text. A short record in front prevents that.
enum class Protection { none, emptyRecord, oneByte };
Protection chooseProtection(const SSLHandle& shp, std::uint32_t length, std::uint8_t type) {
    const bool isChained = shp.write.cipherSpec.Cipher_Type == CipherSpec::block && shp.version.major == 3 && shp.version.minor <= 1;
    if (type != ContentType::applicationData || !isChained || length == 0)
        return Protection::none;
    switch (shp.connection->environment->records->cbcProtectionMethod) {
        case 1:
            return Protection::emptyRecord;
        case 2:
            return length > 1 ? Protection::oneByte : Protection::none;
        case 3: {
            if (length == 1)
                return Protection::none;
            const bool isFirst = shp.write.sequence == 1;  // right after Finished
            traceMessage(
                [&](std::ostream& out) { out << "ZVT_TLS_CBCPROTECTION_METHOD_DELAYEDONEBYTEFRAGMENT - " << (isFirst ? " first" : "not first"); });
            return isFirst ? Protection::none : Protection::oneByte;
        }
        default:
            return Protection::none;
    }
}

// Seals the next record of a write, and the short one in front of it if `protection` demands that. Returns the number of bytes sealed.
std::uint32_t sealNext(SSLHandle& shp, ZVTASNCBuffer rest, std::uint8_t type, Protection protection) {
    std::uint32_t done = 0;
    if (protection != Protection::none) {
        done = protection == Protection::oneByte ? 1 : 0;
        sealRecord(shp, rest.sub(0, done), type);
    }
    const std::uint32_t count = std::min(rest.getLength() - done, getRecordPlaintextLimit(shp));
    sealRecord(shp, rest.sub(done, count), type);
    return done + count;
}

RecordSealer makeDataSealer(SSLHandle& shp) {
    return [&shp](ZVTASNCBuffer rest, bool isFirst) {
        constexpr std::uint8_t type = ContentType::applicationData;
        return sealNext(shp, rest, type, isFirst ? chooseProtection(shp, rest.getLength(), type) : Protection::none);
    };
}

// `isMoreComing`: this side sends more before it needs an answer, so the record waits in the queue.
int deliver(SSLHandle& shp, std::uint8_t type, bool isMoreComing) {
    // Application data goes on during a renegotiation, so neither a full socket nor a broken one may stop the call that runs the renegotiation. The
    // next read tries again.
    if (shp.hasRenegotiated && isMoreComing)
        return 1;
    if (shp.hasRenegotiated && type == ContentType::handshake) {
        shp.output.isAwaited = shp.output.writeBlocked();
        sendAwaited(shp);
        return 1;
    }
    if (shp.isQueueingHandshakeFlight() && type != ContentType::applicationData)
        return shp.handshakeFlight.isReadyToSend() ? sendFlight(shp) : 1;
    return isMoreComing ? 1 : shp.output.drain(*shp.connection);
}

int writeAtOnce(SSLHandle& shp, ZVTASNCBuffer data, std::uint8_t type, bool isMoreComing) {
    if (shp.isQueueingHandshakeFlight())
        shp.handshakeFlight.examineMessage(data, type);
    Protection protection = chooseProtection(shp, data.getLength(), type);
    std::uint32_t position = 0;
    do {
        position += sealNext(shp, data.sub(position, data.getLength() - position), type, protection);
        protection = Protection::none;
    } while (position < data.getLength());
    const int result = deliver(shp, type, isMoreComing);
    if (result <= 0)
        traceMessage([&](std::ostream& out) { out << "SSL_WriteFragment error : " << result; }, ZVTTraceMask::failure);
    return result > 0 ? static_cast<int>(data.getLength()) : result;
}

// Whether the rest of the flight is still to come. In SSLv3, a client without a certificate says so with an alert.
bool isInsideFlight(ZVTASNCBuffer data, std::uint8_t type) {
    const bool isNoCertificate = type == ContentType::alert && data.getLength() == 2 && data[0] == Alert::warning && data[1] == Alert::noCertificate;
    return type == ContentType::changeCipherSpec || isNoCertificate;
}

// Handshake messages after which the sender waits for the peer, or has nothing more to send.
bool endsFlight(std::uint8_t messageType) {
    using namespace HandshakeType;
    return messageType == helloRequest || messageType == clientHello || messageType == serverHelloDone || messageType == finished;
}

}  // namespace

ProtocolVersion getHighestV3Version(std::uint32_t protocolMask) {
    constexpr std::pair<std::uint32_t, ProtocolVersion> versions[] = {
        {ProtocolMask::TLSV12, {3, 3}}, {ProtocolMask::TLSV11, {3, 2}}, {ProtocolMask::TLSV10, {3, 1}}};
    for (const auto& [bit, version] : versions) {
        if ((protocolMask & bit) != 0)
            return version;
    }
    return {3, 0};
}

void sealRecord(SSLHandle& shp, ZVTASNCBuffer fragment, std::uint8_t type) {
    if (shp.closedForSending && (type == ContentType::handshake || type == ContentType::changeCipherSpec))
        return;  // after the closing alert, a running handshake is only read to its end
    Direction& direction = shp.write;
    ZVTBuffer compressed;
    if (direction.compression != 0) {
        if (direction.compression != 1)
            throwRecord(Code::Engine::ioFailed, "");
        if (!shp.recordCompressor)
            shp.recordCompressor = getAlgorithmFactory(shp).make_deflate_CompressionAlgorithm();
        if (!shp.recordCompressor)
            throwRecord(Code::cryptoFailed, "Unable to make compression method");
        compressed = shp.recordCompressor->update(fragment);
        fragment = compressed;
    }
    const EnvironmentHandle& environment = *shp.connection->environment;
    const ProtocolVersion version = getRecordVersion(shp);
    const RecordInfo info{CipherHighwaterCallback(shp, direction), type, version};
    ZVTFastBuffer record = shp.output.takeSpare();
    sealFragment(direction, info, fragment, {environment.records->paddingSmart, environment.records->paddingMax, environment.records->paddingFlip},
                 recordHeaderLength, record);

    const std::uint32_t length = record.getLength() - recordHeaderLength;
    TDEAHighwaterCheck(shp, direction, length);
    const std::uint8_t header[recordHeaderLength] = {type, version.major, version.minor, static_cast<std::uint8_t>(length >> 8),
                                                     static_cast<std::uint8_t>(length)};
    std::copy_n(header, recordHeaderLength, record.getValue());
    shp.output.append(std::move(record));
    if (type == ContentType::applicationData)
        warnOfLimit(shp);
}

int SSL_Write(SSLHandle& shp, const std::uint8_t* bytes, int length, std::uint8_t type) {
    if (length < 0)
        return 0;
    const ZVTASNCBuffer data(bytes, static_cast<unsigned>(length));
    if (type == ContentType::applicationData && length != 0)
        return writeData(shp, data, Waiting::asSet, makeDataSealer(shp));
    return writeAtOnce(shp, data, type, isInsideFlight(data, type));
}

int WriteHskMsg(SSLHandle& shp, const std::uint8_t* message, int length) {
    traceMessage([&](std::ostream& out) { out << "WriteHskMsg trying to write : " << length << " bytes"; });
    if (length <= 0)
        return -1;
    using namespace HandshakeType;
    const std::uint8_t type = message[0];
    ZVTFastBuffer& collected = shp.handshakeFlight.getCollectedMessages();
    const bool isCollected = (type >= certificate && type <= clientKeyExchange) || type == certificateStatus ||
                             (type == serverHello && shp.session->newSession) || !collected.empty();  // no message may overtake the waiting ones
    if (!isCollected)
        return writeAtOnce(shp, {message, static_cast<unsigned>(length)}, ContentType::handshake, !endsFlight(type));

    collected.append(static_cast<unsigned>(length), message);
    if (type != serverHelloDone && type != certificateVerify && !(type == clientKeyExchange && !shp.certificateOwed))
        return length;
    const ZVTFastBuffer run = std::move(collected);
    collected = {};
    const int result = writeAtOnce(shp, run, ContentType::handshake, !endsFlight(type));
    return result > 0 ? length : result;
}

int sendFlight(SSLHandle& shp) {
    if (shp.output.writeBlocked())
        shp.handshakeFlight.nextFlight();
    return shp.output.drain(*shp.connection);
}

int writeBlockedFragments(SSLHandle& shp) {
    return shp.output.drain(*shp.connection);
}

int sendAwaited(SSLHandle& shp) {
    const int result = shp.output.isAwaited ? drainQueue(shp.output, *shp.connection, Waiting::asSet) : 1;
    return result == Code::wouldBlock ? 1 : result;
}

void sealKeptData(SSLHandle& shp) {
    for (const ZVTFastBuffer& kept : std::exchange(shp.pendingData, {}))
        sealAll(kept, makeDataSealer(shp));
}
