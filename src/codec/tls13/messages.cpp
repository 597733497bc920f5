/*
 * Handles the parts of the TLS 1.3 messages that one plain pass over the fields cannot. A
 * length-prefixed vector is first read as raw bytes and then split into elements; certificate
 * entries are written the other way round, elements first, so that their total length is known. A
 * retry request is a server hello that is told apart by its random alone.
 */
#include "codec/tls13/messages.h"

#include "cms/base/trace.h"
#include "codec/tls/hellorandom.h"

// ---- Hellos ----

void TLSV13CipherSuites::decode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13CipherSuites::decode");
    zvtsslDissector_Length2ByteVector::decode(data);
    // Each suite takes two bytes, so a length of 6 makes room for 3.
    d_suites.reserve(length / 2);
    decodeElements(value, d_suites);
}

bool TLSV13ServerHello::isHelloRetryRequest() const {
    return random.value == helloRetryRequestRandom;
}

void TLSV13HelloRetryRequest::encode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13HelloRetryRequest::encode");
    // Set on each call, so a random that the caller has stored is overwritten.
    random.setValue(helloRetryRequestRandom);
    TLSV13ServerHello::encode(data);
}

// ---- Certificates ----

void TLSV13Certificate::CertificateEntries::decode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Certificate::CertificateEntries::decode");
    zvtsslDissector_Length3ByteVector::decode(data);
    if (length == 0)
        return;
    zvtsslInnerData entries(value);
    list.decode(entries);
}

void TLSV13Certificate::CertificateEntries::encode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Certificate::CertificateEntries::encode");
    zvtsslData entries;
    list.encode(entries);
    setValue(entries.takeBuffer());
    zvtsslDissector_Length3ByteVector::encode(data);
}
