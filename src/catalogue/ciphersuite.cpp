/*
 * Keeps one list of suites for each protocol and changes these lists in three ways: from fixed
 * sets, from names, and by filters. The table protocolSets holds the sets of each protocol, so
 * most methods are a loop over its rows or a lookup in it. Configurations and setters replace a
 * list, whereas filters can only take suites away or reorder them. The order of calls therefore
 * matters: a filter has no lasting effect if a configuration that replaces the same list follows.
 */
#include "catalogue/ciphersuite.h"

#include "catalogue/suites.h"
#include "cms/base/trace.h"
#include "codec/exceptions.h"

using enum CipherProtocol;

namespace {

using Codes = std::span<const std::uint32_t>;

// The sets are views, not copies, so the arrays behind them must outlive the table. An empty set
// is meaningful: SSLv2 and SSLv3 have no FIPS suites, and SSLv2 starts with none. atStart is also
// what the keyword "default" selects.
struct ProtocolSets {
    std::uint32_t mask;
    Codes atStart, allowed, fipsDefault, fipsAllowed;
    bool keywords;       // whether a setter takes "default" and "allowed"
    const char* setter;  // its name in traces
};

using namespace Suites;

// One row for each CipherProtocol, in its order.
constexpr ProtocolSets protocolSets[cipherProtocolCount] = {
    {0x00000001, {}, allowedSSLV20, {}, {}, false, "CipherSuite::setSSLV20CipherString"},
    {0x00000002, defaultRSA, allowedSSLV30, {}, {}, true, "CipherSuite::setSSLV30CipherString"},
    {0x00000004, defaultRSA, allowedTLSV10, defaultRSA, defaultRSA, true, "CipherSuite::setTLSV10CipherString"},
    {0x00000008, defaultRSA, allowedTLSV11, defaultRSA, defaultRSA, true, "CipherSuite::setTLSV11CipherString"},
    {0x00000010, defaultTLSV12, allowedTLSV12, fipsDefaultTLSV12, fipsAllowedTLSV12, true, "CipherSuite::setTLSV12CipherString"},
    {0x00000020, defaultTLSV13, allowedTLSV13, fipsDefaultTLSV13, fipsAllowedTLSV13, true, "CipherSuite::setTLSV13CipherString"},
    {0x80000000, defaultRSA, allowedDTLSV10, defaultRSA, defaultRSA, false, "CipherSuite::setDTLSV10CipherString"},
    {0x40000000, defaultTLSV12, allowedDTLSV12, fipsDefaultTLSV12, fipsAllowedTLSV12, false, "CipherSuite::setDTLSV12CipherString"},
};

// The enum value is the index, without a check: TLSV12 is 4 and gets the row with mask 0x10. A new
// protocol needs its row at the same place.
const ProtocolSets& setsOf(CipherProtocol protocol) {
    return protocolSets[static_cast<unsigned>(protocol)];
}

// Copies the codes, so later filters change the list and not the fixed set.
void assign(CipherSpecList& list, Codes codes) {
    list.assign(codes.begin(), codes.end());
}

void remove(CipherSpecList& list, Codes unwanted) {
    std::erase_if(list, [&](std::uint32_t code) { return contains(unwanted, code); });
}

// The remaining suites get the order of the set.
void keep(CipherSpecList& list, Codes set) {
    // Walking the set instead of the list gives the new order: a list of 1, 2, 3 and a set of 3,
    // 1, 4 leave 3, 1. An empty set empties the list.
    CipherSpecList kept;
    std::ranges::copy_if(set, std::back_inserter(kept), [&](std::uint32_t code) { return contains(list, code); });
    list = std::move(kept);
}

// True for TLS and DTLS suites that are missing from the set. The two suites that only SSLv3 has count as included.
bool isOutside(Codes set, std::uint32_t code) {
    // A plain test for absence from the set would also remove the suites that neither TLS list
    // knows.
    return !contains(set, code) && (contains(allowedTLSV12, code) || contains(allowedTLSV10, code));
}

// Neither group contains SSLv2 or TLS 1.3, so the filters for kinds of key leave those two lists
// alone.
constexpr CipherProtocol tlsLists[] = {SSLV30, TLSV10, TLSV11, TLSV12};
constexpr CipherProtocol tlsAndDTLSLists[] = {SSLV30, TLSV10, TLSV11, TLSV12, DTLSV10, DTLSV12};

}  // namespace

CipherSuite::CipherSuite() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::CipherSuite");
    setDefaultCipherSpecs();
}

std::uint32_t CipherSuite::getProtocolMask(CipherProtocol protocol) {
    return setsOf(protocol).mask;
}

// ---- Whole configurations

void CipherSuite::setDefaultCipherSpecs() {
    for (unsigned i = 0; i < cipherProtocolCount; ++i)
        assign(d_lists[i], protocolSets[i].atStart);
}

void CipherSuite::setFIPSCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::setFIPSCipherSpecs");
    // This empties the lists of SSLv2 and SSLv3, whose FIPS sets are empty.
    for (unsigned i = 0; i < cipherProtocolCount; ++i)
        assign(d_lists[i], protocolSets[i].fipsDefault);
}

void CipherSuite::setFIPSCipherSpecsNoTDEA() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::setFIPSCipherSpecsNoTDEA");
    // The sets must be loaded first, since loading replaces each list and would bring the removed
    // suites back.
    setFIPSCipherSpecs();
    for (CipherSpecList& list : d_lists)
        remove(list, tripleDES);
}

void CipherSuite::setSuiteBCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::setSuiteBCipherSpecs");
    // Clearing first leaves TLS 1.2 and DTLS 1.2 as the only versions with suites, apart from TLS
    // 1.3, whose list survives.
    clearPreTLSV13CipherSpecs();
    assign((*this)[TLSV12], suiteB);
    assign((*this)[DTLSV12], suiteB);
}

void CipherSuite::setSuiteB128BitCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::setSuiteB128BitCipherSpecs");
    // The 128-bit configuration is the same as the general one; only the 192-bit one has its own
    // set.
    setSuiteBCipherSpecs();
}

void CipherSuite::setSuiteB192BitCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::setSuiteB192BitCipherSpecs");
    clearPreTLSV13CipherSpecs();
    assign((*this)[TLSV12], suiteB192Bit);
    assign((*this)[DTLSV12], suiteB192Bit);
}

void CipherSuite::setStepUpCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::setStepUpCipherSpecs");
    // Afterwards only SSLv3, TLS 1.0 and the untouched TLS 1.3 list can have suites.
    clearPreTLSV13CipherSpecs();
    assign((*this)[SSLV30], stepUp);
    assign((*this)[TLSV10], stepUp);
}

void CipherSuite::clearPreTLSV13CipherSpecs() {
    for (unsigned i = 0; i < cipherProtocolCount; ++i)
        if (i != static_cast<unsigned>(TLSV13))
            d_lists[i].clear();
}

// ---- Lists from names

bool CipherSuite::isValid(CipherProtocol protocol, const NameList& names) {
    return isSelectionOf(setsOf(protocol).allowed, codesOf(catalogue, names));
}

void CipherSuite::setAllowed(CipherProtocol protocol, NameList& names) {
    // Replaces whatever the caller's list contained.
    names = namesOf(catalogue, setsOf(protocol).allowed);
}

void CipherSuite::setCipherString(CipherProtocol protocol, const NameList& names) {
    const ProtocolSets& sets = setsOf(protocol);
    TraceFunctionGuard guard(ZVTTraceMask::library, sets.setter);
    // Only the first name is compared, ignoring case, and names after a keyword have no effect.
    // SSLv2 and DTLS take no keywords, so there "default" is checked like a suite name. The
    // validity check comes before the assignment, which is why a refused list changes nothing.
    auto startsWith = [&](const char* keyword) { return sets.keywords && !names.empty() && names.front().compare_ignorecase(keyword) == 0; };
    if (startsWith("allowed"))
        assign((*this)[protocol], sets.allowed);
    else if (startsWith("default"))
        assign((*this)[protocol], sets.atStart);
    else if (isValid(protocol, names))
        (*this)[protocol] = codesOf(catalogue, names);
    else
        throwError<ZVTSSLException>(ZVT_INVALID_PARAMETER, "INVALID_PARAMETER");
}

static CipherSpecList allowedIn(CipherProtocol protocol, const CipherSpecList& codes) {
    // The order of the input is kept, so the caller's preference carries over to each protocol.
    CipherSpecList list;
    std::ranges::copy_if(codes, std::back_inserter(list), [&](std::uint32_t code) { return contains(setsOf(protocol).allowed, code); });
    return list;
}

void CipherSuite::setTLSV12TLSV11TLSV10CipherString(const NameList& names) {
    // Each list is derived from the one before it, so these assignments must stay in this order. A
    // suite that TLS 1.2 lacks is dropped at the first step and cannot reappear in an older
    // version. SSLv3 gets a plain copy of the TLS 1.0 list.
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::setTLSV12TLSV11TLSV10CipherString");
    (*this)[TLSV12] = allowedIn(TLSV12, codesOf(catalogue, names));
    (*this)[TLSV11] = allowedIn(TLSV11, (*this)[TLSV12]);
    (*this)[TLSV10] = allowedIn(TLSV10, (*this)[TLSV11]);
    (*this)[SSLV30] = (*this)[TLSV10];
}

void CipherSuite::setDTLSV12DTLSV10CipherString(const NameList& names) {
    // The same chain with two steps: DTLS 1.0 can only get suites that DTLS 1.2 has accepted.
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::setDTLSV12DTLSV10CipherString");
    (*this)[DTLSV12] = allowedIn(DTLSV12, codesOf(catalogue, names));
    (*this)[DTLSV10] = allowedIn(DTLSV10, (*this)[DTLSV12]);
}

// ---- Filters

void CipherSuite::pruneOffECCCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::pruneOffECCCipherSpecs");
    for (CipherProtocol protocol : tlsAndDTLSLists)
        remove((*this)[protocol], ecc);
}

void CipherSuite::pruneOffECWithDSACipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::pruneOffECWithDSACipherSpecs");
    for (CipherProtocol protocol : tlsLists)
        remove((*this)[protocol], ecdsa);
}

void CipherSuite::pruneOffECWithRSACipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::pruneOffECWithRSACipherSpecs");
    for (CipherProtocol protocol : tlsAndDTLSLists)
        remove((*this)[protocol], ecrsa);
}

void CipherSuite::pruneOffNonECCCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::pruneOffNonECCCipherSpecs");
    // isOutside spares the suites that only SSLv3 has, so its list may keep some that do not use
    // elliptic curves.
    for (CipherProtocol protocol : tlsAndDTLSLists)
        std::erase_if((*this)[protocol], [](std::uint32_t code) { return isOutside(ecc, code); });
}

void CipherSuite::pruneOffNonDSSCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::pruneOffNonDSSCipherSpecs");
    // As above, suites that only SSLv3 has remain.
    for (CipherProtocol protocol : tlsAndDTLSLists)
        std::erase_if((*this)[protocol], [](std::uint32_t code) { return isOutside(dss, code); });
}

void CipherSuite::pruneOffWeakCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::pruneOffWeakCipherSpecs");
    // Starting at SSLV30 skips just SSLv2, the first protocol. Unlike the filters by kind of key,
    // this one includes TLS 1.3.
    for (unsigned i = static_cast<unsigned>(SSLV30); i < cipherProtocolCount; ++i)
        remove(d_lists[i], weak);
}

void CipherSuite::pruneNonLTSCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::pruneNonLTSCipherSpecs");
    keep((*this)[TLSV12], lts);
    keep((*this)[DTLSV12], lts);
}

void CipherSuite::pruneNonFIPSCipherSpecs() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::pruneNonFIPSCipherSpecs");
    // Unlike setFIPSCipherSpecs, this never adds a suite: a list that was empty stays empty. SSLv2
    // and SSLv3 lose all of theirs, because their allowed sets are empty.
    for (unsigned i = 0; i < cipherProtocolCount; ++i)
        keep(d_lists[i], protocolSets[i].fipsAllowed);
}
