#pragma once

#include <cstdio>
#include <cstdlib>
#include <sstream>

#include "codec/stream/fields.h"

// What all targets require of a codec: it accepts the input, or refuses it with an exception of the library. What it has accepted, it encodes in a
// form that it can decode and encode again without a change.

template <class Codec>
ZVTFastBuffer encodedBy(Codec& codec) {
    zvtsslData out;
    codec.encode(out);
    return out.takeBuffer();
}

// `fresh` returns a pointer to a new, empty codec. Returns the codec that has accepted the input, or null.
template <class Make>
auto checkCodec(ZVTASNCBuffer input, Make fresh) -> decltype(fresh()) {
    auto first = fresh();
    if (first == nullptr)
        return nullptr;
    ZVTFastBuffer written;
    try {
        zvtsslData in(input);
        first->decode(in);
        written = encodedBy(*first);
    } catch (const ZVTException&) {
        return nullptr;
    }
    auto second = fresh();
    zvtsslData again(written);
    try {
        second->decode(again);
        if (encodedBy(*second).compare(written) == 0)
            return first;
    } catch (const ZVTException&) {
    }
    std::fprintf(stderr, "%s does not read back what it wrote\n", first->getClassName().c_str());
    std::abort();
}

// Prints a recorded handshake. A message with a bad body may end the text with an exception.
template <class Transcript>
void printTranscript(ZVTASNCBuffer input) {
    zvtsslData in(input);
    Transcript transcript;
    transcript.decode(in);
    std::ostringstream text;
    try {
        transcript.display(text, 1, " ");
    } catch (const ZVTException&) {
    }
}
