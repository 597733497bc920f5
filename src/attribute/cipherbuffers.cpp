// Cipher suites: the configured lists, the names to choose from, and what a connection chose.

#include <iomanip>

#include "attribute/buffers.h"
#include "attribute/tables.h"
#include "attribute/usedversion.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/exceptions.h"
#include "state/handle.h"

namespace {

using enum CipherProtocol;

// The forms of a list as text.
enum class Form { names, codes };

// The protocol matters only for codes, where SSLV20 has a parser of its own. Names go through one
// parser for all versions, which is why setLists can pass TLSV12 for a text that serves several.
NameList parseCiphers(CipherProtocol protocol, Form form, const BufferValue& value) {
    const ZVTConstString text(value.text());
    NameList names;
    if (form == Form::names)
        CipherSuite::parse(text, names);
    else if (protocol == SSLV20)
        CipherSuite::parse_oldAPI_V2(text, names);
    else
        CipherSuite::parse_oldAPI_V3(text, names);
    return names;
}

// The environment's FIPS mode restricts the lists of its connections, except those of the oldest and the newest version.
struct FipsRule {
    CipherProtocol protocol;
    const char* refusal;  // null: untraced
};
constexpr FipsRule fipsRules[] = {
    {SSLV30, "FIPS mode specified, but V3 cipher specs have defined no FIPS cipher"},
    {TLSV10, "FIPS mode specified, but TLSV10 cipher specs have defined no FIPS cipher"},
    {TLSV11, "FIPS mode specified, but TLSV11 cipher specs have defined no FIPS cipher"},
    {TLSV12, "FIPS mode specified, but TLSV12 cipher specs have defined no FIPS cipher"},
    {DTLSV10, nullptr},
    {DTLSV12, nullptr},
};

// Answers ZVT_OK without looking at the names in three cases: the handle is an environment, the
// environment's FIPS mode is off, or the version has no row above, as with SSLV20 and TLSV13.
int checkFips(const Target& target, CipherProtocol protocol, const NameList& names) {
    const auto rule = std::find_if(std::begin(fipsRules), std::end(fipsRules), [&](const FipsRule& row) { return row.protocol == protocol; });
    if (!target.isConnection() || target.environment->algorithms->fipsModeProcessing != ZVT_FIPS_MODE_PROCESSING_ON || rule == std::end(fipsRules))
        return ZVT_OK;
    // The trial runs on a scratch object, so the real lists stay as they are. It is cleared first,
    // so that only the suites from the new text can count.
    CipherSuite scratch;
    scratch.clearPreTLSV13CipherSpecs();
    scratch.setCipherString(protocol, names);
    scratch.pruneNonFIPSCipherSpecs();
    // One remaining suite is enough. If pruning leaves one suite of three, the text is accepted,
    // and setList then stores all three, since only the scratch list was pruned.
    if (!scratch[protocol].empty())
        return ZVT_OK;
    // The versions without a message are refused with the same code, just without a trace entry.
    if (rule->refusal != nullptr)
        traceMessage(rule->refusal);
    return ZVT_CIPHER_INVALID_WHEN_FIPS_MODE_ON;
}

template <CipherProtocol protocol, Form form>
int setList(Target& target, const BufferValue& value) {
    CipherSuite& suites = target.settings().cipherSuite;
    // BufferValue has empty bytes both for a null pointer and for an empty text, so the pointer
    // has to be tested first: null is an error, while an empty text clears the list.
    if (value.pointer == nullptr)
        return ZVT_INVALID_PARAMETER;
    if (value.empty() || value.isNone()) {
        suites[protocol].clear();
        return ZVT_OK;
    }
    const NameList names = parseCiphers(protocol, form, value);
    // Runs before the list is stored, so a refused text leaves the earlier list in force. Clearing
    // a list has already returned above and is not subject to this check.
    if (const int refusal = checkFips(target, protocol, names); refusal != ZVT_OK)
        return refusal;
    suites.setCipherString(protocol, names);
    return ZVT_OK;
}

// Both forms read the same stored list, so a list set by names can be read as codes, and the
// reverse. The text is composed for this call, hence keep and not refer.
template <CipherProtocol protocol, Form form>
int getCiphers(Target& target, BufferAnswer& answer) {
    const CipherSuite& suites = target.settings().cipherSuite;
    answer.keep(form == Form::names ? suites.getCipherString(protocol) : suites.getCipherString_oldAPI(protocol));
    return ZVT_OK;
}

// Sets the lists of several versions from one text.
template <void (CipherSuite::*setNames)(const NameList&), CipherProtocol... protocols>
int setLists(Target& target, const BufferValue& value) {
    CipherSuite& suites = target.settings().cipherSuite;
    if (value.pointer == nullptr)
        return ZVT_INVALID_PARAMETER;
    // The fold expression clears each version named in the template arguments in turn. Any other
    // text is parsed once, and the CipherSuite member given as the first argument distributes the
    // names.
    if (value.empty() || value.isNone())
        (suites[protocols].clear(), ...);
    else
        (suites.*setNames)(parseCiphers(TLSV12, Form::names, value));
    return ZVT_OK;
}
// SSLV30 is among the versions to clear, so "none" empties four lists here, while setDatagramLists
// empties two.
constexpr auto setStreamLists = setLists<&CipherSuite::setTLSV12TLSV11TLSV10CipherString, TLSV12, TLSV11, TLSV10, SSLV30>;
constexpr auto setDatagramLists = setLists<&CipherSuite::setDTLSV12DTLSV10CipherString, DTLSV12, DTLSV10>;

// These texts are the same for every environment.
template <CipherProtocol protocol>
int getAllowedCiphers(Target&, BufferAnswer& answer) {
    // Built by the first call for this version and then kept until the program ends. The language
    // makes this initialisation safe between threads, and the lifetime is what allows refer
    // instead of a copy.
    static const ZVTString text = [] {
        NameList names;
        CipherSuite::setAllowed(protocol, names);
        ZVTString joined;
        CipherSuite::unparse(joined, names);
        return joined;
    }();
    answer.refer(text);
    return ZVT_OK;
}

constexpr int sslV2Major = 2;

// The width is a minimum and cuts nothing off: 5 with width 2 gives "05", but 0xC02F with width 2
// would still give four digits. Callers that need a fixed length must mask the number first.
ZVTString toHex(std::uint32_t number, int width) {
    ZVTTextStream out;
    out << std::hex << std::uppercase << std::setw(width) << std::setfill('0') << number;
    return out.str();
}

// Two digits hold only the low byte. For later suites, use ZVT_CONNECT_CIPHER_SPEC_EX.
int getConnectCipher(const SSLHandle& engine, BufferAnswer& answer) {
    const std::uint32_t code = getReportedPeer(engine).suite;
    // A code of 0x35 gives "35". A code of 0xC02F gives "2F" and a trace entry that also shows
    // "C02F", because the answer alone no longer identifies the suite. SSL 2.0 codes get a single
    // digit.
    const ZVTString text = toHex(code & 0xFF, engine.version.major == sslV2Major ? 1 : 2);
    if ((code & 0xFF00) != 0)
        traceMessage([&](std::ostream& out) { out << text << " Warning, response overflow: " << toHex(code, 4); });
    answer.keep(text);
    return ZVT_OK;
}

int getConnectCipherName(const SSLHandle& engine, BufferAnswer& answer) {
    const std::uint32_t suite = getReportedPeer(engine).suite;
    ZVTConstString name;
    if (suite == 0 && !engine.provenPeer)  // once there is a peer, suite 0 has a name too: it protects nothing
        return ZVT_OK;
    // The version is tested first because SSL 2.0 suites are reported as a digit, not by name. A
    // later suite without a known name stores nothing, so the caller gets ZVT_OK with null and 0.
    if (engine.version.major == sslV2Major)
        answer.keep(toHex(suite, 1));
    else if (CipherSuite::getCipherSpecName(suite, name))
        answer.keep(ZVTUtility::toUpper(name.substr(0)));
    return ZVT_OK;
}

int getConnectVersion(const SSLHandle& engine, BufferAnswer& answer) {
    answer.keep(ZVTString(getUsedVersion(engine).word));
    return ZVT_OK;
}

int getConnectCompression(const SSLHandle& engine, BufferAnswer& answer) {
    // Looks at the sending direction only. A value other than 0 and 1 is reported as the text
    // "INVALID", and the call still succeeds.
    answer.keep(ZVTString(engine.write.compression == 0 ? "NONE" : engine.write.compression == 1 ? "DEFLATE" : "INVALID"));
    return ZVT_OK;
}

// Several ids lead to one list, so setting one changes what the others return:
// ZVT_TLS_CIPHER_SPECS, ZVT_TLSV0_CIPHER_SPECS and ZVT_TLSV10_CIPHER_SPECS all mean TLSV10. Note
// that ZVT_TLSV1_CIPHER_SPECS means TLSV11 and ZVT_TLSV2_CIPHER_SPECS means TLSV12. TLSV13 and the
// DTLS versions are offered only by names. A null function must go with none in the matching
// column, the first for setting and the second for reading.
constexpr auto cipherTable = sortedById(std::to_array<BufferAttribute>({
    {NAMED(ZVT_V2_CIPHER_SPECS), EC, EC, setList<SSLV20, Form::codes>, getCiphers<SSLV20, Form::codes>},
    {NAMED(ZVT_V3_CIPHER_SPECS), EC, EC, setList<SSLV30, Form::codes>, getCiphers<SSLV30, Form::codes>},
    {NAMED(ZVT_TLS_CIPHER_SPECS), EC, EC, setList<TLSV10, Form::codes>, getCiphers<TLSV10, Form::codes>},
    {NAMED(ZVT_TLSV0_CIPHER_SPECS), EC, EC, setList<TLSV10, Form::codes>, getCiphers<TLSV10, Form::codes>},
    {NAMED(ZVT_TLSV10_CIPHER_SPECS), EC, EC, setList<TLSV10, Form::codes>, getCiphers<TLSV10, Form::codes>},
    {NAMED(ZVT_TLSV1_CIPHER_SPECS), EC, EC, setList<TLSV11, Form::codes>, getCiphers<TLSV11, Form::codes>},
    {NAMED(ZVT_TLSV11_CIPHER_SPECS), EC, EC, setList<TLSV11, Form::codes>, getCiphers<TLSV11, Form::codes>},
    {NAMED(ZVT_TLSV2_CIPHER_SPECS), EC, EC, setList<TLSV12, Form::codes>, getCiphers<TLSV12, Form::codes>},
    {NAMED(ZVT_TLSV12_CIPHER_SPECS), EC, EC, setList<TLSV12, Form::codes>, getCiphers<TLSV12, Form::codes>},

    {NAMED(ZVT_V3_CIPHER_SPECS_EX), EC, EC, setList<SSLV30, Form::names>, getCiphers<SSLV30, Form::names>},
    {NAMED(ZVT_TLSV10_CIPHER_SPECS_EX), EC, EC, setList<TLSV10, Form::names>, getCiphers<TLSV10, Form::names>},
    {NAMED(ZVT_TLSV11_CIPHER_SPECS_EX), EC, EC, setList<TLSV11, Form::names>, getCiphers<TLSV11, Form::names>},
    {NAMED(ZVT_TLSV12_CIPHER_SPECS_EX), EC, EC, setList<TLSV12, Form::names>, getCiphers<TLSV12, Form::names>},
    {NAMED(ZVT_TLSV13_CIPHER_SPECS_EX), EC, EC, setList<TLSV13, Form::names>, getCiphers<TLSV13, Form::names>},
    {NAMED(ZVT_DTLSV10_CIPHER_SPECS_EX), EC, EC, setList<DTLSV10, Form::names>, getCiphers<DTLSV10, Form::names>},
    {NAMED(ZVT_DTLSV12_CIPHER_SPECS_EX), EC, EC, setList<DTLSV12, Form::names>, getCiphers<DTLSV12, Form::names>},

    {NAMED(ZVT_TLS12_TLS11_TLS10_CIPHER_SPECS), EC, none, setStreamLists, nullptr},
    {NAMED(ZVT_TLSV12_TLSV11_TLSV10_CIPHER_SPECS), EC, none, setStreamLists, nullptr},
    {NAMED(ZVT_DTLS12_DTLS10_CIPHER_SPECS), EC, none, setDatagramLists, nullptr},
    {NAMED(ZVT_DTLSV12_DTLSV10_CIPHER_SPECS), EC, none, setDatagramLists, nullptr},

    {NAMED(ZVT_ALLOWED_SSLV2_CIPHERS), none, E, nullptr, getAllowedCiphers<SSLV20>},
    {NAMED(ZVT_ALLOWED_SSLV3_CIPHERS), none, E, nullptr, getAllowedCiphers<SSLV30>},
    {NAMED(ZVT_ALLOWED_TLSV10_CIPHERS), none, E, nullptr, getAllowedCiphers<TLSV10>},
    {NAMED(ZVT_ALLOWED_TLSV11_CIPHERS), none, E, nullptr, getAllowedCiphers<TLSV11>},
    {NAMED(ZVT_ALLOWED_TLSV12_CIPHERS), none, E, nullptr, getAllowedCiphers<TLSV12>},
    {NAMED(ZVT_ALLOWED_TLSV13_CIPHERS), none, E, nullptr, getAllowedCiphers<TLSV13>},
    {NAMED(ZVT_ALLOWED_DTLSV10_CIPHERS), none, E, nullptr, getAllowedCiphers<DTLSV10>},
    {NAMED(ZVT_ALLOWED_DTLSV12_CIPHERS), none, E, nullptr, getAllowedCiphers<DTLSV12>},

    {NAMED(ZVT_CONNECT_CIPHER_SPEC), none, C, nullptr, fromEngine<getConnectCipher>},
    {NAMED(ZVT_CONNECT_CIPHER_SPEC_EX), none, C, nullptr, fromEngine<getConnectCipherName>},
    {NAMED(ZVT_CONNECT_SEC_TYPE), none, C, nullptr, fromEngine<getConnectVersion>},
    {NAMED(ZVT_CONNECT_COMPRESSION), none, C, nullptr, fromEngine<getConnectCompression>},
}));

}  // namespace

// The table is private to this file, so this is the way to its rows. An id from another subject
// gives null.
const BufferAttribute* findCipherBuffer(int id) {
    return findById(cipherTable, id);
}
