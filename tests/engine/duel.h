#pragma once

#include <fcntl.h>
#include <poll.h>

#include <functional>
#include <map>

#include "codec/numbers.h"
#include "engine/line.h"
#include "handshake/versions.h"
#include "state/context.h"
#include "state/lock.h"
#include "support/questions.h"

// An honest end against an end that the test controls, in one thread. The honest end never blocks. The other end does: whenever it waits for bytes,
// the honest end takes a turn. If that brings no bytes, both ends wait for each other, and the stream ends.
class Duel : Sockets {
public:
    Line honest, other;
    std::function<void()> afterTurn = [] {};
    std::function<void()> beforeFirstRead;  // the other end has its engine by then
    int honestCode = ZVT_EVENT_IO_WANT_READ;
    bool isEstablished = false;  // the honest init has returned 0, and further turns are reads
    std::string heard;           // what these reads have returned

    // Leaves the environment of the honest end with events switched on.
    Duel(const Site& honestSite, const Site& otherSite) : honest(honestSite, ends[0]), other(otherSite, ends[1]) {
        honestSite.get().useIoEvents = honestSite.get().useIoEventsHandshake = true;
        EXPECT_EQ(fcntl(ends[0], F_SETFL, O_NONBLOCK), 0);
        other.connection().settings.ioCallbacks.ioRead = readInTurns;
        current() = this;
    }

    int shakeHands() {  // returns the final result of the honest init
        zvt_secure_soc_init(other.handle);
        if (!isEstablished)
            takeTurn();
        return isEstablished ? 0 : honestCode;
    }
    void takeTurn() {
        if (honestCode != 0 && honestCode != ZVT_EVENT_IO_WANT_READ)
            return;
        char bytes[100];
        int count = 0;
        honestCode = isEstablished ? zvt_secure_soc_read(honest.handle, bytes, sizeof bytes, &count) : zvt_secure_soc_init(honest.handle);
        heard.append(bytes, static_cast<std::size_t>(count));
        isEstablished = isEstablished || honestCode == 0;
        afterTurn();
    }
    void cut() const { shutdown(ends[1], SHUT_WR); }

    SSLV3Protocol& protocol() const { return dynamic_cast<SSLV3Protocol&>(*other.engine().protocolManager->getProtocol()); }
    void say(std::uint8_t recordType, ZVTASNCBuffer bytes) const {
        const ZVTSSLSOCLocker lock(&other.connection());
        sealRecord(other.engine(), bytes, recordType);
        EXPECT_GT(writeBlockedFragments(other.engine()), 0);
    }
    // Replaces the other end's protocol object.
    template <class Protocol, class... Arguments>
    void speakAs(Arguments... arguments) {
        SSLProtocolManager& manager = *other.engine().protocolManager;
        d_replaced = manager.getProtocol();  // it is still running
        manager.useProtocol(std::make_shared<Protocol>(&other.engine(), &manager, arguments...));
    }
    int getAlertSent() const {  // the number of the honest end's last alert, or 0
        int value = 0;
        EXPECT_EQ(zvt_attribute_get_numeric_value(honest.handle, ZVT_TLS_ALERT_VALUE_SENT, &value), 0);
        return value / 256;
    }

private:
    std::shared_ptr<SSLProtocol> d_replaced;

    static Duel*& current() {
        static Duel* duel = nullptr;
        return duel;
    }
    static int readInTurns(int fd, char* bytes, int length, void*) {
        if (const std::function<void()> prepare = std::exchange(current()->beforeFirstRead, {}))
            prepare();
        pollfd waiting{fd, POLLIN, 0};
        if (poll(&waiting, 1, 0) == 0)
            current()->takeTurn();
        return poll(&waiting, 1, 0) == 0 ? 0 : static_cast<int>(read(fd, bytes, static_cast<std::size_t>(length)));
    }
};

constexpr std::uint32_t signedRsaSuite = 0xC02F;  // ECDHE_RSA with AES-128-GCM

// Returns an identity with an RSA key, because all versions can use RSA.
inline const pki::Identity& rsaIdentity(const std::string& name) {
    static std::map<std::string, pki::Identity> made;
    if (!made.contains(name))
        made.emplace(name, pki::makeLeaf(name, root(), {.key = pki::KeyKind::RSA}));
    return made.at(name);
}

// Checks that no call on the connection has any effect.
inline void expectEnded(void* soc) {
    char bytes[4] = {};
    int count = 0;
    EXPECT_EQ(zvt_secure_soc_peek(soc, nullptr, 0, &count), ZVT_INVALID_STATE);
    for (const int operation : {ZVT_SOC_USE_SECOND_KEY, ZVT_SOC_INVALIDATE_SESSION, ZVT_SOC_FORGET_SESSION, ZVT_SOC_RENEGOTIATE, ZVT_SOC_SHUTDOWN})
        EXPECT_EQ(zvt_secure_soc_misc(soc, operation), ZVT_INVALID_STATE) << operation;
    EXPECT_EQ(zvt_secure_soc_write(soc, bytes, sizeof bytes, &count), ZVT_INVALID_STATE);
    EXPECT_EQ(zvt_secure_soc_read(soc, bytes, sizeof bytes, &count), ZVT_INVALID_STATE);
    EXPECT_EQ(zvt_secure_soc_init(soc), ZVT_INVALID_STATE);
}
