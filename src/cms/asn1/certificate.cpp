#include "cms/asn1/certificate.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <mutex>

#include "cms/asn1/element.h"
#include "cms/asn1/utility.h"
#include "cms/base/certificatelibrary.h"
#include "cms/base/encoded.h"

namespace {

class Parts : public ZVTASNSequence {
public:
    ZVTASNTBSCertificate tbsCertificate;
    ZVTASNAlgorithmID signatureAlgorithm;
    ZVTASNBitString signatureValue;

protected:
    Fields fields() const override { return {&tbsCertificate, &signatureAlgorithm, &signatureValue}; }
};

using OwnedX509 = std::unique_ptr<X509, decltype(&X509_free)>;

X509* decode(OSSL_LIB_CTX* library, ZVTASNCBuffer der) {
    X509* certificate = X509_new_ex(library, nullptr);
    const unsigned char* at = der.getValue();
    if (certificate != nullptr && d2i_X509(&certificate, &at, static_cast<long>(der.getLength())) == nullptr)
        certificate = nullptr;  // the failed call has freed it
    return certificate;
}

// Returns false if the provider does not support the key, or would encode it differently: the certificate's signature would not cover those bytes.
bool giveKeyOfProvider(X509* certificate, OSSL_LIB_CTX* library, ZVTASNCBuffer der) {
    const ZVTBuffer info = zvtEncode(X509_get_X509_PUBKEY(certificate), i2d_X509_PUBKEY);
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(readPublicKey(library, info.getValue(), info.getLength()), EVP_PKEY_free);
    return key && X509_set_pubkey(certificate, key.get()) == 1 && ZVTASNCBuffer(zvtEncode<X509>(certificate, i2d_X509)) == der;
}

OwnedX509 readIn(OSSL_LIB_CTX* library, ZVTASNCBuffer der) {
    return {zvtReadX509(library, der), X509_free};
}

// Returns false if libcrypto may have run out of memory: then it can leave a key without its size, mark extensions as damaged for good, or treat a
// root as signed by another certificate.
bool isWhole(X509* certificate) {
    constexpr int none = -1;
    const EVP_PKEY* const key = X509_get0_pubkey(certificate);
    return key != nullptr && EVP_PKEY_get_bits(key) > 0 && X509_check_purpose(certificate, none, 0) == 1 &&
           (X509_get_extension_flags(certificate) & (EXFLAG_SI | EXFLAG_SS)) != EXFLAG_SI;
}

// A certificate is verified in the context in which it was decoded, so that context must support its signature too.
bool fitsCertificateLibrary(X509* certificate) {
    constexpr int usualSignatures[] = {NID_sha256WithRSAEncryption, NID_sha384WithRSAEncryption, NID_sha512WithRSAEncryption,
                                       NID_ecdsa_with_SHA256,       NID_ecdsa_with_SHA384,       NID_ecdsa_with_SHA512};
    return zvtHasProvidedKey(certificate) && isWhole(certificate) && std::ranges::count(usualSignatures, X509_get_signature_nid(certificate)) != 0;
}

OwnedX509 readWithLibcrypto(ZVTASNCBuffer der) {
    OSSL_LIB_CTX* const quick = certificateLibrary();
    ERR_set_mark();
    OwnedX509 certificate = readIn(quick, der);
    if (certificate && !fitsCertificateLibrary(certificate.get()))
        certificate = readIn(cryptoLibrary(), der);
    if (certificate && !isWhole(certificate.get()))
        certificate = readIn(cryptoLibrary(), der);
    ERR_pop_to_mark();
    return certificate;
}

// Estimates the memory of a certificate: several copies of its bytes, and an object for each element. Stops counting beyond `enough`.
std::size_t estimateSize(ZVTASNCBuffer der, std::size_t enough) {
    constexpr std::size_t copies = 4, objectSize = 256;
    std::size_t size = copies * der.getLength();
    ZVTASNElement element;
    while (size <= enough && element.parse(der)) {
        size += objectSize;
        const bool goesInside = element.isConstructed() && !element.content.empty();
        const unsigned seen = goesInside ? static_cast<unsigned>(element.content.getValue() - der.getValue()) : element.length;
        der = der.sub(seen, der.getLength() - seen);
    }
    return size;
}

}  // namespace

bool zvtHasProvidedKey(const X509* certificate) {
    const EVP_PKEY* const key = X509_get0_pubkey(certificate);
    return key != nullptr && EVP_PKEY_get0_provider(key) != nullptr;
}

// If an engine of the application handles a kind of key, libcrypto passes the keys of certificates to it. So a provider's key replaces such a key.
X509* zvtReadX509(OSSL_LIB_CTX* library, ZVTASNCBuffer der) {
    X509* const certificate = decode(library, der);
    if (certificate == nullptr || X509_get0_pubkey(certificate) == nullptr || zvtHasProvidedKey(certificate) ||
        giveKeyOfProvider(certificate, library, der))
        return certificate;
    X509_free(certificate);
    return decode(library, der);
}

struct ZVTASNx509Certificate::Body {
    ZVTBuffer der;
    ZVTASNCBuffer content;  // inside der
    Parts parts;
    OwnedX509 x509{nullptr, X509_free};

    bool read(ZVTASNCBuffer encoding) {
        der = ZVTBuffer(encoding);
        ZVTASNElement element;
        if (!element.parse(der))
            return false;
        content = element.content;
        ZVTASNCBuffer cursor = der;
        if (parts.read(cursor) != 0)
            return false;
        x509 = readWithLibcrypto(der);
        return x509 != nullptr;
    }
};

// libcrypto takes longer to decode a certificate than to verify its signature, so some are kept. The most recently used one is first.
struct ZVTASNx509Certificate::Remembered {
    static constexpr std::size_t mostBytes = 1 << 20, longest = 64 * 1024;
    struct Entry {
        std::shared_ptr<const Body> body;
        std::size_t size;
    };
    std::mutex mutex;
    std::vector<Entry> entries;
    unsigned users = 0;

    static Remembered& instance() {
        static Remembered& remembered = *new Remembered;  // never destroyed: threads may still use it when the process ends
        return remembered;
    }
    std::shared_ptr<const Body> find(ZVTASNCBuffer der) {
        const std::lock_guard guard(mutex);
        const auto found = std::ranges::find_if(entries, [&](const Entry& entry) { return ZVTASNCBuffer(entry.body->der) == der; });
        if (found == entries.end())
            return nullptr;
        std::rotate(entries.begin(), found, found + 1);
        return entries.front().body;
    }
    void add(const std::shared_ptr<const Body>& body) {
        const std::size_t size = estimateSize(body->der, longest);
        if (size > longest)
            return;
        std::vector<Entry> forgotten;  // destroyed after the lock is released
        const std::lock_guard guard(mutex);
        entries.insert(entries.begin(), {body, size});
        std::size_t bytes = 0;
        const auto first = std::ranges::find_if(entries, [&](const Entry& entry) { return (bytes += entry.size) > mostBytes; });
        forgotten.assign(std::make_move_iterator(first), std::make_move_iterator(entries.end()));
        entries.erase(first, entries.end());
    }
};

ZVTASNx509Certificate::Memory::Memory() {
    const std::lock_guard guard(Remembered::instance().mutex);
    ++Remembered::instance().users;
}

ZVTASNx509Certificate::Memory::~Memory() {
    std::vector<Remembered::Entry> forgotten;
    const std::lock_guard guard(Remembered::instance().mutex);
    if (--Remembered::instance().users == 0)
        forgotten.swap(Remembered::instance().entries);
}

void ZVTASNx509Certificate::remember() const {
    if (d_body && !Remembered::instance().find(d_body->der))
        Remembered::instance().add(d_body);
}

const ZVTASNx509Certificate::Body& ZVTASNx509Certificate::none() {
    static const Body& empty = *new Body;  // never destroyed: threads may still use it when the process ends
    return empty;
}

ZVTASNx509Certificate::ZVTASNx509Certificate(ZVTASNCBuffer der) {
    ZVTASNUtility::setDEREncoding(*this, der);
}

const ZVTBuffer& ZVTASNx509Certificate::getDER() const {
    return d_body ? d_body->der : none().der;
}

ZVTASNCBuffer ZVTASNx509Certificate::getContentOctets() const {
    return d_body ? d_body->content : ZVTASNCBuffer();
}

const ZVTASNTBSCertificate& ZVTASNx509Certificate::tbsCertificate() const {
    return d_body ? d_body->parts.tbsCertificate : none().parts.tbsCertificate;
}

const ZVTASNAlgorithmID& ZVTASNx509Certificate::signatureAlgorithm() const {
    return d_body ? d_body->parts.signatureAlgorithm : none().parts.signatureAlgorithm;
}

X509* ZVTASNx509Certificate::getX509() const {
    return d_body ? d_body->x509.get() : nullptr;
}

void ZVTASNx509Certificate::display(std::ostream& out) const {
    if (!d_body) {
        out << "no certificate";
        return;
    }
    const auto date = [&](const ZVTASNTime& time) {
        try {
            out << time.getTime().get_value();
        } catch (const ZVTASNException&) {
            out << "an unreadable date";
        }
    };
    out << "subject " << ZVTASNUtility::getRFC2253String(subject()) << ", issuer " << ZVTASNUtility::getRFC2253String(issuer()) << ", valid from ";
    date(tbsCertificate().validity.notBefore);
    out << " to ";
    date(tbsCertificate().validity.notAfter);
}

int ZVTASNx509Certificate::read(ZVTASNCBuffer& cursor) {
    ZVTASNElement element;
    if (!element.parse(cursor))
        return ZVTError::badDER;
    const ZVTASNCBuffer der = cursor.sub(0, element.length);
    std::shared_ptr<const Body> known = Remembered::instance().find(der);
    if (!known) {
        auto body = std::make_shared<Body>();
        if (!body->read(der))
            return ZVTError::badDER;
        known = std::move(body);
    }
    set_form(true, element.indefinite);
    d_body = std::move(known);
    cursor = element.behind(cursor);
    return 0;
}

int ZVTASNx509Certificate::write(ZVTBuffer& out) const {
    if (is_left_out())
        return 0;
    if (!d_body)
        return ZVTError::noValue;
    out.append(d_body->der);
    return 0;
}

int ZVTASNx509Certificate::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    if (length > cursor.getLength())
        return ZVTError::badDER;
    ZVTBuffer der(cursor.sub(0, length));
    ZVTASNWriteHeader(der, 0, 0x30);
    ZVTASNCBuffer whole = der;
    if (const int error = read(whole); error != 0)
        return error;
    cursor = cursor.sub(length, cursor.getLength() - length);
    return 0;
}

int ZVTASNx509Certificate::encode_value(ZVTBuffer& out) const {
    if (!d_body)
        return ZVTError::noValue;
    out.append(d_body->content);
    return 0;
}
