/*
 * Reassembles handshake messages from the fragments in an input and puts each complete message
 * through two checks. The body of a hello message that has a codec here must survive decoding and
 * encoding, and the whole message must survive being cut up and joined again. The entry function
 * counts the messages and tells the reader which number comes next, so they are taken strictly in
 * order.
 */
#include "codec/dtls/flight.h"
#include "codec/tls/fragments.h"
#include "fuzzing.h"

namespace {

template <class Codec>
void check(ZVTASNCBuffer input) {
    checkCodec(input, [] { return std::make_unique<Codec>(); });
}

// Bodies of other types are passed over; checkFragments() still covers their messages.
void checkBody(unsigned type, ZVTASNCBuffer body) {
    switch (type) {
        case HandshakeType::clientHello:
            return check<DTLSV10ClientHello>(body);
        case HandshakeType::helloVerifyRequest:
            return check<DTLSV10HelloVerifyRequest>(body);
    }
}

// Cuts a reassembled message into small fragments again, which must give the same message.
void checkFragments(DTLSV10HandshakeReadProcessor& reader, unsigned sequence) {
    const ZVTFastBuffer whole = encodedBy(reader);
    zvtsslData in(whole);
    DTLSV10HandshakeWriteProcessor writer(100);
    writer.decode(in);
    DTLSV10HandshakeReadProcessor again;
    // The fragments keep the number of their message, so the new reader must expect that number
    // and not its initial one.
    again.setExpectedMessageSeq(sequence);
    // Runs at least once, so that a message with an empty body gives a fragment too.
    do {
        zvtsslData text(writer.nextFragment());
        DTLSV10HandshakeFragment fragment;
        fragment.decode(text);
        again.store(fragment);
    } while (!writer.isDone());
    if (!again.reassemble() || encodedBy(again).compare(whole) != 0) {
        std::fprintf(stderr, "a message does not survive its fragments\n");
        std::abort();
    }
}

}  // namespace

// The input is a sequence of records, as in datagrams. Their handshake fragments are reassembled as a receiver does it.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* bytes, std::size_t size) {
    DTLSV10HandshakeReadProcessor reader;
    unsigned expected = 0;
    for (const PlainRecord& record : recordsIn(ZVTASNCBuffer(bytes, static_cast<unsigned>(size)), Framing::datagram)) {
        if (record.type != ContentType::handshake)
            continue;
        zvtsslData text(record.fragment);
        DTLSV10HandshakeDissector fragments;
        // Fragments that were decoded before the exception are still used below.
        try {
            fragments.decode(text);
        } catch (const ZVTException&) {
        }
        for (unsigned i = 0; i < fragments.count(); ++i) {
            // A fragment with another number is dropped, not kept: while 1 is expected, 2 is lost
            // even if 1 follows.
            if (fragments.at(i).message_seq.get() == expected)
                reader.store(fragments.at(i));
            if (!reader.reassemble())
                continue;
            checkBody(reader.msg_type.get(), reader.body.value);
            checkFragments(reader, expected);
            // Only after both checks, which still read the message from this reader.
            reader = {};
            reader.setExpectedMessageSeq(++expected);
        }
    }
    return 0;
}
