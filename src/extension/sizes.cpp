// Extensions about sizes: the maximum record length, padding of the hello, and more random bytes than the hellos can hold.

#include <algorithm>

#include "cms/crypto/utility.h"
#include "extension/methods.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/hellos.h"

namespace TLSExtnMethod {

// ---- Maximum fragment length ----

namespace {
constexpr std::uint32_t fragmentSizes[] = {512, 1024, 2048, 4096};  // codes 1 to 4
}  // namespace

ZVTBuffer MFL::getExtensionRequest() {
    // A new session asks for the configured size, while a resumption repeats the one stored in the
    // session. A size outside the table, such as 3000, sends no extension.
    const std::uint32_t size = session().newSession ? static_cast<std::uint32_t>(environment().hellos->maxFragmentSize) : session().maxFragmentLength;
    const auto* const found = std::ranges::find(fragmentSizes, size);
    if (found == std::end(fragmentSizes))
        return {};
    // The code is the position in the table plus one: 2048 is at index 2 and is sent as 3.
    return encodeExtension(type, encodeExtension(zvtsslDissector_8Bits(static_cast<std::uint32_t>(found - fragmentSizes + 1))));
}

// Serves both directions. The size goes into the session, from which a resumption requests it
// again.
void MFL::takeSize(ZVTASNCBuffer extension, const char* badLength) {
    const ZVTBuffer body = readBody(extension, badLength);
    if (body.getLength() != 1)
        refuse(Alert::decodeError, badLength);
    const unsigned code = body[0];
    // The lower bound matters as much as the upper one, because code 0 would read before the
    // table. Code 4 gives index 3, which is 4096, and code 5 is refused.
    if (code < 1 || code > std::size(fragmentSizes))
        refuse(Alert::illegalParameter, "MFL Not valid");
    session().maxFragmentLength = fragmentSizes[code - 1];
    shp.fragmentLengthAgreed = true;
    traceMessage([&](std::ostream& out) { out << "MFL set to : " << session().maxFragmentLength; });
}

void MFL::parseExtensionReply(ZVTASNCBuffer extension) {
    takeSize(extension, "MFL Not valid");
}

ZVTBuffer MFL::parseExtensionRequest(ZVTASNCBuffer extension) {
    if (!session().newSession)
        return {};  // a resumed session keeps its length
    takeSize(extension, "MFL Length Not valid");
    // The acknowledgement is the client's own extension, sent back unchanged.
    return ZVTBuffer(extension);
}

// ---- Padding ----

ZVTBuffer PADDING::getExtensionRequest() {
    constexpr std::uint32_t unknownLength = 200;
    // Takes the length once and leaves the placeholder behind, so that a later hello is not padded
    // according to this one. This happens even if padding is disabled.
    const std::uint32_t helloLength = std::exchange(shp.paddingLength, unknownLength);
    if (!environment().hellos->paddingExtensionEnable)
        return {};
    try {
        return encodeExtension(SSLV3Extension_PADDING(helloLength));
    } catch (const zvtsslDissectorException& exception) {
        // A failure here costs only the padding, since an empty result leaves the extension out of
        // the hello.
        traceMessage(exception.what());
        return {};
    }
}

void PADDING::parseExtensionReply(ZVTASNCBuffer) {
    traceMessage("Reply not allowed but ignored");
}

ZVTBuffer PADDING::parseExtensionRequest(ZVTASNCBuffer extension) {
    try {
        zvtsslData data(extension);
        // The decoded object is dropped at once; decoding serves only as the check.
        SSLV3Extension_PADDING().decode(data);
    } catch (const zvtsslDissectorException& exception) {
        // The setting changes only the text of the refusal. Wrong padding is refused with the same
        // alert either way.
        const bool isWrongPadding = exception.getError() == ZVTSSLPROTOCOLDISSECTOR_ERROR_PADDING && environment().hellos->paddingExtensionEnable;
        refuse(Alert::decodeError, isWrongPadding ? "PADDING Not correct" : "PADDING Not valid");
    }
    return {};
}

// ---- Extended random ----

namespace {
ZVTBuffer makeRandom(const SSLHandle& shp, unsigned length) {
    ZVTBuffer random = ZVTKRYUtility::generateRandomData(length, &shp.context->algorithmFactory);
    random.setSensitiveData();
    return random;
}
constexpr unsigned leastRandom = 2;
constexpr std::uint32_t tooMuchRandom = 65536;  // too many for any hello; the error is reported when the hello is written
}  // namespace

ZVTBuffer ER::getExtensionRequest() {
    const std::uint32_t size =
        session().newSession ? static_cast<std::uint32_t>(environment().hellos->extendedRandomSize) : session().extendedRandomSize;
    if (size == 0)
        return {};
    // The cap is one more than the two-byte length of an extension can express, so it limits the
    // work for a huge setting without turning it into a valid size. The bytes are kept because
    // parseExtensionReply compares lengths with them.
    shp.clientExtendedRandom = makeRandom(shp, std::min(size, tooMuchRandom));
    return encodeExtension(type, shp.clientExtendedRandom);
}

void ER::parseExtensionReply(ZVTASNCBuffer extension) {
    const unsigned requested = shp.clientExtendedRandom.getLength();
    const ZVTBuffer random = readBody(extension, "ER Length Not valid", leastRandom);
    // The server may send more than requested but not less: for 32 bytes, a reply of 40 passes and
    // one of 16 is refused.
    if (requested > random.getLength())
        refuse(Alert::illegalParameter, "ER Length Not as requested");
    shp.serverExtendedRandom = random;
    // Stores the requested length and not the received one, so that a resumption asks for the same
    // number again.
    session().extendedRandomSize = requested;
    if (session().newSession)
        session().extendedRandomCritical = environment().hellos->extendedRandomCritical;
}

ZVTBuffer ER::parseExtensionRequest(ZVTASNCBuffer extension) {
    const ZVTBuffer random = readBody(extension, "ER Length Not valid", leastRandom);
    const unsigned length = random.getLength();
    // The configured size is a minimum only if it is critical. Otherwise the client's length is
    // taken as it is, from two bytes upwards.
    if (environment().hellos->extendedRandomCritical && static_cast<unsigned>(environment().hellos->extendedRandomSize) > length)
        refuse(Alert::illegalParameter, "ER Length Not valid");
    if (session().newSession) {
        session().extendedRandomSize = length;
        session().extendedRandomCritical = environment().hellos->extendedRandomCritical;
    } else if (session().extendedRandomSize != length) {
        // A resumption must repeat the exact length: a session with 32 bytes refuses 48. A stored
        // 0 matches nothing, because shorter data than two bytes has already been refused.
        refuse(Alert::unsupportedExtension, "ER Extension not previously requested");
    }
    shp.clientExtendedRandom = random;
    // The answer is as long as the client's value, which meets the length check in
    // parseExtensionReply.
    shp.serverExtendedRandom = makeRandom(shp, length);
    return encodeExtension(type, shp.serverExtendedRandom);
}

}  // namespace TLSExtnMethod
