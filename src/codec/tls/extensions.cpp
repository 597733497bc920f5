#include "codec/tls/extensions.h"

#include <algorithm>

namespace {
constexpr unsigned sha1Length = 20;

ZVTASNCBuffer bytesOf(const ZVTString& text) {
    return ZVTASNCBuffer(std::string_view(text));
}
}  // namespace

void SSLV3HelloExtensions::decode(zvtsslData& data) {
    list.clear();
    if (data.getRemaining() == 0) {
        setValue(ZVTFastBuffer());
        return;
    }
    LengthVector::decode(data);
    zvtsslInnerData block(value);
    list.decode(block);
}

void SSLV3HelloExtensions::encode(zvtsslData& data) {
    if (list.empty())
        return;
    zvtsslData block;
    list.encode(block);
    setValue(block.takeBuffer());
    LengthVector::encode(data);
}

void SSLV3Extension_SNI::ServerNameList::decode(zvtsslData& data) {
    zvtsslDissector_Length2ByteVector server_name_list;
    server_name_list.decode(data);
    clear();
    hostNames.clear();
    zvtsslInnerData names(server_name_list.value);
    while (names.getRemaining() != 0) {
        ServerName name;
        name.decode(names);
        hostNames.emplace_back(ZVTASNCBuffer(name.host_name.value));
        addChild(std::move(name));
    }
}

void SSLV3Extension_SNI::ServerNameList::encode(zvtsslData& data) {
    clear();
    for (const ZVTString& hostName : hostNames)
        addChild(ServerName()).host_name.setValue(bytesOf(hostName));
    zvtsslData names;
    OwnedList::encode(names);
    zvtsslDissector_Length2ByteVector server_name_list;
    server_name_list.setValue(names.takeBuffer());
    server_name_list.encode(data);
}

void SSLV3Extension_ALPN::decodeBody(zvtsslData& body) {
    protocolNames.clear();
    if (body.getRemaining() < 3)
        return;
    zvtsslDissector_Length2ByteVector protocol_name_list;
    protocol_name_list.decode(body);
    zvtsslInnerData names(protocol_name_list.value);
    do {  // an empty list inside a longer body is malformed
        zvtsslDissector_Length1ByteVector name;
        name.decode(names);
        protocolNames.emplace_back(ZVTASNCBuffer(name.value));
    } while (names.getRemaining() != 0);
}

void SSLV3Extension_ALPN::encodeBody(zvtsslData& body) {
    zvtsslData names;
    for (const ZVTString& protocolName : protocolNames) {
        zvtsslDissector_Length1ByteVector name;
        name.setValue(bytesOf(protocolName));
        name.encode(names);
    }
    zvtsslDissector_Length2ByteVector protocol_name_list;
    protocol_name_list.setValue(names.takeBuffer());
    protocol_name_list.encode(body);
}

void SSLV3Extension_SA::SignatureAndHashAlgorithm::decode(zvtsslData& data) {
    hash.decode(data);
    signature.decode(data);
}

void SSLV3Extension_SA::SignatureAndHashAlgorithm::encode(zvtsslData& data) {
    hash.encode(data);
    signature.encode(data);
}

void CSR_CertificateStatusRequest::decode(zvtsslData& data) {
    if (peekNumber(data, 1) != 1)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong status_type");
    Message::decode(data);
}

void CSR_CertificateStatusRequest::encode(zvtsslData& data) {
    status_type.set(1);
    Message::encode(data);
}

void SSLV3Extension_CSR::decodeBody(zvtsslData& body) {
    request = {};
    if (body.getRemaining() != 0)
        request.decode(body);
}

void CertificateStatusRequestItemV2::decode(zvtsslData& data) {
    const unsigned kind = peekNumber(data, 1);
    if (kind != 1 && kind != 2)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong status_type");
    Message::decode(data);
}

void CertificateStatusRequestItemV2::encode(zvtsslData& data) {
    status_type.set(2);
    Message::encode(data);
}

void SSLV3Extension_CSRV2::decodeBody(zvtsslData& body) {
    list.clear();
    if (body.getRemaining() == 0)
        return;
    zvtsslDissector_Length2ByteVector items;
    items.decode(body);
    zvtsslInnerData in(items.value);
    list.decode(in);
}

void SSLV3Extension_CSRV2::encodeBody(zvtsslData& body) {
    zvtsslData encoded;
    list.encode(encoded);
    zvtsslDissector_Length2ByteVector items;
    items.setValue(encoded.takeBuffer());
    items.encode(body);
}

SSLV3Extension_PADDING::SSLV3Extension_PADDING(unsigned helloLength) {
    constexpr unsigned least = 256, wanted = 512;
    if (helloLength < least || helloLength > wanted)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "not needed");
    ZVTFastBuffer zeros;
    zeros.resize(wanted - helloLength);
    body.setValue(std::move(zeros));
}

void SSLV3Extension_PADDING::decodeBody(zvtsslData& data) {
    BodyExtension::decodeBody(data);
    const ZVTASNCBuffer bytes = body.value;
    if (std::any_of(bytes.begin(), bytes.end(), [](unsigned char byte) { return byte != 0; }))
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_PADDING, "non zero data");
}

void SSLV3Extension_LTS::decodeBody(zvtsslData& body) {
    if (body.getRemaining() != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "extension_data not empty");
}

SSLV3Extension_TCA::TrustedAuthority::TrustedAuthority(unsigned kind) : identifierKind(kind), identifier_type(kind) {
    if (kind > 3)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "range");
}

const zvtsslDissector_Length2ByteVector* SSLV3Extension_TCA::TrustedAuthority::identifier() const {
    switch (identifierKind) {
        case 1:
            return &key_sha1_hash;
        case 2:
            return &x509_name;
        case 3:
            return &cert_sha1_hash;
        default:
            return nullptr;
    }
}

zvtsslDissector_Length2ByteVector* SSLV3Extension_TCA::TrustedAuthority::identifier() {
    return const_cast<zvtsslDissector_Length2ByteVector*>(std::as_const(*this).identifier());
}

void SSLV3Extension_TCA::TrustedAuthority::decodeKind(zvtsslData& data) {
    const unsigned kind = peekNumber(data, 1);
    if (kind > 3)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, ("wrong extension_type: " + std::to_string(kind)).c_str());
    identifier_type.decode(data);
    identifierKind = kind;
}

void SSLV3Extension_TCA::TrustedAuthority::decode(zvtsslData& data) {
    decodeKind(data);
    if (auto* selected = identifier())
        selected->decode(data);
}

void SSLV3Extension_TCA::TrustedAuthority::decodePublished(zvtsslData& data) {
    decodeKind(data);
    if (identifierKind == 2) {
        x509_name.decode(data);
    } else if (auto* hash = identifier()) {
        zvtsslDissector_Opaque bare(sha1Length);
        bare.decode(data);
        hash->setValue(std::move(bare.value));
    }
}

void SSLV3Extension_TCA::TrustedAuthority::encode(zvtsslData& data) {
    identifier_type.set(identifierKind);
    identifier_type.encode(data);
    if (auto* selected = identifier())
        selected->encode(data);
}

const zvtsslDissector& SSLV3Extension_TCA::TrustedAuthority::at(unsigned index) const {
    if (index == 0)
        return identifier_type;
    if (index >= count())
        throwOutOfRange();
    return *identifier();
}

bool SSLV3Extension_TCA::decodePublishedList(zvtsslData& body) {
    if (body.getRemaining() < 2 || peekNumber(body, 2) != body.getRemaining() - 2)
        return false;
    const unsigned start = body.getPosition();
    body.advance(2);
    try {
        while (body.getRemaining() != 0) {
            TrustedAuthority authority;
            authority.decodePublished(body);
            authorities.addChild(std::move(authority));
        }
        return true;
    } catch (const zvtsslDissectorException&) {  // it is not the standard form, so it must be that of this library
        authorities.clear();
        body.setPosition(start);
        return false;
    }
}

void SSLV3Extension_TCA::decodeBody(zvtsslData& body) {
    authorities.clear();
    if (!decodePublishedList(body))
        authorities.decode(body);
}
