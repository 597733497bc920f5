/*
 * Checks the extension codecs alone and in lists. A table drives most of it: each row names a
 * codec, the bytes to decode, and either the error code expected or the bytes that encoding must
 * give back. The tests after it cover what a table row cannot show, namely the state of an object
 * after a failed decode, the defaults of a new object, content too long for its length prefix, and
 * lists that are decoded, extended, copied and written again. Hex strings may hold blanks for
 * reading, which are removed before comparing.
 */
#include <gtest/gtest.h>

#include "codec/tls/support.h"
#include "codec/tls13/codecs.h"

namespace {

// Gives every codec the same signature with a base class pointer as its result, so that the
// address of each instance fits the function pointer in a table row.
template <class T>
std::unique_ptr<zvtsslDissector> make() {
    return std::make_unique<T>();
}

// One extension as it arrives: what its codec writes back, or the failure.
struct ExtensionCase {
    // A function instead of an object lets the table be constexpr and gives each row a new codec,
    // with nothing left over from the row before.
    std::unique_ptr<zvtsslDissector> (*codec)();
    const char* received;
    // Zero means that decoding must not fail; otherwise it is the code that thrownBy must report.
    int failure;
    const char* written;  // null: the same bytes
};

using Versions = TLSV13Extension_SupportedVersions_ClientHello;
using Version = TLSV13Extension_SupportedVersions_ServerHello;
using Cookie = TLSV13Extension_Cookie;
using Schemes = TLSV13Extension_Signature_Schemes;
using CertSchemes = TLSV13Extension_Signature_Schemes_Certificate;
using Groups = TLSV13Extension_Supported_Groups;
using Shares = TLSV13Extension_KeyShare_ClientHello;
using Share = TLSV13Extension_KeyShare_ServerHello;
using RetryGroup = TLSV13Extension_KeyShare_HelloRetryRequest;
using PQCShare = TLSV13Extension_PQCKeyShare;
using Modes = TLSV13Extension_PSKKeyExchangeMode;
using Offer = TLSV13Extension_PreSharedKey_ClientHello;
using Selected = TLSV13Extension_PreSharedKey_ServerHello;
using EarlyData = TLSV13Extension_EarlyDataIndication;
using TicketRequest = TLSV13Extension_TicketRequest;
using HandshakeAuth = TLSV13Extension_PostHandshakeAuth;
using Authorities = TLSV13Extension_CertificateAuthorities;
using Filters = TLSV13Extension_OIDFilters;
using Status = TLSV13Extension_StatusRequest_CertificateEntry;

// Each string starts with the type and the two-byte extension length. In 002B 0005 04 0304 0303
// the 5 covers the list length byte and 4 bytes of versions. A foreign type gives valueError.
// Surplus bytes inside the extension are accepted but not written back, and the length is worked
// out anew: 002B 0003 0304 FF becomes 002B 0002 0304. A list cut inside an element gives needMore
// for Versions but shortField for Schemes. EarlyData may be empty or hold four bytes, and four
// zero bytes are still written as four, not as an empty extension.
constexpr ExtensionCase cases[] = {
    {make<Versions>, "002B 0005 04 0304 0303", 0, nullptr},
    {make<Versions>, "002B 0001 00", 0, nullptr},
    {make<Versions>, "002B 0004 03 0304 03", needMore, nullptr},
    {make<Versions>, "002B 0003 05 0304", shortField, nullptr},
    {make<Versions>, "002C 0003 02 0304", valueError, nullptr},
    {make<Version>, "002B 0002 0304", 0, nullptr},
    {make<Version>, "002B 0003 0304 FF", 0, "002B00020304"},
    {make<Version>, "002B 0001 03", needMore, nullptr},
    {make<Cookie>, "002C 0005 0003 AABBCC", 0, nullptr},
    {make<Cookie>, "002C 0002 0000", 0, nullptr},
    {make<Cookie>, "002C 0003 0003 AA", shortField, nullptr},
    {make<Cookie>, "002B 0002 0000", valueError, nullptr},
    {make<Schemes>, "000D 0006 0004 0403 0804", 0, nullptr},
    {make<Schemes>, "000D 0002 0000", 0, nullptr},
    {make<Schemes>, "000D 0005 0003 0403 08", shortField, nullptr},
    {make<Schemes>, "000D 0004 0006 0403", shortField, nullptr},
    {make<Schemes>, "0032 0006 0004 0403 0804", valueError, nullptr},
    {make<CertSchemes>, "0032 0006 0004 0403 0804", 0, nullptr},
    {make<CertSchemes>, "000D 0006 0004 0403 0804", valueError, nullptr},
    {make<Groups>, "000A 0008 0006 001D 0A0A 0017", 0, nullptr},
    {make<Shares>, "0033 0002 0000", 0, nullptr},
    {make<Shares>, "0033 000D 000B 0A0A 0001 00 001D 0002 ABCD", 0, nullptr},
    {make<Shares>, "0033 0006 0005 001D 0000", shortField, nullptr},
    {make<Share>, "0033 0006 001D 0002 ABCD", 0, nullptr},
    {make<Share>, "0033 0007 001D 0002 ABCD FF", 0, "00330006001D0002ABCD"},
    {make<Share>, "0033 0002 0017", shortField, nullptr},
    {make<RetryGroup>, "0033 0002 0017", 0, nullptr},
    {make<RetryGroup>, "0033 0001 17", shortField, nullptr},
    {make<PQCShare>, "9A9A 0004 0002 ABCD", 0, nullptr},
    {make<PQCShare>, "9A9A 0002 0000", 0, nullptr},
    {make<PQCShare>, "9A9A 0001 00", shortField, nullptr},
    {make<PQCShare>, "0033 0004 0002 ABCD", valueError, nullptr},
    {make<Modes>, "002D 0003 02 0100", 0, nullptr},
    {make<Modes>, "002D 0002 01 05", 0, nullptr},
    {make<Modes>, "002D 0001 00", 0, nullptr},
    {make<Offer>, "0029 0012 000B 0005 0102030405 00000007 0003 02 AABB", 0, nullptr},
    {make<Offer>, "0029 0014 000B 0005 0102030405 00000007 0003 02 AABB FFFF", 0, "00290012000B0005010203040500000007000302AABB"},
    {make<Offer>, "0029 0004 0000 0000", 0, nullptr},
    {make<Offer>, "0029 0007 0003 0005 01 0000", shortField, nullptr},
    {make<Offer>, "0029 0007 0003 0001 01 0000", shortField, nullptr},
    {make<Offer>, "002A 0004 0000 0000", valueError, nullptr},
    {make<Selected>, "0029 0002 0102", 0, nullptr},
    {make<Selected>, "0029 0003 0001 FF", 0, "002900020001"},
    {make<Selected>, "0029 0000", shortField, nullptr},
    {make<EarlyData>, "002A 0000", 0, nullptr},
    {make<EarlyData>, "002A 0004 00004000", 0, nullptr},
    {make<EarlyData>, "002A 0004 00000000", 0, nullptr},
    {make<EarlyData>, "002A 0002 0000", shortField, nullptr},
    {make<TicketRequest>, "FFFF 0001 03", 0, nullptr},
    {make<TicketRequest>, "FFFF 0002 0300", valueError, nullptr},
    {make<HandshakeAuth>, "0031 0000", 0, nullptr},
    {make<HandshakeAuth>, "0031 0002 ABCD", 0, nullptr},
    {make<Authorities>, "002F 000E 000C 0003 010203 0005 0102030405", 0, nullptr},
    {make<Authorities>, "002F 0002 0000", 0, nullptr},
    {make<Authorities>, "002F 0008 000A 0004 01020304", shortField, nullptr},
    {make<Filters>, "0030 000D 000B 03 551D25 0000 01 2A 0001 FF", 0, nullptr},
    {make<Filters>, "0030 0007 0005 03 551D25 00", shortField, nullptr},
    {make<Status>, "0005 0008 01 000004 01020304", 0, nullptr},
    {make<Status>, "0005 0001 03", valueError, nullptr},
    {make<TLSV13Extension_SNI>, "0000 0006 0004 00 0001 61", 0, nullptr},
    {make<TLSV13Extension_SNI>, "0000 0000", shortField, nullptr},
};

TEST(TLSV13Extension, readsAndWrites) {
    for (const ExtensionCase& row : cases) {
        SCOPED_TRACE(row.received);
        const auto extension = row.codec();
        zvtsslData in(bytesOf(row.received));
        // Taken before the append, so it marks the end of the extension alone. The three bytes
        // added next play the part of whatever follows in a message, and a codec that reads past
        // its own length would end at a later position.
        const unsigned length = in.getLength();
        in.append(3, "\1\2\3");
        EXPECT_EQ(thrownBy([&] { extension->decode(in); }), row.failure);
        EXPECT_EQ(in.getPosition(), length);  // behind the whole extension, even after a failure
        // Only a successful decode is written back; what a failed one leaves in the object is
        // checked separately below.
        if (row.failure == 0) {
            EXPECT_EQ(encoded(*extension), row.written != nullptr ? ZVTString(row.written) : withoutBlanks(row.received));
            EXPECT_TRUE(extension->isKindOf("SSLV3SingleExtension"));
        }
    }
}

TEST(TLSV13Extension, keepsWhatStoodBeforeTheDamage) {
    Schemes schemes;
    // The list starts with one scheme, so that a list left alone can be told from one that was
    // emptied.
    schemes.schemes = {Schemes::Signature_Scheme(0x0201)};
    // The extension length 4 leaves two bytes for the list, but the list length asks for 6. This
    // is found before any scheme is read.
    zvtsslData longList(bytesOf("000D 0004 0006 0403"));
    EXPECT_EQ(thrownBy([&] { schemes.decode(longList); }), shortField);
    ASSERT_EQ(schemes.schemes.size(), 1U);
    EXPECT_EQ(schemes.schemes[0].get(), 0x0201U);  // the length was wrong, so the list is unchanged

    // Here the list length 5 does fit the extension, so reading starts and the old scheme 0201 is
    // dropped. 0403 and 0804 are stored before the single byte 08 causes the failure, and both
    // remain in the list.
    zvtsslData oddList(bytesOf("000D 0007 0005 0403 0804 08"));
    EXPECT_EQ(thrownBy([&] { schemes.decode(oddList); }), shortField);
    ASSERT_EQ(schemes.schemes.size(), 2U);
    EXPECT_EQ(schemes.schemes[1].get(), 0x0804U);
}

TEST(TLSV13Extension, newObjectsHaveNoTypeYet) {
    TLSV13SingleExtension generic;
    // Without a type set, 65535 is written, followed by the length of the empty data.
    EXPECT_EQ(encoded(generic), "FFFF0000");
    Cookie cookie;
    // A typed codec also starts with 65535 instead of its own number. The RetryGroup below shows
    // that encoding still writes the right one, 0x0033, with 0 for the group that was not set. A
    // new Status, in contrast, cannot be encoded at all.
    EXPECT_EQ(cookie.extension_type.get(), 65535U);
    Status status;
    EXPECT_EQ(thrownBy([&] { encoded(status); }), valueError);
    RetryGroup group;
    EXPECT_EQ(encoded(group), "003300020000");
}

// Content that is too long for its length prefix is refused, never shortened.
TEST(TLSV13Extension, refusesContentThatDoesNotFit) {
    Modes modes;
    // The list of modes has a one-byte length, so 255 is the largest size that fits and 256 is the
    // first that does not.
    modes.modes.resize(256);
    Cookie cookie;
    // 65534 bytes still fit the two-byte length of the cookie itself. Together with that length
    // they make 65536 bytes of extension data, one more than the outer length can state, so it is
    // the outer length that fails here.
    cookie.cookie.setValue(ZVTFastBuffer(65534, std::string(65534, 'x').data()));
    Offer offer;
    offer.binders.resize(1);
    // A binder has a one-byte length as well, so 256 bytes are one too many.
    offer.binders[0].binder.setValue(ZVTFastBuffer(256, std::string(256, 'x').data()));
    for (zvtsslDissector* extension : std::initializer_list<zvtsslDissector*>{&modes, &cookie, &offer}) {
        zvtsslData out;
        EXPECT_EQ(thrownBy([&] { extension->encode(out); }), sizeError) << extension->getClassName();
    }
}

TEST(TLSV13HelloExtensions, keepsOrderRepeatsAndUnknownTypes) {
    // The length 0x17 is 23, the sum of four extensions with 4, 7, 6 and 6 bytes. Type 1234 occurs
    // twice with different data, so merging, sorting or dropping unknown types would change the
    // written bytes.
    const char* block = "0017 0000 0000 1234 0003 010203 002B 0002 0304 1234 0002 FFFF";
    TLSV13HelloExtensions extensions;
    zvtsslData in(bytesOf(block));
    extensions.decode(in);
    ASSERT_EQ(extensions.list.count(), 4U);
    EXPECT_EQ(extensions.list.at(1).extension_type.get(), 0x1234U);
    EXPECT_EQ(extensions.list.at(3).extension_data.length, 2U);
    EXPECT_EQ(encoded(extensions), withoutBlanks(block));
    EXPECT_THROW(extensions.list.at(4), std::out_of_range);

    // A missing block and an empty one leave the list unchanged; any other block replaces it.
    for (const char* kept : {"", "0000"}) {
        zvtsslData nothing(bytesOf(kept));
        extensions.decode(nothing);
        EXPECT_EQ(extensions.list.count(), 4U);
    }
    zvtsslData other(bytesOf("0004 0031 0000"));
    extensions.decode(other);
    EXPECT_EQ(extensions.list.count(), 1U);

    // The first input is half a length field. The second promises 5 bytes and has 4. In the third
    // the block length is right, but the extension inside asks for 2 bytes where 1 is left.
    for (const char* cut : {"00", "0005 0031 0000", "0005 0031 0002 01"}) {
        zvtsslData in2(bytesOf(cut));
        TLSV13HelloExtensions fresh;
        EXPECT_EQ(thrownBy([&] { fresh.decode(in2); }), shortField) << cut;
    }
}

TEST(TLSV13ExtensionList, takesTypedOlderAndEncodedExtensions) {
    TLSV13HelloExtensions extensions;
    EXPECT_EQ(encoded(extensions), "0000");
    Cookie cookie;
    cookie.cookie.setValue(bytesOf("AB"));
    extensions.list.addChild(cookie);
    SSLV3Extension_ALPN alpn;
    alpn.protocolNames = {"h2"};
    // addChild returns the element stored in the list, so assign fills that element in place. This
    // is how an extension of the older class gets into a list of the newer kind.
    extensions.list.addChild(TLSV13SingleExtension()).assign(alpn);
    // One call may carry several extensions; these eight bytes become two elements, both without
    // data.
    extensions.list.addEncoded(bytesOf("0017 0000 0016 0000"));
    // 0x18 is 24: 7 bytes for the cookie, 9 for the protocol names and 8 for the two empty
    // extensions.
    const ZVTString expected = withoutBlanks("0018 002C 0003 0001AB 0010 0005 0003 02 6832 0017 0000 0016 0000");
    EXPECT_EQ(encoded(extensions), expected);
    TLSV13HelloExtensions copy = extensions;
    EXPECT_EQ(encoded(copy), expected);
    EXPECT_EQ(copy.list.at(1).getTypeString(), "application_layer_protocol_negotiation");
}

TEST(TLSV13Extension, binderOfAnErasedIdentityGoesWithIt) {
    Offer offer;
    offer.binders.resize(3);
    // The binders are 1, 2 and 3 bytes long, so the output tells which of them are left. After the
    // first is erased, the binder list takes 7 bytes: 1 + 2 and 1 + 3 with their length bytes.
    for (unsigned i = 0; i < 3; ++i)
        offer.binders[i].binder.setValue(ZVTFastBuffer(i + 1, "abc"));
    offer.binders.erase(offer.binders.begin());
    EXPECT_EQ(encoded(offer), withoutBlanks("0029 000B 0000 0007 02 6162 03 616263"));
}

}  // namespace
