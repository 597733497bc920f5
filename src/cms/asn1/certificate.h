#pragma once

#include <memory>
#include <ostream>

#include "cms/asn1/structures.h"

typedef struct ossl_lib_ctx_st OSSL_LIB_CTX;
typedef struct x509_st X509;

// Decodes a certificate for libcrypto, in one of our contexts. Null if it is no certificate. Its key belongs to a provider of that context, unless
// none supports it.
X509* zvtReadX509(OSSL_LIB_CTX* library, ZVTASNCBuffer der);
bool zvtHasProvidedKey(const X509* certificate);

// An X.509 certificate with its original bytes. Copies share one immutable certificate, so they are cheap, and threads may share them. Both libcrypto
// and our own model must accept the bytes.
class ZVTASNx509Certificate : public ZVTASNObject {
public:
    ZVTASNx509Certificate() = default;                  // none: not present
    explicit ZVTASNx509Certificate(ZVTASNCBuffer der);  // exactly one certificate, else it throws ZVTASNException

    const ZVTBuffer& getDER() const;         // empty when there is none
    ZVTASNCBuffer getContentOctets() const;  // without outer tag and length; sessions store a digest of these bytes

    // The parts. If there is no certificate, they are those of an empty one.
    const ZVTASNTBSCertificate& tbsCertificate() const;
    const ZVTASNAlgorithmID& signatureAlgorithm() const;  // outside the signed part
    const ZVTASNx500Name& issuer() const { return tbsCertificate().issuer; }
    const ZVTASNx500Name& subject() const { return tbsCertificate().subject; }
    const ZVTASNSubjectPublicKeyInfo& subjectPublicKeyInfo() const { return tbsCertificate().subjectPublicKeyInfo; }
    const ZVTASNx509Extensions& extensions() const { return *tbsCertificate().extensions; }     // empty when absent
    ZVTVariantTime notBefore() const { return tbsCertificate().validity.notBefore.getTime(); }  // throws if it is no date
    ZVTVariantTime notAfter() const { return tbsCertificate().validity.notAfter.getTime(); }    // throws if it is no date
    void display(std::ostream& out) const;                                                      // one readable line for traces

    X509* getX509() const;  // borrowed, for the calls of libcrypto; null when there is none

    // Keeps this certificate, so that the next one with the same bytes need not be decoded again. Call this for certificates that have proven good
    // and will probably come again. All that are kept share a megabyte, and certificates of unusual size are not kept.
    void remember() const;
    // The remembered certificates are freed when the last object of this class is destroyed. Each initialised environment has one.
    struct Memory {
        Memory();
        ~Memory();
        Memory(const Memory&) = delete;
        Memory& operator=(const Memory&) = delete;
    };

    int read(ZVTASNCBuffer& cursor) override;
    int write(ZVTBuffer& out) const override;
    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    int encode_value(ZVTBuffer& out) const override;
    bool is_valid() const override { return d_body != nullptr; }
    bool is_present() const override { return d_body != nullptr; }
    unsigned get_child_count() const override { return d_body ? 3 : 0; }
    unsigned char identifier() const override { return 0x10; }
    Form form() const override { return Form::constructed; }
    void drop() override { d_body.reset(); }

    friend bool operator==(const ZVTASNx509Certificate& a, const ZVTASNx509Certificate& b) {  // the same bytes
        return a.d_body == b.d_body || ZVTASNCBuffer(a.getDER()) == ZVTASNCBuffer(b.getDER());
    }

private:
    struct Body;
    struct Remembered;
    std::shared_ptr<const Body> d_body;

    static const Body& none();
};

using ZVTASNCertificateContainer = ZVTASNTemplateContainer<ZVTASNx509Certificate>;
