#pragma once

#include <optional>

#include "peers/programs.h"

// A real directory server on loopback, with the given entries. If the test root is one of them, the server also knows one user.
class Slapd {
public:
    struct Entry {
        std::string commonName;
        std::string list = {}, authorityList = {};  // DER; empty: none
    };
    static constexpr const char *user = "cn=reader,cn=Test Root", *password = "let me in";

    static bool isThere();
    explicit Slapd(const std::vector<Entry>& entries, const std::string& moreConfiguration = "", int port = freePort());  // also starts the server

    void start();
    void stop() { d_process.reset(); }
    int port() const { return d_port; }
    Settings settings() const { return {{ZVT_LDAP_SERVER, "127.0.0.1"}, {ZVT_LDAP_SERVER_PORT, d_port}, {ZVT_LDAP_SERVER_VERSION, 3}}; }

private:
    pki::Folder d_folder;
    int d_port;
    std::optional<Process> d_process;

    Arguments command(const Arguments& arguments) const;
};
