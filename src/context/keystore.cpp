// Opens the key store that the settings name.

#include "cms/base/trace.h"
#include "context/steps.h"

namespace {

std::unique_ptr<ZVTDataStore> openPKCS12(const EnvironmentHandle& environment) {
    try {
        return std::make_unique<ZVTP12DataStore>(environment.keyringFile, environment.keyringPassword, environment.ccEnforceStrongKdb);
    } catch (const ZVTException& exception) {
        if (environment.strictKeyfileErrors && exception.getError() == ZVTError::wrongPKCS12Password)
            throwError<ZVTDBException>(ZVTError::wrongPassword);
        throw;
    }
}

// A file that is no keyring may be a PKCS#12 file. Once it has proved to be a keyring, what is wrong with it is final.
std::unique_ptr<ZVTDataStore> openKeyFile(const EnvironmentHandle& environment) {
    try {
        return std::make_unique<ZVTDBDataStore>(environment.keyringFile, environment.keyringPassword, environment.ccEnforceStrongKdb);
    } catch (const ZVTException& exception) {
        if (exception.getError() != ZVTError::badFormat)
            throw;
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
    return openPKCS12(environment);
}

}  // namespace

std::unique_ptr<ZVTDataStore> openKeyStore(const EnvironmentHandle& environment) {
    if (!environment.keyringData.empty())
        return std::make_unique<ZVTDBDataStore>(ZVTASNCBuffer(environment.keyringData), environment.keyringPassword, environment.ccEnforceStrongKdb);
    if (!environment.keyringFile.empty())
        return openKeyFile(environment);
    if (environment.mscapiEnable || environment.mscngEnable)
        return nullptr;
    throwError(ZVTError::badArgument, "keyFileName");
}
