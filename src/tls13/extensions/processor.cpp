/*
 * Builds and reads the extension block of a handshake message by means of the extension table. For
 * each type, the container takes the row, picks the step for its own message and calls it with the
 * protocol processor and the handle. The result of a decode step is kept in d_accepted, which
 * serves both to refuse repeated extensions and to answer isAccepted, so types must be read before
 * they are asked about. The small helpers at the top give single processors access to the
 * environment and settings of the connection.
 */
#include "tls13/extensions/processor.h"

#include <algorithm>
#include <iomanip>

#include "cms/base/trace.h"
#include "codec/codes.h"

// ---- Processors ----

EnvironmentHandle& tls13ExtnProcessor::environment() const {
    return *engine.connection->environment;
}
SecureSocSettings& tls13ExtnProcessor::settings() const {
    return engine.connection->settings;
}

void tls13ExtnProcessor::writeWhole(TLSV13SingleExtension& extension, const ZVTBuffer& bytes) {
    if (bytes.empty())
        return;
    // The bytes already contain type and length, so they are parsed into the extension and not
    // assigned as its data.
    zvtsslData data(bytes);
    extension.decode(data);
    present = true;
}

// ---- Containers ----

namespace {

// Texts for a repeated extension that differ from those in the table.
struct Wording {
    ExtnPlace place;
    unsigned type;
    const char* limit;
};
// Consulted before the table's own text. A second supported_groups in EncryptedExtensions gives
// "More than one supported group extn in extn block".
constexpr Wording wordings[] = {
    {ExtnPlace::secondClientHello, ExtensionType::signatureAlgorithms, "one sig schemes"},
    {ExtnPlace::secondClientHello, ExtensionType::signatureAlgorithmsCert, "one sig schemes cert"},
    {ExtnPlace::serverHello, ExtensionType::supportedVersions, "one supported version"},
    {ExtnPlace::serverHello, ExtensionType::preSharedKey, "preSharedKey"},
    {ExtnPlace::secondServerHello, ExtensionType::preSharedKey, "preSharedKey"},
    {ExtnPlace::encryptedExtensions, ExtensionType::supportedGroups, "one supported group"},
};

// The index is the distance from the start of the table, so the row must be a reference into the
// table and not a copy. It must also stay below 64, the size of d_accepted.
std::size_t indexOf(const tls13ExtnRow& row) {
    return static_cast<std::size_t>(&row - getExtnTable().data());
}

[[noreturn]] void refuseDuplicate(ExtnPlace place, const tls13ExtnRow& row) {
    const auto* const own = std::ranges::find_if(wordings, [&](const Wording& one) { return one.place == place && one.type == row.type; });
    ZVTString text("More than ");
    text += own != std::end(wordings) ? own->limit : row.limit;
    text += " extn in extn block";
    throwError<ZVTSSLException>(Code::wrongState, text);
}

}  // namespace

// The type must have a row in the table. The extension is built apart from the list, which stays
// unchanged if there is nothing to send.
bool tls13HandshakeExtnProcessor::append(TLSV13ExtensionList& list, unsigned type) {
    const tls13ExtnRow::Step encode = findExtnRow(type)->at(d_place).encode;
    TLSV13SingleExtension extension;
    if (encode == nullptr || !encode(owner, engine, extension))
        return false;
    list.addChild(std::move(extension));
    return true;
}

void tls13HandshakeExtnProcessor::appendAll(TLSV13ExtensionList& list) {
    // The order of the rows is the order on the wire.
    for (const tls13ExtnRow& row : getExtnTable())
        append(list, row.type);
}

bool tls13HandshakeExtnProcessor::read(TLSV13SingleExtension& extension) {
    const tls13ExtnRow* const row = findExtnRow(extension.extension_type.get());
    if (row == nullptr || row->at(d_place).decode == nullptr)
        return false;
    // Tested before decoding, so a repeated extension cannot overwrite what the accepted one has
    // stored. One that was read but not accepted leaves its bit clear and may occur again.
    if (d_accepted[indexOf(*row)])
        refuseDuplicate(d_place, *row);
    d_accepted[indexOf(*row)] = row->at(d_place).decode(owner, engine, extension);
    return true;
}

void tls13HandshakeExtnProcessor::readAll(TLSV13ExtensionList& list, unsigned type) {
    for (unsigned i = 0; i < list.count(); ++i) {
        // The loop does not stop at the first match, so that a repeated extension reaches the
        // duplicate test in `read`.
        if (list.at(i).extension_type.get() == type)
            read(list.at(i));
    }
}

bool tls13HandshakeExtnProcessor::isAccepted(unsigned type) const {
    const tls13ExtnRow* const row = findExtnRow(type);
    return row != nullptr && d_accepted[indexOf(*row)];
}

void tls13HandshakeExtnProcessor::settlePeerSchemes(TLSV13ExtensionList& list) {
    if (!isAccepted(ExtensionType::signatureAlgorithms))
        refuse(Alert::missingExtension, Code::badMessage);
    // This extension is optional: if the list has none, nothing is read and nothing is refused.
    readAll(list, ExtensionType::signatureAlgorithmsCert);
}

void tls13HandshakeExtnProcessor::traceType(const TLSV13SingleExtension& extension, const char* text) {
    traceMessage([&](std::ostream& out) { out << text << std::hex << std::setw(2) << extension.extension_type.get(); });
}
