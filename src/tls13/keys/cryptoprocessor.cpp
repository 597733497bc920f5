/*
 * Moves a connection through its key levels and protects or opens its records with the current
 * keys. A level change first derives missing secrets in the key schedule, then turns the traffic
 * secret of one direction into a key and IV, loads them into the cipher and resets that
 * direction's sequence number. Reading and writing have separate levels but share the one
 * schedule, so whichever direction reaches a level first triggers the derivation. The record
 * methods look at these levels to decide between plain and protected records, and advance the
 * sequence number that the caller passes in.
 */
#include "tls13/keys/cryptoprocessor.h"

#include <algorithm>
#include <cstring>

#include "cms/base/memory.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "record/keys.h"
#include "record/recordread.h"
#include "state/connection.h"
#include "state/environment/records.h"
#include "tls13/flightprocessor.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/padding.h"
#include "tls13/records/recordprocessor.h"

namespace {

constexpr unsigned recordHeaderLength = 5;

// The two bytes 3, 3 are the fixed legacy version of TLS 1.3 records. The length is big-endian:
// 300 becomes 1, 44.
void writeHeader(std::uint8_t* out, std::uint8_t type, unsigned length) {
    const std::uint8_t header[recordHeaderLength] = {type, 3, 3, static_cast<std::uint8_t>(length >> 8), static_cast<std::uint8_t>(length)};
    std::ranges::copy(header, out);
}

// Moves back data that was decrypted into the application's buffer, but is not for the application.
void takeBack(std::span<std::uint8_t> head, std::span<std::uint8_t> body) {
    if (head.empty())
        return;
    std::ranges::copy(head, body.begin());
    // The copy must come first: this wipes the plaintext from the application's buffer.
    zvt_memset(head.data(), 0, head.size());
}

}  // namespace

// The key schedule keeps a reference to the cipherSuite member, so that member must be declared,
// and thus initialized, before it.
tls13CryptoProcessor::tls13CryptoProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine, std::uint32_t suite)
    : cipherSuite(suite),
      algorithmFactory(&getAlgorithmFactory(*engine)),
      keySchedule(cipherSuite, owner->getRecordProcessor()->transcript, algorithmFactory),
      randomMASH(algorithmFactory),
      d_owner(owner),
      d_engine(engine) {}

void tls13CryptoProcessor::decodeCipherSuite(std::uint32_t suite) {
    // Assigns in place, so the key schedule, which refers to this member, uses the new key and IV
    // lengths the next time it makes traffic keys.
    cipherSuite = tls13CipherSuite(suite);
}

// ---- Keys ----

void tls13CryptoProcessor::deriveStage(int level) {
    using Stage = tls13CryptoKeySchedule::Stage;
    if (level == handshake) {
        // The other direction may have derived this stage already. Running it again would throw,
        // because the stage clears the secrets it started from.
        if (keySchedule.getStage() < Stage::handshake)
            keySchedule.makeHandshakeSecrets();
    } else if (level == application) {
        if (keySchedule.getStage() < Stage::application)
            keySchedule.makeMasterSecrets();
    } else {
        throwError<ZVTSSLException>(Code::internal);
    }
}

// `server`: use the server's secret for this direction.
void tls13CryptoProcessor::installKeys(bool write, bool server) {
    keySchedule.updateTrafficKeys(write, server);
    if (write) {
        d_cipher.initEncrypt(cipherSuite, keySchedule.writeKey, keySchedule.writeIV, *algorithmFactory);
        // The nonce of a record comes from the IV and the sequence number, so each new key starts
        // again at zero.
        d_owner->getRecordProcessor()->resetWriteSequenceNumber();
    } else {
        d_cipher.initDecrypt(cipherSuite, keySchedule.readKey, keySchedule.readIV, *algorithmFactory);
        d_owner->getRecordProcessor()->resetReadSequenceNumber();
    }
}

void tls13CryptoProcessor::advanceWriteKeys(bool isServer, int level) {
    // Equal levels are refused too: installing the same write key again would restart the sequence
    // number and repeat nonces.
    if (level <= d_writeKeyLevel)
        throwError<ZVTSSLException>(Code::internal);
    deriveStage(level);
    installKeys(true, isServer);
    d_writeKeyLevel = level;
}

void tls13CryptoProcessor::advanceReadKeys(bool isServer, int level) {
    if (level < d_readKeyLevel)
        throwError<ZVTSSLException>(Code::internal);
    if (level > d_readKeyLevel) {
        // A handshake message must not span a key change. This is checked before anything is
        // derived, and skipped when the current level is merely installed again.
        if (d_owner->getFlightProcessor())
            d_owner->getFlightProcessor()->demandMessageBoundary();
        deriveStage(level);
    }
    // Reading uses the secret of the peer, hence the negated role.
    installKeys(false, !isServer);
    d_readKeyLevel = level;
}

void tls13CryptoProcessor::keyUpdate(bool write) {
    // A side writes with its own secret and reads with the peer's. A server that writes and a
    // client that reads both get true; the two other cases give false.
    const bool server = write == d_engine->isServer;
    keySchedule.updateTrafficSecret(server);
    installKeys(write, server);
}

// ---- Records ----

void tls13CryptoProcessor::encrypt(std::uint8_t type, ZVTASNCBuffer content, std::uint64_t& sequence, ZVTFastBuffer& record) {
    const unsigned length = content.getLength();
    // A ChangeCipherSpec is never encrypted, whatever the level, and does not count in the
    // sequence.
    if (type == ContentType::changeCipherSpec || d_writeKeyLevel == clear) {
        record.resize(recordHeaderLength + length);
        writeHeader(record.getValue(), type, length);
        std::ranges::copy(content, record.getValue() + recordHeaderLength);
        if (type != ContentType::changeCipherSpec)
            ++sequence;
        return;
    }
    // The inner plaintext: content, its type, and zero bytes to hide the length.
    unsigned innerLength = length + 1;
    // Padding applies to application keys alone, and a negative setting counts as 0. With a
    // setting of 64, content of 10 bytes gives an inner length of 64: content, type and 53 zero
    // bytes. A 16-byte tag makes the body 80 bytes.
    if (d_writeKeyLevel == application)
        innerLength = std::max(innerLength, static_cast<unsigned>(std::max(0, d_engine->connection->environment->records->paddingProtectMaxSize)));
    const unsigned bodyLength = innerLength + cipherSuite.tagLength;
    record.resize(recordHeaderLength + bodyLength);
    std::uint8_t* const body = record.getValue() + recordHeaderLength;
    // The real type is hidden inside the body. The header has to be complete before Encrypt, which
    // receives it as input.
    writeHeader(record.getValue(), ContentType::applicationData, bodyLength);
    body[length] = type;
    std::memset(body + length + 1, 0, innerLength - length - 1);
    d_cipher.Encrypt({body, bodyLength}, sequence, {record.getValue(), recordHeaderLength}, content);
    ++sequence;
}

bool tls13CryptoProcessor::decrypt(tls13PlainRecord& record, std::uint64_t& sequence, std::span<std::uint8_t> room) {
    if (record.type == ContentType::changeCipherSpec) {
        if (d_readKeyLevel == application)
            d_owner->getAlertProcessor()->encode(Alert::unexpectedMessage, Code::badMessage);
        zvtsslData data{ZVTASNCBuffer(record)};
        SSLV3ChangeCipherSpec().decode(data);
        return true;
    }
    // Some peers send an unprotected alert when handshake keys should be used.
    const bool isClearAlert = d_readKeyLevel == handshake && record.type == ContentType::alert && sequence == 0;
    if (d_readKeyLevel == clear || isClearAlert) {
        ++sequence;
        return true;
    }
    const std::span<std::uint8_t> body = record.content;
    // The minimum keeps a body shorter than the tag from wrapping around: 10 bytes with a 16-byte
    // tag give 0.
    const std::size_t length = body.size() - std::min<std::size_t>(body.size(), cipherSuite.tagLength);
    const int limit = d_engine->connection->environment->records->paddingCheckProtectMaxSize;
    // Short records may carry padding whose amount should stay hidden. With a limit of 64, this
    // holds for lengths from 1 to 65. Such records are opened in place, so that the search for the
    // type can run in constant time.
    const bool isPaddingSecret = d_readKeyLevel == application && limit > 0 && length != 0 && length - 1 <= static_cast<unsigned>(limit);

    // Nearly always, the last byte is the type of application data, and everything before it is content.
    const std::span<std::uint8_t> head = d_cipher.placeHead(room, isPaddingSecret || length == 0 ? 0 : length - 1);
    if (!d_cipher.Decrypt(body, sequence, record.type, head))
        return false;
    // For a body of 117 bytes with a 16-byte tag, the length is 101. A head of 100 bytes then
    // holds the content, and body[100] is the type.
    if (!head.empty() && body[head.size()] == ContentType::applicationData) {
        record = {ContentType::applicationData, head};
        noteOpenedElsewhere(*d_engine, static_cast<std::uint32_t>(body.size()));
        ++sequence;
        return true;
    }
    // The last byte was something else, such as the type of a handshake message or zero padding.
    // The search below needs the plaintext in one piece, so the head goes back in front of the
    // rest.
    takeBack(head, body);
    record.content = body.first(length);
    const tls13InnerType inner = isPaddingSecret ? findInnerTypeInConstantTime(record.content) : findInnerType(record.content);
    record.type = inner.type;
    record.content = record.content.first(inner.index);
    // A ChangeCipherSpec is legal only as an unprotected record, so one found inside a protected
    // record is answered with an alert.
    if (record.type == ContentType::changeCipherSpec)
        d_owner->getAlertProcessor()->encode(Alert::unexpectedMessage, Code::badMessage);
    ++sequence;
    return true;
}

// ---- Random bytes ----

ZVTBuffer tls13CryptoProcessor::genPublicRandomBytes(unsigned count) {
    return ZVTKRYUtility::generatePublicRandomData(count, algorithmFactory);
}

void tls13CryptoProcessor::genHelloRandom(TLSV13Random& random) {
    random.setValue(genPublicRandomBytes(helloRandomLength));
    // Both branches act on the fresh bytes, because random data could carry the mark by chance.
    if (d_engine->connection->settings.pqcDemoEnable)
        randomMASH.markRandom(random);
    else
        randomMASH.unmarkRandom(random);
}
