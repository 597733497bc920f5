/*
 * Sets and reads text and pointer attributes through the public C calls, then compares the answers
 * with the fields inside the library that they ought to change. Each test opens its own
 * environment and, where the attribute belongs to a connection, an `OpenConnection` on top of it.
 * Several tests call `connect()` halfway, because the same request is answered differently before
 * and after it. The trace test at the end works through a plain function pointer, so what its hook
 * collects and which handle it asks are kept in globals.
 */
#include <gtest/gtest.h>

#include "attribute/accessors.h"
#include "cms/base/trace.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "state/environment/records.h"
#include "state/environment/revocation.h"

using namespace std::string_literals;

namespace {

// 511 bytes fit and 512 do not. The refused call must leave the earlier value in place, which is
// why the two use different letters. A lower-case "uri" reads back as "URI", so the getter shows
// the stored keyword and not the caller's spelling.
TEST(Directory, UriIsAKeyword) {
    const OpenEnvironment env(false);
    EXPECT_EQ(set(env.handle, ZVT_LDAP_SERVER, std::string(511, 'a')), 0);
    EXPECT_EQ(set(env.handle, ZVT_LDAP_SERVER, std::string(512, 'b')), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_EQ(read(env.handle, ZVT_LDAP_SERVER), text(std::string(511, 'a')));
    EXPECT_EQ(setText(env.handle, ZVT_LDAP_SERVER, "uri"), 0);
    EXPECT_EQ(read(env.handle, ZVT_LDAP_SERVER), text("URI"));
    setText(env.handle, ZVT_LDAP_USER_PW, "secret");
    EXPECT_TRUE(env.get().revocation->ldapServers.current().password.isSensitiveData());
}

TEST(Keywords, ChooseTheTrustedAuthorityForm) {
    const OpenEnvironment env(false);
    // A reference to the live field, so every check below sees the value as the last call left it.
    const std::uint32_t& type = env.get().connectionSettings.tcaIdentifierType;
    // Only the first element names its type. It fixes the list's element type as a pair of `const
    // char*` and `unsigned`, to which the braced ones then convert.
    for (const auto& [word, expected] : {std::pair("CERT_SHA1", 3u), {"2", 2u}, {"PRE_AGREED", 0u}, {"X509_NAME", 2u}}) {
        EXPECT_EQ(setText(env.handle, ZVT_SSL_EXTN_TCA_ID, word), 0);
        EXPECT_EQ(type, expected);
    }
    // The cast gives all four elements one type; a bare `nullptr` would break the deduction. Case
    // matters here: "X509_NAME" is accepted above and "x509_name" is not.
    for (const char* word : {"x509_name", "4", "", static_cast<const char*>(nullptr)})
        EXPECT_EQ(setText(env.handle, ZVT_SSL_EXTN_TCA_ID, word), ZVT_ATTRIBUTE_INVALID_ENUMERATION);
    // "X509_NAME" was the last accepted word, so 2 shows that none of the refused ones changed the
    // field.
    EXPECT_EQ(type, 2u);
}

TEST(Keywords, PolicySetsAreSwitchedOffByNone) {
    const OpenEnvironment env(false);
    EXPECT_EQ(setText(env.handle, ZVT_VALIDATION_USER_INITIAL_POLICY_SET, "policies"), 0);
    EXPECT_TRUE(env.get().chains->userInitialPolicySetEnabled);
    for (const char* off : {"NONE", ""}) {
        // Switched on again for each word, otherwise "" would pass merely because "NONE" had
        // already cleared the flag.
        env.get().chains->userInitialPolicySetEnabled = true;
        EXPECT_EQ(setText(env.handle, ZVT_VALIDATION_USER_INITIAL_POLICY_SET, off), 0);
        EXPECT_FALSE(env.get().chains->userInitialPolicySetEnabled);
        EXPECT_EQ(env.get().chains->userInitialPolicySet, "");
    }
}

TEST(UserPointer, IsKeptUnlessItSpellsATestSwitch) {
    const OpenEnvironment env(false);
    // Both outputs start with marker values. The getter must succeed without writing the length,
    // and with a null handle it leaves the pointer alone too.
    const auto pointerOf = [](void* handle) {
        const char* pointer = "untouched";
        int length = 77;
        EXPECT_EQ(zvt_attribute_get_buffer(handle, ZVT_USER_ENVPTR, &pointer, &length), 0);
        EXPECT_EQ(length, 77);
        return pointer;
    };
    static const char mine[] = "mine";
    EXPECT_EQ(setText(env.handle, ZVT_USER_ENVPTR, mine), 0);
    // Compares addresses, not characters: the library has to hand back the very pointer it was
    // given. The text pointed to must therefore live long enough, here as a static array.
    EXPECT_EQ(pointerOf(env.handle), mine);
    // Set beforehand so that the first word has something to switch off.
    env.get().records->paddingSmart = true;
    for (const char* word :
         {"ZVT_PADDINGNORMAL_ON", "ZVT_TEST_OCSP_RESPONSEDATAabc", "ZVT_CERTIFICATEMESSAGE_NOCHAIN", "ZVT_CLIENTHELLOVERSIONTOLERANCE302"})
        EXPECT_EQ(setText(env.handle, ZVT_USER_ENVPTR, word), 0);
    EXPECT_FALSE(env.get().records->paddingSmart);
    // Whatever follows the name of the switch is its value: "abc" here, and "302" for the hello
    // version below.
    EXPECT_EQ(env.get().revocation->testOcspResponseData, "abc");
    EXPECT_TRUE(env.get().connectionSettings.certificateMessageNoChain);
    EXPECT_EQ(env.get().hellos->clientHelloVersionOverride, "302");
    // The four switches were accepted with 0, yet none of them took the place of the application's
    // pointer.
    EXPECT_EQ(pointerOf(env.handle), mine);
    EXPECT_EQ(setText(env.handle, ZVT_USER_ENVPTR, nullptr), ZVT_ATTRIBUTE_INVALID_LENGTH);
    EXPECT_STREQ(pointerOf(nullptr), "untouched");
}

TEST(UserData, OutlivesItsReplacement) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    soc.connect();
    EXPECT_EQ(read(soc.handle, ZVT_USER_DATA), nothing);
    // `set` passes the size 3, so the NUL in the middle is kept. `setText` would pass 0 and leave
    // the length to the library.
    EXPECT_EQ(set(soc.handle, ZVT_USER_DATA, "a\0b"s), 0);
    EXPECT_EQ(read(soc.handle, ZVT_USER_DATA), text("a\0b"s));
    const std::shared_ptr<ZVTBuffer> inUse = soc.get().userData;  // a running I/O callback holds it like this
    // The empty value arrives as a null pointer and drops the data. The connection must let go of
    // its buffer instead of emptying it, because `inUse` still shares it and expects all 3 bytes.
    EXPECT_EQ(set(soc.handle, ZVT_USER_DATA, ""), 0);
    EXPECT_EQ(inUse->getLength(), 3u);
    EXPECT_EQ(read(soc.handle, ZVT_USER_DATA), nothing);
}

TEST(Transcript, IsToldAsBytesAndText) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    EXPECT_EQ(read(soc.handle, ZVT_HANDSHAKE_TRANSCRIPT), refused(ZVT_INVALID_STATE));
    EXPECT_EQ(setText(soc.handle, ZVT_HANDSHAKE_TRANSCRIPT, ""), ZVT_INVALID_STATE);
    soc.connect();
    SSLHandle& engine = *soc.get().sslHandle;
    // A handshake message starts with one type byte and three length bytes, so four zero bytes are
    // a complete HelloRequest without a body.
    const std::string helloRequest(4, '\0');
    engine.handshakeBuffer.append(ZVTASNCBuffer(std::string_view(helloRequest)));
    EXPECT_EQ(read(soc.handle, ZVT_HANDSHAKE_TRANSCRIPT), text(helloRequest));
    EXPECT_FALSE(read(soc.handle, ZVT_HANDSHAKE_TRANSCRIPT_TEXT).bytes->empty());
    engine.state = 1;  // in the middle of a handshake, which still needs the transcript
    EXPECT_EQ(setText(soc.handle, ZVT_HANDSHAKE_TRANSCRIPT, ""), ZVT_INVALID_STATE);
    engine.state = 4;
    EXPECT_EQ(setText(soc.handle, ZVT_HANDSHAKE_TRANSCRIPT, ""), 0);
    // An empty transcript is a non-null pointer with length 0, which `Read` keeps apart from
    // `nothing`.
    EXPECT_EQ(read(soc.handle, ZVT_HANDSHAKE_TRANSCRIPT), text(""));
}

TEST(ValidationTexts, CountTheirNul) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    EXPECT_EQ(read(soc.handle, ZVT_VALIDATION_LOG), nothing);
    SecureSocHandle& connection = soc.get();
    // The entries are joined without a separator and a single NUL is counted at the end: 10 + 10 +
    // 1 = 21 bytes.
    connection.validationLog = {"[Error=]0[", "[Error=]1["};
    // Stops the test here if there is no validator, because `front()` on an empty container is
    // undefined.
    ASSERT_FALSE(connection.d_valManagerPtr->getValidators().empty());
    ZVTValidator& validator = connection.d_valManagerPtr->getValidators().front();
    validator.unknownRevocationSubject = "CN=u";
    validator.unknownRevocationSubjectNoAIA = "CN=n";
    validator.validationFailSubject = "CN=f";
    EXPECT_EQ(read(soc.handle, ZVT_VALIDATION_LOG), text("[Error=]0[[Error=]1[\0"s));
    EXPECT_EQ(read(soc.handle, ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT), nothing);  // unknownRevocation is false
    validator.unknownRevocation = true;
    // Gives every validator the same findings, so the answers do not depend on which one the
    // getter consults. The cast limits the assignment to the `ZVTFindings` part and leaves the
    // rest of each validator as it was.
    for (ZVTValidator& another : connection.d_valManagerPtr->getValidators())
        static_cast<ZVTFindings&>(another) = validator;
    EXPECT_EQ(read(soc.handle, ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT), text("CN=u\0"s));
    EXPECT_EQ(read(soc.handle, ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA), text("CN=n\0"s));
    EXPECT_EQ(read(soc.handle, ZVT_VALIDATIONFAIL_SUBJECT), text("CN=f\0"s));
    EXPECT_EQ(setText(soc.handle, ZVT_VALIDATION_LOG, "x"), ZVT_INVALID_PARAMETER);
    soc.connect();
    EXPECT_EQ(setText(soc.handle, ZVT_VALIDATION_LOG, "x"), ZVT_INVALID_STATE);
    EXPECT_EQ(setText(soc.handle, ZVT_VALIDATION_LOG, "None"), 0);
    EXPECT_EQ(read(soc.handle, ZVT_VALIDATION_LOG), nothing);
    EXPECT_EQ(read(soc.handle, ZVT_VALIDATIONFAIL_SUBJECT), nothing);
}

std::string hookText;
void* askedByHook = nullptr;
void hook(void*, const char* record, int length) {
    hookText.append(record, static_cast<std::size_t>(length));
    const char* label = nullptr;
    int labelLength = 0;
    // Another getter may have written this record. The hook may call a getter all the same, and the library must catch what it throws.
    zvt_attribute_get_buffer(askedByHook, ZVT_KEYRING_LABEL, &label, &labelLength);
    throw 1;
}

// The trace shows the names of attributes and their harmless values, but no passwords and keys.
TEST(Trace, NamesAttributesAndHidesSecrets) {
    hookText.clear();
    {
        // The hook is registered on `listener`, yet it has to receive what happens on `env`: the
        // trace is shared between environments.
        const OpenEnvironment listener(false), env(false);
        EXPECT_EQ(zvt_attribute_set_callback(listener.handle, ZVT_TRACE_HOOK, reinterpret_cast<void*>(hook)), 0);
        setText(env.handle, ZVT_KEYRING_LABEL, "visible label");
        askedByHook = env.handle;
        read(env.handle, ZVT_KEYRING_LABEL);
        for (const int id : {ZVT_KEYRING_PW, ZVT_PKCS11_TOKEN_PWD, ZVT_LDAP_USER_PW, ZVT_MSCNG_PIN, ZVT_KEYRING_DATA})
            EXPECT_EQ(setText(env.handle, id, "hidden"), 0);
        for (const int id : {ZVT_KEYRING_PW, ZVT_LDAP_USER_PW, ZVT_MSCNG_PIN, ZVT_KEYRING_DATA})
            EXPECT_EQ(read(env.handle, id), text("hidden"));
        zvt_attribute_set_enum(env.handle, ZVT_PROTOCOL_TLSV12, 1);
        zvt_attribute_set_enum(env.handle, ZVT_VACCINATE, 1);
        zvt_attribute_set_enum(env.handle, 492, 1);
        // Narrows the trace to the application level, at which the message set next must still
        // come through.
        ZVTTrace::s_defaultTracePtr->setFilter(~0u, ZVT_TRACE_LEVEL_APPLICATION);
        EXPECT_EQ(setText(env.handle, ZVT_USERTRACEMESSAGE, "from the application"), 0);
    }
    // The environment was closed at the end of the block, so a later record must not make the hook
    // use its handle.
    askedByHook = nullptr;
    ZVTTrace::s_defaultTracePtr->turnOff();
    for (const char* shown : {"ZVT_KEYRING_LABEL", "visible label", "ZVT_PROTOCOL_TLSV12", "ZVT_TRUE", "ZVT_KEYRING_PW", "492", "New error[ 701 ]",
                              "from the application"})
        EXPECT_NE(hookText.find(shown), std::string::npos) << shown;
    // The five secrets were set and four of them read back in full, so the value did pass through
    // the calls that are traced.
    EXPECT_EQ(hookText.find("hidden"), std::string::npos);
}

}  // namespace
