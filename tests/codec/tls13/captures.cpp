/*
 * Runs each captured TLS 1.3 message through its frame, the codec of its body and the codecs of
 * its extensions. The tests with parameters check that a message comes back unchanged, that a
 * partial one is waited for, and that a damaged one is refused with an exception of the library.
 * The choice of an extension's codec depends on the message around it, so the body has to be
 * decoded before its extensions. The last test compares single values of the first captured
 * message.
 */
#include <gtest/gtest.h>

#include "codec/tls/support.h"
#include "codec/tls13/captures.h"
#include "codec/tls13/codecs.h"

namespace {

// Decodes a message, and every extension in it with its own codec. Only exceptions of the codecs may occur.
void decodeAll(ZVTASNCBuffer message) {
    zvtsslData in(message);
    TLSV13Handshake frame;
    frame.decode(in);
    auto body = bodyCodec(frame.hs_msg_type.get());
    if (body == nullptr)
        return;
    zvtsslData content(frame.hs_body.value);
    body->decode(content);
    // Null for other messages. A hello retry request has the message type of a server hello but
    // other extension contents, so the type alone cannot select the codec.
    const auto* hello = dynamic_cast<const TLSV13ServerHello*>(body.get());
    for (TLSV13ExtensionList* list : extensionLists(*body))
        for (unsigned i = 0; i < list->count(); ++i)
            if (auto extension =
                    extensionCodec(list->at(i).extension_type.get(), frame.hs_msg_type.get(), hello != nullptr && hello->isHelloRetryRequest()))
                extension->assign(list->at(i));
}

class CapturedTLSV13Message : public testing::TestWithParam<CapturedMessage> {};

TEST_P(CapturedTLSV13Message, comesBackByteForByte) {
    const ZVTFastBuffer bytes = bytesOf(GetParam().hex);
    zvtsslData in(bytes);
    TLSV13Handshake frame;
    frame.decode(in);
    EXPECT_EQ(in.getRemaining(), 0U);
    EXPECT_EQ(encoded(frame), hexOf(bytes));

    const auto body = bodyCodec(frame.hs_msg_type.get());
    // Every captured message needs a codec here, whereas decodeAll accepts a message without one.
    ASSERT_NE(body, nullptr);
    zvtsslData content(frame.hs_body.value);
    body->decode(content);
    EXPECT_EQ(content.getRemaining(), 0U);
    EXPECT_EQ(encoded(*body), hexOf(frame.hs_body.value));

    const auto* hello = dynamic_cast<const TLSV13ServerHello*>(body.get());
    for (TLSV13ExtensionList* list : extensionLists(*body))
        for (unsigned i = 0; i < list->count(); ++i) {
            TLSV13SingleExtension& entry = list->at(i);
            const auto typed = extensionCodec(entry.extension_type.get(), frame.hs_msg_type.get(), hello != nullptr && hello->isHelloRetryRequest());
            // These were already compared as raw bytes within the body.
            if (typed == nullptr || entry.extension_data.length == 0)
                continue;
            typed->assign(entry);
            // The typed codec writes type and length as well, so it is compared with the whole
            // entry and not just its data.
            EXPECT_EQ(encoded(*typed), encoded(entry)) << entry.getTypeString();
        }
}

// At first, a receiver has only part of a message. The frame then asks for more without moving the position, and the same object can continue later.
TEST_P(CapturedTLSV13Message, waitsForItsEnd) {
    const ZVTFastBuffer bytes = bytesOf(GetParam().hex);
    TLSV13Handshake frame;
    zvtsslData in;
    // At the start of each round the data holds exactly this many bytes, from none up to one less
    // than the message.
    for (unsigned length = 0; length < bytes.getLength(); ++length) {
        try {
            frame.decode(in);
            ADD_FAILURE() << "complete after " << length;
        } catch (const zvtsslDissectorException& failure) {
            EXPECT_EQ(failure.getError(), needMore);
        }
        EXPECT_EQ(in.getPosition(), 0U);
        // Adds the next byte behind the unread ones; after the last round the message is complete
        // for the decode below.
        in.append(1, bytes.getValue() + length);
    }
    frame.decode(in);
    EXPECT_EQ(encoded(frame), hexOf(bytes));
}

TEST_P(CapturedTLSV13Message, endsCleanlyWhenCutOrSpoiled) {
    const ZVTFastBuffer bytes = bytesOf(GetParam().hex);
    unsigned refused = 0;
    const auto attempt = [&refused](ZVTFastBuffer message) {
        const unsigned length = message.getLength() - 4;  // the frame stays complete, so that only the body can fail
        // Writes the new body length in big-endian order over bytes 1 to 3, with shifts of 16, 8
        // and 0. A body of 300 bytes gives 00 01 2C.
        for (unsigned i = 0; i < 3; ++i)
            message.assignAt(1 + i, static_cast<unsigned char>(length >> 8 * (2 - i)));
        try {
            decodeAll(message);
        } catch (const ZVTException&) {
            ++refused;
        }
    };
    // Starts at 4, since the attempt subtracts the header's 4 bytes and would wrap below zero with
    // fewer.
    for (unsigned length = 4; length < bytes.getLength(); ++length)
        attempt(ZVTFastBuffer(length, bytes.getValue()));
    // The header is left out, as attempt rewrites its length and a changed type would select
    // another codec.
    for (unsigned i = 4; i < bytes.getLength(); ++i)
        for (unsigned char spoiled : {0x00, 0x01, 0x7F, 0xFF}) {
            ZVTFastBuffer message = bytes;
            message.assignAt(i, spoiled);
            attempt(message);
        }
    const bool anyBodyWillDo = bytes[0] == 20;  // a Finished, whose codec takes any bytes
    // Works both ways: a Finished must never be refused, and any other message at least once,
    // which exposes a codec that accepts everything.
    EXPECT_EQ(refused == 0, anyBodyWillDo);
}

INSTANTIATE_TEST_SUITE_P(, CapturedTLSV13Message, testing::ValuesIn(capturedMessages), [](const auto& row) {
    std::string name = row.param.name;
    // GoogleTest allows only letters, digits and underscores in these names, and they must still
    // differ after the removal. The cast is needed because isalnum is undefined for negative
    // characters.
    std::erase_if(name, [](char character) { return !isalnum(static_cast<unsigned char>(character)); });
    return name;
});

TEST(TLSV13Hello, ofThePublishedTrace) {
    // Relies on this client hello staying the first entry of the table.
    zvtsslData in(bytesOf(capturedMessages[0].hex));
    // Skips the frame's type and length, because the hello is decoded here without its frame.
    in.setPosition(4);
    TLSV13ClientHello hello;
    hello.decode(in);
    EXPECT_EQ(hello.legacy_version.getValue(), 0x0303U);
    EXPECT_EQ(hello.legacy_session_id.length, 0U);
    EXPECT_EQ(hello.cipher_suites.getTypeString(), "tls_aes_128_gcm_sha256,tls_chacha20_poly1305_sha256,tls_aes_256_gcm_sha384");
    // Version and random make 34 bytes, three suites 6, compression 1 and the extensions 0x91 =
    // 145, together 186. Prefixes are not counted, and the session id is empty.
    EXPECT_EQ(hello.size(), 34 + 6 + 1 + 0x91U);
    ASSERT_EQ(hello.extensions.list.count(), 9U);
    // find returns the element in the list itself and not a copy, and null for a type that is
    // absent.
    EXPECT_EQ(hello.extensions.list.find(43), &hello.extensions.list.at(5));
    EXPECT_EQ(hello.extensions.list.find(44), nullptr);

    TLSV13Extension_KeyShare_ClientHello shares;
    shares.assign(hello.extensions.list.at(4));
    ASSERT_EQ(shares.client_shares.size(), 1U);
    EXPECT_EQ(shares.client_shares[0].group.getTypeString(), "x25519");
    EXPECT_EQ(shares.client_shares[0].key_exchange.length, 32U);
    // 2 bytes of group and 32 of key, again without the prefix.
    EXPECT_EQ(shares.client_shares[0].size(), 34U);
}

}  // namespace
