#pragma once

#include "support/endpoint.h"
#include "support/process.h"

// One authority, with keys for servers and clients, made once for all tests: as files for the peers and as keyrings for the library.
struct Authority {
    pki::Identity root = pki::makeAuthority("Test Root", {.key = pki::KeyKind::RSA});
    pki::Identity rsa = pki::makeLeaf("localhost", root, {.key = pki::KeyKind::RSA});
    pki::Identity p256 = pki::makeLeaf("localhost", root, {.key = pki::KeyKind::P256});
    pki::Identity client = pki::makeLeaf("Client", root, {.key = pki::KeyKind::RSA});
    pki::Folder folder;
    std::string rootFile = folder.write("root.pem", root.certificatePEM());
    std::string rsaFile = folder.write("rsa.pem", rsa.keyPEM() + rsa.certificatePEM());
    std::string p256File = folder.write("p256.pem", p256.keyPEM() + p256.certificatePEM());
    std::string clientFile = folder.write("client.pem", client.keyPEM() + client.certificatePEM());

    std::string trust = pki::keyring({}, {root});
    std::string rsaServer = pki::keyring({{rsa, "rsa"}}, {root});
    std::string p256Server = pki::keyring({{p256, "p256"}}, {root});
    std::string bothServers = pki::keyring({{rsa, "rsa"}, {p256, "p256"}}, {root});
    std::string clientKey = pki::keyring({{client, "client"}}, {root});

    static const Authority& get() {
        static const Authority instance;
        return instance;
    }
};

// A listening socket of the tests, for peers that connect to the library.
class Listener {
public:
    Listener();
    ~Listener() { ::close(d_fd); }
    int port() const { return d_port; }
    int accept() const;

private:
    int d_fd, d_port;
};
