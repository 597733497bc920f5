// Signature algorithms, groups and application protocols: the configured lists, the names to choose from, and what a connection chose.

#include "attribute/buffers.h"
#include "attribute/tables.h"
#include "state/handle.h"

namespace {

// Converts between the texts of the application and the configured lists of signature algorithms,
// groups and protocols, and reports what a connection selected. Setters parse the text into names
// and pass them to the list that their template argument selects; getters return that list's own
// text form. The selected protocols come from the peer record instead and cannot be set. The table
// at the end pairs these functions with the attribute ids.
NameList parse(const BufferValue& value) {
    NameList names;
    NameTexts::parse(ZVTConstString(value.text()), names);
    return names;
}

// Serves all signature lists, both offered and allowed ones. An empty value is refused and leaves
// the list unchanged.
template <auto list>
int setSignatures(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    at<list>(target).setSigAlgString(parse(value));
    return ZVT_OK;
}
template <auto list>
int getNames(Target& target, BufferAnswer& answer) {
    answer.keep(at<list>(target).getAPIBuffer());
    return ZVT_OK;
}

template <auto list>
int setGroups(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    at<list>(target).setNamedGroupString(parse(value));
    return ZVT_OK;
}

template <auto list>
int setProtocols(Target& target, const BufferValue& value) {
    auto& protocols = at<list>(target);
    const NameList names = parse(value);
    // Here a value without names is valid and switches the list off, unlike for signatures and
    // groups, which refuse an empty value.
    if (names.empty())
        protocols.clear();
    else
        protocols.setAPIList(names);
    return ZVT_OK;
}
template <auto list>
int getProtocols(Target& target, BufferAnswer& answer) {
    answer.keep(at<list>(target).getAPIBuffer());
    return ZVT_OK;
}

template <void (*fill)(SigAlgNameList&)>
int getAllowed(Target&, BufferAnswer& answer) {
    // Built once per `fill` function, on first use, and kept until the program ends. That is why
    // the answer can refer to it without a copy.
    static const ZVTString text = [] {
        SigAlgNameList names;
        fill(names);
        ZVTString joined;
        NameTexts::unparse(joined, names);
        return joined;
    }();
    answer.refer(text);
    return ZVT_OK;
}

// If no protocol was selected, the answer stays untouched and the call still succeeds.
template <std::optional<ZVTBuffer> PeerRecord::*protocol>
int getSelected(const SSLHandle& engine, BufferAnswer& answer) {
    if (const std::optional<ZVTBuffer>& name = getReportedPeer(engine).*protocol)
        answer.keep(*name);
    return ZVT_OK;
}

// The setter and getter of a row name their list separately, so a new row must give the same
// member in both.
constexpr auto listTable = sortedById(std::to_array<BufferAttribute>({
    {NAMED(ZVT_SSL_EXTN_SIGALG), E, E, setSignatures<&Algorithms::sigAlgList>, getNames<&Algorithms::sigAlgList>},
    {NAMED(ZVT_SSL_EXTN_SIGALG_ALLOWED), E, E, setSignatures<&Algorithms::sigAlgAllowedList>, getNames<&Algorithms::sigAlgAllowedList>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME), E, E, setSignatures<&Algorithms::sigSchemes>, getNames<&Algorithms::sigSchemes>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED), E, E, setSignatures<&Algorithms::sigSchemesAllowed>, getNames<&Algorithms::sigSchemesAllowed>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_CERT), E, E, setSignatures<&Algorithms::sigSchemesCert>, getNames<&Algorithms::sigSchemesCert>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED), E, E, setSignatures<&Algorithms::sigSchemesCertAllowed>,
     getNames<&Algorithms::sigSchemesCertAllowed>},
    {NAMED(ZVT_ALLOWED_SIGALG), none, E, nullptr, getAllowed<ZVTSigAlgList::setAllowed>},
    {NAMED(ZVT_ALLOWED_SIG_SCHEME), none, E, nullptr, getAllowed<ZVTTLSV13SignatureSchemeList::setAllowed>},

    {NAMED(ZVT_TLS_EXTN_SUPPORTED_GROUPS), E, E, setGroups<&Algorithms::supportedGroups>, getNames<&Algorithms::supportedGroups>},
    {NAMED(ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED), E, E, setGroups<&Algorithms::supportedGroupsAllowed>,
     getNames<&Algorithms::supportedGroupsAllowed>},

    {NAMED(ZVT_SSL_EXTN_ALPN), EC, EC, setProtocols<&Soc::alpnList>, getProtocols<&Soc::alpnList>},
    {NAMED(ZVT_SSL_EXTN_NEXT_PROTOCOL_NEGOTIATION), EC, EC, setProtocols<&Soc::npnList>, getProtocols<&Soc::npnList>},
    {NAMED(ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL), none, C, nullptr, fromEngine<getSelected<&PeerRecord::alpnProtocol>>},
    {NAMED(ZVT_SSL_EXTN_SELECTED_PROTOCOL), none, C, nullptr, fromEngine<getSelected<&PeerRecord::nextProtocol>>},
}));

}  // namespace

const BufferAttribute* findListBuffer(int id) {
    return findById(listTable, id);
}
