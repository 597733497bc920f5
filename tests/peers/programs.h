#pragma once

#include <string>
#include <vector>

#include "peers/authority.h"
#include "support/setting.h"

// The openssl and GnuTLS tools as peers, and the versions to which both sides can be limited.

using Arguments = std::vector<std::string>;

struct Version {
    const char* name;
    int enable, suites, used;  // our attributes, and the result of ZVT_PROTOCOL_USED
    Arguments openssl;         // options that allow only this version; for the old ones, also security level 0
    std::string gnutls;
};
inline const Version TLS10{
    "TLS10", ZVT_PROTOCOL_TLSV10, ZVT_TLSV10_CIPHER_SPECS_EX, ZVT_PROTOCOL_USED_TLSV1, {"-tls1", "-cipher", "ALL:@SECLEVEL=0"}, "+VERS-TLS1.0"};
inline const Version TLS11{
    "TLS11", ZVT_PROTOCOL_TLSV11, ZVT_TLSV11_CIPHER_SPECS_EX, ZVT_PROTOCOL_USED_TLSV11, {"-tls1_1", "-cipher", "ALL:@SECLEVEL=0"}, "+VERS-TLS1.1"};
inline const Version TLS12{"TLS12", ZVT_PROTOCOL_TLSV12, ZVT_TLSV12_CIPHER_SPECS_EX, ZVT_PROTOCOL_USED_TLSV12, {"-tls1_2"}, "+VERS-TLS1.2"};
inline const Version TLS13{"TLS13", ZVT_PROTOCOL_TLSV13, ZVT_TLSV13_CIPHER_SPECS_EX, ZVT_PROTOCOL_USED_TLSV13, {"-tls1_3"}, "+VERS-TLS1.3"};

Settings speak(const Version& version);  // switches all other versions off

// `openssl s_server`. `-rev` makes it answer each line backwards.
class OpensslServer : public Process {
public:
    explicit OpensslServer(const Version& version, const Arguments& more = {}, const std::string& keyFile = Authority::get().rsaFile);
    int port() const { return d_port; }

private:
    OpensslServer(const Arguments& arguments, int port);
    int d_port;
};

// `openssl s_client`. It trusts only the test authority, and gives up if another one has issued the server's certificate.
class OpensslClient : public Process {
public:
    OpensslClient(const Version& version, const Listener& listener, const Arguments& more = {});
};

// `gnutls-serv` in echo mode and `gnutls-cli`. `priority` must name the versions, because all versions of NORMAL are removed.
class GnutlsServer : public Process {
public:
    explicit GnutlsServer(const std::string& priority, const Arguments& more = {}, int port = freePort());
    int port() const { return d_port; }

private:
    int d_port;
};
class GnutlsClient : public Process {
public:
    GnutlsClient(const std::string& priority, const Listener& listener, const Arguments& more = {});
};

// Exchanges a line with a server in `-rev` mode.
void talkBackwards(Connection& connection);
// Exchanges a line with a client that prints what it receives.
void talk(Connection& connection, Process& client);

// Waits until the openssl tool shows this alert. Start the tool with `-msg`, so that it shows the bytes of every message.
bool waitForAlert(Process& openssl, int level, int description);

// Repeats the call until it asks for no further event, and waits for each event, like an application with a non-blocking descriptor.
int waitAndRepeat(const Connection& connection, const std::function<int()>& call);
inline const Settings eventDriven = {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}};
void makeNonBlocking(int fd);

// Runs the handshake between two connections of the library. Returns the codes of the client and of the server.
std::pair<int, int> shakeHands(Connection& client, Connection& server);
