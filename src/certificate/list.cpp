/*
 * Splits a chain in wire format into certificates, decodes them on demand and writes back the
 * whole chain or its beginning. The constructor copies the bytes and cuts them into entries, which
 * all copies of a list share through one pointer, so a certificate decoded through one copy is
 * ready for the others. The two include flags, in contrast, belong to each copy. An empty list has
 * no entries object, which is why the accessors test for it first. encodeBuiltPath works in the
 * other direction, from decoded certificates to wire format.
 */
#include "certificate/list.h"

#include <optional>

#include "cms/asn1/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/tls/certificate.h"
#include "state/keyrecord.h"

// After construction only the decoded certificates still change, and they do so even through const
// methods. The vector keeps its size, so references to its elements stay valid while any copy of
// the list exists.
struct SSLCertificateList::Entries {
    struct Entry {
        ZVTBuffer der;
        std::optional<ZVTASNx509Certificate> certificate;  // decoded on first use
    };
    std::vector<Entry> entries;
    ZVTBuffer chain;
};

SSLCertificateList::SSLCertificateList(ZVTASNCBuffer chain) {
    if (chain.empty())
        return;
    d_entries = std::make_shared<Entries>();
    d_entries->chain = ZVTBuffer(chain);
    try {
        zvtsslData data(chain);
        while (data.getRemaining() != 0) {
            SSLV3ASN1Cert entry;
            entry.decode(data);
            d_entries->entries.push_back({std::move(entry.value), std::nullopt});
        }
    } catch (const zvtsslDissectorException&) {
        throwError<ZVTSSLException>(Code::badMessage, "data underflow");
    }
    // The elements are thrown away. The pass is needed for its exception, so that an entry that is
    // no DER is refused before anyone can use the list.
    for (const Entries::Entry& entry : d_entries->entries) {
        ZVTASNAny element;
        ZVTASNUtility::setDEREncoding(element, entry.der);
    }
}

SSLCertificateList::SSLCertificateList(const ZVTKeyRecord& key) : SSLCertificateList(key.certChain) {
    // builtPath starts with the anchor, so it is walked backwards to match the wire order. The DER
    // is compared because the two may differ; an entry without a match is simply decoded later.
    auto known = key.builtPath.rbegin();
    for (unsigned i = 0; i < count() && known != key.builtPath.rend(); ++i, ++known) {
        if (getDER(i) == ZVTASNCBuffer(known->getDER()))
            d_entries->entries[i].certificate = *known;
    }
}

unsigned SSLCertificateList::count() const {
    return d_entries ? static_cast<unsigned>(d_entries->entries.size()) : 0;
}

const ZVTASNx509Certificate& SSLCertificateList::getCertificate(unsigned index) const {
    static const ZVTASNx509Certificate absent;
    if (index >= count())
        return absent;
    Entries::Entry& entry = d_entries->entries[index];
    // If decoding throws, the entry stays undecoded and the next call tries again.
    if (!entry.certificate)
        entry.certificate.emplace(entry.der);
    return *entry.certificate;
}

ZVTASNCBuffer SSLCertificateList::getDER(unsigned index) const {
    return index < count() ? ZVTASNCBuffer(d_entries->entries[index].der) : ZVTASNCBuffer();
}

const ZVTBuffer& SSLCertificateList::getChain() const {
    static const ZVTBuffer nothing;
    return d_entries ? d_entries->chain : nothing;
}

void SSLCertificateList::encode(ZVTBuffer& chain) const {
    const unsigned all = count();
    if (all == 0)
        return;
    // For three certificates this gives 3 with both flags set, 2 without the root and 1 without
    // the chain. A single certificate is written even if includeRoot is false.
    const unsigned wanted = all == 1 || !includeChain ? 1 : includeRoot ? all : all - 1;
    constexpr unsigned lengthSize = 3;
    unsigned length = 0;  // of the wanted entries, which are the beginning of the chain
    // The entries lie back to back, so the sum of their sizes is the length of the prefix to copy:
    // DER of 100 and 200 bytes gives 103 + 203 = 306.
    for (unsigned i = 0; i < wanted; ++i)
        length += lengthSize + getDER(i).getLength();
    chain = ZVTBuffer(ZVTASNCBuffer(d_entries->chain).sub(0, length));
}

ZVTBuffer encodeBuiltPath(const ZVTASNCertificateContainer& path) {
    zvtsslData chain;
    for (auto certificate = path.rbegin(); certificate != path.rend(); ++certificate) {
        SSLV3ASN1Cert entry;
        entry.setValue(certificate->getDER());
        entry.encode(chain);
    }
    return chain.getBuffer();
}

ZVTFastBuffer SSLCertificateTruncator::get() const {
    ZVTFastBuffer chain;
    d_chain.encode(chain);
    return chain;
}
