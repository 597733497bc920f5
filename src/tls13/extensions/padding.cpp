// Padding of the ClientHello: some servers fail on hellos of 256 to 511 bytes (RFC 7685).

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "state/environment/hellos.h"
#include "tls13/extensions/processors.h"

void tls13Padding::encode(TLSV13SingleExtension& extension) {
    if (!environment().hellos->paddingExtensionEnable)
        return;
    try {
        // `write` sets `present` only after the codec has been built and assigned. If either step
        // throws, the hello goes out without padding.
        write(extension, SSLV3Extension_PADDING(engine.paddingLength));
    } catch (const ZVTException& notNeeded) {
        notNeeded.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
}

void tls13Padding::decode(TLSV13SingleExtension& extension) {
    try {
        read<SSLV3Extension_PADDING>(extension);
    } catch (const zvtsslDissectorException& failure) {
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        // A padding error is tolerated only while the extension is disabled in this environment.
        // If it is enabled, or if the dissector reports another error, the message is refused.
        const bool isTolerated = failure.getError() == ZVTSSLPROTOCOLDISSECTOR_ERROR_PADDING && !environment().hellos->paddingExtensionEnable;
        traceMessage(isTolerated ? "PADDING Not valid" : "PADDING Not correct");
        if (!isTolerated)
            refuse(Alert::decodeError, Code::badMessage);
    }
    // Also reached after a tolerated error, so the extension then counts as received and accepted.
    present = true;
}
