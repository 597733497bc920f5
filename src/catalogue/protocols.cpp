#include "catalogue/protocols.h"

#include "catalogue/tables.h"

static constexpr std::string_view protocolNames[] = {"h2", "stun.nat-discovery", "stun.turn", "http/1.1", "spdy/1", "spdy/2", "spdy/3"};

ZVTAPIList_ALPN::ZVTAPIList_ALPN() : ZVTAPIList(protocolNames, "invalid alpn protocol") {}

// Next protocol negotiation, the predecessor of ALPN, only has the web protocols before HTTP/2.
ZVTAPIList_NPN::ZVTAPIList_NPN() : ZVTAPIList(std::span(protocolNames).subspan(3), "invalid npn protocol") {}

void ZVTAPIList::setAPIList(const NameList& list) {
    if (!isSelectionOf(d_allowed, list))
        throwError<zvtsslAPIListException>(ZVTError::badArgument, d_refusal);
    d_list = list;
}
