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
    int connectTimeout = 0, searchTimeout = 0;  // s, 0: none; `connectTimeout` includes the login, and defaults to `searchTimeout`
    bool traceFullCRL = false;
    ZVTString driverPath;                                          // empty: the system's OpenLDAP client
    std::function<int(const ZVTString& server, int port)> onOpen;  // optional; any result but 0 prevents the connection
};

// The relevant parts of an ldap:// address.
struct ZVTDirectoryAddress {
    ZVTString server;  // empty: any directory that the reader knows
    int port = 0;
    ZVTString entry;
};

// One LDAP directory. Each request has its own connection, so all threads may ask at the same time. Failures throw ZVTDIRException:
// directoryRefusedLogin or noSuchDirectoryObject if the login is refused, otherwise noDirectory.
class ZVTDIRManager {
public:
    explicit ZVTDIRManager(ZVTDIRConnectInfo info);  // throws libraryNotLoaded when the driver cannot be loaded

    void checkConnection(const std::stop_token& stop = {}) const;  // logs in; takes ten seconds at most if no time-out is set
    std::vector<ZVTEncodedList> getLists(const ZVTString& entry, const std::stop_token& stop = {}) const;  // with authority lists; may be empty

    std::chrono::seconds getTimeout() const;  // of a complete request; 0: none

    std::optional<ZVTDirectoryAddress> parseAddress(const ZVTString& url) const;
    ZVTDIRManager at(const ZVTDirectoryAddress& address) const;  // another server with the same settings

private:
    struct Functions;
    class Session;
    ZVTDIRConnectInfo d_info;
    std::shared_ptr<const Functions> d_functions;
};
