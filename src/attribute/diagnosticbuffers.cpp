// Information about the library, its caches, and a connection's handshake and chain checks.

#include <set>

#include "attribute/buffers.h"
#include "attribute/tables.h"
#include "cms/base/trace.h"
#include "cms/revocation/responders.h"
#include "codec/display/tls13transcript.h"
#include "codec/display/transcript.h"
#include "codec/dtls/messages.h"
#include "codec/numbers.h"
#include "engine/protocolmanager.h"
#include "state/context.h"
#include "state/states.h"
#include "state/validation.h"

namespace {

// An empty text stores nothing, so the application sees null and 0 instead of a lone NUL.
// Otherwise the length includes the NUL: "abc" is reported as 4.
void keepIfAny(BufferAnswer& answer, const ZVTString& text) {
    if (!text.empty())
        answer.keep(text, BufferAnswer::Count::textAndNul);
}

// Collects one finding from all validators of a connection, in the order in which they were used. If they agree, it is listed once.
template <ZVTString ZVTFindings::*finding, bool onlyUnknownRevocation = false>
int getFinding(Target& target, BufferAnswer& answer) {
    ZVTString text;
    // The views point into the validators' own strings and not into the text being built, whose
    // memory may move as it grows.
    std::set<std::string_view> told;
    if (const ZVTVALManager* const manager = target.connection->d_valManagerPtr.get()) {
        for (const ZVTValidator& validator : manager->getValidators()) {
            // The filter comes before the insertion, so a validator that is skipped cannot
            // suppress the same finding of a later one. Findings "A", "B" and "A" give "AB", with
            // no separator added.
            if ((!onlyUnknownRevocation || validator.unknownRevocation) && told.insert(validator.*finding).second)
                text += validator.*finding;
        }
    }
    keepIfAny(answer, text);
    return ZVT_OK;
}

int getValidationLog(Target& target, BufferAnswer& answer) {
    ZVTString text;
    // Unlike the findings above, equal entries are all kept, in the order of the log and without
    // separators.
    for (const ZVTString& entry : target.connection->validationLog)
        text += entry;
    keepIfAny(answer, text);
    return ZVT_OK;
}
int clearValidationLog(Target& target, const BufferValue& value) {
    // The log can be cleared but not written, so "none" is the only value accepted; even an empty
    // value is refused.
    if (!value.isNone())
        return ZVT_INVALID_PARAMETER;
    target.connection->validationLog.clear();
    // This calls the manager's own reset; the manager object itself stays with the connection. It
    // is the same manager from which getFinding reads.
    if (target.connection->d_valManagerPtr)
        target.connection->d_valManagerPtr->reset();
    return ZVT_OK;
}
// Used as alsoSettable, it lets "none" through after the connection's init, when a log has
// something to clear.
bool isClearing(const Target&, const BufferValue& value) {
    return value.isNone();
}

int getTranscript(const SSLHandle& engine, BufferAnswer& answer) {
    // TLS 1.3 keeps its messages in the protocol manager, earlier versions in handshakeBuffer. The
    // answer is kept separately, since clearTranscript can empty that buffer later.
    answer.keep(getProtocolInUse(engine)->isVersionId(VersionId::TLS13) ? engine.protocolManager->getAllHSTraffic() : engine.handshakeBuffer);
    return ZVT_OK;
}

ZVTBuffer withoutCookie(ZVTASNCBuffer clientHello) {
    zvtsslData in(clientHello), out;
    DTLSV10ClientHello hello;
    hello.decode(in);
    // The fields are written in the order in which TLS expects them. Only the cookie, which DTLS
    // places between session_id and cipher_suites, is left out.
    for (zvtsslDissector* field : std::initializer_list<zvtsslDissector*>{&hello.client_version, &hello.random, &hello.session_id,
                                                                          &hello.cipher_suites, &hello.compression_methods, &hello.extensions})
        field->encode(out);
    return out.takeBuffer();
}

// DTLS messages equal those of TLS, except for their longer headers and the cookie.
ZVTBuffer asStreamMessages(ZVTASNCBuffer transcript) {
    zvtsslData in(transcript), out;
    // Each decode consumes one message, so the loop ends when the transcript is used up.
    while (in.getRemaining() != 0) {
        DTLSV10Handshake whole;
        whole.decode(in);
        SSLV3Handshake message;
        message.hs_msg_type.set(whole.msg_type.get());
        // Only type and body are carried over, and the length is written anew. The DTLS header has
        // 12 bytes and the TLS header 4, so a message with a body of 100 bytes shrinks from 112 to
        // 104. A client hello also loses its cookie: one of 20 bytes takes its length byte with
        // it, 21 in all.
        message.setBody(whole.msg_type.get() == HandshakeType::clientHello ? withoutCookie(whole.body.value) : whole.body.value);
        message.encode(out);
    }
    return out.takeBuffer();
}

int getTranscriptText(const SSLHandle& engine, BufferAnswer& answer) {
    ZVTTextStream text;
    // Generic, because the two dissectors are different types. The buffer is taken by reference,
    // and a temporary one, such as the converted DTLS transcript, lives until the call is over.
    const auto write = [&](auto transcript, const ZVTFastBuffer& messages) {
        zvtsslData data(messages);
        transcript.decode(data);
        transcript.display(text, 1, " ");
    };
    // TLS 1.3 is tested first because its messages come from another place. DTLS messages must be
    // converted before the shared SSLV3 dissector can read them, as it expects the short headers.
    if (getProtocolInUse(engine)->isVersionId(VersionId::TLS13))
        write(TLSV13HandshakeTransscriptDissector(), engine.protocolManager->getAllHSTraffic());
    else if ((engine.enabledProtocols & ProtocolMask::anyDTLS) != 0)
        write(SSLV3HandshakeTransscriptDissector(), asStreamMessages(engine.handshakeBuffer));
    else
        write(SSLV3HandshakeTransscriptDissector(), engine.handshakeBuffer);
    answer.keep(ZVTString(text.str()));
    return ZVT_OK;
}

// A running handshake still needs its transcript, so the call is refused. TLS 1.3 has another transcript, which is never cleared.
int clearTranscript(Target& target, const BufferValue&) {
    // This copy of the shared pointer keeps the engine alive until the call is done.
    const std::shared_ptr<SSLHandle> engine = target.connection->sslHandle;
    if (!engine)
        return ZVT_INVALID_STATE;
    if (getProtocolInUse(*engine)->isVersionId(VersionId::TLS13))
        return ZVT_OK;
    // In any other state a handshake counts as running, and the buffer is left alone.
    if (engine->state != state_Initial && engine->state != state_Connect)
        return ZVT_INVALID_STATE;
    engine->handshakeBuffer.clear();
    return ZVT_OK;
}

// The text is created anew each time, so there is nothing to clear.
int clearTranscriptText(Target& target, const BufferValue&) {
    return target.connection->sslHandle ? ZVT_OK : ZVT_INVALID_STATE;
}

// Statistics of the context's caches; empty for a cache that does not exist.
template <ZVTString (*getStatistics)(const ZVTContext& context)>
int getCacheStatistics(Target& target, BufferAnswer& answer) {
    // Held as a shared pointer, so the context cannot disappear while its caches are being read.
    const std::shared_ptr<ZVTContext> context = target.environment->securityContext;
    if (target.environment->state != EnvironmentState::initialised || !context)
        return ZVT_INVALID_STATE;
    keepIfAny(answer, getStatistics(*context));
    return ZVT_OK;
}
ZVTString getSessionStatistics(const ZVTContext& context) {
    return context.sidCacheManager->getStatistics();
}
ZVTString getValidationStatistics(const ZVTContext& context) {
    // A missing cache yields an empty text, which keepIfAny turns into null and 0 with ZVT_OK, not
    // into an error.
    return context.valStatusCache ? context.valStatusCache->GetStats() : ZVTString();
}
ZVTString getOcspStatistics(const ZVTContext& context) {
    return context.ocspClient ? context.ocspClient->getStatistics() : ZVTString();
}

// The target is ignored: the text comes from the default trace, so each handle gets the same
// report. It is counted without its NUL, unlike the texts that go through keepIfAny.
int getFailureReport(Target&, BufferAnswer& answer) {
    answer.keep(ZVTTrace::s_defaultTracePtr->getYCAPText());
    return ZVT_OK;
}

// The last field opens a row to setting after init. The transcripts use atAnyTime because their
// setters check the engine themselves; the log admits only "none". Of the three findings, only the
// first is limited to validators with unknownRevocation set.
constexpr auto diagnosticTable = sortedById(std::to_array<BufferAttribute>({
    {NAMED(ZVT_VERSION_NUMBER), none, E, nullptr, getText<&Env::versionText>},
    {NAMED(ZVT_UNEXPECTED_DATA), none, EC, nullptr, getFailureReport},

    {NAMED(ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT), none, C, nullptr, getFinding<&ZVTFindings::unknownRevocationSubject, true>},
    {NAMED(ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA), none, C, nullptr, getFinding<&ZVTFindings::unknownRevocationSubjectNoAIA>},
    {NAMED(ZVT_VALIDATIONFAIL_SUBJECT), none, C, nullptr, getFinding<&ZVTFindings::validationFailSubject>},
    {NAMED(ZVT_VALIDATION_LOG), C, C, clearValidationLog, getValidationLog, isClearing},

    {NAMED(ZVT_HANDSHAKE_TRANSCRIPT), C, C, clearTranscript, fromEngine<getTranscript>, atAnyTime},
    {NAMED(ZVT_HANDSHAKE_TRANSCRIPT_TEXT), C, C, clearTranscriptText, fromEngine<getTranscriptText>, atAnyTime},

    {NAMED(ZVT_SIDCACHE_STATS), none, E, nullptr, getCacheStatistics<getSessionStatistics>},
    {NAMED(ZVT_VALSTATUSCACHE_STATS), none, E, nullptr, getCacheStatistics<getValidationStatistics>},
    {NAMED(ZVT_OCSPCACHE_STATS), none, E, nullptr, getCacheStatistics<getOcspStatistics>},
}));

}  // namespace

// Gives null for an id that belongs to another table.
const BufferAttribute* findDiagnosticBuffer(int id) {
    return findById(diagnosticTable, id);
}
