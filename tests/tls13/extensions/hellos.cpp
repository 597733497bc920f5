// How a server handles a ClientHello's extensions, and what a client sends.

#include "state/environment/hellos.h"
#include "session/sessioncache.h"
#include "state/environment/algorithms.h"
#include "state/environment/sessions.h"
#include "tls13/extensions/side.h"

namespace {

using Types = std::vector<unsigned>;
using Numbers = std::vector<unsigned>;

// Fills a typed codec and converts it to the untyped form that an extension list holds. `fill`
// gets the codec by reference, and everything has to be in it before assign() takes it over.
template <class Codec, class Fill>
TLSV13SingleExtension make(Fill fill) {
    Codec codec;
    fill(codec);
    TLSV13SingleExtension extension;
    extension.assign(codec);
    return extension;
}
// Overwrites only the data, so the entry keeps its place among the extensions. The type has to be
// in the list already, because the result of find() is used directly.
void replace(TLSV13ExtensionList& list, const TLSV13SingleExtension& extension) {
    list.find(extension.extension_type.get())->extension_data = extension.extension_data;
}
void erase(TLSV13ExtensionList& list, unsigned type) {
    // Going from the back keeps the indexes still to be visited valid after a removal, so every
    // entry of the type goes, not just the first. With an empty list the condition fails at once.
    for (unsigned i = list.count(); i-- != 0;) {
        if (list.at(i).extension_type.get() == type)
            list.erase(i);
    }
}

// Splits each number into its two bytes, so 0x0304 becomes 3 and 4. Order and duplicates are kept.
TLSV13SingleExtension versions(const Numbers& numbers) {
    return make<TLSV13Extension_SupportedVersions_ClientHello>([&](auto& codec) {
        for (const unsigned number : numbers)
            codec.versions.emplace_back(number >> 8, number & 0xFF);
    });
}
TLSV13SingleExtension groups(const Numbers& numbers) {
    return make<TLSV13Extension_Supported_Groups>([&](auto& codec) {
        for (const unsigned number : numbers)
            codec.groups.emplace_back(number);
    });
}
// Makes one share for each number, in the given order and with duplicates, so a test can also
// build lists that the server has to refuse.
TLSV13SingleExtension shares(const Numbers& numbers, SSLHandle& engine) {
    return make<TLSV13Extension_KeyShare_ClientHello>([&](auto& codec) {
        for (const unsigned number : numbers) {
            auto& share = codec.client_shares.emplace_back();
            share.group.set(number);
            // Numbers other than the three below keep this one byte as their key. 256 and 0x3A3A
            // are such cases in keyShareHasToFitTheGroups, where the server is expected to pass
            // over them.
            share.key_exchange.setValue(text("x"));
            if (number == 23 || number == 24 || number == 29) {
                tls13CryptoEphemeralKeyExchange pair(&engine);
                pair.generateKeyPair(number);
                share.key_exchange.setValue(pair.getParameters());
            }
        }
    });
}

}  // namespace

TEST_F(Hellos, clientSendsItsExtensionsInOrder) {
    // Returns the extension types of a fresh hello, read from what the client's processor has
    // kept. The flag belongs to the connection, so it is set after connect() has made a new one
    // and before the hello is built.
    const auto sent = [&](bool hasPeerId = true) {
        client.connect();
        client.connection->isPeerIdDrawn = !hasPeerId;
        client.send<tls13ClientHello>();
        return typesOf(client.processor->getHellos().clientHello.extensions.list);
    };
    EXPECT_EQ(sent(), (Types{43, 51, 10, 13, 45}));
    EXPECT_EQ(sent(false), (Types{43, 51, 10, 13})) << "a session that nobody finds again needs no ticket";
    // The context survives connect(), so the old cache is kept here and put back before the next
    // case. Otherwise the missing 45 below could still come from this replacement and not from the
    // ticket setting.
    auto cache = std::exchange(client.context->sidCacheManager, std::make_unique<ZVTSIDCacheManager>(100, 86400, 256, 0, 0));
    EXPECT_EQ(sent(), (Types{43, 51, 10, 13})) << "a client that keeps no sessions needs no ticket";
    client.context->sidCacheManager = std::move(cache);
    client.environment->sessions->newSessionTicketEnable = false;
    EXPECT_EQ(sent(), (Types{43, 51, 10, 13}));
    client.environment->sessions->newSessionTicketEnable = true;

    SecureSocSettings& settings = client.environment->connectionSettings;
    settings.serverNameRequest = ZVTBuffer(text(std::string(100, 'a')));  // long enough to need padding
    settings.postHandshakeAuthEnable = true;
    settings.alpnList.setAPIList({ZVTConstString("http/1.1")});
    client.environment->hellos->certStatusRequestEnable = client.environment->hellos->paddingExtensionEnable = true;
    EXPECT_EQ(sent(), (Types{43, 51, 10, 13, 0, 49, 5, 16, 45, 21}));
    // The kept hello is encoded once more just to measure it. With the long name and the padding,
    // which comes last as type 21, it has to reach 512 bytes.
    zvtsslData encoded;
    client.processor->getHellos().clientHello.encode(encoded);
    EXPECT_GE(encoded.getLength(), 512U);
}

TEST_F(Hellos, tls13WinsWhenBothHaveIt) {
    // The outcome is 0, a signal from `Outcome` or the number of an alert. The first two rows
    // differ only in the order of the versions, which must not matter. In the last row neither
    // enabled version is offered, so the server ends with alert 70 and does not fall back.
    const struct {
        Numbers offered;
        std::uint32_t enabled;
        int outcome;
    } cases[] = {
        {{0x0304, 0x0303}, ProtocolMask::TLSV13 | ProtocolMask::TLSV12, accepted},
        {{0x0303, 0x0304}, ProtocolMask::TLSV13 | ProtocolMask::TLSV12, accepted},
        {{0x0303}, ProtocolMask::TLSV13 | ProtocolMask::TLSV12, fallsBack},
        {{0x0303, 0x0304}, ProtocolMask::TLSV13, accepted},
        {{0xDADA, 0x7F1C, 0x0304}, ProtocolMask::TLSV13, accepted},
        {{0x0302}, ProtocolMask::TLSV13 | ProtocolMask::TLSV12, 70},
    };
    for (const auto& [offered, enabled, outcome] : cases) {
        reconnect();
        // Has to follow reconnect(), because connect() makes a new engine that has only TLS 1.3
        // enabled.
        server.shp().enabledProtocols = enabled;
        // The message is changed after the client has encoded it, so the client's transcript still
        // has the original. That does no harm here, as only the server's reaction is checked and
        // no keys are compared.
        const auto hello = changeHello(client.send<tls13ClientHello>(), [&](auto& list) { replace(list, versions(offered)); });
        EXPECT_EQ(server.receive<tls13ClientHello>(hello), outcome) << std::hex << offered.front() << ' ' << enabled;
    }
}

TEST_F(Hellos, keyShareHasToFitTheGroups) {
    // If `allowed` is null, the server uses the `common` list below, and if `chosen` is 0, no
    // group is checked. In the first row the server names P-256 first and 29 still wins, so the
    // client's order decides. The three rows with 47 have shares in another order than the groups,
    // a share for an unlisted group, and a group with two shares. In the last row there is no
    // share at all, so the server asks for 24, the first listed group that it allows.
    const struct {
        Numbers shares, groups;
        const char* allowed;
        int outcome;
        unsigned chosen;
    } cases[] = {
        {{29, 23}, {29, 23}, "ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1,ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519", accepted, 29},
        {{0x3A3A, 29}, {0x3A3A, 29, 23}, nullptr, accepted, 29},
        {{256, 23}, {256, 23}, nullptr, accepted, 23},
        {{29, 23}, {23, 29}, nullptr, 47, 0},
        {{24}, {29, 23}, nullptr, 47, 0},
        {{29, 29}, {29, 23}, nullptr, 47, 0},
        {{24}, {24, 23}, "ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1", asksForRetry, 23},
        {{24}, {24, 29}, "ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1", 40, 0},
        {{}, {24, 29}, nullptr, asksForRetry, 24},
    };
    const char* const common = "ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1,ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP384R1,ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519";
    for (const auto& [offered, listed, allowed, outcome, chosen] : cases) {
        reconnect();
        NameList names;
        NameTexts::parse(allowed != nullptr ? allowed : common, names);
        server.environment->algorithms->supportedGroupsAllowed.setNamedGroupString(names);
        const auto hello = changeHello(client.send<tls13ClientHello>(), [&](auto& list) {
            replace(list, groups(listed));
            replace(list, shares(offered, client.shp()));
        });
        SCOPED_TRACE(::testing::PrintToString(offered) + ::testing::PrintToString(listed));
        EXPECT_EQ(server.receive<tls13ClientHello>(hello), outcome);
        // On a retry the HelloRetryRequest is encoded first, so the check below reads the group
        // after the message that asks for it has been made.
        if (outcome == asksForRetry)
            server.send<tls13HelloRetryRequest>();
        if (chosen != 0) {
            EXPECT_EQ(server.processor->getHellos().serverKeyShare.group.get(), chosen);
        }
    }
}

TEST_F(Hellos, extensionsAreThereOnce) {
    // Leaving an extension out gives a different result for each purpose, while a repeated one
    // gives the same wrongState for all four types. That is a failure code and not an alert
    // number.
    const struct {
        unsigned type;
        int withoutIt, twice;
    } cases[] = {
        {ExtensionType::supportedVersions, fallsBack, wrongState},
        {ExtensionType::keyShare, 109, wrongState},
        {ExtensionType::supportedGroups, 47, wrongState},
        {ExtensionType::signatureAlgorithms, 109, wrongState},
    };
    for (const auto& [type, withoutIt, twice] : cases) {
        SCOPED_TRACE(type);
        reconnect();
        const TLSV13Handshake hello = client.send<tls13ClientHello>();
        EXPECT_EQ(server.receive<tls13ClientHello>(changeHello(hello, [&](auto& list) { erase(list, type); })), withoutIt);
        // The same hello is delivered a second time, so the server needs a new connection.
        // Otherwise it would be judged by a processor that has already handled a hello.
        server.connect();
        // Appends a copy of the entry, so the original stays in place and the type is there twice.
        EXPECT_EQ(server.receive<tls13ClientHello>(changeHello(hello, [&](auto& list) { list.addChild(TLSV13SingleExtension(*list.find(type))); })),
                  twice);
    }
}

TEST_F(Hellos, keyFollowsTheSignatureSchemes) {
    // Returns the label of the key that the server has chosen, or the failure as a decimal string,
    // so both kinds of result can be compared in the same way.
    const auto answer = [&](std::string_view schemes) {
        reconnect();
        // These settings belong to the connection, so they have to be set again after each
        // reconnect().
        server.settings().keyLabelList = {ZVTConstString("rsa"), ZVTConstString("p256")};
        const auto hello = changeHello(client.send<tls13ClientHello>(), [&](TLSV13ExtensionList& list) {
            list.find(ExtensionType::signatureAlgorithms)->extension_data.setValue(hex(schemes));
        });
        const int outcome = server.receive<tls13ClientHello>(hello);
        return outcome == accepted ? std::string(server.shp().localKeyRecord->label) : std::to_string(outcome);
    };
    // The first two bytes are the length of the list in bytes, and each scheme takes two more.
    // "00020804" is thus the single scheme 0x0804.
    EXPECT_EQ(answer("00020804"), "rsa");
    EXPECT_EQ(answer("00020403"), "p256");
    // Six bytes hold the three schemes 0x0401, 0x0503 and 0x0403. No key here can serve the first
    // two, so the search has to go on to the third.
    EXPECT_EQ(answer("0006040105030403"), "p256");
    EXPECT_EQ(answer("00020503"), "40");  // only for P-384 keys
    EXPECT_EQ(answer("00020809"), "40");  // for keys whose certificate limits them to RSA-PSS
    EXPECT_EQ(answer("00020401"), "40");
    EXPECT_EQ(answer("0000"), "47");
}

TEST_F(Hellos, serverNameBringsTheKeysOfItsHost) {
    SecureSocSettings& settings = server.environment->connectionSettings;
    settings.serverNameKeyMap.add("www.example", ZVTConstString("rsa"));
    // Returns the label of the server's key and whether the client has seen its name acknowledged,
    // or the number of the failure. The name goes into the environment before reconnect(), which
    // builds the new connection from it.
    const auto visit = [&](std::string_view name) {
        client.environment->connectionSettings.serverNameRequest = ZVTBuffer(text(name));
        reconnect();
        if (const int outcome = exchange(); outcome != accepted)
            return std::to_string(outcome);
        // The acknowledgement comes with this message, so agreedServerName is read only after the
        // client has received it.
        const TLSV13Handshake encrypted = server.send<tls13EncryptedExtensions>();
        EXPECT_EQ(client.receive<tls13EncryptedExtensions>(encrypted), accepted);
        const bool isAcknowledged = !client.shp().agreedServerName.empty();
        return std::string(server.shp().localKeyRecord->label) + (isAcknowledged ? " acknowledged" : "");
    };
    // The map has the name in lower case, so this also shows that case is ignored. The names in
    // the next two visits are not in the map and leave the server with its default key.
    EXPECT_EQ(visit("WWW.example"), "rsa acknowledged");
    EXPECT_EQ(visit("mail.example"), "p256");
    EXPECT_EQ(visit(""), "p256");
    client.environment->connectionSettings.sendEmptyKeyShare = true;  // the server then chooses the key again, after the second hello
    EXPECT_EQ(visit("www.example"), "rsa acknowledged");
    // The empty key share is still switched on, so this visit would also go through a retry.
    // exchange() returns the alert from whichever hello causes it.
    settings.serverNameListCritical = true;
    EXPECT_EQ(visit("mail.example"), "112");
}

TEST_F(Hellos, serverChoosesTheProtocolAbove) {
    // Both lists are cleared first, so no call depends on the one before, and an empty argument
    // means that this side has no list at all.
    const auto select = [&](const NameList& offered, const NameList& own) {
        client.environment->connectionSettings.alpnList.clear();
        server.environment->connectionSettings.alpnList.clear();
        if (!offered.empty())
            client.environment->connectionSettings.alpnList.setAPIList(offered);
        if (!own.empty())
            server.environment->connectionSettings.alpnList.setAPIList(own);
        reconnect();
        if (const int outcome = exchange(); outcome != accepted)
            return std::to_string(outcome);
        EXPECT_EQ(client.receive<tls13EncryptedExtensions>(server.send<tls13EncryptedExtensions>()), accepted);
        EXPECT_EQ(client.shp().selectedALPNProtocol.has_value(), server.shp().selectedALPNProtocol.has_value());
        return client.shp().selectedALPNProtocol ? std::string(ZVTString(ZVTASNCBuffer(*client.shp().selectedALPNProtocol))) : std::string("none");
    };
    const ZVTConstString http("http/1.1"), spdy("spdy/3");
    // The client prefers spdy/3 and the server http/1.1, so the result shows that the server's
    // order counts. A list on one side only selects nothing, but two lists without a common entry
    // end with alert 120.
    EXPECT_EQ(select({spdy, http}, {http, spdy}), "http/1.1");
    EXPECT_EQ(select({spdy}, {}), "none");
    EXPECT_EQ(select({}, {http}), "none");
    EXPECT_EQ(select({spdy}, {http}), "120");
}

// The second hello has to repeat the first one, with few exceptions.
TEST_F(Hellos, secondHelloRepeatsTheFirst) {
    // Without a share the server has to ask for a retry, which is what brings about a second hello
    // in every case.
    client.environment->connectionSettings.sendEmptyKeyShare = true;
    client.environment->connectionSettings.serverNameRequest = ZVTBuffer(text("localhost"));
    // `change` is a plain function pointer, so the lambdas in the table cannot capture anything.
    // In the server name, five bytes of lengths and type precede the host, so offset 6 is its
    // second letter and "localhost" becomes "lLcalhost".
    const struct {
        const char* name;
        int outcome;
        void (*change)(TLSV13ExtensionList& list);
    } cases[] = {
        {"the same", accepted, [](auto&) {}},
        {"padding", accepted, [](auto& list) { list.addChild(TLSV13SingleExtension(21, hex("0000"))); }},
        {"a cookie nobody gave", 47, [](auto& list) { list.addChild(TLSV13SingleExtension(44, hex("000101"))); }},
        {"early data", 47, [](auto& list) { list.addChild(TLSV13SingleExtension(42, {})); }},
        {"no server name", 47, [](auto& list) { erase(list, 0); }},
        {"another server name", 47, [](auto& list) { list.find(0)->extension_data.value.assignAt(6, 'L'); }},
        {"another order of groups", 47,
         [](auto& list) {
             replace(list, groups({23, 29, 24, 25, 30}));
         }},
        {"fewer versions", 47,
         [](auto& list) {
             // 0x0304 is still offered, which is enough in a first hello, so the 47 comes from the
             // difference between the two hellos.
             replace(list, versions({0x0304, 0x0303}));
         }},
        {"an empty key share", 47, [](auto& list) { list.find(51)->extension_data.setValue(hex("0000")); }},
    };
    for (const auto& [name, outcome, change] : cases) {
        SCOPED_TRACE(name);
        reconnect();
        // The steps up to the second hello are assertions, because its outcome means nothing if
        // the retry itself has failed.
        ASSERT_EQ(server.receive<tls13ClientHello>(client.send<tls13ClientHello>()), asksForRetry);
        ASSERT_EQ(client.receive<tls13HelloRetryRequest>(server.send<tls13HelloRetryRequest>()), accepted);
        EXPECT_EQ(server.receive<tls13ClientHelloRetry>(changeHello(client.send<tls13ClientHelloRetry>(), change)), outcome);
    }
}
