/*
 * Checks the strings and the small helpers of the base library: comparison, slicing, number
 * parsing, dumps, error names, addresses and password rules. Most tests run a table of inputs,
 * with the edge cases next to the ordinary ones.
 */
#include "cms/base/errors.h"

#include <map>
#include <memory>

#include <gtest/gtest.h>

#include "cms/base/errors.h"
#include "cms/base/utility.h"

namespace {

TEST(Text, aNulEndsNothing) {
    // The length is given because the literal has a NUL inside: 12 characters, the NUL and 13 more
    // make 26.
    const ZVTString name("bank.example\0.evil.example", 26);
    EXPECT_NE(name.compare_ignorecase("bank.example"), 0);
    EXPECT_EQ(ZVTString("Bank.Example").compare_ignorecase("bank.eXAMPLE"), 0);
    EXPECT_TRUE(ZVTConstString("bank") < ZVTConstString(name));
    EXPECT_EQ(ZVTString(ZVTASNCBuffer(name)).size(), 26U);
}

TEST(ConstText, slicesOutliveTheirTextAndLoopsEnd) {
    std::vector<ZVTConstString> parts;
    {
        // The list dies with this block, so the slices in parts must keep the text alive
        // themselves.
        const ZVTConstString list(ZVTString("alpha, beta,gamma"));
        for (std::size_t start = list.find_first_not_of(", "); start != ZVTConstString::npos;) {
            const std::size_t end = list.find_first_of(", ", start);
            // Behind "gamma" no separator follows, so end is npos and the length is far too large.
            // The slice must stop at the end of the text, and the search from npos must give npos
            // again to end the loop.
            parts.emplace_back(list, start, end - start);
            start = list.find_first_not_of(", ", end);
        }
    }
    EXPECT_EQ(parts, (std::vector<ZVTConstString>{"alpha", "beta", "gamma"}));
    std::map<ZVTConstString, int> map{{"b", 2}, {ZVTConstString::ofStatic("a"), 1}};
    EXPECT_EQ(map["a"], 1);
}

TEST(Helpers, numbersAndDigits) {
    // Anything that is not entirely a number in the range of int gives 0, such as 2147483648,
    // which is one too many.
    for (const auto& [text, number] :
         std::map<std::string, int>{{"42", 42}, {"-7", -7}, {"2147483647", 2147483647}, {"2147483648", 0}, {"12x", 0}, {"", 0}, {" 1", 0}})
        EXPECT_EQ(ZVTUtility::stringToInt(text), number) << text;
    EXPECT_EQ(ZVTUtility::binaryToHexString(ZVTASNCBuffer(std::string_view("\x0A\xFF", 2))), "0AFF");
    // Only ASCII letters change. The last two bytes are one UTF-8 letter and must stay as they
    // are.
    EXPECT_EQ(ZVTUtility::toUpper("aZ\xC3\xA4"), "AZ\xC3\xA4");
    EXPECT_EQ(ZVTUtility::hexdump(ZVTASNCBuffer(std::string_view("GET /index.html \n")), "HEX"),
              "HEX (17 bytes)\n"
              "000000  47 45 54 20 2F 69 6E 64 65 78 2E 68 74 6D 6C 20  GET /index.html \n"
              "000010  0A                                               .");
}

TEST(Helpers, validationNames) {
    EXPECT_EQ(ZVTUtility::getErrorString(575001), "ZVTVAL_ERR_UNKNOWN_ERROR");
    EXPECT_EQ(ZVTUtility::getErrorString(575018), "ZVTVAL_ERR_CERT_EXPIRED");
    EXPECT_EQ(ZVTUtility::getErrorString(575074), "ZVTVAL_ERR_INCORRECT_SIGALG");
    EXPECT_EQ(ZVTUtility::getErrorString(575000), "");
    EXPECT_EQ(ZVTUtility::getErrorString(575075), "");
    // The codes must rise by one from row to row, without a gap or a duplicate.
    int expected = 575001;
    for (const auto& row : ZVTError::validation)
        EXPECT_EQ(row.code, expected++);
}

TEST(Helpers, addresses) {
    ZVTBuffer address;
    EXPECT_EQ(ZVTUtility::parseIpAddress("192.0.2.1", address), 0);
    EXPECT_EQ(address.compare(ZVTASNCBuffer("\xC0\x00\x02\x01", 4)), 0);
    EXPECT_EQ(ZVTUtility::parseIpAddress("2001:db8::1", address), 0);
    EXPECT_EQ(address.getLength(), 16U);
    for (const auto& text : {ZVTString("192.0.2"), ZVTString("192.0.2.256"), ZVTString("localhost"), ZVTString(""), ZVTString("192.0.2.1\0x", 11)})
        EXPECT_EQ(ZVTUtility::parseIpAddress(text, address), ZVTError::badArgument) << text;
    EXPECT_EQ(address.getLength(), 16U) << "a failure leaves the buffer alone";
}

TEST(Helpers, passwordStrength) {
    // Strong means 12 characters and three kinds out of small letters, capitals, digits and
    // others. The third row has only 11 characters, the fourth has 13 but just two kinds.
    for (const auto& [password, strong] : std::map<std::string, bool>{
             {"abcdefghijK1", true}, {"abcdefghij-1", true}, {"abcdefghiK1", false}, {"abcdefghijkl1", false}, {"ABCDEFGHIJ-1", true}})
        EXPECT_EQ(ZVTUtility::checkPasswordStrength(ZVTASNCBuffer(password)), strong) << password;
}

}  // namespace
