#pragma once

class SSLHandle;

// Notes what a HandshakeMode says: the side, and what a server wants of its client.
void takeRole(SSLHandle& shp, int how);
