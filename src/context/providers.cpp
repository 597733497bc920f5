// Chooses the providers of a context's algorithms.

#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "codec/tls13/extensions.h"
#include "context/agents.h"
#include "context/steps.h"
#include "extension/groups.h"
#include "state/environment/algorithms.h"
#include "state/environment/keys.h"

namespace {

constexpr int fipsNotSupported = ZVT_ERROR_FIPS_NOT_SUPPORTED;

// Describes an accelerator by pointers to its settings, so that one loop can serve them all.
// `mode` holds `on` or `off`; `defaulted` tells that this value was not chosen by the application.
struct Accelerator {
    ZVTKRYAttachInfo::Kind kind;
    std::uint32_t KeySettings::*mode;
    bool KeySettings::*defaulted;
    std::uint32_t on, off;
    const char* failure;
};

constexpr Accelerator accelerators[] = {
    {ZVTKRYAttachInfo::NCIPHER, &KeySettings::ncipherAcceleratorMode, &KeySettings::ncipherAcceleratorModeDefaulted, ZVT_ACCELERATOR_NCIPHER_NF_ON,
     ZVT_ACCELERATOR_NCIPHER_NF_OFF, " while attaching SSL NCipher accelerator"},
    {ZVTKRYAttachInfo::RAINBOW, &KeySettings::rainbowAcceleratorMode, &KeySettings::rainbowAcceleratorModeDefaulted, ZVT_ACCELERATOR_RAINBOW_CS_ON,
     ZVT_ACCELERATOR_RAINBOW_CS_OFF, " while attaching SSL Rainbow accelerator"},
};

// Clients have little to accelerate, so they use an accelerator only if the application itself has switched it on.
bool isWanted(const EnvironmentHandle& environment, const Accelerator& accelerator) {
    if ((*environment.keys).*accelerator.mode != accelerator.on)
        return false;
    // With the mode on by default, a client gets false here and any other session type true. Once
    // `defaulted` is false, the client gets true as well.
    return environment.connectionSettings.sessionType != ZVT_CLIENT_SESSION || !((*environment.keys).*accelerator.defaulted);
}

// A hello must not offer groups for which no keys can be generated: the finite-field ones and, under FIPS, X25519 and X448.
void leaveOutGroups(ZVTTLSV13SupportedGroupsList& list, const ZVTKRYAlgorithmFactory& factory) {
    // The codes are copied out first, because the loop removes groups from the list itself.
    std::vector<std::uint32_t> groups;
    list.getNamedGroupListValues(groups);
    for (const std::uint32_t group : groups) {
        const std::string_view curve = getCurveOfGroup(group);
        // The provider is asked by a trial: it supports the curve if it returns a generator and
        // not null. A group without a curve name is dropped without asking.
        if (!curve.empty() && zvtTryTwice([&] { return factory.make_ECDHE_PublicKeyGenAlgorithm(ZVTASNECParameters(curve)) != nullptr; }))
            continue;
        traceMessage(
            [&](std::ostream& out) { out << "Removing unsupported group:" << TLSV13Extension_Supported_Groups_Named_Group::getTypeString(group); });
        list.remove(group);
    }
}

}  // namespace

// `during` follows the error number directly, so it must begin with a space.
void traceProviderFailure(const ZVTException& exception, const char* during) {
    exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    traceMessage([&](std::ostream& out) { out << "Error: " << exception.getError() << during; }, ZVTTraceMask::failure);
}

void attachAccelerators(ZVTContext& context) {
    EnvironmentHandle& environment = *context.environment;
    context.algorithmFactory.setTDEAKeyCheck(environment.keys->tdeaKeyCheck);
    for (const Accelerator& accelerator : accelerators) {
        if (!isWanted(environment, accelerator))
            continue;
        try {
            // The accelerators are attached before the default provider, since the constructor of
            // the context calls attachDefaultProvider afterwards.
            context.algorithmFactory.attachImpl(accelerator.kind);
        } catch (const ZVTException& exception) {
            // After a failure the settings are switched off, and no longer count as defaulted,
            // even if the exception goes on. They thus show what is really in use.
            traceProviderFailure(exception, accelerator.failure);
            (*environment.keys).*accelerator.mode = accelerator.off;
            (*environment.keys).*accelerator.defaulted = false;
            // An accelerator that is not supported is no reason to fail: the loop goes on to the
            // next. Other errors end the initialisation.
            if (exception.getError() != ZVTError::notSupported)
                throw;
        }
    }
}

// libcrypto's provider serves every mode; in FIPS mode, only its validated part may be used.
void attachDefaultProvider(ZVTContext& context) {
    EnvironmentHandle& environment = *context.environment;
    // Runs before any provider is loaded, while its counterpart at the end runs when limits and
    // groups are settled. The results of both are ignored, so a callback that fails or throws does
    // not stop the initialisation. If attaching throws, the second one is not called.
    if (environment.keys->qorAttrSetCallback != nullptr)
        ZVTQORSetCallBackAgent{environment}();

    ZVTKRYAlgorithmFactory& factory = context.algorithmFactory;
    // The FIPS mode decides first. baseCryptoLibrary is looked at only if the mode is neither ON
    // nor OFF, so BSAFE is never chosen together with an explicit mode.
    if (environment.algorithms->qorFipsMode == ZVT_QOR_FIPS_MODE_PROCESSING_ON) {
        // Checked before anything is loaded, as the two settings exclude each other.
        if (environment.connectionSettings.pqcDemoEnable)
            throwError(fipsNotSupported, "The lattice algorithms are not those of the FIPS provider");
        traceMessage("Loading QOR library with FIPS support as default crypto provider");
        try {
            factory.attachImpl(ZVTKRYAttachInfo::QORFIPS);
        } catch (const ZVTException& exception) {
            traceProviderFailure(exception, " while attaching QOR library with FIPS support enabled");
            // These two errors mean that there is no usable FIPS provider, and the application
            // gets one code for both. Other errors are passed on unchanged.
            if (exception.getError() != ZVTError::notSupported && exception.getError() != ZVTError::missingObject)
                throw;
            throwError(fipsNotSupported, "Fips not supported");
        }
    } else if (environment.algorithms->qorFipsMode == ZVT_QOR_FIPS_MODE_PROCESSING_OFF) {
        traceMessage("Loading QOR library with FIPS support OFF as default crypto provider");
        context.providerFactory = factory.attachImpl(ZVTKRYAttachInfo::QOR);
    } else if (environment.keys->baseCryptoLibrary == ZVT_BASE_CRYPTO_RSA) {
        traceMessage("Loading BSAFE (RSA) library as default crypto provider", ZVTTraceMask::failure);
        context.providerFactory = factory.attachImpl(ZVTKRYAttachInfo::BSAFE);
    } else {
        traceMessage("Loading QOR library with both Non FIPS and FIPS as default crypto providers");
        context.providerFactory = factory.attachImpl(ZVTKRYAttachInfo::QOR);
    }
    // Must come after the attaching, because the limits are found by asking the factory for
    // algorithms.
    context.providerLimits = findProviderLimits(factory);
    // The lists are shortened in the environment itself, before the get callback runs, so an
    // application that reads them there sees what is left.
    leaveOutGroups(environment.algorithms->supportedGroups, factory);
    leaveOutGroups(environment.algorithms->supportedGroupsAllowed, factory);
    if (environment.keys->qorAttrGetCallback != nullptr)
        ZVTQORGetCallBackAgent{environment}();
}
