/*
 * Reads revocation lists from one LDAP directory through a libldap that is loaded at run time.
 * Each query builds a Session, which connects, logs in, searches for one entry and disconnects
 * when it is destroyed. The driver is only ever asked for what has already arrived; all waiting
 * happens on the Session's own socket, against a deadline. The type of the exception tells callers
 * what a failure means: the directory is dead, it was silent, or the failure says nothing about
 * it.
 */
#include "cms/revocation/ldap.h"

#include <ldap.h>
#include <openldap.h>
#include <unistd.h>

#include <mutex>

#include "cms/base/brokenpipe.h"
#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "cms/revocation/driver.h"
#include "cms/revocation/silence.h"
#include "cms/revocation/socket.h"

// Copies of a manager share one table, so at() does not load the library again.
struct ZVTDIRManager::Functions {
    explicit Functions(ZVTDriver loaded) : driver(std::move(loaded)) {}

    ZVTDriver driver;
    ZVT_DRIVER_FUNCTION(ldap_init_fd);
    ZVT_DRIVER_FUNCTION(ldap_get_option);
    ZVT_DRIVER_FUNCTION(ldap_set_option);
    ZVT_DRIVER_FUNCTION(ber_sockbuf_ctrl);
    ZVT_DRIVER_FUNCTION(ldap_sasl_bind);
    ZVT_DRIVER_FUNCTION(ldap_search_ext);
    ZVT_DRIVER_FUNCTION(ldap_result);
    ZVT_DRIVER_FUNCTION(ldap_msgtype);
    ZVT_DRIVER_FUNCTION(ldap_parse_result);
    ZVT_DRIVER_FUNCTION(ldap_get_values_len);
    ZVT_DRIVER_FUNCTION(ldap_value_free_len);
    ZVT_DRIVER_FUNCTION(ldap_msgfree);
    ZVT_DRIVER_FUNCTION(ldap_err2string);
    ZVT_DRIVER_FUNCTION(ldap_unbind_ext);
    ZVT_DRIVER_FUNCTION(ldap_url_parse);
    ZVT_DRIVER_FUNCTION(ldap_free_urldesc);
};

// A connection that is logged in. The socket is ours, and the driver never waits on it. So no server can hold up a thread beyond the deadline.
class ZVTDIRManager::Session {
public:
    // The order of the members matters here. announce runs while d_info is initialised, so a stop
    // or a refusal by the callback comes before any connection. The deadline then covers
    // connecting and logging in together; without a connect time-out, the search time-out is used.
    // If open or logIn throws, the finished members are still destroyed, which closes the handle
    // and the socket.
    Session(const Functions& functions, const ZVTDIRConnectInfo& info, const std::stop_token& stop)
        : d_ldap(functions),
          d_info(announce(info, stop)),
          d_deadline(info.connectTimeout != 0 ? info.connectTimeout : info.searchTimeout),
          d_socket(info.server, info.port, d_deadline, stop),
          d_handle(nullptr, Unbind{&functions}) {
        open();
        logIn();
    }

    // The name is only the base of the search, never part of a filter. So the search finds one entry at most.
    std::vector<ZVTEncodedList> search(const ZVTString& entry) {
        constexpr std::size_t longestName = 64 * 1024;  // directories hang up on longer requests
        if (entry.length() > longestName)
            throwError<ZVTAboutNobody<ZVTDIRException>>(ZVTError::noDirectory, "No directory has an entry with such a long name");
        const char* wanted[] = {attributes[0].name, attributes[1].name, nullptr};
        // The search gets its full time, however long the login took. The flag is cleared too, or
        // the login's answer would pass for the start of this one.
        d_deadline = ZVTDeadline(d_info.searchTimeout);
        d_hasBytes = false;
        int id = 0;
        check(d_ldap.ldap_search_ext(d_handle.get(), entry.c_str(), LDAP_SCOPE_BASE, "(objectClass=*)", const_cast<char**>(wanted), 0, nullptr,
                                     nullptr, nullptr, LDAP_NO_LIMIT, &id));
        std::vector<ZVTEncodedList> lists;
        // The first message is either the entry or already the final result. After an entry, the
        // next message must be the result; anything else fails in readResult as a protocol error.
        Message message = receiveFound(id);
        if (d_ldap.ldap_msgtype(message.get()) == LDAP_RES_SEARCH_ENTRY) {
            lists = readLists(message);
            message = receiveFound(id);
        }
        const int result = readResult(message, LDAP_RES_SEARCH_RESULT);
        // No lists and no exception: for the caller this is an answer, not a failure.
        if (isAboutTheEntry(result))
            return {};
        // The server did respond, but gave up on this search. That must not count as a dead
        // directory.
        if (result == LDAP_TIMELIMIT_EXCEEDED || result == LDAP_ADMINLIMIT_EXCEEDED)
            throwError<ZVTAboutNobody<ZVTDIRException>>(ZVTError::noDirectory, d_ldap.ldap_err2string(result));
        check(result);
        return lists;
    }

private:
    // The search asks for these names and readLists looks for the same ones, so both stay in step.
    // The flag goes along with each list found.
    static constexpr struct {
        const char* name;
        bool isAuthorityList;
    } attributes[] = {{"certificateRevocationList;binary", false}, {"authorityRevocationList;binary", true}};

    // ldap_unbind_ext takes three arguments, so it cannot serve as a deleter itself.
    struct Unbind {
        const Functions* ldap;
        void operator()(LDAP* handle) const { ldap->ldap_unbind_ext(handle, nullptr, nullptr); }
    };
    using Message = std::unique_ptr<LDAPMessage, decltype(&ldap_msgfree)>;

    const Functions& d_ldap;
    const ZVTDIRConnectInfo& d_info;
    ZVTDeadline d_deadline;
    // Declared before d_handle, so the driver's handle is gone before this socket closes.
    const ZVTDirectorySocket d_socket;
    bool d_hasBytes = false;  // of the awaited answer
    // Still holds while d_handle is destroyed, because unbinding writes to a connection that the
    // server may have closed.
    const ZVTBrokenPipeGuard d_guard;
    std::unique_ptr<LDAP, Unbind> d_handle;

    static const ZVTDIRConnectInfo& announce(const ZVTDIRConnectInfo& info, const std::stop_token& stop) {
        if (stop.stop_requested())
            throwError<ZVTDIRException>(ZVTError::noDirectory, "Transfers have been stopped");
        if (info.onOpen && info.onOpen(info.server, info.port) != 0)
            throwError<ZVTDIRException>(ZVTError::noDirectory, "The LDAP init callback failed");
        return info;
    }

    // The server is alive, but has nothing for us under this name. If that counted as a dead server, one peer could cut off all others from it.
    static bool isAboutTheEntry(int result) {
        // LDAP_NAME_ERROR covers a group of codes about names, such as a missing object or an
        // invalid name.
        return LDAP_NAME_ERROR(result) || result == LDAP_REFERRAL || result == LDAP_PARTIAL_RESULTS || result == LDAP_INSUFFICIENT_ACCESS ||
               result == LDAP_UNWILLING_TO_PERFORM;
    }

    void check(int result, int code = ZVTError::noDirectory) const {
        if (result == LDAP_NO_MEMORY || result == LDAP_BUSY)  // a local problem, or a passing one
            throwError<ZVTAboutNobody<ZVTDIRException>>(code, d_ldap.ldap_err2string(result));
        if (result != LDAP_SUCCESS)
            throwError<ZVTDIRException>(code, d_ldap.ldap_err2string(result));
    }

    void open() {
        LDAP* handle = nullptr;
        // The driver gets a descriptor of its own, which it closes on unbinding. d_socket keeps
        // the other one for waiting, and neither is closed twice.
        const int fd = d_socket.duplicate();
        const int result = d_ldap.ldap_init_fd(fd, LDAP_PROTO_TCP, nullptr, &handle);
        if (result != LDAP_SUCCESS)
            close(fd);
        check(result);
        d_handle.reset(handle);
        check(d_ldap.ldap_set_option(handle, LDAP_OPT_PROTOCOL_VERSION, &d_info.version));
        check(d_ldap.ldap_set_option(handle, LDAP_OPT_REFERRALS, LDAP_OPT_OFF));  // the password goes to this server alone
        check(d_ldap.ldap_set_option(handle, LDAP_OPT_RESTART, handle));          // on; otherwise a signal would look like a dead server
        // 67108864 bytes. The driver refuses a longer message, so the length that a server
        // announces cannot make it allocate any amount of memory.
        ber_len_t largestMessage = 64 * 1024 * 1024;
        Sockbuf* input = nullptr;
        check(d_ldap.ldap_get_option(handle, LDAP_OPT_SOCKBUF, &input));
        d_ldap.ber_sockbuf_ctrl(input, LBER_SB_OPT_SET_MAX_INCOMING, &largestMessage);
    }

    void logIn() {
        // berval has no const, hence the casts; the driver only reads the password.
        berval password{d_info.password.getLength(), reinterpret_cast<char*>(const_cast<unsigned char*>(d_info.password.getValue()))};
        int id = 0;
        check(d_ldap.ldap_sasl_bind(d_handle.get(), d_info.user.c_str(), LDAP_SASL_SIMPLE, &password, nullptr, nullptr, &id));
        const int result = readResult(receive(id), LDAP_RES_BIND);
        // Only these two results get a code of their own. LDAP_SUCCESS passes, whatever code is
        // given.
        check(result, result == LDAP_INVALID_CREDENTIALS ? ZVTError::directoryRefusedLogin
                      : result == LDAP_NO_SUCH_OBJECT    ? ZVTError::noSuchDirectoryObject
                                                         : ZVTError::noDirectory);
    }

    Message receive(int id) {
        for (;;) {
            timeval atOnce{};
            LDAPMessage* received = nullptr;
            // Has to come before ldap_result, which takes the bytes from the socket and may still
            // report no complete message.
            d_hasBytes |= d_socket.hasBytes();
            // With a time-out of zero this returns at once: above 0 with a message, 0 if none is
            // complete, below 0 on failure. It is asked before each wait because the message may
            // already be in the driver's buffer, where the socket would show nothing.
            const int type = d_ldap.ldap_result(d_handle.get(), id, LDAP_MSG_ONE, &atOnce, &received);
            Message message(received, d_ldap.ldap_msgfree);
            if (type > 0)
                return message;
            // check throws for this code, so the loop does not go on after a failure.
            if (type < 0)
                check(LDAP_SERVER_DOWN);
            d_socket.waitForInput(d_deadline);
        }
    }

    // A server that has begun to answer is alive. If something goes wrong after that, it is about this entry, for example a list that is too long for
    // the time-out or the driver.
    Message receiveFound(int id) {
        try {
            // Handlers are tried in order. Silence comes first, so that it stays silence after the
            // conversion. If no byte of the answer has come, both handlers pass the exception on
            // unchanged.
            return receive(id);
        } catch (const ZVTSilence&) {
            if (d_hasBytes)
                throwError<ZVTSilent<ZVTAboutNobody<ZVTDIRException>>>(ZVTError::noDirectory, "No whole answer in time");
            throw;
        } catch (const ZVTDIRException& failure) {
            if (d_hasBytes)
                throwError<ZVTAboutNobody<ZVTDIRException>>(failure.getError(), failure.getMessage());
            throw;
        }
    }

    int readResult(const Message& message, int type) const {
        // check throws here, so the message parsed below has the expected type.
        if (d_ldap.ldap_msgtype(message.get()) != type)
            check(LDAP_PROTOCOL_ERROR);
        int result = LDAP_OTHER;
        // Two results meet here: check judges whether the driver could parse the message, while
        // `result` is the server's own verdict and is left to the caller. The final 0 keeps the
        // driver from freeing the message, which its unique_ptr owns.
        check(d_ldap.ldap_parse_result(d_handle.get(), message.get(), &result, nullptr, nullptr, nullptr, nullptr, 0));
        return result;
    }

    std::vector<ZVTEncodedList> readLists(const Message& entry) const {
        std::vector<ZVTEncodedList> lists;
        for (const auto& attribute : attributes) {
            const std::unique_ptr<berval*[], decltype(&ldap_value_free_len)> values(
                d_ldap.ldap_get_values_len(d_handle.get(), entry.get(), attribute.name), d_ldap.ldap_value_free_len);
            // The array is null if the entry lacks the attribute; otherwise a null pointer ends
            // it. An attribute can have several values, and each becomes a list.
            for (std::size_t i = 0; values && values[i] != nullptr; ++i)
                lists.push_back({ZVTBuffer(static_cast<unsigned>(values[i]->bv_len), values[i]->bv_val), attribute.isAuthorityList});
        }
        return lists;
    }
};

ZVTDIRManager::ZVTDIRManager(ZVTDIRConnectInfo info)
    : d_info(std::move(info)), d_functions(std::make_shared<const Functions>(ZVTDriver(d_info.driverPath, {"libldap.so.2", "libldap-2.5.so.0"}))) {
    // The driver initialises itself during the first call, without a lock. So that call is made here, by one thread at a time.
    static std::mutex oneAtATime;
    const std::lock_guard lock(oneAtATime);
    int version = 0;
    d_functions->ldap_get_option(nullptr, LDAP_OPT_PROTOCOL_VERSION, &version);
}

void ZVTDIRManager::checkConnection(const std::stop_token& stop) const {
    constexpr int longest = 10;
    // Session keeps a reference to this copy, so it is declared first and outlives the session.
    ZVTDIRConnectInfo info = d_info;
    // If only the connect time-out is 0, Session falls back to the search time-out; a limit is
    // missing only if both are 0.
    if (info.connectTimeout == 0 && info.searchTimeout == 0)  // the init of an environment must finish, whatever the directory does
        info.connectTimeout = longest;
    // Building the session is the whole test: it connects and logs in, or throws.
    const Session session(*d_functions, info, stop);
}

std::vector<ZVTEncodedList> ZVTDIRManager::getLists(const ZVTString& entry, const std::stop_token& stop) const {
    // The connection lives until the end of this statement, so it is closed before the trace is
    // written.
    std::vector<ZVTEncodedList> lists = Session(*d_functions, d_info, stop).search(entry);
    traceMessage([&](std::ostream& out) {
        out << "Directory " << d_info.server << " has " << lists.size() << " lists for " << entry << '\n';
        for (std::size_t i = 0; d_info.traceFullCRL && i < lists.size(); ++i)
            out << ZVTUtility::hexdump(lists[i].der, "CRL");
    });
    return lists;
}

// The longest time one request may take, for both phases together. Connecting with 5 and searching
// with 30 gives 35. With 0 and 30 it is 60, because connecting then uses the search time-out.
// Without a search time-out there is no limit, and the result is 0.
std::chrono::seconds ZVTDIRManager::getTimeout() const {
    const std::chrono::seconds connecting(d_info.connectTimeout), searching(d_info.searchTimeout);
    if (searching.count() == 0)
        return searching;
    return searching + (connecting.count() != 0 ? connecting : searching);
}

std::optional<ZVTDirectoryAddress> ZVTDIRManager::parseAddress(const ZVTString& url) const {
    LDAPURLDesc* parsed = nullptr;
    if (d_functions->ldap_url_parse(url.c_str(), &parsed) != LDAP_URL_SUCCESS)
        return std::nullopt;
    // Frees the parsed parts on return, after the address has been built from them.
    const std::unique_ptr<LDAPURLDesc, decltype(&ldap_free_urldesc)> parts(parsed, d_functions->ldap_free_urldesc);
    return ZVTDirectoryAddress{parts->lud_host, parts->lud_port, parts->lud_dn};
}

// Only server and port change. The other settings stay, and this manager is not altered.
ZVTDIRManager ZVTDIRManager::at(const ZVTDirectoryAddress& address) const {
    ZVTDIRManager other = *this;
    other.d_info.server = address.server;
    other.d_info.port = address.port;
    return other;
}
