/*
 * Cuts the extension block of a received hello into one entry per extension, finds an entry by its
 * type, and puts the length before a block that goes out.
 */
#include "extension/block.h"

#include <algorithm>

#include "codec/codes.h"
#include "codec/tls/extensions.h"
#include "codec/tls/extensiontypeset.h"
#include "engine/alerts.h"

namespace {
constexpr unsigned lengthSize = 2;
}  // namespace

std::vector<HelloExtension> splitExtensionBlock(SSLProtocol& protocol, ZVTASNCBuffer block) {
    zvtsslData data(block);
    // The size is compared first, because the length field can only be read if its two bytes are
    // there. It must cover exactly the rest: a block of 10 bytes has to start with 8.
    if (block.getLength() < lengthSize || peekNumber(data, lengthSize) != block.getLength() - lengthSize)
        failWithAlert(protocol, Alert::decodeError, Code::Engine::badMessage, "Bad Extension len in handshake content");
    data.advance(lengthSize);

    std::vector<HelloExtension> list;
    ExtensionTypeSet seen;
    while (data.getRemaining() != 0) {
        const unsigned start = data.getPosition();
        SSLV3SingleExtension extension;
        try {
            extension.decode(data);
        } catch (const zvtsslDissectorException&) {
            failWithAlert(protocol, Alert::decodeError, Code::Engine::badMessage, "Extension Len Bad");
        }
        if (!seen.insert(extension.extension_type.get()))
            failWithAlert(protocol, Alert::illegalParameter, Code::Engine::badMessage, "Extension comes twice");
        // The slice begins where decoding began, so it includes type and length: 3 bytes of data
        // give a slice of 7.
        list.push_back({extension.extension_type.get(), block.sub(start, data.getPosition() - start)});
    }
    return list;
}

ZVTBuffer makeExtensionBlock(const ZVTBuffer& extensions) {
    if (extensions.empty())
        return {};
    zvtsslData out;
    zvtsslDissector_Length2ByteVector block;
    block.setValue(extensions);
    block.encode(out);
    return out.takeBuffer();
}

const HelloExtension* findExtension(const std::vector<HelloExtension>& list, std::uint32_t type) {
    const auto found = std::ranges::find(list, type, &HelloExtension::type);
    // The pointer leads into the list and is valid only while the list stays unchanged.
    return found != list.end() ? &*found : nullptr;
}
