/*
 * Builds the surroundings that the certificate tests share: a keyring on disk, a context that
 * reads it and a registered connection with an SSL handle. chainOf() writes certificates in the
 * form in which a peer sends them, so that tests can compare and feed whole chains. The destructor
 * undoes the registration first and then closes the context.
 */
#include "site.h"
#include "state/environment/keys.h"

ZVTBuffer chainOf(std::initializer_list<pki::Identity> identities) {
    ZVTBuffer chain;
    for (const pki::Identity& identity : identities) {
        const std::string der = identity.der();
        // The length takes three bytes, high byte first, so a certificate of 700 bytes starts with
        // 00 02 bc.
        for (const int shift : {16, 8, 0})
            chain.append(static_cast<unsigned char>(der.size() >> shift));
        chain.append(text(der));
    }
    return chain;
}

Site::Site(const std::string& keyring, bool isServer, const std::string& password) {
    // The file and its password must be in place before the context is made from the environment.
    environment->keys->keyringFile = d_folder.write("keys.pem", keyring);
    environment->keys->keyringPassword.setPassword(text(password));
    environment->securityContext = std::make_shared<ZVTContext>(*environment);
    connection = std::make_shared<SecureSocHandle>(environment, environment->securityContext);
    constexpr std::uint32_t tls12 = 0x10;
    connection->sslHandle = std::make_shared<SSLHandle>(tls12, connection.get(), isServer);
    connection->sslHandle->session = std::make_unique<ZvtSSLSession>(isServer);
    // Registered only once the handle and its session exist, so that a lookup finds a complete
    // connection.
    HandleRegistry::instance().add(connection);
}

Site::~Site() {
    HandleRegistry::instance().remove(connection.get());
    context().close();  // chain checks that still wait would keep the connection alive
}
