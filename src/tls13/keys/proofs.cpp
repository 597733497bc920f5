// The contents of Finished and CertificateVerify messages.

#include <algorithm>

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/recordprocessor.h"

// Hashes the messages from the start on each call instead of keeping a running hash, so that any
// part of the transcript can be hashed at any time.
ZVTBuffer tls13CryptoProcessor::transcriptHash(ZVTASNCBuffer messages) const {
    return tls13Digest(cipherSuite.hashKind, messages, algorithmFactory);
}

// The base secret is used for the expansion as it is, without an extract step.
ZVTBuffer tls13CryptoProcessor::finishedKey(ZVTASNCBuffer baseSecret) const {
    return tls13CryptoHKDF(cipherSuite.hashKind, ZVTBuffer(baseSecret), algorithmFactory).expandLabel("finished");
}

// A ticket's binder is computed like a Finished, but from the binder key.
ZVTBuffer tls13CryptoProcessor::binderFinishedKey() const {
    return finishedKey(keySchedule.resumptionBinderKey);
}

// `server`: the server's Finished, otherwise the client's.
ZVTBuffer tls13CryptoProcessor::finishedValue(bool server) const {
    const tls13Transcript& transcript = d_owner->getRecordProcessor()->transcript;
    // A client can also send a Finished after the handshake, in answer to a late certificate
    // request, and that one depends on its application secret. The server's has no such case.
    const ZVTBuffer& secret = server                            ? keySchedule.serverHandshakeTrafficSecret
                              : transcript.getIsPostHandshake() ? keySchedule.clientApplicationTrafficSecret
                                                                : keySchedule.clientHandshakeTrafficSecret;
    if (secret.empty())
        throwError<ZVTSSLException>(Code::wrongState, "no handshake secrets");
    const ZVTBuffer hash = transcriptHash(server ? transcript.getServerFinishedVerify() : transcript.getClientFinishedVerify());
    return tls13HMAC(cipherSuite.hashKind, finishedKey(secret), hash, algorithmFactory);
}

// The value for this side's own Finished. finishedVerifyDecode computes what the peer's must
// contain.
ZVTBuffer tls13CryptoProcessor::finishedVerify() const {
    return finishedValue(d_engine->isServer);
}
ZVTBuffer tls13CryptoProcessor::finishedVerifyDecode() const {
    return finishedValue(!d_engine->isServer);
}

// `server`: the server's signature, otherwise the client's.
ZVTBuffer tls13CryptoProcessor::certificateVerifyContent(bool server, ZVTASNCBuffer besides) const {
    const tls13Transcript& transcript = d_owner->getRecordProcessor()->transcript;
    // With SHA-256 the content has 64 spaces, 33 characters of text, a zero byte and a hash of 32
    // bytes, 130 in all. The text differs by role, so a signature of one side cannot serve as the
    // other's.
    constexpr unsigned spaces = 64;
    ZVTBuffer content;
    content.resize(spaces);
    std::ranges::fill(content.span(), ' ');
    content.append(ZVTASNCBuffer(std::string_view(server ? "TLS 1.3, server CertificateVerify" : "TLS 1.3, client CertificateVerify")));
    content.append(std::uint8_t{0});
    ZVTBuffer covered = server ? transcript.getServerCertVerify() : transcript.getClientCertVerify();
    // These bytes are hashed as if they followed the recorded messages. They are added to a copy,
    // so the transcript does not change.
    covered.append(besides);
    content.append(ZVTASNCBuffer(transcriptHash(covered)));
    return content;
}

ZVTBuffer tls13CryptoProcessor::certificateVerifyEncode(ZVTASNCBuffer besides) const {
    return certificateVerifyContent(d_engine->isServer, besides);
}
ZVTBuffer tls13CryptoProcessor::certificateVerifyDecode(ZVTASNCBuffer besides) const {
    return certificateVerifyContent(!d_engine->isServer, besides);
}
