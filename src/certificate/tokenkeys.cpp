// A client looks for keys on the tokens that are present, and asks its user to insert tokens and to enter their PINs.

#include <algorithm>
#include <cstring>

#include "certificate/keys.h"
#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "cms/token/token.h"
#include "state/connection.h"

namespace {

class TokenKeySearch {
public:
    explicit TokenKeySearch(SecureSocHandle& connection, ZVTContext& context)
        : d_connection(connection), d_context(context), d_prompts(connection.settings.pkcs11Callbacks) {}

    std::vector<ZVTString> run() {
        ZVTPKCS11Manager& manager = *d_context.pkcs11Manager;
        std::vector<ZVTPKCS11Manager::SlotId> slots = manager.getSlots();
        for (std::size_t at = 0; at < slots.size();) {
            if (visit(manager, slots[at]) == Next::again) {
                slots = manager.getSlots();
                at = 0;
            } else {
                ++at;
            }
        }
        return std::move(d_names);
    }

private:
    enum class Next { slot, again };

    SecureSocHandle& d_connection;
    ZVTContext& d_context;
    const Pkcs11CallbackRecord d_prompts;
    std::vector<ZVTString> d_names;
    bool d_pinWasRefused = false;

    Next visit(ZVTPKCS11Manager& manager, ZVTPKCS11Manager::SlotId slot) {
        d_pinWasRefused = false;
        try {
            const std::shared_ptr<ZVTPKCS11Token> token = manager.getToken(slot);
            while (!takeKeys(*token) && askForLogin(*token)) {
            }
        } catch (const ZVTPKCS11Exception& exception) {
            if (exception.getError() == ZVTError::noToken)
                return askForToken() ? Next::again : Next::slot;
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        }
        return Next::slot;
    }

    // Returns false if the token needs a login first.
    bool takeKeys(const ZVTPKCS11Token& token) {
        try {
            for (const ZVTKeyCertItem& item : token.getItems().keys)
                take(item, token.nameOf(item));
            return true;
        } catch (const ZVTPKCS11Exception& exception) {
            if (exception.getError() != ZVTError::loginNeeded && exception.getError() != ZVTError::pinRefused)
                throw;
            return false;
        }
    }

    // Records stay until the connection ends, because the application may hold their certificate data. A key that is found again moves to the end,
    // where the search for the chosen key starts.
    void take(const ZVTKeyCertItem& item, const ZVTString& name) {
        ZVTKeyVector& records = *d_connection.tokenKeys;
        const auto known = std::ranges::find_if(records, [&](const auto& key) { return key->label == name && key->certificate == item.certificate; });
        if (known != records.end()) {
            (*known)->privateKey = item.privateKey;
            std::rotate(known, known + 1, records.end());
        } else {
            records.push_back(std::make_unique<ZVTKeyRecord>(item, name));
            records.back()->init_dataStore(d_connection.d_valManagerPtr.get(), &d_context.algorithmFactory);
        }
        d_names.push_back(name);
    }

    // Returns false if the user skips this token.
    bool askForLogin(const ZVTPKCS11Token& token) {
        ZVTBuffer pin;
        pin.setSensitiveData();
        if (d_pinWasRefused)
            pin.append(ZVTASNCBuffer(std::string_view(ZVT_PKCS11_PIN_REFUSED)));
        pin.resize(ZVT_PKCS11_PIN_SIZE);
        char* const text = reinterpret_cast<char*>(pin.getValue());
        if (!prompt("login", [&] { return d_prompts.loginPrompt(token.getLabel().c_str(), text, &d_connection); }))
            return false;
        const auto length = static_cast<unsigned>(strnlen(text, ZVT_PKCS11_PIN_SIZE));
        if (length == ZVT_PKCS11_PIN_SIZE) {  // a truncated PIN would only waste one of the token's few tries
            traceMessage("user login prompt - buffer overrun!!");
            return false;
        }
        // For a reader with a keypad, the prompt writes nothing. Then the text may still be ZVT_PKCS11_PIN_REFUSED, which would soon lock the token
        // if it were used as a PIN.
        const bool isUntouched = d_pinWasRefused && std::string_view(text) == ZVT_PKCS11_PIN_REFUSED;
        try {
            token.login(ZVTPasswordEncryptor(ZVTASNCBuffer(text, isUntouched ? 0 : length)), ZVTPKCS11Token::Pin::forget);
        } catch (const ZVTPKCS11Exception& exception) {
            if (exception.getError() != ZVTError::pinRefused)
                throw;
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            d_pinWasRefused = true;
        }
        return true;
    }

    bool askForToken() {
        return d_prompts.insertPrompt != nullptr && prompt("insert", [&] { return d_prompts.insertPrompt(&d_connection); });
    }

    template <class Call>
    static bool prompt(const char* which, Call call) {
        traceMessage([&](std::ostream& out) { out << "Calling user " << which << " prompt"; });
        int answer = 0;
        try {
            answer = ZVTPresence::callApplication(call);
        } catch (...) {
            throwError(ZVTError::callbackThrew, ZVTString("Caught exception from user ") + which + " prompt");
        }
        traceMessage([&](std::ostream& out) { out << "Return from user " << which << " prompt"; });
        return answer == ZVT_PKCS11_PROMPT_DONE;
    }
};

}  // namespace

std::vector<ZVTString> findTokenKeys(SSLHandle& engine) {
    SecureSocHandle& connection = *engine.connection;
    if (engine.context->pkcs11SlotCount == 0 || connection.settings.pkcs11Callbacks.loginPrompt == nullptr)
        return {};
    if (!connection.tokenKeys)
        connection.tokenKeys = std::make_unique<ZVTKeyVector>();
    return TokenKeySearch(connection, *engine.context).run();
}
