/*
 * Checks the connection handle once at construction, and gives derived processors their guards for
 * the role and their way to refuse a message.
 */
#include "tls13/processorbase.h"

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "state/handle.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/alertprocessor.h"

namespace {

SSLHandle& demandHandle(SSLHandle* engine) {
    if (engine == nullptr)
        throwError<ZVTSSLException>(Code::wrongState, "SSLHandle was NULL");
    return *engine;
}

}  // namespace

// The check sits in the initializer because a reference member cannot be bound later.
tls13ProcessorBase::tls13ProcessorBase(tls13ProtocolProcessor* processor, SSLHandle* engine) : owner(*processor), engine(demandHandle(engine)) {}

// Being noreturn, this relies on encode to leave by an exception.
void tls13ProcessorBase::refuse(unsigned alert, int code) const {
    owner.getAlertProcessor()->encode(alert, code);
}

void tls13ProcessorBase::demandServer(const char* text) const {
    if (!engine.isServer)
        throwError<ZVTSSLException>(Code::wrongState, text);
}

void tls13ProcessorBase::demandClient(const char* text) const {
    if (engine.isServer)
        throwError<ZVTSSLException>(Code::wrongState, text);
}
