/*
 * Takes an environment from opened to initialised. The public function holds the environment's
 * life lock while the helpers check the key source, build the security context and, with FIPS mode
 * on, drop protocol versions that have no cipher suite. The helpers work directly on the
 * environment's keys and connection settings, so what they changed before a failure stays changed.
 * Afterwards the password is wiped and the signature algorithms adjust the protocol mask, whatever
 * the result. The state moves on only after success.
 */
#include "api/connectioncalls.h"
#include "cms/base/library.h"
#include "cms/base/utility.h"
#include "cms/crypto/utility.h"
#include "cms/store/datastore.h"
#include "codec/codes.h"
#include "state/cipherspec.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "state/environment/keys.h"
#include "state/frame.h"
#include "state/registry.h"
#include "state/states.h"

// The helpers in this file return internal codes, or a public one where none of those fits. zvt_environment_init translates them.

namespace {

// A Windows store counts as a source of keys by itself: with one enabled, settleKeySource asks for
// neither a key file nor a strong password.
bool hasWindowsStore(const EnvironmentHandle& environment) {
    return environment.keys->mscapiEnable || environment.keys->mscngEnable;
}

// In FIPS mode, an accelerator is used only if the application has asked for it by name.
void settleAccelerators(EnvironmentHandle& environment) {
    struct Accelerator {
        bool defaulted;
        // A reference, so the loop below changes the environment's own setting although it sees
        // each element as const.
        std::uint32_t& mode;
        std::uint32_t off;
        const char* disabled;
        const char* kept;
    };
    for (const Accelerator& accelerator : {
             Accelerator{environment.keys->rainbowAcceleratorModeDefaulted, environment.keys->rainbowAcceleratorMode, ZVT_ACCELERATOR_RAINBOW_CS_OFF,
                         "Disabling Rainbow accelerator support based on SSL FIPS mode setting.",
                         "SSL FIPS mode is set on, but Rainbow accelerator remains at customer specific override"},
             Accelerator{environment.keys->ncipherAcceleratorModeDefaulted, environment.keys->ncipherAcceleratorMode, ZVT_ACCELERATOR_NCIPHER_NF_OFF,
                         "Disabling nCipher accelerator support based on SSL FIPS mode setting.",
                         "SSL FIPS mode is set on, but nCipher accelerator remains at customer specific override"},
         }) {
        if (accelerator.defaulted)
            accelerator.mode = accelerator.off;
        traceMessage(accelerator.defaulted ? accelerator.disabled : accelerator.kept);
    }
}

// Turns a ZVTException into an empty result, which the caller recognises by hasPassword(). Other
// exceptions pass through to the frame around initialise.
ZVTPasswordEncryptor ssl_readStashFile(const ZVTString& fileName) {
    try {
        return ZVTUtility::readStashFile(fileName);
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        traceMessage("stash file failure");
        return {};
    }
}

// The password may come from a stash file, and at least one source of keys is required.
int settleKeySource(EnvironmentHandle& environment) {
    // Also a reference: a password read from the stash file stays in the environment until
    // zvt_environment_init clears it.
    ZVTPasswordEncryptor& password = environment.keys->keyringPassword;
    // A password that the application has set wins over the stash file, which is then not read at
    // all.
    if (!password.hasPassword() && !environment.keys->keyringStashFile.empty() && !environment.keys->ccDisableStashFile) {
        password = ssl_readStashFile(environment.keys->keyringStashFile);
        if (!password.hasPassword())
            return environment.keys->strictKeyfileErrors ? Code::keyFileNotOpened : Code::wrongPassword;
    }
    if (environment.keys->keyringFile.empty() && environment.keys->keyringData.empty() && !hasWindowsStore(environment))
        return Code::keyFileNotOpened;
    // A missing password counts as a weak one here, so a key file without a password is refused.
    if (environment.keys->ccEnforceStrongPassword && !hasWindowsStore(environment)) {
        if (!password.hasPassword() || !ZVTUtility::checkPasswordStrength(password.getPassword()))
            return Code::wrongPassword;
    }
    return 0;
}

// The context is stored before its self-test runs. If the test throws, the environment still holds
// the context, and a later initialisation replaces it.
void buildContext(EnvironmentHandle& environment) {
    environment.securityContext = std::make_shared<ZVTContext>(environment);
    if (environment.keys->cryptoTestEnable)
        environment.securityContext->selftestKRY();
}

// Switches off protocol versions for which FIPS mode leaves no cipher suite.
int pruneForFIPS(EnvironmentHandle& environment) {
    SecureSocSettings& settings = environment.connectionSettings;
    // Two settings matter here. sslFipsMode decides whether this function is called, and
    // fipsModeProcessing whether unsuitable suites are removed. With the second one off, the loop
    // below still disables versions whose lists were empty already.
    if (environment.algorithms->fipsModeProcessing == ZVT_FIPS_MODE_PROCESSING_ON) {
        settings.protocolMask &= ~(ProtocolMask::SSLV2 | ProtocolMask::SSLV3);
        settings.cipherSuite.pruneNonFIPSCipherSpecs();
    }

    struct Version {
        CipherProtocol protocol;
        const char* list;
        const char* name;
    };
    constexpr Version versions[] = {
        {CipherProtocol::TLSV10, "TLS v10", "TLS 1.0"},    {CipherProtocol::TLSV11, "TLS v11", "TLS 1.1"},
        {CipherProtocol::TLSV12, "TLS v12", "TLS 1.2"},    {CipherProtocol::TLSV13, "TLS v13", "TLS 1.3"},
        {CipherProtocol::DTLSV10, "DTLS v10", "DTLS 1.0"}, {CipherProtocol::DTLSV12, "DTLS v12", "DTLS 1.2"},
    };
    bool anyTLS = false;
    for (const Version& version : versions) {
        const bool usable = !settings.cipherSuite[version.protocol].empty();
        if (usable) {
            // Relies on the order of the enumerators: DTLS versions must come after TLSV13. If
            // just the DTLS 1.2 list has entries, anyTLS stays false and the initialisation fails,
            // although DTLS 1.2 keeps its bit in the mask.
            anyTLS |= version.protocol <= CipherProtocol::TLSV13;
            continue;
        }
        settings.protocolMask &= ~CipherSuite::getProtocolMask(version.protocol);
        traceMessage([&](std::ostream& out) {
            out << "FIPS mode specified, but " << version.list << " cipher specs have defined no FIPS cipher, " << version.name << " disabled";
        });
    }
    if (anyTLS)
        return 0;
    traceMessage("FIPS mode specified, but TLS (all versions) have defined no FIPS cipher");
    return ZVT_CIPHER_INVALID_WHEN_FIPS_MODE_ON;
}

// This is no error: a connection may still enable a version for itself.
void traceIfNoVersionIsLeft(const EnvironmentHandle& environment) {
    // A copy, so that the check leaves the environment's own settings as they are.
    SecureSocSettings settings = environment.connectionSettings;
    if (usableProtocols(settings, environment, environment.securityContext->providerLimits) == 0)
        traceMessage("No protocol version is left: the provider serves none that is switched on and has cipher suites", ZVTTraceMask::failure);
}

// The order matters. Accelerator modes and the password are settled before the context is
// constructed from the environment, and a missing key source returns before a context is built.
// The last check reads the provider limits from the context, and has to see the mask after
// pruning.
int initialise(EnvironmentHandle& environment) {
    (void)ZVTKRYUtility::generateRandomData(1);  // throws if a sandbox blocks random numbers: no handshake would succeed
    const bool fips = environment.algorithms->sslFipsMode == ZVT_SSL_FIPS_MODE_PROCESSING_ON;
    if (fips)
        settleAccelerators(environment);
    if (const int code = settleKeySource(environment); code != 0)
        return code;
    buildContext(environment);
    if (const int code = fips ? pruneForFIPS(environment) : 0; code != 0)
        return code;
    traceIfNoVersionIsLeft(environment);
    return 0;
}

}  // namespace

int zvt_environment_init(void* env) {
    return guardedCall("zvt_environment_init", Failures::silent, [&]() -> int {
        traceHandle(env);
        const auto environment = HandleRegistry::instance().environment(env);
        if (!environment)
            return ZVT_INVALID_HANDLE;
        // Held until the function returns. closeEnvironmentNow takes the same lock before it reads
        // the context, and a second initialisation waits here and then fails the state check.
        const std::lock_guard life(environment->lifeLock);
        if (environment->state != EnvironmentState::opened || hasLibcryptoGone())
            return ZVT_INVALID_STATE;
        if (environment->traceHookCallback != nullptr)
            return ZVT_ERROR_TRACE_CALLBACK_SET;

        // The frame lets the steps below run even if initialise throws.
        const int code = exceptionFrame("initialise", [&] { return initialise(*environment); });

        // These apply after a failure too.
        environment->keys->keyringPassword.clear();
        ZVTSigAlgList::Values signatureAlgorithms;
        environment->algorithms->sigAlgList.getSigAlgListValues(signatureAlgorithms);
        if (!signatureAlgorithms.empty()) {  // signature algorithms exist since TLS 1.2
            SecureSocSettings& settings = environment->connectionSettings;
            // The other bits stay as they are: a mask of SSLV2 and TLSV10 becomes TLSV10 and
            // TLSV12.
            settings.protocolMask = (settings.protocolMask & ~ProtocolMask::SSLV2) | ProtocolMask::TLSV12;
            // A hello in SSL 2.0 format cannot carry extensions, and the signature algorithms are
            // sent in one.
            settings.sslv2HelloEnable = false;
        }
        // The state is still opened, so the application may correct its settings and call again.
        // It must then supply the password again, unless a stash file provides it.
        if (code != 0)
            return old2newerr(code);
        environment->state = EnvironmentState::initialised;
        return ZVT_OK;
    });
}
