// Compares the table of extensions with the messages that result from it. Every new extension must be switched on in `switchOn`.

#include <map>
#include <set>

#include "extension/table.h"
#include "state/environment/algorithms.h"
#include "state/environment/hellos.h"
#include "state/environment/revocation.h"
#include "state/environment/sessions.h"
#include "tls13/extensions/shared.h"
#include "tls13/extensions/side.h"

namespace {

// Runs handshakes with as many extensions as possible and collects what was really sent, so that
// the tests can hold it against the table. Each message goes through pass(), which delivers it and
// then reads its extensions.
class Table : public Hellos {
protected:
    // Collects over all handshakes of a test and is not cleared between them, because no single
    // handshake can contain every extension.
    std::map<ExtnPlace, std::set<unsigned>> sent;

    // Changes the environments and not the current connections, so it takes effect with the next
    // beginAnew().
    void switchOn() {
        for (Side* side : {&client, &server}) {
            SecureSocSettings& settings = side->environment->connectionSettings;
            settings.alpnList.setAPIList({ZVTConstString("http/1.1")});
            settings.npnList.setAPIList({ZVTConstString("http/1.1")});
            settings.postHandshakeAuthEnable = settings.emsClientEnable = settings.etmClientEnable = settings.ltsEnable = settings.tcaEnable = true;
            EnvironmentHandle& environment = *side->environment;
            environment.hellos->certStatusRequestEnable = environment.hellos->multipleCertStatusRequestEnable = environment.revocation->ocspEnable =
                true;
            environment.hellos->renegotiationIndicationRiExtn = environment.sessions->sessionTicketEnable = true;
            environment.algorithms->sigSchemesCert.setSigAlgString({ZVTConstString("ZVT_TLS_SIG_SCHEME_ECDSA_SECP256R1_SHA256")});
        }
        client.environment->connectionSettings.serverNameRequest = ZVTBuffer(text("localhost"));
        // The server acknowledges a name only if it has a key for it, so without this entry its
        // answer to the server name would be missing.
        server.environment->connectionSettings.serverNameKeyMap.add("localhost", ZVTConstString("p256"));
        server.environment->algorithms->supportedGroupsAllowed.setNamedGroupString(
            {ZVTConstString("ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1"), ZVTConstString("ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519")});
    }

    void beginAnew(bool isRetried) {
        reconnect();
        // This and the next setting belong to the new connection, so they have to follow
        // reconnect(). TLS 1.2 is added so that the client also sends the extensions of older
        // versions.
        client.settings().sendEmptyKeyShare = isRetried;
        client.shp().enabledProtocols |= ProtocolMask::TLSV12;
    }

    // Delivers a message, and notes the types of its extensions.
    template <class Message, class Codec>
    void pass(Side& from, Side& to, ExtnPlace place, int outcome = accepted) {
        TLSV13Handshake message = from.send<Message>();
        // receive() takes the message by value, so the codec below reads it just as it was sent. A
        // failed assertion leaves only this method, and the caller goes on with its next message.
        ASSERT_EQ(to.receive<Message>(message), outcome) << static_cast<int>(place);
        Codec codec;
        readBody(message, codec);
        // Some codecs have an extension block as a member and others hold the list themselves. The
        // choice is made at compile time, so the branch that does not fit the codec is never
        // compiled.
        if constexpr (requires { codec.extensions; })
            note(place, codec.extensions.list);
        else
            note(place, codec.list);
    }
    void note(ExtnPlace place, const TLSV13ExtensionList& list) {
        for (const unsigned type : typesOf(list))
            sent[place].insert(type);
    }

    void passHellos(bool isRetried) {
        beginAnew(isRetried);
        // An empty key share makes the server ask for a retry, so that signal is the expected
        // outcome here and not a failure.
        pass<tls13ClientHello, TLSV13ClientHello>(client, server, ExtnPlace::clientHello, isRetried ? asksForRetry : accepted);
        if (!isRetried)
            return pass<tls13ServerHello, TLSV13ServerHello>(server, client, ExtnPlace::serverHello);
        // A HelloRetryRequest has the format of a ServerHello, so the same codec reads both.
        pass<tls13HelloRetryRequest, TLSV13ServerHello>(server, client, ExtnPlace::helloRetryRequest);
        pass<tls13ClientHelloRetry, TLSV13ClientHello>(client, server, ExtnPlace::secondClientHello);
        pass<tls13ServerHelloRetry, TLSV13ServerHello>(server, client, ExtnPlace::secondServerHello);
    }
};

// Makes the data differ by as little as possible: the lowest bit of the first byte is flipped, so
// 0x00 becomes 0x01 and the length stays. Empty data has no byte to flip and gets a zero byte
// instead.
void change(TLSV13SingleExtension& extension) {
    ZVTBuffer data = extension.extension_data.getValue();
    if (data.empty())
        data.append(static_cast<unsigned char>(0));
    else
        data.assignAt(0, data[0] ^ 1);
    extension.extension_data.setValue(std::move(data));
}

}  // namespace

TEST_F(Table, hasNobodyWhoIsNeverAsked) {
    client.environment->hellos->paddingExtensionEnable = true;
    client.environment->connectionSettings.serverNameRequest = ZVTBuffer(text(std::string(100, 'a')));  // long enough to need padding
    // This has to come before switchOn(), which replaces the long name with "localhost" and so
    // takes away the reason for padding.
    passHellos(true);
    switchOn();
    passHellos(false);
    pass<tls13EncryptedExtensions, TLSV13EncryptedExtensions>(server, client, ExtnPlace::encryptedExtensions);
    pass<tls13CertificateRequest, TLSV13CertificateRequest>(server, client, ExtnPlace::certificateRequest);
    // Needs the cipher suite of the handshake above. The hellos that follow can then offer the
    // ticket and answer it.
    issueTicket();
    passHellos(false);
    client.environment->connectionSettings.pqcDemoEnable = true;
    // The client has the setting alone at first and the server joins in for the next run, so both
    // combinations add to what is collected.
    passHellos(true);
    server.environment->connectionSettings.pqcDemoEnable = true;
    passHellos(true);
    for (const tls13ExtnRow& row : getExtnTable()) {
        for (std::size_t place = 0; place < row.steps.size(); ++place) {
            // Only rows with an encoder for a message are due there. The check goes one way: a
            // type that was sent without being due is not reported.
            const bool isDue = row.steps[place].encode != nullptr;
            EXPECT_TRUE(!isDue || sent[static_cast<ExtnPlace>(place)].contains(row.type)) << row.type << " in message " << place;
        }
    }
}

TEST_F(Table, tellsWhatBecomesOfAnExtensionInTheSecondHello) {
    switchOn();
    passHellos(false);
    issueTicket();
    client.environment->connectionSettings.pqcDemoEnable = true;
    // Goes through a whole retry with new connections for each edit, so no edit affects the next
    // one. It calls receive() and not pass(), which leaves `sent` unchanged while the loop below
    // iterates over it.
    const auto outcomeOf = [&](auto edit) {
        beginAnew(true);
        EXPECT_EQ(server.receive<tls13ClientHello>(client.send<tls13ClientHello>()), asksForRetry);
        EXPECT_EQ(client.receive<tls13HelloRetryRequest>(server.send<tls13HelloRetryRequest>()), accepted);
        return server.receive<tls13ClientHelloRetry>(changeHello(client.send<tls13ClientHelloRetry>(), edit));
    };
    passHellos(true);
    for (const unsigned type : sent[ExtnPlace::secondClientHello]) {
        SCOPED_TRACE(type);
        const InSecondHello rule = findExtnRow(type)->inSecondHello;
        const auto drop = [&](TLSV13ExtensionList& list) {
            const std::vector<unsigned> types = typesOf(list);
            // The position is found through the list of types, as erase() takes an index. The type
            // is there because passHellos() has just seen it in a second hello.
            list.erase(static_cast<unsigned>(std::ranges::find(types, type) - types.begin()));
        };
        // Dropping an extension must give 47 unless it may vanish. Any other outcome counts as
        // permission, even another failure.
        EXPECT_EQ(outcomeOf(drop) != 47, rule == InSecondHello::mayVanish);
        // The other rules do not say what a changed content leads to, so only these two are tried.
        // With `stays` the content may change but the extension may not go, and with `same`
        // neither is allowed.
        if (rule == InSecondHello::same || rule == InSecondHello::stays) {
            EXPECT_EQ(outcomeOf([&](TLSV13ExtensionList& list) { change(*list.find(type)); }) == accepted, rule == InSecondHello::stays);
        }
    }
}

// A client that supports several versions has one hello for all servers, which is made from this table. An older extension without a row would be
// missing there.
TEST_F(Table, hasARowForEveryOlderExtensionAndANameForEveryRow) {
    using namespace ExtensionType;
    // Both sides are compared as booleans, so the test also fails if one of the two types left out
    // gets a row after all.
    for (const MethodRow& method : getMethodTable()) {
        const bool isLeftOut = method.type == maxFragmentLength || method.type == extendedRandom;
        EXPECT_EQ(findExtnRow(method.type) == nullptr, isLeftOut) << method.type;
    }
    for (const tls13ExtnRow& row : getExtnTable())
        EXPECT_EQ(TLSV13SingleExtension::getTypeString(row.type) == "unknown", row.type == pqcKeyShare) << row.type;
}

TEST_F(Table, sharesTheAnswersOfOlderVersions) {
    // Gives the client an ALPN answer directly, without a server. The hello is sent first, because
    // the answer is judged by what the client has offered.
    const auto judge = [&](std::string_view answer) {
        client.connect();
        client.send<tls13ClientHello>();
        TLSV13SingleExtension extension(ExtensionType::alpn, hex(answer));
        return client.outcomeOf([&] { tls13SharedAnswer<TLSExtnMethod::ALPN>(client.processor.get(), &client.shp()).decode(extension); });
    };
    // The bytes are a list length of 3, a name length of 2 and "h2". The client has offered no
    // protocols yet, so the extension itself is unexpected and gives 110. Once http/1.1 is
    // offered, the same bytes give 47, for a wrong choice.
    EXPECT_EQ(judge("0003026832"), 110);
    client.environment->connectionSettings.alpnList.setAPIList({ZVTConstString("http/1.1")});
    EXPECT_EQ(judge("000908687474702F312E31"), accepted);
    EXPECT_EQ(judge("0003026832"), 47);
    // One byte is too short for the list length, so decoding fails before any protocol is
    // compared.
    EXPECT_EQ(judge("00"), 50);
}
