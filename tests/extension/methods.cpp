// What each extension checks and agrees.

#include "end.h"
#include "state/environment/algorithms.h"
#include "state/environment/hellos.h"
#include "state/environment/revocation.h"

namespace {

using Prepare = std::function<void(End&)>;
// Used by the cases that test an End exactly as its constructor leaves it.
void nothing(End&) {}

// One hello from a client and the server's expected reaction. An extension is written as two bytes
// of type, two bytes of length and then its data, so "0001000102" is type 1 with the single byte
// 02.
struct Request {
    const char* name;
    Prepare prepare;
    // An empty answer means that the server returns an empty string, not a block of length zero.
    std::string extension, answer;  // whole extensions in digits
    // The alert and the error code with a space between them, as in "50 -10011". The default
    // stands for a hello that is accepted, so those cases can leave it out.
    std::string refused = {};

    // GoogleTest finds this by argument-dependent lookup and prints the digits when a case fails.
    // Without it, the output would show the raw bytes of the struct.
    friend void PrintTo(const Request& test, std::ostream* out) { *out << test.extension; }
};
class ServerAnswers : public testing::TestWithParam<Request> {};

// Each case gets a fresh server, so no setting or choice leaks into the next one. The preparation
// must come before the hello, because the server reads its settings while it answers.
TEST_P(ServerAnswers, Request) {
    const Request& test = GetParam();
    End server(true);
    test.prepare(server);
    std::string reply;
    // If answer throws, the assignment does not happen and reply stays empty. The comparison below
    // therefore also holds for refused hellos, whose expected answer is empty.
    EXPECT_EQ(server.refused([&] { reply = server.answer(block(test.extension)); }), test.refused);
    EXPECT_EQ(reply, test.answer.empty() ? "" : block(test.answer));
}

// alpnOffer has 0x12 bytes of data: a list length of 0x10, then "spdy/3" and "http/1.1", each
// behind one byte of length (1 + 6 + 1 + 8 = 16). abc names the host "a.b.c": a list of 8 bytes
// with name type 00, length 5 and five characters.
const std::string alpnOffer = "00100012001006737064792F3308687474702F312E31", abc = "0000000A0008000005612E622E63";
// The capitals are deliberate: the clients ask for "a.b.c", so a match shows that case does not
// count.
const Prepare serveHosts = [](End& server) { server.settings().serverNameKeyMap.add("A.B.c", "two"); };
// The map is not empty but lacks the requested name. Together with the critical flag this turns an
// ignored name into a refusal.
const Prepare insistOnHosts = [](End& server) {
    server.settings().serverNameKeyMap.add("other", "two");
    server.settings().serverNameListCritical = true;
};
// Sets the same list for both protocol extensions, so one preparation serves ALPN and NPN cases.
// The lambda owns a NameList because it runs later, when the array behind the initializer_list no
// longer exists.
Prepare speak(std::initializer_list<ZVTConstString> names) {
    return [list = NameList(names)](End& server) {
        server.settings().alpnList.setAPIList(list);
        server.settings().npnList.setAPIList(list);
    };
}
// Switches on both forms of the status request and OCSP itself. The case SwitchedOff shows that
// without them even a malformed request is ignored.
const Prepare staple = [](End& server) {
    server.environment->hellos->certStatusRequestEnable = server.environment->hellos->multipleCertStatusRequestEnable =
        server.environment->revocation->ocspEnable = true;
};
// Without this switch the server skips the padding extension. With it, a byte other than zero is
// refused.
const Prepare pad = [](End& server) { server.environment->hellos->paddingExtensionEnable = true; };
const Prepare suiteB192 = [](End& server) { server.environment->algorithms->suiteB192Mode = true; };
// Marks the session as resumed. Several extensions then no longer count, so the cases that use
// this send malformed or unacceptable data and expect silence.
const Prepare resume = [](End& server) { server.session().newSession = false; };

// An unknown name is passed over unless names are critical, and then it gives alert 112. Broken
// lengths give 50: NameBeyondList claims 6 characters where 5 follow, and ListBeyondExtension
// claims 0x0108 bytes where 8 follow. An empty list is tolerated without an answer.
INSTANTIATE_TEST_SUITE_P(ServerName, ServerAnswers,
                         testing::Values(Request{"KnownHost", serveHosts, abc, "00000000"}, Request{"WithoutMap", nothing, abc, ""},
                                         Request{"UnknownHost", serveHosts,
                                                 "0000000600040000"
                                                 "0161",
                                                 ""},
                                         Request{"UnknownHostWhenCritical", insistOnHosts, abc, "", "112 -10011"},
                                         Request{"EmptyList", serveHosts, "000000020000", ""},
                                         Request{"OtherNameType", serveHosts, "0000000A0008010005612E622E63", "", "50 -10011"},
                                         Request{"ListOfThreeBytes", serveHosts, "000000050003000000", "", "50 -10011"},
                                         Request{"NameBeyondList", serveHosts, "0000000A0008000006612E622E63", "", "50 -10011"},
                                         Request{"ListBeyondExtension", serveHosts, "0000000A0108000005612E622E63", "", "50 -10011"}),
                         [](const auto& test) { return test.param.name; });

// ServerOrderDecides: the client lists "spdy/3" first, but the server prefers "http/1.1" and
// answers with that alone. NoneConfigured sends a single stray byte, which goes unnoticed because
// a server without a list does not read the offer. NPN works the other way round: the client sends
// no data and the server lists all its names, 1 + 8 + 1 + 6 = 16 bytes. If both extensions come,
// only ALPN is answered, even when NPN stands first.
INSTANTIATE_TEST_SUITE_P(
    ApplicationProtocol, ServerAnswers,
    testing::Values(Request{"ServerOrderDecides", speak({"http/1.1", "spdy/3"}), alpnOffer, "0010000B000908687474702F312E31"},
                    Request{"NoneConfigured", nothing, "0010000100", ""}, Request{"NoneInCommon", speak({"spdy/2"}), alpnOffer, "", "120 -10011"},
                    Request{"EmptyOffer", speak({"spdy/2"}), "00100000", "", "120 -10011"},
                    Request{"MalformedOffer", speak({"spdy/2"}), "00100003000000", "", "50 -10011"},
                    Request{"NextProtocol", speak({"http/1.1", "spdy/3"}), "33740000", "3374001008687474702F312E3106737064792F33"},
                    Request{"NextProtocolWithData", speak({"spdy/3"}), "3374000100", "", "50 -10011"},
                    Request{"ALPNBeforeNextProtocol", speak({"spdy/3"}), "33740000" + alpnOffer, "00100009000706737064792F33"}),
    [](const auto& test) { return test.param.name; });

// Alert 50 marks data that cannot be parsed, such as a group list of 3 bytes where each group
// takes two. Alert 40 marks well-formed data that leaves no choice, such as an empty list of
// groups or point formats. SignaturesTooShort and BadSignaturesOfResumption send the same bytes,
// and only the new session refuses them. Of the point formats 00, 01 and 02, the server confirms
// just 00, the uncompressed one.
INSTANTIATE_TEST_SUITE_P(KeyExchange, ServerAnswers,
                         testing::Values(Request{"SignaturesWithoutMatch", nothing, "000D000400020101", "", "40 447"},
                                         Request{"SignaturesTooShort", nothing, "000D000100", "", "50 -10011"},
                                         Request{"SignatureListTooShort", nothing, "000D0004000104010000", "", "50 -10011"},
                                         Request{"BadSignaturesOfResumption", resume, "000D000100", ""},
                                         Request{"GroupsEmpty", nothing, "000A00020000", "", "40 -10011"},
                                         Request{"GroupsOdd", nothing, "000A00050003001700", "", "50 -10011"},
                                         Request{"GroupsTooShort", nothing, "000A000100", "", "50 -10011"},
                                         Request{"PointFormats", nothing, "000B000403000102", "000B00020100"},
                                         Request{"OnlyCompressedPoints", nothing, "000B00020101", ""},
                                         Request{"NoPointFormat", nothing, "000B000100", "", "40 -10011"}),
                         [](const auto& test) { return test.param.name; });

// The ordinary request is type 01 with two empty lists of two length bytes each, and the server
// promises a status with an empty extension. ExtensionsNoDER puts the single byte 55 where a DER
// structure belongs. OnResumption repeats the bytes of OtherType, which a new session refuses and
// a resumed one ignores.
INSTANTIATE_TEST_SUITE_P(StatusRequest, ServerAnswers,
                         testing::Values(Request{"Ordinary", staple, "000500050100000000", "00050000"},
                                         Request{"WithoutData", staple, "00050000", "00050000"}, Request{"SwitchedOff", nothing, "0005000102", ""},
                                         Request{"OtherType", staple, "000500050200000000", "", "50 -10011"},
                                         Request{"ExtensionsNoDER", staple,
                                                 "0005000601000000"
                                                 "0155",
                                                 "", "50 -10011"},
                                         Request{"Multiple", staple, "00110009000702000400000000", "00110000"},
                                         Request{"MultipleEmptyList", staple, "001100020000", "", "50 -10011"},
                                         Request{"OnResumption", [](End& server) { staple(server), resume(server); }, "000500050200000000", ""}),
                         [](const auto& test) { return test.param.name; });

// Fragment codes run from 1 to 4, and the server echoes the one it accepts. Code 5 has the right
// form but no meaning, hence alert 47 instead of the 50 for wrong lengths. A resumed session keeps
// its old size, so there the same code 5 is ignored.
INSTANTIATE_TEST_SUITE_P(Sizes, ServerAnswers,
                         testing::Values(Request{"FragmentLength", nothing, "0001000102", "0001000102"},
                                         Request{"FragmentCode5", nothing, "0001000105", "", "47 -10011"},
                                         Request{"FragmentTwoBytes", nothing, "000100020102", "", "50 -10011"},
                                         Request{"FragmentWithoutCode", nothing, "00010000", "", "50 -10011"},
                                         Request{"FragmentOnResumption", resume, "0001000105", ""}, Request{"Padding", nothing, "001500020000", ""},
                                         Request{"PaddingNotZero", pad, "001500020001", "", "50 -10011"},
                                         Request{"RandomOfOneByte", nothing, "0064000155", "", "50 -10011"},
                                         Request{"LongTermSupportWithData", nothing, "001A000100", "", "50 -10011"}),
                         [](const auto& test) { return test.param.name; });

// ---- Server name ----

TEST(ServerName, ChoosesTheKeyAndIsRemembered) {
    // The first half covers a new session and the second half a resumed one, on the same server,
    // because the resumed half compares against the name that the first answer stored.
    End server(true);
    serveHosts(server);
    server.answer(block(abc));
    EXPECT_EQ(server.shp().localKeyRecord->label, "two");
    // The stored name keeps its terminating zero: five characters and one more byte make 6.
    EXPECT_EQ(server.shp().serverName, ZVTString("a.b.c\0", 6));
    // The choice also narrows the list of labels, so that later steps can pick no other key.
    EXPECT_EQ(server.settings().keyLabelList, std::vector<ZVTConstString>{"two"});

    // If a resuming client repeats the name, the server does not answer it. It does answer another name.
    server.session().newSession = false;
    // Forgets the earlier choice. Otherwise the label checked below could be left over from the
    // first hello.
    server.shp().localKeyRecord = nullptr;
    EXPECT_EQ(server.answer(block(abc)), "");
    EXPECT_EQ(server.shp().localKeyRecord->label, "two");
    // "b" differs from the name in the session, so the acknowledgement comes back although the
    // session is still marked as resumed.
    server.settings().serverNameKeyMap.add("b", "one");
    EXPECT_EQ(server.answer(block("0000000600040000"
                                  "0162")),
              block("00000000"));
}

// The server has keys for host names, but this client names no host.
TEST(ServerName, HelloWithoutOneGetsTheOrdinaryKey) {
    End server(true);
    serveHosts(server);
    server.settings().keyLabel = "one";
    // Clears the key that the End starts with, so the check proves that this hello selected one.
    server.shp().localKeyRecord = nullptr;
    // Any extension other than the server name would do here. This one has no data and needs no
    // preparation.
    server.answer(block("00170000"));
    EXPECT_EQ(server.shp().localKeyRecord->label, "one");
    server.settings().keyLabel = "missing";
    // A label without a key ends the handshake. Only the alert is compared, not the error code
    // behind it.
    EXPECT_EQ(server.refused([&] { server.answer(block("00170000")); }).substr(0, 3), "40 ");
}

TEST(ServerName, ClientTakesTheAcknowledgement) {
    End client(false);
    // Keeps the groups and point formats out of the client's hello.
    client.shp().eccSuitesAllowed = false;
    client.settings().serverNameRequest = ZVTBuffer(text("a.b.c"));
    client.request();
    // An acknowledgement has to be empty, so two bytes of data are refused. The client is still
    // usable afterwards and takes the correct form.
    EXPECT_EQ(client.refused([&] { client.accept(block("000000020000")); }), "50 -10011");
    client.accept(block("00000000"));
    // The session records the name only through the server's acknowledgement, and a later
    // resumption can build on it.
    EXPECT_TRUE(client.session().serverNameAcknowledged == client.settings().serverNameRequest);
}

// ---- Secure renegotiation ----

const std::string clientData = "101112131415161718191A1B", serverData = "202122232425262728292A2B";

// Puts an End into a renegotiation after a protected handshake, with the Finished values of both
// sides, 12 bytes each. Client and server must hold the same pair, or they refuse each other.
void protect(End& end) {
    end.shp().renegotiation_protected = end.shp().renegotiating = true;
    end.shp().clientVerifyData = hex(clientData);
    end.shp().serverVerifyData = hex(serverData);
}

// The client sends its own value: 0x0D bytes, a length byte 0C and 12 bytes. The server returns
// both values, the client's first: 0x19 bytes, a length byte 18 and 24 bytes. Any mismatch in the
// last step would throw and fail the test.
TEST(Renegotiation, CarriesTheFinishedValues) {
    // With SSL 3.0 alone the hello carries no other extensions, so whole blocks can be compared.
    End client(false, ProtocolMask::SSLV3), server(true, ProtocolMask::SSLV3);
    protect(client), protect(server);
    const std::string request = client.request();
    EXPECT_EQ(request, block("FF01000D0C" + clientData));
    const std::string reply = server.answer(request);
    EXPECT_EQ(reply, block("FF01001918" + clientData + serverData));
    client.accept(reply);
}

// Each side compares the other's values with its own memory of the previous handshake. If a third
// party has joined two handshakes, one side believes it is in its first while the other
// renegotiates, and the values cannot agree. The cases cover that from both sides, and also an
// inner length of 5 with nothing behind it.
TEST(Renegotiation, SplicedHandshakesAreRefused) {
    const struct {
        const char* what;
        bool isServer;
        Prepare prepare;
        std::string extension, refused;
    } tests[] = {
        {"other values of the client", true, protect, "FF01000D0C" + serverData, "40 -10011"},
        {"empty in a renegotiation", true, protect, "FF01000100", "40 -10011"},
        {"none in a renegotiation", true, protect, "00170000", "40 -10011"},
        {"empty in an unprotected renegotiation", true, [](End& end) { end.shp().renegotiating = true; }, "FF01000100", "40 -10011"},
        {"values in a first handshake", true, nothing, "FF01000D0C" + clientData, "40 -10011"},
        {"wrong inner length", true, nothing, "FF01000105", "50 -10011"},
        {"only the client's values", false, protect, "FF01000D0C" + clientData, "40 -10011"},
        {"empty from the server", false, protect, "FF01000100", "40 -10011"},
        {"server in its first handshake", false, [](End& end) { end.shp().renegotiating = true; }, "FF01000100", "40 -10011"},
    };
    for (const auto& test : tests) {
        End end(test.isServer, ProtocolMask::SSLV3);
        test.prepare(end);
        // A client judges an answer to its own hello, so it has to send one first.
        if (!test.isServer)
            end.request();
        // The cast to void gives both branches of the conditional the same type, since answer
        // returns a string and accept returns nothing.
        EXPECT_EQ(end.refused([&] { test.isServer ? void(end.answer(block(test.extension))) : end.accept(block(test.extension)); }), test.refused)
            << test.what;
    }
}

// The signalling suite is a substitute for the extension in clients that cannot send one. The
// server must answer with an empty FF01 although the hello has no such extension, and must treat
// the connection as protected from then on.
TEST(Renegotiation, SignallingSuiteCountsAsEmptyExtension) {
    End server(true);
    server.shp().renegotiationScsvReceived = true;
    EXPECT_EQ(server.answer(block("00170000")), block("00170000"
                                                      "FF01000100"));
    EXPECT_TRUE(server.shp().renegotiation_protected);
}

// ---- Groups ----

TEST(Groups, WhatAServerTakes) {
    const struct {
        const char* what;
        Prepare prepare;
        // An empty list also has to switch off the elliptic curve suites, which the last check of
        // the loop verifies.
        std::vector<std::uint32_t> taken;
    } tests[] = {
        {"default", nothing, {25, 23}},
        {"safe curves", [](End& end) { end.settings().tlsv12SafeCurves = true; }, {29, 25, 23}},
        {"after a TLS 1.3 hello", [](End& end) { end.shp().fellBackFromTLS13 = true; }, {29, 25, 23}},
        {"one group allowed in TLS 1.3",
         [](End& end) {
             // Falling back from TLS 1.3 alone would admit group 29. Taking it off the allowed
             // groups shows that the fallback still respects that list.
             end.shp().fellBackFromTLS13 = true;
             end.environment->algorithms->supportedGroupsAllowed.remove(29);
         },
         {25, 23}},
        {"Suite B of 192 bits", suiteB192, {}},
    };
    for (const auto& test : tests) {
        End server(true);
        test.prepare(server);
        server.answer(block("000A000A0008001D00190017FAFA"));
        EXPECT_EQ(server.shp().sharedList, test.taken) << test.what;
        EXPECT_EQ(server.shp().eccSuitesAllowed, !test.taken.empty()) << test.what;
    }
}

// ---- Extended master secret, extended random, resumption ----

TEST(ExtendedMasterSecret, ResumptionWithoutItBecomesAFullHandshake) {
    // The client offers the extended master secret for a session that was made without it. The
    // server may not continue such a session, so it answers the extension and starts afresh.
    End server(true);
    server.session().newSession = false;
    // Small marker values, there only to show that the server clears them.
    server.session().peerCertificate = hex("3000");
    server.session().masterSecret = hex("0102");
    EXPECT_EQ(server.answer(block("00170000")), block("00170000"));
    EXPECT_TRUE(server.session().newSession);
    EXPECT_TRUE(server.session().peerCertificate.empty() && server.session().masterSecret.empty()) << "the client has not proven its identity";
}

// In a resumption the hello is built from the session, not from the settings: the stored signature
// pair 0401, the size 512 as fragment code 01, and the stored host name. The settings name no host
// here, so the name can only come from the session.
TEST(Resumption, ClientRepeatsWhatTheSessionHas) {
    End client(false);
    client.shp().eccSuitesAllowed = false;
    client.settings().etmClientEnable = true;
    ZvtSSLSession& session = client.session();
    session.newSession = false;
    session.signatureAlgorithms = hex("0401");
    session.requestedServerName = ZVTBuffer(text("a.b.c"));
    session.maxFragmentLength = 512;
    EXPECT_EQ(client.request(), block("000D000400020401"
                                      "0001000101" +
                                      abc + "00160000"))
        << "encrypt-then-MAC depends on the settings";
}

TEST(ExtendedRandom, BothSidesGetBothValues) {
    End client(false, ProtocolMask::TLSV10), server(true, ProtocolMask::TLSV10);
    // Only the client sets a size. The server follows it and returns as many bytes as it received.
    client.environment->hellos->extendedRandomSize = 32;
    client.accept(server.answer(client.request()));
    EXPECT_EQ(client.shp().serverExtendedRandom.getLength(), 32u);
    EXPECT_TRUE(client.shp().clientExtendedRandom == server.shp().clientExtendedRandom);
    EXPECT_TRUE(client.shp().serverExtendedRandom == server.shp().serverExtendedRandom);
    // Two bytes come where 32 were requested. The form is correct but the value is not acceptable,
    // hence alert 47 and not 50.
    EXPECT_EQ(client.refused([&] { client.accept(block("006400021234")); }), "47 -10011") << "shorter than requested";
    // The largest possible size must fail early, before a buffer of that size is filled with
    // random bytes.
    client.environment->hellos->extendedRandomSize = std::numeric_limits<std::int32_t>::max();
    EXPECT_THROW(client.request(), ZVTException);
    EXPECT_LE(client.shp().clientExtendedRandom.getLength(), 65536U) << "no more random bytes than a hello could hold";
}

// ---- Protocols of the client ----

TEST(NextProtocol, ServerOrderDecidesAndALPNWins) {
    // One client takes several answers in a row, so each step also shows that a new answer
    // replaces the earlier choice.
    End client(false);
    speak({"spdy/2", "spdy/3"})(client);
    client.request();
    // Dereferences the optional, so it may be called only after an answer that led to a choice.
    const auto choice = [&] { return digits(*client.shp().selectedNextProtocol); };
    client.accept(
        block("3374000706"
              "737064792F31"));
    EXPECT_EQ(choice(), digits(text("spdy/2"))) << "nothing in common: the client's first choice";
    // Both names are shared. The client prefers "spdy/2", but the server lists "spdy/3" first and
    // that decides.
    client.accept(
        block("3374000E06737064792F33"
              "06737064792F32"));
    EXPECT_EQ(choice(), digits(text("spdy/3")));
    // The length byte says 5, but only three characters follow.
    EXPECT_EQ(client.refused([&] { client.accept(block("3374000405737064")); }), "50 -10011");
    // NPN comes first and empty, then ALPN selects "spdy/2". The ALPN answer has to erase the NPN
    // choice of the steps above, or the client would act on two protocols.
    client.accept(
        block("33740000"
              "00100009000706737064792F32"));
    EXPECT_FALSE(client.shp().selectedNextProtocol.has_value() || client.shp().npnReplyReceived);
    EXPECT_TRUE(*client.shp().selectedALPNProtocol == text("spdy/2"));
}

// ---- Trusted CAs ----

TEST(TrustedAuthorities, ServerKeepsTheKeysTheyVouchFor) {
    // Kinds 1 to 3 are the ways to identify an authority by a hash or by its name. The same keys
    // must remain for each of them.
    for (const std::uint32_t kind : {1u, 2u, 3u}) {
        End client(false), server(true);
        client.settings().tcaEnable = true;
        client.settings().tcaIdentifierType = kind;
        // "missing" has no key behind it and drops out, while the other two keep their order.
        server.environment->connectionSettings.keyLabelList = {"two", "missing", "one"};
        // The acknowledgement is the first extension, right behind the four digits of the block's
        // length.
        EXPECT_EQ(server.answer(client.request()).find("00030000"), 4u);
        EXPECT_EQ(server.settings().keyLabelList, (std::vector<ZVTConstString>{"two", "one"})) << kind;
        server.answer(block("0003000100"));
        EXPECT_TRUE(server.settings().keyLabelList.empty()) << "pre-agreed authorities match nothing";
    }
}

}  // namespace
