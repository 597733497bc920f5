#include "codec/dtls/flight.h"
#include "fuzzing.h"

namespace {

template <class Codec>
void check(ZVTASNCBuffer input) {
    checkCodec(input, [] { return std::make_unique<Codec>(); });
}

void checkBody(unsigned type, ZVTASNCBuffer body) {
    switch (type) {
        case 1:
            return check<DTLSV10ClientHello>(body);
        case 2:
            return check<DTLSV10ServerHello>(body);
        case 3:
            return check<DTLSV10HelloVerifyRequest>(body);
    }
}

// A message that was put together is cut again, into small fragments, and must come out as it was.
void checkFragments(DTLSV10HandshakeReadProcessor& reader, unsigned sequence) {
    const ZVTFastBuffer whole = encodedBy(reader);
    zvtsslData in(whole);
    DTLSV10HandshakeWriteProcessor writer(100);
    writer.decode(in);
    DTLSV10HandshakeReadProcessor again;
    again.setExpectedMessageSeq(sequence);
    bool complete = false;
    do {
        DTLSV10Record record;
        writer.nextFragment(record);
        complete = again.addRecord(record);
    } while (!writer.isDone());
    if (!complete || encodedBy(again).compare(whole) != 0) {
        std::fprintf(stderr, "a message does not survive its fragments\n");
        std::abort();
    }
}

}  // namespace

// The input is a run of records, as datagrams carry them. Their handshake fragments are put together as a receiver does it.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* bytes, std::size_t size) {
    zvtsslData records(ZVTASNCBuffer(bytes, static_cast<unsigned>(size)));
    DTLSV10HandshakeReadProcessor reader;
    unsigned expected = 0;
    while (records.getRemaining() != 0) {
        DTLSV10Record record;
        try {
            record.decode(records);
        } catch (const ZVTException& failure) {
            if (failure.getError() == ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE)
                break;
            continue;  // the position is behind it
        }
        if (record.contentType.get() != 22)
            continue;
        try {
            reader.addRecord(record);
        } catch (const ZVTException&) {
        }
        if (reader.isComplete()) {
            checkBody(reader.msg_type.get(), reader.body.value);
            checkFragments(reader, expected);
            reader.setExpectedMessageSeq(++expected);
        }
    }
    return 0;
}
