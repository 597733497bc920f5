/*
 * Helpers with which the extension methods unwrap what the peer sent, reject it with an alert and
 * an exception, and reach the settings of their connection.
 */
#include "extension/methods.h"
#include "state/connection.h"
#include "state/environment.h"

namespace TLSExtnMethod {

// By default, file and line are those of the caller, so the exception points to the check that
// failed.
void OBJECT::refuse(Alert::Description description, const char* text, int code, const char* file, int line) {
    tellPeer(description, text, code);
    throw ZVTSSLException(file, line, code, text);
}
void OBJECT::tellPeer(Alert::Description description, const char*, int) {
    protocol.SendAlert(Alert::fatal, description);
}

const EnvironmentHandle& OBJECT::environment() const {
    return *shp.connection->environment;
}
SecureSocSettings& OBJECT::settings() const {
    return shp.connection->settings;
}

ZVTBuffer OBJECT::readBody(ZVTASNCBuffer extension, const char* refusal, unsigned minimum) {
    const auto whole = decode<SSLV3SingleExtension>(extension, refusal);
    // Longer data passes, so callers that need an exact length check it themselves.
    if (whole.extension_data.length < minimum)
        refuse(Alert::decodeError, refusal);
    return whole.extension_data.getValue();
}

}  // namespace TLSExtnMethod
