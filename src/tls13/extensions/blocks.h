#pragma once

#include "tls13/extensions/processors.h"

// The extension blocks of the messages. The table lists what they send and read; each block checks which extensions must go together.

class tls13ClientHelloExtns : public tls13HandshakeExtnProcessor {
public:
    tls13ClientHelloExtns(tls13ProtocolProcessor* processor, SSLHandle* engine, ExtnPlace place = ExtnPlace::clientHello)
        : tls13HandshakeExtnProcessor(processor, engine, place) {}
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
    // Call this first for a received hello. Sets the version, or throws Code::fallbackSignal: then the older engine takes over.
    virtual void decodeSupportedVersions(TLSV13ExtensionList& list);

    bool isRetryNeeded() const;  // server: no share was acceptable, so it must request another one

protected:
    static constexpr const char* onlyClientsEncode = "Only clients can encode a client_hello extn.";
    static constexpr const char* onlyServersDecode = "Clients should not decode client_hellos.";

    // Client
    void appendEnding(TLSV13ExtensionList& list);  // padding and ticket
    // Server
    void decodeOffers(TLSV13ExtensionList& list);                   // everything that needs no special order
    void decodeKeys(TLSV13ExtensionList& list, bool mayUseTicket);  // chooses the certificate, then processes ticket and share

private:
    void appendPadding(TLSV13ExtensionList& list, unsigned following);
    void chooseKey();  // chooses a key whose signatures the client accepts
    bool isKeyAccepted(bool demandsCurve) const;
};

class tls13ClientHelloRetryExtns : public tls13ClientHelloExtns {  // for the second ClientHello
public:
    tls13ClientHelloRetryExtns(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13ClientHelloExtns(processor, engine, ExtnPlace::secondClientHello) {}
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
    void decodeSupportedVersions(TLSV13ExtensionList& list) override;

private:
    bool mayVanish(unsigned type) const;
    void repeat(TLSV13ExtensionList& list, unsigned type);  // copies the extension from the first hello, if it was there
    void demandSameTypes(TLSV13ExtensionList& list);
    void demandSame(TLSV13ExtensionList& list, unsigned type);
};

class tls13HelloRetryRequestExtns : public tls13HandshakeExtnProcessor {
public:
    tls13HelloRetryRequestExtns(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13HandshakeExtnProcessor(processor, engine, ExtnPlace::helloRetryRequest) {}
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
};

class tls13ServerHelloExtns : public tls13HandshakeExtnProcessor {
public:
    tls13ServerHelloExtns(tls13ProtocolProcessor* processor, SSLHandle* engine, ExtnPlace place = ExtnPlace::serverHello)
        : tls13HandshakeExtnProcessor(processor, engine, place) {}
    void decode(TLSV13ExtensionList& list) override;  // throws Code::fallbackSignal if the server has chosen an older version
    void encode(TLSV13ExtensionList& list) override;

protected:
    void decodeVersion(TLSV13ExtensionList& list, const char* notOffered);
    bool decodeAnswer(TLSV13SingleExtension& extension);  // false: a ServerHello cannot have this extension
};

class tls13ServerHelloRetryExtns : public tls13ServerHelloExtns {  // for the ServerHello after a HelloRetryRequest
public:
    tls13ServerHelloRetryExtns(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13ServerHelloExtns(processor, engine, ExtnPlace::secondServerHello) {}
    void decode(TLSV13ExtensionList& list) override;
};

class tls13EncryptedExtensionsExtns : public tls13HandshakeExtnProcessor {
public:
    tls13EncryptedExtensionsExtns(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13HandshakeExtnProcessor(processor, engine, ExtnPlace::encryptedExtensions) {}
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
};

class tls13CertificateRequestExtns : public tls13HandshakeExtnProcessor {
public:
    tls13CertificateRequestExtns(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13HandshakeExtnProcessor(processor, engine, ExtnPlace::certificateRequest) {}
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
};

// One object for each entry. The OCSP answer is about that certificate, not about the connection, so no row of the table processes it.
class tls13CertificateEntryExtns : public tls13ProcessorBase {
public:
    using tls13ProcessorBase::tls13ProcessorBase;
    void decode(TLSV13ExtensionList& list);
    void encode(TLSV13ExtensionList& list);

    void setStatusWanted() { d_isStatusWanted = true; }    // call this before encode: this entry may contain an OCSP answer
    void setEntry(StapleCheck& staples, unsigned index) {  // call before decode: the checker for this chain's answers, and the entry's place in it
        d_statusRequest.staples = &staples;
        d_statusRequest.entry = index;
    }

private:
    bool d_isStatusWanted = false;
    tls13CertificateEntryStatusRequest d_statusRequest{&owner, &engine};
};
