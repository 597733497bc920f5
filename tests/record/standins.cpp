// These tests need an engine object and a security context to hang records on, but no engine and no key store behind them. The weak
// definitions here keep both out of the program.

#include "record/flight.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/handle.h"

// If the real definitions are linked as well, the linker prefers them and reports no duplicates.
#define STANDIN __attribute__((weak))

STANDIN ZVTContext::ZVTContext(EnvironmentHandle& owner) : environment(&owner) {}
STANDIN ZVTContext::~ZVTContext() = default;
STANDIN ZVTKeyRecord::~ZVTKeyRecord() = default;
STANDIN CertDataArray::~CertDataArray() = default;

STANDIN std::shared_ptr<SSLHandle> SSLHandle::Create(std::uint32_t mask, SecureSocHandle* owner, bool server) {
    return std::make_shared<SSLHandle>(mask, owner, server);
}
// Reads `owner` at once, so the connection must exist and already have its context.
STANDIN SSLHandle::SSLHandle(std::uint32_t mask, SecureSocHandle* owner, bool server)
    : connection(owner), context(owner->context.get()), isServer(server), enabledProtocols(mask) {
    // The flight gets a pointer back to this handle, and its type does not depend on the protocols
    // in `mask`.
    handshakeFlight = std::make_shared<TLSV10HandshakeFlight>(this);
}
STANDIN SSLHandle::~SSLHandle() = default;
// Resets the flight alone; sequence numbers and waiting output stay as they are.
STANDIN void SSLHandle::Reset() {
    handshakeFlight->reset();
}
STANDIN void SSLHandle::setCurrentRecord(const SSLV3Record&) {}
STANDIN void SSLHandle::setCurrentRecordFromHandshake(const SSLV3Handshake&) {}
STANDIN void SSLHandle::decodeCurrentRecord(zvtsslDissector&) {}
STANDIN void SSLHandle::appendCurrentRecord(zvtsslData&) {}
// Leaves the results as the caller set them, because there is no certificate to describe.
STANDIN void SSLHandle::getLocalCertificateKeyInfo(std::uint32_t&, std::uint32_t&, ZVTASNECParameters&, ZVTASNx509Extensions&) {}
STANDIN void SSLHandle::getLocalCertificateSignatureInfo(std::uint32_t&, bool&, std::uint32_t&, std::uint32_t&, ZVTASNECParameters&,
                                                         ZVTASNx509Extensions&) {}
STANDIN bool SSLHandle::isUsingNonBlockingHandshakes() const {
    return connection->environment->useIoEventsHandshake;
}
// A server that has received the ticket extension queues its flight even without I/O events.
STANDIN bool SSLHandle::isQueueingHandshakeFlight() const {
    return isUsingNonBlockingHandshakes() || (isServer && ticketExtensionReceived);
}
