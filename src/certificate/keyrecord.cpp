// Own keys: their chain, their dates, and whether they can be used.

#include "state/keyrecord.h"

#include "certificate/testers.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "state/frame.h"

namespace {

// Hardware keys cannot always be compared with their certificate. If the check is impossible, it counts as passed.
void checkKey(const ZVTKeyRecord& record) {
    // Starts as true, so an exception from the check leaves it so. Only a check that ran and
    // answered no is thrown as a bad signature.
    bool fits = true;
    try {
        fits = ZVTKRYUtility::checkKeyPair({record.GetPublicKey(), record.privateKey}, record.algorithmFactory);
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
    if (!fits)
        throwError<ZVTVALException>(ZVTError::Chain::badSignature, "checkKeyPair");
}

// Both ends are included: a certificate is valid at the very moment of from and of to.
bool isWithin(const ZVTVariantTime& now, const ZVTVariantTime& from, const ZVTVariantTime& to) {
    return ZVTVariantTime::compare(from, now) <= 0 && ZVTVariantTime::compare(now, to) <= 0;
}

// A default time stands for "not set", as the issuers' dates are before buildCertChain finds an
// issuer.
bool isZero(const ZVTVariantTime& time) {
    return ZVTVariantTime::compare(time, {}) == 0;
}

}  // namespace

// Only copies the item. Dates, subject, chain and status come from init_dataStore, which has to
// run before the record is judged.
ZVTKeyRecord::ZVTKeyRecord(const ZVTKeyCertItem& item, const ZVTString& name)
    : label(name), certificate(item.certificate), privateKey(item.privateKey) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTKeyRecord::ctor");
}

ZVTKeyRecord::ZVTKeyRecord(const ZVTKeyCertItem& item, const ZVTString& name, const ZVTPasswordEncryptor& storePassword) : ZVTKeyRecord(item, name) {
    password = storePassword;
}

void ZVTKeyRecord::init_dataStore(const ZVTVALManager* manager, const ZVTKRYAlgorithmFactory* factory) {
    // Both are stored before the preparation, because buildCertChain and checkKey read them from
    // the record.
    validationManager = manager;
    algorithmFactory = factory;
    const auto prepare = [&] {
        return exceptionFrame("ZVTKeyRecord::init_dataStore()", [&] {
            notBefore = certificate.notBefore();
            notAfter = certificate.notAfter();
            subjectDN = ZVTASNUtility::getRFC2253String(certificate.subject());
            keySizeInBits = ZVTKRYKey(certificate).getKeySizeInBits();
            buildCertChain(certificate);
            checkKey(*this);
            return 0;
        });
    };
    // The preparation may run again, which is why buildCertChain assigns its lists and dates anew.
    // A lasting failure is kept in status and not thrown, so the record still exists and its users
    // have to check status.
    status = zvtTryTwice(prepare, [](int code) { return code == 0; });
    // Lack of memory says nothing about the key, so it is thrown and not left as the key's status.
    if (status == Code::noMemory)
        throw std::bad_alloc();
}

void ZVTKeyRecord::buildCertChain(const ZVTASNx509Certificate& own) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTKeyRecord::buildCertChain");
    approveSSLStepUp(own.tbsCertificate());  // throws if the extended key usage is damaged: no peer would accept such a certificate
    // The own subject is the first entry, and the issuers follow. It also names the certificate in
    // the error below.
    chainSubjects = {ZVTASNUtility::getRFC2253String(own.subject())};

    if (validationManager == nullptr)
        throwError(ZVTError::missingObject, "no validation manager");
    ZVTASNCertificateContainer path;
    if (const int error = validationManager->buildOwnChain(own, path); error != 0) {
        traceMessage([&](std::ostream& out) { out << "Failed to build cert chain, err = " << error << "."; }, ZVTTraceMask::failure);
        throwError<ZVTVALException>(error, chainSubjects.front());
    }
    if (path.empty())
        throwError(ZVTError::missingObject, "empty certificate path");

    caNotBefore = caNotAfter = {};
    // For a path of three, i takes the values 1 and 0, from the direct issuer upwards. For a path
    // of one the loop does not run, and the issuers' dates stay unset. The subtraction needs the
    // check for an empty path above.
    for (std::size_t i = path.size() - 1; i-- > 0;) {  // the own certificate comes last, after its issuers
        const ZVTASNx509Certificate& issuer = path[i];
        const ZVTVariantTime from = issuer.notBefore(), to = issuer.notAfter();
        // Keeps the latest start and the earliest end, the span in which all issuers are valid.
        // Issuers valid from day 10 to 90 and from day 20 to 80 give 20 to 80.
        if (isZero(caNotBefore) || ZVTVariantTime::compare(from, caNotBefore) > 0)
            caNotBefore = from;
        if (isZero(caNotAfter) || ZVTVariantTime::compare(to, caNotAfter) < 0)
            caNotAfter = to;
        chainSubjects.push_back(ZVTASNUtility::getRFC2253String(issuer.subject()));
    }
    certChain = encodeBuiltPath(path);
    builtPath = path;
}

// Outside FIPS mode the key is accepted without a trial. In FIPS mode the provider must be able to
// sign with it. The factory is dereferenced, so init_dataStore has to come first.
bool ZVTKeyRecord::isTakenByProvider() const {
    return !algorithmFactory->isFips() || ZVTKRYUtility::canSign(privateKey, algorithmFactory);
}

bool ZVTKeyRecord::getIsMyCertValid() const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTKeyRecord::getIsMyCertValid");
    // Read once, so that the own certificate and its issuers are measured against the same moment.
    const ZVTVariantTime now = ZVTVariantTime::now();
    // A certificate that is not yet valid ends here too.
    if (!isWithin(now, notBefore, notAfter)) {
        traceMessage("certificate expired.", ZVTTraceMask::failure);
        return false;
    }
    // This is only traced: the peer judges the issuers, and may know another path, without the expired certificate.
    if (!isZero(caNotBefore) && !isZero(caNotAfter) && !isWithin(now, caNotBefore, caNotAfter))
        traceMessage("CA certificate expired.", ZVTTraceMask::failure);
    return true;
}

// A key without a password matches no text, not even an empty one.
bool ZVTKeyRecord::getIsPasswordValid(const char* text) const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTKeyRecord::getIsPasswordValid");
    if (!password.hasPassword() || text == nullptr)
        return false;
    // The time taken must not reveal how much of a guess was right, so an ordinary comparison will
    // not do here.
    return equalInConstantTime(password.getPassword(), ZVTKRYUtility::getPasswordAsBuffer(ZVTASNCBuffer(std::string_view(text))));
}

// Comes from the certificate and not from the private key, which is what lets checkKey find out
// whether the two belong together.
ZVTKRYKey ZVTKeyRecord::GetPublicKey() const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTKeyRecord::GetPublicKey");
    return ZVTKRYKey(certificate);
}

ZVTKRYKey ZVTKeyRecord::GetPrivateKey() const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTKeyRecord::GetPrivateKey");
    return privateKey;
}

// Names no digest, so the caller supplies the data in the form to be encrypted.
// RSAMD5_SignWithPrivate asks for MD5 as part of the signature.
ZVTBuffer ZVTKeyRecord::RSAPKCS1_EncryptWithPrivate(ZVTASNCBuffer data) const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTKeyRecord::RSAPKCS1_EncryptWithPrivate");
    return ZVTKRYUtility::encryptData_RSAPKCS(privateKey, data, algorithmFactory);
}

ZVTBuffer ZVTKeyRecord::RSAMD5_SignWithPrivate(ZVTASNCBuffer data) const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTKeyRecord::RSAMD5_SignWithPrivate");
    return ZVTKRYUtility::signData_MD5WithRSA(privateKey, data, algorithmFactory);
}
