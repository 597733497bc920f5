/*
 * Lists of cipher suites, signature algorithms, groups and protocols are set as texts and read
 * back in a normalised form. The same list can often be reached through several attributes, as
 * two-digit codes or as names, so many tests write through one and read through another. Refused
 * values must leave a list unchanged, and connections have lists of their own. The last tests read
 * from several threads at once and check the values that a handshake has settled.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "attribute/accessors.h"
#include "state/environment/algorithms.h"

namespace {

TEST(CipherLists, AreWrittenAsCodesOrAsNames) {
    const OpenEnvironment env(false);
    // Each pair of hex digits is one suite: 9c is TLS_RSA_WITH_AES_128_GCM_SHA256 and 3d is
    // TLS_RSA_WITH_AES_256_CBC_SHA256. Small letters are accepted, but the codes come back in
    // capitals and in the given order.
    EXPECT_EQ(setText(env.handle, ZVT_TLSV12_CIPHER_SPECS, "9c3d"), 0);
    EXPECT_EQ(read(env.handle, ZVT_TLSV12_CIPHER_SPECS_EX), text("TLS_RSA_WITH_AES_128_GCM_SHA256,TLS_RSA_WITH_AES_256_CBC_SHA256"));
    EXPECT_EQ(read(env.handle, ZVT_TLSV2_CIPHER_SPECS), text("9C3D"));
    EXPECT_EQ(setText(env.handle, ZVT_TLSV10_CIPHER_SPECS_EX, " TLS_RSA_WITH_AES_128_CBC_SHA,, TLS_RSA_WITH_AES_256_CBC_SHA,"), 0);
    EXPECT_EQ(read(env.handle, ZVT_TLS_CIPHER_SPECS), text("2F35"));
    // Only the two counted characters are used, so 2F is left out although it stands in the
    // buffer.
    EXPECT_EQ(zvt_attribute_set_buffer(env.handle, ZVT_TLSV0_CIPHER_SPECS, "352F", 2), 0);
    EXPECT_EQ(read(env.handle, ZVT_TLSV10_CIPHER_SPECS), text("35"));
    EXPECT_EQ(setText(env.handle, ZVT_V2_CIPHER_SPECS, "17"), 0);
    EXPECT_EQ(read(env.handle, ZVT_V2_CIPHER_SPECS), text("17"));
}

TEST(CipherLists, RefuseWhatTheyDoNotKnow) {
    const OpenEnvironment env(false);
    // In TLS lists two digits make a code: 2F3 ends in half a code, while 2G is a full pair that
    // is no code, and the results differ. In V2 lists one digit is a whole code. Suite names must
    // be written in capitals. The word default works for the TLS 1.2 list, even as Default, but
    // not for the DTLS 1.2 list.
    struct {
        int id;
        const char* value;
        int expected;
    } constexpr rows[] = {
        {ZVT_TLSV12_CIPHER_SPECS, "2F3", ZVT_INVALID_PARAMETER},
        {ZVT_TLSV12_CIPHER_SPECS, "2G", ZVT_ERROR_UNKNOWN_ERROR},
        {ZVT_V2_CIPHER_SPECS, "5", ZVT_ERROR_UNKNOWN_ERROR},
        {ZVT_V2_CIPHER_SPECS, nullptr, ZVT_INVALID_PARAMETER},
        {ZVT_TLSV12_CIPHER_SPECS_EX, "tls_rsa_with_aes_128_cbc_sha", ZVT_INVALID_PARAMETER},
        {ZVT_DTLSV12_CIPHER_SPECS_EX, "default", ZVT_INVALID_PARAMETER},
        {ZVT_TLSV12_TLSV11_TLSV10_CIPHER_SPECS, nullptr, ZVT_INVALID_PARAMETER},
    };
    for (const auto& row : rows) {
        const Read before = read(env.handle, row.id);
        EXPECT_EQ(setText(env.handle, row.id, row.value), row.expected) << row.id << ' ' << (row.value ? row.value : "null");
        EXPECT_EQ(read(env.handle, row.id), before);
    }
    EXPECT_EQ(setText(env.handle, ZVT_TLSV12_CIPHER_SPECS_EX, "Default"), 0);
}

TEST(CipherLists, NoneAndAnEmptyTextEmptyThem) {
    const OpenEnvironment env(false);
    for (const char* value : {"nOnE", ""}) {
        // The list is filled first, so that the emptying can be seen.
        EXPECT_EQ(setText(env.handle, ZVT_TLSV12_CIPHER_SPECS_EX, "default"), 0);
        EXPECT_NE(read(env.handle, ZVT_TLSV12_CIPHER_SPECS_EX), text(""));
        EXPECT_EQ(setText(env.handle, ZVT_TLSV12_CIPHER_SPECS_EX, value), 0);
        EXPECT_EQ(read(env.handle, ZVT_TLSV12_CIPHER_SPECS_EX), text(""));
    }
    // One text serves several protocol versions, and each list keeps only the suites that fit it.
    // TLS 1.2 gets both, 2F and 9C, but the SSL V3 list gets only 2F because GCM suites need TLS
    // 1.2. The TLS 1.3 list is not touched.
    EXPECT_EQ(setText(env.handle, ZVT_TLSV12_TLSV11_TLSV10_CIPHER_SPECS, "TLS_RSA_WITH_AES_128_CBC_SHA,TLS_RSA_WITH_AES_128_GCM_SHA256"), 0);
    EXPECT_EQ(read(env.handle, ZVT_TLSV12_CIPHER_SPECS), text("2F9C"));
    EXPECT_EQ(read(env.handle, ZVT_V3_CIPHER_SPECS), text("2F"));
    EXPECT_EQ(setText(env.handle, ZVT_TLS12_TLS11_TLS10_CIPHER_SPECS, "none"), 0);
    for (const int id : {ZVT_TLSV12_CIPHER_SPECS, ZVT_TLSV11_CIPHER_SPECS, ZVT_TLSV10_CIPHER_SPECS, ZVT_V3_CIPHER_SPECS})
        EXPECT_EQ(read(env.handle, id), text("")) << id;
    EXPECT_NE(read(env.handle, ZVT_TLSV13_CIPHER_SPECS_EX), text(""));
}

TEST(CipherLists, OfConnectionsObeyFipsMode) {
    const OpenEnvironment env;
    env.get().algorithms->fipsModeProcessing = ZVT_FIPS_MODE_PROCESSING_ON;
    const OpenConnection soc(env);
    const Read before = read(soc.handle, ZVT_TLSV10_CIPHER_SPECS);
    // In FIPS mode 04 alone leaves no usable suite and is refused. In 042F the suite 2F remains,
    // which is enough. An explicit none is also accepted.
    EXPECT_EQ(setText(soc.handle, ZVT_TLSV10_CIPHER_SPECS, "04"), ZVT_CIPHER_INVALID_WHEN_FIPS_MODE_ON);
    EXPECT_EQ(read(soc.handle, ZVT_TLSV10_CIPHER_SPECS), before);
    EXPECT_EQ(setText(soc.handle, ZVT_TLSV10_CIPHER_SPECS, "042F"), 0);
    EXPECT_EQ(setText(soc.handle, ZVT_TLSV13_CIPHER_SPECS_EX, "TLS_CHACHA20_POLY1305_SHA256"), 0);
    EXPECT_EQ(setText(soc.handle, ZVT_TLSV10_CIPHER_SPECS, "none"), 0);
}

// The values of these attributes must be accepted by the attributes that they describe.
TEST(AllowedNames, AreAllAccepted) {
    struct {
        int allowed, list;
    } constexpr rows[] = {
        {ZVT_ALLOWED_SSLV2_CIPHERS, 0},
        {ZVT_ALLOWED_SSLV3_CIPHERS, ZVT_V3_CIPHER_SPECS_EX},
        {ZVT_ALLOWED_TLSV10_CIPHERS, ZVT_TLSV10_CIPHER_SPECS_EX},
        {ZVT_ALLOWED_TLSV11_CIPHERS, ZVT_TLSV11_CIPHER_SPECS_EX},
        {ZVT_ALLOWED_TLSV12_CIPHERS, ZVT_TLSV12_CIPHER_SPECS_EX},
        {ZVT_ALLOWED_TLSV13_CIPHERS, ZVT_TLSV13_CIPHER_SPECS_EX},
        {ZVT_ALLOWED_DTLSV10_CIPHERS, ZVT_DTLSV10_CIPHER_SPECS_EX},
        {ZVT_ALLOWED_DTLSV12_CIPHERS, ZVT_DTLSV12_CIPHER_SPECS_EX},
        {ZVT_ALLOWED_SIGALG, ZVT_SSL_EXTN_SIGALG},
        {ZVT_ALLOWED_SIG_SCHEME, ZVT_TLS_EXTN_SIG_SCHEME},
    };
    const OpenEnvironment env(false);
    for (const auto& row : rows) {
        const Read names = read(env.handle, row.allowed);
        // The test must stop here without a value, because the lines below dereference it.
        ASSERT_TRUE(names.bytes && !names.bytes->empty()) << row.allowed;
        // An entry of 0 means that no list is written for these names; they only have to exist.
        if (row.list != 0) {
            EXPECT_EQ(set(env.handle, row.list, *names.bytes), 0) << row.list;
            EXPECT_EQ(read(env.handle, row.list), names);
        }
    }
    const char *first = nullptr, *second = nullptr;
    int length = 0;
    zvt_attribute_get_buffer(env.handle, ZVT_ALLOWED_SIGALG, &first, &length);
    zvt_attribute_get_buffer(env.handle, ZVT_ALLOWED_SIGALG, &second, &length);
    EXPECT_EQ(first, second);
}

TEST(NameLists, TellEmptyFromNone) {
    const OpenEnvironment env(false);
    // The columns empty and none hold the codes returned for an empty text and for the word none,
    // where 0 means accepted. The protocol lists take both, ZVT_TLS_EXTN_SIG_SCHEME_CERT takes
    // only the word, and the others take neither.
    struct {
        int id, empty, none;
    } constexpr rows[] = {
        {ZVT_SSL_EXTN_SIGALG, 702, 13},
        {ZVT_SSL_EXTN_SIGALG_ALLOWED, 702, 13},
        {ZVT_TLS_EXTN_SIG_SCHEME, 702, 13},
        {ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED, 702, 13},
        {ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED, 702, 13},
        {ZVT_TLS_EXTN_SUPPORTED_GROUPS, 702, 13},
        {ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED, 702, 13},
        {ZVT_TLS_EXTN_SIG_SCHEME_CERT, 702, 0},
        {ZVT_SSL_EXTN_ALPN, 0, 0},
        {ZVT_SSL_EXTN_NEXT_PROTOCOL_NEGOTIATION, 0, 0},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(setText(env.handle, row.id, ""), row.empty) << row.id;
        EXPECT_EQ(setText(env.handle, row.id, "none"), row.none) << row.id;
        EXPECT_EQ(setText(env.handle, row.id, "NoSuchName"), ZVT_INVALID_PARAMETER) << row.id;
    }
}

TEST(NameLists, KeepTheirOrder) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    EXPECT_EQ(setText(soc.handle, ZVT_SSL_EXTN_ALPN, "http/1.1, h2"), 0);
    EXPECT_EQ(read(soc.handle, ZVT_SSL_EXTN_ALPN), text("http/1.1,h2"));
    EXPECT_EQ(setText(soc.handle, ZVT_SSL_EXTN_ALPN, "h2,h2"), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(setText(soc.handle, ZVT_SSL_EXTN_NEXT_PROTOCOL_NEGOTIATION, "h2"), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(read(env.handle, ZVT_SSL_EXTN_ALPN), text(""));
    const OpenEnvironment fresh(false);
    // TLS 1.3 allows this scheme for signatures in certificates but not for those of the
    // handshake, so only the list for certificates takes it alone.
    EXPECT_EQ(setText(fresh.handle, ZVT_TLS_EXTN_SIG_SCHEME, "ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA256"), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(setText(fresh.handle, ZVT_TLS_EXTN_SIG_SCHEME_CERT, "ZVT_TLS_SIG_SCHEME_RSA_PKCS1_SHA256"), 0);
    // The list is cleared directly, because its attribute refuses both an empty text and none.
    fresh.get().algorithms->supportedGroups.clear();
    EXPECT_EQ(read(fresh.handle, ZVT_TLS_EXTN_SUPPORTED_GROUPS), text(""));
}

TEST(NameLists, AreReadByManyThreadsAtOnce) {
    const OpenEnvironment env;
    constexpr int ids[] = {ZVT_TLSV12_CIPHER_SPECS_EX, ZVT_TLSV12_CIPHER_SPECS, ZVT_TLS_EXTN_SUPPORTED_GROUPS, ZVT_ALLOWED_TLSV12_CIPHERS,
                           ZVT_FACTORY_IMPL_MAP};
    std::vector<Read> expected;
    for (const int id : ids)
        expected.push_back(read(env.handle, id));
    // The answers were first read by one thread, and each of the 10000 parallel reads must equal
    // them. A getter that rebuilt its text in shared storage could fail here. Mismatches are
    // counted atomically and reported once at the end.
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 500; ++round) {
                for (std::size_t row = 0; row < std::size(ids); ++row)
                    wrong += read(env.handle, ids[row]) == expected[row] ? 0 : 1;
            }
        });
    }
    // The threads use local variables by reference, so they must all end before this function
    // does.
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
}

TEST(NegotiatedValues, AreTexts) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    constexpr int ids[] = {
        ZVT_CONNECT_CIPHER_SPEC,           ZVT_CONNECT_CIPHER_SPEC_EX,         ZVT_CONNECT_COMPRESSION,     ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL,
        ZVT_TLS_EXTN_SUPPORTED_GROUP_USED, ZVT_TLS_EXTN_PEER_SUPPORTED_GROUPS, ZVT_TLS_EXTN_SIG_SCHEME_USED};
    for (const int id : ids)
        EXPECT_EQ(read(soc.handle, id), refused(ZVT_INVALID_STATE)) << id;
    soc.connect();
    SSLHandle& engine = *soc.get().sslHandle;
    engine.provenPeer.emplace().suite = 0xC02F;
    // The short form keeps only the low byte of the suite: 0xC02F becomes 2F, which is also the
    // code of 0x002F. Only the name in the next line tells them apart. A suite without a known
    // name, like 0xEEEE below, gives nothing there.
    EXPECT_EQ(read(soc.handle, ZVT_CONNECT_CIPHER_SPEC), text("2F"));
    EXPECT_EQ(read(soc.handle, ZVT_CONNECT_CIPHER_SPEC_EX), text("TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"));
    engine.provenPeer.emplace().suite = 0x000A;
    EXPECT_EQ(read(soc.handle, ZVT_CONNECT_CIPHER_SPEC), text("0A"));
    engine.provenPeer.emplace().suite = 0xEEEE;
    EXPECT_EQ(read(soc.handle, ZVT_CONNECT_CIPHER_SPEC_EX), nothing);
    EXPECT_EQ(read(soc.handle, ZVT_CONNECT_COMPRESSION), text("NONE"));
    EXPECT_EQ(read(soc.handle, ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL), nothing);
    // The existing record is changed here. Another emplace would replace it with a new one and
    // lose the suite.
    engine.provenPeer->alpnProtocol = ZVTBuffer(2, "h2");
    EXPECT_EQ(read(soc.handle, ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL), text("h2"));
    EXPECT_EQ(read(soc.handle, ZVT_TLS_EXTN_SUPPORTED_GROUP_USED), text("NONE"));
    EXPECT_EQ(read(soc.handle, ZVT_TLS_EXTN_SIG_SCHEME_PEER_USED), text("NONE"));
    // With no groups from the peer the answer is a single NUL byte with length 1, neither an empty
    // text nor NONE.
    EXPECT_EQ(read(soc.handle, ZVT_TLS_EXTN_PEER_SUPPORTED_GROUPS), text(std::string(1, '\0')));
}

}  // namespace
