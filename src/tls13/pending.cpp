// Stands in until the extension processors are there; goes together with the present extensions.h.

#include "codec/exceptions.h"
#include "tls13/extensions.h"

// The linker prefers an ordinary definition to a weak one, so a real body can be added elsewhere
// without a duplicate symbol.
#define STANDIN __attribute__((weak))
// The three functions that handle extension lists throw, while the two queries answer false and
// setStatusWanted does nothing.
#define PENDING_BODY(Name)                                                                       \
    STANDIN void Name::encode(TLSV13ExtensionList&) { throwError<ZVTSSLException>(-29); }        \
    STANDIN void Name::decode(TLSV13ExtensionList&) { throwError<ZVTSSLException>(-29); }        \
    STANDIN void Name::decodeSupportedVersions(TLSV13ExtensionList&) { throwError<ZVTSSLException>(-2000); } \
    STANDIN bool Name::isKeyShareEmpty() const { return false; }                                 \
    STANDIN bool Name::isRetryNeeded() const { return false; }                                   \
    STANDIN void Name::setStatusWanted() {}

// Each class must declare all six members with these signatures, or its line does not compile.
PENDING_BODY(tls13ClientHelloExtns)
PENDING_BODY(tls13ClientHelloRetryExtns)
PENDING_BODY(tls13ServerHelloExtns)
PENDING_BODY(tls13ServerHelloRetryExtns)
PENDING_BODY(tls13HelloRetryRequestExtns)
PENDING_BODY(tls13EncryptedExtensionsExtns)
PENDING_BODY(tls13CertificateRequestExtns)
PENDING_BODY(tls13CertificateEntryExtns)
