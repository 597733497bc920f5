/*
 * Attributes that carry texts, key material or reports are written and read here as counted
 * buffers. Most tests set a value, read it back and then look at the state behind the handle, such
 * as the keys or the ticket keys of the environment. A read has three outcomes that must not be
 * mixed up: a text, which may be empty, nothing at all, or a refusal with a code.
 * OpenEnvironment(false) leaves the environment uninitialised, which is enough for plain settings
 * but not for caches and ticket keys.
 */
#include <gtest/gtest.h>

#include "attribute/accessors.h"
#include "cms/crypto/utility.h"
#include "state/context.h"
#include "state/environment/keys.h"
#include "state/environment/sessions.h"

using namespace std::string_literals;

namespace {

TEST(BufferFrame, TakesExactlyTheCountedBytes) {
    const OpenEnvironment env(false);
    EXPECT_EQ(zvt_attribute_set_buffer(env.handle, ZVT_KEYRING_FILE, "abcdef", 3), 0);
    EXPECT_EQ(read(env.handle, ZVT_KEYRING_FILE), text("abc"));
    // The handle is null as well, so this result shows that the length is checked before the
    // handle. A length of -1 is accepted together with a null buffer, as in the next line, and
    // then clears the value.
    EXPECT_EQ(zvt_attribute_set_buffer(nullptr, ZVT_KEYRING_FILE, "abc", -1), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_EQ(zvt_attribute_set_buffer(env.handle, ZVT_KEYRING_FILE, nullptr, -1), 0);
    EXPECT_EQ(read(env.handle, ZVT_KEYRING_FILE), nothing);
    int length = 0;
    const char* buffer = nullptr;
    EXPECT_EQ(zvt_attribute_get_buffer(env.handle, ZVT_KEYRING_FILE, nullptr, &length), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(zvt_attribute_get_buffer(env.handle, ZVT_USER_ENVPTR, nullptr, nullptr), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(zvt_attribute_get_buffer(nullptr, ZVT_KEYRING_FILE, &buffer, &length), ZVT_INVALID_HANDLE);
}

// Each text has its own place. A pointer from one getter stays valid while others are called.
TEST(PlainTexts, ComeBackAsTheyWere) {
    constexpr int ids[] = {ZVT_KEYRING_FILE,
                           ZVT_KEYRING_STASH_FILE,
                           ZVT_KEYRING_LABEL,
                           ZVT_PKCS11_DRIVER_PATH,
                           ZVT_PKCS11_TOKEN_LABEL,
                           ZVT_LDAP_SERVER,
                           ZVT_LDAP_USER,
                           ZVT_LDAP_USER_PW,
                           ZVT_LDAP_DRIVER_PATH,
                           ZVT_OCSP_URL,
                           ZVT_OCSP_REQUEST_SIGKEYLABEL,
                           ZVT_OCSP_PROXY_SERVER_NAME,
                           ZVT_HTTP_PROXY_SERVER_NAME,
                           ZVT_LIBCURLNAME,
                           ZVT_MSCNG_CRYPTO_PROVIDER,
                           ZVT_MSCNG_STORAGE_PROVIDER,
                           ZVT_MSCNG_PIN,
                           ZVT_KEYRING_PW};
    const OpenEnvironment env(false);
    for (const int id : ids)
        EXPECT_EQ(setText(env.handle, id, ("value of " + std::to_string(id)).c_str()), 0) << id;
    // All pointers are collected before the first one is compared. If the getters shared one
    // buffer, the earlier pointers would by then show a later text. The values contain their IDs,
    // so a mix-up cannot go unnoticed.
    std::vector<const char*> answers;
    for (const int id : ids) {
        const char* buffer = nullptr;
        int length = 0;
        EXPECT_EQ(zvt_attribute_get_buffer(env.handle, id, &buffer, &length), 0);
        answers.push_back(buffer);
    }
    for (std::size_t i = 0; i < std::size(ids); ++i) {
        const std::string expected = "value of " + std::to_string(ids[i]);
        EXPECT_EQ(std::string(answers[i], expected.size()), expected);
    }
}

TEST(PlainTexts, EmptyValuesClear) {
    const OpenEnvironment env(false);
    for (const int id :
         {ZVT_KEYRING_FILE, ZVT_KEYRING_STASH_FILE, ZVT_KEYRING_LABEL, ZVT_PKCS11_TOKEN_LABEL, ZVT_HTTP_PROXY_SERVER_NAME, ZVT_KEYRING_PW}) {
        // A value must be there first, or the read below would give nothing even if the empty text
        // had been ignored.
        setText(env.handle, id, "x");
        EXPECT_EQ(setText(env.handle, id, ""), 0);
        EXPECT_EQ(read(env.handle, id), nothing) << id;
    }
    setText(env.handle, ZVT_OCSP_URL, "http://ocsp");
    EXPECT_EQ(setText(env.handle, ZVT_OCSP_URL, ""), 0);
    EXPECT_EQ(read(env.handle, ZVT_OCSP_URL), text("http://ocsp"));  // an empty text does not clear this value
    EXPECT_EQ(read(env.handle, ZVT_LIBCURLNAME), text(""));
    // These attributes refuse an empty text by its length instead of taking it as a wish to clear.
    for (const int id : {ZVT_MSCNG_PIN, ZVT_KEYRING_LABEL_EX, ZVT_FILTER_BY_EXTENDEDKEYUSAGE, ZVT_SSL_EXTN_SESSIONTICKET_NAME})
        EXPECT_EQ(setText(env.handle, id, ""), ZVT_ATTRIBUTE_INVALID_LENGTH) << id;
}

// File and data exclude each other: setting one drops the other. Empty data is accepted but does
// not drop the file name. The NUL inside the data is counted, so all five bytes come back.
TEST(Keyring, IsAFileOrData) {
    const OpenEnvironment env(false);
    const std::string data = "ab\0cd"s;
    setText(env.handle, ZVT_KEYRING_FILE, "keys.p12");
    EXPECT_EQ(set(env.handle, ZVT_KEYRING_DATA, data), 0);
    EXPECT_EQ(read(env.handle, ZVT_KEYRING_DATA), text(data));
    EXPECT_EQ(read(env.handle, ZVT_KEYRING_FILE), nothing);
    EXPECT_TRUE(env.get().keys->keyringData.isSensitiveData());
    setText(env.handle, ZVT_KEYRING_FILE, "keys.p12");
    EXPECT_EQ(read(env.handle, ZVT_KEYRING_DATA), nothing);
    EXPECT_EQ(setText(env.handle, ZVT_KEYRING_DATA, ""), 0);
    EXPECT_EQ(read(env.handle, ZVT_KEYRING_FILE), text("keys.p12"));
}

TEST(Keyring, PasswordGoesIntoTheCallersBuffer) {
    const OpenEnvironment env(false);
    char storage[] = "??????????";
    // The length goes in as the capacity of the buffer and comes out as the length of the
    // password. The getter must fill the given place and leave the pointer alone, unlike the
    // getters that hand out a pointer of their own.
    const auto copy = [&](char* place, int capacity) {
        const char* buffer = place;
        int length = capacity;
        const int code = zvt_attribute_get_buffer(env.handle, ZVT_KEYRING_PW_EX, &buffer, &length);
        EXPECT_EQ(buffer, place);
        return std::pair(code, length);
    };
    EXPECT_EQ(copy(storage, 7), std::pair(0, 7));  // no password: nothing changes
    setText(env.handle, ZVT_KEYRING_PW, "secret");
    // A null place only asks for the length, which is 6 for "secret" without a NUL. With room for
    // 5 the same length comes back with an error and not a byte is written. With room for exactly
    // 6 the call succeeds and adds no NUL, so the question mark behind the password survives.
    EXPECT_EQ(copy(nullptr, 0), std::pair(0, 6));
    EXPECT_EQ(copy(storage, 5), std::pair(ZVT_ATTRIBUTE_INSUFFICIENT_BUFFER_SIZE, 6));
    EXPECT_STREQ(storage, "??????????");
    EXPECT_EQ(copy(storage, 6), std::pair(0, 6));
    EXPECT_STREQ(storage, "secret????");
}

TEST(KeyLabels, AddUpAndTheFirstOneLeads) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    EXPECT_EQ(read(soc.handle, ZVT_KEYRING_LABEL), text(""));
    EXPECT_EQ(read(env.handle, ZVT_KEYRING_LABEL), nothing);
    // Blanks and commas separate labels, but a comma after a backslash belongs to its label. This
    // text gives three labels: one, then two\,2 and then three. The next call appends a fourth
    // instead of replacing them.
    EXPECT_EQ(setText(soc.handle, ZVT_KEYRING_LABEL_EX, "one, two\\,2 three"), 0);
    EXPECT_EQ(setText(soc.handle, ZVT_KEYRING_LABEL_EX, "four"), 0);
    EXPECT_EQ(read(soc.handle, ZVT_KEYRING_LABEL_EX), text("one,two\\,2,three,four"));
    EXPECT_EQ(read(soc.handle, ZVT_KEYRING_LABEL), text("one"));
    // The word None empties the list but not the leading label, which is kept separately.
    EXPECT_EQ(setText(soc.handle, ZVT_KEYRING_LABEL_EX, "None"), 0);
    EXPECT_EQ(read(soc.handle, ZVT_KEYRING_LABEL_EX), text(""));
    EXPECT_EQ(read(soc.handle, ZVT_KEYRING_LABEL), text("one"));
    EXPECT_EQ(read(env.handle, ZVT_KEYRING_LABEL_EX), text(""));
}

TEST(KeyLabels, TheCertificateCallbackMayChoose) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    soc.connect();
    EXPECT_EQ(setText(soc.handle, ZVT_KEYRING_LABEL, "mine"), ZVT_INVALID_STATE);
    // After connect the label is locked, except while this flag is set. The list in
    // ZVT_KEYRING_LABEL_EX stays locked even then.
    soc.get().inClientCertCallback = true;
    EXPECT_EQ(setText(soc.handle, ZVT_KEYRING_LABEL, "mine"), 0);
    EXPECT_EQ(setText(soc.handle, ZVT_KEYRING_LABEL_EX, "mine"), ZVT_INVALID_STATE);
    EXPECT_EQ(read(soc.handle, ZVT_KEYRING_LABEL), text("mine"));
}

TEST(Tokens, SwitchAcceleratorsOff) {
    const OpenEnvironment env(false);
    zvt_attribute_set_enum(env.handle, ZVT_ACCELERATOR_RAINBOW_CS, ZVT_ACCELERATOR_RAINBOW_CS_ON);
    // Even an empty driver path turns off the accelerator that was just switched on, and the mode
    // no longer counts as a default.
    EXPECT_EQ(setText(env.handle, ZVT_PKCS11_DRIVER_PATH, ""), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_ACCELERATOR_RAINBOW_CS), ZVT_ACCELERATOR_RAINBOW_CS_OFF);
    EXPECT_FALSE(env.get().keys->ncipherAcceleratorModeDefaulted);
}

TEST(TicketKeys, AreInstalledWholeOrNotAtAll) {
    const OpenEnvironment env;
    TicketKeys& keys = env.get().sessions->ticketKeys;
    const std::string first(64, 'a'), second(64, 'b');
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY, std::string(63, 'x')), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY, std::string(65, 'x')), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_FALSE(keys.keySetByApplication);
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY, first), 0);
    // A second key moves the first to previousKey. A key must have exactly 64 bytes; the refused
    // lengths of 63 and 65 leave keySetByApplication unset.
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY, second), 0);
    EXPECT_EQ(keys.key.compare(ZVTASNCBuffer(std::string_view(second))), 0);
    EXPECT_EQ(keys.previousKey.compare(ZVTASNCBuffer(std::string_view(first))), 0);
    EXPECT_TRUE(keys.key.isSensitiveData());
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_NAME, "12345"), 0);
    EXPECT_EQ(keys.keyName.getLength(), 5u);

    const Read offered = read(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY), another = read(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY);
    EXPECT_EQ(offered.bytes->size(), 64u);
    EXPECT_NE(offered, another);
    EXPECT_EQ(keys.key.compare(ZVTASNCBuffer(std::string_view(second))), 0);  // reading makes a new key, which is not used until it is set
}

// Servers that share a ticket key can pass it on encrypted. Every environment that has the private key for the chosen label can install it.
TEST(TicketKeys, TravelWrapped) {
    const pki::Identity root = pki::makeAuthority("Test Root"), wrapper = pki::makeLeaf("wrapper", root, {.key = pki::KeyKind::RSA});
    const std::string keyring = pki::keyring({{wrapper, "wrap"}}, {root});
    const OpenEnvironment env(
        true, [&](EnvironmentHandle& environment) { environment.keys->keyringData = ZVTBuffer(ZVTASNCBuffer(std::string_view(keyring))); });
    TicketKeys& keys = env.get().sessions->ticketKeys;
    EXPECT_EQ(setText(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY_KEYLABEL, "wrap"), 0);
    // With a key label set, the read gives the new ticket key encrypted for that label. The result
    // has 256 bytes, the size of a 2048-bit RSA modulus, however short the content is. Setting it
    // again decrypts it to 64 bytes.
    const Read wrapped = read(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY);
    ASSERT_TRUE(wrapped.bytes);
    EXPECT_EQ(wrapped.bytes->size(), 256u);
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY, *wrapped.bytes), 0);
    EXPECT_EQ(keys.key.getLength(), 64u);

    const ZVTKeyRecord* const record = env.get().securityContext->GetKeyByLabel("wrap", true);
    // The nine bytes are encrypted correctly, so the set call fails only over the length of the
    // decrypted key. The key installed before must remain.
    const ZVTBuffer tooShort = ZVTKRYUtility::encryptData_RSAPKCS(record->GetPublicKey(), ZVTASNCBuffer(std::string_view("too short")));
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY, std::string(ZVTString(ZVTASNCBuffer(tooShort)))), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_EQ(keys.key.getLength(), 64u);
    // The right length for a plain key does not help while a label is set, because the value is
    // then taken as encrypted.
    EXPECT_NE(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY, std::string(64, 'x')), 0);
    EXPECT_EQ(keys.key.getLength(), 64u);

    EXPECT_EQ(setText(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY_KEYLABEL, "nobody"), 0);
    // Success does not prove that a key is installed: for a label that the keyring does not have,
    // the call returns 0 and leaves the key empty.
    EXPECT_EQ(set(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY, "whatever"), 0);
    EXPECT_TRUE(keys.key.empty());
    EXPECT_EQ(read(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_KEY).bytes->size(), 64u);
}

TEST(Diagnostics, NeedAnInitialisedEnvironment) {
    const OpenEnvironment fresh(false), env;
    for (const int id : {ZVT_FACTORY_IMPL_MAP, ZVT_CRLCACHE_SOURCES, ZVT_SIDCACHE_STATS, ZVT_VALSTATUSCACHE_STATS, ZVT_OCSPCACHE_STATS,
                         ZVT_SSL_EXTN_SESSIONTICKET_KEY, ZVT_SSL_EXTN_SESSIONTICKET_NAME})
        EXPECT_EQ(read(fresh.handle, id), refused(ZVT_INVALID_STATE)) << id;
    // This report counts its final NUL, so it has 14 bytes. The suffix s keeps that NUL in the
    // expected text.
    EXPECT_EQ(read(env.handle, ZVT_CRLCACHE_SOURCES), text("cache unused.\0"s));
    EXPECT_NE(read(env.handle, ZVT_FACTORY_IMPL_MAP).bytes->find("   "), std::string::npos);
    EXPECT_TRUE(read(env.handle, ZVT_SIDCACHE_STATS).bytes->starts_with("read_hit: 0, "));
    EXPECT_EQ(read(env.handle, ZVT_VALSTATUSCACHE_STATS), nothing);
    // The version does not depend on the state of the environment and can be read before
    // initialisation.
    EXPECT_EQ(read(fresh.handle, ZVT_VERSION_NUMBER), text(ZVTSSL_FILE_VERSION));
    EXPECT_EQ(read(env.handle, ZVT_UNEXPECTED_DATA).code, 0);
}

}  // namespace
