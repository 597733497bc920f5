// The PKCS#11 driver of a context: the token with its keys, and the tokens that take work off libcrypto.

#include <algorithm>

#include "cms/base/trace.h"
#include "cms/token/token.h"
#include "context/steps.h"
#include "state/environment/keys.h"

namespace {

using Tokens = std::vector<std::shared_ptr<ZVTPKCS11Token>>;

// A failure is traced and then thrown on unchanged, which makes the initialisation fail.
std::unique_ptr<ZVTPKCS11Manager> connectDriver(const KeySettings& keys) {
    try {
        return ZVTPKCS11Manager::connectPKCS11(
            keys.pkcs11DriverPath,
            {.rsaSafeGuard = keys.pkcs11RsaPaddingProtection, .mechDirect = keys.pkcs11UseMechDirect, .forceCache = keys.pkcs11ForceCacheTokenInfo});
    } catch (const ZVTException& exception) {
        traceProviderFailure(exception, " connecting to PKCS11 driver");
        throw;
    }
}

void traceDriver(const ZVTContext& context) {
    // Asked first, so that the driver is not queried for a description that nobody wants to see.
    if (!ZVTTrace::s_defaultTracePtr->wants(ZVTTraceMask::library, ZVTTraceMask::information))
        return;
    const ZVTPKCS11Manager::Description driver = context.pkcs11Manager->describe();
    traceMessage([&](std::ostream& out) { out << "PKCS11 DLL Name: " << context.environment->keys->pkcs11DriverPath; });
    traceMessage([&](std::ostream& out) { out << "PKCS11 Version: " << driver.version; });
    traceMessage([&](std::ostream& out) { out << "PKCS11 Library Description: " << driver.library; });
    traceMessage([&](std::ostream& out) { out << "PKCS11 Manufacturer: " << driver.manufacturer; });
    traceMessage([&](std::ostream& out) { out << "PKCS11 Slot Count: " << context.pkcs11SlotCount; });
}

// Skips slots that are empty, or whose token cannot be read.
Tokens findTokens(ZVTPKCS11Manager& manager, const std::vector<ZVTPKCS11Manager::SlotId>& slots) {
    // Keeps the order of the slots, but may be shorter than their list, or empty. An empty slot is
    // passed over silently, while other PKCS#11 errors are traced before the next slot is tried.
    Tokens tokens;
    for (const ZVTPKCS11Manager::SlotId slot : slots) {
        try {
            tokens.push_back(manager.getToken(slot));
        } catch (const ZVTPKCS11Exception& exception) {
            if (exception.getError() == ZVTError::noToken)
                continue;
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            traceMessage("token getLabel", ZVTTraceMask::failure);
        }
    }
    return tokens;
}

// A PIN that has failed is removed. Otherwise a second initialisation would spend another of the token's few tries on it.
void logIn(const ZVTPKCS11Token& token, ZVTPasswordEncryptor& pin) {
    try {
        token.login(pin, ZVTPKCS11Token::Pin::keep);
    } catch (const ZVTPKCS11Exception& exception) {
        // The PIN is kept if there was no token to refuse it. It is a reference into the
        // environment's settings, so clearing it also affects later initialisations.
        if (exception.getError() != ZVTError::noToken)
            pin.clear();
        throw;
    }
}

// Moves the named token to the front, so that it is also asked first for other work.
void openNamedToken(ZVTContext& context, Tokens& tokens) {
    KeySettings& keys = *context.environment->keys;
    // Counts slots, not readable tokens. If there are slots but none of their tokens could be
    // read, the error is the label mismatch below.
    if (context.pkcs11SlotCount == 0)
        throwError(ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT, "PKCS11 token not present");
    // If several tokens bear the label, the one in the earliest slot is taken.
    const auto named = std::ranges::find(tokens, keys.pkcs11TokenLabel, &ZVTPKCS11Token::getLabel);
    if (named == tokens.end())
        throwError(ZVT_ERROR_PKCS11_TOKEN_LABELMISMATH, "PKCS11 token label mismatch");
    context.tokenStore = *named;
    logIn(*context.tokenStore, keys.pkcs11TokenPassword);
    // The others keep their order: A, B, C with C named becomes C, A, B.
    std::rotate(tokens.begin(), named, named + 1);
}

}  // namespace

// An empty driver path leaves the context without a token. Otherwise the driver and the slot count
// must be stored first, because traceDriver and openNamedToken read them from the context.
void connectToken(ZVTContext& context) {
    const KeySettings& keys = *context.environment->keys;
    if (keys.pkcs11DriverPath.empty())
        return;
    context.pkcs11Manager = connectDriver(keys);
    const std::vector<ZVTPKCS11Manager::SlotId> slots = context.pkcs11Manager->getSlots();
    context.pkcs11SlotCount = static_cast<std::int32_t>(slots.size());
    traceDriver(context);

    Tokens tokens = findTokens(*context.pkcs11Manager, slots);
    // Without a label there is no login and no tokenStore, so walkToken later adds nothing. The
    // tokens found are still handed to the accelerator.
    if (!keys.pkcs11TokenLabel.empty())
        openNamedToken(context, tokens);
    const ZVTPKCS11Work work{.ciphers = keys.pkcs11SymmetricCipher,
                             .digests = keys.pkcs11Digest,
                             .random = keys.pkcs11RandomDataGen,
                             .keyGeneration = keys.pkcs11PublicKeyGen};
    // Comes last because it gives the list of tokens away.
    context.algorithmFactory.attachImpl(makeTokenAccelerator(std::move(tokens), work));
}
