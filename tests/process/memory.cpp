// Each allocation fails in turn. The application must get a code, and must still be able to close what it has opened.

#include <openssl/provider.h>

#include "cms/asn1/oid.h"
#include "cms/base/wholelibrary.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"
#include "process/ends.h"
#include "process/failingmemory.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/registry.h"
#include "support/memoryend.h"
#include "support/process.h"
#include "validation/service.h"

namespace {

// The whole life of two connections. Returns the first code that is not 0.
int converse(const Environment& clientSide, const Environment& serverSide, MemoryEnd& client, MemoryEnd& server, std::string& received) {
    int code = 0;
    const auto went = [&](int result) { return (code = result) == 0; };
    if (went(client.open(clientSide.handle)) && went(server.open(serverSide.handle)) && went(shakeHandsInMemory(client, server)) &&
        went(client.write("data")) && went(client.operate(ZVT_SOC_SHUTDOWN))) {
        client.deliverTo(server);
        if (went(server.read(received)) && went(client.close()))
            went(server.close());
    }
    return code;
}

class WithoutMemory : public ::testing::TestWithParam<int> {};

TEST_P(WithoutMemory, aConnectionAnswersWithACode) {
    constexpr std::size_t roomOnTheWire = 16384;
    const Settings settings = speaking(GetParam(), {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    long refusals = 0;
    for (long number = -1;; ++number) {  // -1: first run without a failure, for what is made once in a process
        MemoryEnd client, server;
        for (std::string* wire : {&client.input, &client.output, &server.input, &server.output})
            wire->reserve(roomOnTheWire);
        std::string received;
        int code = 0;
        bool hasFailed = false;
        {
            const FailingAllocation failure(number);
            code = converse(clientSide, serverSide, client, server, received);
            hasFailed = failure.hasFailed();
        }
        ASSERT_TRUE(code != 0 || received == "data") << number;
        ASSERT_OK(client.close()) << number;
        ASSERT_OK(server.close()) << number;
        refusals += code == ZVT_INSUFFICIENT_STORAGE;
        if (!hasFailed) {
            EXPECT_OK(code);
            break;
        }
    }
    EXPECT_GT(refusals, 0);
}

INSTANTIATE_TEST_SUITE_P(Versions, WithoutMemory, ::testing::Values(ZVT_PROTOCOL_TLSV12, ZVT_PROTOCOL_TLSV13));

// A write that fails leaves a gap in the answer. The peer would not notice the gap if more data or a closing alert followed, so the library must
// refuse both.
TEST(AWriteWithoutMemory, isTheLastOne) {
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment clientSide(ZVT_CLIENT_SESSION, keyringOfBothEnds(), settings), serverSide(ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    MemoryEnd client, server;
    ASSERT_OK(client.open(clientSide.handle));
    ASSERT_OK(server.open(serverSide.handle));
    ASSERT_OK(shakeHandsInMemory(client, server));
    EXPECT_OK(client.operate(ZVT_SOC_SHUTDOWN));
    client.deliverTo(server);
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    const std::string answer(15'000, 'a');  // too long for the buffers of the handshake
    {
        const FailingAllocation failure(0);
        EXPECT_EQ(server.write(answer), ZVT_INSUFFICIENT_STORAGE);
    }
    EXPECT_EQ(server.write("rest"), ZVT_INVALID_STATE);
    EXPECT_EQ(server.operate(ZVT_SOC_SHUTDOWN), ZVT_INVALID_STATE);
}

TEST(SigningWithoutMemory, failsOrGivesATrueSignature) {
    using namespace ZVTKRYUtility;
    const ZVTKRYKeyPair pair = generateKeyPair_ECDHE(ZVTASNECParameters(ZVTASNOID::VALUE_EC_NamedCurve_secp256r1));
    const ZVTASNCBuffer data(std::string_view("data"));
    for (long number = -1;; ++number) {  // -1: first run without a failure, for what is made once for a key
        ZVTBuffer signature;
        bool hasFailed = false;
        try {
            const FailingAllocation failure(number);
            signature = signData_ECDSAWithSHA256(pair.getPrivateKey(), data);
            hasFailed = failure.hasFailed();
        } catch (...) {
            ASSERT_GE(number, 0);
            continue;
        }
        ASSERT_TRUE(verifyData_ECDSAWithSHA256(pair.getPublicKey(), data, signature)) << number;
        if (!hasFailed)
            break;
    }
}

// If a context of libcrypto has no memory for an algorithm at the start, it lacks the algorithm for as long as it exists. So such a context must not
// be used. libcrypto also leaks some memory then, so the test runs in a child.
TEST(AlgorithmsWithoutMemory, areAllThereOrNone) {
    const auto tryAll = []() -> std::string {
        const std::initializer_list<int> kinds = {OSSL_OP_KEYEXCH, OSSL_OP_SIGNATURE};
        bool isEverRefused = false;
        for (long number = 0, hasFailed = true; hasFailed; ++number) {
            ZVTOwnedLibrary library(nullptr, OSSL_LIB_CTX_free);
            try {
                {
                    const FailingAllocation failure(number);
                    library = makeWholeLibrary(kinds, [](OSSL_LIB_CTX* fresh) { checkAllocated(OSSL_PROVIDER_load(fresh, "default")); });
                    hasFailed = failure.hasFailed();
                }
                if (countMissingAlgorithms(library.get(), kinds) != 0)
                    return "some are missing behind allocation " + std::to_string(number);
            } catch (const std::bad_alloc&) {
                isEverRefused = true;
            }
        }
        return isEverRefused ? "sound" : "nothing has failed";
    };
    EXPECT_EQ(answerOfChild(tryAll), "sound");
}

// A handshake waits for the verdict, and would wait forever if a worker without memory lost the chain. The quick worker has to hand the chain on,
// because a responder must be asked.
TEST(AChainWithoutMemory, getsAVerdictAllTheSame) {
    const pki::Identity root = pki::makeAuthority("Root");
    const pki::Options named = {.extensions = {{"authorityInfoAccess", "OCSP;URI:http://127.0.0.1:" + std::to_string(freePort())}}};
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment serverSide(ZVT_SERVER_SESSION, pki::keyring({{pki::makeLeaf("localhost", root, named), "own"}}, {root}), settings);
    const Environment clientSide(
        ZVT_CLIENT_SESSION, pki::keyring({}, {root}),
        speaking(ZVT_PROTOCOL_TLSV13,
                 {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_USE_VALIDATION_EVENTS, 1}, {ZVT_VALIDATION_STATUS_CACHE_SIZE, 1}, {ZVT_OCSP_ENABLE, 1}}));
    ZVTContext& context = *HandleRegistry::instance().environment(clientSide.handle)->securityContext;
    const ZVTValService service(context.chainChecks.get().queue, 0);
    for (long number = -1, hasFailed = true; hasFailed; ++number) {  // -1: first run without a failure, for what is made once in a process
        MemoryEnd client, server;
        ASSERT_OK(client.open(clientSide.handle));
        ASSERT_OK(server.open(serverSide.handle));
        context.valStatusCache = std::make_shared<ZVTValStatusCache>(1);
        ASSERT_EQ(shakeHandsInMemory(client, server), ZVT_EVENT_WANT_VALIDATE) << number;
        {
            const FailingAllocation failure(number);
            service.serve(ZVTValLane::quick);
            hasFailed = number < 0 || failure.hasFailed();
        }
        service();
        ASSERT_EQ(client.handshake(), ZVT_ERROR_BAD_CERT) << number;
    }
}

// A lack of memory says nothing about the chain. So the next handshake must find neither a verdict from it, nor a certificate damaged by it.
TEST(AGoodChainWithoutMemory, isGoodTheNextTime) {
    const pki::Identity root = pki::makeAuthority("Root", {.key = pki::KeyKind::RSA});
    const pki::Options restricted = {.key = pki::KeyKind::RSA,
                                     .extensions = {{"certificatePolicies", "1.2.3.4"}, {"nameConstraints", "critical,permitted;DNS:localhost"}}};
    const pki::Identity authority = pki::makeAuthority("Authority", restricted, &root);
    const pki::Identity leaf = pki::makeLeaf("localhost", authority, {.extensions = {{"certificatePolicies", "1.2.3.4"}}});
    const std::string own = pki::keyring({{leaf, "own"}}, {root, authority}), trusted = pki::keyring({}, {root});
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Settings judging = settings + Settings{{ZVT_USE_VALIDATION_EVENTS, 1}, {ZVT_VALIDATION_STATUS_CACHE_SIZE, 1}};
    constexpr long step = 7;  // the allocations that matter come in groups, so it is enough to try some
    for (long number = 0, hasFailed = true; hasFailed; number += step) {
        const Environment serverSide(ZVT_SERVER_SESSION, own, settings), clientSide(ZVT_CLIENT_SESSION, trusted, judging);
        const ZVTValService service(HandleRegistry::instance().environment(clientSide.handle)->securityContext->chainChecks.get().queue, 0);
        for (const bool isDisturbed : {true, false}) {
            MemoryEnd client, server;
            ASSERT_OK(client.open(clientSide.handle));
            ASSERT_OK(server.open(serverSide.handle));
            ASSERT_EQ(shakeHandsInMemory(client, server), ZVT_EVENT_WANT_VALIDATE) << number;
            if (isDisturbed) {
                const FailingAllocation failure(number);
                service();
                hasFailed = failure.hasFailed();
                continue;
            }
            service();
            ASSERT_EQ(client.handshake(), ZVT_EVENT_WANT_HANDSHAKE) << number;
            ASSERT_OK(shakeHandsInMemory(client, server)) << number;
        }
    }
}

// An init may succeed only if it has lost no root and no key. What is lost would be missing for as long as the environment exists.
class InitWithoutMemory : public ::testing::TestWithParam<int> {};

TEST_P(InitWithoutMemory, leavesAWholeEnvironmentOnceItSucceeds) {
    constexpr long step = 6;  // the allocations that matter come in groups, so it is enough to try some
    const int role = GetParam();
    const Settings settings = speaking(ZVT_PROTOCOL_TLSV13, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}});
    const Environment other(role == ZVT_SERVER_SESSION ? ZVT_CLIENT_SESSION : ZVT_SERVER_SESSION, keyringOfBothEnds(), settings);
    for (long number = 0, hasFailed = true; hasFailed; number += step) {
        void* environment = nullptr;
        ASSERT_OK(zvt_environment_open(&environment));
        for (const Setting& setting : settings + Settings{{ZVT_SESSION_TYPE, role}, {ZVT_KEYRING_DATA, keyringOfBothEnds()}})
            ASSERT_OK(setting.apply(environment));
        int code = 0;
        {
            const FailingAllocation failure(number);
            code = zvt_environment_init(environment);
            hasFailed = failure.hasFailed();
        }
        ASSERT_OK(code == 0 ? 0 : zvt_environment_init(environment)) << number;
        MemoryEnd client, server;
        ASSERT_OK(client.open(role == ZVT_SERVER_SESSION ? other.handle : environment));
        ASSERT_OK(server.open(role == ZVT_SERVER_SESSION ? environment : other.handle));
        EXPECT_OK(shakeHandsInMemory(client, server)) << number;
        ASSERT_OK(client.close());
        ASSERT_OK(server.close());
        ASSERT_OK(zvt_environment_close(&environment));
    }
}

INSTANTIATE_TEST_SUITE_P(EachRole, InitWithoutMemory, ::testing::Values(ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION));

int closedEnvironments = 0;
void countClose(void*) {
    ++closedEnvironments;
}

TEST(EnvironmentWithoutMemory, isClosedAllTheSame) {
    for (const bool isDelayed : {false, true}) {
        for (long number = 0, hasFailed = true; hasFailed; ++number) {
            void *environment = nullptr, *first = nullptr, *second = nullptr;
            ASSERT_OK(zvt_environment_open(&environment));
            ASSERT_OK((Setting{ZVT_KEYRING_DATA, keyringOfBothEnds()}.apply(environment)));
            ASSERT_OK(zvt_attribute_set_callback(environment, ZVT_ENVIRONMENT_CLOSE_CALLBACK, reinterpret_cast<void*>(countClose)));
            if (isDelayed) {
                ASSERT_OK(zvt_attribute_set_enum(environment, ZVT_ENVIRONMENT_CLOSE_OPTIONS, ZVT_DELAYED_ENVIRONMENT_CLOSE));
            }
            ASSERT_OK(zvt_environment_init(environment));
            ASSERT_OK(zvt_secure_soc_open(environment, &first));
            closedEnvironments = 0;
            {
                const FailingAllocation failure(number);
                if (zvt_secure_soc_open(environment, &second) == 0) {
                    EXPECT_EQ(zvt_secure_soc_close(&second), 0);
                }
                zvt_environment_close(&environment);
                zvt_secure_soc_close(&first);
                hasFailed = failure.hasFailed();
            }
            ASSERT_EQ(closedEnvironments, 1) << number;
        }
    }
}

}  // namespace
