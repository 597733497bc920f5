// What a TLS 1.3 handshake has agreed on. Other connections return "NONE" or, for the peer's groups, a single NUL.

#include "attribute/buffers.h"
#include "attribute/tables.h"
#include "codec/numbers.h"
#include "engine/protocolmanager.h"
#include "tls13/protocol.h"

namespace {

constexpr const char* noName = "NONE";

// Null if no protocol is in use or if it is not TLS 1.3, as dynamic_cast also passes a null
// pointer through. The result does not own the processor: the local shared_ptr ends with this
// call, so use the pointer only while something else keeps the protocol alive.
const tls13ProtocolProcessor* getProcessor(const SSLHandle& engine) {
    const std::shared_ptr<SSLProtocol> protocol = getProtocolInUse(engine);
    const auto* const newest = dynamic_cast<const TLSV13Protocol*>(protocol.get());
    return newest != nullptr ? &newest->getProcessor() : nullptr;
}

int getPeerGroups(const SSLHandle& engine, BufferAnswer& answer) {
    const tls13ProtocolProcessor* const processor = getProcessor(engine);
    if (processor == nullptr) {
        answer.keep(ZVTBuffer(1, ""));  // old callers expect this single zero byte
        return ZVT_OK;
    }
    answer.keep(processor->d_peerSupportedGroups.getAPIBuffer());
    return ZVT_OK;
}

int getGroupUsed(const SSLHandle& engine, BufferAnswer& answer) {
    const tls13ProtocolProcessor* const processor = getProcessor(engine);
    // A missing processor and a handshake without a named group both end as noGroup, so one test
    // below covers both.
    const std::uint32_t group = processor != nullptr ? processor->d_keyExchange.getNamedGroup() : NamedGroup::noGroup;
    answer.keep(group != NamedGroup::noGroup ? ZVTTLSV13SupportedGroupsList::getNamedGroup(group).substr(0) : ZVTString(noName));
    return ZVT_OK;
}

// One body serves both scheme attributes: the template argument selects the processor's field to
// read. A code of 0, also used when there is no processor, gives "NONE".
template <std::int32_t tls13ProtocolProcessor::*scheme>
int getScheme(const SSLHandle& engine, BufferAnswer& answer) {
    const tls13ProtocolProcessor* const processor = getProcessor(engine);
    const auto code = static_cast<std::uint32_t>(processor != nullptr ? processor->*scheme : 0);
    answer.keep(code != 0 ? ZVTTLSV13SignatureSchemeList::getAPIBuffer(code).substr(0) : ZVTString(noName));
    return ZVT_OK;
}

// Rows may be written in any order, since sortedById orders them at compile time. The binary
// search in findTLS13Buffer depends on that order.
constexpr auto tls13Table = sortedById(std::to_array<BufferAttribute>({
    {NAMED(ZVT_TLS_EXTN_PEER_SUPPORTED_GROUPS), none, C, nullptr, fromEngine<getPeerGroups>},
    {NAMED(ZVT_TLS_EXTN_SUPPORTED_GROUP_USED), none, C, nullptr, fromEngine<getGroupUsed>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_USED), none, C, nullptr, fromEngine<getScheme<&tls13ProtocolProcessor::d_signatureSchemeUsed>>},
    {NAMED(ZVT_TLS_EXTN_SIG_SCHEME_PEER_USED), none, C, nullptr, fromEngine<getScheme<&tls13ProtocolProcessor::d_peerSignatureSchemeUsed>>},
}));

}  // namespace

// Null if the id is not one of this table's attributes.
const BufferAttribute* findTLS13Buffer(int id) {
    return findById(tls13Table, id);
}
