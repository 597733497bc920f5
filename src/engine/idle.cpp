#include "engine/idle.h"

#include "cms/base/memory.h"
#include "state/connection.h"
#include "state/handle.h"

void releaseHandshakeMemory(SSLHandle& shp) {
    discard(shp.keyHolder, shp.client_server_hello_hash);  // keyMaterial stays: a DTLS server still has to change its write keys
    discard(shp.sharedList, shp.peerSignatureAlgorithms, shp.certificateRequestAlgorithms, shp.offeredSignatureAlgorithms);
    discard(shp.offeredExtensions, shp.peerCertificateBefore, shp.peerIdBefore, shp.resumedServerName, shp.postFinishedMessages);
    discard(shp.peerCertificateChain, shp.peerPublicKey);  // from here on, provenPeer describes the peer
    if (shp.connection->d_valManagerPtr)
        shp.connection->d_valManagerPtr->shrink();
    if (shp.handshakeMessages.getRemaining() == 0)
        discard(shp.handshakeMessages);
    shp.handshakeBuffer = ZVTFastBuffer(shp.handshakeBuffer);  // a copy has no spare room
}
