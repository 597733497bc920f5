#pragma once

#include <cstdint>
#include <memory>

#include "certificate/testers.h"
#include "cms/crypto/factory.h"
#include "cms/crypto/key.h"
#include "codec/stream/data.h"
#include "state/context.h"
#include "state/handle.h"
#include "state/keyrecord.h"

// Services for own keys. Functions that return int return 0 or a code, which can also be positive: test for != 0.

// Chooses the own key by its label; an empty label means the default key. A client may continue without a key. A server gets Code::noSuchLabel, the
// status of an incomplete key, or Code::outOfDate.
int cms_setSSLKey(const ZVTString& label, KeyRole role, SSLHandle& engine);
int cms_getMyCertChain(const SSLHandle& engine, ZVTASNCBuffer& chain);  // a view of the chain, with its root; empty without a key

// Client: lets the application choose its key for the authorities that the server has named (u16 length and DER for each, no total). Call it for
// every request, even if it names none. Code::badCertificate: the application ends the handshake.
int cms_processServerIssuersList(SSLHandle& engine, ZVTASNCBuffer names);
// Client: adds the keys of all tokens to the connection's own, using its prompts. Returns their names in the order found, including repetitions.
std::vector<ZVTString> findTokenKeys(SSLHandle& engine);

int cms_validatePassword(ZVTContext& context, const ZVTString& label, const char* password);

// Returns the key's status, or Code::noSuchLabel. Describes the certificate even if the status is an error. The array belongs to the key's record.
// connection may be null.
int cms_getCertByLabel(ZVTContext& context, const ZVTString& label, cms_cert_data_elem_t*& elements, std::uint32_t& count,
                       SecureSocHandle* connection);

// The short RSA key that a server signs for the export suites.
class ZVTRSATempKeyPair {
public:
    explicit ZVTRSATempKeyPair(const ZVTKRYAlgorithmFactory* factory, unsigned bits = 512);

    ZVTBuffer parameters;  // ServerRSAParams, ready to be signed and sent
    ZVTKRYKey privateKey;
};
// The current pair, or a new one if it is older than 300 seconds; null without an attached provider. The connection that sends the public key keeps
// this pointer until it has decrypted the premaster secret.
std::shared_ptr<ZVTRSATempKeyPair> getTemporaryRsaKeyPair(ZVTContext& context);
