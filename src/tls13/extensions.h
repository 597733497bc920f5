/*
 * Defines eight extension-block classes with one common interface: build with a processor and a
 * handle, then encode or decode an extension list. One macro generates them all, and the
 * constructor ignores both arguments.
 */
#pragma once

// Stands in until the extension processors are there: whoever brings them overwrites this file and deletes pending.cpp.

#include "tls13/protocolprocessor.h"

// The methods are only declared here, so each one that is called needs a definition for that
// class, or the program does not link.
#define PENDING_BLOCK(Name)                                  \
    class Name {                                             \
    public:                                                  \
        Name(tls13ProtocolProcessor*, SSLHandle*) {}         \
        void encode(TLSV13ExtensionList&);                   \
        void decode(TLSV13ExtensionList&);                   \
        void decodeSupportedVersions(TLSV13ExtensionList&);  \
        bool isKeyShareEmpty() const;                        \
        bool isRetryNeeded() const;                          \
        void setStatusWanted();                              \
    };

PENDING_BLOCK(tls13ClientHelloExtns)
PENDING_BLOCK(tls13ClientHelloRetryExtns)
PENDING_BLOCK(tls13ServerHelloExtns)
PENDING_BLOCK(tls13ServerHelloRetryExtns)
PENDING_BLOCK(tls13HelloRetryRequestExtns)
PENDING_BLOCK(tls13EncryptedExtensionsExtns)
PENDING_BLOCK(tls13CertificateRequestExtns)
PENDING_BLOCK(tls13CertificateEntryExtns)
