// How a client handles the extensions in a server's messages.

#include <openssl/crypto.h>

#include <algorithm>

#include "certificate/staples.h"
#include "cms/base/trace.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "support/pki.h"
#include "support/tracelistener.h"
#include "tls13/extensions/side.h"

namespace {

struct Answer {
    const char* name;
    std::vector<std::pair<unsigned, std::string_view>> extensions;  // type and data
    int outcome;
};

TLSV13ExtensionList makeList(const Answer& answer) {
    TLSV13ExtensionList list;
    for (const auto& [type, data] : answer.extensions)
        list.addChild(TLSV13SingleExtension(type, hex(data)));
    return list;
}

template <class Block>
int judge(Side& side, const Answer& answer) {
    TLSV13ExtensionList list = makeList(answer);
    return side.outcomeOf([&] { Block(side.processor.get(), &side.shp()).decode(list); });
}

// Records which functions are entered while it exists.
struct EntryListener : TraceListener {
    EntryListener() {
        ZVTTrace::s_defaultTracePtr->setAgent(this);
        ZVTTrace::s_defaultTracePtr->turnOn(0, ZVTTraceMask::library, ZVTTraceMask::entry, nullptr, 0, 0);
    }
    ~EntryListener() override {
        ZVTTrace::s_defaultTracePtr->turnOff();
        ZVTTrace::s_defaultTracePtr->setAgent(nullptr);
    }
};

}  // namespace

TEST_F(Hellos, clientChecksAServerHello) {
    constexpr std::string_view version = "0304", share = "001D000101", otherGroup = "0017000101";
    const Answer answers[] = {
        {"both", {{51, share}, {43, version}}, accepted},
        {"an older version, said plainly", {{43, "0303"}, {51, share}}, 47},
        {"an older version, by silence", {{0x9A9A, ""}, {51, share}}, fallsBack},
        {"no share", {{43, version}}, 109},
        {"a share of another group", {{43, version}, {51, otherGroup}}, 40},
        {"a ticket that was not offered", {{43, version}, {51, share}, {41, "0000"}}, 110},
        {"a stranger", {{43, version}, {51, share}, {0x9A9A, ""}}, 110},
        {"two versions", {{43, version}, {43, version}}, wrongState},
        {"two shares", {{43, version}, {51, share}, {51, share}}, wrongState},
    };
    for (const Answer& answer : answers) {
        client.connect();
        client.send<tls13ClientHello>();
        EXPECT_EQ(judge<tls13ServerHelloExtns>(client, answer), answer.outcome) << answer.name;
    }
}

TEST_F(Hellos, clientChecksAHelloRetryRequest) {
    const Answer answers[] = {
        {"another group", {{43, "0304"}, {51, "0017"}}, accepted},
        {"with a short cookie", {{51, "0017"}, {43, "0304"}, {44, "0001AA"}}, accepted},
        {"the group that was sent", {{43, "0304"}, {51, "001D"}}, 47},
        {"a group that was not offered", {{43, "0304"}, {51, "0100"}}, 47},
        {"an older version", {{43, "0303"}, {51, "0017"}}, 47},
        {"no version", {{51, "0017"}}, 109},
        {"a cookie alone", {{43, "0304"}, {44, "0001AA"}}, accepted},
        {"an empty cookie", {{43, "0304"}, {44, "0000"}}, 50},
        {"no reason", {{43, "0304"}}, 109},
        {"a ticket", {{41, "0000"}, {51, "0017"}}, 110},
        {"two cookies", {{44, "0001AA"}, {44, "0001AA"}}, wrongState},
    };
    for (const Answer& answer : answers) {
        client.connect();
        client.send<tls13ClientHello>();
        EXPECT_EQ(judge<tls13HelloRetryRequestExtns>(client, answer), answer.outcome) << answer.name;
    }
    client.connect();
    client.send<tls13ClientHello>();
    EXPECT_EQ(judge<tls13HelloRetryRequestExtns>(client, answers[1]), accepted);
    client.send<tls13ClientHelloRetry>();
    const TLSV13SingleExtension* const echo = client.processor->getHellos().clientHello.extensions.list.find(ExtensionType::cookie);
    ASSERT_NE(echo, nullptr);
    EXPECT_EQ(ZVTBuffer(ZVTASNCBuffer(echo->extension_data.getValue())), hex("0001AA"));
}

TEST_F(Hellos, clientChecksEncryptedExtensions) {
    const Answer answers[] = {
        {"nothing", {}, accepted},
        {"groups", {{10, "0002001D"}}, accepted},
        {"groups twice", {{10, "0002001D"}, {10, "0002001D"}}, wrongState},
        {"a server name nobody asked for", {{0, ""}}, 110},
        {"a protocol nobody asked for", {{16, "000908"}}, 110},
        {"a share", {{51, "0017"}}, 47},
        {"early data", {{42, ""}}, 47},
    };
    for (const Answer& answer : answers) {
        client.connect();
        EXPECT_EQ(judge<tls13EncryptedExtensionsExtns>(client, answer), answer.outcome) << answer.name;
    }
    client.environment->connectionSettings.serverNameRequest = ZVTBuffer(text("localhost"));
    client.environment->connectionSettings.serverNameRequestCritical = true;
    client.connect();
    EXPECT_EQ(judge<tls13EncryptedExtensionsExtns>(client, answers[0]), 40);
    client.connect();
    EXPECT_EQ(judge<tls13EncryptedExtensionsExtns>(client, {"", {{0, ""}}, 0}), accepted);
    client.connect();
    EXPECT_EQ(judge<tls13EncryptedExtensionsExtns>(client, {"", {{0, "00"}}, 0}), 50);
}

TEST_F(Hellos, clientAnswersACertificateRequest) {
    static int calls;
    calls = 0;
    client.environment->chains->clientCertCallback = [](void*) { return ++calls, 0; };
    const Answer answers[] = {
        {"schemes", {{13, "000408040403"}, {48, "0000"}}, accepted},
        {"authorities", {{47, "000400023000"}, {13, "00020403"}}, accepted},
        {"an OCSP answer is welcome", {{5, ""}, {13, "00020403"}}, accepted},
        {"no schemes", {{50, "00020403"}}, 109},
        {"schemes twice", {{13, "00020403"}, {13, "00020403"}}, wrongState},
        {"authorities twice", {{47, "000400023000"}, {47, "0000"}, {13, "00020403"}}, accepted},
    };
    for (const Answer& answer : answers) {
        client.connect();
        EXPECT_EQ(judge<tls13CertificateRequestExtns>(client, answer), answer.outcome) << answer.name;
    }
    EXPECT_EQ(calls, 4);  // once for each accepted request, however many lists of authorities it has
}

TEST_F(Hellos, serverAsksForAnOCSPAnswerWithAnEmptyBody) {
    server.environment->hellos->certStatusRequestEnable = true;
    TLSV13Handshake message = server.send<tls13CertificateRequest>();
    TLSV13CertificateRequest request;
    readBody(message, request);
    TLSV13ExtensionList& sent = request.extensions.list;
    EXPECT_EQ(typesOf(sent), (std::vector<unsigned>{13, 47, 5}));
    EXPECT_TRUE(sent.find(5)->extension_data.getValue().empty());
}

TEST_F(Hellos, certificateEntriesBringWhatWasAskedFor) {
    client.send<tls13ClientHello>();
    EXPECT_EQ(judge<tls13CertificateEntryExtns>(client, {"", {{5, "0100000100"}}, 0}), 110);
    client.connect();
    EXPECT_EQ(judge<tls13CertificateEntryExtns>(client, {"", {{18, ""}}, 0}), 50);
    client.environment->hellos->certStatusRequestEnable = true;
    client.connect();
    client.send<tls13ClientHello>();
    StapleCheck staples(client.shp(), {}, {});
    tls13CertificateEntryExtns block(client.processor.get(), &client.shp());
    block.setEntry(staples, 0);
    TLSV13ExtensionList list;
    list.addChild(TLSV13SingleExtension(5, hex("0100000100")));
    EXPECT_EQ(client.outcomeOf([&] { block.decode(list); }), 113);
}

TEST_F(Hellos, traceNamesWhoReadsAnExtension) {
    client.environment->hellos->certStatusRequestEnable = true;
    client.environment->connectionSettings.alpnList.setAPIList({ZVTConstString("h2")});
    client.connect();
    client.send<tls13ClientHello>();
    StapleCheck staples(client.shp(), {}, {});
    tls13CertificateEntryExtns entry(client.processor.get(), &client.shp());
    entry.setEntry(staples, 0);
    TLSV13ExtensionList list = makeList({"", {{5, "0100000100"}}, 0});
    const EntryListener trace;
    EXPECT_EQ(judge<tls13EncryptedExtensionsExtns>(client, {"", {{16, "0003026832"}}, 0}), accepted);
    EXPECT_EQ(client.outcomeOf([&] { entry.decode(list); }), 113);
    for (const char* name : {"tls13EncryptedExtensionsALPN::decode", "tls13CertificateEntryStatusRequest::decode"})
        EXPECT_TRUE(std::ranges::any_of(trace.heard, [&](const std::string& record) { return record.find(name) != std::string::npos; }))
            << name << " is missing in " << ::testing::PrintToString(trace.heard);
}

TEST_F(Hellos, stapleSpeaksAboutItsEntry) {
    if (OPENSSL_version_major() >= 4)
        GTEST_SKIP() << "the test needs a key on a made-up curve, and libcrypto 4 does not sign with such keys";
    const pki::Identity root = pki::makeAuthority("Root"), middle = pki::makeAuthority("Middle", {}, &root),
                        leaf = pki::makeLeaf("localhost", middle);
    const pki::Identity madeUp = pki::makeAuthority("Middle", {.existingKey = pki::makeKeyForSignature(leaf, middle)});
    zvtsslData chain;
    for (const pki::Identity* identity : {&leaf, &middle, &root, &leaf, &madeUp}) {
        zvtsslDissector_Length3ByteVector certificate;
        certificate.setValue(text(identity->der()));
        certificate.encode(chain);
    }
    const auto check = [&](unsigned entry, const pki::Identity& certificate, const pki::Identity& issuer, pki::Revocation status) {
        pki::Answer answer;
        answer.status = status;
        TLSV13Extension_StatusRequest_CertificateEntry staple;
        staple.status.status_type.set(1);
        staple.status.response.setValue(text(pki::ocspResponse(certificate, issuer, answer)));
        TLSV13ExtensionList list;
        list.addChild(TLSV13SingleExtension()).assign(staple);
        client.connect();
        client.send<tls13ClientHello>();
        for (ZVTValidator& validator : client.shp().connection->d_valManagerPtr->getValidators())
            validator.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(1, ZVTASNx509Certificate(text(root.der())));
        StapleCheck staples(client.shp(), ZVTASNCBuffer(chain.getBuffer()), {});
        tls13CertificateEntryExtns block(client.processor.get(), &client.shp());
        block.setEntry(staples, entry);
        return client.outcomeOf([&] { block.decode(list); });
    };
    client.environment->hellos->certStatusRequestEnable = true;
    EXPECT_EQ(check(0, leaf, middle, pki::Revocation::good), accepted);
    EXPECT_EQ(check(0, leaf, middle, pki::Revocation::revoked), 42);
    EXPECT_EQ(check(1, middle, root, pki::Revocation::good), accepted);
    EXPECT_EQ(check(1, middle, root, pki::Revocation::revoked), 42);
    EXPECT_EQ(check(1, leaf, middle, pki::Revocation::good), 113);
    EXPECT_EQ(check(3, leaf, madeUp, pki::Revocation::good), 113) << "the repeated certificate still has its real issuer";
    EXPECT_EQ(check(4, leaf, madeUp, pki::Revocation::revoked), accepted) << "a certificate outside the path is not checked";
}
