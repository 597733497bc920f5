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

// The services around own keys. What answers int answers 0 or a code, negative or public: test != 0.

// Chooses the own key by its label; an empty one stands for the default key. A client may go on without a key, a server gets Code::noSuchLabel, the
// status of a key that is not complete, or Code::outOfDate when it is out of date.
int cms_setSSLKey(const ZVTString& label, KeyRole role, SSLHandle& engine);
int cms_getMyCertChain(const SSLHandle& engine, ZVTASNCBuffer& chain);  // a view: chain form, no total, root included; empty: no key

// Client: lets the application choose its key for the authorities that the server named (u16 length and DER for each, no total). Call it for
// every request, also when it names none. Code::badCertificate: the application ends the handshake.
int cms_processServerIssuersList(SSLHandle& engine, ZVTASNCBuffer names);
// Client: adds the keys of all tokens to the connection's own, with the help of its prompts. Answers their names as it meets them, repeats included.
std::vector<ZVTString> findTokenKeys(SSLHandle& engine);

int cms_validatePassword(ZVTContext& context, const ZVTString& label, const char* password);

// Hands out the key record's own array, or answers Code::noSuchLabel. connection may be null.
int cms_getCertByLabel(ZVTContext& context, const ZVTString& label, cms_cert_data_elem_t*& elements, std::uint32_t& count,
                       SecureSocHandle* connection);

// The short RSA key that a server signs for the export suites.
class ZVTRSATempKeyPair {
public:
    explicit ZVTRSATempKeyPair(const ZVTKRYAlgorithmFactory* factory, unsigned bits = 512);

    ZVTBuffer parameters;  // ServerRSAParams, ready to be signed and sent
    ZVTKRYKey privateKey;
};
// The pair in use, made anew when it is older than 300 seconds; null without an attached provider. The connection that announces it keeps this
// pointer until the premaster secret is open.
std::shared_ptr<ZVTRSATempKeyPair> getTemporaryRsaKeyPair(ZVTContext& context);
