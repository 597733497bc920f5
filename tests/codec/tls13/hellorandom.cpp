/*
 * Checks the fixed values that can stand in a hello random and the mark that can be put into it
 * and taken off. A random is unmarked, marked, changed and unmarked again, with a query after each
 * step, and the last test fixes the lengths the functions accept.
 */
#include "codec/tls/hellorandom.h"

#include <gtest/gtest.h>

#include "cms/crypto/utility.h"
#include "codec/tls/support.h"
#include "codec/tls13/codecs.h"

namespace {

TEST(HelloRandom, constantsAreTheProtocols) {
    EXPECT_EQ(hexOf(helloRetryRequestRandom), hexOf(ZVTKRYUtility::digestData_SHA256(ZVTASNCBuffer(std::string_view("HelloRetryRequest")))));
    EXPECT_EQ(hexOf(downgradeSentinelTLSV12), "444F574E47524401");
    EXPECT_EQ(hexOf(downgradeSentinelTLSV11), "444F574E47524400");
}

TEST(HelloRandom, markIsFoundAndTakenOff) {
    TLSV13Random random;
    random.setValue(ZVTKRYUtility::generateRandomData(32));
    // Hex digits 32 to 61 are bytes 16 to 30, which marking must leave alone. Byte 31 is left out
    // of the comparison.
    const ZVTString rest = hexOf(random.getValue()).substr(32, 30);

    tls13RandomMASH sender;
    sender.unmarkRandom(random);
    EXPECT_FALSE(CryptoMASH().isRandomMarked(random));
    const ZVTString unmarked = hexOf(random.getValue());
    // Removing a mark that is not there must change nothing.
    sender.unmarkRandom(random);
    EXPECT_EQ(hexOf(random.getValue()), unmarked);

    sender.markRandom(random);
    EXPECT_TRUE(CryptoMASH().isRandomMarked(random));
    EXPECT_EQ(hexOf(random.getValue()).substr(32, 30), rest);
    EXPECT_EQ(random.getValue().getLength(), 32U);

    TLSV13Random changed = random;
    changed.value.assignAt(31, static_cast<unsigned char>(random.value[31] ^ 1));
    EXPECT_FALSE(CryptoMASH().isRandomMarked(changed));  // the mark is tied to the last byte

    sender.unmarkRandom(random);
    EXPECT_FALSE(CryptoMASH().isRandomMarked(random));
}

TEST(HelloRandom, needsSixteenBytes) {
    // The 17 bytes allow views on both sides of the limit: 15 are refused, 16 accepted.
    // isValueMarked refuses all 17.
    const ZVTFastBuffer bytes(17, "0123456789abcdef0");
    CryptoMASH mash;
    EXPECT_EQ(thrownBy([&] { mash.isRandomMarked(ZVTASNCBuffer(bytes).sub(0, 15)); }), Code::badParameter);
    EXPECT_EQ(thrownBy([&] { mash.isRandomMarked(ZVTASNCBuffer(bytes).sub(0, 16)); }), 0);
    EXPECT_EQ(thrownBy([&] { mash.isValueMarked(bytes); }), Code::badParameter);
    EXPECT_EQ(thrownBy([&] { mash.markValue(ZVTASNCBuffer(bytes).sub(0, 15)); }), Code::badParameter);
    TLSV13Random empty;
    EXPECT_EQ(thrownBy([&] { mash.unmarkRandom(empty); }), Code::badParameter);
}

}  // namespace
