/*
 * Checks ZVTASNCBuffer, a view of bytes, and ZVTBuffer, which owns its bytes and can mark them as
 * sensitive. The helpers bytes and text convert from and to strings, so the tests can state
 * contents as plain text. The first tests cover ranges, growth and comparison; the last two follow
 * the sensitive mark through copies and check that marked contents are wiped from memory.
 */
#include "cms/base/buffer.h"

#include <string>

#include <gtest/gtest.h>

#include "cms/base/exception.h"
#include "cms/base/memoryprobe.h"
#include "support/bytes.h"

namespace {

ZVTBuffer bytes(std::string_view text) {
    return ZVTBuffer(ZVTASNCBuffer(text));
}

std::string text(ZVTASNCBuffer buffer) {
    return std::string(buffer.begin(), buffer.end());
}

TEST(View, rangesStayInside) {
    const std::string source = "abcdef";
    const ZVTASNCBuffer view(source);
    EXPECT_EQ(text(view.sub(2, 3)), "cde");
    // An empty range right at the end is still inside; one position further is not.
    EXPECT_TRUE(view.sub(6, 0).empty());
    EXPECT_EQ(errorOf([&] { view.sub(7, 0); }), ZVTError::boundsCheck);
    // In 32 bits 3 + 0xFFFFFFFF wraps around to 2, so a check that simply added the two would let
    // this pass.
    EXPECT_EQ(errorOf([&] { view.sub(3, 0xFFFFFFFF); }), ZVTError::boundsCheck);
    EXPECT_EQ(errorOf([&] { (void)view[6]; }), ZVTError::boundsCheck);
}

TEST(Buffer, cutsAndGrows) {
    ZVTBuffer buffer = bytes("0123456789");
    const unsigned char* storage = buffer.getValue();
    buffer.crop(2);
    // The second number is an end position, not a length: from 23456789 the bytes at 1 to 5
    // remain, which are 34567.
    buffer.crop(1, 6);
    EXPECT_EQ(text(buffer), "34567");
    buffer.truncate(3);
    // Truncating never lengthens, so 100 changes nothing, while resize fills up with zeros.
    buffer.truncate(100);
    buffer.resize(5);
    EXPECT_EQ(text(buffer), std::string("345\0\0", 5));
    // Cropping beyond the end empties the buffer, and an empty one gives a null pointer.
    buffer.crop(9);
    EXPECT_EQ(buffer.getValue(), nullptr);
    buffer.append('x');
    EXPECT_EQ(buffer.getValue(), storage) << "cutting keeps the storage";
    EXPECT_EQ(errorOf([&] { buffer.getValue(2); }), ZVTError::outOfRange);
    EXPECT_EQ(errorOf([&] { buffer.assignAt(1, 0); }), ZVTError::outOfRange);
    EXPECT_EQ(errorOf([&] { (void)buffer[1]; }), ZVTError::outOfRange);
}

TEST(Buffer, takesItsOwnBytes) {
    ZVTBuffer buffer = bytes("0123456789abcdefghijklmnopqrstuvwxyz");
    // Growing may replace the storage that the argument itself refers to, so the old bytes must
    // last until they are copied. Three doublings turn 36 bytes into 288.
    for (int i = 0; i < 3; ++i)
        buffer.append(buffer);
    EXPECT_EQ(buffer.getLength(), 36U * 8);
    EXPECT_EQ(text(ZVTASNCBuffer(buffer).sub(36 * 7, 36)), "0123456789abcdefghijklmnopqrstuvwxyz");
    // The source lies inside the buffer that is being overwritten.
    buffer.assign(5, buffer.getValue() + 3);
    EXPECT_EQ(text(buffer), "34567");
}

TEST(Buffer, comparesWholeContents) {
    EXPECT_EQ(bytes("ab").compare(bytes("ab")), 0);
    EXPECT_NE(bytes("ab").compare(bytes("abc")), 0);
    EXPECT_TRUE(ZVTASNCBuffer(bytes("ab")) < ZVTASNCBuffer(bytes("ab\x80")));
    // Bytes compare as unsigned; as signed values 80 would come before 7F.
    EXPECT_TRUE(ZVTASNCBuffer(bytes("a\x7F")) < ZVTASNCBuffer(bytes("a\x80")));
    EXPECT_TRUE(equalInConstantTime(bytes("ab"), bytes("ab")));
    EXPECT_FALSE(equalInConstantTime(bytes("ab"), bytes("aB")));
    EXPECT_FALSE(equalInConstantTime(bytes("ab"), bytes("a")));
}

TEST(SensitiveBuffer, handsItsMarkOn) {
    ZVTBuffer secret = bytes("secret");
    secret.setSensitiveData();
    ZVTBuffer assigned, appended = bytes("x"), kept = secret;
    assigned = secret;
    appended.append(secret);
    kept = bytes("public");
    const ZVTBuffer moved = std::move(assigned);
    EXPECT_TRUE(ZVTBuffer(secret).isSensitiveData());
    EXPECT_TRUE(moved.isSensitiveData());
    EXPECT_TRUE(appended.isSensitiveData());
    EXPECT_TRUE(kept.isSensitiveData()) << "a buffer that has held a secret stays marked";
}

TEST(SensitiveBuffer, leavesNothingBehind) {
    // The pattern is built at run time, so that it is nowhere else in memory.
    std::string secret = "zu";
    secret += "gangs-wort";
    const auto useAndDrop = [&](bool sensitive) {
        ZVTBuffer buffer;
        // The mark is set before the secret goes in, so it already applies when the storage is
        // replaced.
        buffer.setSensitiveData(sensitive);
        buffer.append(ZVTASNCBuffer(secret));
        buffer.append(ZVTBuffer(200, std::string(200, 'x').data()));  // needs larger storage, so the secret is copied
        ZVTBuffer copy = buffer;
        copy = bytes("short");  // a shorter value replaces the secret
        ZVTBuffer cut = buffer;
        cut.truncate(2);
        ZVTBuffer shifted = buffer;
        shifted.crop(3);
    };
    const MemoryProbe probe;
    // The marked run comes first because both share one probe, and the unmarked run leaves the
    // secret for it to see.
    useAndDrop(true);
    EXPECT_FALSE(probe.hasSeen(secret));
    useAndDrop(false);
    EXPECT_TRUE(probe.hasSeen(secret)) << "the probe sees what is not wiped";
}

}  // namespace
