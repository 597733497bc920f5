#pragma once

#include <initializer_list>

#include "cms/base/buffer.h"

// The functions of FIPS 202 that the two lattice standards use. The input is the concatenation of its parts; all output is marked sensitive.
namespace lattice {

using Bytes = ZVTASNCBuffer;
using Parts = std::initializer_list<Bytes>;

inline constexpr unsigned shake128Block = 168, shake256Block = 136;

ZVTBuffer secretBytes(unsigned length);  // zeros, marked as sensitive
ZVTBuffer joined(Parts parts);           // marked as sensitive

ZVTBuffer sha3_256(Parts input);
ZVTBuffer sha3_512(Parts input);
ZVTBuffer shake128(Parts input, unsigned length);
ZVTBuffer shake256(Parts input, unsigned length);

// Unlimited output, for samplers that discard some of it. libcrypto 3.0 can squeeze only once, so a stream that runs out starts again with more
// output: choose the initial length so that this is rare.
class Stream {
public:
    using Function = ZVTBuffer (*)(Parts, unsigned);

    Stream(Function function, Parts input, unsigned firstLength);

    // Returns the next one to four bytes as a number, the lowest first.
    unsigned squeeze(unsigned count) {
        if (d_position + count > d_output.getLength())
            d_output = d_function({d_input}, 2 * d_output.getLength());
        unsigned value = 0;
        for (unsigned i = 0; i < count; ++i)
            value |= unsigned{d_output.getValue()[d_position++]} << 8 * i;
        return value;
    }

private:
    Function d_function;
    ZVTBuffer d_input, d_output;
    unsigned d_position = 0;
};

}  // namespace lattice
