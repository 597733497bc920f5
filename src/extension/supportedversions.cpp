// supported_versions in a hello up to TLS 1.2: the client lists its versions; the server answers in the hello itself.

#include "codec/codes.h"
#include "codec/tls13/extensions.h"
#include "extension/methods.h"
#include "state/connection.h"

namespace TLSExtnMethod {

ZVTBuffer SV::getExtensionRequest() {
    if (shp.isServer || !settings().supportedVersionClientEnable)
        return {};
    constexpr std::pair<std::uint32_t, unsigned> minors[] = {
        {ProtocolMask::TLSV12, 3}, {ProtocolMask::TLSV11, 2}, {ProtocolMask::TLSV10, 1}, {ProtocolMask::SSLV3, 0}};
    TLSV13Extension_SupportedVersions_ClientHello request;
    for (const auto& [bit, minor] : minors) {
        if (settings().protocolMask & bit)
            request.versions.emplace_back(3u, minor);
    }
    if (request.versions.empty())
        throwError<ZVTSSLException>(Code::wrongState, "No supported version from the api.");
    return encodeExtension(request);
}

// The extension cannot select a version before TLS 1.3 (RFC 8446, 4.2.1).
void SV::parseExtensionReply(ZVTASNCBuffer) {
    refuse(Alert::illegalParameter, "SV Extension in server hello");
}

}  // namespace TLSExtnMethod
