// Suite B restricts the keys of certificates, and the curve of the key exchange. This must not stop a client that has no certificate.

#include "engine/duel.h"
#include "state/environment/algorithms.h"

TEST(SuiteB, JudgesOnlyAKeyThatTheClientHas) {
    const pki::Identity serverKey = pki::makeLeaf("server", root()), clientKey = pki::makeLeaf("client", root());
    const struct {
        const char* name;
        std::vector<pki::Entry> keys;
        int code;
    } tests[] = {{"no key", {}, 0}, {"P-256", {{clientKey, "client"}}, 0}, {"RSA", {{rsaIdentity("client"), "client"}}, ZVT_ERROR_BAD_CERTIFICATE}};
    for (const auto& test : tests) {
        const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, {{serverKey, "server"}});
        const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, test.keys);
        server.get().algorithms->suiteB128Mode = client.get().algorithms->suiteB128Mode = true;
        EXPECT_EQ(Pair(server, client).clientCode, test.code) << test.name;
    }
}

// Chooses its favourite curve, whatever the client has offered.
class HeadstrongServer : public TLSV12Protocol {
public:
    using TLSV12Protocol::TLSV12Protocol;
    int SendServerKeyExchange() override {
        shp->sharedList = {NamedGroup::secp521r1};
        return TLSV12Protocol::SendServerKeyExchange();
    }
};

TEST(SuiteB, RefusesAnotherCurveOfTheServer) {
    for (const bool isOn : {false, true}) {
        const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, {{pki::makeLeaf("server", root()), "server"}});
        const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
        client.get().algorithms->suiteB128Mode = isOn;
        Duel duel(client, server);
        duel.beforeFirstRead = [&] { duel.speakAs<HeadstrongServer>(); };
        EXPECT_EQ(duel.shakeHands(), isOn ? ZVT_ERROR_BAD_MESSAGE : 0);
    }
}
