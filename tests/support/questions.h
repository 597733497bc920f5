#pragma once

#include <ostream>
#include <string>

#include "zvtssl.h"

// Every question that an application can ask about its peer. If a getter refuses to answer, the value stays empty.
struct Answers {
    std::string certificate, chain, matchedName, sessionId, ticketId, serverName, protocol, nextProtocol, suite;
    bool isResumed = false;

    Answers() = default;
    explicit Answers(void* soc) {
        const auto ask = [soc](int id) {
            const char* text = nullptr;
            int length = 0;
            const bool isTold = zvt_attribute_get_buffer(soc, id, &text, &length) == 0 && text != nullptr;
            return isTold ? std::string(text, static_cast<std::size_t>(length)) : std::string();
        };
        chain = ask(ZVT_PEER_CERT_CHAIN);
        matchedName = ask(ZVT_HOST_MATCHED_ID);
        sessionId = ask(ZVT_SID_VALUE);
        ticketId = ask(ZVT_SSL_EXTN_SESSIONTICKET_ID);
        serverName = ask(ZVT_SSL_EXTN_SERVERNAME);
        protocol = ask(ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL);
        nextProtocol = ask(ZVT_SSL_EXTN_SELECTED_PROTOCOL);
        suite = ask(ZVT_CONNECT_CIPHER_SPEC_EX);
        int first = 0;
        isResumed = zvt_attribute_get_enum(soc, ZVT_SID_FIRST, &first) == 0 && first == ZVT_SID_NOT_FIRST;

        cms_cert_data_elem_t* elements = nullptr;
        int count = 0;
        zvt_attribute_get_cert_info(soc, ZVT_CERT_INFO_PEER, &elements, &count);
        for (int i = 0; i < count; ++i) {
            if (elements[i].id == CERT_INFO_DER)
                certificate.assign(reinterpret_cast<const char*>(elements[i].value), elements[i].length);
        }
    }

    bool operator==(const Answers&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Answers& told) {
        return out << "certificate of " << told.certificate.size() << ", chain of " << told.chain.size() << ", matched '" << told.matchedName
                   << "', session '" << told.sessionId << "', ticket '" << told.ticketId << "', server '" << told.serverName << "', protocols '"
                   << told.protocol << "' '" << told.nextProtocol << "', " << told.suite << (told.isResumed ? ", resumed" : "");
    }
};
