/*
 * Converts between the content octets of ASN.1 values and C++ types. Each decode_value or read
 * takes a view, checks lengths before cutting it, and moves it on only when the value was good;
 * errors come back as codes, whereas getNumber and getTime throw. Octets are kept much as they
 * were read, and the strict form is made on writing: integers lose padding and bit strings get
 * clean unused bits. Dates and character sets are left to OpenSSL, whose error queue is restored
 * after each use.
 */
#include "cms/asn1/values.h"

#include <chrono>
#include <ctime>
#include <memory>

#include <openssl/asn1.h>
#include <openssl/err.h>

#include "cms/asn1/element.h"
#include "cms/asn1/utility.h"

namespace {

// The content octets of an INTEGER, without redundant sign octets.
ZVTASNCBuffer minimal(ZVTASNCBuffer content) {
    // A first octet is redundant if it only repeats the sign bit of the next one: 00 7F becomes 7F
    // and FF 80 becomes 80, but 00 80 stays, since 80 alone would be negative. The last octet is
    // kept, so zero remains 00.
    while (content.getLength() > 1 && content[0] == (content[1] >= 0x80 ? 0xFF : 0x00))
        content = content.sub(1, content.getLength() - 1);
    return content;
}

// Reads a constructed string, which consists of pieces: elements of the given type. The caller decides what to do with each piece.
template <class Add>
int readPieces(ZVTASNCBuffer& cursor, unsigned length, unsigned char type, Add&& add) {
    // Checked first because sub() would throw instead of returning an error code.
    if (length > cursor.getLength())
        return ZVTError::badDER;
    ZVTASNElement piece;
    for (ZVTASNCBuffer rest = cursor.sub(0, length); !rest.empty(); rest = piece.behind(rest)) {
        if (!piece.parse(rest) || piece.first != type || !add(piece.content))
            return ZVTError::badDER;
    }
    // The caller's cursor moves only after all pieces were accepted. Pieces added before an error
    // are not taken back, so the caller must mark its value as absent.
    cursor = cursor.sub(length, cursor.getLength() - length);
    return 0;
}

ZVTVariantTime timeOf(ZVTASNCBuffer text, int type) {
    // The mark lets ERR_pop_to_mark remove just the errors that arise here and keep older ones in
    // the queue.
    ERR_set_mark();
    const std::unique_ptr<ASN1_TIME, decltype(&ASN1_STRING_free)> time(ASN1_STRING_type_new(type), ASN1_STRING_free);
    std::tm parts{};
    const bool good =
        time && ASN1_STRING_set(time.get(), text.getValue(), static_cast<int>(text.getLength())) == 1 && ASN1_TIME_to_tm(time.get(), &parts) == 1;
    ERR_pop_to_mark();
    if (!good)
        throwError<ZVTASNException>(ZVTError::badDER, "A time is no date");
    namespace calendar = std::chrono;
    constexpr int firstYear = 1900;
    // tm_year counts from 1900 and tm_mon from 0: 131, 4 and 4 stand for 4 May 2031. Calendar
    // arithmetic is used because mktime would apply the local time zone.
    const calendar::sys_days day = calendar::year(firstYear + parts.tm_year) / (parts.tm_mon + 1) / parts.tm_mday;
    const calendar::seconds clock = calendar::hours(parts.tm_hour) + calendar::minutes(parts.tm_min) + calendar::seconds(parts.tm_sec);
    return ZVTVariantTime::fromSeconds((day + clock).time_since_epoch().count());
}

}  // namespace

// ZVTASNBoolean

void ZVTASNBoolean::setBool(bool value) {
    const unsigned char octet = value ? 0xFF : 0x00;
    set(ZVTASNCBuffer(&octet, 1));
}

int ZVTASNBoolean::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    if (length != 1 || cursor.empty())
        return ZVTError::badDER;
    // Any octet but 00 means true in BER. It is stored as FF, the one form that DER allows, so 01
    // is written back as FF.
    setBool(cursor[0] != 0);
    cursor = cursor.sub(1, cursor.getLength() - 1);
    return 0;
}

// ZVTASNInteger

ZVTASNInteger ZVTASNInteger::fromUnsigned(ZVTASNCBuffer bytes) {
    ZVTBuffer content;
    content.reserve(bytes.getLength() + 1);
    // The leading 00 keeps a first octet of 80 or more from being read as a minus sign; minimal()
    // drops it again where it isn't needed. 80 becomes 00 80, 00 05 becomes 05, and no octets at
    // all become zero.
    content.append(static_cast<unsigned char>(0));
    content.append(bytes);
    ZVTASNInteger number;
    number.set(minimal(content));
    return number;
}

std::int64_t ZVTASNInteger::getNumber() const {
    if (!d_present)
        throwError<ZVTASNException>(ZVTError::noValue, "An INTEGER has no value");
    // Padding is removed before the length is tested, so a small number with many leading zeros
    // still fits. 2^63 needs nine octets, 00 80 and seven more, and is refused.
    const ZVTASNCBuffer content = minimal(d_value);
    if (content.getLength() > 8)
        throwError<ZVTASNException>(ZVTError::integerTooLarge, "An INTEGER does not fit");
    // Starting with all ones extends the sign of a negative number: the single octet FE ends as
    // -2.
    std::uint64_t number = content[0] >= 0x80 ? ~std::uint64_t{0} : 0;
    for (const unsigned char octet : content)
        number = number << 8 | octet;
    return static_cast<std::int64_t>(number);
}

ZVTBuffer ZVTASNInteger::getUnsigned() const {
    // Copying the whole buffer also carries over its mark as sensitive.
    ZVTBuffer octets = d_value;
    unsigned zeros = 0;
    // The last octet stays even if it is 0, so zero gives 00 and not an empty buffer.
    while (zeros + 1 < octets.getLength() && octets[zeros] == 0)
        ++zeros;
    octets.crop(zeros);
    return octets;
}

// An INTEGER has at least one content octet. getNumber relies on this when it looks at the first
// one.
int ZVTASNInteger::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    return length != 0 ? ZVTASNPrimitive::decode_value(cursor, length) : static_cast<int>(ZVTError::badDER);
}

int ZVTASNInteger::encode_value(ZVTBuffer& out) const {
    if (!d_present)
        return ZVTError::noValue;
    // Appending a view does not pass on the mark. It is set before the octets arrive, so that
    // later moves and cuts of the output wipe them.
    if (d_value.isSensitiveData())
        out.setSensitiveData();
    out.append(minimal(d_value));
    return 0;
}

void ZVTASNInteger::setNumber(std::uint64_t bits, bool negative) {
    // The ninth octet holds the sign, so even the largest unsigned 64-bit value stays positive.
    // 128 ends as 00 80 and -1 as FF.
    unsigned char octets[9] = {static_cast<unsigned char>(negative ? 0xFF : 0x00)};
    for (int i = 8; i > 0; --i, bits >>= 8)
        octets[i] = static_cast<unsigned char>(bits);
    set(minimal(ZVTASNCBuffer(octets, sizeof octets)));
}

// Strings

int ZVTASNOctetString::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    if (!is_constructed())
        return ZVTASNPrimitive::decode_value(cursor, length);
    // The old value must go first, since the pieces are appended.
    drop();
    const int error = readPieces(cursor, length, 0x04, [this](ZVTASNCBuffer piece) {
        d_value.append(piece);
        return true;
    });
    d_present = error == 0;
    return error;
}

int ZVTASNDirectoryString::read(ZVTASNCBuffer& cursor) {
    if (cursor.empty() || !accepts(cursor[0]))
        return ZVTError::badDER;
    // Set before the base class reads, because identifier() answers with this type.
    d_type = cursor[0] & 0x1F;
    return ZVTASNCharString::read(cursor);
}

bool ZVTASNDirectoryString::accepts(unsigned char first) const {
    // Only the bit for constructed strings is masked out. 2C therefore counts as a UTF8String like
    // 0C, while 8C, which has another class, is refused.
    switch (first & 0xDF) {
        case V_ASN1_UTF8STRING:
        case V_ASN1_NUMERICSTRING:
        case V_ASN1_PRINTABLESTRING:
        case V_ASN1_T61STRING:
        case V_ASN1_IA5STRING:
        case V_ASN1_VISIBLESTRING:
        case V_ASN1_UNIVERSALSTRING:
        case V_ASN1_BMPSTRING:
            return true;
        default:
            return false;
    }
}

bool ZVTASNDirectoryString::getText(ZVTString& text) const {
    // OpenSSL converts T61 octets as Latin-1. With the switch off, only ASCII is accepted, as it
    // does not depend on that reading.
    if (d_type == V_ASN1_T61STRING && !ZVTCMSGlobal::treatT61asLatin1()) {
        for (const unsigned char octet : ZVTASNCBuffer(d_value)) {
            if (octet >= 0x80)
                return false;
        }
    }
    ERR_set_mark();
    const std::unique_ptr<ASN1_STRING, decltype(&ASN1_STRING_free)> string(ASN1_STRING_type_new(d_type), ASN1_STRING_free);
    unsigned char* utf8 = nullptr;
    int length = -1;
    if (string && ASN1_STRING_set(string.get(), d_value.getValue(), static_cast<int>(d_value.getLength())) == 1)
        length = ASN1_STRING_to_UTF8(&utf8, string.get());
    ERR_pop_to_mark();
    if (length < 0)
        return false;
    // The text is assigned only on success. OpenSSL allocated the UTF-8 octets, so they are
    // released with its own function.
    text.assign(reinterpret_cast<const char*>(utf8), static_cast<std::size_t>(length));
    OPENSSL_free(utf8);
    return true;
}

ZVTVariantTime ZVTASNUTCTime::getTime() const {
    // Two-digit years follow the X.509 rule: 50 to 99 mean 19xx, 00 to 49 mean 20xx.
    return timeOf(d_value, V_ASN1_UTCTIME);
}

ZVTVariantTime ZVTASNGeneralizedTime::getTime() const {
    return timeOf(d_value, V_ASN1_GENERALIZEDTIME);
}

// ZVTASNBitString. Its content begins with the number of unused bits at the end. If it consists of pieces, only the last one may have unused bits.

int ZVTASNBitString::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    drop();
    // Must be reset, or add() would take the bits left over from an earlier value for those of a
    // previous piece and refuse the first one.
    d_unused = 0;
    const auto add = [this](ZVTASNCBuffer piece) {
        // A count without any octets behind it must be 0, and nothing may follow a piece that has
        // unused bits. The content 04 F0 gives the octet F0 with 4 unused bits, so getBits() is 4.
        if (piece.empty() || piece[0] > 7 || (piece.getLength() == 1 && piece[0] != 0) || d_unused != 0)
            return false;
        d_unused = piece[0];
        d_value.append(piece.sub(1, piece.getLength() - 1));
        return true;
    };
    int error = 0;
    if (is_constructed())
        error = readPieces(cursor, length, 0x03, add);
    else if (length > cursor.getLength() || !add(cursor.sub(0, length)))
        error = ZVTError::badDER;
    else
        cursor = cursor.sub(length, cursor.getLength() - length);
    d_present = error == 0;
    return error;
}

int ZVTASNBitString::encode_value(ZVTBuffer& out) const {
    if (!d_present)
        return ZVTError::noValue;
    out.append(d_unused);
    out.append(d_value);
    if (d_unused != 0) {
        const unsigned last = out.getLength() - 1;
        // DER wants the unused bits to be zero: with 4 unused bits, FF is written as F0. The index
        // is taken from the end, since the output may hold earlier elements.
        out.assignAt(last, static_cast<unsigned char>(out[last] & 0xFF << d_unused));
    }
    return 0;
}

// ZVTASNNull and ZVTASNAny

int ZVTASNNull::decode_value(ZVTASNCBuffer&, unsigned length) {
    d_present = length == 0;
    return d_present ? 0 : static_cast<int>(ZVTError::badDER);
}

ZVTASNAny& ZVTASNAny::operator=(ZVTASNCBuffer der) {
    set(der);
    // Presence follows the octets, which is how an empty buffer removes the element.
    d_present = !der.empty();
    return *this;
}

ZVTASNAny& ZVTASNAny::operator=(const ZVTBuffer& der) {
    set(der);
    d_present = !der.empty();
    return *this;
}

int ZVTASNAny::read(ZVTASNCBuffer& cursor) {
    ZVTASNElement element;
    if (!element.parse(cursor))
        return ZVTError::badDER;
    // The form and the octets are taken while the cursor still stands at the start of the element;
    // element.length includes the header.
    set_form(element.isConstructed(), element.indefinite);
    set(cursor.sub(0, element.length));
    cursor = element.behind(cursor);
    return 0;
}

int ZVTASNAny::write(ZVTBuffer& out) const {
    if (is_left_out())
        return 0;
    if (!d_present)
        return ZVTError::noValue;
    ZVTASNElement element;
    // Assignment takes octets unchecked, so they are parsed here before they can spoil the output.
    if (!element.parse(d_value) || element.length != d_value.getLength())
        return ZVTError::badDER;
    out.append(d_value);
    return 0;
}
