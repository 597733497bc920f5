/*
 * Turns what a PKCS#11 driver reports into keys and certificates that the rest of the library can
 * use. A manager holds one driver and hands out a shared token per slot; the token opens a short
 * session from its pool for each search or mechanism query. getItems pairs certificates with
 * private keys, while offers and askFor tell whether a mechanism serves a purpose. The token's
 * lock guards its remembered mechanism flags, the manager's lock its map of tokens.
 */
#include "cms/token/token.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "cms/token/key.h"
#include "cms/token/session.h"

namespace {

// PKCS#11 links a certificate to its key by their identifier. If the tool that wrote them has set none, compare the labels.
bool belongTogether(const ZVTPKCS11ObjectName& certificate, const ZVTPKCS11ObjectName& key) {
    // If both have an identifier, it alone decides: 01 and 02 do not match, even if both labels
    // are "sign".
    if (!certificate.id.empty() && !key.id.empty())
        return certificate.id == key.id;
    return !certificate.label.empty() && certificate.label == key.label;
}

ZVTPKCS11ObjectName readName(const ZVTPKCS11Session& session, CK_OBJECT_HANDLE object) {
    return {session.read(object, CKA_ID), session.read(object, CKA_LABEL)};
}

// A damaged certificate is skipped, so that the rest of the token stays usable.
bool readCertificate(const ZVTPKCS11Session& session, CK_OBJECT_HANDLE object, ZVTStoreItem& item) {
    try {
        item.certificate = ZVTASNx509Certificate(session.read(object, CKA_VALUE));
    } catch (const ZVTASNException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return false;
    }
    const ZVTBuffer trusted = session.read(object, CKA_TRUSTED);
    item.trusted = !trusted.empty() && trusted[0] != CK_FALSE;
    return true;
}

}  // namespace

const ZVTString& ZVTPKCS11Token::getLabel() const {
    return d_sessions->getLabel();
}

void ZVTPKCS11Token::login(const ZVTPasswordEncryptor& pin, Pin afterwards) const {
    d_sessions->login(pin, afterwards == Pin::keep);
}

ZVTPKCS11Token::Items ZVTPKCS11Token::getItems() const {
    // Tokens usually hide private keys until login, so without it the search below could miss them
    // and list their certificates as keyless.
    const ZVTPKCS11Session session(*d_sessions, ZVTPKCS11Session::Login::needed);
    std::vector<std::pair<int, ZVTPKCS11ObjectName>> keys;
    for (const int algorithm : {ZVTKRYKey::RSA, ZVTKRYKey::EC}) {
        for (const CK_OBJECT_HANDLE object : session.find({numberAttribute<CKO_PRIVATE_KEY>(CKA_CLASS), tokenKeyType(algorithm)}))
            keys.emplace_back(algorithm, readName(session, object));
    }

    Items items;
    for (const CK_OBJECT_HANDLE object : session.find({numberAttribute<CKO_CERTIFICATE>(CKA_CLASS)})) {
        ZVTKeyCertItem item;
        if (!readCertificate(session, object, item))
            continue;
        const ZVTPKCS11ObjectName name = readName(session, object);
        const ZVTKRYKey publicKey(item.certificate);
        // The algorithm must match as well, so that an RSA and an EC key that share identifier 01
        // are not confused. A key without a certificate is not listed, as the loop runs over
        // certificates.
        const auto key =
            std::ranges::find_if(keys, [&](const auto& each) { return each.first == publicKey.getAlgorithm() && belongTogether(name, each.second); });
        item.label = ZVTString(name.label.empty() && key != keys.end() ? key->second.label : name.label);
        // shared_from_this requires that a shared_ptr already owns this token, as it does for
        // tokens from getToken.
        if (key != keys.end())
            item.privateKey = makeTokenKey(shared_from_this(), {key->second.id, ZVTBuffer(ZVTASNCBuffer(item.label))}, publicKey);
        if (item.privateKey.empty())
            items.certificates.push_back(item);
        else
            items.keys.push_back(item);
    }
    return items;
}

bool ZVTPKCS11Token::offers(unsigned long mechanism, unsigned long purpose) const {
    try {
        return askFor(mechanism, purpose);
    } catch (const ZVTPKCS11Exception&) {
        // The exception left askFor before any flags were stored, so the next call asks the token
        // again.
        return false;
    }
}

bool ZVTPKCS11Token::askFor(unsigned long mechanism, unsigned long purpose) const {
    if (d_options.mechDirect)
        return true;
    if (d_options.forceCache) {
        // Held for the lookup only, not while the driver works. Two threads may thus both ask
        // about a new mechanism; the later one overwrites the flags.
        const std::scoped_lock lock(d_lock);
        if (const auto known = d_purposes.find(mechanism); known != d_purposes.end())
            return (known->second & purpose) != 0;
    }
    CK_MECHANISM_INFO answer{};
    {
        const ZVTPKCS11Session session(*d_sessions, ZVTPKCS11Session::Login::unneeded);
        // An unknown mechanism is an answer, not a failure: the flags stay 0, so each purpose gets
        // a "no", which forceCache then remembers.
        if (const CK_RV result = session->C_GetMechanismInfo(session.slot(), mechanism, &answer); result != CKR_MECHANISM_INVALID)
            checkDriver(result, "C_GetMechanismInfo");
    }
    if (d_options.forceCache) {
        const std::scoped_lock lock(d_lock);
        d_purposes[mechanism] = answer.flags;
    }
    return (answer.flags & purpose) != 0;
}

bool ZVTPKCS11Token::offersRandom() const {
    return d_options.mechDirect || d_sessions->hasRandomGenerator();
}

std::unique_ptr<ZVTPKCS11Manager> ZVTPKCS11Manager::connectPKCS11(const ZVTString& path, ZVTPKCS11Options options) {
    return std::make_unique<ZVTPKCS11Manager>(std::make_shared<ZVTPKCS11Driver>(path), options);
}

ZVTPKCS11Manager::Description ZVTPKCS11Manager::describe() const {
    CK_INFO driver{};
    checkDriver(d_driver->functions()->C_GetInfo(&driver), "C_GetInfo");
    return {std::to_string(driver.libraryVersion.major) + '.' + std::to_string(driver.libraryVersion.minor), unpadded(driver.libraryDescription),
            unpadded(driver.manufacturerID)};
}

std::vector<ZVTPKCS11Manager::SlotId> ZVTPKCS11Manager::getSlots() const {
    return d_driver->getSlots();
}

std::shared_ptr<ZVTPKCS11Token> ZVTPKCS11Manager::getToken(SlotId slot) {
    std::shared_ptr<ZVTPKCS11SessionPool> sessions = ZVTPKCS11SessionPool::forTokenIn(slot, d_driver);
    const std::scoped_lock lock(d_lock);
    std::shared_ptr<ZVTPKCS11Token>& token = d_tokens[slot];
    // If the slot now has another pool, the stored token is replaced, and its remembered flags go
    // with it. Callers that still hold the old token keep it alive.
    if (!token || &token->getSessions() != sessions.get())
        token = std::make_shared<ZVTPKCS11Token>(std::move(sessions), d_options);
    return token;
}
