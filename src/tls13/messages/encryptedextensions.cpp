// The server's answers that need not be sent in the clear with its hello.

#include "codec/numbers.h"
#include "tls13/extensions/blocks.h"
#include "tls13/messages/messageprocessor.h"

void tls13EncryptedExtensions::encode(TLSV13Handshake& message) {
    TLSV13EncryptedExtensions extensions;
    tls13EncryptedExtensionsExtns(&owner, &engine).encode(extensions.list);
    writeBody(message, HandshakeType::encryptedExtensions, extensions);
}

void tls13EncryptedExtensions::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::encryptedExtensions);
    TLSV13EncryptedExtensions extensions;
    readBody(message, extensions);
    tls13EncryptedExtensionsExtns(&owner, &engine).decode(extensions.list);
}
