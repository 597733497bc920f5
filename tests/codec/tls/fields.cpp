/*
 * Checks the byte buffer and its read position, the fixed-width and length-prefixed fields built
 * on it, and a message put together from a list of members. Input is written as hexadecimal text,
 * which bytesOf turns into a buffer, and refusals are compared as error numbers through thrownBy
 * and decodeError. Successive decodes share the position of one buffer, so their order in a test
 * decides which bytes each field gets. The last test leaves buffers aside and looks at which
 * handlers catch the event exceptions.
 */
#include <sstream>

#include "support.h"

namespace {
// A message with one fixed field and one vector. It supplies only its names and the list of member
// pointers; the tests below rely on the list's order for decoding, counting and at().
class Pair : public Message<Pair> {
public:
    ZVT_KINDS("Pair", "zvtsslDissector_Composite")
    zvtsslDissector_16Bits number;
    zvtsslDissector_Length2ByteVector bytes;
    static constexpr auto fields = list(&Pair::number, &Pair::bytes);
};
}  // namespace

TEST(Data, WritesOverTheMiddleAndPastTheEnd) {
    zvtsslData data(bytesOf("0102030405"));
    data.setPosition(1);
    // Replaces 02 03 and moves the position from 1 to 3.
    EXPECT_EQ(data.write(bytesOf("AABB")), 2u);
    EXPECT_EQ(data.getPosition(), 3u);
    // Two bytes are left behind position 3, so two of the four are replaced and two are added: 5
    // bytes become 7.
    data.write(bytesOf("C1C2C3C4"));
    EXPECT_EQ(hexOf(data.getBuffer()), "01AABBC1C2C3C4");
}

TEST(Data, RefusesToReadWhatIsNotThere) {
    zvtsslData data(bytesOf("010203"));
    EXPECT_NE(thrownBy([&] { data.read(4); }), 0);
    EXPECT_EQ(data.getPosition(), 0u);
    data.setPosition(0xFFFFFFFF);  // the sum of position and count must not wrap round to a valid place
    EXPECT_EQ(data.getRemaining(), 0u);
    EXPECT_NE(thrownBy([&] { data.read(2); }), 0);
}

TEST(Data, KeepsTheMarkOfSecrets) {
    ZVTFastBuffer secret = bytesOf("0102");
    secret.setSensitiveData();
    zvtsslData data(secret);
    // The mark has to follow the bytes along two ways: out of a marked buffer into the part read
    // from it, and through a vector into an output that began unmarked.
    EXPECT_TRUE(data.read(1).isSensitiveData());
    zvtsslDissector_Length1ByteVector vector;
    vector.setValue(secret);
    zvtsslData out;
    vector.encode(out);
    EXPECT_TRUE(out.isSensitiveData());
}

TEST(Data, DumpsSixteenBytesToALine) {
    std::ostringstream out;
    zvtsslData(bytesOf("4142430A0B0C0D0E0F101112131415FF5A")).display(out, 2, " ");
    // The 17th byte starts a second line. Its 15 absent columns take 3 characters each, hence 45
    // blanks before the text column. Bytes that cannot be printed, here 0A to 15 and FF, show as
    // dots.
    EXPECT_EQ(out.str(),
              "  41 42 43 0A 0B 0C 0D 0E 0F 10 11 12 13 14 15 FF     ABC.............\n"
              "  5A " +
                  std::string(45, ' ') + "    Z\n");
    // Empties the stream, so that the next comparison does not see the dump above.
    out.str("");
    zvtsslData().display(out, 2, "KEY");
    EXPECT_EQ(out.str(), "");
    zvtsslData(bytesOf("41")).display(out, 0, "KEY");
    EXPECT_EQ(out.str().substr(0, 19), "-----BEGIN KEY-----");
}

TEST(Fields, AreBigEndianAndLeaveThePositionWhenShort) {
    zvtsslData data(bytesOf("01 0203 040506 0708090A 0B"));
    zvtsslDissector_8Bits one;
    zvtsslDissector_16Bits two;
    zvtsslDissector_24Bits three;
    zvtsslDissector_32Bits four;
    // The four fields take 1 + 2 + 3 + 4 = 10 bytes in turn and leave the single byte 0B.
    one.decode(data);
    two.decode(data);
    three.decode(data);
    four.decode(data);
    EXPECT_EQ(one.get(), 1u);
    EXPECT_EQ(two.get(), 0x0203u);
    EXPECT_EQ(three.get(), 0x040506u);
    EXPECT_EQ(four.get(), 0x0708090Au);
    // Two bytes are wanted and one is left, so the position has to stay at 10.
    EXPECT_EQ(decodeError(two, data), shortField);
    EXPECT_EQ(data.getPosition(), 10u);
    EXPECT_EQ(encoded(three), "040506");
}

TEST(Fields, VectorsRestoreThePositionAndRefuseWhatDoesNotFit) {
    zvtsslData data(bytesOf("0005 010203"));
    zvtsslDissector_Length2ByteVector vector;
    // The prefix announces 5 bytes and 3 follow. The position goes back in front of the prefix,
    // not just behind it.
    EXPECT_EQ(decodeError(vector, data), shortField);
    EXPECT_EQ(data.getPosition(), 0u);
    zvtsslDissector_Length1ByteVector small;
    ZVTFastBuffer large;
    // 256 is the first length that a prefix of one byte cannot hold.
    large.resize(256);
    small.setValue(large);
    zvtsslData out;
    EXPECT_EQ(thrownBy([&] { small.encode(out); }), sizeError);
    // The refusal comes before anything is written, even the prefix.
    EXPECT_EQ(out.getLength(), 0u);
    zvtsslDissector_Length2ByteVector bypassed;
    bypassed.value = bytesOf("0102");  // without the setter the length is still 0
    EXPECT_EQ(thrownBy([&] { bypassed.encode(out); }), sizeError);
}

TEST(Fields, OpaqueTakesExactlyOrTheRest) {
    zvtsslData data(bytesOf("01020304"));
    zvtsslDissector_Opaque exact(3), rest;
    exact.decode(data);
    rest.decode(data);
    EXPECT_EQ(hexOf(exact.value), "010203");
    EXPECT_EQ(hexOf(rest.value), "04");
    // Without a length given, the field takes what is left and records that size.
    EXPECT_EQ(rest.expectedLength, 1u);
    EXPECT_EQ(decodeError(exact, data), shortField);
    exact.value = bytesOf("01");
    // An exact field is strict in both directions: it holds 1 byte where 3 are expected, and
    // refuses to write them.
    EXPECT_EQ(thrownBy([&] { exact.encode(data); }), sizeError);
}

TEST(Fields, MessagesFollowFromTheirList) {
    Pair pair;
    zvtsslData data(bytesOf("0007 0002 AABB FF"));
    pair.decode(data);
    // The number takes 2 bytes and the vector 2 + 2, which leaves FF to the caller.
    EXPECT_EQ(data.getRemaining(), 1u);
    EXPECT_EQ(pair.size(), 4u);  // a vector counts without its prefix
    EXPECT_EQ(pair.count(), 2u);
    EXPECT_THROW(pair.at(2), std::out_of_range);
    EXPECT_TRUE(pair.isKindOf("zvtsslDissector_Composite") && pair.isKindOf("zvtsslDissector"));
    // The kinds are those of the class itself, not of its members, and an empty name matches none.
    EXPECT_FALSE(pair.isKindOf("zvtsslDissector_16Bits") || pair.isKindOf(""));

    const Pair copy = pair;  // a copy points to its own members
    // Had the copy taken over the pointers of its source, at(0) would give the address of
    // pair.number.
    EXPECT_EQ(&copy.at(0), &copy.number);

    std::ostringstream out;
    pair.display(out, 0, " ");
    // Two of 16 bytes are shown, so 14 columns of 3 characters, 42 in all, stay blank, and 4 more
    // blanks lead to the text column.
    EXPECT_EQ(out.str(),
              "  zvtsslDissector_16Bits\n  0007\n\n"
              "  zvtsslDissector_Length2ByteVector\n  Length: 02\n  AA BB " +
                  std::string(42 + 4, ' ') + "..\n\n");
}

TEST(Events, MapToPublicCodesAndPassOrdinaryHandlers) {
    const auto publicCode = [](auto event) {
        try {
            // The parameter is generic, so the event is thrown with its own type and not as a base
            // class.
            throw event;
        } catch (const std::exception&) {
            // Handlers are tried in order: an event derived from std::exception would end here,
            // and -1 would show it.
            return -1;
        } catch (const ZVTSSLIOEventException& e) {
            return e.getPublicCode();
        }
    };
    EXPECT_EQ(publicCode(ZVTSSLIOWantReadEventException()), ZVT_EVENT_IO_WANT_READ);
    EXPECT_EQ(publicCode(ZVTSSLIOWantWriteEventException()), ZVT_EVENT_IO_WANT_WRITE);
    EXPECT_EQ(publicCode(ZVTSSLIOWantValidateEventException()), ZVT_EVENT_WANT_VALIDATE);
    EXPECT_EQ(publicCode(ZVTSSLIOWantHandshakeEventException()), ZVT_EVENT_WANT_HANDSHAKE);
    EXPECT_FALSE(ZVTSSLException("f", 1, Code::wrongState, "m").isKindOf("zvtsslDissectorException"));
}
