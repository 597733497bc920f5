/*
 * Reads and writes the TLS 1.3 extension block, and the typed bodies that may be empty or must
 * have an exact size. The block has two layers: the length-prefixed bytes, and the list of entries
 * inside them. Decoding goes from the bytes to the list, encoding from the list to the bytes.
 */
#include "codec/tls13/extensions.h"

CodecTrace::CodecTrace(const zvtsslDissector& object, const char* operation, const char* file, int line) {
    // The name is built only if tracing wants it. It is a member declared before the guard, so the
    // pointer passed on outlives the guard.
    if (ZVTTrace::s_defaultTracePtr->wants(ZVTTraceMask::library, ZVTTraceMask::entry | ZVTTraceMask::exit)) {
        d_name = object.getClassName() + "::" + operation;
        d_guard.emplace(ZVTTraceMask::library, d_name.c_str(), file, line);
    }
}

// ---- The block of a message ----

void TLSV13ExtensionList::addEncoded(ZVTASNCBuffer extensions) {
    // If an entry throws, those before it stay in the list.
    zvtsslData data(extensions);
    while (data.getRemaining() != 0) {
        TLSV13SingleExtension entry;
        entry.decode(data);
        addChild(std::move(entry));
    }
}

TLSV13SingleExtension* TLSV13ExtensionList::find(unsigned type) {
    for (unsigned i = 0; i < count(); ++i)
        if (at(i).extension_type.get() == type)
            return &at(i);
    return nullptr;
}

void TLSV13HelloExtensions::decode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13HelloExtensions::decode");
    if (data.getRemaining() == 0)
        return;
    zvtsslDissector_Length2ByteVector::decode(data);
    if (length == 0)
        return;
    zvtsslInnerData block(value);
    list.decode(block);
}

void TLSV13HelloExtensions::encode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13HelloExtensions::encode");
    // The entries are encoded first because the prefix needs their total size: a single extension
    // without data gives 00 04.
    zvtsslData block;
    list.encode(block);
    setValue(block.takeBuffer());
    zvtsslDissector_Length2ByteVector::encode(data);
}

// ---- Typed extensions ----

void TLSV13Extension_EarlyDataIndication::decodeBody(zvtsslData& data) {
    if (data.getRemaining() != 0)
        max_early_data_size.decode(data);
}

void TLSV13Extension_EarlyDataIndication::encodeBody(zvtsslData& data) {
    // A size of 16384 is written as 00 00 40 00. With 0, an extension that was decoded from an
    // empty body stays empty.
    if (max_early_data_size.get() != 0)
        max_early_data_size.encode(data);
    else
        data.write(extension_data.value);
}

void TLSV13Extension_TicketRequest::decodeBody(zvtsslData& data) {
    // Stricter than the template's decodeBody, which ignores trailing bytes: here 0 or 2 bytes are
    // refused.
    if (data.getRemaining() != request.size())
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong extension_data length");
    request.decode(data);
}

void TLSV13Extension_PostHandshakeAuth::decodeBody(zvtsslData& data) {
    if (data.getRemaining() != 0)
        content.decode(data);
}

void TLSV13Extension_StatusRequest_CertificateEntry::decodeBody(zvtsslData& data) {
    // Keeps `status` from decoding an empty stream. Only decoding is special: the template's
    // encodeBody still writes `status`.
    if (data.getRemaining() != 0)
        status.decode(data);
}
