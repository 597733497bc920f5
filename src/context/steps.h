#pragma once

#include <memory>
#include <optional>

#include "cms/store/datastore.h"
#include "state/context.h"
#include "state/environment.h"

// The steps in which a security context is built. Each one reads the settings of context.environment and fills its part of the context. Any exception
// makes the initialisation of the environment fail.

// The certificates from key stores that are used to judge peers.
struct TrustMaterial {
    ZVTASNCertificateContainer trustPoints;    // trusted and self-signed
    ZVTASNCertificateContainer intermediates;  // all others, from a token even untrusted ones: these only help to build paths
    std::optional<ZVTASNx509Extension> initialPolicy;
};

void traceProviderFailure(const ZVTException& exception, const char* during);

void attachAccelerators(ZVTContext& context);
void connectToken(ZVTContext& context);
void attachDefaultProvider(ZVTContext& context);
ProviderLimits findProviderLimits(const ZVTKRYAlgorithmFactory& factory);
void makeListSource(ZVTContext& context);
void makeSessionCaches(ZVTContext& context);
std::unique_ptr<ZVTDataStore> openKeyStore(const EnvironmentHandle& environment);  // null: the keys are in a store of the platform
TrustMaterial walkDB(ZVTContext& context, const ZVTDataStore& store);
void walkToken(ZVTContext& context, TrustMaterial& material);  // adds what is on the token
void makeOcspClient(ZVTContext& context);                      // call it after the walk: one of the keys may sign its requests
void makeValidators(ZVTContext& context, TrustMaterial material);
