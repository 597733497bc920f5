// Signature algorithms, groups and application protocols: the configured lists, the names to choose from, and what a connection chose.

#include "attribute/buffers.h"
#include "attribute/tables.h"
#include "state/handle.h"

namespace {

NameList parse(const BufferValue& value) {
    NameList names;
    NameTexts::parse(ZVTConstString(value.text()), names);
    return names;
}

template <auto list>
int setSignatures(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    ((*target.environment).*list).setSigAlgString(parse(value));
    return ZVT_OK;
}
template <auto list>
int getNames(Target& target, BufferAnswer& answer) {
    answer.keep(((*target.environment).*list).getAPIBuffer());
    return ZVT_OK;
}

template <ZVTTLSV13SupportedGroupsList Env::*list>
int setGroups(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    ((*target.environment).*list).setNamedGroupString(parse(value));
    return ZVT_OK;
}

template <auto list>
int setProtocols(Target& target, const BufferValue& value) {
    auto& protocols = target.settings().*list;
    const NameList names = parse(value);
    if (names.empty())
        protocols.clear();
    else
        protocols.setAPIList(names);
    return ZVT_OK;
}
template <auto list>
int getProtocols(Target& target, BufferAnswer& answer) {
    answer.keep((target.settings().*list).getAPIBuffer());
    return ZVT_OK;
}

template <void (*fill)(SigAlgNameList&)>
int getAllowed(Target&, BufferAnswer& answer) {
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

template <std::optional<ZVTBuffer> PeerRecord::*protocol>
int getSelected(const SSLHandle& engine, BufferAnswer& answer) {
    if (const std::optional<ZVTBuffer>& name = getReportedPeer(engine).*protocol)
        answer.keep(*name);
    return ZVT_OK;
}

constexpr auto listTable = sortedById(std::to_array<BufferAttribute>({
    {NAMED(ZVT_SSL_EXTN_SIGALG), E, E, setSignatures<&Env::sigAlgList>, getNames<&Env::sigAlgList>},
    {NAMED(ZVT_SSL_EXTN_SIGALG_ALLOWED), E, E, setSignatures<&Env::sigAlgAllowedList>, getNames<&Env::sigAlgAllowedList>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME), E, E, setSignatures<&Env::sigSchemes>, getNames<&Env::sigSchemes>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED), E, E, setSignatures<&Env::sigSchemesAllowed>, getNames<&Env::sigSchemesAllowed>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_CERT), E, E, setSignatures<&Env::sigSchemesCert>, getNames<&Env::sigSchemesCert>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED), E, E, setSignatures<&Env::sigSchemesCertAllowed>, getNames<&Env::sigSchemesCertAllowed>},
    {NAMED(ZVT_ALLOWED_SIGALG), none, E, nullptr, getAllowed<ZVTSigAlgList::setAllowed>},
    {NAMED(ZVT_ALLOWED_SIG_SCHEME), none, E, nullptr, getAllowed<ZVTTLSV13SignatureSchemeList::setAllowed>},

    {NAMED(ZVT_TLS_EXTN_SUPPORTED_GROUPS), E, E, setGroups<&Env::supportedGroups>, getNames<&Env::supportedGroups>},
    {NAMED(ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED), E, E, setGroups<&Env::supportedGroupsAllowed>, getNames<&Env::supportedGroupsAllowed>},

    {NAMED(ZVT_SSL_EXTN_ALPN), EC, EC, setProtocols<&SecureSocSettings::alpnList>, getProtocols<&SecureSocSettings::alpnList>},
    {NAMED(ZVT_SSL_EXTN_NEXT_PROTOCOL_NEGOTIATION), EC, EC, setProtocols<&SecureSocSettings::npnList>, getProtocols<&SecureSocSettings::npnList>},
    {NAMED(ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL), none, C, nullptr, fromEngine<getSelected<&PeerRecord::alpnProtocol>>},
    {NAMED(ZVT_SSL_EXTN_SELECTED_PROTOCOL), none, C, nullptr, fromEngine<getSelected<&PeerRecord::nextProtocol>>},
}));

}  // namespace

const BufferAttribute* findListBuffer(int id) {
    return findById(listTable, id);
}
