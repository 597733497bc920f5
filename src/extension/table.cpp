#include "extension/table.h"

#include <algorithm>

namespace {

using namespace TLSExtnMethod;

template <class M>
constexpr MethodRow row(ProtocolLevel level) {
    return {M::type, level, [](SSLProtocol& protocol) { return M(protocol.shp, &protocol).getExtensionRequest(); },
            [](SSLProtocol& protocol, ZVTASNCBuffer extension) { M(protocol.shp, &protocol).parseExtensionReply(extension); },
            [](SSLProtocol& protocol, ZVTASNCBuffer extension) { return M(protocol.shp, &protocol).parseExtensionRequest(extension); }};
}

constexpr MethodRow methods[] = {
    row<SA>(ProtocolLevel::TLSV12),      row<TCA>(ProtocolLevel::TLSV12),   row<LTS>(ProtocolLevel::TLSV12), row<MFL>(ProtocolLevel::TLSV10),
    row<SNI>(ProtocolLevel::TLSV10),     row<ER>(ProtocolLevel::TLSV10),    row<CSR>(ProtocolLevel::TLSV10), row<MCSR>(ProtocolLevel::TLSV10),
    row<EC_NC>(ProtocolLevel::TLSV10),   row<EC_PF>(ProtocolLevel::TLSV10), row<NPN>(ProtocolLevel::TLSV10), row<ALPN>(ProtocolLevel::TLSV10),
    row<ST>(ProtocolLevel::TLSV10),      row<ETM>(ProtocolLevel::TLSV10),   row<EMS>(ProtocolLevel::TLSV10), row<SV>(ProtocolLevel::TLSV10),
    row<RI>(ProtocolLevel::SSLV3),
    row<PADDING>(ProtocolLevel::TLSV10),  // last: it fills up what the others leave
};

}  // namespace

std::span<const MethodRow> getMethodTable() {
    return methods;
}

const MethodRow* findMethod(const SSLProtocol& protocol, std::uint32_t type) {
    // The first four bring messages for which the flights of DTLS have no place.
    constexpr std::uint32_t forStreamsOnly[] = {CSR::type, MCSR::type, ST::type, NPN::type, SV::type, PADDING::type};
    if (isDatagram(protocol) && std::ranges::count(forStreamsOnly, type) != 0)
        return nullptr;
    const auto* found = std::ranges::find(methods, type, &MethodRow::type);
    return found != std::end(methods) ? found : nullptr;
}
