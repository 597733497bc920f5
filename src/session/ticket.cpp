/*
 * Turns a session into an encrypted, authenticated ticket and back, so that the ticket itself
 * carries the state. Sealing encrypts the session record with AES-CBC, then computes an HMAC over
 * the encoded ticket; opening checks the HMAC first, then decrypts and parses. The keys come from
 * TicketKeys as a copy, so the cryptography runs without its lock. Two free functions tell a bare
 * ticket from a whole message body, which decides how input is read and what a client presents.
 */
#include "session/ticket.h"

#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "session/sessionrecord.h"

namespace {

constexpr unsigned bodyHeader = 6;  // lifetime hint and ticket length
constexpr unsigned ticketKeyNameLength = 16;

}  // namespace

sslNewSessionTicket::sslNewSessionTicket(TicketKeys& keys, ZvtSSLSession& session, const ZVTKRYAlgorithmFactory* factory)
    : d_keys(keys), d_session(session), d_factory(factory) {}

// Covers what encodeForMac writes from the current `ticket`, so encode must set the name, IV and
// encrypted state before it calls this.
ZVTBuffer sslNewSessionTicket::mac(const ZVTBuffer& key) {
    zvtsslData input;
    ticket.encodeForMac(input);
    return ZVTKRYUtility::hmacData_SHA256(TicketKeys::Keys::macKey(key), input.getBuffer(), d_factory);
}

void sslNewSessionTicket::encode(zvtsslData& out) {
    TraceFunctionGuard trace(ZVTTraceMask::library, "sslNewSessionTicket::encode");
    const auto keys = d_keys.forSealing(ticketKeyNameLength, d_factory);
    out.clear();
    if (!keys)
        return;
    const ZVTBuffer iv = ZVTKRYUtility::generateRandomData(16, d_factory);
    const ZVTBuffer state = ZVTKRYUtility::encryptData_AESCBC(TicketKeys::Keys::cipherKey(keys->key), iv, encodeSessionRecord(d_session), d_factory);
    ticket.setKeyName(keys->name);
    ticket.iv.setValue(iv);
    ticket.encrypted_state.setValue(state);
    ticket.mac.setValue(mac(keys->key));
    lifetime_hint.set(static_cast<std::uint32_t>(keys->lifetime));
    zvtNewSessionTicket::encode(out);
}

bool sslNewSessionTicket::open(const ZVTBuffer& key) {
    // Checked before decryption, so altered bytes are refused here and never reach the CBC padding
    // check.
    if (!equalInConstantTime(mac(key), ticket.mac.getValue()))
        return false;
    const ZVTBuffer record =
        ZVTKRYUtility::decryptData_AESCBC(TicketKeys::Keys::cipherKey(key), ticket.iv.getValue(), ticket.encrypted_state.getValue(), d_factory);
    // Decoded into a separate session, so that a bad record leaves `d_session` as it was.
    ZvtSSLSession opened(true, ticket.key_name.getValue());
    if (!decodeSessionRecord(record, opened))
        return false;
    d_session = std::move(opened);
    return true;
}

void sslNewSessionTicket::decode(zvtsslData& in) {
    TraceFunctionGuard trace(ZVTTraceMask::library, "sslNewSessionTicket::decode");
    const auto refuse = [](const char* why) { throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, why); };

    if (isBareTicket(ZVTASNCBuffer(in.getBoundsCheckedPointer(in.getRemaining()), in.getRemaining())))
        ticket.decode(in);
    else
        zvtNewSessionTicket::decode(in);

    const TicketKeys::Keys keys = d_keys.forOpening();
    if (!ticket.matchesKeyName(keys.name))
        refuse("wrong sessionticketName");
    if (keys.expired)
        refuse("sessionticketKey Expired");
    if (ticket.encrypted_state.getValue().empty())
        refuse("wrong length");
    if (!keys.tryEach([this](const ZVTBuffer& key) { return open(key); }))
        refuse("wrong length");
}

// A whole body starts with its lifetime instead: 300 seconds are the bytes 0, 0, 1, 44, so its
// first byte is 0, and it is not mistaken for a bare ticket.
bool isBareTicket(ZVTASNCBuffer bytes) {
    static constexpr unsigned char versionAndIvLength[] = {0, 0, 0, 1, 16};
    return bytes.getLength() > 20 && bytes[0] == 15 && bytes.sub(16, 5) == ZVTASNCBuffer(versionAndIvLength, 5);
}

ZVTASNCBuffer ticketToPresent(ZVTASNCBuffer storedBody) {
    if (storedBody.getLength() <= bodyHeader)
        return {};
    const ZVTASNCBuffer bare = storedBody.sub(bodyHeader, storedBody.getLength() - bodyHeader);
    return isBareTicket(bare) ? storedBody : bare;
}
