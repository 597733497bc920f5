#include "cms/asn1/oid.h"

#include <algorithm>
#include <array>
#include <memory>

#include <openssl/err.h>
#include <openssl/objects.h>

#include "cms/asn1/utility.h"
#include "cms/asn1/values.h"

// Identifiers made from UUIDs contain numbers of up to 128 bits. No integer type has that size on all machines, so this file computes digit by digit.
namespace {

// A whole number as digits of some base, the lowest first.
template <unsigned base>
struct Digits {
    static constexpr std::size_t room = 64;
    std::array<unsigned char, room> digit{};
    std::size_t count = 0;

    bool multiplyAndAdd(unsigned factor, unsigned carry) {
        for (std::size_t i = 0; i < count; ++i) {
            carry += digit[i] * factor;
            digit[i] = static_cast<unsigned char>(carry % base);
            carry /= base;
        }
        for (; carry != 0; carry /= base) {
            if (count == room)
                return false;
            digit[count++] = static_cast<unsigned char>(carry % base);
        }
        return true;
    }

    bool readDecimal(std::string_view text) {
        constexpr std::size_t atOnce = 6;  // a digit times ten to this power is far from an overflow
        for (; !text.empty(); text.remove_prefix(std::min(atOnce, text.size()))) {
            unsigned factor = 1, value = 0;
            for (const char c : text.substr(0, atOnce)) {
                if (c < '0' || c > '9')
                    return false;
                factor *= 10;
                value = value * 10 + static_cast<unsigned>(c - '0');
            }
            if (!multiplyAndAdd(factor, value))
                return false;
        }
        return true;
    }

    void subtract(unsigned amount) {  // must not exceed the number
        for (std::size_t i = 0; amount != 0; ++i, amount /= base) {
            if (digit[i] < amount % base)
                amount += base;  // borrows from the next digit
            digit[i] = static_cast<unsigned char>((digit[i] + base - amount % base) % base);
        }
        while (count > 0 && digit[count - 1] == 0)
            --count;
    }
};

struct Encoded {
    std::array<unsigned char, 256> octets;
    unsigned length = 0;

    // "1.2.840": the first two numbers are encoded as one, 40 * first + second.
    bool encode(std::string_view dotted) {
        unsigned first = 0;
        for (unsigned index = 0;; ++index) {
            const std::size_t end = std::min(dotted.find('.'), dotted.size());
            const std::string_view arc = dotted.substr(0, end);
            Digits<128> number;
            if (arc.empty() || (arc.size() > 1 && arc[0] == '0'))
                return false;
            if (!number.readDecimal(arc))
                return false;
            const unsigned low = number.count != 0 ? number.digit[0] : 0;
            if (index == 0) {
                if (number.count > 1 || low > 2)
                    return false;
                first = low;
            } else {
                if (index == 1 && ((first < 2 && (number.count > 1 || low > 39)) || !number.multiplyAndAdd(1, first * 40)))
                    return false;
                if (!append(number))
                    return false;
            }
            if (end == dotted.size())
                return index > 0;
            dotted.remove_prefix(end + 1);
        }
    }

private:
    bool append(const Digits<128>& number) {
        const std::size_t count = std::max<std::size_t>(number.count, 1);
        if (count > octets.size() - length)
            return false;
        for (std::size_t i = count; i-- > 0;)
            octets[length++] = static_cast<unsigned char>(number.digit[i] | (i != 0 ? 0x80 : 0));
        return true;
    }
};

// A quick test for searches in tables: most rows differ in the last octet, which holds the low seven bits of the last number.
bool mayEndIn(std::string_view dotted, ZVTASNCBuffer octets) {
    const std::size_t lastDot = dotted.rfind('.');
    if (octets.empty() || lastDot == dotted.find('.'))  // the second number is encoded together with the first
        return true;
    unsigned number = 0;  // may wrap, which does not change the low bits
    for (const char digit : dotted.substr(lastDot + 1))
        number = number * 10 + static_cast<unsigned>(digit - '0');
    return number % 128 == octets.end()[-1];
}

}  // namespace

ZVTASNObjectID& ZVTASNObjectID::operator=(std::string_view dotted) {
    Encoded encoded;
    if (!encoded.encode(dotted))
        throwError<ZVTASNException>(ZVTError::badDottedText, "An object identifier is not in dotted form");
    set(ZVTASNCBuffer(encoded.octets.data(), encoded.length));
    return *this;
}

bool ZVTASNObjectID::is(std::string_view dotted) const {
    if (!mayEndIn(dotted, d_value))
        return false;
    Encoded encoded;
    return encoded.encode(dotted) && ZVTASNCBuffer(encoded.octets.data(), encoded.length) == ZVTASNCBuffer(d_value);
}

int ZVTASNObjectID::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    constexpr unsigned longestArc = 19;  // octets for 128 bits, even with the first number added
    if (length == 0 || length > cursor.getLength() || cursor[length - 1] >= 0x80)
        return ZVTError::badDER;
    unsigned arc = 0;
    for (const unsigned char octet : cursor.sub(0, length)) {
        if ((arc == 0 && octet == 0x80) || ++arc > longestArc)
            return ZVTError::badDER;
        if (octet < 0x80)
            arc = 0;
    }
    return ZVTASNPrimitive::decode_value(cursor, length);
}

ZVTString ZVTASNObjectID::display() const {
    ZVTString text;
    Digits<10> number;
    for (const unsigned char octet : ZVTASNCBuffer(d_value)) {
        number.multiplyAndAdd(128, octet & 0x7F);
        if (octet >= 0x80)
            continue;
        if (text.empty()) {  // the first number encodes two
            const unsigned value = number.count > 2 ? 99 : number.digit[0] + number.digit[1] * 10U;
            const unsigned first = std::min(value / 40, 2U);
            text += static_cast<char>('0' + first);
            number.subtract(first * 40);
        }
        text += '.';
        if (number.count == 0)
            text += '0';
        while (number.count > 0)
            text += static_cast<char>('0' + number.digit[--number.count]);
        number = {};
    }
    return text;
}

ZVTString ZVTASNObjectID::display_name() const {
    if (!d_present)
        return {};
    const ZVTBuffer der = ZVTASNUtility::getDEREncoding(*this);
    const unsigned char* at = der.getValue();
    ERR_set_mark();
    const std::unique_ptr<ASN1_OBJECT, decltype(&ASN1_OBJECT_free)> object(d2i_ASN1_OBJECT(nullptr, &at, static_cast<long>(der.getLength())),
                                                                           ASN1_OBJECT_free);
    const int number = object ? OBJ_obj2nid(object.get()) : NID_undef;
    ERR_pop_to_mark();
    return number != NID_undef ? ZVTString(OBJ_nid2ln(number)) : display();
}
