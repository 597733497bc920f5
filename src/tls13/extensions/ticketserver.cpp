// psk_key_exchange_modes and pre_shared_key on a server: a ticket restores the session for which it was issued.
//
// Anybody who has seen a ticket on the wire can send it again, but only its owner can compute a binder for a new hello. So until a binder has been
// verified, all changes are made to a separate session.

#include <algorithm>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/resumable.h"
#include "handshake/hello.h"
#include "handshake/suites.h"
#include "session/sessioncache.h"
#include "session/sessionrecord.h"
#include "state/context.h"
#include "state/environment/sessions.h"
#include "tls13/extensions/processors.h"
#include "tls13/keys/cryptoprocessor.h"

// A client has only a few tickets for us. Each try may call the application's cache, and an attacker can invent a thousand tickets.
constexpr std::size_t mostTriedTickets = 8;

void tls13ClientHelloPSKKeyExchangeMode::decode(TLSV13SingleExtension& extension) {
    const auto offer = read<TLSV13Extension_PSKKeyExchangeMode>(extension);
    if (offer.modes.empty())
        throwError<ZVTSSLException>(Code::wrongState, "no modes");
    owner.getHellos().isTicketWithKeyExchange =
        std::ranges::any_of(offer.modes, [](const auto& mode) { return mode.get() == PskMode::withKeyExchange; });
    present = true;
}

// With forward secrecy, a ticket names a session in the cache; otherwise it contains the session.
bool tls13ClientHelloPreSharedKey::findSession(TLSV13ServerSideNewSessionTicket& ticket, ZvtSSLSession& found) const {
    if (!environment().sessions->ticketForwardSecrecy)
        return decodeSessionRecord(ticket.sessionData.getValue(), found);
    if (engine.context->sidCacheManager->Find(found))
        return true;
    traceMessage("Not found in cache");
    return false;
}

bool tls13ClientHelloPreSharedKey::isSuiteOffered(const ZvtSSLSession& found) const {
    const std::uint32_t suite = getSessionSuite(found);
    return GetIsV3CipherIncluded(suite, owner.getHellos().clientHello.cipher_suites.getValue()) &&
           (owner.getHellos().firstClientHello.extensions.list.empty() || suite == engine.negotiatedCipher);  // named in the HelloRetryRequest
}

bool tls13ClientHelloPreSharedKey::tryIdentity(ZVTASNCBuffer identity, unsigned index) {
    EnvironmentHandle& server = environment();
    TLSV13ServerSideNewSessionTicket ticket(server.sessions->ticketKeys, server.sessions->ticketForwardSecrecy,
                                            owner.d_cryptoProcessor->algorithmFactory);
    zvtsslData sealed(identity);
    ticket.decode(sealed);
    ticket.trace();

    ZvtSSLSession found = *engine.session;
    if (server.sessions->ticketForwardSecrecy) {
        found.sessionId = ticket.sessionData.getValue();
        found.rehash();
        found.majorVersion = 3;
    }
    const auto hold = engine.context->sidCacheManager->hold(found);  // with ticketNoReuse, only one connection can take the secret
    if (!findSession(ticket, found) || !mayResumeFromTicket(engine, found) || !isSuiteOffered(found))
        return false;
    TLSV13MasterSecrets secrets;
    secrets.decode(found.masterSecret);
    ZVTBuffer secret = SSLSessionData::secret();
    if (secrets.takeSecret(secret, ticket.ticketNonce) < 0) {
        traceMessage("Secret not found in cache");
        return false;
    }
    owner.createCryptoProcessor(getSessionSuite(found));
    tls13CryptoKeySchedule& schedule = owner.d_cryptoProcessor->keySchedule;
    const auto isBoundWith = [&](const ZVTBuffer& clientNonce) {
        schedule.makeEarlySecrets(schedule.makeTicketPSK(clientNonce, secret));
        return owner.d_cryptoProcessor->binderVerify(owner.getHellos().receivedClientHello, index, true);
    };
    ZVTBuffer wholeNonce;  // the nonce that an older server with the same key has sent to its client
    ticket.ticketNonce.getBytes(wholeNonce);
    if (!isBoundWith(ticket.getClientNonce()) && !isBoundWith(wholeNonce)) {
        traceMessage("binderVerify failed");
        return false;
    }
    traceMessage("binderVerify good");

    found.newSession = false;
    if (server.sessions->ticketNoReuse) {  // removes the secret for all connections
        found.masterSecret = secrets.encode();
        if (server.sessions->ticketForwardSecrecy)
            engine.context->sidCacheManager->Replace(found);
    }
    if (owner.d_serverNameMatched)
        found.serverNameAcknowledged = engine.session->serverNameAcknowledged;
    owner.getHellos().sessionBeforeTicket = std::make_unique<ZvtSSLSession>(std::move(*engine.session));
    *engine.session = std::move(found);
    owner.d_selectedIdentity = static_cast<std::uint16_t>(index);
    return true;
}

void tls13ClientHelloPreSharedKey::decode(TLSV13SingleExtension& extension) {
    const auto offer = read<TLSV13Extension_PreSharedKey_ClientHello>(extension);
    if (offer.identities.empty())
        throwError<ZVTSSLException>(Code::wrongState, "no identities");
    present = true;
    const std::shared_ptr<tls13CryptoProcessor> processorBefore = owner.d_cryptoProcessor;
    for (unsigned i = 0; i < std::min(offer.identities.size(), mostTriedTickets); ++i) {
        try {
            if (tryIdentity(offer.identities[i].identity.getValue(), i))
                return;
        } catch (const std::bad_alloc&) {
            throw;
        } catch (const std::exception& failure) {  // treated as if there were no ticket
            const auto* const signal = dynamic_cast<const ZVTSSLException*>(&failure);
            if (signal != nullptr && signal->getError() == Code::alertQueued)
                throw;
            traceMessage("binderVerify failed");
            traceMessage(failure.what(), ZVTTraceMask::failure);
        }
    }
    owner.d_cryptoProcessor = processorBefore;  // has the chosen suite, without a ticket's secrets
}

void tls13ClientHelloPreSharedKey::forgetFirstHello() {
    if (!owner.getHellos().sessionBeforeTicket)
        return;
    *engine.session = std::move(*owner.getHellos().sessionBeforeTicket);
    owner.getHellos().sessionBeforeTicket.reset();
    engine.session->newSession = true;
    setSessionSuite(*engine.session, engine.negotiatedCipher);
    owner.createCryptoProcessor(engine.negotiatedCipher);
}

void tls13ServerHelloPreSharedKey::encode(TLSV13SingleExtension& extension) {
    if (engine.session->newSession) {
        traceMessage("not resuming");
        return;
    }
    TLSV13Extension_PreSharedKey_ServerHello answer;
    answer.selected_identity.set(owner.d_selectedIdentity);
    write(extension, answer);
}
