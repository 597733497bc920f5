// With this extension, a client allows requests for its certificate after the handshake.

#include "tls13/extensions/processors.h"

void tls13ClientHelloPostHandshakeAuth::encode(TLSV13SingleExtension& extension) {
    if (settings().postHandshakeAuthEnable)
        write(extension, TLSV13Extension_PostHandshakeAuth());
}

void tls13ClientHelloPostHandshakeAuth::decode(TLSV13SingleExtension& extension) {
    read<TLSV13Extension_PostHandshakeAuth>(extension);
    present = true;
}
