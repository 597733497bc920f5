/*
 * Sets up one endpoint in memory, with no peer and no socket, and drives its extension and
 * handshake code through hexadecimal text. The constructor fills the environment first, builds the
 * context, connection and engine on it, and last picks the protocol object that writes and parses
 * the blocks. A client normally calls request() before accept(), because request() notes in the
 * engine what was offered.
 */
#include "end.h"

#include "cms/base/utility.h"
#include "handshake/hello.h"
#include "handshake/suites.h"
#include "record/recordread.h"
#include "state/environment/algorithms.h"
#include "state/environment/keys.h"
#include "tls13/protocol.h"

namespace {

// Claims that the whole length was written, so output succeeds although nobody receives it.
int swallow(int, char*, int length, void*) {
    return length;
}

template <class Protocol>
std::shared_ptr<SSLV3Protocol> make(SSLHandle& engine) {
    return std::make_shared<Protocol>(&engine, engine.protocolManager.get());
}

}  // namespace

const Keys& Keys::get() {
    static const Keys keys;
    return keys;
}

std::string Keys::keyring() const {
    return pki::keyring({{one, "one"}, {two, "two"}}, {root}, "secret");
}

End::End(bool isServer, std::uint32_t version) {
    environment->keys->keyringFile = d_folder.write("keys.pem", Keys::get().keyring());
    environment->keys->keyringPassword.setPassword(text("secret"));
    environment->algorithms->sigAlgAllowedList.setSigAlgString(ZVTSigAlgList::getSecureDefault());  // the default
    environment->connectionSettings.protocolMask = version;
    environment->connectionSettings.ioCallbacks.ioWrite = swallow;
    // Built from the environment, so the key file, password and settings have to be in place by
    // now.
    environment->securityContext = std::make_shared<ZVTContext>(*environment);
    connection = std::make_shared<SecureSocHandle>(environment, environment->securityContext);
    connection->lock->lock();  // as an exported function holds it
    engine = makeStreamEngine(version, connection.get(), isServer);
    engine->session = std::make_unique<ZvtSSLSession>(isServer);
    engine->localKeyRecord = engine->context->GetKeyByLabel("one", true);
    engine->eccSuitesAllowed = true;
    engine->version = {3, 3};
    connection->sslHandle = engine;
    protocol = version == ProtocolMask::SSLV3    ? make<SSLV3Protocol>(*engine)
               : version == ProtocolMask::TLSV10 ? make<TLSV10Protocol>(*engine)
                                                 : make<TLSV12Protocol>(*engine);
}

End::~End() {
    connection->lock->unlock();
    // Members die in reverse order of declaration. With this share gone, the engine can go before
    // the connection whose raw pointer it was given.
    connection->sslHandle.reset();
}

std::string digits(ZVTASNCBuffer bytes) {
    return ZVTUtility::binaryToHexString(bytes);
}

std::string block(const std::string& extensions) {
    const auto length = static_cast<unsigned>(extensions.size() / 2);
    // The length goes high byte first: FF01000100 has 10 digits, so 5 bytes, and becomes
    // 0005FF01000100.
    const unsigned char bytes[] = {static_cast<unsigned char>(length >> 8), static_cast<unsigned char>(length)};
    return digits({bytes, 2}) + extensions;
}

std::string End::request() {
    const ZVTBuffer extensions = protocol->getRequestExtensions();
    noteOffers(*engine, getSignallingSuites(*engine), extensions);
    return digits(extensions);
}
std::string End::answer(std::string_view hello) {
    return digits(protocol->parseRequestExtensions(hex(hello)));
}

std::string End::refused(const std::function<void()>& call) {
    // Cleared so that an alert from an earlier call on the same End is not reported for this one.
    connection->getEnding().sentAlert.reset();
    const int code = errorOf([&] { return call(), 0; });
    if (code == 0)
        return {};
    return (connection->getEnding().sentAlert ? std::to_string(connection->getEnding().sentAlert.value().description) : "no alert") + " " +
           std::to_string(code);
}

void End::startHandshake() {
    clearHelloResults(*engine);
    // A server turns this off when a hello names no groups, so the next handshake must start with
    // it on.
    engine->eccSuitesAllowed = true;
    engine->peerCertificateBefore = session().peerCertificate;
}

void End::giveMessage(unsigned type, ZVTASNCBuffer body) {
    SSLV3Handshake message(type, ZVTBuffer(body));
    const ZVTBuffer bytes = TLSExtnMethod::encodeExtension(message);
    // 22 is the record type of handshake messages.
    engine->recordHeader[0] = 22;
    GetReadBuf(*engine, bytes.getLength());
    std::copy_n(bytes.getValue(), bytes.getLength(), engine->recordData);
    engine->recordLength = bytes.getLength();
}

std::string End::takeSentMessage() {
    // Both buffers are left empty, so a second call returns just what was added in between.
    ZVTBuffer sent = std::exchange(engine->handshakeBuffer, {});
    sent.append(std::exchange(engine->postFinishedMessages, {}));
    return digits(sent);
}
