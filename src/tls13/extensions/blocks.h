#pragma once

#include "tls13/extensions/processors.h"

// The extension blocks of the messages. What they send and read stands in the table; each one decides what has to fit together.

class tls13ClientHelloExtns : public tls13HandshakeExtnProcessor {
public:
    tls13ClientHelloExtns(tls13ProtocolProcessor* processor, SSLHandle* engine, ExtnPlace place = ExtnPlace::clientHello)
        : tls13HandshakeExtnProcessor(processor, engine, place) {}
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
    // Before anything else of a received hello. Sets the version, or throws Code::fallbackSignal: the older engine is to take over.
    virtual void decodeSupportedVersions(TLSV13ExtensionList& list);

    bool isRetryNeeded() const;  // server: no share was acceptable, so it has to ask for another one

protected:
    static constexpr const char* onlyClientsEncode = "Only clients can encode a client_hello extn.";
    static constexpr const char* onlyServersDecode = "Clients should not decode client_hellos.";

    // Client
    void appendEnding(TLSV13ExtensionList& list);  // padding and ticket
    // Server
    void decodeOffers(TLSV13ExtensionList& list);                   // all but the key exchange
    void decodeKeys(TLSV13ExtensionList& list, bool mayUseTicket);  // chooses the certificate, then takes ticket and share

private:
    void appendPadding(TLSV13ExtensionList& list, unsigned following);
    void chooseKey();  // one whose signatures the client accepts
    bool isKeyAccepted(bool demandsCurve) const;
};

class tls13ClientHelloRetryExtns : public tls13ClientHelloExtns {  // of the second ClientHello
public:
    tls13ClientHelloRetryExtns(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13ClientHelloExtns(processor, engine, ExtnPlace::secondClientHello) {}
    void decode(TLSV13ExtensionList& list) override;
    void encode(TLSV13ExtensionList& list) override;
    void decodeSupportedVersions(TLSV13ExtensionList& list) override;

private:
    bool mayVanish(unsigned type) const;
    void repeat(TLSV13ExtensionList& list, unsigned type);  // as the first hello had it, if it did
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
    void decode(TLSV13ExtensionList& list) override;  // throws Code::fallbackSignal when the server chose an older version
    void encode(TLSV13ExtensionList& list) override;

protected:
    void decodeVersion(TLSV13ExtensionList& list, const char* notOffered);
    bool decodeAnswer(TLSV13SingleExtension& extension);  // false: not one that a ServerHello has
};

class tls13ServerHelloRetryExtns : public tls13ServerHelloExtns {  // of the ServerHello behind a HelloRetryRequest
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

// One for each entry. The OCSP answer is about that certificate, not about the connection, so no row of the table serves it.
class tls13CertificateEntryExtns : public tls13ProcessorBase {
public:
    using tls13ProcessorBase::tls13ProcessorBase;
    void decode(TLSV13ExtensionList& list);
    void encode(TLSV13ExtensionList& list);

    void setStatusWanted() { d_isStatusWanted = true; }    // before encode: this entry may carry an OCSP answer
    void setEntry(StapleCheck& staples, unsigned index) {  // before decode: who judges the answers for this chain, and the entry's place in it
        d_statusRequest.staples = &staples;
        d_statusRequest.entry = index;
    }

private:
    bool d_isStatusWanted = false;
    tls13CertificateEntryStatusRequest d_statusRequest{&owner, &engine};
};
