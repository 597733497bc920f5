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

// Behaves as if the client had offered these groups.
class DeafServer : public TLSV12Protocol {
public:
    DeafServer(SSLHandle* handle, SSLProtocolManager* manager, std::vector<std::uint32_t> groups)
        : TLSV12Protocol(handle, manager), d_groups(std::move(groups)) {}
    int SendServerKeyExchange() override {
        shp->sharedList = d_groups;
        return TLSV12Protocol::SendServerKeyExchange();
    }

private:
    const std::vector<std::uint32_t> d_groups;
};

TEST(SuiteB, RestrictsTheCurvesOfBothEnds) {
    const struct {
        const char* name;
        bool isClientsOn, isServersOn;
        std::vector<std::uint32_t> groups;
        int code;
    } tests[] = {{"off", false, false, {NamedGroup::secp521r1}, 0},
                 {"the server chooses another curve", true, false, {NamedGroup::secp521r1}, ZVT_ERROR_BAD_MESSAGE},
                 {"the client has named no group, and the server prefers X25519", true, true, {}, 0}};
    for (const auto& test : tests) {
        const Site server(ZVT_SERVER_SESSION, ProtocolMask::TLSV12, {{pki::makeLeaf("server", root()), "server"}});
        const Site client(ZVT_CLIENT_SESSION, ProtocolMask::TLSV12, {});
        server.get().algorithms->suiteB128Mode = test.isServersOn;
        client.get().algorithms->suiteB128Mode = test.isClientsOn;
        Duel duel(client, server);
        duel.other.connection().settings.tlsv12SafeCurves = true;
        duel.beforeFirstRead = [&] { duel.speakAs<DeafServer>(test.groups); };
        EXPECT_EQ(duel.shakeHands(), test.code) << test.name;
    }
}
