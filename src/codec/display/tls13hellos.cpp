/*
 * Prints the hello messages and the encrypted extensions of a TLS 1.3 handshake as readable text.
 * Each visit method picks its own message type, decodes the body and drives a HelloText, which
 * writes straight to the stream, so the order of the calls is the order of the output. For each
 * extension, findContentRule chooses a function by the extension's type and the kind of message,
 * and that function returns the lines to print. The decoded body has to stay alive during the
 * calls, because the field rows and the extension list are references into it.
 */
#include <algorithm>
#include <optional>

#include "codec/display/tls13transcript.h"
#include "codec/tls/hellorandom.h"

// Each hello is printed as a header line, its fields, the number of its extensions, and for each extension a line with its name, followed by its
// content.

namespace {

using ContentLines = std::vector<ZVTString>;
using ContentRule = ContentLines (*)(TLSV13SingleExtension& extension);

// ---- The content of extensions ----

ZVTString captured(const zvtsslDissector& value) {
    ZVTTextStream text;
    value.display(text, -1, " ");
    return text.str();
}

// Each element adds its text and a comma, so one character too many is left at the end. The line
// "binder_list: " with the texts a and b becomes "binder_list: a,b"; without elements it becomes
// "binder_list:".
template <class Elements, class TextOf>
ZVTString joined(ZVTString line, const Elements& elements, TextOf textOf) {
    for (const auto& element : elements)
        line += textOf(element) + ",";
    // An empty line without elements must skip this, because pop_back on an empty string is
    // undefined.
    if (!line.empty())
        line.pop_back();  // the last comma, or the blank at the end of a line without elements
    return line;
}

// Returns an object of its own. Callers may use a member of the temporary directly, since it lives
// until the end of the full expression, by which time joined has built its text.
template <class Extension>
Extension typed(TLSV13SingleExtension& extension) {
    Extension result;
    result.assign(extension);
    return result;
}

// These are constexpr variables at namespace scope, so that listRule can take them by reference as
// template arguments.
constexpr auto nameOfElement = [](const auto& element) { return element.getTypeString(); };
constexpr auto sameText = [](const ZVTString& text) { return text; };

ZVTString shareText(const TLSV13Extension_KeyShare_Entry& share) {
    return share.group.getTypeString() + " : " + captured(share.key_exchange);
}

// An extension that consists of one list: the type of its codec, the list, and the text of an element.
template <class Extension, auto List, auto& TextOf = nameOfElement>
ContentLines listRule(TLSV13SingleExtension& extension) {
    // List is a pointer to the member that holds the elements. Each set of template arguments
    // gives a plain function with the signature of ContentRule, which can therefore stand in a
    // rule table.
    return {joined("", typed<Extension>(extension).*List, TextOf)};
}

ContentLines serverNames(TLSV13SingleExtension& extension) {
    return {joined("", typed<TLSV13Extension_SNI>(extension).serverNameList.hostNames, sameText)};
}

// A server acknowledges the server name with empty data, so the length alone decides and nothing
// is decoded.
ContentLines emptyServerName(TLSV13SingleExtension& extension) {
    return {extension.extension_data.length == 0 ? "Valid" : "Invalid"};
}

ContentLines offeredKeys(TLSV13SingleExtension& extension) {
    using PreSharedKey = TLSV13Extension_PreSharedKey_ClientHello;
    const auto offer = typed<PreSharedKey>(extension);
    const auto identityText = [](const PreSharedKey::PskIdentity& psk) {
        ZVTTextStream text;  // one stream for both, because the dump determines the case of the number
        psk.identity.display(text, -1, " ");
        psk.obfuscated_ticket_age.display(text << " : ", -1, " ");
        return text.str();
    };
    // Two entries, so the identities and the binders are printed on separate lines. An identity
    // and its age are joined by " : ", the pairs by commas.
    return {joined("identity_list: ", offer.identities, identityText),
            joined("binder_list: ", offer.binders, [](const PreSharedKey::PskBinderEntry& entry) { return captured(entry.binder); })};
}

ContentLines selectedVersion(TLSV13SingleExtension& extension) {
    return {typed<TLSV13Extension_SupportedVersions_ServerHello>(extension).selected_version.getTypeString()};
}

ContentLines cookieMark(TLSV13SingleExtension& extension) {
    const auto cookie = typed<TLSV13Extension_Cookie>(extension);
    const ZVTASNCBuffer bytes = cookie.cookie.value;
    // The length is tested first, so isRandomMarked is never asked about fewer than valueLength
    // bytes. A cookie without the mark still returns one empty text, which prints as a line with
    // nothing but its indentation.
    return {bytes.getLength() >= CryptoMASH::valueLength && CryptoMASH().isRandomMarked(bytes) ? "<pqc_request>" : ""};
}

ContentLines clientShares(TLSV13SingleExtension& extension) {
    return {joined("", typed<TLSV13Extension_KeyShare_ClientHello>(extension).client_shares, shareText)};
}

ContentLines serverShare(TLSV13SingleExtension& extension) {
    return {shareText(typed<TLSV13Extension_KeyShare_ServerHello>(extension).server_share)};
}

// A retry request names a group but carries no key, so the dump of the group field stands where
// shareText puts the key.
ContentLines retryGroup(TLSV13SingleExtension& extension) {
    const auto share = typed<TLSV13Extension_KeyShare_HelloRetryRequest>(extension);
    return {share.selected_group.getTypeString() + " : " + captured(share.selected_group)};
}

ContentLines postQuantumShare(TLSV13SingleExtension& extension) {
    // This is one entry with a line break inside, so HelloText indents only the first part of it.
    return {"TLSV13Extension_PQCKeyShare\n" + captured(typed<TLSV13Extension_PQCKeyShare>(extension).key_exchange)};
}

// Works on the undecoded bytes and so needs no codec, which lets it serve as the fallback for any
// type.
ContentLines hexadecimal(TLSV13SingleExtension& extension) {
    return {toHex(ZVTString(ZVTASNCBuffer(extension.extension_data.value)))};
}

constexpr ContentRule groups = listRule<TLSV13Extension_Supported_Groups, &TLSV13Extension_Supported_Groups::groups>;
constexpr ContentRule pointFormatsRule = listRule<SSLV3Extension_EPOINTS, &SSLV3Extension_EPOINTS::ecPointFormats>;
constexpr ContentRule schemes = listRule<TLSV13Extension_Signature_Schemes, &TLSV13Extension_Signature_Schemes::schemes>;
constexpr ContentRule protocols = listRule<SSLV3Extension_ALPN, &SSLV3Extension_ALPN::protocolNames, sameText>;
constexpr ContentRule offeredVersions =
    listRule<TLSV13Extension_SupportedVersions_ClientHello, &TLSV13Extension_SupportedVersions_ClientHello::versions>;

struct RuleRow {
    unsigned type;
    ContentRule rule;
};

// A message's own rules come first, then the common ones. Other types are printed as hexadecimal digits.
constexpr RuleRow commonRules[] = {
    {ExtensionType::serverName, serverNames},      {ExtensionType::supportedGroups, groups}, {ExtensionType::ecPointFormats, pointFormatsRule},
    {ExtensionType::signatureAlgorithms, schemes}, {ExtensionType::alpn, protocols},         {ExtensionType::supportedVersions, selectedVersion},
    {ExtensionType::cookie, cookieMark},           {ExtensionType::keyShare, serverShare},   {ExtensionType::pqcKeyShare, postQuantumShare},
};
// Supported versions and key shares are lists in a client hello, but single values in the common
// rules, so these rows must be found before the common ones.
constexpr RuleRow clientHelloRules[] = {
    {ExtensionType::preSharedKey, offeredKeys},
    {ExtensionType::supportedVersions, offeredVersions},
    {ExtensionType::keyShare, clientShares},
};
constexpr RuleRow helloRetryRules[] = {{ExtensionType::keyShare, retryGroup}};
// The rows for the cookie and the post-quantum share hide cookieMark and postQuantumShare, so both
// are printed as plain digits here.
constexpr RuleRow encryptedExtensionsRules[] = {
    {ExtensionType::serverName, emptyServerName},
    {ExtensionType::cookie, hexadecimal},
    {ExtensionType::pqcKeyShare, hexadecimal},
};

// The first match wins. A key share in a retry request finds retryGroup in its own rules; in a
// server hello, which has no own rules, it finds serverShare in the common ones; a pre-shared key
// there is in neither table and gets hexadecimal. The result is never null.
ContentRule findContentRule(std::span<const RuleRow> ownRules, unsigned type) {
    for (const std::span<const RuleRow> rules : {ownRules, std::span<const RuleRow>(commonRules)})
        if (const auto row = std::ranges::find(rules, type, &RuleRow::type); row != rules.end())
            return row->rule;
    return hexadecimal;
}

// ---- The frame of a hello ----

// Returns the visited message if it is a handshake message of one of the types, otherwise null.
const TLSV13Handshake* handshakeOf(const zvtsslDissector& node, std::initializer_list<unsigned> types) {
    // The kind must be checked before the static_cast, which does no check itself. Visitors rely
    // on the null result to pass over other nodes.
    if (!node.isKindOf("TLSV13Handshake"))
        return nullptr;
    const auto& message = static_cast<const TLSV13Handshake&>(node);
    return std::ranges::find(types, message.hs_msg_type.get()) != types.end() ? &message : nullptr;
}

// The caller must keep the result in a variable while HelloField rows refer to it. It must not be
// const, because the extension list is passed on by non-const reference.
template <class Hello>
Hello decodeBody(const TLSV13Handshake& message) {
    zvtsslData body(message.hs_body.value);
    Hello hello;
    hello.decode(body);
    return hello;
}

struct HelloField {
    const char* name;
    // Refers to a member of the decoded hello and does not own it.
    const zvtsslDissector& field;
    std::optional<ZVTString> meaning;  // an additional line
    bool gap;                          // an empty line follows
};

// Keeps references to the message, the stream and the label, so it may live only as long as the
// visit that creates it.
class HelloText {
public:
    HelloText(const TLSV13Handshake& message, std::ostream& out, int indent, const ZVTString& label)
        : d_message(message), d_out(out), d_indent(indent), d_label(label) {}

    // A negative indent counts as 0 before the depth is added: with -1 and depth 1 the line is
    // indented by 1, not 0. Fields get the unchanged indent in their own display.
    std::ostream& line(int depth) { return d_out << d_message.indentString(d_out, std::max(d_indent, 0) + depth); }

    void header(const ZVTString& name, const char* mark = "") {
        d_out << '\n';
        line(0) << '<' << name << '>' << mark << '\n';
    }
    // The capitals differ from the mark that cookieMark returns, so the two can be told apart in
    // the text.
    void mark(const TLSV13Random& random) {
        if (CryptoMASH().isRandomMarked(random))
            line(0) << "<PQC_request>\n";
    }
    void fields(std::initializer_list<HelloField> rows) {
        for (const HelloField& row : rows) {
            line(0) << row.name << '\n';
            row.field.display(d_out, d_indent, d_label);
            if (row.meaning)
                line(0) << *row.meaning << '\n';
            if (row.gap)
                d_out << '\n';
        }
    }
    // The count and the names are one level deeper than the fields, the content two levels. Only
    // the client hello asks for the number after the name.
    void extensions(TLSV13ExtensionList& list, std::span<const RuleRow> rules, bool withNumber) {
        line(1) << "Extension Count: " << list.count() << '\n';
        for (unsigned i = 0; i < list.count(); ++i) {
            TLSV13SingleExtension& extension = list.at(i);
            const unsigned type = extension.extension_type.get();
            line(1) << extension.getTypeString();
            if (withNumber)
                d_out << ' ' << type;
            d_out << '\n';
            for (const ZVTString& content : findContentRule(rules, type)(extension))
                line(2) << content << '\n';
        }
    }

private:
    const TLSV13Handshake& d_message;
    std::ostream& d_out;
    int d_indent;
    const ZVTString& d_label;
};

}  // namespace

void tlsv13clienthellodisplayer::visit(const zvtsslDissector& node) {
    const TLSV13Handshake* message = handshakeOf(node, {HandshakeType::clientHello});
    if (message == nullptr)
        return;
    HelloText text(*message, os, indent, label);
    // The message type alone gives the name here, so the header can be written before the body is
    // decoded.
    text.header(message->getTypeString());
    auto hello = decodeBody<TLSV13ClientHello>(*message);
    text.mark(hello.random);
    text.fields({{"legacy_version ", hello.legacy_version, hello.legacy_version.getTypeString(), false},
                 {"random ", hello.random, {}, false},
                 {"legacy_session_id ", hello.legacy_session_id, {}, true},
                 {"cipher_suites ", hello.cipher_suites, hello.cipher_suites.getTypeString(), true},
                 {"legacy_compression_methods ", hello.legacy_compression_methods, {}, true},
                 {"Extensions", hello.extensions, {}, false}});
    text.extensions(hello.extensions.list, clientHelloRules, true);
}

// The random determines the kind of message, so nothing is printed before the body has been decoded.
void tlsv13serverhellodisplayer::visit(const zvtsslDissector& node) {
    const TLSV13Handshake* message = handshakeOf(node, {HandshakeType::serverHello, HandshakeType::draftHelloRetryRequest});
    if (message == nullptr)
        return;
    auto hello = decodeBody<TLSV13ServerHello>(*message);
    // Both accepted types are decoded as a server hello. The decoded body, not the type number,
    // decides the header and the rules.
    const bool retry = hello.isHelloRetryRequest();
    HelloText text(*message, os, indent, label);
    text.header(retry ? "hello_retry_request" : message->getTypeString());
    text.mark(hello.random);
    text.fields({{"legacy_version ", hello.legacy_version, hello.legacy_version.getTypeString(), false},
                 {"random ", hello.random, {}, true},
                 {"legacy_session_id_echo ", hello.legacy_session_id_echo, {}, true},
                 {"cipher_suite ", hello.cipher_suite, hello.cipher_suite.getTypeString(), true},
                 {"legacy_compression_methods ", hello.legacy_compression_method, {}, true},
                 {"Extensions", hello.extensions, {}, false}});
    // An empty span leaves only the common rules, which hold the server's forms of the extensions.
    text.extensions(hello.extensions.list, retry ? helloRetryRules : std::span<const RuleRow>(), false);
}

void tlsv13encryptedextensionsdisplayer::visit(const zvtsslDissector& node) {
    const TLSV13Handshake* message = handshakeOf(node, {HandshakeType::encryptedExtensions});
    if (message == nullptr)
        return;
    HelloText text(*message, os, indent, label);
    // The same mark as in tls13transcript.cpp, which does not add it for messages that are printed
    // by a visitor.
    text.header(message->getTypeString(), " [DecryptedHandshake]");
    auto block = decodeBody<TLSV13EncryptedExtensions>(*message);
    // The body is nothing but the list, so there are no field rows: the list prints itself first,
    // then each extension follows with its content.
    text.line(0) << "Extensions\n";
    block.list.display(os, indent, label);
    text.extensions(block.list, encryptedExtensionsRules, false);
}
