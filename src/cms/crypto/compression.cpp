/*
 * Compresses and decompresses data with zlib, keeping one stream per object, so that later calls
 * can refer back to earlier data. The pieces must therefore be decompressed in the order in which
 * they were compressed. Both update methods hand over the whole input and then enlarge the result
 * step by step until zlib leaves some of the space unused.
 */
#include <zlib.h>

#include "cms/base/exception.h"
#include "cms/crypto/algorithms.h"

namespace {
constexpr unsigned step = 4096;

void feed(z_stream& stream, ZVTASNCBuffer data) {
    stream.next_in = const_cast<unsigned char*>(data.getValue());
    stream.avail_in = data.getLength();
}
}  // namespace

struct ZVTKRYCompressionAlgorithm::Stream {
    // The zeroed struct makes zlib use its default allocator. zlib's internal state points back to
    // this struct, so it must not be copied or moved after the init call.
    z_stream z{};
    Stream() {
        if (deflateInit(&z, Z_DEFAULT_COMPRESSION) != Z_OK)
            throw std::bad_alloc();
    }
    ~Stream() { deflateEnd(&z); }
};
ZVTKRYCompressionAlgorithm::ZVTKRYCompressionAlgorithm() : d_stream(std::make_unique<Stream>()) {}
ZVTKRYCompressionAlgorithm::~ZVTKRYCompressionAlgorithm() = default;

ZVTBuffer ZVTKRYCompressionAlgorithm::update(ZVTASNCBuffer data) {
    ZVTBuffer result;
    z_stream& z = d_stream->z;
    feed(z, data);
    do {
        const unsigned had = result.getLength();
        result.resize(had + step);
        z.next_out = result.getValue() + had;
        z.avail_out = step;
        // Z_BUF_ERROR is harmless: it says that no progress was possible, for instance without new
        // input since the last flush.
        if (int status = deflate(&z, Z_SYNC_FLUSH); status != Z_OK && status != Z_BUF_ERROR)
            throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Compression failed");
        // If the second round starts at 4096 and leaves 3096 bytes unused, the length becomes 4096
        // + 4096 - 3096 = 5096.
        result.truncate(had + step - z.avail_out);
    } while (z.avail_out == 0);  // if the buffer is full, there may be more output
    return result;
}

struct ZVTKRYDecompressionAlgorithm::Stream {
    z_stream z{};
    Stream() {
        if (inflateInit(&z) != Z_OK)
            throw std::bad_alloc();
    }
    ~Stream() { inflateEnd(&z); }
};
ZVTKRYDecompressionAlgorithm::ZVTKRYDecompressionAlgorithm() : d_stream(std::make_unique<Stream>()) {}
ZVTKRYDecompressionAlgorithm::~ZVTKRYDecompressionAlgorithm() = default;

ZVTBuffer ZVTKRYDecompressionAlgorithm::update(ZVTASNCBuffer data, unsigned limit) {
    ZVTBuffer result;
    result.setSensitiveData();  // it is plaintext
    z_stream& z = d_stream->z;
    feed(z, data);
    int status = Z_OK;
    do {
        const unsigned had = result.getLength();
        result.resize(had + step);
        z.next_out = result.getValue() + had;
        z.avail_out = step;
        status = inflate(&z, Z_SYNC_FLUSH);
        result.truncate(had + step - z.avail_out);
        // Checked in each round, so a small input that expands enormously is stopped at most one
        // step above the limit.
        if (result.getLength() > limit)
            throwError<ZVTKRYException>(ZVTError::outOfRange, "Decompressed data is too long");
        if (status != Z_OK && status != Z_BUF_ERROR && status != Z_STREAM_END)
            throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Damaged compressed data");
    } while (z.avail_out == 0);
    if (z.avail_in != 0)  // a peer that has ended its stream must not continue it
        throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Data behind the end of a compressed stream");
    return result;
}
