// Checks every row of the attribute tables: which handles accept it, its first value, the values it accepts, and that it changes no other attribute.

#include <gtest/gtest.h>

#include <limits>
#include <map>
#include <set>
#include <sstream>

#include "attribute/accessors.h"

namespace {

// The values are bits, so both is environment | connection, and a test such as (settable &
// connection) != 0 asks about one kind of handle.
enum Kinds { none = 0, environment = 1, connection = 2, both = 3 };

// Expands a list separated by blanks, in which a dash marks a range with both ends included: "401
// 408-410" gives 401, 408, 409 and 410. Ids repeated within one string merge silently because the
// result is a set. Text that does not start with a number makes std::stoi throw.
std::set<int> idsOf(const std::string& ranges) {
    std::set<int> ids;
    std::istringstream in(ranges);
    for (std::string range; in >> range;) {
        const std::size_t dash = range.find('-');
        // std::stoi stops at the first character that is not a digit, so for "408-412" it reads
        // 408 from the whole word, and the part after the dash gives 412.
        const int first = std::stoi(range), last = dash == std::string::npos ? first : std::stoi(range.substr(dash + 1));
        for (int id = first; id <= last; ++id)
            ids.insert(id);
    }
    return ids;
}

// One row for many ids that share the same rights: set names the handles on which the attribute
// can be set, get those on which it can be read. The two often differ, as with results that can
// only be read.
struct Accepted {
    const char* ids;
    Kinds set, get;
};
using Acceptance = std::map<int, std::pair<Kinds, Kinds>>;
// Turns the compact rows into a lookup by id. It runs while the global accessors are initialised,
// before a test starts. An id listed in two rows keeps the rights of the first and is reported,
// since otherwise the order of the rows would quietly decide.
template <std::size_t count>
Acceptance acceptanceOf(const Accepted (&rows)[count]) {
    Acceptance all;
    for (const Accepted& row : rows) {
        // try_emplace returns false in second when the id is already there, and does not overwrite
        // it.
        for (const int id : idsOf(row.ids))
            EXPECT_TRUE(all.try_emplace(id, row.set, row.get).second) << id << " is in the table twice";
    }
    return all;
}

// An id that is missing from a table must be refused by that table's setter and getter on both
// kinds of handle. A new attribute therefore needs an entry here, or the test of all ids fails as
// soon as the library accepts it.
constexpr Accepted enums[] = {
    {"401 408-412 414-416 420-424 426-435 439-461 463-473 476-480 482 487-490 494-496 498 499", environment, environment},
    {"4000 4001 4006-4008 4010-4013 4015 4018 4021 4023 4024 4033 4034 4036-4040 4043 4049 4057-4059", environment, environment},
    {"402-404 407 425 436-438 462 484 485 491", both, both},
    {"4002-4004 4014 4016 4019 4020 4030-4032 4035 4041 4046 4050 4051 4056", both, both},
    {"417-419 474 475 483 493 497 4009 4025-4028 4052", environment, none},
    {"413", none, environment},
    {"4042", environment, both},
    {"405 406 486 4005 4017 4044 4045 4047 4048", none, connection},
};
// These ids lie in the three hundreds, apart from those of enums and buffers. No id belongs to two
// tables, so passing one to the accessor of another type must also give ZVT_ATTRIBUTE_INVALID_ID.
constexpr Accepted numerics[] = {
    {"301-305 307-309 312-329 331 332 335-337 339-345 347-352 355", environment, environment},
    {"310 334 338", both, both},
    {"306", environment, none},
    {"300", connection, connection},
    {"311 330 333 346 353 354", none, connection},
};
// Rows with none on the left hold attributes that can only be read, such as those known only to a
// connection. Rows with none on the right can be set but never read back.
constexpr Accepted buffers[] = {
    {"201 202 204 209-211 213 214 219 221-223 225 245 249-251 271 272 275 284 2001-2006 2016", environment, environment},
    {"215 270 273 274 285-287", environment, none},
    {"203 205 206 218 227-229 236-238 240-243 259 261-263 276 2008 2015", both, both},
    {"231-233 255 257 258 264-266 278 279", both, none},
    {"230", both, connection},
    {"220 226 254 281 288-299 2010 2011", none, environment},
    {"2014", none, both},
    {"207 208 212 224 234 235 239 244 247 252 256 260 277 280 2007 2009 2012 2013", none, connection},
    {"200 217 248 282 283", connection, connection},
    {"246", environment, both},  // its getter returns 0 for every handle
};

// Joins a table with the calls it describes, so that one loop can test the three types of
// attribute. The functions return only the result code. They are plain pointers, so the lambdas
// that fill them must not capture anything.
struct Accessors {
    const char* name;
    Acceptance accepted;
    int (*set)(void* handle, int id);
    int (*get)(void* handle, int id);
};
// The values passed to the setters need not be valid for each id. A refusal of the value still
// proves that the id is known, because only ZVT_ATTRIBUTE_INVALID_ID counts as unknown.
const Accessors accessors[] = {
    {"enum", acceptanceOf(enums), [](void* handle, int id) { return zvt_attribute_set_enum(handle, id, ZVT_FALSE); },
     [](void* handle, int id) {
         int value = 0;
         return zvt_attribute_get_enum(handle, id, &value);
     }},
    {"numeric value", acceptanceOf(numerics), [](void* handle, int id) { return zvt_attribute_set_numeric_value(handle, id, 0); },
     [](void* handle, int id) {
         int value = 0;
         return zvt_attribute_get_numeric_value(handle, id, &value);
     }},
    {"buffer", acceptanceOf(buffers), [](void* handle, int id) { return zvt_attribute_set_buffer(handle, id, "x", 0); },
     [](void* handle, int id) {
         const char* buffer = nullptr;
         int length = 0;
         return zvt_attribute_get_buffer(handle, id, &buffer, &length);
     }},
};

// The ranges reach beyond the ids in the tables, so that unlisted neighbours are tried and must be
// refused. An attribute whose id lies outside them would not be tested at all, so the ranges have
// to grow with the tables.
const std::set<int> triedIds = idsOf("0 190-510 590-730 790-830 1990-2030 3990-4070");

// Tries each id with the setters and getters of all three types, on an environment and on a
// connection. That catches an id which is missing, which has the wrong type, or which is accepted
// by the wrong kind of handle.
TEST(Attributes, EachIdStandsOnItsHandlesAlone) {
    const OpenEnvironment initialised;
    for (const Accessors& accessor : accessors) {
        for (const int id : triedIds) {
            // This one has to be uninitialised. After initialisation the setters answer
            // ZVT_INVALID_STATE even for unknown ids, which would look like an accepted id here.
            // Both handles are made anew for each id, so that a value set for one cannot influence
            // the next.
            const OpenEnvironment fresh(false);
            const OpenConnection opened(initialised);
            const auto row = accessor.accepted.find(id);
            // An id without a row counts as none for both directions, so the four checks below
            // also cover the unlisted ids.
            const auto [settable, readable] = row != accessor.accepted.end() ? row->second : std::pair(none, none);
            EXPECT_EQ(accessor.set(fresh.handle, id) != ZVT_ATTRIBUTE_INVALID_ID, (settable & environment) != 0)
                << "set " << accessor.name << ' ' << id;
            EXPECT_EQ(accessor.get(fresh.handle, id) != ZVT_ATTRIBUTE_INVALID_ID, (readable & environment) != 0)
                << "get " << accessor.name << ' ' << id;
            EXPECT_EQ(accessor.set(opened.handle, id) != ZVT_ATTRIBUTE_INVALID_ID, (settable & connection) != 0)
                << "set " << accessor.name << ' ' << id;
            EXPECT_EQ(accessor.get(opened.handle, id) != ZVT_ATTRIBUTE_INVALID_ID, (readable & connection) != 0)
                << "get " << accessor.name << ' ' << id;
        }
    }
}

// Once an environment is initialised, or a connection is connected, the state is checked before
// the id. Even an id that does not exist gets ZVT_INVALID_STATE. Only the listed exceptions get
// past this check.
TEST(Attributes, SettingsAreFixedAfterInit) {
    const OpenEnvironment initialised;
    const OpenConnection connected(initialised);
    connected.connect();
    const std::set<int> environmentExceptions = idsOf("271 274 275 337"), connectionExceptions = idsOf("200 264 282 283");
    for (const Accessors& accessor : accessors) {
        for (const int id : triedIds) {
            // An exception holds just for the setter of its own type. 271 is a buffer, so the
            // buffer setter gets past the state check, while the enum and numeric setters still
            // answer ZVT_INVALID_STATE. The second condition expresses this.
            EXPECT_EQ(accessor.set(initialised.handle, id) != ZVT_INVALID_STATE, environmentExceptions.contains(id) && accessor.accepted.contains(id))
                << id;
            EXPECT_EQ(accessor.set(connected.handle, id) != ZVT_INVALID_STATE, connectionExceptions.contains(id) && accessor.accepted.contains(id))
                << id;
        }
    }
}

// Says what a switch does with a value that is neither ZVT_TRUE nor ZVT_FALSE. A lenient one
// accepts it and reads back as 1, a strict one refuses it and keeps its old value.
enum Class { lenient, strict };
struct Switch {
    int id;
    Kinds kinds;
    Class takes;
    int initial;
    // False for switches that can be set but have no getter. For them only the result code of the
    // setter can be checked.
    bool readable = true;
};
// The order of the rows has no meaning. Fields are given by position, so the number after lenient
// or strict is the initial value, and a trailing false marks a switch that cannot be read.
constexpr Switch switches[] = {
    {ZVT_CERTIFICATEMESSAGE_NOROOT, both, lenient, 0},
    {ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE, both, lenient, 1},
    {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE, both, lenient, 0},
    {ZVT_SSL_EXTN_TCA_ENABLE, both, lenient, 0},
    {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE, both, strict, 1},
    {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, both, strict, 0},
    {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CRITICAL, both, strict, 0},
    {ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL, both, strict, 0},
    {ZVT_SSL_EXTN_LONG_TERM_SUPPORT_CRITICAL, both, lenient, 0},
    {ZVT_SSL_EXTN_SERVERNAME_REQUEST_ONRESUME, both, lenient, 1},
    {ZVT_TLS_EXTN_SEND_EMPTY_KEY_SHARE, both, strict, 0},
    {ZVT_USE_VALIDATION_EVENTS, both, strict, 0},
    {ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, both, strict, 0},
    {ZVT_TLSV12_SAFE_CURVES_ENABLE, both, strict, 0},
    {ZVT_TLS_EXTN_SUPPORTEDVERSION_CLIENT_ENABLE, both, strict, 0},
    {ZVT_TLS_EXTN_SUPPORTEDVERSION_SERVER_ENABLE, both, strict, 1},
    {ZVT_CLIENT_DEFAULT_CERT_ENABLE, both, lenient, 0},
    {ZVT_OCSP_ENABLE, environment, lenient, 0},
    {ZVT_OCSP_NONCE_CHECK_ENABLE, environment, lenient, 0},
    {ZVT_OCSP_NONCE_GENERATION_ENABLE, environment, lenient, 0},
    {ZVT_URI_CDP_DISABLE, environment, lenient, 0},
    {ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE, environment, lenient, 0},
    {ZVT_PKCS11_ONLY_TRUSTED, environment, lenient, 0},
    {ZVT_ALLOW_NONCRITICALBASICCONSTRAINT, environment, lenient, 0},
    {ZVT_NIST_DES_FIPS_DEPRECATION, environment, lenient, 0},
    {ZVT_PKCS11_RSAPADDING_PROTECTION_ENABLE, environment, lenient, 1},
    {ZVT_SSLV2HELLO_ENABLE, environment, lenient, 1},
    {ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, environment, lenient, 0},
    {ZVT_BINARY_DN_MATCHING_ENABLE, environment, lenient, 0},
    {ZVT_ALLOW_ABBREVIATED_RENEGOTIATION, environment, lenient, 0},
    {ZVT_ALLOW_ANY_RENEGOTIATION, environment, lenient, 0},
    {ZVT_ALLOW_ONLY_EXTENDED_RENEGOTIATION, environment, lenient, 1},
    {ZVT_EXTENDED_RENEGOTIATION_INDICATION_ENABLE, environment, lenient, 1},
    {ZVT_EXTENDED_RENEGOTIATION_INDICATION_SCSV, environment, lenient, 1},
    {ZVT_EXTENDED_RENEGOTIATION_INDICATION_RIEXTN, environment, lenient, 0},
    {ZVT_EXTENDED_RENEGOTIATION_CRITICAL_CLIENT, environment, lenient, 0},
    {ZVT_EXTENDED_RENEGOTIATION_CRITICAL_SERVER, environment, lenient, 0},
    {ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK, environment, lenient, 0},
    {ZVT_DEFLATE_ENABLE, environment, lenient, 0},
    {ZVT_CLIENT_DEFLATE_ENABLE, environment, lenient, 0},
    {ZVT_SERVER_DEFLATE_ENABLE, environment, lenient, 0},
    {ZVT_CERTREQ_DNLIST_ENABLE, environment, lenient, 1},
    {ZVT_CRYPTOTEST_ENABLE, environment, lenient, 0},
    {ZVT_MSCNG_ENABLE, environment, lenient, 0},
    {ZVT_MSCAPI_ENABLE, environment, lenient, 0},
    {ZVT_ENFORCE_TDEA_RESTRICTION, environment, lenient, 0},
    {ZVT_TDEA_KEYCHECK, environment, lenient, 0},
    {ZVT_QOR_AESNI_DISABLE, environment, lenient, 0},
    {ZVT_STRICT_SIGALG, environment, lenient, 0},
    {ZVT_ALERTSPECIFIC_ERROR, environment, lenient, 0},
    {ZVT_STRICT_CLIENT_VERSION_CHECK, environment, lenient, 0},
    {ZVT_STRICTCHECK_CBCPADBYTES, environment, lenient, 1},
    {ZVT_STRICTCHECK_CBCPADBYTES_SSL, environment, lenient, 0},
    {ZVT_USE_IO_EVENTS, environment, lenient, 0},
    {ZVT_STRICT_KEYFILE_ERRORS, environment, lenient, 0},
    {ZVT_STRICT_EE_KEYUSAGE_CHECK, environment, lenient, 0},
    {ZVT_SSL_EXTN_MULTIPLECERTSTATUSREQ_ENABLE, environment, lenient, 0},
    {ZVT_ENFORCE_RC4_RESTRICTION, environment, lenient, 0},
    {ZVT_SSL_EXTN_PADDING_ENABLE, environment, lenient, 0},
    {ZVT_CHECK_PEER_CERT_CHAIN, environment, lenient, 0},
    {ZVT_STRICT_BASIC_CONSTRAINT, environment, lenient, 0},
    {ZVT_SSL_EXTN_SESSIONTICKET_ENABLE_EPHEMERAL, environment, lenient, 0},
    {ZVT_OCSP_CHECK_AIA_FIRST, environment, lenient, 0, false},
    {ZVT_FALLBACK_SCSV_SERVER, environment, lenient, 0},
    {ZVT_FALLBACK_SCSV_CLIENT, environment, lenient, 0},
    {ZVT_ENFORCE_GCM_RESTRICTION, environment, lenient, 0},
    {ZVT_OCSP_GET_VIA_HEADER, environment, lenient, 0},
    {ZVT_HTTP_POLL_ENABLE, environment, lenient, 1},
    {ZVT_QOR_NOLOAD_N, environment, lenient, 0},
    {ZVT_QOR_NOLOAD_C, environment, lenient, 0},
    {ZVT_VALIDATE_EXTENDEDKEYUSAGE_CRITICAL, environment, lenient, 0},
    {ZVT_SSL_DH_PARAMS_EPHEMERAL, environment, lenient, 0, false},
    {ZVT_ALLOW_RSASSAPSS_CERTIFICATES, environment, strict, 0},
    {ZVT_SSLV2HELLO_SERVER_ENABLE, environment, lenient, 1},
    {ZVT_INHIBIT_LDAP_CRL, environment, strict, 0},
    {ZVT_TLS_FEATURES_EXTN_ENABLE, environment, lenient, 0},
    {ZVT_ALLOW_SHA3_CERTIFICATES, environment, strict, 0},
    {ZVT_ALLOW_NONCRITICALINHIBITANYPOLICY, environment, lenient, 0},
    {ZVT_ALLOW_IGNORESYMANTECCAPOLICY, environment, lenient, 0},
    {ZVT_ENFORCE_GCM_RESTRICTION_EX, environment, lenient, 0},
    {ZVT_VALIDATION_SERVICE_ENABLE, environment, strict, 0},
    {ZVT_TLSV13_MIDDLEBOXMODE, environment, strict, 1},
    {ZVT_SSL_EXTN_SESSIONTICKET_RESUMEFORWARDSECRECY, environment, lenient, 1},
    {ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY, environment, lenient, 0},
    {ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, environment, lenient, 0},
    {ZVT_ALLOW_IGNOREPKIXPOLICY, environment, lenient, 0},
    {ZVT_TRUNCATE_PEER_CERTCHAIN, environment, strict, 0},
    {ZVT_ALLOW_NONCRITICAL_NAME_CONSTRAINTS, environment, lenient, 0},
    {ZVT_PKCS11_USE_MECH_DIRECT, environment, lenient, 0},
    {ZVT_PKCS11_FORCE_CACHE_TOKEN_INFO, environment, lenient, 0},
    {ZVT_USE_WINDOWS_CERT_STORE, environment, lenient, 0},
};

TEST(Attributes, SwitchesStartAndAnswerAsTheirRowsSay) {
    for (const Switch& row : switches) {
        const OpenEnvironment env(false);
        if (row.readable) {
            EXPECT_EQ(enumOf(env.handle, row.id), row.initial) << row.id;
        }
        // ZVT_FALSE has to come last. It leaves the switch at 0, and the final check depends on
        // that to tell a refused value from an accepted one.
        for (const int value : {ZVT_TRUE, ZVT_FALSE}) {
            EXPECT_EQ(zvt_attribute_set_enum(env.handle, row.id, value), 0) << row.id;
            if (row.readable) {
                EXPECT_EQ(enumOf(env.handle, row.id), value) << row.id;
            }
        }
        // 510 is neither of the two valid values. A strict switch must refuse it and stay at the 0
        // set by the loop, while a lenient one must turn it into 1 and not hand back 510.
        EXPECT_EQ(zvt_attribute_set_enum(env.handle, row.id, 510), row.takes == strict ? ZVT_ATTRIBUTE_INVALID_ENUMERATION : 0) << row.id;
        if (row.readable) {
            EXPECT_EQ(enumOf(env.handle, row.id), row.takes == strict ? 0 : 1) << row.id;
        }
    }
}

// Finds rows that refer by mistake to the member of another row.
TEST(Attributes, NoSwitchMovesAnother) {
    // Pairs of ids that stand for one and the same flag, so a change of one is bound to show in
    // the other. The inner sets are unordered pairs, so {444, 469} is found whichever of the two
    // was changed.
    const std::set<std::set<int>> sameFlag = {{444, 469}, {442, 446}, {445, 470}};
    std::map<int, int> initial;
    {
        // The starting values are read from the library, not taken from the rows. A wrong initial
        // value in a row is then reported by the test above, and not once more for each pair here.
        const OpenEnvironment env(false);
        for (const Switch& row : switches) {
            if (row.readable)
                initial[row.id] = enumOf(env.handle, row.id);
        }
    }
    for (const Switch& changed : switches) {
        const OpenEnvironment env(false);
        // Sets the opposite of the initial value, since setting the same value again could not
        // reveal a shared member. Switches without a getter are changed too, although they cannot
        // be watched.
        zvt_attribute_set_enum(env.handle, changed.id, changed.initial == 0 ? 1 : 0);
        for (const auto& [id, value] : initial) {
            if (id != changed.id && !sameFlag.contains({id, changed.id})) {
                EXPECT_EQ(enumOf(env.handle, id), value) << changed.id << " moved " << id;
            }
        }
    }
}

// As limits in a row these two mean that there is no limit at that end, and the test then has no
// value beyond it to try.
constexpr int lowest = std::numeric_limits<int>::min(), highest = std::numeric_limits<int>::max();
// Both limits are themselves allowed values. The initial value may lie outside them:
// ZVT_QOR_NUM_RNG_SELECTION starts at 0 but accepts only 1 to 256, so the starting state cannot be
// restored by setting it.
struct Number {
    int id;
    int least, greatest;
    int initial;
};
// The ticket size has a limit that depends on another row: 131064 is the initial
// ZVT_MAX_SSL_MESSAGE_SIZE of 131072 less 8. If that initial value changes, this limit changes
// with it.
constexpr Number numbers[] = {
    {ZVT_V2_SESSION_TIMEOUT, 0, 100, 100},
    {ZVT_V3_SESSION_TIMEOUT, 0, 86400, 86400},
    {ZVT_LDAP_SERVER_PORT, lowest, highest, 389},
    {ZVT_V2_SIDCACHE_SIZE, 0, 2047, 256},
    {ZVT_V3_SIDCACHE_SIZE, 0, highest, 512},
    {ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD, 0, 86400, -1},
    {ZVT_CRL_CACHE_ENTRY_LIFETIME, 0, highest, 0},
    {ZVT_CRL_CACHE_SIZE, 0, highest, 0},
    {ZVT_SKIO_TIMEOUT, 0, highest, 0},
    {ZVT_OCSP_PROXY_SERVER_PORT, lowest, highest, 0},
    {ZVT_OCSP_REQUEST_SIGALG, 0, 2, 0},
    {ZVT_LDAP_SERVER_VERSION, lowest, highest, 2},
    {ZVT_OCSP_MAX_RESPONSE_SIZE, 100, highest, 20480},
    {ZVT_HTTP_CDP_MAX_RESPONSE_SIZE, 100, highest, 204800},
    {ZVT_HTTP_PROXY_SERVER_PORT, lowest, highest, 0},
    {ZVT_OCSP_TIMEOUT, 0, highest, 30},
    {ZVT_HTTP_CDP_TIMEOUT, 0, highest, 30},
    {ZVT_MAX_SSL_MESSAGE_SIZE, 0, highest, 131072},
    {ZVT_SSL_EXTN_EXTENDEDRANDOM_SIZE, 0, highest, 0},
    {ZVT_SSL_EXTN_EXTENDEDRANDOM_CRITICAL_SIZE, 0, highest, 0},
    {ZVT_OCSP_NONCE_SIZE, 0, highest, 0},
    {ZVT_QOR_PRNG_SELECTION, 0, highest, 0},
    {ZVT_OCSP_CLIENT_CACHE_SIZE, 0, highest, 0},
    {ZVT_HTTP_CRL_CACHE_SIZE, 0, highest, 0},
    {ZVT_QOR_TRNG_SELECTION, 0, 5, 0},
    {ZVT_TLS_CBCPROTECTION_METHOD, 0, 3, 0},
    {ZVT_CLOSELOCK_TIMEOUT, lowest, highest, 0},
    {ZVT_QOR_NUM_RNG_SELECTION, 1, 256, 0},
    {ZVT_DTLS_PMTU, lowest, highest, -1},
    {ZVT_MIN_RSA_KEY_SIZE, 0, highest, 0},
    {ZVT_HTTP_CONNECT_TIMEOUT, 0, highest, 0},
    {ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME, 1, 86400, 300},
    {ZVT_CERT_PENDING_EXPIRY_DAYS, 1, highest, 30},
    {ZVT_SIDCACHE_BUCKETS, 0, highest, 0},
    {ZVT_LDAP_SEARCH_TIMEOUT, 0, highest, 0},
    {ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE, 0, 131064, 8192},
    {ZVT_SSL_DH_PARAMS_MINIMUM_BITS, 1024, highest, 2048},
    {ZVT_LDAP_CONNECT_TIMEOUT, 0, highest, 0},
    {ZVT_VALIDATION_MAX_CHAIN_LEN, 0, highest, 35},
    {ZVT_VALIDATION_MAX_CHAIN_ATTEMPTS, 0, highest, 10},
    {ZVT_VALIDATION_SERVICE_MAXTHREADS, 1, 32, 2},
    {ZVT_VALIDATION_STATUS_CACHE_SIZE, 0, highest, 0},
    {ZVT_VALIDATION_STATUS_CACHE_ENTRY_LIFETIME, 0, 86400, 3600},
    {ZVT_PADDINGCHECK_PROTECT_MAXSIZE, 0, 16384, 0},
    {ZVT_PADDING_PROTECT_MAXSIZE, 0, 16384, 0},
    {ZVT_SSL_EXTN_SESSIONTICKET_NUMBER, 0, 16, 2},
    {ZVT_OCSP_MAX_FOLLOWS, 0, highest, 0},
};

TEST(Attributes, NumbersKeepToTheirRange) {
    for (const Number& row : numbers) {
        const OpenEnvironment env(false);
        EXPECT_EQ(numberOf(env.handle, row.id), row.initial) << row.id;
        // The greatest value comes last, and the check after the refusals expects to find it
        // unchanged.
        for (const int good : {row.least, row.greatest}) {
            EXPECT_EQ(zvt_attribute_set_numeric_value(env.handle, row.id, good), 0) << row.id;
            EXPECT_EQ(numberOf(env.handle, row.id), good) << row.id;
        }
        // The guard also protects the arithmetic, because subtracting 1 from the smallest int
        // would overflow, which is undefined in C++. The same holds for adding 1 to the largest
        // int below.
        if (row.least != lowest) {
            EXPECT_EQ(zvt_attribute_set_numeric_value(env.handle, row.id, row.least - 1), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE) << row.id;
        }
        if (row.greatest != highest) {
            EXPECT_EQ(zvt_attribute_set_numeric_value(env.handle, row.id, row.greatest + 1), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE) << row.id;
        }
        // A refused value must not be stored. For ZVT_V2_SESSION_TIMEOUT, -1 and 101 are refused
        // and 100 remains.
        EXPECT_EQ(numberOf(env.handle, row.id), row.greatest) << row.id;
        // The environment is new for each row, so the other numbers must still have their initial
        // values. A row wired to the wrong member shows up here.
        for (const Number& other : numbers) {
            // The two extended random ids share one number. Comparing the sum recognises the pair
            // in either order.
            const bool sameNumber = row.id + other.id == ZVT_SSL_EXTN_EXTENDEDRANDOM_SIZE + ZVT_SSL_EXTN_EXTENDEDRANDOM_CRITICAL_SIZE;
            if (other.id != row.id && !sameNumber) {
                EXPECT_EQ(numberOf(env.handle, other.id), other.initial) << row.id << " moved " << other.id;
            }
        }
    }
}

}  // namespace
