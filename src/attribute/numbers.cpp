#include <limits>

#include "attribute/names.h"
#include "attribute/tables.h"
#include "attribute/validationwarning.h"
#include "attribute/values.h"
#include "state/cipherspec.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/states.h"

namespace {

using Ldap = LDAPServerEntry;
constexpr int lowest = std::numeric_limits<int>::min(), highest = std::numeric_limits<int>::max();

// A number of the environment, of the block that both kinds of handle have, or of the last directory server.
class Number {
public:
    constexpr Number(std::int32_t Env::*member) : d_setting(member) {}
    constexpr Number(std::int32_t Soc::*member) : d_setting(member) {}
    constexpr Number(int Ldap::*member) : d_ldap(member) {}

    std::int32_t& of(const Target& target) const {
        return d_ldap != nullptr ? target.environment->ldapServers.current().*d_ldap : d_setting.of(target);
    }

private:
    SettingOf<std::int32_t> d_setting;
    int Ldap::*d_ldap = nullptr;
};

struct NumericAttribute : Attribute {
    Handles handles;
    int least, greatest;
    Number number;
    void (*also)(Env& environment) = nullptr;  // what else changes with the number
};

constexpr auto numbers = sortedById(std::to_array<NumericAttribute>({
    // Environments, and each connection for itself
    {NAMED(ZVT_SKIO_TIMEOUT), EC, 0, highest, &Soc::skioTimeout},
    {NAMED(ZVT_DTLS_PMTU), EC, lowest, highest, &Soc::dtlsPmtu},

    // Sessions and tickets
    {NAMED(ZVT_V2_SESSION_TIMEOUT), E, 0, 100, &Env::sslv2SessionTimeout},
    {NAMED(ZVT_V3_SESSION_TIMEOUT), E, 0, 86400, &Env::sslv3SessionTimeout},
    {NAMED(ZVT_V2_SIDCACHE_SIZE), E, 0, 2047, &Env::sslv2SidCacheSize},
    {NAMED(ZVT_V3_SIDCACHE_SIZE), E, 0, highest, &Env::sslv3SidCacheSize},
    {NAMED(ZVT_SIDCACHE_BUCKETS), E, 0, highest, &Env::sidCacheBuckets},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_NUMBER), E, 0, 16, &Env::sessionTicketNumber},

    // Directories
    {NAMED(ZVT_LDAP_SERVER_PORT), E, lowest, highest, &Ldap::port},
    {NAMED(ZVT_LDAP_SERVER_VERSION), E, lowest, highest, &Ldap::version},
    {NAMED(ZVT_LDAP_SEARCH_TIMEOUT), E, 0, highest, &Ldap::searchTimeout},
    {NAMED(ZVT_LDAP_CONNECT_TIMEOUT), E, 0, highest, &Ldap::connectTimeout},
    {NAMED(ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD), E, 0, 86400, &Env::ldapFailoverReconnectPeriod},

    // Revocation
    {NAMED(ZVT_CRL_CACHE_ENTRY_LIFETIME), E, 0, highest, &Env::crlCacheEntryLifetime},
    {NAMED(ZVT_CRL_CACHE_SIZE), E, 0, highest, &Env::crlCacheSize},
    {NAMED(ZVT_OCSP_PROXY_SERVER_PORT), E, lowest, highest, &Env::ocspProxyPort},
    {NAMED(ZVT_OCSP_REQUEST_SIGALG), E, 0, 2, &Env::ocspRequestSigAlg},
    {NAMED(ZVT_OCSP_MAX_RESPONSE_SIZE), E, 100, highest, &Env::ocspMaxResponseSize},
    {NAMED(ZVT_OCSP_TIMEOUT), E, 0, highest, &Env::ocspTimeout},
    {NAMED(ZVT_OCSP_NONCE_SIZE), E, 0, highest, &Env::ocspNonceSize},
    {NAMED(ZVT_OCSP_CLIENT_CACHE_SIZE), E, 0, highest, &Env::ocspClientCacheSize},
    {NAMED(ZVT_OCSP_MAX_FOLLOWS), E, 0, highest, &Env::ocspMaxFollows},
    {NAMED(ZVT_HTTP_CDP_MAX_RESPONSE_SIZE), E, 100, highest, &Env::httpCdpMaxResponseSize},
    {NAMED(ZVT_HTTP_PROXY_SERVER_PORT), E, lowest, highest, &Env::httpProxyPort},
    {NAMED(ZVT_HTTP_CDP_TIMEOUT), E, 0, highest, &Env::httpCdpTimeout},
    {NAMED(ZVT_HTTP_CONNECT_TIMEOUT), E, 0, highest, &Env::httpConnectTimeout},
    {NAMED(ZVT_HTTP_CRL_CACHE_SIZE), E, 0, highest, &Env::httpCrlCacheSize},

    // Checks of chains and keys
    {NAMED(ZVT_MIN_RSA_KEY_SIZE), E, 0, highest, &Soc::minRsaKeySize,
     [](Env& environment) { environment.connectionSettings.minRsaKeySizeSet = true; }},
    {NAMED(ZVT_SSL_DH_PARAMS_MINIMUM_BITS), E, 1024, highest, &Env::dhParamsMinimumBits},
    {NAMED(ZVT_CERT_PENDING_EXPIRY_DAYS), E, 1, highest, &Env::certPendingExpiryDays},
    {NAMED(ZVT_VALIDATION_MAX_CHAIN_LEN), E, 0, highest, &Env::validationMaxChainLength},
    {NAMED(ZVT_VALIDATION_MAX_CHAIN_ATTEMPTS), E, 0, highest, &Env::validationMaxChainAttempts},
    {NAMED(ZVT_VALIDATION_SERVICE_MAXTHREADS), E, 1, 32, &Env::validationServiceMaxThreads},
    {NAMED(ZVT_VALIDATION_STATUS_CACHE_SIZE), E, 0, highest, &Env::validationStatusCacheSize},
    {NAMED(ZVT_VALIDATION_STATUS_CACHE_ENTRY_LIFETIME), E, 0, 86400, &Env::validationStatusCacheEntryLifetime},

    // Records and messages
    {NAMED(ZVT_MAX_SSL_MESSAGE_SIZE), E, 0, highest, &Env::maxSslMessageSize},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDRANDOM_SIZE), E, 0, highest, &Env::extendedRandomSize,
     [](Env& environment) { environment.extendedRandomCritical = false; }},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDRANDOM_CRITICAL_SIZE), E, 0, highest, &Env::extendedRandomSize,
     [](Env& environment) { environment.extendedRandomCritical = true; }},
    {NAMED(ZVT_TLS_CBCPROTECTION_METHOD), E, 0, 3, &Env::cbcProtectionMethod},
    {NAMED(ZVT_PADDINGCHECK_PROTECT_MAXSIZE), E, 0, 16384, &Env::paddingCheckProtectMaxSize},
    {NAMED(ZVT_PADDING_PROTECT_MAXSIZE), E, 0, 16384, &Env::paddingProtectMaxSize},
    {NAMED(ZVT_CLOSELOCK_TIMEOUT), E, lowest, highest, &Env::closeLockTimeout},

    // Provider
    {NAMED(ZVT_QOR_PRNG_SELECTION), E, 0, highest, &Env::qorPrngSelection},
    {NAMED(ZVT_QOR_TRNG_SELECTION), E, 0, 5, &Env::qorTrngSelection},
    {NAMED(ZVT_QOR_NUM_RNG_SELECTION), E, 1, 256, &Env::qorNumRngSelection},
}));

// Numbers that a connection alone has, or has another one of.
struct ConnectionNumber : Attribute {
    int least;
    std::int32_t SecureSocHandle::*number;
    void (*also)(SecureSocHandle&) = nullptr;
};
constexpr auto connectionNumbers = sortedById(std::to_array<ConnectionNumber>({
    {NAMED(ZVT_FD), lowest, &SecureSocHandle::fd, [](SecureSocHandle& connection) { connection.isDescriptorSet = true; }},
    {NAMED(ZVT_CERT_PENDING_EXPIRY_DAYS), 1, &SecureSocHandle::certPendingExpiryDays},
}));

int setLdapIndex(Target& target, int value) {
    return target.environment->ldapServers.setIndex(value) == 0 ? ZVT_OK : ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
}

// 16384 is what records hold anyway: the extension is then not asked for. SSLv2 has no extensions.
int setMaxFragmentSize(Target& target, int value) {
    Env& environment = *target.environment;
    if (value == 16384) {
        environment.maxFragmentSize = 0;
        return ZVT_OK;
    }
    if (value != 512 && value != 1024 && value != 2048 && value != 4096)
        return ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
    environment.maxFragmentSize = value;
    environment.connectionSettings.protocolMask &= ~ProtocolMask::SSLV2;
    environment.connectionSettings.sslv2HelloEnable = false;
    return ZVT_OK;
}

// A ticket has to fit into one message, behind four bytes of header and four of its lifetime.
int setTicketMaxSize(Target& target, int value) {
    if (value < 0 || value > std::int64_t{target.environment->maxSslMessageSize} - 8)
        return ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
    target.environment->sessionTicketMaxSize = value;
    return ZVT_OK;
}

int setTicketKeyLifetime(Target& target, int value) {
    if (value < 1 || value > 86400)
        return ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE;
    const std::scoped_lock lock(target.environment->ticketKeys.keyLock);
    target.environment->ticketKeys.keyLifetime = value;
    return ZVT_OK;
}
void getTicketKeyLifetime(const Target& target, int& value) {
    const std::scoped_lock lock(target.environment->ticketKeys.keyLock);
    value = target.environment->ticketKeys.keyLifetime;
}

constexpr auto specialNumbers = sortedById(std::to_array<SpecialValue>({
    {NAMED(ZVT_LDAP_SERVER_INDEX), E, none, setLdapIndex, nullptr},
    {NAMED(ZVT_SSL_EXTN_MAXFRAGMENT_SIZE), E, E, setMaxFragmentSize,
     [](const Target& target, int& value) { value = target.environment->maxFragmentSize; }},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE), E, E, setTicketMaxSize,
     [](const Target& target, int& value) { value = target.environment->sessionTicketMaxSize; }},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME), E, E, setTicketKeyLifetime, getTicketKeyLifetime},
}));

template <std::optional<AlertRecord> Ending::*direction>
int getAlert(const SecureSocHandle& connection, int& value) {
    const std::optional<AlertRecord>& alert = connection.getEnding().*direction;
    value = alert ? static_cast<int>(alert->description * 256 + alert->level) : 0;
    return ZVT_OK;
}

// The most that one write sends in a single record or datagram.
int getMtu(const SecureSocHandle& connection, int& value) {
    if (connection.state != ConnectionState::running || !connection.sslHandle)
        return ZVT_INVALID_STATE;
    value = static_cast<int>(connection.sslHandle->maxRecordPlaintext);
    return ZVT_OK;
}

constexpr auto numberQueries = sortedById(std::to_array<ConnectionQuery>({
    {NAMED(ZVT_LAST_VALIDATION_ERROR),
     [](const SecureSocHandle& connection, int& value) {
         value = connection.lastValidationError;
         return ZVT_OK;
     }},
    {NAMED(ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS),
     [](const SecureSocHandle& connection, int& value) {
         value = getLastCertificateValidationWarning(connection.validationLog);
         return ZVT_OK;
     }},
    {NAMED(ZVT_MTU), getMtu},
    {NAMED(ZVT_TLS_ALERT_VALUE), getAlert<&Ending::receivedAlert>},
    {NAMED(ZVT_TLS_ALERT_VALUE_RECEIVED), getAlert<&Ending::receivedAlert>},
    {NAMED(ZVT_TLS_ALERT_VALUE_SENT), getAlert<&Ending::sentAlert>},
}));

int setNumber(Target& target, int id, int value) {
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
        row->number.of(target) = value;
        if (row->also != nullptr)
            row->also(*target.environment);
    } else if (const SpecialValue* special = findById(specialNumbers, id); special != nullptr && target.isOneOf(special->settable)) {
        return special->set(target, value);
    } else {
        return ZVT_ATTRIBUTE_INVALID_ID;
    }
    return ZVT_OK;
}

int getNumber(const Target& target, int id, int& value) {
    if (const ConnectionNumber* own = findById(connectionNumbers, id); own != nullptr && target.isConnection()) {
        value = (*target.connection).*own->number;
    } else if (const NumericAttribute* row = findById(numbers, id); row != nullptr && target.isOneOf(row->handles)) {
        value = row->number.of(target);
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

const Attribute* findNumber(int id) {
    return firstOf({findById(numbers, id), findById(connectionNumbers, id), findById(specialNumbers, id), findById(numberQueries, id)});
}

int zvt_attribute_set_numeric_value(void* handle, int id, int value) {
    return guardedCall("zvt_attribute_set_numeric_value", Failures::traced, [&]() -> int {
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        traceMessage([&](std::ostream& out) { out << value; });
        Target target(handle);
        if (!target)
            return ZVT_INVALID_HANDLE;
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
        const int code = getNumber(target, id, *value);
        if (code == ZVT_OK)
            traceMessage([&](std::ostream& out) { out << *value; });
        return code;
    });
}
