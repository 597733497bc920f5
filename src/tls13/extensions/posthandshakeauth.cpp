// A client says that it may be asked for its certificate after the handshake.

#include "tls13/extensions/processors.h"

void tls13ClientHelloPostHandshakeAuth::encode(TLSV13SingleExtension& extension) {
    demandClient("isServer");
    write(extension, TLSV13Extension_PostHandshakeAuth());
}

void tls13ClientHelloPostHandshakeAuth::decode(TLSV13SingleExtension& extension) {
    demandServer("!isServer");
    read<TLSV13Extension_PostHandshakeAuth>(extension, "Extn type was not a post_handshake_auth type.");
    present = true;
}
