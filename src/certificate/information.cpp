// Describes a certificate to the application, element by element.

#include "certificate/information.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <vector>

#include "certificate/random.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "cms/crypto/utility.h"
#include "state/frame.h"

namespace {

// Owns the elements until they are passed on.
class Elements {
public:
    // Room for a usual certificate without moving the entries. More than 100 elements still fit,
    // because the vector grows.
    Elements() { d_elements.reserve(100); }
    Elements(const Elements&) = delete;
    Elements& operator=(const Elements&) = delete;
    // Frees the values only if the description was abandoned. After handOver the list is empty and
    // there is nothing left to free.
    ~Elements() {
        for (const cms_cert_data_elem_t& element : d_elements)
            zvt_free(element.value);
    }

    void bytes(int id, ZVTASNCBuffer value) {
        const unsigned length = value.getLength();
        // The entry is added before its copy is made. If the vector has to grow and throws, no
        // copy exists yet that could leak.
        d_elements.push_back({id, nullptr, length});
        char* const copy = static_cast<char*>(zvt_malloc(std::size_t{length} + 1));  // every value ends with a NUL that its length does not include
        std::copy_n(value.getValue(), length, copy);
        copy[length] = '\0';
        d_elements.back().value = copy;
    }
    // Many programs read a text only up to its first NUL. "good.example\0.evil.example" must not be mistaken for the part before it.
    void text(int id, const ZVTString& value) {
        // A text with a NUL is left out altogether, without an error. An empty text is added with
        // length 0; callers that don't want that use textUnlessEmpty.
        if (value.find('\0') == ZVTString::npos)
            bytes(id, ZVTASNCBuffer(std::string_view(value)));
    }
    void textUnlessEmpty(int id, const ZVTString& value) {
        if (!value.empty())
            text(id, value);
    }

    // The array is allocated and filled before the outputs are set. Then the values belong to the
    // receiver: clear() drops the entries without freeing what they point to, and
    // cms_freeNewCertData has to release both values and array.
    void handOver(cms_cert_data_elem_t*& elements, std::uint32_t& count) {
        auto* const array = static_cast<cms_cert_data_elem_t*>(zvt_malloc(d_elements.size() * sizeof(cms_cert_data_elem_t)));
        std::copy(d_elements.begin(), d_elements.end(), array);
        elements = array;
        count = static_cast<std::uint32_t>(d_elements.size());
        d_elements.clear();
    }

private:
    std::vector<cms_cert_data_elem_t> d_elements;
};

ZVTString toText(ZVTASNCBuffer bytes) {
    return ZVTString(bytes);
}

// The bytes 01 and ab give "01:ab". No bytes give an empty text, which describe then leaves out.
ZVTString getSerialText(ZVTASNCBuffer octets) {
    ZVTString text;
    for (const unsigned char octet : octets) {
        char digits[4];
        std::snprintf(digits, sizeof digits, "%02x", octet);
        if (!text.empty())
            text += ':';
        text += digits;
    }
    return text;
}

// ---- Names ----

enum Issued { subject, issuer };

// The values of Issued are the indexes into ids and into the three arrays below, so subject must
// stay 0 and issuer 1.
struct NamePart {
    int ids[2];  // of the subject, of the issuer
    const char* prefix;
};
constexpr NamePart nameParts[] = {
    {{CERT_INFO_SUBJECT_CN, CERT_INFO_ISSUER_CN}, "CN="}, {{CERT_INFO_SUBJECT_L, CERT_INFO_ISSUER_L}, "L="},
    {{CERT_INFO_SUBJECT_ST, CERT_INFO_ISSUER_ST}, "ST="}, {{CERT_INFO_SUBJECT_C, CERT_INFO_ISSUER_C}, "C="},
    {{CERT_INFO_SUBJECT_O, CERT_INFO_ISSUER_O}, "O="},    {{CERT_INFO_SUBJECT_OU, CERT_INFO_ISSUER_OU}, "OU="},
    {{CERT_INFO_SUBJECT_PC, CERT_INFO_ISSUER_PC}, "PC="},
};
constexpr int nameDER[] = {CERT_INFO_SUBJECT_DER, CERT_INFO_ISSUER_DER};
constexpr int wholeName[] = {CERT_INFO_SUBJECT_DN, CERT_INFO_ISSUER_DN};
constexpr int mailAddress[] = {CERT_INFO_SUBJECT_EMAIL, CERT_INFO_ISSUER_EMAIL};

// Tells whether an attribute begins at this position, or whether the match is part of a value. A
// separator counts only after an even number of backslashes: in "CN=a\,EMAIL=b" the comma is
// escaped and belongs to the value, while in "CN=a\\,EMAIL=b" the backslash itself is escaped and
// the comma separates.
bool startsAttribute(const ZVTString& name, std::size_t at) {
    if (at == 0)
        return true;
    std::size_t backslashes = 0;
    // The bound is checked first, so that the index cannot fall below the start of the name.
    while (at >= 2 + backslashes && name[at - 2 - backslashes] == '\\')
        ++backslashes;
    return (name[at - 1] == ',' || name[at - 1] == '+') && backslashes % 2 == 0;
}

// Applications expect two keywords under other names than the rest of the library uses.
void renameFirst(ZVTString& name, std::string_view keyword, std::string_view shown) {
    // A match inside a value is passed over and the search goes on one character later. Only the
    // first real attribute is renamed.
    for (std::size_t at = name.find(keyword); at != ZVTString::npos; at = name.find(keyword, at + 1)) {
        if (startsAttribute(name, at)) {
            name.replace(at, keyword.size(), shown);
            return;
        }
    }
}

// Gives the characters of a readable string type. A value of another type appears as the
// hexadecimal digits of its whole encoding, so that it is shown rather than lost.
ZVTString getValueText(const ZVTASNAttribute& attribute) {
    ZVTASNDirectoryString value;
    ZVTASNUtility::setDEREncoding(value, attribute.values);
    constexpr int readable[] = {12, 19, 20, 22};  // UTF-8, printable, teletex, IA5
    if (std::find(std::begin(readable), std::end(readable), value.getType()) != std::end(readable))
        return toText(value);
    return ZVTUtility::binaryToHexString(attribute.values);
}

void addName(Elements& out, const ZVTASNx500Name& name, Issued column) {
    const ZVTBuffer der = ZVTASNUtility::getDEREncoding(name);
    if (!der.empty())
        out.bytes(nameDER[column], der);
    // An empty name is a SEQUENCE without content, the two bytes 30 00. Its encoding is still
    // reported above, but there is no text to add.
    constexpr unsigned emptyName = 2;
    if (der.getLength() <= emptyName)
        return;
    ZVTString text = ZVTASNUtility::getRFC2253String(name);
    renameFirst(text, "EMAIL=", "MAIL=");
    renameFirst(text, "POSTALCODE=", "PC=");
    out.textUnlessEmpty(wholeName[column], text);
    // The parts are looked up in the text after renaming, so the order matters: the table asks for
    // "PC=", not for "POSTALCODE=".
    for (const NamePart& part : nameParts)
        out.textUnlessEmpty(part.ids[column], ZVTASNUtility::parseRFC2253String(text, part.prefix));
    // Taken from the name itself and not from the text, with getValueText turning each value into
    // characters.
    out.textUnlessEmpty(mailAddress[column], ZVTASNUtility::joinValues(name, ZVTASNOID::VALUE_EmailAddress, getValueText));
}

// ---- Dates, key, fingerprints ----

struct TimeIds {
    int seconds, numeric, readable;
};

// Adds one time in three forms. Only the seconds are limited: a count above 2147483647 is reported
// as 2147483647, while the other two texts still give the real time.
void addTime(Elements& out, const ZVTVariantTime& time, const TimeIds& ids) {
    // Applications read the seconds as a 32-bit number.
    const std::int64_t seconds = std::min<std::int64_t>(time.getSeconds(), std::numeric_limits<std::int32_t>::max());
    out.text(ids.seconds, std::to_string(seconds));
    out.text(ids.numeric, time.get_numvalue());
    out.text(ids.readable, time.get_value());
}

// The digests cover the whole encoded certificate. One that comes back empty is left out, and the
// others are still reported.
void addFingerprints(Elements& out, ZVTASNCBuffer der, const ZVTKRYAlgorithmFactory* factory) {
    out.text(CERT_INFO_DIGEST_ALG, "1.2.840.113549.2.5");  // MD5
    out.textUnlessEmpty(CERT_INFO_MD5_FINGERPRINT, ZVTUtility::binaryToHexString(ZVTKRYUtility::digestData_MD5(der, factory)));
    out.textUnlessEmpty(CERT_INFO_SHA1_FINGERPRINT, ZVTUtility::binaryToHexString(ZVTKRYUtility::digestData_SHA1(der, factory)));
    out.textUnlessEmpty(CERT_INFO_SHA256_FINGERPRINT, ZVTUtility::binaryToHexString(ZVTKRYUtility::digestData_SHA256(der, factory)));
}

// ---- Extensions ----

template <class T>
T decode(const ZVTASNx509Extension& extension) {
    T value;
    ZVTASNUtility::setDEREncoding(value, extension.extnValue);
    return value;
}

// Compared with selected(). These are not the tag numbers of X.509, where directoryName is 4,
// uniformResourceIdentifier 6 and iPAddress 7.
enum NameKind { rfc822Name = 1, dNSName = 2, directoryName = 3, uniformResourceIdentifier = 5, iPAddress = 6 };

// Four bytes become decimal numbers with dots, and sixteen become eight hexadecimal groups. The
// groups have no leading zeros, and runs of zeros are not shortened: the bytes 0d b8 give "db8",
// and 00 00 gives "0". Another length does not fail but gives a question mark and the length, such
// as "? 5" and a line break.
ZVTString getAddressText(ZVTASNCBuffer address) {
    ZVTTextStream text;
    const unsigned length = address.getLength();
    if (length == 4) {
        for (unsigned i = 0; i < length; ++i)
            text << (i != 0 ? "." : "") << unsigned{address[i]};
    } else if (length == 16) {
        for (unsigned i = 0; i < length; i += 2)
            text << (i != 0 ? ":" : "") << std::hex << (unsigned{address[i]} << 8 | address[i + 1]);
    } else {
        text << "? " << length << '\n';
    }
    return text.str();
}

// An IP address yields two elements, its raw bytes and its text. Kinds without a case add nothing.
void addAlternativeName(Elements& out, const ZVTASNGeneralName& name) {
    switch (name.selected()) {
        case rfc822Name:
            return out.text(CERT_INFO_SAN_EMAIL, toText(*name.rfc822Name));
        case dNSName:
            return out.text(CERT_INFO_SAN_DNS, toText(*name.dNSName));
        case directoryName:
            return out.text(CERT_INFO_SAN_DIRNAME, ZVTASNUtility::getRFC2253String(*name.directoryName));
        case uniformResourceIdentifier:
            return out.text(CERT_INFO_SAN_URI, toText(*name.uniformResourceIdentifier));
        case iPAddress:
            out.bytes(CERT_INFO_SAN_IP, *name.iPAddress);
            return out.text(CERT_INFO_SAN_IP_TEXT, getAddressText(*name.iPAddress));
        default:
            return;
    }
}

void addAlternativeNames(Elements& out, const ZVTASNx509Extension& extension) {
    for (const ZVTASNGeneralName& name : decode<ZVTASNSequenceOf<ZVTASNGeneralName>>(extension)) {
        // Caught for each name, so that one bad name costs only itself and the rest are still
        // listed. The list is decoded outside the try, and a failure there ends the whole
        // description.
        try {
            addAlternativeName(out, name);
        } catch (const ZVTException& exception) {
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            traceMessage(
                "Caching ZVTException caused by query of SAN, probably a private OID in the mix. Check the certificate. "
                "The invalid value has been ignored",
                ZVTTraceMask::failure);
        }
    }
}

void addPolicies(Elements& out, const ZVTASNx509Extension& extension) {
    ZVTASNSequenceOf<ZVTASNPolicyInformation> policies;
    try {
        ZVTASNUtility::setDEREncoding(policies, extension.extnValue);
    } catch (const ZVTException&) {
        // Damaged policies are ignored if the extension is not critical; otherwise the description
        // fails. The list is decoded completely before the first policy is added, so no partial
        // list is reported.
        if (extension.critical)
            throw;
        return;
    }
    for (const ZVTASNPolicyInformation& policy : policies)
        out.text(CERT_INFO_POLICY, policy.policyIdentifier.display());
}

void addPurposes(Elements& out, const ZVTASNx509Extension& extension) {
    ZVTASNSequenceOf<ZVTASNObjectID> purposes;
    // A buffer of its own for read, since the extension is const here.
    ZVTASNCBuffer value = extension.extnValue;
    purposes.read(value);  // entries before a damaged one still count
    for (const ZVTASNObjectID& purpose : purposes)
        out.textUnlessEmpty(CERT_INFO_EXT_KEY_USAGE, purpose.display());
}

void addBasicConstraints(Elements& out, const ZVTASNx509Extension& extension) {
    const auto constraints = decode<ZVTASNXBasicConstraints>(extension);
    out.text(CERT_INFO_BASIC_CA, constraints.cA ? "1" : "0");
    // A path length is reported only for an authority that states one. A missing element therefore
    // means no stated limit, which differs from "0", where no further authority may follow.
    if (constraints.cA && constraints.pathLenConstraint.is_present())
        out.text(CERT_INFO_BASIC_PATHLEN, std::to_string(constraints.pathLenConstraint.getNumber()));
}

// The usage bits are reported together, as one decimal number.
void addKeyUsage(Elements& out, const ZVTASNx509Extension& extension) {
    out.text(CERT_INFO_KEY_USAGE, std::to_string(decode<ZVTASNXKeyUsage>(extension).getNumber()));
}

void addDistributionPoints(Elements& out, const ZVTASNx509Extension& extension) {
    constexpr int fullName = 0;
    for (const ZVTASNDistributionPoint& point : decode<ZVTASNSequenceOf<ZVTASNDistributionPoint>>(extension)) {
        // Points without a name, or with one that is not a full name, are skipped.
        if (!point.distributionPoint.is_present() || point.distributionPoint->selected() != fullName)
            continue;
        // Each directory name or URI becomes an element of its own, so CERT_INFO_CRL_DP can occur
        // several times, even for a single point.
        for (const ZVTASNGeneralName& name : *point.distributionPoint->fullName) {
            if (name.selected() == directoryName)
                out.text(CERT_INFO_CRL_DP, ZVTASNUtility::getRFC2253String(*name.directoryName));
            else if (name.selected() == uniformResourceIdentifier)
                out.text(CERT_INFO_CRL_DP, toText(*name.uniformResourceIdentifier));
        }
    }
}

void addAuthorityInfo(Elements& out, const ZVTASNx509Extension& extension) {
    for (const ZVTASNAccessDescription& description : decode<ZVTASNSequenceOf<ZVTASNAccessDescription>>(extension)) {
        const ZVTASNGeneralName& location = description.accessLocation;
        // Other access methods are reported under CERT_INFO_OCSP too, as a sentence with their
        // identifier. A reader of this element must not assume that it holds a URI.
        if (!(description.accessMethod == ZVTASNOID::VALUE_PKIX_AD_OCSP))
            out.text(CERT_INFO_OCSP, "OCSP unknown access method : " + description.accessMethod.display());
        else if (location.selected() == uniformResourceIdentifier)
            out.text(CERT_INFO_OCSP, toText(*location.uniformResourceIdentifier));
        else if (location.is_present())
            out.text(CERT_INFO_OCSP, "OCSP unknown access location : " + std::to_string(location.selected()));
    }
}

struct ExtensionReader {
    std::string_view oid;
    void (*add)(Elements& out, const ZVTASNx509Extension& extension);
};
// Decides which extensions are described, and in which order: that of the table, not that of the
// certificate. Extensions without a row are left out.
constexpr ExtensionReader extensionReaders[] = {
    {ZVTASNOID::VALUE_SubjectAlternativeName, addAlternativeNames},
    {ZVTASNOID::VALUE_CertificatePolicies, addPolicies},
    {ZVTASNOID::VALUE_ExtendedKeyUsage, addPurposes},
    {ZVTASNOID::VALUE_BasicConstraints, addBasicConstraints},
    {ZVTASNOID::VALUE_KeyUsage, addKeyUsage},
    {ZVTASNOID::VALUE_CRLDistributionPoints, addDistributionPoints},
    {ZVTASNOID::VALUE_AuthorityInfoAccess, addAuthorityInfo},
};

// Adds the elements in the order in which the application gets them. Label and encodings need no
// parsing and come first. If parsing throws after that, the destructor of Elements frees what was
// collected.
void describe(Elements& out, ZVTASNCBuffer der, const ZVTKRYAlgorithmFactory* factory, const ZVTString& label) {
    out.textUnlessEmpty(CERT_INFO_KEY_LABEL, label);
    out.bytes(CERT_INFO_DER, der);
    ZVTBuffer base64;
    // A failed encoding only leaves out this element, since the same bytes are already there as
    // CERT_INFO_DER.
    if (cms_encodeData_BASE64(der, base64, factory) == 0 && !base64.empty())
        out.bytes(CERT_INFO_BASE64, base64);

    const ZVTASNx509Certificate certificate(der);
    const ZVTASNTBSCertificate& content = certificate.tbsCertificate();
    out.textUnlessEmpty(CERT_INFO_SERIAL, getSerialText(content.serialNumber.getValue()));
    addName(out, content.subject, subject);
    addName(out, content.issuer, issuer);
    // X.509 counts versions from 0, so an encoded 2 is shown as "3".
    out.text(CERT_INFO_VERSION, std::to_string(content.version->getNumber() + 1));
    out.text(CERT_INFO_SIG_ALG_OID, content.signature.algorithm.display());
    out.text(CERT_INFO_SIG_ALG_NAME, content.signature.algorithm.display_name());
    addTime(out, certificate.notBefore(), {CERT_INFO_NOT_BEFORE, CERT_INFO_NOT_BEFORE_NUM, CERT_INFO_NOT_BEFORE_TEXT});
    addTime(out, certificate.notAfter(), {CERT_INFO_NOT_AFTER, CERT_INFO_NOT_AFTER_NUM, CERT_INFO_NOT_AFTER_TEXT});
    for (const ZVTASNUtility::SpkiElement& element : ZVTASNUtility::getSpkiData(content.subjectPublicKeyInfo))
        out.bytes(element.id, element.value);
    addFingerprints(out, der, factory);
    if (content.issuerUniqueID.is_present())
        out.text(CERT_INFO_ISSUER_UNIQUE_ID, ZVTUtility::binaryToHexString(*content.issuerUniqueID));
    if (content.subjectUniqueID.is_present())
        out.text(CERT_INFO_SUBJECT_UNIQUE_ID, ZVTUtility::binaryToHexString(*content.subjectUniqueID));

    for (const ExtensionReader& reader : extensionReaders) {
        // A null pointer means that the certificate lacks the extension, and its reader is not
        // called.
        if (const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(certificate.extensions(), reader.oid))
            reader.add(out, *extension);
    }
}

}  // namespace

int cms_getNewCertData(ZVTASNCBuffer certificate, cms_cert_data_elem_t*& elements, std::uint32_t& count, const ZVTKRYAlgorithmFactory* factory,
                       const ZVTString& label) {
    return exceptionFrame("cms_getNewCertData", [&] {
        Elements out;
        describe(out, certificate, factory, label);
        // The last step that can fail, and the only one that touches the outputs. An exception
        // before it leaves them as they were.
        out.handOver(elements, count);
        return 0;
    });
}

// Takes exactly the array and count that cms_getNewCertData returned. The values are freed first,
// because their pointers are stored in the array.
void cms_freeNewCertData(cms_cert_data_elem_t* elements, std::uint32_t count) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "cms_freeNewCertData");
    for (std::uint32_t i = 0; i < count; ++i)
        zvt_free(elements[i].value);
    zvt_free(elements);
}
