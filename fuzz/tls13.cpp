/*
 * Cuts the input into TLS 1.3 handshake messages, checks each body and then the extensions in it,
 * and at last prints the whole input as a transcript, even after a broken message.
 */
#include "codec/tls13/codecs.h"

#include "codec/display/tls13transcript.h"
#include "fuzzing.h"

// The input is a sequence of handshake messages.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* bytes, std::size_t size) {
    const ZVTASNCBuffer input(bytes, static_cast<unsigned>(size));
    zvtsslData messages(input);
    TLSV13Handshake message;
    try {
        while (messages.getRemaining() != 0) {
            message.decode(messages);
            const unsigned type = message.hs_msg_type.get();
            const auto body = checkCodec(message.hs_body.value, [type] { return bodyCodec(type); });
            if (body == nullptr)
                continue;
            // A HelloRetryRequest has the same message type as a ServerHello, but its key_share
            // names only a group, so extensionCodec must be told which it is.
            const auto* hello = dynamic_cast<const TLSV13ServerHello*>(body.get());
            const bool retry = hello != nullptr && hello->isHelloRetryRequest();
            for (TLSV13ExtensionList* list : extensionLists(*body))
                for (unsigned i = 0; i < list->count(); ++i)
                    checkCodec(encodedBy(list->at(i)), [&] { return extensionCodec(list->at(i).extension_type.get(), type, retry); });
        }
    } catch (const ZVTException&) {
    }
    printTranscript<TLSV13HandshakeTransscriptDissector>(input);
    return 0;
}
