/*
 * Turns the numbers used on the wire into fresh codec objects. One switch picks the codec for a
 * handshake body by message type, the other picks the codec for an extension, where the same
 * number can need a different layout depending on the message that carries it. Both hand ownership
 * to the caller. Once a body is decoded, a third function finds the extension lists inside it, so
 * a caller can walk the extensions and ask for the codec of each one.
 */
#pragma once

#include <memory>

#include "codec/tls13/messages.h"

// The codec for the body of a handshake message, and the one for an extension in it; null where there is none.

inline std::unique_ptr<zvtsslDissector> bodyCodec(unsigned messageType) {
    switch (messageType) {
        case 1:
            return std::make_unique<TLSV13ClientHello>();
        case 2:
            return std::make_unique<TLSV13ServerHello>();
        case 4:
            return std::make_unique<TLSV13NewSessionTicket>();
        case 8:
            return std::make_unique<TLSV13EncryptedExtensions>();
        case 11:
            return std::make_unique<TLSV13Certificate>();
        case 13:
            return std::make_unique<TLSV13CertificateRequest>();
        case 15:
            return std::make_unique<TLSV13CertificateVerify>();
        case 20:
            return std::make_unique<TLSV13Finished>();
        case 24:
            return std::make_unique<TLSV13KeyUpdate>();
        default:
            return nullptr;
    }
}

// The message type matters for four numbers only: 5 asks for message type 11, while 41, 43 and 51
// ask for type 1. The retry flag matters for 51 alone. So 51 in message type 2 gives the
// HelloRetryRequest form with retry set and the ServerHello form without it.
inline std::unique_ptr<zvtsslDissector> extensionCodec(unsigned type, unsigned messageType, bool retry) {
    const bool offer = messageType == 1;
    switch (type) {
        case 0:
            return std::make_unique<TLSV13Extension_SNI>();
        case 5:
            if (messageType == 11)
                return std::make_unique<TLSV13Extension_StatusRequest_CertificateEntry>();
            return std::make_unique<SSLV3Extension_CSR>();
        case 10:
            return std::make_unique<TLSV13Extension_Supported_Groups>();
        case 13:
            return std::make_unique<TLSV13Extension_Signature_Schemes>();
        case 16:
            return std::make_unique<SSLV3Extension_ALPN>();
        case 41:
            if (offer)
                return std::make_unique<TLSV13Extension_PreSharedKey_ClientHello>();
            return std::make_unique<TLSV13Extension_PreSharedKey_ServerHello>();
        case 43:
            if (offer)
                return std::make_unique<TLSV13Extension_SupportedVersions_ClientHello>();
            return std::make_unique<TLSV13Extension_SupportedVersions_ServerHello>();
        case 44:
            return std::make_unique<TLSV13Extension_Cookie>();
        case 45:
            return std::make_unique<TLSV13Extension_PSKKeyExchangeMode>();
        case 47:
            return std::make_unique<TLSV13Extension_CertificateAuthorities>();
        case 49:
            return std::make_unique<TLSV13Extension_PostHandshakeAuth>();
        case 50:
            return std::make_unique<TLSV13Extension_Signature_Schemes_Certificate>();
        case 51:
            if (offer)
                return std::make_unique<TLSV13Extension_KeyShare_ClientHello>();
            // Tested after the offer, so message type 1 gets the ClientHello form even when retry
            // is set.
            if (retry)
                return std::make_unique<TLSV13Extension_KeyShare_HelloRetryRequest>();
            return std::make_unique<TLSV13Extension_KeyShare_ServerHello>();
        case 0x9A9A:
            return std::make_unique<TLSV13Extension_PQCKeyShare>();
        default:
            return nullptr;
    }
}

// All extension lists of a decoded message.
inline std::vector<TLSV13ExtensionList*> extensionLists(zvtsslDissector& body) {
    // The pointers lead into body itself, so they must not be used after it is gone. A body that
    // matches none of the casts gives an empty vector.
    std::vector<TLSV13ExtensionList*> lists;
    // The cast also matches classes derived from TLSV13HelloExtensions, so those need no branch of
    // their own. A Certificate differs from the rest: it gives one list for each entry, in order,
    // and none if it has no entries.
    if (auto* block = dynamic_cast<TLSV13HelloExtensions*>(&body))
        lists.push_back(&block->list);
    else if (auto* clientHello = dynamic_cast<TLSV13ClientHello*>(&body))
        lists.push_back(&clientHello->extensions.list);
    else if (auto* serverHello = dynamic_cast<TLSV13ServerHello*>(&body))
        lists.push_back(&serverHello->extensions.list);
    else if (auto* ticket = dynamic_cast<TLSV13NewSessionTicket*>(&body))
        lists.push_back(&ticket->extensions.list);
    else if (auto* request = dynamic_cast<TLSV13CertificateRequest*>(&body))
        lists.push_back(&request->extensions.list);
    else if (auto* certificate = dynamic_cast<TLSV13Certificate*>(&body))
        for (unsigned i = 0; i < certificate->certificate_entries.list.count(); ++i)
            lists.push_back(&certificate->certificate_entries.list.at(i).extensions.list);
    return lists;
}
