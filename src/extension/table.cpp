#include "extension/table.h"

#include <algorithm>

namespace {

using namespace TLSExtnMethod;

template <class M>
constexpr MethodRow row(const char* name, ProtocolLevel level) {
    return {name,
            M::type,
            level,
            [](SSLProtocol& protocol) { return M(protocol.shp, &protocol).getExtensionRequest(); },
            [](SSLProtocol& protocol, ZVTASNCBuffer extension) { M(protocol.shp, &protocol).parseExtensionReply(extension); },
            [](SSLProtocol& protocol, ZVTASNCBuffer extension) { return M(protocol.shp, &protocol).parseExtensionRequest(extension); }};
}

constexpr MethodRow methods[] = {
    row<SA>("SA", ProtocolLevel::TLSV12),       row<TCA>("TCA", ProtocolLevel::TLSV12),
    row<LTS>("LTS", ProtocolLevel::TLSV12),     row<MFL>("MFL", ProtocolLevel::TLSV10),
    row<SNI>("SN", ProtocolLevel::TLSV10),      row<ER>("ER", ProtocolLevel::TLSV10),
    row<CSR>("CSR", ProtocolLevel::TLSV10),     row<MCSR>("MCSR", ProtocolLevel::TLSV10),
    row<EC_NC>("EC_NC", ProtocolLevel::TLSV10), row<EC_PF>("EC_PF", ProtocolLevel::TLSV10),
    row<NPN>("NPN", ProtocolLevel::TLSV10),     row<ALPN>("ALPN", ProtocolLevel::TLSV10),
    row<ST>("ST", ProtocolLevel::TLSV10),       row<ETM>("ETM", ProtocolLevel::TLSV10),
    row<EMS>("EMS", ProtocolLevel::TLSV10),     row<SV>("SV", ProtocolLevel::TLSV10),
    row<RI>("RI", ProtocolLevel::SSLV3),        row<PADDING>("PADDING", ProtocolLevel::TLSV10),  // last: it pads the space left by the others
};

}  // namespace

std::span<const MethodRow> getMethodTable() {
    return methods;
}

const MethodRow* findMethod(const SSLProtocol& protocol, std::uint32_t type) {
    // DTLS does without these extensions. The first four would cause messages that its flights do not provide for.
    constexpr std::uint32_t forStreamsOnly[] = {CSR::type, MCSR::type, ST::type, NPN::type, SV::type, PADDING::type};
    if (isDatagram(protocol) && std::ranges::count(forStreamsOnly, type) != 0)
        return nullptr;
    const auto* found = std::ranges::find(methods, type, &MethodRow::type);
    return found != std::end(methods) ? found : nullptr;
}
