#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <set>

#include "cms/asn1/oid.h"
#include "cms/crypto/utility.h"
#include "support/process.h"

namespace {

bool isFirstOfNamespace = false;

}  // namespace

// Replaces the C library's function, also for libcrypto.
extern "C" pid_t getpid() noexcept {
    return isFirstOfNamespace ? 1 : static_cast<pid_t>(syscall(SYS_getpid));
}

namespace {

TEST(PublicRandom, NoBytesComeTwice) {
    constexpr unsigned window = 8;
    std::set<std::string> seen;
    for (const unsigned count : {0U, 32U, 4U, 1000U, 16U, 1024U, 1025U, 33U, 500U, 500U, 24U, 8U, 4096U}) {
        const ZVTBuffer bytes = ZVTKRYUtility::generatePublicRandomData(count);
        ASSERT_EQ(bytes.getLength(), count);
        for (unsigned at = 0; at + window <= count; ++at)
            ASSERT_TRUE(seen.emplace(bytes.getValue() + at, bytes.getValue() + at + window).second) << count;
    }
}

TEST(PublicRandom, AChildDoesNotRepeatItsParent) {
    const auto draw = [] { return ZVTString(ZVTASNCBuffer(ZVTKRYUtility::generatePublicRandomData(16))); };
    for (int round = 0; round < 2; ++round) {  // in at least one round, the parent forks with unused random bytes in stock
        draw();
        const std::string childs = answerOfChild(draw);
        EXPECT_EQ(childs.size(), 16u);
        EXPECT_NE(draw(), childs);
    }
}

// In a container, a parent and each of its workers can be the first process of a PID namespace. Then all of them have the process number 1,
// and the number does not tell a child that it must renew its random generators.
TEST(Random, DiffersInChildrenWithOneProcessNumber) {
    using namespace ZVTKRYUtility;
    const ZVTASNECParameters curve(ZVTASNOID::VALUE_EC_NamedCurve_secp256r1);
    const ZVTKRYKeyPair rsa = generateKeyPair_RSA(2048);
    const auto text = [](const ZVTBuffer& bytes) { return ZVTString(ZVTASNCBuffer(bytes)); };
    const std::function<ZVTString()> draws[] = {
        [&] { return text(generateRandomData(16)); },
        [&] { return text(generatePublicRandomData(16)); },
        [&] { return text(generateKeyPair_ECDHE(curve).getPublicKey().getPublicValue()); },
        [&] { return text(encryptData_RSAPKCS(rsa.getPublicKey(), ZVTASNCBuffer(std::string_view("secret")))); },
    };
    isFirstOfNamespace = true;
    for (const auto& draw : draws) {
        const std::set<std::string> drawn{draw(), answerOfChild(draw), answerOfChild(draw), draw()};
        EXPECT_EQ(drawn.size(), 4u) << &draw - draws;
    }
    isFirstOfNamespace = false;
}

}  // namespace
