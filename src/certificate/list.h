#pragma once

#include <memory>

#include "cms/asn1/certificate.h"
#include "state/forward.h"

// The certificates of a chain in wire format, the sender's own first: u24 length and DER for each, without a total length.
//
// Copies share the certificates, and each one is decoded only once, on first use. So for several checks of one chain, create one list and pass it to
// all of them. A list and its copies belong to one thread.
class SSLCertificateList {
public:
    SSLCertificateList() = default;
    SSLCertificateList(ZVTASNCBuffer chain);  // throws Code::badMessage for a truncated entry, ZVTError::badDER for one that is no DER
    SSLCertificateList(const ZVTBuffer& chain) : SSLCertificateList(ZVTASNCBuffer(chain)) {}
    explicit SSLCertificateList(const ZVTKeyRecord& key);  // an own chain, whose certificates are already decoded

    bool includeRoot = true;   // encode includes the last of several certificates
    bool includeChain = true;  // encode includes everything after the first one

    unsigned count() const;
    bool empty() const { return count() == 0; }
    const ZVTASNx509Certificate& getCertificate(unsigned index) const;  // past the end, returns an absent one; throws if the entry is no certificate
    ZVTASNCBuffer getDER(unsigned index) const;                         // as received; empty past the end
    void encode(ZVTBuffer& chain) const;                                // does nothing if the list is empty
    const ZVTBuffer& getChain() const;                                  // all entries, as received

private:
    struct Entries;
    std::shared_ptr<Entries> d_entries;
};

// Encodes a path from ZVTVALManager::buildChain as a chain. Such a path starts with the anchor, opposite to the order on the wire.
ZVTBuffer encodeBuiltPath(const ZVTASNCertificateContainer& path);

// Reduces a chain to the peer's own certificate.
class SSLCertificateTruncator {
public:
    explicit SSLCertificateTruncator(SSLCertificateList chain) : d_chain(std::move(chain)) { d_chain.includeChain = false; }
    ZVTFastBuffer get() const;  // chain form; empty for an empty chain

private:
    SSLCertificateList d_chain;
};
