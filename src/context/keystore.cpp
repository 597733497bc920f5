// Opens the key store that the settings name.

#include "cms/base/trace.h"
#include "context/steps.h"
#include "state/environment/keys.h"

namespace {

std::unique_ptr<ZVTDataStore> openPKCS12(const KeySettings& keys) {
    try {
        return std::make_unique<ZVTP12DataStore>(keys.keyringFile, keys.keyringPassword, keys.ccEnforceStrongKdb);
    } catch (const ZVTException& exception) {
        if (keys.strictKeyfileErrors && exception.getError() == ZVTError::wrongPKCS12Password)
            throwError<ZVTDBException>(ZVTError::wrongPassword);
        throw;
    }
}

// If a file is no keyring, it may be a PKCS#12 file. Once it has been recognised as a keyring, errors in it are final.
std::unique_ptr<ZVTDataStore> openKeyFile(const KeySettings& keys) {
    try {
        return std::make_unique<ZVTDBDataStore>(keys.keyringFile, keys.keyringPassword, keys.ccEnforceStrongKdb);
    } catch (const ZVTException& exception) {
        if (exception.getError() != ZVTError::badFormat)
            throw;
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
    return openPKCS12(keys);
}

}  // namespace

std::unique_ptr<ZVTDataStore> openKeyStore(const EnvironmentHandle& environment) {
    const KeySettings& keys = *environment.keys;
    if (!keys.keyringData.empty())
        return std::make_unique<ZVTDBDataStore>(ZVTASNCBuffer(keys.keyringData), keys.keyringPassword, keys.ccEnforceStrongKdb);
    if (!keys.keyringFile.empty())
        return openKeyFile(keys);
    if (keys.mscapiEnable || keys.mscngEnable)
        return nullptr;
    throwError(ZVTError::badArgument, "keyFileName");
}
