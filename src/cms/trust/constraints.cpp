#include "cms/trust/constraints.h"

#include <openssl/x509v3.h>

#include <algorithm>
#include <vector>

#include "cms/asn1/utility.h"
#include "cms/crypto/libcrypto.h"

namespace {
constexpr std::string_view nameConstraintsOID = "2.5.29.30";

using Constraints = ZVTOwned<NAME_CONSTRAINTS, NAME_CONSTRAINTS_free>;

// Takes one value off the front; null when it is damaged.
Constraints readConstraints(ZVTASNCBuffer& rest) {
    const unsigned char* at = rest.getValue();
    Constraints constraints(
        reinterpret_cast<NAME_CONSTRAINTS*>(ASN1_item_d2i(nullptr, &at, static_cast<long>(rest.getLength()), ASN1_ITEM_rptr(NAME_CONSTRAINTS))));
    const auto taken = static_cast<unsigned>(at - rest.getValue());
    rest = rest.sub(taken, rest.getLength() - taken);
    return constraints;
}

std::vector<ZVTString> getDomains(const STACK_OF(GENERAL_SUBTREE) * subtrees) {
    std::vector<ZVTString> domains;
    for (int i = 0; i < sk_GENERAL_SUBTREE_num(subtrees); ++i) {
        const GENERAL_NAME* const base = sk_GENERAL_SUBTREE_value(subtrees, i)->base;
        if (base->type == GEN_DNS)
            domains.emplace_back(ZVTASNCBuffer(ASN1_STRING_get0_data(base->d.dNSName), static_cast<unsigned>(ASN1_STRING_length(base->d.dNSName))));
    }
    return domains;
}

// A domain holds itself and all names below it; with a dot in front, only those below. The empty one holds all.
bool isWithin(std::string_view host, const ZVTString& domain) {
    if (host.size() < domain.size())
        return false;
    const std::size_t front = host.size() - domain.size();
    const bool endsAtLabel = front == 0 || domain.empty() || domain.front() == '.' || host[front - 1] == '.';
    return endsAtLabel && domain.compare_ignorecase(ZVTString(host.substr(front))) == 0;
}
}  // namespace

ZVTBuffer getHostConstraints(const ZVTASNCertificateContainer& path) {
    ZVTErrorQueueGuard guard;
    ZVTBuffer all;
    for (std::size_t i = 1; i < path.size(); ++i) {
        const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(path[i].extensions(), nameConstraintsOID);
        if (extension == nullptr)
            continue;
        const ZVTASNCBuffer value = extension->extnValue;
        ZVTASNCBuffer rest = value;
        const Constraints constraints = readConstraints(rest);
        if (!constraints || !getDomains(constraints->permittedSubtrees).empty() || !getDomains(constraints->excludedSubtrees).empty())
            all.append(value);
    }
    return all;
}

bool isHostPermitted(ZVTASNCBuffer constraints, std::string_view host) {
    ZVTErrorQueueGuard guard;
    if (host.ends_with('.'))
        host.remove_suffix(1);
    const auto holdsHost = [&](const ZVTString& domain) { return isWithin(host, domain); };
    while (!constraints.empty()) {
        const Constraints next = readConstraints(constraints);
        if (!next || std::ranges::any_of(getDomains(next->excludedSubtrees), holdsHost))
            return false;
        if (const std::vector<ZVTString> permitted = getDomains(next->permittedSubtrees);
            !permitted.empty() && std::ranges::none_of(permitted, holdsHost))
            return false;
    }
    return true;
}
