#include "tls13/extensions/processor.h"

#include <algorithm>
#include <iomanip>

#include "cms/base/trace.h"
#include "codec/codes.h"

// ---- Processors ----

EnvironmentHandle& tls13ExtnProcessor::environment() const {
    return *connection.connection->environment;
}
SecureSocSettings& tls13ExtnProcessor::settings() const {
    return connection.connection->settings;
}

// ---- Containers ----

void tls13HandshakeExtnProcessor::append(TLSV13ExtensionList& list, tls13ExtnProcessor& processor) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, processor.getTraceNames().encode);
    TLSV13SingleExtension extension;
    processor.encode(extension);
    if (processor.present)
        list.addChild(std::move(extension));
}

bool tls13HandshakeExtnProcessor::dispatch(TLSV13SingleExtension& extension, std::span<const tls13ExtnRow> rows) {
    const auto row = std::ranges::find(rows, extension.extension_type.get(), &tls13ExtnRow::type);
    if (row == rows.end())
        return false;
    if (row->processor.present)
        throwError<ZVTSSLException>(Code::wrongState, row->duplicate);
    const TraceFunctionGuard trace(ZVTTraceMask::library, row->processor.getTraceNames().decode);
    row->processor.decode(extension);
    return true;
}

void tls13HandshakeExtnProcessor::dispatchAll(TLSV13ExtensionList& list, std::span<const tls13ExtnRow> rows) {
    for (unsigned i = 0; i < list.count(); ++i)
        dispatch(list.at(i), rows);
}

void tls13HandshakeExtnProcessor::traceType(const TLSV13SingleExtension& extension, const char* text) {
    traceMessage([&](std::ostream& out) { out << text << std::hex << std::setw(2) << extension.extension_type.get(); });
}
