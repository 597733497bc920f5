/*
 * Collects the name constraints of a path's issuers and tests a single identity against them.
 * getHostConstraints joins the encoded values, and isPermitted takes them off the front one by
 * one. Each public test supplies the kind of name and a comparison for that kind; find applies it
 * to the subtrees. An identity passes only if no issuer excludes it and each issuer that permits
 * names of its kind includes it.
 */
#include "cms/trust/constraints.h"

#include <openssl/x509v3.h>

#include <algorithm>

#include "cms/asn1/utility.h"
#include "cms/base/encoded.h"
#include "cms/crypto/libcrypto.h"

namespace {
constexpr std::string_view nameConstraintsOID = "2.5.29.30";

using Constraints = ZVTOwned<NAME_CONSTRAINTS, NAME_CONSTRAINTS_free>;

// Removes one value from the front; null if it is damaged.
Constraints readConstraints(ZVTASNCBuffer& rest) {
    // Decoding moves this pointer past the value that it has read, which shows where the next
    // issuer's value begins. After a null result the caller stops, so damaged bytes cannot keep
    // its loop running.
    const unsigned char* at = rest.getValue();
    Constraints constraints(
        reinterpret_cast<NAME_CONSTRAINTS*>(ASN1_item_d2i(nullptr, &at, static_cast<long>(rest.getLength()), ASN1_ITEM_rptr(NAME_CONSTRAINTS))));
    const auto taken = static_cast<unsigned>(at - rest.getValue());
    rest = rest.sub(taken, rest.getLength() - taken);
    return constraints;
}

ZVTString textOf(const ASN1_STRING* string) {
    return ZVTString(ZVTASNCBuffer(ASN1_STRING_get0_data(string), static_cast<unsigned>(ASN1_STRING_length(string))));
}

ZVTASNx500Name nameOf(X509_NAME* name) {
    ZVTASNx500Name decoded;
    ZVTASNUtility::setDEREncoding(decoded, zvtEncode(name, i2d_X509_NAME));
    return decoded;
}

// A list that has no subtree of the kind must differ from one whose subtrees all fail to match:
// permitting only DNS names says nothing about addresses.
enum class Place { notSpokenOf, outside, inside };

// Only subtrees of a name's own kind apply to it.
template <class Holds>
Place find(const STACK_OF(GENERAL_SUBTREE) * subtrees, int kind, Holds holds) {
    Place place = Place::notSpokenOf;
    for (int i = 0; i < sk_GENERAL_SUBTREE_num(subtrees); ++i) {
        const GENERAL_NAME* const base = sk_GENERAL_SUBTREE_value(subtrees, i)->base;
        // The comparisons read the union member that belongs to their kind, so the type must be
        // checked first.
        if (base->type != kind)
            continue;
        if (holds(*base))
            return Place::inside;
        place = Place::outside;
    }
    return place;
}

template <class Holds>
bool isPermitted(ZVTASNCBuffer constraints, int kind, Holds holds) {
    ZVTErrorQueueGuard guard;
    while (!constraints.empty()) {
        const Constraints next = readConstraints(constraints);
        if (!next || find(next->excludedSubtrees, kind, holds) == Place::inside || find(next->permittedSubtrees, kind, holds) == Place::outside)
            return false;
    }
    return true;
}

bool isEqual(std::string_view a, std::string_view b) {
    return ZVTString(a).compare_ignorecase(b) == 0;
}

// A domain includes itself and all names below it. With a leading dot, it includes only the names below it. An empty domain includes everything.
bool isWithin(std::string_view host, std::string_view domain) {
    if (host.size() < domain.size())
        return false;
    const std::size_t front = host.size() - domain.size();
    const bool endsAtLabel = front == 0 || domain.empty() || domain.front() == '.' || host[front - 1] == '.';
    return endsAtLabel && isEqual(host.substr(front), domain);
}

// In URIs and mailboxes, a domain without a leading dot is a single host.
bool isHostOrBelow(std::string_view host, std::string_view domain) {
    return domain.starts_with('.') ? isWithin(host, domain) : isEqual(host, domain);
}

std::string_view withoutFinalDot(std::string_view host) {
    if (host.ends_with('.'))
        host.remove_suffix(1);
    return host;
}

// The first half of a range is its address, the second its mask.
bool isInRange(ZVTASNCBuffer address, ZVTASNCBuffer range) {
    const unsigned length = address.getLength();
    if (range.getLength() != 2 * length)
        return false;
    for (unsigned i = 0; i < length; ++i) {
        if (((address[i] ^ range[i]) & range[length + i]) != 0)
            return false;
    }
    return true;
}

// Compares only as many leading parts as top has. A name with fewer parts gives a shorter front,
// which does not equal top.
bool beginsWith(const ZVTASNx500Name& name, const ZVTASNx500Name& top) {
    ZVTASNx500Name front;
    for (const ZVTASNAttributes& part : name) {
        if (front.get_child_count() < top.get_child_count())
            *front.add_child() = part;
    }
    return front == top;
}
}  // namespace

ZVTBuffer getHostConstraints(const ZVTASNCertificateContainer& path) {
    ZVTBuffer all;
    // Starts at 1 because the first certificate is the one being judged, not an issuer.
    for (std::size_t i = 1; i < path.size(); ++i) {
        if (const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(path[i].extensions(), nameConstraintsOID))
            all.append(ZVTASNCBuffer(extension->extnValue));
    }
    return all;
}

bool isHostPermitted(ZVTASNCBuffer constraints, std::string_view host) {
    return isPermitted(constraints, GEN_DNS, [&](const GENERAL_NAME& base) { return isWithin(withoutFinalDot(host), textOf(base.d.dNSName)); });
}

bool isURIPermitted(ZVTASNCBuffer constraints, std::string_view host) {
    return isPermitted(constraints, GEN_URI,
                       [&](const GENERAL_NAME& base) { return isHostOrBelow(withoutFinalDot(host), textOf(base.d.uniformResourceIdentifier)); });
}

bool isMailboxPermitted(ZVTASNCBuffer constraints, std::string_view mailbox) {
    // Without an "@", rfind returns npos, and adding 1 gives 0, so the whole text counts as the
    // host.
    const std::string_view host = mailbox.substr(mailbox.rfind('@') + 1);
    return isPermitted(constraints, GEN_EMAIL, [&](const GENERAL_NAME& base) {
        const ZVTString allowed = textOf(base.d.rfc822Name);
        return allowed.find('@') != ZVTString::npos ? isEqual(mailbox, allowed) : isHostOrBelow(host, allowed);
    });
}

bool isAddressPermitted(ZVTASNCBuffer constraints, ZVTASNCBuffer address) {
    return isPermitted(constraints, GEN_IPADD, [&](const GENERAL_NAME& base) {
        const ASN1_OCTET_STRING* const range = base.d.iPAddress;
        return isInRange(address, {ASN1_STRING_get0_data(range), static_cast<unsigned>(ASN1_STRING_length(range))});
    });
}

bool isNamePermitted(ZVTASNCBuffer constraints, const ZVTASNx500Name& name) {
    return isPermitted(constraints, GEN_DIRNAME, [&](const GENERAL_NAME& base) { return beginsWith(name, nameOf(base.d.directoryName)); });
}
