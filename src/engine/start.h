#pragma once

class SSLHandle;

// Applies a HandshakeMode: the role of this side, and what a server demands of its client.
void takeRole(SSLHandle& shp, int how);
