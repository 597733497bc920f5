#pragma once

#include <initializer_list>

#include "cms/base/buffer.h"

// The functions of FIPS 202, as the two lattice standards use them. The input is its parts in a row; all output is marked sensitive.
namespace lattice {

using Bytes = ZVTASNCBuffer;
using Parts = std::initializer_list<Bytes>;

inline constexpr unsigned shake128Block = 168, shake256Block = 136;

ZVTBuffer secretBytes(unsigned length);  // zeros, marked
ZVTBuffer joined(Parts parts);           // marked

ZVTBuffer sha3_256(Parts input);
ZVTBuffer sha3_512(Parts input);
ZVTBuffer shake128(Parts input, unsigned length);
ZVTBuffer shake256(Parts input, unsigned length);

// Output without end, for samplers that throw some of it away. libcrypto 3.0 squeezes only once, so a stream that runs dry starts
// again and takes more: choose the first length so that this is rare.
class Stream {
public:
    using Function = ZVTBuffer (*)(Parts, unsigned);

    Stream(Function function, Parts input, unsigned firstLength);

    // The next one to four bytes, the lowest first.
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
