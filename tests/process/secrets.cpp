// Secrets must be erased when they are no longer needed: none may remain in freed memory, or be kept for a call that may never come.

#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>

#include <vector>

#include "cms/crypto/utility.h"
#include "engine/protocolmanager.h"
#include "process/ends.h"
#include "process/failingmemory.h"
#include "process/memorysearch.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/sessions.h"
#include "state/handle.h"
#include "state/registry.h"
#include "support/clock.h"
#include "support/datagramend.h"
#include "support/memoryend.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/protocol.h"

namespace {

// The result is a copy that outlives the wiping of the original. When it is passed to
// countInMemory, it is the caller's own copy and does not count.
std::string textOf(ZVTASNCBuffer bytes) {
    return {reinterpret_cast<const char*>(bytes.getValue()), bytes.getLength()};
}

// The search needs /proc/self/mem. Where a text that is certainly there cannot be found, the tests
// built on this class are skipped, because a count of 0 would prove nothing.
class Secrets : public ::testing::Test {
protected:
    void SetUp() override {
        if (countInMemory(std::string("Here is a text to be found.")) < 0)
            GTEST_SKIP() << "this process cannot look into its memory";
    }
};

// Checks the tool itself: the tests below expect 0 finds, which means something only if the watch
// does notice a secret that is released unwiped, even between other text.
TEST(AReleaseWatch, findsWhatIsNotWiped) {
    const std::string secret = "in the middle of a block";
    const ReleaseWatch watch(secret);
    delete new std::string("It stands " + secret + ", and stays there.");
    EXPECT_GT(watch.countFinds(), 0);
}

TEST(APassword, isNotLeftInFreedMemory) {
    const std::string password = "a password that is too long to stand inside a text object";
    const pki::Identity root = pki::makeAuthority("Root");
    const std::string keyring = pki::keyring({{pki::makeLeaf("localhost", root), "own"}}, {root}, password);
    const Environment environment(ZVT_SERVER_SESSION, keyring, speaking(ZVT_PROTOCOL_TLSV12, {{ZVT_KEYRING_PW, password}}));
    // Starts after the environment has been set up, so only what the validation releases is
    // searched.
    const ReleaseWatch watch(password);
    EXPECT_OK(zvt_validate_password(environment.handle, "own", password.c_str()));
    EXPECT_EQ(watch.countFinds(), 0);
}

TEST(AnEphemeralKey, isNotLeftInFreedMemory) {
    const ZVTKRYKeyPair own = ZVTKRYUtility::generateKeyPair_DH(2048), peer = ZVTKRYUtility::generateKeyPair_DH(2048);
    // With a null pointer here, OpenSSL allocates the number itself, and the caller has to free
    // it.
    BIGNUM* exponent = nullptr;
    ASSERT_EQ(EVP_PKEY_get_bn_param(own.getPrivateKey().getHandle(), OSSL_PKEY_PARAM_PRIV_KEY, &exponent), 1);
    std::string encoded(static_cast<std::size_t>(BN_num_bytes(exponent)), '\0');
    BN_bn2bin(exponent, reinterpret_cast<unsigned char*>(encoded.data()));
    // Wipes the number as well as freeing it, so the test leaves no copy of its own in freed
    // memory, apart from `encoded`, which is still in use.
    BN_clear_free(exponent);
    const ReleaseWatch watch(encoded);
    EXPECT_FALSE(ZVTKRYUtility::generatePublicKeySharedSecret(own.getPrivateKey(), peer.getPublicKey().getPublicValue()).getKeyBlob().empty());
    EXPECT_EQ(watch.countFinds(), 0);
}

// With this secret, an attacker who has recorded the connection could restore the keys that an update has replaced.
TEST_F(Secrets, TheMasterSecretOfTLS13GoesWithTheHandshake) {
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    MemoryEnd client, server;
    ASSERT_OK(client.open(clientSide.handle));
    ASSERT_OK(server.open(serverSide.handle));
    // The handshake is stopped halfway: the client has sent its first message, and the server has
    // answered and waits. At this point the server has the master secret and still needs it.
    ASSERT_EQ(client.handshake(), ZVT_EVENT_IO_WANT_READ);
    client.deliverTo(server);
    ASSERT_EQ(server.handshake(), ZVT_EVENT_IO_WANT_READ);
    server.deliverTo(client);
    const auto protocol = HandleRegistry::instance().connection(server.handle)->sslHandle->protocolManager->getProtocol();
    // The secret is taken from the inside of the server, as no public function gives it out. The
    // cast to a reference throws if another protocol was negotiated.
    const std::string secret = textOf(dynamic_cast<TLSV13Protocol&>(*protocol).getProcessor().d_cryptoProcessor->keySchedule.masterSecret);
    ASSERT_FALSE(secret.empty());
    // Shows that the search finds the secret while it is in use. Without this, the 0 at the end
    // could also come from a wrong value.
    EXPECT_GT(countInMemory(secret), 0);
    ASSERT_OK(shakeHandsInMemory(client, server));
    EXPECT_EQ(countInMemory(secret), 0);
}

TEST_F(Secrets, WhatHasExpiredGoesWhenAConnectionOpens) {
    constexpr int lifetime = 100;
    // Stands before the environment, so that the times of the session and of the ticket key are
    // already taken from it.
    const ClockStandIn clock;
    const Environment environment(ZVT_SERVER_SESSION, keyringOfBothEnds(), speaking(ZVT_PROTOCOL_TLSV12, {{ZVT_V3_SESSION_TIMEOUT, lifetime}}));
    const std::shared_ptr<EnvironmentHandle> inside = HandleRegistry::instance().environment(environment.handle);
    ASSERT_TRUE(inside->sessions->ticketKeys.forSealing(16));
    const std::string masterSecret = "The master secret of a session that nobody asks for.", ticketKey = textOf(inside->sessions->ticketKeys.key);
    {
        // The block ends the life of this session before the search, so what is found afterwards
        // is held by the cache.
        ZvtSSLSession session(true);
        session.majorVersion = session.minorVersion = 3;
        session.generateSessionID();
        session.masterSecret.append(ZVTASNCBuffer(std::string_view(masterSecret)));
        ASSERT_TRUE(inside->securityContext->sidCacheManager->Insert(session));
    }
    MemoryEnd visitor;
    ASSERT_OK(visitor.open(environment.handle));
    // The first visitor has already opened a connection here, so these two lines also show that
    // opening does not remove what is still valid.
    EXPECT_GT(countInMemory(masterSecret), 0);
    EXPECT_GT(countInMemory(ticketKey), 0);
    // Moves the clock without waiting. Nobody asks for the session or the key afterwards, so only
    // the opening below can remove them.
    clock.pass(3 * inside->sessions->ticketKeys.getLifetime() + 1);
    ASSERT_OK(visitor.close());
    ASSERT_OK(visitor.open(environment.handle));
    EXPECT_EQ(countInMemory(masterSecret), 0);
    EXPECT_EQ(countInMemory(ticketKey), 0);
}

// The parameter is the version of the protocol. The check in SetUp is inherited from Secrets.
struct AClosedConnection : Secrets, ::testing::WithParamInterface<int> {};

TEST_P(AClosedConnection, HoldsNeitherKeysNorData) {
    const Settings settings = speaking(GetParam(), {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    MemoryEnd client, server;
    ASSERT_OK(client.open(clientSide.handle));
    ASSERT_OK(server.open(serverSide.handle));
    ASSERT_OK(shakeHandsInMemory(client, server));
    const std::string unread = "Nobody will ever read this.";
    ASSERT_OK(server.write(std::string(1024, 'x')));
    ASSERT_OK(server.write(unread));
    server.deliverTo(client);
    std::string received;
    ASSERT_OK(client.read(received));
    char first = 0;
    int count = 0;
    // Only one byte is taken, so the connection must keep the rest of the decrypted message. That
    // is why the search leaves out the first letter: "obody will ever read this." is what has to
    // be there before the close, and gone after it.
    ASSERT_OK(zvt_secure_soc_read(client.handle, &first, 1, &count));
    EXPECT_GT(countInMemory(std::string_view(unread).substr(1)), 0);
    // A weak pointer does not keep the engine alive, so it can show that the close really
    // destroyed it and did not just make the handle invalid.
    const std::weak_ptr<SSLHandle> engine = HandleRegistry::instance().connection(client.handle)->sslHandle;
    ASSERT_FALSE(engine.expired());
    ASSERT_OK(client.close());
    EXPECT_TRUE(engine.expired());
    EXPECT_EQ(countInMemory(std::string_view(unread).substr(1)), 0);
}

INSTANTIATE_TEST_SUITE_P(Versions, AClosedConnection, ::testing::Values(ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13));

// The datagram is decrypted in the buffer where it has waited for the keys. So this buffer must be wiped after the read.
TEST_F(Secrets, ADatagramThatCameBeforeItsKeysGoesWhenItHasBeenRead) {
    const Settings settings = {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_PROTOCOL_DTLSV12, 1}, {ZVT_KEYRING_LABEL, "own"}};
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    DatagramEnd client, server;
    ASSERT_OK(client.open(clientSide.handle));
    ASSERT_OK(server.open(serverSide.handle));
    int code = ZVT_EVENT_IO_WANT_READ;
    // The loop ends when the server has finished. Its last messages are then still in its output,
    // so the client has not finished yet. The limit of 5 rounds keeps a failing handshake from
    // running forever.
    for (int round = 0; round < 5 && code != 0; ++round) {
        server.deliverTo(client);
        ASSERT_EQ(client.handshake(), ZVT_EVENT_IO_WANT_READ);
        client.deliverTo(server);
        code = server.handshake();
    }
    ASSERT_OK(code);
    const std::string sent = "The first datagram overtakes the end of the handshake.";
    ASSERT_OK(server.write(sent));
    // The datagram with the data was written last, so it is at the back of the output. It is put
    // into the client's input first, and the rest of the handshake follows it.
    client.input.push_back(server.output.back());
    server.output.pop_back();
    server.deliverTo(client);
    ASSERT_OK(client.handshake());

    std::string received(sent.size(), '\0');
    int count = 0;
    ASSERT_OK(zvt_secure_soc_read(client.handle, received.data(), static_cast<int>(received.size()), &count));
    EXPECT_EQ(received, sent);
    // `sent` is the caller's own copy and is left out of the count.
    EXPECT_EQ(countInMemory(sent), 1) << "only `received` may contain another copy";
}

// The renegotiation receives the data, and keeps them for the next read. That copy must be wiped after the read.
TEST_F(Secrets, DataThatARenegotiationHasMetGoWhenTheyHaveBeenRead) {
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV12, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    MemoryEnd client, server;
    ASSERT_OK(client.open(clientSide.handle));
    ASSERT_OK(server.open(serverSide.handle));
    ASSERT_OK(shakeHandsInMemory(client, server));
    ASSERT_EQ(client.read(), ZVT_EVENT_IO_WANT_READ);  // shows that this thread reads, so the call below does not leave the data to another

    // The marked text stands behind 8000 other bytes, because later messages would overwrite the
    // beginning of a buffer that is used again, and hide that it was not wiped.
    const std::string end = "The messages that follow are too short to cover this.", sent = std::string(8000, 'x') + end;
    ASSERT_OK(server.write(sent));
    int code = ZVT_EVENT_IO_WANT_READ;
    for (int round = 0; round < 6 && code != 0; ++round) {
        server.deliverTo(client);
        // The call is repeated until the renegotiation is complete. In the first round, the client
        // meets the data that the server wrote before.
        code = client.operate(ZVT_SOC_RENEGOTIATE);
        client.deliverTo(server);
        // The server has to read to take part in the renegotiation. It gets no data from this,
        // since the client sends none.
        ASSERT_EQ(server.read(), ZVT_EVENT_IO_WANT_READ);
    }
    ASSERT_OK(code);

    std::string received(sent.size(), '\0');
    int count = 0;
    ASSERT_OK(zvt_secure_soc_read(client.handle, received.data(), static_cast<int>(received.size()), &count));
    EXPECT_EQ(received, sent);
    // The search is for `end`, so that copy is the caller's own, and the two others are counted.
    EXPECT_EQ(countInMemory(end), 2) << "only `sent` and `received` may contain other copies";
}

}  // namespace
