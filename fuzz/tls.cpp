/*
 * Runs the input through the codecs for records, handshake messages and hello extensions. The
 * entry point splits it into records, checks the fragments of ChangeCipherSpec and alert records
 * one by one, and hands the handshake bytes to checkMessages as one stream. That cuts the stream
 * into messages and picks codecs from bodies by type; for the two hellos, checkExtensions does the
 * same with the extensions table.
 */
#include "codec/display/transcript.h"
#include "codec/tls/fragments.h"
#include "codec/tls/handshake.h"
#include "fuzzing.h"

namespace {

template <class Codec>
void check(ZVTASNCBuffer input) {
    checkCodec(input, [] { return std::make_unique<Codec>(); });
}

// The body of message 12 does not say which key exchange it belongs to. The kind is a template
// argument, not a parameter, so that the function fits the plain pointer in Row.
template <int Kind>
void checkServerKeyExchange(ZVTASNCBuffer input) {
    checkCodec(input, [] { return std::make_unique<SSLV3ServerKeyExchange>(Kind); });
}

struct Row {
    unsigned type;
    void (*check)(ZVTASNCBuffer);
};

constexpr Row bodies[] = {
    {1, check<SSLV3ClientHello>},
    {2, check<SSLV3ServerHello>},
    {4, check<TLSV10NewSessionTicket>},
    {4, check<zvtNewSessionTicket>},
    {4, check<zvtNewSessionTicket::myticket>},
    {11, check<SSLV3Certificate>},
    {12, checkServerKeyExchange<SSLV3ServerKeyExchange::RSA>},
    {12, checkServerKeyExchange<SSLV3ServerKeyExchange::DH>},
    {12, checkServerKeyExchange<SSLV3ServerKeyExchange::ECDH>},
    {15, check<SSLV3CertificateVerify>},
    {15, check<TLSV12CertificateVerify>},
    {16, check<SSLV3ClientKeyExchange>},
    {20, check<TLSV10Finished>},
    {22, check<TLSV10CertificateStatus>},
};

// trusted_ca_keys is decoded from two forms but encoded in one, so some encodings are ambiguous.
void readTrustedAuthorities(ZVTASNCBuffer input) {
    // Caught here, so that a malformed extension does not end the loop in checkMessages.
    try {
        zvtsslData in(input);
        SSLV3Extension_TCA extension;
        extension.decode(in);
        encodedBy(extension);
    } catch (const ZVTException&) {
    }
}

constexpr Row extensions[] = {
    {0, check<SSLV3Extension_SNI>},      {3, readTrustedAuthorities},        {5, check<SSLV3Extension_CSR>},   {10, check<SSLV3Extension_ECURVES>},
    {11, check<SSLV3Extension_EPOINTS>}, {13, check<SSLV3Extension_SA>},     {16, check<SSLV3Extension_ALPN>}, {17, check<SSLV3Extension_CSRV2>},
    {21, check<SSLV3Extension_PADDING>}, {22, check<SSLV3Extension_ETM>},    {23, check<SSLV3Extension_EMS>},  {26, check<SSLV3Extension_LTS>},
    {35, check<SSLV3Extension_ST>},      {13172, check<SSLV3Extension_NPN>},
};

// Goes on after a match, since rows may share a type: a body of type 4 is tried with three codecs.
// A type without a row is skipped.
void run(std::span<const Row> rows, unsigned type, ZVTASNCBuffer input) {
    for (const Row& row : rows)
        if (row.type == type)
            row.check(input);
}

template <class Hello>
void checkExtensions(ZVTASNCBuffer body) {
    if (const auto hello = checkCodec(body, [] { return std::make_unique<Hello>(); }))
        for (unsigned i = 0; i < hello->extensions.list.count(); ++i) {
            SSLV3SingleExtension& extension = hello->extensions.list.at(i);
            run(extensions, extension.extension_type.get(), encodedBy(extension));
        }
}

void checkMessages(ZVTASNCBuffer input) {
    zvtsslData messages(input);
    SSLV3Handshake message;
    try {
        while (messages.getRemaining() != 0) {
            message.decode(messages);
            run(bodies, message.hs_msg_type.get(), message.hs_body.value);
            // The row in bodies has checked the hello already, but run returns nothing, so the
            // hello is decoded again to reach its extensions.
            if (message.hs_msg_type.get() == 1)
                checkExtensions<SSLV3ClientHello>(message.hs_body.value);
            if (message.hs_msg_type.get() == 2)
                checkExtensions<SSLV3ServerHello>(message.hs_body.value);
        }
    } catch (const ZVTException&) {
    }
    // Takes the whole input from its start, even if a broken message has ended the loop.
    printTranscript<SSLV3HandshakeTransscriptDissector>(input);
}

}  // namespace

// The input is a sequence of records, and is also read as a hello in SSLv2 format.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* bytes, std::size_t size) {
    const ZVTASNCBuffer input(bytes, static_cast<unsigned>(size));
    check<SSLV2ClientHello>(input);

    for (const PlainRecord& record : recordsIn(input)) {
        if (record.type == ContentType::changeCipherSpec)
            check<SSLV3ChangeCipherSpec>(record.fragment);
        else if (record.type == ContentType::alert)
            check<SSLV3Alert>(record.fragment);
    }
    checkMessages(handshakeBytesIn(input));
    return 0;
}
