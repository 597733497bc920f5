// A peer that shows the certificate of "victim", and then lies in one message of the handshake. At each turn and at the end, the honest end must
// report the same about its peer as before the handshake.

#include "engine/duel.h"

namespace {

using namespace HandshakeType;

enum class Lie { none, stops, skips, repeats, spoils, usesOtherKey };
enum class Kind { first, resumed, renegotiated };

struct Plan {
    Lie lie = Lie::none;
    std::uint8_t type = 0;       // of the message
    const char* key = "victim";  // whose certificate is shown
    bool hasLied = false;
};

// The liar's transcript contains what it has really sent, so its Finished matches what the other side has seen.
template <class Version>
class Liar : public Version {
public:
    Liar(SSLHandle* handle, SSLProtocolManager* owner, Plan* plan) : Version(handle, owner), d_plan(*plan) {}

    int SendCertificate() override {
        useKey(d_plan.key);
        return Version::SendCertificate();
    }
    int WriteHskMsg(const std::uint8_t* bytes, int length) override {
        ZVTBuffer message(static_cast<unsigned>(length), bytes);
        ZVTFastBuffer& transcript = this->shp->handshakeBuffer;
        const Lie lie = bytes[0] == d_plan.type || (d_plan.hasLied && d_plan.lie == Lie::stops) ? d_plan.lie : Lie::none;
        d_plan.hasLied = d_plan.hasLied || lie != Lie::none;
        switch (lie) {
            case Lie::stops:
                return length;
            case Lie::skips:
                transcript.resize(transcript.getLength() - message.getLength());
                return length;
            case Lie::repeats:
                transcript.append(message);
                message.append(static_cast<unsigned>(length), bytes);
                break;
            case Lie::spoils:
                message.assignAt(message.getLength() - 1, bytes[length - 1] ^ 1);
                break;
            case Lie::usesOtherKey:
                useKey("liar");
                break;
            case Lie::none:
                break;
        }
        this->SSL_Write(message.getValue(), static_cast<int>(message.getLength()), ContentType::handshake);
        return length;
    }

private:
    Plan& d_plan;
    void useKey(const char* label) { this->shp->localKeyRecord = this->shp->context->GetKeyByLabel(label, true); }
};

struct Meeting {
    const char* name;
    std::uint32_t protocol;
    bool isLiarServer;
    Kind kind;
};

class Liars : public testing::TestWithParam<Meeting> {
protected:
    const bool isLiarServer = GetParam().isLiarServer;
    const Kind kind = GetParam().kind;
    const std::uint32_t honestType = isLiarServer ? ZVT_CLIENT_SESSION : ZVT_SERVER_SESSION_WITH_CL_AUTH;
    const std::uint32_t liarType = isLiarServer ? ZVT_SERVER_SESSION : ZVT_CLIENT_SESSION;
    const Site honestSite{honestType, GetParam().protocol, {{rsaIdentity("honest"), "own"}}};
    const Site liarSite{liarType, GetParam().protocol, {{rsaIdentity("liar"), "liar"}, {rsaIdentity("victim"), "victim"}}};
    int rounds = 0;

    void prepare(Duel& duel, Plan& plan) const {
        duel.honest.connection().settings.hostUriRefIds.change() = {"victim", "liar"};
        duel.other.connection().settings.cipherSuite[CipherProtocol::TLSV12] = {signedRsaSuite};
        duel.other.connection().settings.keyLabel = kind == Kind::resumed ? "victim" : "liar";  // a session belongs to the key that was shown
        (isLiarServer ? duel.honest : duel.other).connection().peerId = ZVTBuffer(text("round " + std::to_string(rounds)));
        duel.beforeFirstRead = [&duel, &plan] {
            if (GetParam().protocol == ProtocolMask::SSLV3)
                duel.speakAs<Liar<SSLV3Protocol>>(&plan);
            else if (GetParam().protocol == ProtocolMask::TLSV10)
                duel.speakAs<Liar<TLSV10Protocol>>(&plan);
            else
                duel.speakAs<Liar<TLSV12Protocol>>(&plan);
        };
    }

    void renegotiate(Duel& duel) const {
        zvt_secure_soc_misc((isLiarServer ? duel.honest : duel.other).handle, ZVT_SOC_RENEGOTIATE_NEW);
        if (isLiarServer)
            duel.other.receive();
        duel.takeTurn();
    }

    // Returns what the honest end reports in the end.
    Answers run(Lie lie, std::uint8_t type) {
        SCOPED_TRACE("lie " + std::to_string(static_cast<int>(lie)) + " at message " + std::to_string(type));
        ++rounds;
        Plan plan;
        if (kind == Kind::resumed) {
            Duel earlier(honestSite, liarSite);
            prepare(earlier, plan);
            EXPECT_EQ(earlier.shakeHands(), 0);
        }
        Duel duel(honestSite, liarSite);
        prepare(duel, plan);
        if (kind == Kind::renegotiated) {
            plan.key = "liar";
            EXPECT_EQ(duel.shakeHands(), 0);
        }
        const Answers before(duel.honest.handle);
        EXPECT_EQ(before.matchedName, kind == Kind::renegotiated ? "liar" : "");

        plan = {lie, type};
        if (lie != Lie::none) {
            duel.afterTurn = [&] {
                const Answers now(duel.honest.handle);
                const bool isEngineGone = !duel.honest.connection().sslHandle;
                EXPECT_EQ(now, isEngineGone ? Answers() : before);
            };
        }
        if (kind == Kind::renegotiated)
            renegotiate(duel);
        else
            duel.shakeHands();
        if (lie == Lie::none)
            return Answers(duel.honest.handle);

        EXPECT_TRUE(plan.hasLied);
        if (lie == Lie::repeats) {
            EXPECT_EQ(duel.getAlertSent(), Alert::unexpectedMessage);
        }
        duel.cut();
        duel.takeTurn();
        EXPECT_NE(duel.honestCode, 0);
        if (duel.getAlertSent() != 0 || kind != Kind::renegotiated)
            expectEnded(duel.honest.handle);
        return Answers(duel.honest.handle);
    }

    std::vector<std::uint8_t> getMessages() const {  // of the liar, before its Finished
        if (kind == Kind::resumed)
            return isLiarServer ? std::vector<std::uint8_t>{serverHello} : std::vector<std::uint8_t>{};
        if (!isLiarServer)
            return {certificate, clientKeyExchange, certificateVerify};
        if (GetParam().protocol == ProtocolMask::TLSV12)
            return {serverHello, certificate, serverKeyExchange, serverHelloDone};
        return {serverHello, certificate, serverHelloDone};
    }
};

TEST_P(Liars, AreNeverReported) {
    const std::string victim = rsaIdentity("victim").der();
    const Answers honest = run(Lie::none, 0);
    EXPECT_TRUE(honest.certificate == victim);
    EXPECT_EQ(honest.isResumed, kind == Kind::resumed);

    std::vector<std::pair<Lie, std::uint8_t>> lies = {{Lie::stops, finished}, {Lie::spoils, finished}};
    for (const std::uint8_t type : getMessages())
        lies.insert(lies.end(), {{Lie::stops, type}, {Lie::skips, type}, {Lie::repeats, type}});
    if (kind != Kind::resumed)
        lies.emplace_back(Lie::usesOtherKey, certificate);
    for (const auto& [lie, type] : lies)
        EXPECT_FALSE(run(lie, type).certificate == victim);
}

std::vector<Meeting> makeMeetings() {
    std::vector<Meeting> meetings;
    for (const auto& [name, protocol] : {std::pair("SSLv3", ProtocolMask::SSLV3), {"TLS10", ProtocolMask::TLSV10}, {"TLS12", ProtocolMask::TLSV12}}) {
        for (const Kind kind : {Kind::first, Kind::resumed, Kind::renegotiated})
            meetings.insert(meetings.end(), {{name, protocol, true, kind}, {name, protocol, false, kind}});
    }
    return meetings;
}

std::string nameOfMeeting(const testing::TestParamInfo<Meeting>& test) {
    constexpr const char* kinds[] = {"First", "Resumed", "Renegotiated"};
    return std::string(test.param.name) + (test.param.isLiarServer ? "Server" : "Client") + kinds[static_cast<int>(test.param.kind)];
}

INSTANTIATE_TEST_SUITE_P(Handshakes, Liars, testing::ValuesIn(makeMeetings()), nameOfMeeting);

}  // namespace
