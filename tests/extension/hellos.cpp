// Tests the extension blocks of the hellos as a whole.

#include "state/environment/hellos.h"
#include "end.h"
#include "state/environment/sessions.h"

namespace {

// Type FF01, length 0001 and one zero byte: the renegotiation information of a first handshake,
// which has no earlier Finished data to repeat.
constexpr std::string_view renegotiationInfo = "FF01000100";

// OpenSSL and GnuTLS would refuse this hello if it had no secure signature pairs.
TEST(ClientBlock, DefaultHello) {
    // The three extensions take 28, 12 and 6 bytes, together 46 or 002E. The first holds 0016, or
    // 22, bytes of signature pairs, which makes 11 pairs; the second holds the groups 23, 24 and
    // 25.
    End client(false);
    EXPECT_EQ(client.request(),
              "002E"
              "000D0018001603010401050106010303040305030603020302010202"
              "000A00080006001700180019"
              "000B00020100");
}

TEST(ClientBlock, NothingToSayMeansNoBlock) {
    for (const std::uint32_t version : {ProtocolMask::SSLV3, ProtocolMask::TLSV10}) {
        End client(false, version);
        // Without elliptic curves there are no groups or point formats to send, and these versions
        // send no signature pairs. The result must then be an empty string, not a block of length
        // 0000.
        client.shp().eccSuitesAllowed = false;
        EXPECT_EQ(client.request(), "");
    }
}

TEST(ClientBlock, OrderOfAllExtensions) {
    End client(false);
    EnvironmentHandle& environment = *client.environment;
    SecureSocSettings& settings = client.settings();
    // Sent as the code 02 in 0001000102, since the extension carries a code for the size and not
    // the size itself.
    environment.hellos->maxFragmentSize = 1024;
    environment.hellos->certStatusRequestEnable = environment.hellos->multipleCertStatusRequestEnable = true;
    environment.sessions->sessionTicketEnable = environment.hellos->renegotiationIndicationRiExtn = true;
    settings.ltsEnable = settings.tcaEnable = settings.etmClientEnable = settings.emsClientEnable = settings.supportedVersionClientEnable = true;
    settings.serverNameRequest = ZVTBuffer(text("a.b.c"));
    settings.alpnList.setAPIList({"spdy/3", "http/1.1"});
    settings.npnList.setAPIList({"http/1.1"});
    EXPECT_EQ(client.request(), block("000D0018001603010401050106010303040305030603020302010202"
                                      "0003000100"
                                      "001A0000"
                                      "0001000102"
                                      "0000000A0008000005612E622E63"
                                      "000500050100000000"
                                      "001100090007020004"
                                      "00000000"
                                      "000A00080006001700180019"
                                      "000B00020100"
                                      "33740000"
                                      "00100012001006737064792F3308687474702F312E31"
                                      "00230000"
                                      "00160000"
                                      "00170000"
                                      "002B0003020303"
                                      "FF01000100"));
    EXPECT_TRUE(client.shp().emsOffered && client.shp().etmOffered && client.shp().ltsOffered);
}

// The padding fills the hello up to 512 bytes, and so must count the extensions of all versions.
TEST(ClientBlock, PaddingCountsAllExtensions) {
    End client(false);
    client.environment->hellos->paddingExtensionEnable = true;
    // Digits are halved to get bytes: the 46 bytes of the default extensions and the two of the
    // block length give 48.
    const unsigned before = client.request().size() / 2;  // a short hello gets no padding
    EXPECT_EQ(before, 48u);
    // This is 252, which together with the 48 bytes of the block makes the 300 that the expected
    // padding starts from.
    client.shp().paddingLength = 300 - before;
    const std::string padded = client.request();
    // The padding comes last, so it begins at the digit where the old block ended. Type 0015 is
    // followed by the length 00D4, which is 212.
    EXPECT_EQ(padded.substr(2 * before, 8), "001500D4");  // 512 - 300
    EXPECT_EQ(padded.size() / 2, before + 4 + 212);
}

TEST(Blocks, MalformedOnesAreRefusedByBothSides) {
    // Rows three to five differ in where the lengths disagree. In the third the block claims 3
    // bytes but 5 follow; in the fourth the block length is right but the extension stops inside
    // its own length; in the fifth the extension claims 2 bytes and has 1.
    const struct {
        std::string_view block;
        std::string_view what;
    } tests[] = {{"00", "half a length"},
                 {"0004FF0100", "length beyond the end"},
                 {"0003FF01000100", "short length"},
                 {"0003FF0100", "no data length"},
                 {"0005FF01000200", "data beyond the end"}};
    for (const auto& test : tests) {
        // A new pair for each row keeps the state of one failed parse out of the next. Alert 50 is
        // decode_error.
        End server(true), client(false);
        EXPECT_EQ(server.refused([&] { server.answer(test.block); }), "50 -10011") << test.what;
        EXPECT_EQ(client.refused([&] { client.accept(test.block); }), "50 -10011") << test.what;
    }
}

// ---- A server's answer ----

TEST(ServerBlock, AnswersOrdinaryClients) {
    // The ticket, the groups and the signature pairs get no reply here. What the server took from
    // the last two shows only in the engine, which is checked below.
    End server(true);
    // As OpenSSL sends them: point formats, groups, ticket, encrypt-then-MAC, extended master secret, signature pairs.
    EXPECT_EQ(server.answer(block("FF01000100"
                                  "000B000403000102"
                                  "000A0006000400170018"
                                  "00230000"
                                  "00160000"
                                  "00170000"
                                  "000D00080006040304010806")),
              block("000B00020100"
                    "00160000"
                    "00170000"
                    "FF01000100"));
    EXPECT_EQ(server.shp().sharedList, (std::vector<std::uint32_t>{23, 24}));
    EXPECT_EQ(server.shp().selectedNamedGroup, 23u);
    // The hello lists 0403, 0401 and 0806; the last pair is left out and the others keep the
    // client's order.
    EXPECT_EQ(server.shp().peerSignatureAlgorithms, (std::vector<std::pair<std::uint32_t, std::uint32_t>>{{4, 3}, {4, 1}}));
    EXPECT_TRUE(server.session().extendedMasterSecret && server.session().encryptThenMac && server.shp().renegotiation_protected);
}

TEST(ServerBlock, SkipsWhatItDoesNotKnow) {
    // 0A0A and EAEA are reserved values that clients send to make sure that servers ignore unknown
    // ones. An empty answer means that no block is sent at all.
    End server(true);
    EXPECT_EQ(server.answer(block("0A0A0000"
                                  "002B0003020A0A"
                                  "00120000"
                                  "EAEA000100")),
              "");
    EXPECT_FALSE(server.shp().eccSuitesAllowed) << "without groups there is no elliptic-curve key exchange";
}

TEST(ServerBlock, RepliesOfNewerVersionsComeFirst) {
    End server(true);
    server.settings().ltsEnable = true;
    // The name in the hello has to be found in this map for the server to confirm it with an empty
    // 0000 extension.
    server.settings().serverNameKeyMap.add("a.b.c", "one");
    // The reply follows the server's own order, not the client's: FF01 comes first in the hello
    // and last in the answer.
    EXPECT_EQ(server.answer(block("FF01000100"
                                  "0000000A0008000005612E622E63"
                                  "0003000100"
                                  "001A0000"
                                  "00170000")),
              block("001A0000"
                    "00030000"
                    "00000000"
                    "FF01000100"))
        << "long-term support leaves extended master secret unanswered";
}

TEST(ServerBlock, OlderVersionsKnowFewerExtensions) {
    const std::string hello = block(
        "001A0000"
        "00170000"
        "FF01000100");
    // The temporary End lives until the whole expression is done, so its lock is held while the
    // hello is parsed.
    EXPECT_EQ(End(true, ProtocolMask::TLSV10).answer(hello), block("00170000"
                                                                   "FF01000100"));
    EXPECT_EQ(End(true, ProtocolMask::SSLV3).answer(hello), block("FF01000100"));
}

TEST(ServerBlock, PruningTakesOneTypeOut) {
    End server(true);
    // 22 is 0016, the type to remove. The block length must be rewritten with it, from 0008 to
    // 0004 in the first case, and a block that loses its last extension becomes an empty string.
    // Without that type the block comes back unchanged.
    const auto prune = [&](std::string_view reply) { return digits(server.protocol->pruneReplyExtensions(hex(reply), 22)); };
    EXPECT_EQ(prune("0008"
                    "00160000"
                    "00170000"),
              "0004"
              "00170000");
    EXPECT_EQ(prune("0004"
                    "00160000"),
              "");
    EXPECT_EQ(prune("0004"
                    "00170000"),
              "0004"
              "00170000");
}

// ---- How a client checks the answer ----

TEST(ClientCheck, RefusesWhatItDidNotAskFor) {
    // Alert 110 is unsupported_extension and 47 is illegal_parameter; an empty string means
    // accepted. The default hello offers 000A, so a reply with it passes even though its single
    // byte FF is no group list.
    const struct {
        std::string_view extension, refused;
    } tests[] = {
        {"00000000", "110 -10011"},     {"0001000102", "110 -10011"},   {"00050000", "110 -10011"},
        {"000D00020000", "110 -10011"}, {"00110000", "110 -10011"},     {"0010000B000908687474702F312E31", "110 -10011"},
        {"00160000", "110 -10011"},     {"00170000", "110 -10011"},     {"001A0000", "110 -10011"},
        {"00230000", "110 -10011"},     {"006400020102", "110 -10011"}, {"33740000", "110 -10011"},
        {"002B00020303", "47 -10011"},  {"00120000", "47 -10011"},      {"000A0001FF", ""},
        {"00030000", "110 -10011"},     {renegotiationInfo, ""},  // the signalling suite has asked for it
    };
    for (const auto& test : tests) {
        End client(false);
        // Must come before accept(), which judges the reply by the offers noted here.
        client.request();
        EXPECT_EQ(client.refused([&] { client.accept(block(std::string(test.extension))); }), test.refused) << test.extension;
    }
}

// A request for one kind of staple cannot be answered with the other kind.
TEST(ClientCheck, TakesTheStapleThatItAskedFor) {
    for (const bool asksForAll : {false, true}) {
        End client(false);
        client.environment->hellos->certStatusRequestEnable = !asksForAll;
        client.environment->hellos->multipleCertStatusRequestEnable = asksForAll;
        client.request();
        // Both replies go to the same client, so exactly one of the two must pass in each round.
        EXPECT_EQ(client.refused([&] { client.accept(block("00050000")); }), asksForAll ? "110 -10011" : "");
        EXPECT_EQ(client.refused([&] { client.accept(block("00110000")); }), asksForAll ? "" : "110 -10011");
    }
}

TEST(ClientCheck, OlderVersionsRefuseNewerExtensions) {
    End tls10(false, ProtocolMask::TLSV10), ssl3(false, ProtocolMask::SSLV3);
    // Needed for the last check, since the request also notes the signalling suite that asks for
    // FF01. The other two are refused because of the version, with 47 where the newest version
    // gives 110 for 0003 or accepts 000A.
    ssl3.request();
    EXPECT_EQ(tls10.refused([&] { tls10.accept(block("00030000")); }), "47 -10011");
    EXPECT_EQ(ssl3.refused([&] { ssl3.accept(block("000A0000")); }), "47 -10011");
    EXPECT_EQ(ssl3.refused([&] { ssl3.accept(block("FF01000100")); }), "");
}

TEST(ClientCheck, CriticalRepliesMustCome) {
    // Alert 40 is handshake_failure. A reply can be required by a setting or by state: a resumed
    // session that had the extended master secret demands it again without any critical setting,
    // whereas resumption lifts the demand for a server name. Protected renegotiation likewise
    // demands FF01 by itself.
    const struct {
        std::function<void(End&)> prepare;
        std::string_view refused;
    } tests[] = {
        {[](End& client) { client.settings().emsClientEnable = client.settings().emsCritical = true; }, "40 449"},
        {[](End& client) { client.settings().etmClientEnable = client.settings().etmCritical = true; }, ""},  // this suite does not need it
        {[](End& client) {
             client.settings().etmClientEnable = client.settings().etmCritical = true;
             // Encrypt-then-MAC applies to block ciphers alone, so this line turns the accepted
             // reply of the previous row into error 450.
             client.shp().pendingCipherSpec.Cipher_Type = CipherSpec::block;
         },
         "40 450"},
        {[](End& client) { client.session().newSession = false, client.session().extendedMasterSecret = true; }, "40 449"},
        {[](End& client) { client.settings().serverNameRequestCritical = true; }, "40 -10011"},
        {[](End& client) { client.settings().serverNameRequestCritical = true, client.session().newSession = false; }, ""},
        {[](End& client) { client.environment->hellos->extendedRandomCritical = true; }, "40 -10011"},
        {[](End& client) { client.environment->hellos->renegotiationCriticalClient = true; }, "40 -10028"},
        {[](End& client) { client.shp().renegotiation_protected = true; }, "40 -10028"},
        {[](End& client) { client.settings().emsClientEnable = true; }, ""},
    };
    int row = 0;
    for (const auto& test : tests) {
        End client(false);
        // Offers 0003, so that the reply below is itself allowed and a refusal can only come from
        // the extension that is absent.
        client.settings().tcaEnable = true;
        // Runs before request(), because several rows change what the client offers.
        test.prepare(client);
        client.request();
        EXPECT_EQ(client.refused([&] { client.accept(block("00030000")); }), test.refused) << row;
        // A hello without a block must not slip past the checks for required replies, so it has to
        // give the same result as a block that lacks them.
        EXPECT_EQ(client.refused([&] { client.accept(""); }), test.refused) << row << ", hello without a block";
        ++row;
    }
}

}  // namespace
