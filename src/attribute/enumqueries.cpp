// What a connection agreed on with its peer, as enum attributes.

#include "attribute/enums.h"
#include "state/handle.h"

namespace {

struct UsedVersion {
    int major, minor;  // minor -1: any other
    int value;
};
constexpr UsedVersion usedVersions[] = {
    {2, -1, ZVT_PROTOCOL_USED_SSLV2}, {3, 4, ZVT_PROTOCOL_USED_TLSV13}, {3, 3, ZVT_PROTOCOL_USED_TLSV12},  {3, 2, ZVT_PROTOCOL_USED_TLSV11},
    {3, 1, ZVT_PROTOCOL_USED_TLSV1},  {3, -1, ZVT_PROTOCOL_USED_SSLV3}, {1, 2, ZVT_PROTOCOL_USED_DTLSV12}, {1, 0, ZVT_PROTOCOL_USED_DTLSV10},
};

int getProtocolUsed(const SSLHandle& engine) {
    for (const UsedVersion& row : usedVersions) {
        if (engine.version.major == row.major && (row.minor == -1 || engine.version.minor == row.minor))
            return row.value;
    }
    return ZVT_NULL;
}

template <int (*read)(const SSLHandle& engine)>
int askEngine(const SecureSocHandle& connection, int& value) {
    if (!connection.sslHandle)
        return ZVT_INVALID_STATE;
    value = read(*connection.sslHandle);
    return ZVT_OK;
}

template <bool SecureSocSettings::*flag>
int fromSettings(const SecureSocHandle& connection, int& value) {
    value = connection.settings.*flag;
    return ZVT_OK;
}

int getSidFirst(const SSLHandle& engine) {
    return getReportedPeer(engine).isResumed ? ZVT_SID_NOT_FIRST : ZVT_SID_IS_FIRST;
}

template <bool PeerRecord::*term>
int isAgreed(const SSLHandle& engine) {
    return getReportedPeer(engine).*term;
}

constexpr auto enumQueries = sortedById(std::to_array<ConnectionQuery>({
    {ZVT_PROTOCOL_USED, askEngine<getProtocolUsed>},
    {ZVT_SID_FIRST, askEngine<getSidFirst>},
    {ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED, askEngine<isAgreed<&PeerRecord::encryptThenMac>>},
    {ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED, askEngine<isAgreed<&PeerRecord::extendedMasterSecret>>},
    {ZVT_SSL_EXTN_LONG_TERM_SUPPORT_NEGOTIATED, askEngine<isAgreed<&PeerRecord::longTermSupport>>},
    {ZVT_PQCDEMO_FALLBACK, fromSettings<&SecureSocSettings::pqcDemoFallback>},
    {ZVT_PQCDEMO_NEGOTIATED, fromSettings<&SecureSocSettings::pqcDemoNegotiated>},
    {ZVT_PQCDEMO_CERTFALLBACK, fromSettings<&SecureSocSettings::pqcDemoCertFallback>},
    {ZVT_PQCDEMO_PQCCERTNEGOTIATED, fromSettings<&SecureSocSettings::pqcDemoPqcCertNegotiated>},
}));

}  // namespace

const ConnectionQuery* findEnumQuery(int id) {
    return findById(enumQueries, id);
}
