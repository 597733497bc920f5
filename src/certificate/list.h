#pragma once

#include <memory>

#include "cms/asn1/certificate.h"
#include "state/forward.h"

// The certificates of a chain as it travels, the sender's own first: u24 length and DER for each, no total in front.
//
// Copies share the certificates, and each is read once, when it is first asked for. Whoever puts several questions to a chain makes one list
// and hands it to all of them. A list and its copies serve one thread.
class SSLCertificateList {
public:
    SSLCertificateList() = default;
    SSLCertificateList(ZVTASNCBuffer chain);  // throws Code::badMessage for an entry that is cut short, ZVTError::badDER for one that is no DER
    SSLCertificateList(const ZVTBuffer& chain) : SSLCertificateList(ZVTASNCBuffer(chain)) {}
    explicit SSLCertificateList(const ZVTKeyRecord& key);  // an own chain, whose certificates have been read already

    bool includeRoot = true;   // encode writes the last one of several
    bool includeChain = true;  // encode writes what follows the first one

    unsigned count() const;
    bool empty() const { return count() == 0; }
    const ZVTASNx509Certificate& getCertificate(unsigned index) const;  // an absent one past the end; throws when the entry is no certificate
    ZVTASNCBuffer getDER(unsigned index) const;                         // the entry as it came; empty past the end
    void encode(ZVTBuffer& chain) const;                                // leaves the buffer alone when the list is empty
    const ZVTBuffer& getChain() const;                                  // all entries, as they came

private:
    struct Entries;
    std::shared_ptr<Entries> d_entries;
};

// The chain form of a path as ZVTVALManager builds it: that one has the anchor first, the other way round than on the wire.
ZVTBuffer encodeBuiltPath(const ZVTASNCertificateContainer& path);

// Cuts a chain down to the peer's own certificate.
class SSLCertificateTruncator {
public:
    explicit SSLCertificateTruncator(SSLCertificateList chain) : d_chain(std::move(chain)) { d_chain.includeChain = false; }
    ZVTFastBuffer get() const;  // chain form; empty for an empty chain

private:
    SSLCertificateList d_chain;
};
