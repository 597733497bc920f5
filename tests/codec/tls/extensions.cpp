/*
 * Runs single hello extensions, and then whole extension blocks, through their codecs. A table
 * pairs input bytes with the expected error and, on success, the bytes that encoding must give
 * back. Separate tests cover the computed padding length and a block whose unknown or repeated
 * entries must survive decoding, copying and encoding.
 */
#include "codec/tls/extensions.h"

#include "support.h"

namespace {
constexpr int paddingError = ZVTSSLPROTOCOLDISSECTOR_ERROR_PADDING;

// Every instantiation has the same signature, so the table can hold plain function pointers and
// create a new codec for each decode.
template <class T>
std::unique_ptr<zvtsslDissector> make() {
    return std::make_unique<T>();
}

struct Case {
    std::unique_ptr<zvtsslDissector> (*codec)();
    const char* bytes;
    // Zero means that decoding succeeds; only then is the encoded result compared.
    int error;
    // Null means that the input itself is expected back. In the first long TCA row the list length
    // 0015 goes away and a hash length 0014 is added, so the outer length stays 0017.
    const char* written = nullptr;  // when it differs
};

// Each row starts with a two-byte type and a two-byte length. A wrong type gives valueError, and
// an inner length that does not fit gives shortField. Spare bytes are not treated alike: SNI drops
// the FF after its empty list and writes length 2, while ALPN rejects a byte left after its list.
const Case cases[] = {
    {make<SSLV3Extension_SNI>, "0000 0006 0004 00 0001 61", 0},
    {make<SSLV3Extension_SNI>, "0000 0006 0004 01 0001 61", 0, "0000 0006 0004 00 0001 61"},  // any name type is read
    {make<SSLV3Extension_SNI>, "0000 0003 0000 FF", 0, "0000 0002 0000"},
    {make<SSLV3Extension_SNI>, "0000 0000", shortField},
    {make<SSLV3Extension_ALPN>, "0010 0005 0003 026832", 0},
    {make<SSLV3Extension_ALPN>, "0010 0002 0000", 0},
    {make<SSLV3Extension_ALPN>, "0010 0003 0001 00", 0},
    {make<SSLV3Extension_ALPN>, "0010 0003 0000 00", shortField},
    {make<SSLV3Extension_ALPN>, "0000 0000", valueError},
    {make<SSLV3Extension_ECURVES>, "000A 0006 0004 0017 5A5A", 0},
    {make<SSLV3Extension_ECURVES>, "000A 0005 0003 0017 00", shortField},
    {make<SSLV3Extension_EPOINTS>, "000B 0002 01 00", 0},
    {make<SSLV3Extension_SA>, "000D 0006 0004 0401 0804", 0},
    {make<SSLV3Extension_SA>, "000D 0005 0003 0401 08", shortField},
    {make<SSLV3Extension_CSR>, "0005 0005 01 0000 0000", 0},
    {make<SSLV3Extension_CSR>, "0005 0000", 0, "0005 0005 01 0000 0000"},
    {make<SSLV3Extension_CSR>, "0005 0005 02 0000 0000", valueError},
    {make<SSLV3Extension_CSRV2>, "0011 000A 0008 02 0005 0001AA 0000", 0},
    {make<SSLV3Extension_CSRV2>, "0011 0009 0007 01 0004 0000 0000", 0, "0011 0009 0007 02 0004 0000 0000"},
    {make<SSLV3Extension_CSRV2>, "0011 0009 0007 03 0004 0000 0000", valueError},
    {make<SSLV3Extension_ETM>, "0016 0002 ABCD", 0},
    {make<SSLV3Extension_ETM>, "0017 0000", valueError},
    {make<SSLV3Extension_EMS>, "0017 0000", 0},
    {make<SSLV3Extension_EMS>, "0017 0005 00", shortField},
    {make<SSLV3Extension_ST>, "0023 0003 010203", 0},
    {make<SSLV3Extension_LTS>, "001A 0000", 0},
    {make<SSLV3Extension_LTS>, "001A 0001 00", valueError},
    {make<SSLV3Extension_PADDING>, "0015 0003 000000", 0},
    {make<SSLV3Extension_PADDING>, "0015 0003 000100", paddingError},
    {make<SSLV3Extension_NPN>, "3374 0007 026832 03616263", 0},
    {make<SSLV3Extension_NPN>, "3374 0003 05 6162", shortField},
    {make<SSLV3Extension_TCA>, "0003 0000", 0},
    {make<SSLV3Extension_TCA>, "0003 0004 02 0001 30", 0},
    {make<SSLV3Extension_TCA>, "0003 0001 04", valueError},
    // the published form is accepted, but the library's own form is written
    {make<SSLV3Extension_TCA>, "0003 0017 0015 03 000102030405060708090A0B0C0D0E0F10111213", 0,
     "0003 0017 03 0014 000102030405060708090A0B0C0D0E0F10111213"},
    {make<SSLV3Extension_TCA>, "0003 0017 01 0014 000102030405060708090A0B0C0D0E0F10111213", 0},
    {make<SSLV3Extension_TCA>, "0003 0007 0005 00 02 0001 30", 0, "0003 0005 00 02 0001 30"},
};
}  // namespace

TEST(Extensions, DecodeAndEncodeBack) {
    for (const Case& c : cases) {
        const auto codec = c.codec();
        zvtsslData data(bytesOf(c.bytes));
        ASSERT_EQ(decodeError(*codec, data), c.error) << c.bytes;
        if (c.error == 0) {
            EXPECT_EQ(encoded(*codec), withoutBlanks(c.written != nullptr ? c.written : c.bytes)) << c.bytes;
        }
        // Rows that fail to decode are damaged as well, each time with a new codec, so no state
        // carries over.
        tryDamaged(bytesOf(c.bytes), [&](zvtsslData& damaged) { c.codec()->decode(damaged); });
    }
}

TEST(Extensions, PaddingFillsTheHelloUpTo512Bytes) {
    for (const unsigned length : {256u, 300u, 512u}) {
        SSLV3Extension_PADDING padding(length);
        // The four header bytes come on top of the fill, and each byte is two hex digits: length
        // 300 gives 212 + 4 = 216 bytes, or 432 characters.
        EXPECT_EQ(encoded(padding).size(), 2 * (4 + 512 - length));
    }
    // 255 and 513 lie just outside the accepted range of 256 to 512.
    for (const unsigned length : {0u, 255u, 513u})
        EXPECT_EQ(thrownBy([&] { SSLV3Extension_PADDING{length}; }), valueError);
}

TEST(Extensions, BlockKeepsUnknownAndRepeatedTypes) {
    // The block length 0012 is 18 bytes: entries of 5, 4, 5 and 4. Type 1A1A occurs twice and must
    // stay two entries, in their original order.
    const std::string block = withoutBlanks("0012 FF01 0001 00 1A1A 0000 1A1A 0001 55 0017 0000");
    SSLV3HelloExtensions extensions;
    zvtsslData data(bytesOf(block));
    extensions.decode(data);
    ASSERT_EQ(extensions.list.count(), 4u);
    EXPECT_EQ(encoded(extensions), block);

    SSLV3HelloExtensions copy = extensions;
    copy.list.addChild(SSLV3Extension_ALPN()).protocolNames = {"h2"};
    SSLV3HelloExtensions second = copy;  // a copy must keep the bytes of an entry that has a codec of its own
    EXPECT_EQ(encoded(second), encoded(copy));
    // Adding ALPN to the copy must not reach the original, so the two may not share a list.
    EXPECT_EQ(encoded(extensions), block);

    // Decoding into a filled object replaces its entries, and an empty block is written as
    // nothing, without even a zero length.
    zvtsslData empty(bytesOf("0000"));
    extensions.decode(empty);
    EXPECT_EQ(encoded(extensions), "");
    // The block length fits its four bytes, but the entry inside announces five bytes that are not
    // there.
    zvtsslData cut(bytesOf("0004 0000 0005"));
    EXPECT_EQ(decodeError(extensions, cut), shortField);
}
