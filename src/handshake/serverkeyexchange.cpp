// ServerKeyExchange for suites with an ephemeral or a pre-shared key:
//
//   [ hint ] [ p, g, public value  |  3, group, public value ] [ hash, algorithm, signature ]
//     PSK      finite field           curve                      unless there is a pre-shared key

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "codec/tls/keyexchange.h"
#include "extension/groups.h"
#include "handshake/keyexchange.h"
#include "handshake/messages.h"
#include "handshake/signatures.h"
#include "record/keys.h"
#include "state/connection.h"
#include "state/environment/algorithms.h"

namespace {

constexpr unsigned namedCurve = 3;
// Limit in bits for both directions: a prime of 8192 bits passes, one of 8193 does not.
constexpr int largestPrime = 8192;

// The signed data: both randoms or, with long-term support, the hash of both hellos; then the parameters.
ZVTBuffer getSignedContent(const SSLHandle& shp, ZVTASNCBuffer parameters) {
    // Sender and receiver both build the content here, so that they agree byte for byte. The
    // client's random comes first on both sides.
    ZVTBuffer content;
    if (shp.ltsOffered && shp.ltsNegotiated) {
        content.append(shp.client_server_hello_hash);
    } else {
        content.append(static_cast<unsigned>(shp.clientRandom.size()), shp.clientRandom.data());
        content.append(static_cast<unsigned>(shp.serverRandom.size()), shp.serverRandom.data());
    }
    content.append(parameters);
    return content;
}

// ---- Server ----

void writeFiniteFieldKey(SSLV3Protocol& protocol, zvtsslData& out) {
    SSLHandle& shp = *protocol.shp;
    const std::optional<ZVTASNDHParms>& group = shp.connection->environment->algorithms->dhParams;
    // This relies on failWithAlert not returning, because the group is used right after the check.
    if (!group)
        failWithAlert(protocol, Alert::handshakeFailure, Code::internal, "no dhParms");
    if (ZVTKRYUtility::getZVTASNIntegerBits(group->prime) > largestPrime) {
        traceMessage("DH key size too large", ZVTTraceMask::failure);
        throwError<ZVTVALException>(Code::badMessage);
    }
    const ZVTKRYKeyPair own = generateEphemeralKey(protocol, getAlgorithmFactory(shp).make_DH_PublicKeyGenAlgorithm(*group));
    ServerRSADHParams parameters;
    parameters.setDHParams(ZVTKRYUtility::convertPublicKey(own.getPublicKey()));
    parameters.encode(out);
    // The private key stays with the connection, because it is needed again when the client's
    // public value arrives.
    shp.keyHolder = own.getPrivateKey();
}

void writeCurveKey(SSLV3Protocol& protocol, zvtsslData& out) {
    SSLHandle& shp = *protocol.shp;
    // The group is recorded in the connection, and the same value chooses the curve of the key and
    // goes into the message, so the two cannot differ.
    shp.selectedNamedGroup = TLSv12SupportedGroupSelector(shp.sharedList, shp.pendingCipherSpec.Suite_Hash, mayChooseSafeCurves(shp));
    const ZVTKRYKeyPair own = generateEphemeralKey(
        protocol, getAlgorithmFactory(shp).make_ECDHE_PublicKeyGenAlgorithm(ZVTASNECParameters(getCurveOfGroup(shp.selectedNamedGroup))));
    ServerECDHParams parameters;
    parameters.curve_params.curve_type.set(namedCurve);
    parameters.curve_params.namedcurve.set(shp.selectedNamedGroup);
    parameters.public_point.setValue(own.getPublicKey().getPublicValue());
    parameters.encode(out);
    shp.keyHolder = own.getPrivateKey();
}

// The client's order decides, among the pairs that work with the own key.
SignaturePair chooseSignature(SSLV3Protocol& protocol, std::uint32_t wanted) {
    const SSLHandle& shp = *protocol.shp;
    // If the client named no algorithms, this side's own allowed list takes the place of its
    // offer.
    SignaturePairs candidates = shp.peerSignatureAlgorithms;
    if (candidates.empty())
        shp.connection->environment->algorithms->sigAlgAllowedList.getSigAlgListValues(candidates);
    const int keySize = shp.localKeyRecord != nullptr ? shp.localKeyRecord->keySizeInBits : 0;
    const auto found = std::ranges::find_if(candidates, [&](SignaturePair pair) {
        // True for keys other than DSA; with DSA, only SHA-1 is accepted. If the client lists DSA
        // with SHA-256 and then with SHA-1, the second pair is chosen, provided it fits the key.
        const bool isOldDSA = wanted != SignatureCode::DSA || pair.first == HashCode::SHA1;
        return pair.second == wanted && isOldDSA && fitsKey(pair, keySize);
    });
    if (found == candidates.end()) {
        // Recorded before the alert, because failWithAlert does not come back.
        shp.connection->lastValidationError = ZVTError::Chain::incorrectSignatureAlgorithm;
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badCertificate, "No matching alg ");
    }
    return *found;
}

// Writes the parts in their order on the wire: hint, parameters, signature. `kind` decides which
// of them exist, and receiveServerKey reads them in the same order.
int sendServerKey(TLSV12Protocol& protocol, const KeyExchangeKind& kind) {
    SSLHandle& shp = *protocol.shp;
    zvtsslData body;
    if (kind.preSharedKey) {
        zvtsslDissector_Length2ByteVector hint;
        hint.setValue(getIdentity(shp));
        hint.encode(body);
    }
    // Marks where the parameters begin, because the signature does not cover the hint. A hint of 5
    // bytes takes 7 with its length, so `start` is 7; without a hint it is 0.
    const unsigned start = body.getPosition();
    if (kind.agreement == Agreement::finiteField)
        writeFiniteFieldKey(protocol, body);
    else if (kind.agreement == Agreement::curve)
        writeCurveKey(protocol, body);

    if (kind.signature != SignatureCode::none) {
        SignaturePair pair = chooseSignature(protocol, kind.signature);
        // Must be taken before the signature is encoded into the same body. With `start` 7 and 80
        // bytes written, the parameters are the 73 bytes from offset 7.
        const ZVTASNCBuffer parameters = ZVTASNCBuffer(body.getBuffer()).sub(start, body.getLength() - start);
        const ZVTBuffer signature = protocol.signData(getSignedContent(shp, parameters), pair);  // may raise the hash in `pair`
        TLSV12DigitallySignedStruct proof;
        // Filled in only after signing, so that the message names the hash that was really used.
        proof.algorithm.hash.set(pair.first);
        proof.algorithm.signature.set(pair.second);
        proof.signature.setValue(signature);
        proof.encode(body);
    }
    if (shp.ltsOffered && shp.ltsNegotiated)
        shp.client_server_hello_hash.clear();
    return sendMessage(protocol, HandshakeType::serverKeyExchange, body.takeBuffer());
}

// ---- Client ----

void checkFallbackGroup(SSLV3Protocol& protocol, const ZVTTLSV13SupportedGroupsList& list, std::uint32_t group, const char* refusal) {
    std::vector<std::uint32_t> groups;
    list.getECNamedGroupListValues(groups);
    if (std::ranges::find(groups, group) == groups.end())
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage, refusal);
}

void checkGroup(SSLV3Protocol& protocol, std::uint32_t group) {
    const SSLHandle& shp = *protocol.shp;
    // Comes first, because readCurveKey builds the key from this curve and an unknown group has
    // none.
    if (getCurveOfGroup(group).empty())
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage, "unknown named curve");
    // After falling back from TLS 1.3, the group must be in both lists, the supported and the
    // allowed one. Otherwise the Suite B rule applies, and x25519 or x448 also needs support for
    // these curves in TLS 1.2.
    if (shp.fellBackFromTLS13) {
        const EnvironmentHandle& environment = *shp.connection->environment;
        checkFallbackGroup(protocol, environment.algorithms->supportedGroups, group, "no matching supported group after tlsv1.3 fellback");
        checkFallbackGroup(protocol, environment.algorithms->supportedGroupsAllowed, group,
                           "no matching allowed supported group after tlsv1.3 fellback");
    } else if (!SuiteB(*shp.connection->environment).allows(group)) {
        failWithAlert(protocol, Alert::illegalParameter, Code::Engine::badMessage, "named curve outside of Suite B");
    } else if (isSafeCurve(group) && !TLSv12SafeCurvesSupported(shp)) {
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage,
                      group == NamedGroup::x25519 ? "tlsv1.2 client did not request x25519" : "tlsv1.2 client did not request x448");
    }
}

ZVTKRYKey readCurveKey(SSLV3Protocol& protocol, zvtsslData& body) {
    ServerECDHParams parameters;
    // Read alone, because the fields after it depend on the curve type; only with a named curve
    // are they a group and a point.
    readFields(
        protocol, [&] { parameters.curve_params.curve_type.decode(body); }, Alert::decodeError, Code::Engine::badMessage,
        "Badly formated handshake message");
    if (parameters.curve_params.curve_type.get() != namedCurve)
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage, "curve without a name");
    readFields(protocol, [&] {
        parameters.curve_params.namedcurve.decode(body);
        parameters.public_point.decode(body);
    });
    const std::uint32_t group = parameters.curve_params.namedcurve.get();
    // Must precede the next lines, so that a refused group is neither recorded nor made into a
    // key.
    checkGroup(protocol, group);
    protocol.shp->selectedNamedGroup = group;

    const ZVTASNECParameters curve(getCurveOfGroup(group));
    ZVTASNSubjectPublicKeyInfo key;
    key.algorithm = ZVTASNAlgorithmID(ZVTASNOID::VALUE_EC_ecPublicKey, ZVTASNUtility::getDEREncoding(curve));
    key.subjectPublicKey = parameters.public_point.value;
    return ZVTKRYKey(key);
}

ZVTKRYKey readFiniteFieldKey(SSLV3Protocol& protocol, zvtsslData& body) {
    ServerRSADHParams parameters;
    readFields(protocol, [&] { parameters.decode(body); });
    const ZVTASNSubjectPublicKeyInfo key = parameters.getPublicKeyInfo();
    const int size = ZVTKRYUtility::getZVTASNIntegerBits(parameters.dh_params.getDHParams().prime);
    const int smallest = protocol.shp->connection->environment->algorithms->dhParamsMinimumBits;
    // Both limits are inclusive: with a minimum of 2048, primes of 2048 to 8192 bits pass and one
    // of 2047 is refused.
    if (size < smallest) {
        traceMessage([&](std::ostream& out) { out << "minimal_dh_param_bits:" << smallest << " > " << size; }, ZVTTraceMask::failure);
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badPeer, "DH key too small");
    }
    if (size > largestPrime)  // answering would take this side minutes
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badPeer, "DH key size too large");
    return ZVTKRYKey(key);
}

// Expects `body` to stand at the signature and `content` to hold what the server signed. The cheap
// comparisons come first: the algorithm must fit the suite, then it must have been offered, and
// only then is the signature itself verified.
void checkSignature(TLSV12Protocol& protocol, const KeyExchangeKind& kind, zvtsslData& body, ZVTASNCBuffer content) {
    TLSV12DigitallySignedStruct proof;
    readFields(protocol, [&] { proof.decode(body); });
    const std::uint32_t hash = proof.algorithm.hash.get(), signature = proof.algorithm.signature.get();
    const SSLHandle& shp = *protocol.shp;
    const bool isPss = hash == HashCode::ofScheme;  // a scheme of TLS 1.3, which the hello offers too if that version is on
    const ZVTASNx509Certificate certificate(shp.session->peerCertificate);
    // For PSS, `signature` holds part of a scheme and not a key type, so RSA is put in its place.
    // The key in the certificate must fit too, or an RSA suite could be answered with an EC
    // certificate.
    if ((isPss ? std::uint32_t{SignatureCode::RSA} : signature) != kind.signature ||
        getSignatureCode(certificate.subjectPublicKeyInfo().algorithm) != kind.signature)
        failWithAlert(protocol, Alert::illegalParameter, Code::Engine::badPeer, "signature does not fit the cipher suite");
    if (std::ranges::find(shp.offeredSignatureAlgorithms, SignaturePair(hash, signature)) == shp.offeredSignatureAlgorithms.end())
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badPeer, "signature algorithm was not offered");
    if (!(isPss ? protocol.verifyRSAPSSSignedData(content, proof.signature.value, hash, signature)
                : protocol.verifySignedData(content, proof.signature.value, hash, signature)))
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badPeer, " hash did not match");
}

int receiveServerKey(TLSV12Protocol& protocol, const KeyExchangeKind& kind) {
    SSLHandle& shp = *protocol.shp;
    zvtsslData body = takeBody(protocol, "RcvServerKeyExchange");
    if (kind.preSharedKey) {
        zvtsslDissector_Length2ByteVector hint;
        readFields(protocol, [&] { hint.decode(body); });
        compareIdentity(shp, hint.value);
    }
    // A plain pre-shared key ends after the hint, and keyHolder stays as it was.
    if (kind.agreement == Agreement::none)
        return 0;
    const unsigned start = body.getPosition();
    ZVTKRYKey key = kind.agreement == Agreement::curve ? readCurveKey(protocol, body) : readFiniteFieldKey(protocol, body);
    if (kind.signature != SignatureCode::none) {
        const ZVTBuffer received = body.getBuffer();
        // The signed content is built before checkSignature starts, so the position still marks
        // the end of the parameters: with `start` 7 and a position of 76, it covers 69 bytes.
        checkSignature(protocol, kind, body, getSignedContent(shp, ZVTASNCBuffer(received).sub(start, body.getPosition() - start)));
    }
    // Stored last, so that a key whose signature fails does not reach the connection.
    shp.keyHolder = std::move(key);
    return 0;
}

// False for null as well, so callers may use `kind` once this has returned true. Plain means no
// key agreement at all, as with a bare pre-shared key.
bool isFiniteFieldOrPlain(const KeyExchangeKind* kind) {
    return kind != nullptr && kind->agreement != Agreement::curve;
}

}  // namespace

// RSA key transport goes to the SSLv3 code, and curves are sent from here. Everything else, an
// unknown key exchange included, goes to SendServerKeyExchangeDHEPSK, which refuses the unknown
// one.
int TLSV12Protocol::SendServerKeyExchange() {
    if (isRsaKeyTransport(*shp))
        return SSLV3Protocol::SendServerKeyExchange();
    const KeyExchangeKind* kind = findKeyExchangeKind(shp->pendingCipherSpec.Kea);
    return kind != nullptr && kind->agreement == Agreement::curve ? sendServerKey(*this, *kind) : SendServerKeyExchangeDHEPSK();
}

int TLSV12Protocol::SendServerKeyExchangeDHEPSK() {
    const KeyExchangeKind* kind = findKeyExchangeKind(shp->pendingCipherSpec.Kea);
    if (!isFiniteFieldOrPlain(kind))
        failWithAlert(*this, Alert::handshakeFailure, Code::internal, "bad kea alg.");
    // Without key agreement the hint would be the whole content, so with no identity the message
    // is left out. With a finite field it is sent even if the hint is empty.
    if (kind->agreement == Agreement::none && getIdentity(*shp).empty())
        return 0;  // nothing to send
    return sendServerKey(*this, *kind);
}

int TLSV12Protocol::RcvServerKeyExchange() {
    if (isRsaKeyTransport(*shp))
        return SSLV3Protocol::RcvServerKeyExchange();
    const KeyExchangeKind* kind = findKeyExchangeKind(shp->pendingCipherSpec.Kea);
    // Null goes the same way as a finite field, because the refusal is in
    // RcvServerKeyExchangeDHEPSK.
    if (kind == nullptr || kind->agreement != Agreement::curve)
        return RcvServerKeyExchangeDHEPSK();
    return receiveServerKey(*this, *kind);
}

int TLSV12Protocol::RcvServerKeyExchangeDHEPSK() {
    const KeyExchangeKind* kind = findKeyExchangeKind(shp->pendingCipherSpec.Kea);
    if (!isFiniteFieldOrPlain(kind))
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badMessage, "internal error no matching signature alg");
    return receiveServerKey(*this, *kind);
}
