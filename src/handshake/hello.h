#pragma once

#include <span>

#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/tls/handshake.h"
#include "engine/alerts.h"
#include "engine/resumable.h"
#include "handshake/versions.h"

// Common to the hellos of both sides.

// Sends a fatal alert, traces the reason, and returns the code.
int refuseHello(SSLV3Protocol& protocol, Alert::Description description, int code, const char* text, const char* file = __builtin_FILE(),
                int line = __builtin_LINE());

// Clears the offers and agreements of earlier hellos on this connection. Call this before a ClientHello is built, unless it answers a
// HelloRetryRequest, and before a server reads one for SSL 3.0 to TLS 1.2. Also adapts the settings to the provider, because the application may have
// changed them since the last hello.
void clearHelloResults(SSLHandle& shp);

// Client: a ServerHello may only answer what the hello has offered. So call this for every hello that is sent, with its suites, and its block of
// extensions, if any, including the length.
void noteOffers(SSLHandle& shp, ZVTASNCBuffer suites, ZVTASNCBuffer block);

void fillPublicRandom(const SSLHandle& shp, std::span<std::uint8_t> out);  // never for keys; throws ZVTError::missingObject

// The type and curve of the connection's own key.
struct LocalKey {
    std::uint32_t type = SignatureCode::none;
    ZVTASNECParameters curve;
    ZVTASNx509Extensions extensions;  // of its certificate
};
LocalKey getLocalKey(SSLHandle& shp);
// In Suite B mode, only keys on its curves may be used. Returns 0 or Code::Engine::badCertificate, with the reason in lastValidationError.
int checkSuiteB(SSLHandle& shp, const LocalKey& key);

// With long-term support, the hash of both hellos is signed instead of the randoms. Call this when the transcript contains exactly these two.
void keepHelloHash(SSLHandle& shp);

// Traces a dump of a hello, with its fields as text if it can be decoded as `Hello`.
template <class Hello>
void traceHello(const char* title, ZVTASNCBuffer message) {
    const auto write = [&](std::ostream& out) {
        out << title << ZVTUtility::hexdump(message);
        try {
            zvtsslData data(message);
            SSLV3Handshake frame;
            frame.decode(data);
            zvtsslData body(frame.hs_body.getValue());
            Hello hello;
            hello.decode(body);
            hello.display(out, 0, " ");
        } catch (const std::exception&) {
            traceMessage("Warning: Dissector Fail - possible corrupt data or attack", ZVTTraceMask::failure);
        }
    };
    traceMessage(write, ZVTTraceMask::dump);
}
