// What a connection agreed on with its peer, as enum attributes.

#include "attribute/enums.h"
#include "attribute/tables.h"
#include "attribute/usedversion.h"
#include "codec/tls/hellorandom.h"
#include "state/context.h"
#include "state/handle.h"

namespace {

int getProtocolUsed(const SSLHandle& engine) {
    return getUsedVersion(engine).value;
}

// Adapts a function that reads the engine to the signature of the table. The reader is a template
// argument, so each instance is a plain function pointer. Without an engine, value stays
// untouched.
template <int (*read)(const SSLHandle& engine)>
int askEngine(const SecureSocHandle& connection, int& value) {
    if (!connection.sslHandle)
        return ZVT_INVALID_STATE;
    value = read(*connection.sslHandle);
    return ZVT_OK;
}

// Needs no engine, so rows built on this answer even while those built on askEngine still return
// ZVT_INVALID_STATE.
template <bool SecureSocSettings::*flag>
int fromSettings(const SecureSocHandle& connection, int& value) {
    value = connection.settings.*flag;
    return ZVT_OK;
}

// The test takes eight HMACs, so it runs on request, not in every handshake.
int getPqcFallback(const SecureSocHandle& connection, int& value) {
    const ZVTBuffer& random = connection.settings.pqcDemoFallbackRandom;
    // The empty check comes first, so without a stored random the answer is 0 and neither the
    // context is read nor an HMAC computed.
    value = !random.empty() && CryptoMASH(&connection.context->algorithmFactory).isRandomMarked(random);
    return ZVT_OK;
}

// The sense is reversed: a resumed session yields ZVT_SID_NOT_FIRST.
int getSidFirst(const SSLHandle& engine) {
    return getReportedPeer(engine).isResumed ? ZVT_SID_NOT_FIRST : ZVT_SID_IS_FIRST;
}

template <bool PeerRecord::*term>
int isAgreed(const SSLHandle& engine) {
    return getReportedPeer(engine).*term;
}

// A row needs a getter that returns its own code, because getEnum passes that code on to the
// application. These attributes have no setter at all.
constexpr auto enumQueries = sortedById(std::to_array<ConnectionQuery>({
    {NAMED(ZVT_PROTOCOL_USED), askEngine<getProtocolUsed>},
    {NAMED(ZVT_SID_FIRST), askEngine<getSidFirst>},
    {NAMED(ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED), askEngine<isAgreed<&PeerRecord::encryptThenMac>>},
    {NAMED(ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED), askEngine<isAgreed<&PeerRecord::extendedMasterSecret>>},
    {NAMED(ZVT_SSL_EXTN_LONG_TERM_SUPPORT_NEGOTIATED), askEngine<isAgreed<&PeerRecord::longTermSupport>>},
    {NAMED(ZVT_PQCDEMO_FALLBACK), getPqcFallback},
    {NAMED(ZVT_PQCDEMO_NEGOTIATED), fromSettings<&Soc::pqcDemoNegotiated>},
    {NAMED(ZVT_PQCDEMO_CERTFALLBACK), fromSettings<&Soc::pqcDemoCertFallback>},
    {NAMED(ZVT_PQCDEMO_PQCCERTNEGOTIATED), fromSettings<&Soc::pqcDemoPqcCertNegotiated>},
}));

}  // namespace

const ConnectionQuery* findEnumQuery(int id) {
    return findById(enumQueries, id);
}
