#pragma once

#include <bitset>

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/handle.h"
#include "tls13/extensions/table.h"
#include "tls13/processorbase.h"
#include "tls13/protocolprocessor.h"

// Common to all extensions of TLS 1.3. A processor handles one extension type, usually in one kind of message, and lives for one call. A container
// handles the whole block of a message, using the table. Data for other code is stored in the protocol processor, the handle or the session.

class tls13ExtnProcessor : public tls13ProcessorBase {
public:
    using tls13ProcessorBase::tls13ProcessorBase;

    bool present = false;  // an extension has been built, or one has been received and accepted

    struct TraceNames {
        const char *decode, *encode;
    };

protected:
    using enum ExtnPlace;

    EnvironmentHandle& environment() const;
    SecureSocSettings& settings() const;

    template <class Codec>
    static Codec read(TLSV13SingleExtension& extension) {
        Codec codec;
        codec.assign(extension);
        return codec;
    }
    template <class Codec>
    void write(TLSV13SingleExtension& extension, Codec&& codec) {
        extension.assign(codec);
        present = true;
    }
    void writeWhole(TLSV13SingleExtension& extension, const ZVTBuffer& bytes);  // type, length and data, or nothing
};

// Declares a processor's name in the trace, and the messages that it handles.
#define TLS13_EXTENSION_PLACES(Name, ...)                \
    using tls13ExtnProcessor::tls13ExtnProcessor;        \
    static constexpr ExtnPlace places[] = {__VA_ARGS__}; \
    static constexpr TraceNames traceNames = {#Name "::decode", #Name "::encode"};

// `encode` runs on the side that sends the message, and does not change `present` if there is nothing to send. `decode` runs on the other side.
#define TLS13_EXTENSION_PROCESSOR(Name, ...)       \
    TLS13_EXTENSION_PLACES(Name, __VA_ARGS__)      \
    void encode(TLSV13SingleExtension& extension); \
    void decode(TLSV13SingleExtension& extension);

class tls13HandshakeExtnProcessor : public tls13ProcessorBase {
public:
    tls13HandshakeExtnProcessor(tls13ProtocolProcessor* processor, SSLHandle* engine, ExtnPlace place)
        : tls13ProcessorBase(processor, engine), d_place(place) {}

    virtual void decode(TLSV13ExtensionList&) {}  // processes a received block
    virtual void encode(TLSV13ExtensionList&) {}  // replaces the list with the required extensions, in wire order
    static void traceType(const TLSV13SingleExtension& extension, const char* text = "Unknown Extension (hex) ");

protected:
    bool append(TLSV13ExtensionList& list, unsigned type);   // false: there is nothing to send
    void appendAll(TLSV13ExtensionList& list);               // everything that the table has for this message
    bool read(TLSV13SingleExtension& extension);             // false: this message cannot have the extension
    void readAll(TLSV13ExtensionList& list, unsigned type);  // reads those of one type, where the order matters
    bool isAccepted(unsigned type) const;
    void settlePeerSchemes(TLSV13ExtensionList& list);  // demands that signature_algorithms has been read, then reads signature_algorithms_cert

private:
    const ExtnPlace d_place;
    std::bitset<64> d_accepted;  // indexed by the rows of the table
};
