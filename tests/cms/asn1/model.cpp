/*
 * Checks the ASN.1 object model by writing objects to hex and reading hex back into them. The
 * helper written turns an object into digits or an error text, readFrom goes the other way and
 * also checks the cursor, and Record serves as a small sequence with default, optional and
 * required fields. The tests often reuse one object for several reads, which shows that a new read
 * replaces the old contents.
 */
#include <string>

#include <gtest/gtest.h>

#include "cms/asn1/utility.h"
#include "cms/base/utility.h"

namespace {

// Takes two digits at a time: i++ inside substr steps over the first and the loop over the second.
// Spaces may therefore stand between bytes but not inside one.
ZVTBuffer hex(std::string_view digits) {
    ZVTBuffer bytes;
    for (std::size_t i = 0; i < digits.size(); ++i) {
        if (digits[i] != ' ')
            bytes.append(static_cast<unsigned char>(std::stoi(std::string(digits.substr(i++, 2)), nullptr, 16)));
    }
    return bytes;
}

// The error appears in decimal, so 82313217 in the expectations is 0x04E80001, the code for a
// required value that is missing.
std::string written(const ZVTASNObject& object) {
    ZVTBuffer out;
    const int error = object.write(out);
    return error != 0 ? "error " + std::to_string(error) : ZVTUtility::binaryToHexString(out);
}

int readFrom(ZVTASNObject& object, std::string_view digits) {
    const ZVTBuffer bytes = hex(digits);
    // The cursor only views bytes, which are gone when this function returns, so whatever a test
    // inspects later must be held by the object itself.
    ZVTASNCBuffer cursor = bytes;
    const int error = object.read(cursor);
    EXPECT_EQ(cursor.getLength() == bytes.getLength(), error != 0) << "the cursor moves only on success";
    return error;
}

// Has the same kinds of fields as the session records that applications store.
class Record : public ZVTASNSequence {
public:
    // The numbers are the tag class, 2 for context-specific, and the tag. Primitive fields thus
    // start with 0x80 plus the tag, as in 81 for id and 88 for server.
    ZVTASNImplicit<ZVTASNInteger, 2, 0> version = DEFAULT(0);
    ZVTASNImplicit<ZVTASNOctetString, 2, 1> id;
    ZVTASNImplicit<ZVTASNInteger, 2, 3> expiry;
    ZVTASNImplicit<ZVTASNOctetString, 2, 5> keyArgument = OPTIONAL;
    ZVTASNImplicit<ZVTASNBoolean, 2, 8> server;

protected:
    // The order here is the order in the encoding; reading refuses the same fields in another
    // order.
    Fields fields() const override { return {&version, &id, &expiry, &keyArgument, &server}; }
};

TEST(Model, aRecordGoesOutAndIn) {
    Record record;
    record.id = hex("0102");
    record.expiry = 200;
    EXPECT_EQ(written(record), "error 82313217") << "a required field is missing";
    EXPECT_FALSE(record.is_valid());
    record.server = true;
    // The content is 4 bytes for id, 4 for expiry and 3 for server, 11 or 0B in all. The number
    // 200 is C8 with a zero byte in front, since C8 alone would be negative.
    EXPECT_EQ(written(record), "300B81020102830200C88801FF") << "neither defaults nor empty fields are written";
    record.version = 3;
    record.keyArgument = ZVTBuffer();
    EXPECT_EQ(written(record), "301080010381020102830200C885008801FF") << "an empty value counts as set";

    Record copy;
    ASSERT_EQ(readFrom(copy, "300B81020102830200C88801FF"), 0);
    EXPECT_EQ(copy.version->getNumber(), 0);
    EXPECT_FALSE(copy.keyArgument.is_present());
    EXPECT_TRUE(*copy.server);
    copy = record;
    EXPECT_EQ(written(copy), written(record));
    ASSERT_EQ(readFrom(copy, "300B81020102830200C88801FF"), 0);
    EXPECT_EQ(copy.version->getNumber(), 0) << "the old value is gone, the default is back";
    EXPECT_FALSE(copy.keyArgument.is_present());
}

TEST(Model, refusesWhatDoesNotFit) {
    // Besides cut input, the cases include a SET tag, a surplus element, swapped fields, a
    // sequence marked primitive, a length far beyond the input, and an integer marked constructed.
    for (const char* bad : {"", "30", "3003810101", "300981020102830200C8", "310B81020102830200C88801FF", "300D81020102830200C88801FF0500",
                            "300B83020102810200C88801FF", "300B81020102830200C88801", "100B81020102830200C88801FF", "3084FFFFFFFF", "30808102010283",
                            "300B81020102830200C88802FF", "300B81020102A30200C88801FF"}) {
        Record record;
        EXPECT_EQ(readFrom(record, bad), ZVTError::badDER) << bad;
    }
}

TEST(Model, readsWhatOthersWriteInBER) {
    Record record;  // BER permits open lengths, lengths with needless zeros, and strings in pieces
    // The id arrives as two pieces, 01 and 02, closed by 0000. The length 820001 means just 1, and
    // the boolean 01 counts as true. Writing turns all this into DER, with id as 0102 and true as
    // FF.
    ASSERT_EQ(readFrom(record, "3080 A180 040101 040102 0000 83820001 05 880101 0000"), 0);
    EXPECT_TRUE(record.is_indefinite_length());
    EXPECT_TRUE(record.id.is_constructed());
    EXPECT_TRUE(record.id->is_indefinite_length());
    EXPECT_EQ(written(record),
              "300A81020102830105"
              "8801FF");

    ZVTASNAny any;
    std::string nested;
    for (int i = 0; i < 5000; ++i)
        nested += "3080";
    EXPECT_EQ(readFrom(any, nested), ZVTError::badDER) << "the depth is limited";
}

using Numbers = ZVTASNSequenceOf<ZVTASNInteger>;

TEST(Lists, addressesStayAndElementsMove) {
    Numbers list;
    EXPECT_TRUE(list.is_valid());
    ZVTASNInteger* second = list.add_child();
    *second = 2;
    *list.add_child() = 3;
    *list.add_child_before() = 1;
    // The pointer from add_child stays valid although an element was later put in front of it.
    EXPECT_EQ(list.get_child(1), second);
    EXPECT_EQ(written(list), "3009020101020102020103");
    const Numbers copy = list;
    *second = 9;
    EXPECT_EQ(written(list), "3009020101020109020103");
    EXPECT_EQ(written(copy), "3009020101020102020103") << "a copy has its own elements";
    EXPECT_EQ(list.get_child(3), nullptr);
}

TEST(Lists, keepWhatWasReadBeforeTheDamage) {
    Numbers list;
    // The second element is an octet string, so reading stops there: 7 stays in the list and 3 is
    // never reached.
    EXPECT_EQ(readFrom(list, "3009 020107 040102 020103"), ZVTError::badDER);
    ASSERT_EQ(list.get_child_count(), 1U);
    EXPECT_EQ(list.begin()->getNumber(), 7);
    EXPECT_EQ(readFrom(list, "3000"), 0);
    EXPECT_EQ(list.get_child_count(), 0U);
    EXPECT_EQ(readFrom(list, "3080 020101 0000"), 0);
    EXPECT_EQ(list.get_child_count(), 1U);
}

TEST(Lists, haveAnEnd) {
    ZVTBuffer content;
    for (int i = 0; i < 0xFFFF; ++i)
        content.append(3, "\x02\x01\x07");
    Numbers list;
    ZVTASNCBuffer cursor = content;
    EXPECT_EQ(list.decode_value(cursor, cursor.getLength()), 0);
    // One element more than 65535 exceeds the limit. The cursor has to be set again, because
    // decoding has moved it and appending may have moved the bytes.
    content.append(3, "\x02\x01\x07");
    cursor = content;
    EXPECT_EQ(list.decode_value(cursor, cursor.getLength()), ZVTError::badDER);
}

TEST(Lists, emptyOnesAreWrittenLeftOutOrWrong) {
    Numbers list;
    EXPECT_EQ(written(list), "3000");
    list.set_optional(true);
    EXPECT_EQ(written(list), "");
    list.set_optional(false);
    EXPECT_EQ(written(list), "error 82313217") << "the list is no longer optional, so it must not be empty";
}

TEST(Lists, aSetIsSortedUnlessItCameOtherwise) {
    ZVTASNSetOf<ZVTASNInteger> set;
    *set.add_child() = 3;
    *set.add_child() = 1;
    EXPECT_EQ(written(set), "3106020101020103");
    ASSERT_EQ(readFrom(set, "3106020103020101"), 0);
    // A set that was read keeps its order, here 3 before 1, so that a signature over the received
    // bytes still fits. Changing an element brings the sorting back.
    EXPECT_EQ(written(set), "3106020103020101");
    *set.begin() = 4;
    EXPECT_EQ(written(set), "3106020101020104");
}

// The tag of a choice tells which alternative is present. An implicit tag would replace it, while
// an explicit one wraps around it, as A1 does around 82 below.
TEST(Tags, aChoiceTakesExplicitOnesOnly) {
    using Wrong = ZVTASNImplicit<ZVTASNGeneralName, 2, 1>;
    try {
        Wrong field;
        FAIL();
    } catch (const ZVTASNException& exception) {
        EXPECT_EQ(exception.getError(), 0x04E8000E);
        EXPECT_EQ(exception.getMessage(), "Attempted to implicitly tag polymorphic object");
    }
    ZVTASNExplicit<ZVTASNGeneralName, 2, 1> field;
    field->dNSName = "a.b";
    EXPECT_EQ(written(field), "A1058203612E62");
    EXPECT_EQ(readFrom(field, "A100"), ZVTError::badDER);
    EXPECT_EQ(readFrom(field,
                       "A1088203612E620500"
                       "00"),
              ZVTError::badDER);
}

TEST(Choices, haveOneAlternative) {
    ZVTASNGeneralName name;
    EXPECT_EQ(name.selected(), -1);
    EXPECT_EQ(written(name), "error 82313217");
    EXPECT_EQ(readFrom(name, "830100"), ZVTError::badDER) << "x400Address is not supported";
    ASSERT_EQ(readFrom(name, "8704C0000201"), 0);
    // The index is a position among the supported alternatives, not the tag. As tag 3 has no place
    // there, tag 7 becomes 6, tag 5 becomes 4 and tag 4 becomes 3.
    EXPECT_EQ(name.selected(), 6);
    ASSERT_EQ(readFrom(name, "8200"), 0);
    EXPECT_EQ(name.selected(), 2);
    EXPECT_FALSE(name.iPAddress.is_present());
    name.select(4);
    *name.ediPartyName->partyName = "x";
    EXPECT_EQ(written(name), "A505A1030C0178");
    ASSERT_EQ(readFrom(name, "A4023000"), 0);
    EXPECT_EQ(name.selected(), 3);
    EXPECT_EQ(written(name), "A4023000");
}

TEST(Secrets, areMarkedOnTheirWay) {
    ZVTASNPrivateKeyInfo key;
    ASSERT_EQ(readFrom(key, "3012 020100 300506032B6570 0403010203 A000"), ZVTError::badDER) << "the outer length is too long by one";
    ASSERT_EQ(readFrom(key, "3011 020100 300506032B6570 0403010203 A000"), 0);
    EXPECT_TRUE(key.privateKey.getValue().isSensitiveData());
    EXPECT_TRUE(ZVTASNUtility::getDEREncoding(key).isSensitiveData());
    // The empty attributes, A000, are not written again, so the length drops from 0x11 to 0x0F.
    EXPECT_EQ(written(key), "300F020100300506032B65700403010203");
    // The assigned bytes carry no mark of their own; the field supplies it.
    key.privateKey = hex("FF");
    EXPECT_TRUE(key.privateKey.getValue().isSensitiveData());
}

}  // namespace
