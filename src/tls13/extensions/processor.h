#pragma once

#include <span>

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/handle.h"
#include "tls13/processorbase.h"
#include "tls13/protocolprocessor.h"

// What all extensions of TLS 1.3 have in common. A processor serves one extension type in one kind of message, a container the whole block of a
// message. Both live for one message: what later messages need stands in the protocol processor, the handle or the session.

class tls13ExtnProcessor : public tls13ProcessorBase {
public:
    using tls13ProcessorBase::tls13ProcessorBase;

    bool present = false;  // an extension was built, or one was received and accepted

    virtual void decode(TLSV13SingleExtension&) {}
    virtual void encode(TLSV13SingleExtension&) {}  // leaves `present` alone when there is nothing to send

    struct TraceNames {
        const char *decode, *encode;
    };
    virtual TraceNames getTraceNames() const = 0;

protected:
    EnvironmentHandle& environment() const;
    SecureSocSettings& settings() const;

    // The received extension as its codec. Another type throws Code::wrongState with this text.
    template <class Codec>
    Codec read(TLSV13SingleExtension& extension, const char* wrongType) const {
        if (extension.extension_type.get() != Codec::type)
            throwError<ZVTSSLException>(Code::wrongState, wrongType);
        Codec codec;
        codec.assign(extension);
        return codec;
    }
    template <class Codec>
    void write(TLSV13SingleExtension& extension, Codec&& codec) {
        extension.assign(codec);
        present = true;
    }
};

#define TLS13_EXTENSION_PROCESSOR(Name)              \
    using tls13ExtnProcessor::tls13ExtnProcessor;    \
    TraceNames getTraceNames() const override {      \
        return {#Name "::decode", #Name "::encode"}; \
    }

// A container's table: which processor serves a type, and what a second extension of this type is called.
struct tls13ExtnRow {
    unsigned type;
    tls13ExtnProcessor& processor;
    const char* duplicate;
};

class tls13HandshakeExtnProcessor : public tls13ProcessorBase {
public:
    using tls13ProcessorBase::tls13ProcessorBase;

    virtual void decode(TLSV13ExtensionList&) {}  // reads a received block
    virtual void encode(TLSV13ExtensionList&) {}  // replaces the list by the extensions that are due, in the order of the wire

protected:
    static void append(TLSV13ExtensionList& list, tls13ExtnProcessor& processor);  // when it has something to send
    // Hands an extension to its processor. false: the table has no row for it.
    static bool dispatch(TLSV13SingleExtension& extension, std::span<const tls13ExtnRow> rows);
    static void dispatchAll(TLSV13ExtensionList& list, std::span<const tls13ExtnRow> rows);
    static void traceType(const TLSV13SingleExtension& extension, const char* text = "Unknown Extension (hex) ");
};
