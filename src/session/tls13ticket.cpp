/*
 * Keeps the resumption secrets of a server and the tickets of a client, and seals and opens the
 * tickets that a TLS 1.3 server issues. A sealed ticket is the 12-byte nonce in clear, followed by
 * the AES-GCM output over the encoded fields. The last word of that same nonce identifies the
 * secret in the server's list, so a decoded ticket leads back to its secret. With forward secrecy
 * the fields are written and read unencrypted, and TicketKeys is not used.
 */
#include "session/tls13ticket.h"

#include <stdexcept>

#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"

std::uint32_t TLSV13MasterSecrets::getSecretId(const zvtsslDissector_96Bits& nonce) {
    std::uint32_t high, middle, low;
    nonce.get(high, middle, low);
    return low;
}

unsigned TLSV13MasterSecrets::addSecret(const ZVTBuffer& secret, const zvtsslDissector_96Bits& nonce) {
    hsSessionSecrets entry;
    entry.secretId.set(getSecretId(nonce));
    entry.secret.setValue(secret);
    entry.secret.value.setSensitiveData();
    return add(std::move(entry));
}

// Compares only the last word of the nonce. If several entries share it, the oldest is found; if
// none matches, `secret` is not changed.
int TLSV13MasterSecrets::findSecret(ZVTBuffer& secret, const zvtsslDissector_96Bits& nonce) const {
    for (std::size_t i = 0; i < entries.size(); ++i) {
        if (entries[i].secretId.get() == getSecretId(nonce)) {
            secret = entries[i].secret.getValue();
            return static_cast<int>(i);
        }
    }
    return -1;
}

int TLSV13MasterSecrets::takeSecret(ZVTBuffer& secret, const zvtsslDissector_96Bits& nonce) {
    const int found = findSecret(secret, nonce);
    if (found >= 0)
        entries.erase(entries.begin() + found);
    return found;
}

unsigned TLSV13ClientSideNewSessionTicket::takeFirstTicket(hsSessionTicket& ticket) {
    // `at` throws for an empty list before anything is changed.
    ticket = std::move(entries.at(0));
    entries.erase(entries.begin());
    return static_cast<unsigned>(entries.size());
}

namespace {

constexpr unsigned keyNameLength = 32, ivLength = 12;

// GCM authenticates this data but does not put it into the ticket. The key name is therefore not
// sent, yet a ticket sealed under another name does not open, even with the same key.
ZVTBuffer additionalData(const ZVTBuffer& name, ZVTASNCBuffer iv) {
    ZVTBuffer data = name;
    data.append(iv);
    return data;
}

}  // namespace

void TLSV13ServerSideNewSessionTicket::encode(zvtsslData& out) {
    if (d_forwardSecrecy) {
        Plain::encode(out);
        return;
    }
    out.clear();
    const auto keys = d_keys.forSealing(keyNameLength, d_factory);
    if (!keys)
        return;
    zvtsslData plain;
    plain.setSensitiveData();
    Plain::encode(plain);
    ZVTBuffer iv;
    // `ticketNonce` must be new for each ticket under a key, because a repeated IV breaks both the
    // secrecy and the authentication of GCM. TicketKeys::nextNonce provides such values.
    ticketNonce.getBytes(iv);
    out.append(iv);
    out.append(
        ZVTKRYUtility::encryptData_AESGCM(TicketKeys::Keys::cipherKey(keys->key), iv, additionalData(keys->name, iv), plain.getBuffer(), d_factory));
}

// Returns false for a failed decryption as well as for unreadable content, instead of throwing, so
// that tryEach can go on to the previous key.
bool TLSV13ServerSideNewSessionTicket::open(const ZVTBuffer& key, const ZVTBuffer& name, ZVTASNCBuffer sealed) {
    if (sealed.getLength() < ivLength)
        return false;
    const ZVTASNCBuffer iv = sealed.sub(0, ivLength);
    try {
        zvtsslData plain(ZVTKRYUtility::decryptData_AESGCM(TicketKeys::Keys::cipherKey(key), iv, additionalData(name, iv),
                                                           sealed.sub(ivLength, sealed.getLength() - ivLength), d_factory));
        Plain::decode(plain);
        return true;
    } catch (const ZVTException&) {
        return false;
    }
}

void TLSV13ServerSideNewSessionTicket::decode(zvtsslData& in) {
    if (d_forwardSecrecy) {
        try {
            Plain::decode(in);
        } catch (const zvtsslDissectorException&) {
            // Passed on unchanged; without this handler, the next one could replace it by
            // badMessage.
            throw;
        } catch (const ZVTException&) {
            throwError<ZVTSSLException>(Code::badMessage, "bad ticket");
        }
        return;
    }
    const TicketKeys::Keys keys = d_keys.forOpening();
    if (keys.expired)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "sessionticketKey Expired");
    const ZVTASNCBuffer sealed = in.getBuffer();
    if (!sealed.empty() && !keys.tryEach([&](const ZVTBuffer& key) { return open(key, keys.name, sealed); }))
        throwError<ZVTSSLException>(Code::cryptoFailed, "bad ticket");
}

ZVTBuffer TLSV13ServerSideNewSessionTicket::getClientNonce() const {
    constexpr unsigned length = 8;
    ZVTBuffer whole;
    ticketNonce.getBytes(whole);
    // Of the 12 bytes, these are bytes 4 to 11, which include the word that nextNonce counts up.
    return ZVTBuffer(ZVTASNCBuffer(whole).sub(whole.getLength() - length, length));  // the end differs from ticket to ticket
}

void TLSV13ServerSideNewSessionTicket::trace() const {
    traceMessage([&](std::ostream& out) {
        out << "serverTicket\nissued " << issuedSeconds.get() << '.' << issuedMilliseconds.get() << ", session bytes " << sessionData.length
            << ", secret " << TLSV13MasterSecrets::getSecretId(ticketNonce);
    });
}
