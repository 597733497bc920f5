#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "catalogue/names.h"
#include "cms/base/mutex.h"

using SigAlgNameList = NameList;

struct SignatureCatalogue;  // the differences between the kinds of lists

// The signature algorithms of TLS 1.2 that an environment offers or accepts, in order of preference. Initially empty: then
// handshakes use their defaults.
//
// Many connections read the lists of their environment at the same time, so each list has a lock.
class ZVTSigAlgList : public NameTexts {
public:
    using Values = std::vector<std::pair<std::uint32_t, std::uint32_t>>;  // (hash, signature)

    ZVTSigAlgList();
    ZVTSigAlgList(const ZVTSigAlgList&) = delete;
    ZVTSigAlgList& operator=(const ZVTSigAlgList&) = delete;

    bool isValid(const SigAlgNameList& list) const;
    void setSigAlgString(const SigAlgNameList& list);  // throws ZVT_INVALID_PARAMETER for an invalid list, and changes nothing
    void clear();
    ZVTString getAPIBuffer() const;  // the names, joined by commas
    void getSigAlgListValues(Values& values) const;

    static void getDefaultSigAlgListValues(Values& values);
    static void getSecureSigAlgListValues(Values& values);  // without RSA with MD5
    static SigAlgNameList getSecureDefault();
    static void setAllowed(SigAlgNameList& list);  // all names, sorted

protected:
    explicit ZVTSigAlgList(const SignatureCatalogue& catalogue);
    std::vector<std::uint32_t> getCodes() const;

private:
    const SignatureCatalogue& d_catalogue;
    std::vector<std::uint32_t> d_codes;
    mutable ZVTMutex d_mutex;
};

// The signature schemes of TLS 1.3. Initially the twelve default schemes; a list with only PKCS #1 schemes is refused.
class ZVTTLSV13SignatureSchemeList : public ZVTSigAlgList {
public:
    ZVTTLSV13SignatureSchemeList();

    // `Value` is the codec's field of one scheme, or a plain number.
    template <class Value>
    void getSigSchemeListValues(std::vector<Value>& values) const {
        assignCodes(values, getCodes());
    }

    using ZVTSigAlgList::getAPIBuffer;
    static ZVTConstString getAPIBuffer(std::uint32_t signatureScheme);  // its name, or "NONE"
    static void setAllowed(SigAlgNameList& list);

protected:
    using ZVTSigAlgList::ZVTSigAlgList;
};

// The schemes with which certificates may be signed. Initially empty, and may be emptied.
class ZVTTLSV13SignatureSchemeCertificateList : public ZVTTLSV13SignatureSchemeList {
public:
    ZVTTLSV13SignatureSchemeCertificateList();
};

// The schemes accepted for a peer's certificates. Initially the default schemes.
class ZVTTLSV13SignatureSchemeCertificateAllowedList : public ZVTTLSV13SignatureSchemeList {
public:
    ZVTTLSV13SignatureSchemeCertificateAllowedList();
};
