/*
 * Runs an SSL 2.0 connection from the offered session to application data. offerSession may pick a
 * cached session before the version is settled, and takeOver then runs the whole handshake and
 * sends the data that was waiting for it. Receive and Send work only after that, in state_Connect.
 * An exception on the way sets hasFailed, and from then on both return wrongState.
 */
#include "sslv2/protocol.h"

#include <algorithm>

#include "engine/resumable.h"
#include "record/sending.h"
#include "session/sessioncache.h"
#include "sslv2/handshake.h"
#include "state/context.h"
#include "state/frame.h"

namespace {

// The sealer holds the handle by reference, so it must not outlive it. It returns how much one
// record took, so the caller can continue with the rest.
RecordSealer sealerOf(SSLHandle& shp) {
    return [&shp](ZVTASNCBuffer rest, bool) { return sealV2Record(shp, rest); };
}

// Any exception from `work` ends the connection.
template <class Work>
auto failingForGood(SSLHandle& shp, Work work) {
    try {
        return work();
    } catch (...) {
        // Only exceptions count as final. A returned code, such as that of a blocked socket,
        // leaves the connection usable for another try.
        shp.hasFailed = true;
        throw;
    }
}

}  // namespace

ZVTBuffer SSLV2Protocol::offerSession() {
    // The copy serves as the search key, so changing its version does not touch the connection's
    // own session.
    ZvtSSLSession found = *shp->session;
    found.majorVersion = SSLV2Number::version;
    if (!shp->context->sidCacheManager->Find(found))
        return {};
    if (const char* const obstacle = findResumptionObstacle(*shp, found)) {
        traceMessage(obstacle);
        shp->context->sidCacheManager->Delete(found);  // makes room for the new session
        return {};
    }
    return d_offered.emplace(std::move(found)).sessionId;
}

void SSLV2Protocol::takeOver() {
    shp->state = state_Negotiate;
    shp->read.sequence = 1;  // the peer's hello was the first record
    failingForGood(*shp, [this] {
        if (shp->isServer)
            V2ServerHandshake(*this, d_reader);
        else
            V2ClientHandshake(*this, d_reader, std::exchange(d_offered, std::nullopt));
        // Data that the application has written while waiting for the peer's hello.
        for (const ZVTFastBuffer& data : std::exchange(shp->pendingData, {}))
            sealAll(data, sealerOf(*shp));
        shp->output.isAwaited = shp->output.writeBlocked();
    });
}

int SSLV2Protocol::Receive(std::uint8_t* buffer, int length) {
    if (shp->hasFailed || shp->state != state_Connect)
        return Code::wrongState;
    if (length == 0)
        return 0;
    if (const int result = sendAwaited(*shp); result <= 0)
        return result;
    if (shp->recordLength == 0) {
        if (const int result = failingForGood(*shp, [this] { return d_reader.readMessage(); }); result <= 0)
            return result;
    }
    // Data that does not fit stays for the next call: of 100 bytes, a buffer of 60 takes 60, and
    // the next call returns the other 40 without reading the socket.
    const std::uint32_t count = std::min(shp->recordLength, static_cast<std::uint32_t>(length));
    std::copy_n(shp->recordData, count, buffer);
    shp->recordData += count;
    shp->recordLength -= count;
    return static_cast<int>(count);
}

int SSLV2Protocol::Send(const std::uint8_t* data, int length) {
    if (shp->hasFailed || shp->state != state_Connect)
        return Code::wrongState;
    const int result = failingForGood(*shp, [&] {
        if (length != 0)
            return writeData(*shp, {data, static_cast<unsigned>(length)}, Waiting::asSet, sealerOf(*shp));
        // An empty write finishes earlier output if there is any. Only otherwise does it seal an
        // empty record, so repeating the call on a blocked socket does not queue one more each
        // time.
        const bool hasWriteToFinish = shp->output.writeBlocked() || shp->pendingWriteLength != 0 || shp->sealedWrite.length != 0;
        if (!hasWriteToFinish)
            sealV2Record(*shp, {});
        return finishWrite(*shp, Waiting::asSet);
    });
    if (result == Code::Engine::ioFailed)
        traceMessage("S_Write() return error");
    return result;
}
