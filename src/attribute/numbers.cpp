/*
 * Sets and reads integer attributes for environments and connections. A public call turns its
 * handle into a Target, checks it, and passes it to setNumber or getNumber, which look for the id
 * in one table after another and use the first row that fits the kind of handle. Plain rows give a
 * range and a place to store the number, while special rows and queries bring their own functions.
 * Setting needs a target that is still configurable, with one exception for the lifetime of ticket
 * keys, but reading has no such condition. The same tables supply the names for the trace.
 */
#include <limits>

#include "attribute/names.h"
#include "attribute/tables.h"
#include "attribute/validationwarning.h"
#include "attribute/values.h"
#include "state/cipherspec.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/peer.h"

namespace {

// As bounds of a row, these two refuse nothing, because the parameter is an int as well.
constexpr int lowest = std::numeric_limits<int>::min(), highest = std::numeric_limits<int>::max();

// A number that is stored without conversion. Both bounds are inclusive and are checked by
// setNumber, not by the place itself.
struct NumericAttribute : Attribute {
    Handles handles;
    int least, greatest;
    Place<std::int32_t> number;
    // Runs after the number is stored and gets the environment even if the target is a connection,
    // so a row for connections must not use it for their own state.
    void (*also)(Env& environment) = nullptr;  // other changes that go with the number
};

// Rows stand by topic, because sortedById orders them at compile time. A value outside the bounds
// is refused and not clamped: 86401 for ZVT_V3_SESSION_TIMEOUT leaves the old timeout. The two
// EXTENDEDRANDOM attributes share one number, so the last one set decides both the size and the
// critical flag, and reading either gives the same size.
constexpr auto numbers = sortedById(std::to_array<NumericAttribute>({
    // Environments, and each connection separately
    {NAMED(ZVT_SKIO_TIMEOUT), EC, 0, highest, at<&Soc::skioTimeout>},
    {NAMED(ZVT_DTLS_PMTU), EC, lowest, highest, at<&Soc::dtlsPmtu>},

    // Sessions and tickets
    {NAMED(ZVT_V2_SESSION_TIMEOUT), E, 0, 100, at<&Sessions::sslv2SessionTimeout>},
    {NAMED(ZVT_V3_SESSION_TIMEOUT), E, 0, 86400, at<&Sessions::sslv3SessionTimeout>},
    {NAMED(ZVT_V2_SIDCACHE_SIZE), E, 0, 2047, at<&Sessions::sslv2SidCacheSize>},
    {NAMED(ZVT_V3_SIDCACHE_SIZE), E, 0, highest, at<&Sessions::sslv3SidCacheSize>},
    {NAMED(ZVT_SIDCACHE_BUCKETS), E, 0, highest, at<&Sessions::sidCacheBuckets>},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_NUMBER), E, 0, 16, at<&Sessions::sessionTicketNumber>},

    // Directories
    {NAMED(ZVT_LDAP_SERVER_PORT), E, lowest, highest, at<&Ldap::port>},
    {NAMED(ZVT_LDAP_SERVER_VERSION), E, lowest, highest, at<&Ldap::version>},
    {NAMED(ZVT_LDAP_SEARCH_TIMEOUT), E, 0, highest, at<&Ldap::searchTimeout>},
    {NAMED(ZVT_LDAP_CONNECT_TIMEOUT), E, 0, highest, at<&Ldap::connectTimeout>},
    {NAMED(ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD), E, 0, 86400, at<&Revocation::ldapFailoverReconnectPeriod>},

    // Revocation
    {NAMED(ZVT_CRL_CACHE_ENTRY_LIFETIME), E, 0, highest, at<&Revocation::crlCacheEntryLifetime>},
    {NAMED(ZVT_CRL_CACHE_SIZE), E, 0, highest, at<&Revocation::crlCacheSize>},
    {NAMED(ZVT_OCSP_PROXY_SERVER_PORT), E, lowest, highest, at<&Revocation::ocspProxyPort>},
    {NAMED(ZVT_OCSP_REQUEST_SIGALG), E, 0, 2, at<&Revocation::ocspRequestSigAlg>},
    {NAMED(ZVT_OCSP_MAX_RESPONSE_SIZE), E, 100, highest, at<&Revocation::ocspMaxResponseSize>},
    {NAMED(ZVT_OCSP_TIMEOUT), E, 0, highest, at<&Revocation::ocspTimeout>},
    {NAMED(ZVT_OCSP_NONCE_SIZE), E, 0, highest, at<&Revocation::ocspNonceSize>},
    {NAMED(ZVT_OCSP_CLIENT_CACHE_SIZE), E, 0, highest, at<&Revocation::ocspClientCacheSize>},
    {NAMED(ZVT_OCSP_MAX_FOLLOWS), E, 0, highest, at<&Revocation::ocspMaxFollows>},
    {NAMED(ZVT_HTTP_CDP_MAX_RESPONSE_SIZE), E, 100, highest, at<&Revocation::httpCdpMaxResponseSize>},
    {NAMED(ZVT_HTTP_PROXY_SERVER_PORT), E, lowest, highest, at<&Revocation::httpProxyPort>},
    {NAMED(ZVT_HTTP_CDP_TIMEOUT), E, 0, highest, at<&Revocation::httpCdpTimeout>},
    {NAMED(ZVT_HTTP_CONNECT_TIMEOUT), E, 0, highest, at<&Revocation::httpConnectTimeout>},
    {NAMED(ZVT_HTTP_CRL_CACHE_SIZE), E, 0, highest, at<&Revocation::httpCrlCacheSize>},

    // Checks of chains and keys
    {NAMED(ZVT_MIN_RSA_KEY_SIZE), E, 0, highest, at<&Soc::minRsaKeySize>,
     [](Env& environment) { environment.connectionSettings.minRsaKeySizeSet = true; }},
    {NAMED(ZVT_SSL_DH_PARAMS_MINIMUM_BITS), E, 1024, highest, at<&Algorithms::dhParamsMinimumBits>},
    {NAMED(ZVT_CERT_PENDING_EXPIRY_DAYS), E, 1, highest, at<&Env::certPendingExpiryDays>},
    {NAMED(ZVT_VALIDATION_MAX_CHAIN_LEN), E, 0, highest, at<&Chains::validationMaxChainLength>},
    {NAMED(ZVT_VALIDATION_MAX_CHAIN_ATTEMPTS), E, 0, highest, at<&Chains::validationMaxChainAttempts>},
    {NAMED(ZVT_VALIDATION_SERVICE_MAXTHREADS), E, 1, 32, at<&Chains::validationServiceMaxThreads>},
    {NAMED(ZVT_VALIDATION_STATUS_CACHE_SIZE), E, 0, highest, at<&Chains::validationStatusCacheSize>},
    {NAMED(ZVT_VALIDATION_STATUS_CACHE_ENTRY_LIFETIME), E, 0, 86400, at<&Chains::validationStatusCacheEntryLifetime>},

    // Records and messages
    {NAMED(ZVT_MAX_SSL_MESSAGE_SIZE), E, 0, highest, at<&Records::maxSslMessageSize>},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDRANDOM_SIZE), E, 0, highest, at<&Hellos::extendedRandomSize>,
     [](Env& environment) { environment.hellos->extendedRandomCritical = false; }},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDRANDOM_CRITICAL_SIZE), E, 0, highest, at<&Hellos::extendedRandomSize>,
     [](Env& environment) { environment.hellos->extendedRandomCritical = true; }},
    {NAMED(ZVT_TLS_CBCPROTECTION_METHOD), E, 0, 3, at<&Records::cbcProtectionMethod>},
    {NAMED(ZVT_PADDINGCHECK_PROTECT_MAXSIZE), E, 0, 16384, at<&Records::paddingCheckProtectMaxSize>},
    {NAMED(ZVT_PADDING_PROTECT_MAXSIZE), E, 0, 16384, at<&Records::paddingProtectMaxSize>},
    {NAMED(ZVT_CLOSELOCK_TIMEOUT), E, lowest, highest, at<&Env::closeLockTimeout>},

    // Provider
    {NAMED(ZVT_QOR_PRNG_SELECTION), E, 0, highest, at<&Keys::qorPrngSelection>},
    {NAMED(ZVT_QOR_TRNG_SELECTION), E, 0, 5, at<&Keys::qorTrngSelection>},
    {NAMED(ZVT_QOR_NUM_RNG_SELECTION), E, 1, 256, at<&Keys::qorNumRngSelection>},
}));

// Numbers that only a connection has, or that differ from the environment's.
struct ConnectionNumber : Attribute {
    // The only bound. These numbers have no upper limit of their own.
    int least;
    std::int32_t SecureSocHandle::*number;
    // Unlike the function in NumericAttribute, this one changes the connection.
    void (*also)(SecureSocHandle&) = nullptr;
};
// ZVT_FD stands in no other table, so an environment answers it with ZVT_ATTRIBUTE_INVALID_ID.
// ZVT_CERT_PENDING_EXPIRY_DAYS is also in numbers, but a connection keeps its own number, and
// setting it there leaves the environment's alone.
constexpr auto connectionNumbers = sortedById(std::to_array<ConnectionNumber>({
    {NAMED(ZVT_FD), lowest, &SecureSocHandle::fd, [](SecureSocHandle& connection) { connection.isDescriptorSet = true; }},
    {NAMED(ZVT_CERT_PENDING_EXPIRY_DAYS), 1, &SecureSocHandle::certPendingExpiryDays},
}));

// The server list judges the index itself, and any result but 0 is reported as an invalid value.
int setLdapIndex(Target& target, int value) {
    return target.environment->revocation->ldapServers.setIndex(value) == 0 ? ZVT_OK : ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
}

// Records hold 16384 bytes anyway, so the extension is not sent for that value. The others switch off SSLv2, which has no extensions.
int setMaxFragmentSize(Target& target, int value) {
    Env& environment = *target.environment;
    // Stored as 0, so a later read gives 0 and not 16384. SSLv2 stays off if an earlier call with
    // a smaller size switched it off.
    if (value == 16384) {
        environment.hellos->maxFragmentSize = 0;
        return ZVT_OK;
    }
    // The TLS extension has codes for just these four lengths, so a size between them, such as
    // 1000, could not be sent.
    if (value != 512 && value != 1024 && value != 2048 && value != 4096)
        return ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
    environment.hellos->maxFragmentSize = value;
    environment.connectionSettings.protocolMask &= ~ProtocolMask::SSLV2;
    environment.connectionSettings.sslv2HelloEnable = false;
    return ZVT_OK;
}

// A ticket must fit into one message, after four bytes of header and four of lifetime.
int setTicketMaxSize(Target& target, int value) {
    // The subtraction is done in 64 bits and cannot overflow. With a message size of 16384 the
    // largest ticket is 16376, and with a size below 8 no value passes. The message size counts as
    // it is now, so to raise both, set ZVT_MAX_SSL_MESSAGE_SIZE first.
    if (value < 0 || value > std::int64_t{target.environment->records->maxSslMessageSize} - 8)
        return ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
    target.environment->sessions->sessionTicketMaxSize = value;
    return ZVT_OK;
}

int setTicketKeyLifetime(Target& target, int value) {
    if (value < 1 || value > 86400)
        return ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
    // This lifetime can be changed after the environment has left its configurable state, so
    // writer and reader must hold the same lock.
    const std::scoped_lock lock(target.environment->sessions->ticketKeys.keyLock);
    target.environment->sessions->ticketKeys.keyLifetime = value;
    return ZVT_OK;
}
void getTicketKeyLifetime(const Target& target, int& value) {
    const std::scoped_lock lock(target.environment->sessions->ticketKeys.keyLock);
    value = target.environment->sessions->ticketKeys.keyLifetime;
}

// The first set of handles is for setting, the second for reading. A row with none for reading has
// a null getter, which getNumber never reaches because it tests the set first.
constexpr auto specialNumbers = sortedById(std::to_array<SpecialValue>({
    {NAMED(ZVT_LDAP_SERVER_INDEX), E, none, setLdapIndex, nullptr},
    {NAMED(ZVT_SSL_EXTN_MAXFRAGMENT_SIZE), E, E, setMaxFragmentSize, readValue<&Hellos::maxFragmentSize>},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE), E, E, setTicketMaxSize, readValue<&Sessions::sessionTicketMaxSize>},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME), E, E, setTicketKeyLifetime, getTicketKeyLifetime},
}));

template <std::optional<AlertRecord> Ending::*direction>
int getAlert(const SecureSocHandle& connection, int& value) {
    // Packs both bytes of the alert into one number: handshake_failure (40) at level fatal (2)
    // gives 40 * 256 + 2 = 10242. A close_notify warning gives 1, so 0 is free to mean that there
    // was no alert.
    const std::optional<AlertRecord>& alert = connection.getEnding().*direction;
    value = alert ? static_cast<int>(alert->description * 256 + alert->level) : 0;
    return ZVT_OK;
}

// The most bytes that one write sends in a single record or datagram.
int getMtu(const SecureSocHandle& connection, int& value) {
    // The size comes from the SSL handle, so without one there is no answer, and the caller's
    // value stays as it was.
    if (!isRunning(connection) || !connection.sslHandle)
        return ZVT_INVALID_STATE;
    value = static_cast<int>(connection.sslHandle->maxRecordPlaintext);
    return ZVT_OK;
}

// Questions to a connection that setNumber does not search, which makes them read-only.
// ZVT_TLS_ALERT_VALUE and ZVT_TLS_ALERT_VALUE_RECEIVED give the same answer.
constexpr auto numberQueries = sortedById(std::to_array<ConnectionQuery>({
    {NAMED(ZVT_LAST_VALIDATION_ERROR),
     [](const SecureSocHandle& connection, int& value) {
         value = connection.lastValidationError;
         return ZVT_OK;
     }},
    {NAMED(ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS),
     [](const SecureSocHandle& connection, int& value) {
         // Derived from the log at each call, whereas the attribute above returns a stored code.
         value = getLastCertificateValidationWarning(connection.validationLog);
         return ZVT_OK;
     }},
    {NAMED(ZVT_MTU), getMtu},
    {NAMED(ZVT_TLS_ALERT_VALUE), getAlert<&Ending::receivedAlert>},
    {NAMED(ZVT_TLS_ALERT_VALUE_RECEIVED), getAlert<&Ending::receivedAlert>},
    {NAMED(ZVT_TLS_ALERT_VALUE_SENT), getAlert<&Ending::sentAlert>},
}));

// A connection's own number goes before the common row, and special setters come last. Each range
// is checked before anything is stored, so a refused value changes nothing. An id that is known
// but does not fit this handle gives the same code as an unknown one.
int setNumber(Target& target, int id, int value) {
    // Stays null for an environment, so that an id in both tables falls through to the common row.
    const ConnectionNumber* own = target.isConnection() ? findById(connectionNumbers, id) : nullptr;
    const NumericAttribute* row = findById(numbers, id);
    if (own != nullptr) {
        if (value < own->least)
            return ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
        (*target.connection).*own->number = value;
        if (own->also != nullptr)
            own->also(*target.connection);
    } else if (row != nullptr && target.isOneOf(row->handles)) {
        if (value < row->least || value > row->greatest)
            return ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
        row->number(target) = value;
        if (row->also != nullptr)
            row->also(*target.environment);
    } else if (const SpecialValue* special = findById(specialNumbers, id); special != nullptr && target.isOneOf(special->settable)) {
        // Special setters check their own ranges and choose their own code.
        return special->set(target, value);
    } else {
        return ZVT_ATTRIBUTE_INVALID_ID;
    }
    return ZVT_OK;
}

// Searches in the same order as setNumber, then the queries. On an invalid id the value is not
// written.
int getNumber(const Target& target, int id, int& value) {
    if (const ConnectionNumber* own = findById(connectionNumbers, id); own != nullptr && target.isConnection()) {
        value = (*target.connection).*own->number;
    } else if (const NumericAttribute* row = findById(numbers, id); row != nullptr && target.isOneOf(row->handles)) {
        value = row->number(target);
    } else if (const SpecialValue* special = findById(specialNumbers, id); special != nullptr && target.isOneOf(special->readable)) {
        special->get(target, value);
    } else if (const ConnectionQuery* query = findById(numberQueries, id); query != nullptr && target.isConnection()) {
        return query->get(*target.connection, value);
    } else {
        return ZVT_ATTRIBUTE_INVALID_ID;
    }
    return ZVT_OK;
}

}  // namespace

// Ignores the kind of handle, since only the name is wanted. A new table must be added here too,
// or the trace shows its ids as decimal numbers.
const Attribute* findNumber(int id) {
    return firstOf({findById(numbers, id), findById(connectionNumbers, id), findById(specialNumbers, id), findById(numberQueries, id)});
}

int zvt_attribute_set_numeric_value(void* handle, int id, int value) {
    return guardedCall("zvt_attribute_set_numeric_value", Failures::traced, [&]() -> int {
        // Traced before the handle is checked, so that refused calls appear in the trace as well.
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        traceMessage([&](std::ostream& out) { out << value; });
        Target target(handle);
        if (!target)
            return ZVT_INVALID_HANDLE;
        // Ticket keys belong to the environment and their lifetime has a lock, so this one number
        // may change while connections are in use.
        const bool atAnyTime = !target.isConnection() && id == ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME;
        return target.isConfigurable() || atAnyTime ? setNumber(target, id, value) : ZVT_INVALID_STATE;
    });
}

int zvt_attribute_get_numeric_value(void* handle, int id, int* value) {
    return guardedCall("zvt_attribute_get_numeric_value", Failures::traced, [&]() -> int {
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        if (value == nullptr)
            return ZVT_INVALID_PARAMETER;
        const Target target(handle);
        if (!target)
            return ZVT_INVALID_HANDLE;
        // Writes straight into the caller's variable, which is traced only on success because
        // otherwise it may never have been set.
        const int code = getNumber(target, id, *value);
        if (code == ZVT_OK)
            traceMessage([&](std::ostream& out) { out << *value; });
        return code;
    });
}
