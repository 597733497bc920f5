#pragma once

#include <cstdio>
#include <cstdlib>
#include <sstream>

#include "codec/stream/fields.h"

// What all targets ask of a codec: it takes any bytes or refuses them with an exception of ours, and what it took, it writes in a form that
// it reads and writes again without a change.

template <class Codec>
ZVTFastBuffer encodedBy(Codec& codec) {
    zvtsslData out;
    codec.encode(out);
    return out.takeBuffer();
}

// `fresh` makes an empty codec behind a pointer. Answers the one that took the input; null when it was refused.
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
