// Finds own keys by label, purpose and authority. If several have the same label, the last one is used.

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/trace.h"
#include "state/context.h"

namespace {

using Purposes = ZVTASNSequenceOf<ZVTASNObjectID>;

struct {
    std::string_view name, oid;
} constexpr usageNames[] = {
    {"anyExtendedKeyUsage", ZVTASNOID::VALUE_ExtendedKeyUsage_anyExtendedKeyUsage},
    {"serverAuth", ZVTASNOID::VALUE_ExtendedKeyUsage_serverAuth},
    {"clientAuth", ZVTASNOID::VALUE_ExtendedKeyUsage_clientAuth},
    {"codeSigning", ZVTASNOID::VALUE_ExtendedKeyUsage_codeSigning},
    {"emailProtection", ZVTASNOID::VALUE_ExtendedKeyUsage_emailProtection},
    {"timeStamping", ZVTASNOID::VALUE_ExtendedKeyUsage_timeStamping},
    {"ocspSigning", ZVTASNOID::VALUE_ExtendedKeyUsage_ocspSigning},
};

// A name that is not in the table comes back unchanged. The comparison is exact, so "ServerAuth"
// would be taken for dotted text and match no purpose. The result can be a view of the argument,
// which must therefore outlive it.
std::string_view getUsageOID(std::string_view usage) {
    for (const auto& row : usageNames) {
        if (usage == row.name)
            return row.oid;
    }
    return usage;  // dotted text
}

bool isEKUPresent(const Purposes& purposes, std::string_view oid) {
    return std::any_of(purposes.begin(), purposes.end(), [&](const ZVTASNObjectID& purpose) { return purpose == oid; });
}

// Each purpose must be listed explicitly: a certificate for any purpose is not enough.
bool findExtensionKeyUsage(const Purposes& purposes, const std::vector<ZVTConstString>& wanted) {
    // all_of is true for an empty range, so without the first test an empty filter would accept
    // each certificate that has the extension.
    return !wanted.empty() &&
           std::all_of(wanted.begin(), wanted.end(), [&](const ZVTConstString& usage) { return isEKUPresent(purposes, getUsageOID(usage)); });
}

// A certificate without the extension is refused here, although X.509 itself sets no limit in that
// case. GetKeyByLabelAndCertByEKU can still return such a key as its fallback.
bool allows(const ZVTASNx509Certificate& certificate, const std::vector<ZVTConstString>& wanted) {
    const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_ExtendedKeyUsage);
    if (extension == nullptr)
        return false;
    Purposes purposes;
    ZVTASNCBuffer value = extension->extnValue;
    purposes.read(value);  // entries before a damaged one still count
    return findExtensionKeyUsage(purposes, wanted);
}

// The key for an empty label. A configured default wins whatever useSingleKey says. Otherwise a
// key is chosen only if the caller permits it and the last index is 0, so that there is nothing to
// choose between: with lastKeyIndex 1 the result is null. With lastKeyIndex 0 the vector must hold
// a key, because front() needs one.
ZVTKeyRecord* getUnnamedKey(const ZVTContext& context, bool useSingleKey) {
    if (context.defaultKeyIndex != ZVTContext::noKey)
        return context.keyVector[context.defaultKeyIndex].get();
    return useSingleKey && context.lastKeyIndex == 0 ? context.keyVector.front().get() : nullptr;
}

}  // namespace

// Returns null if no label is equal. The record still belongs to keyVector, so the pointer is
// valid only as long as the record stays there.
ZVTKeyRecord* ZVTContext::GetKeyByLabel(const ZVTString& label, bool useSingleKey) const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::GetKeyByLabel");
    if (label.empty())
        return getUnnamedKey(*this, useSingleKey);
    const auto found = std::find_if(keyVector.rbegin(), keyVector.rend(), [&](const auto& key) { return key->label == label; });
    return found == keyVector.rend() ? nullptr : found->get();
}

// The purposes are a preference, not a condition. Suppose the keys 0, 1 and 2 share the label and
// only 0 and 1 allow all wanted purposes: the search from the back returns 1. If none of them
// allows the purposes, it returns 2. A caller that insists on a purpose must check the certificate
// itself. For an empty label the filter is not applied at all.
ZVTKeyRecord* ZVTContext::GetKeyByLabelAndCertByEKU(const ZVTString& label, const std::vector<ZVTConstString>& ekuFilter, bool useSingleKey) const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::GetKeyByLabelAndCertByEKU");
    if (label.empty())
        return getUnnamedKey(*this, useSingleKey);
    ZVTKeyRecord* first = nullptr;
    for (auto at = keyVector.rbegin(); at != keyVector.rend(); ++at) {
        ZVTKeyRecord* const key = at->get();
        if (key->label != label)
            continue;
        // Set only once, so it keeps the match nearest to the end of the vector, which is the key
        // that GetKeyByLabel would return.
        if (first == nullptr) {
            first = key;
            traceMessage([&](std::ostream& out) { out << "First key. Label =  " << key->label << " DN = " << key->subjectDN << '\n'; });
        }
        if (allows(key->certificate, ekuFilter))
            return key;
    }
    return first;
}

std::vector<ZVTString> ZVTContext::GetSupportedKeysList(const std::vector<ZVTString>& authorities) const {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::GetSupportedKeysList");
    constexpr std::string_view mark = "##";  // the text after the last one is not part of the label that the application knows
    std::vector<ZVTString> labels;
    for (auto at = keyVector.rbegin(); at != keyVector.rend(); ++at) {
        const ZVTKeyRecord& key = **at;
        const std::vector<ZVTString>& chain = key.chainSubjects;
        // One common name anywhere in the key's chain is enough. The names are compared as text,
        // so both sides must be written in the same form. If authorities is empty, find_first_of
        // finds nothing and the result is an empty list, not a list of all keys.
        if (std::find_first_of(chain.begin(), chain.end(), authorities.begin(), authorities.end()) == chain.end() || key.label.starts_with("cn="))
            continue;
        // Cuts after the last mark and keeps the mark itself: for "abc##12", rfind returns 3 and
        // the label becomes "abc##". Keys that differ only after the mark therefore give equal
        // entries, which are not merged.
        const std::size_t end = key.label.rfind(mark);
        labels.push_back(end == ZVTString::npos ? key.label : ZVTString(key.label.substr(0, end + mark.size())));
    }
    return labels;
}
