/*
 * Holds the few functions of the structures that do more than list their fields: they pick the
 * time out of a choice, turn key usage bits into a number, and build RSASSA-PSS parameters.
 */
#include "cms/asn1/structures.h"

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"

namespace {

// A complete DER element, NULL with length zero, as parameters of the hash algorithms.
constexpr unsigned char null[] = {0x05, 0x00};

}  // namespace

ZVTVariantTime ZVTASNTime::getTime() const {
    // The cases are positions in ZVTASNTime::fields() and must change along with it.
    switch (selected()) {
        case 0:
            return utcTime.getTime();
        case 1:
            return generalTime.getTime();
        default:
            throwError<ZVTASNException>(ZVTError::noValue, "A time has no value");
    }
}

unsigned ZVTASNXKeyUsage::getNumber() const {
    unsigned number = 0;
    for (unsigned bit = 0; bit < getBits() && bit < 32; ++bit) {
        // Bit 0 is the highest bit of the first octet. Three bits in the octet 0xA0 set bits 0 and
        // 2, which gives 1 + 4 = 5.
        if ((d_value[bit / 8] & 0x80 >> bit % 8) != 0)
            number |= 1U << bit;
    }
    return number;
}

int ZVTASNDHParms::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    const int error = ZVTASNSequence::decode_value(cursor, length);
    // Also runs after a failed read, whose error still reaches the caller.
    d_privateValueLength.emptyi();
    return error;
}

ZVTASNRSASSAPssParms::ZVTASNRSASSAPssParms(std::string_view hashOID, int salt) {
    hashAlgorithm = hash(hashOID);
    maskGenAlgorithm = mask(hashOID);
    saltLength = salt;
}

ZVTASNAlgorithmID ZVTASNRSASSAPssParms::hash(std::string_view oid) {
    return ZVTASNAlgorithmID(oid.empty() ? ZVTASNOID::VALUE_SHA1DigestAlgorithm : oid, ZVTASNCBuffer(null, sizeof null));
}

ZVTASNAlgorithmID ZVTASNRSASSAPssParms::mask(std::string_view hashOID) {
    // MGF1 takes the whole algorithm identifier of the hash as its parameters, including the NULL.
    return ZVTASNAlgorithmID(ZVTASNOID::VALUE_MGF1, ZVTASNUtility::getDEREncoding(hash(hashOID)));
}
