/*
 * Runs traffic both ways over one connection pair with four threads, to show that the locks keep
 * the two directions and the two writers of a side apart. On each side one thread only sends,
 * while the other receives and also writes alerts. Each receiver fills its own Traffic, and the
 * test compares the results with what was sent once the threads are joined.
 */
#include <thread>

#include "record/connectionpair.h"
#include "record/recordread.h"
#include "record/recordwrite.h"
#include "state/lock.h"

namespace {

constexpr std::uint8_t alert = 21, applicationData = 23;
constexpr std::size_t total = 4 << 20, atOnce = 50000;

struct Traffic {
    std::vector<std::uint8_t> data;
    int alerts = 0;
};

// One thread of a side sends the data. Another one receives, and sends alerts in between. They use the same kinds of lock as the exported functions.
void sendAll(Side& side, const std::vector<std::uint8_t>& data) {
    for (std::size_t position = 0; position < data.size();) {
        // Taken anew for each chunk, so that the other thread of this side gets a chance to write
        // its alerts in between.
        ZVTSSLSOCWriteLocker locker(side.connection.get());
        const int count = SSL_Write(side.shp(), data.data() + position, static_cast<int>(std::min(atOnce, data.size() - position)), applicationData);
        ASSERT_GT(count, 0);
        // SSL_Write may take less than it was offered. If it takes 50000 each time, the 4194304
        // bytes need 84 calls, the last one with 44304.
        position += static_cast<std::size_t>(count);
    }
}
void receiveAll(Side& side, Traffic& traffic, int alertsExpected) {
    const std::uint8_t warning[] = {1, 90};
    for (int sent = 0; traffic.data.size() < total || traffic.alerts < alertsExpected;) {
        ZVTSSLSOCReadLocker locker(side.connection.get());
        SSLHandle& shp = side.shp();
        ASSERT_GT(GetV3Header(shp), 0);
        ASSERT_GT(ReadMsg(shp), 0);
        if (shp.recordHeader[0] == alert)
            ++traffic.alerts;
        else
            traffic.data.insert(traffic.data.end(), shp.recordData, shp.recordData + shp.recordLength);
        shp.recordLength = 0;
        // total / 100 is 41943, so the alerts are spread over the transfer: the first goes out
        // after the first data, the last (sent is 89) after more than 3732927 bytes.
        if (sent < alertsExpected && traffic.data.size() > total / 100 * static_cast<std::size_t>(sent)) {
            ASSERT_EQ(SSL_Write(shp, warning, 2, alert), 2);
            ++sent;
        }
    }
}

TEST(Threads, BothDirectionsAtOnce) {
    constexpr int alerts = 90;
    ConnectionPair pair;
    pair.agree({3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 16, CipherSpec::prfSHA256));
    for (Side* side : {&pair.client, &pair.server}) {
        side->connection->settings.skioTimeout = 20000;
        side->connection->settings.sessionProtectionIo = true;
    }
    const std::vector<std::uint8_t> up = makeBytes(total, 1), down = makeBytes(total, 2);
    Traffic atServer, atClient;
    {
        std::thread threads[] = {
            std::thread([&] { sendAll(pair.client, up); }),
            std::thread([&] { sendAll(pair.server, down); }),
            std::thread([&] { receiveAll(pair.server, atServer, alerts); }),
            std::thread([&] { receiveAll(pair.client, atClient, alerts); }),
        };
        for (std::thread& thread : threads)
            thread.join();
    }
    EXPECT_TRUE(atServer.data == up);
    EXPECT_TRUE(atClient.data == down);
    EXPECT_EQ(atServer.alerts, alerts);
    EXPECT_EQ(atClient.alerts, alerts);
}

}  // namespace
