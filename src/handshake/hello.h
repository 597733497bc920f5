#pragma once

#include <span>

#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/tls/handshake.h"
#include "engine/alerts.h"
#include "engine/resumable.h"
#include "handshake/versions.h"

// What the hellos of both sides have in common.

// Sends a fatal alert, traces why, and answers the code.
int refuseHello(SSLV3Protocol& protocol, Alert::Description description, int code, const char* text, const char* file = __builtin_FILE(),
                int line = __builtin_LINE());

// Forgets what an earlier hello of this connection has offered or agreed. Due before each hello that is built or received, but not when the
// TLS 1.3 engine has sent the hello and hands over. Suites that the application has set since then are held against the provider.
void clearHelloResults(SSLHandle& shp);

// Client: a ServerHello may only answer what the hello before it has said. So every hello is noted here as it is sent: its suites, and its block of
// extensions, if any, with the length in front.
void noteOffers(SSLHandle& shp, ZVTASNCBuffer suites, ZVTASNCBuffer block);

void fillPublicRandom(const SSLHandle& shp, std::span<std::uint8_t> out);  // never for keys; throws ZVTError::missingObject

// The type and curve of the connection's own key.
struct LocalKey {
    std::uint32_t type = SignatureCode::none;
    ZVTASNECParameters curve;
    ZVTASNx509Extensions extensions;  // of its certificate
};
LocalKey getLocalKey(SSLHandle& shp);
// In Suite B mode only keys on its curves may be shown. Answers 0 or Code::Engine::badCertificate, with the reason in lastValidationError.
int checkSuiteB(SSLHandle& shp, const LocalKey& key);

// Long-term support signs the hash of both hellos in place of the randoms. Due when the transcript holds just these two.
void keepHelloHash(SSLHandle& shp);

// A dump of a hello, with its fields as text when it decodes as `Hello`.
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
