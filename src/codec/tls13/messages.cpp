#include "codec/tls13/messages.h"

#include "cms/base/trace.h"
#include "codec/numbers.h"
#include "codec/tls/hellorandom.h"

// ---- Records ----

void TLSV13RecordHeader::decode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13RecordHeader::decode");
    missingBytes = 0;
    if (data.getRemaining() < headerSize) {
        missingBytes = headerSize - data.getRemaining();
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, "more data is required");
    }
    const unsigned start = data.getPosition();
    contentType.decode(data);
    version.decode(data);
    length.decode(data);
    if (!contentType.isValid()) {
        data.setPosition(start);
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "Record Type is not valid");
    }
}

void TLSV13RecordHeader::encode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13RecordHeader::encode");
    contentType.encode(data);
    version.encode(data);
    length.encode(data);
}

void TLSV13Record::decode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Record::decode");
    const unsigned start = data.getPosition();
    TLSV13RecordHeader::decode(data);
    if (length.get() > data.getRemaining()) {
        missingBytes = length.get() - data.getRemaining();
        data.setPosition(start);
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, "more data is required");
    }
    fragment.setExpectedLength(length.get());
    fragment.decode(data);
}

void TLSV13Record::encode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Record::encode");
    if (fragment.expectedLength > 0xFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "fragment does not fit its length");
    length.set(fragment.expectedLength);
    TLSV13RecordHeader::encode(data);
    fragment.encode(data);
}

// ---- The frame of a handshake message ----

void TLSV13HandshakeDissector::decode(const TLSV13Record& record) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13HandshakeDissector::decode");
    if (record.contentType.get() != ContentType::handshake)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "record type wrong");
    zvtsslData messages(record.fragment.value);
    OwnedList::decode(messages);
}

void TLSV13HandshakeDissector::encode(TLSV13Record& record) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13HandshakeDissector::encode");
    zvtsslData messages;
    OwnedList::encode(messages);
    record.contentType.set(ContentType::handshake);
    record.fragment.setValue(messages.takeBuffer());
}

// ---- Hellos ----

void TLSV13CipherSuites::decode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13CipherSuites::decode");
    clear();
    zvtsslDissector_Length2ByteVector::decode(data);
    d_suites.reserve(length / 2);
    decodeElements(value, d_suites);
}

const TLSV13SingleCipherSuite& TLSV13CipherSuites::at(unsigned index) const {
    if (index >= d_suites.size())
        throw std::out_of_range("vector::_M_range_check");
    return d_suites[index];
}

bool TLSV13ServerHello::isHelloRetryRequest() const {
    return random.value == helloRetryRequestRandom;
}

void TLSV13HelloRetryRequest::encode(zvtsslData& data) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13HelloRetryRequest::encode");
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
