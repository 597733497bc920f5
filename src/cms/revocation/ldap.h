#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <vector>

#include "cms/revocation/list.h"

struct ZVTDIRConnectInfo {
    ZVTString server;
    int port = 0;
    int version = 3;
    ZVTString user;  // empty: anonymous
    ZVTBuffer password;
    int connectTimeout = 0, searchTimeout = 0;  // s, 0: none; the first includes the login, and the second stands in for it
    bool traceFullCRL = false;
    ZVTString driverPath;                                          // empty: the system's OpenLDAP client
    std::function<int(const ZVTString& server, int port)> onOpen;  // may be empty; all but 0 keeps the connection from being made
};

// What counts of an ldap:// address.
struct ZVTDirectoryAddress {
    ZVTString server;  // empty: whichever directory the reader knows
    int port = 0;
    ZVTString entry;
};

// One LDAP directory. Each question has a connection of its own, so all threads may ask at once. A directory that does not serve throws
// ZVTDIRException: directoryRefusedLogin or noSuchDirectoryObject when it refuses the login, else noDirectory.
class ZVTDIRManager {
public:
    explicit ZVTDIRManager(ZVTDIRConnectInfo info);  // throws libraryNotLoaded when the driver cannot be loaded

    void checkConnection(const std::stop_token& stop = {}) const;
    std::vector<ZVTEncodedList> getLists(const ZVTString& entry, const std::stop_token& stop = {}) const;  // with authority lists; may be none

    std::chrono::seconds getTimeout() const;  // of a whole question; 0: none

    std::optional<ZVTDirectoryAddress> parseAddress(const ZVTString& url) const;
    ZVTDIRManager at(const ZVTDirectoryAddress& address) const;  // another server, asked in the same way

private:
    struct Functions;
    class Session;
    ZVTDIRConnectInfo d_info;
    std::shared_ptr<const Functions> d_functions;
};
