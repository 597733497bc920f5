/*
 * Times decoding and encoding of one captured hello, each through two message classes given as the
 * template argument. The hex text of the capture becomes raw bytes before the timed loops, so that
 * its conversion does not count. Decoding takes a new reader and a new hello in each round, while
 * encoding writes one decoded hello again and again.
 */
#include <benchmark/benchmark.h>

#include "codec/tls13/captures.h"
#include "codec/tls13/messages.h"

// Measures the cost of one hello: a ClientHello of OpenSSL, with 323 bytes.

namespace {

ZVTFastBuffer clientHelloBody() {
    ZVTFastBuffer body;
    // Two hex digits give one byte, so the 8 digits skipped are 4 bytes: the type and the 24-bit
    // length.
    for (const CapturedMessage& message : capturedMessages)
        if (std::string_view(message.name) == "OpenSSL first ClientHello")
            for (const char* hex = message.hex + 8; *hex != 0; hex += 2)  // without the header of the message
                body.append(static_cast<unsigned char>(std::stoi(std::string(hex, 2), nullptr, 16)));
    return body;
}

template <class Hello>
void decodeClientHello(benchmark::State& state) {
    const ZVTFastBuffer body = clientHelloBody();
    for (auto _ : state) {
        zvtsslData in(body);
        Hello hello;
        hello.decode(in);
        benchmark::DoNotOptimize(hello.extensions.list.count());
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations()) * body.getLength());
}
BENCHMARK(decodeClientHello<TLSV13ClientHello>);
BENCHMARK(decodeClientHello<SSLV3ClientHello>);

template <class Hello>
void encodeClientHello(benchmark::State& state) {
    zvtsslData in(clientHelloBody());
    Hello hello;
    hello.decode(in);
    for (auto _ : state) {
        zvtsslData out;
        hello.encode(out);
        benchmark::DoNotOptimize(out.getLength());
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations()) * in.getLength());
}
BENCHMARK(encodeClientHello<TLSV13ClientHello>);
BENCHMARK(encodeClientHello<SSLV3ClientHello>);

}  // namespace
