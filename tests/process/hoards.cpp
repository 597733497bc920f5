// The memory that a peer uses up in an environment and in a connection. The peer may show one certificate after another, and needs no key for them.

#include <algorithm>
#include <string>
#include <vector>

#include "process/ends.h"
#include "process/failingmemory.h"
#include "support/memoryend.h"

namespace {

// Puts a length of three bytes, highest byte first, before each certificate, as in the certificate
// list of TLS 1.2, but without the length of the whole list.
std::string chainOf(const std::vector<pki::Identity>& certificates) {
    std::string chain;
    for (const pki::Identity& certificate : certificates) {
        const std::string der = certificate.der();
        // The cast keeps the low 8 bits: a size of 700 (0x2BC) becomes 00 02 BC.
        for (const int shift : {16, 8, 0})
            chain += static_cast<char>(der.size() >> shift);
        chain += der;
    }
    return chain;
}

class Hoard : public ::testing::Test {
protected:
    // The environment's keyring is built from root, so root must be declared first.
    const pki::Identity root = pki::makeAuthority("Root"), stranger = pki::makeAuthority("Stranger");
    const Environment environment{ZVT_SERVER_SESSION, pki::keyring({{pki::makeLeaf("localhost", root), "own"}}, {root}),
                                  speaking(ZVT_PROTOCOL_TLSV12, {{ZVT_VALIDATION_STATUS_CACHE_SIZE, 1000}})};
    MemoryEnd judge;

    void SetUp() override { ASSERT_OK(judge.open(environment.handle)); }
    int validate(const std::string& chain) const {
        return zvt_validate_certificate_chain(judge.handle, chain.data(), static_cast<int>(chain.size()));
    }
    // Returns how many bytes a chain leaves behind on average. The first chain is not counted, because it also fills what is filled only once.
    long countBytesLeft(const std::vector<std::string>& chains, bool isGood) const {
        long before = 0;
        for (const std::string& chain : chains) {
            EXPECT_EQ(validate(chain) == 0, isGood);
            // Compares addresses, not contents, so an equal chain later in the list cannot reset
            // the start value.
            if (&chain == &chains.front())
                before = getBytesInUse();
        }
        // 20 chains give 19 counted ones. A single chain would divide by zero.
        return (getBytesInUse() - before) / static_cast<long>(chains.size() - 1);
    }
};

TEST_F(Hoard, holdsNoNeedlessCertificates) {
    std::vector<pki::Identity> sent;
    for (int i = 0; i < 30; ++i)
        sent.push_back(pki::makeLeaf("needless" + std::to_string(i), stranger));
    std::vector<std::string> chains;
    for (int i = 0; i < 20; ++i) {
        // Another order makes each chain differ from the one before, though the 30 needless
        // certificates stay the same.
        std::ranges::rotate(sent, sent.begin() + 1);
        std::vector<pki::Identity> all = {pki::makeLeaf("localhost", root)};
        all.insert(all.end(), sent.begin(), sent.end());
        chains.push_back(chainOf(all));
    }
    EXPECT_LE(countBytesLeft(chains, true), 8192);
    EXPECT_OK(validate(chains.back())) << "from the cache";
}

TEST_F(Hoard, cutsLongNames) {
    std::string name;
    // Each part has 63 characters, so the name has 63,000. One whole copy kept for each chain
    // would far exceed the limit of 8192 bytes.
    for (int i = 0; i < 1000; ++i)
        name += "/O=" + std::string(60, 'x');
    std::vector<std::string> chains;
    // The number at the end keeps the names different even though their first 63,000 characters
    // are equal.
    for (int i = 0; i < 5; ++i)
        chains.push_back(chainOf({pki::makeLeaf(name + "/CN=" + std::to_string(i), stranger)}));
    EXPECT_LE(countBytesLeft(chains, false), 8192);
}

TEST_F(Hoard, logsTheNewestChecks) {
    const std::string good = chainOf({pki::makeLeaf("localhost", root)}), bad = chainOf({pki::makeLeaf("last", stranger)});
    // 1000 checks share 10,000 characters, which leaves 10 for each. The bad chain comes second,
    // so the very last check is the one whose name must be in the log.
    for (int i = 0; i < 500; ++i) {
        ASSERT_OK(validate(good));
        ASSERT_NE(validate(bad), 0);
    }
    const std::string log = getText(judge.handle, ZVT_VALIDATION_LOG);
    EXPECT_LE(log.size(), 10000U);
    EXPECT_NE(log.find("CN=last"), std::string::npos);
}

}  // namespace
