#include <gtest/gtest.h>

#include <thread>

#include "api/interface.h"

namespace {
int errorOfLocking(SecureSocHandle* connection) {
    try {
        ZVTSSLSOCLocker locker(connection);
        return 0;
    } catch (const ZVTSSLException& exception) {
        return exception.getError();
    }
}
}  // namespace

TEST(ConnectionLock, KnowsWhoWaitsForTheSocket) {
    ZVTSSLSOCMutex lock;
    lock.lock();
    EXPECT_FALSE(lock.isInIO());
    const zvtThread self = lock.unlockForIO();
    std::thread([&] {
        lock.lock();
        EXPECT_TRUE(lock.isInIO());
        lock.unlock();
    }).join();
    lock.relockAfterIO(self);
    EXPECT_FALSE(lock.isInIO());
    lock.unlock();
}

TEST(ConnectionLock, LetsInOneReaderAndOneWriter) {
    OpenEnvironment environment(true, [](EnvironmentHandle& settings) { settings.useSocMutex = false; });
    const OpenConnection connection(environment);
    ZVTSSLSOCReadLocker reader(&connection.get());
    ZVTSSLSOCWriteLocker writer(&connection.get());
    EXPECT_THROW(ZVTSSLSOCReadLocker(&connection.get()), ZVTSSLException);
    EXPECT_THROW(ZVTSSLSOCWriteLocker(&connection.get()), ZVTSSLException);
    EXPECT_TRUE(connection.get().activeReader.load());
}

TEST(ConnectionLock, IsGoneWithTheHandle) {
    OpenEnvironment environment;
    const OpenConnection open(environment);
    const auto connection = HandleRegistry::instance().connection(open.handle);
    {
        ZVTSSLSOCLocker outer(connection.get());
        outer.invalidateHandle();  // has no effect without the close lock
        EXPECT_EQ(errorOfLocking(connection.get()), 0);
        EXPECT_TRUE(outer.wantCloseLock(-1));
        outer.invalidateHandle();
        EXPECT_EQ(std::string_view(connection->tag, 6), "xxxxxx");
        EXPECT_EQ(errorOfLocking(connection.get()), ZVT_INVALID_HANDLE);
        EXPECT_EQ(HandleRegistry::instance().connection(open.handle), nullptr);
    }
    EXPECT_EQ(errorOfLocking(connection.get()), ZVT_INVALID_HANDLE);
    EXPECT_EQ(errorOfLocking(nullptr), ZVT_INVALID_HANDLE);
    EXPECT_EQ(connection->lock, nullptr);
    EXPECT_NE(connection->retiredLock, nullptr);
    HandleRegistry::instance().remove(connection.get());
}
