/*
 * Gives each side of a handshake just enough state to run its key exchange by itself: an
 * environment whose keyring holds only the test root, a connection, a protocol engine and a
 * session. Certificates are made on first use and kept in static storage, so the one that a party
 * shows through own is the same that the other takes through trust. A received message stays in
 * the party, and the handle points into it.
 */
#include "handshake/keys/pair.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <map>

#include "cms/store/datastore.h"
#include "handshake/signatures.h"
#include "state/environment/keys.h"
#include "tls13/protocol.h"

const pki::Identity& testAuthority() {
    static const pki::Identity authority = pki::makeAuthority("Test Root");
    return authority;
}

const pki::Identity& testKey(pki::KeyKind kind) {
    static std::map<pki::KeyKind, pki::Identity> keys;
    const auto found = keys.find(kind);
    // A map does not move its entries, so references given out earlier stay valid when another
    // kind is added.
    return found != keys.end() ? found->second : keys.emplace(kind, pki::makeLeaf("localhost", testAuthority(), {.key = kind})).first->second;
}

std::unique_ptr<ZVTKeyRecord> makeKeyRecord(const pki::Identity& identity) {
    ZVTPasswordEncryptor none;
    const auto store = std::make_unique<ZVTDBDataStore>(text(pki::keyring({{identity, "own"}}, {testAuthority()})), none);
    const ZVTKeyCertItem& item = store->getKeyCertItems().at(0);
    auto record = std::make_unique<ZVTKeyRecord>(item, item.label);
    record->keySizeInBits = ZVTKRYKey(item.certificate).getKeySizeInBits();
    // The leaf comes first, then its issuer, each behind a length of three bytes with the highest
    // byte first. A certificate of 800 bytes gets 00 03 20.
    for (const ZVTBuffer& der : {item.certificate.getDER(), ZVTBuffer(text(testAuthority().der()))}) {
        for (int shift : {16, 8, 0})
            record->certChain.append(static_cast<unsigned char>(der.getLength() >> shift));
        record->certChain.append(der);
    }
    return record;
}

ZVTBuffer encryptBlock(const pki::Identity& identity, const ZVTBuffer& block) {
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(EVP_PKEY_CTX_new(identity.key.get(), nullptr), EVP_PKEY_CTX_free);
    ZVTBuffer encrypted;
    // Raw RSA gives as many bytes as the modulus has, for example 256 for 2048 bits, and the block
    // must have that length too.
    encrypted.resize(block.getLength());
    std::size_t length = encrypted.getLength();
    EXPECT_EQ(EVP_PKEY_encrypt_init(context.get()), 1);
    EXPECT_EQ(EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_NO_PADDING), 1);
    EXPECT_EQ(EVP_PKEY_encrypt(context.get(), encrypted.getValue(), &length, block.getValue(), block.getLength()), 1);
    return encrypted;
}

KeyParty::KeyParty(bool isServer, ProtocolVersion version) : environment(std::make_shared<EnvironmentHandle>()) {
    static const std::string keyring = pki::keyring({}, {testAuthority()});
    environment->keys->keyringData = ZVTBuffer(text(keyring));
    connection = std::make_shared<SecureSocHandle>(environment, std::make_shared<ZVTContext>(*environment));
    shp = makeStreamEngine(ProtocolMask::TLSV12, connection.get(), isServer);
    shp->session = std::make_unique<ZvtSSLSession>(isServer);
    shp->version = shp->helloVersion = version;
    shp->offeredSignatureAlgorithms = getAcceptedSignaturePairs(*environment);
    connection->sslHandle = shp;
}

KeyParty::~KeyParty() {
    // Members are destroyed in reverse order, so shp goes before connection. Without this reset,
    // the connection would still hold the handle while it is being destroyed itself.
    connection->sslHandle.reset();
}

void KeyParty::own(pki::KeyKind kind) {
    key = makeKeyRecord(testKey(kind));
    shp->localKeyRecord = key.get();
}

void KeyParty::trust(pki::KeyKind kind) {
    const ZVTASNx509Certificate certificate(text(testKey(kind).der()));
    shp->peerPublicKey = ZVTKRYKey(certificate);
    shp->session->peerCertificate = certificate.getDER();
}

void KeyParty::receive(ZVTASNCBuffer message) {
    input = ZVTBuffer(message);
    shp->recordData = input.getValue();
    shp->recordLength = input.getLength();
}
