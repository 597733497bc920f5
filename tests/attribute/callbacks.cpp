/*
 * Registers callbacks and callback records, checks which field of the library each one lands in,
 * and then lets the library call some of them. The first tests cover registration: the order of
 * the checks, the defaults for missing functions and the separate place of each function. The
 * agent tests follow the opposite direction, from the library into application code that may throw
 * or report odd lengths. The last ones query certificate descriptions and lists, with attention to
 * how long a returned pointer stays usable and what the outputs hold after a failure.
 */
#include <gtest/gtest.h>

#include "attribute/accessors.h"
#include "attribute/agents.h"
#include "state/context.h"
#include "state/environment/chains.h"
#include "state/environment/keys.h"
#include "state/environment/revocation.h"
#include "state/environment/sessions.h"

namespace {

int setCallback(void* handle, int id, void* record) {
    return zvt_attribute_set_callback(handle, id, record);
}

// Like `judge` and `anyFunction`, this is there for its address. The tests compare or register it
// and do not depend on its being called.
int readNothing(int, char*, int, void*) {
    return 0;
}
int judge(unsigned char*, int) {
    return 0;
}
void anyFunction() {}
void* const function = reinterpret_cast<void*>(anyFunction);

// The rows show which complaint wins when several apply. An unknown id is reported even with a
// null handle and a null record. A null record comes before a bad handle: `&noHandle` gives
// ZVT_INVALID_PARAMETER without a record and ZVT_INVALID_HANDLE with `&io`. The contents of the
// record and the state of the handle matter only once these have passed.
TEST(Callbacks, AreCheckedInTheirOrder) {
    const OpenEnvironment fresh(false), initialised;
    const OpenConnection opened(initialised), running(initialised);
    running.connect();
    // Its address serves as a pointer that is not null but does not lead to a handle either.
    int noHandle = 0;
    IoCallbackRecord io{};
    DtlsIoCallbackRecord dtls{2, nullptr, nullptr};
    SidCacheCallbackRecord sid{};
    struct {
        void* handle;
        int id;
        void* record;
        int expected;
    } const rows[] = {
        {nullptr, 799, nullptr, ZVT_ATTRIBUTE_INVALID_ID},
        {nullptr, 821, nullptr, ZVT_ATTRIBUTE_INVALID_ID},
        {&noHandle, ZVT_IO_CALLBACK, nullptr, ZVT_INVALID_PARAMETER},
        {&noHandle, ZVT_IO_CALLBACK, &io, ZVT_INVALID_HANDLE},
        {nullptr, ZVT_PKCS11_CALLBACK, nullptr, ZVT_INVALID_PARAMETER},
        {fresh.handle, ZVT_DTLS_IO_CALLBACK, &dtls, ZVT_INVALID_PARAMETER},
        {opened.handle, ZVT_LDAP_INIT, function, ZVT_INVALID_HANDLE},
        {fresh.handle, ZVT_SID_CACHE_CALLBACK, nullptr, ZVT_INVALID_PARAMETER},
        {fresh.handle, ZVT_SID_CACHE_CALLBACK, &sid, ZVT_ATTRIBUTE_INVALID_SID_CACHE},
        {fresh.handle, ZVT_CERT_VALIDATION_CALLBACK, nullptr, ZVT_INVALID_PARAMETER},
        {running.handle, ZVT_CIPHER_SESSION_RESET, function, ZVT_INVALID_STATE},
    };
    for (const auto& row : rows)
        EXPECT_EQ(setCallback(row.handle, row.id, row.record), row.expected) << row.id;
    // Takes in both ends of the range, whose outer neighbours 799 and 821 are refused in the table
    // above. Once the environment is initialised, no callback in it can be registered there any
    // more.
    for (int id = 800; id <= 820; ++id) {
        CertValidationCallbackRecord any[4]{};
        EXPECT_EQ(setCallback(initialised.handle, id, any), ZVT_INVALID_STATE) << id;
    }
}

TEST(Callbacks, RecordsReplaceWhatTheyName) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    // Names a read function only. The null entries must not be stored as they are: the write
    // function becomes `defWRITE`.
    IoCallbackRecord record{readNothing, nullptr, nullptr, nullptr, nullptr};
    EXPECT_EQ(setCallback(soc.handle, ZVT_IO_CALLBACK, &record), 0);
    EXPECT_EQ(soc.get().settings.ioCallbacks.ioRead, readNothing);
    EXPECT_EQ(soc.get().settings.ioCallbacks.ioWrite, defWRITE);
    // The connection has settings of its own, so changing them leaves the environment's read
    // function at its default.
    EXPECT_EQ(env.get().connectionSettings.ioCallbacks.ioRead, defREAD);
    EXPECT_EQ(zvt_attribute_set_enum(soc.handle, ZVT_USE_KALDO_DEFAULT_IO_CALLBACKS, 1), 0);
    EXPECT_EQ(soc.get().settings.ioCallbacks.ioRead, defREAD_KALDO);
    // Switching the option off is accepted but does not bring the earlier functions back.
    EXPECT_EQ(zvt_attribute_set_enum(soc.handle, ZVT_USE_KALDO_DEFAULT_IO_CALLBACKS, 0), 0);
    EXPECT_EQ(soc.get().settings.ioCallbacks.ioRead, defREAD_KALDO);
}

TEST(Callbacks, FunctionsHavePlacesOfTheirOwn) {
    const OpenEnvironment env(false);
    // Reads all twelve fields afresh at each call. The order must match `ids` below, since
    // position `i` in one belongs to position `i` in the other: 802 goes with
    // `clientCertCallback`, 820 with `curlCallback`.
    const auto places = [&] {
        const EnvironmentHandle& e = env.get();
        const SecureSocSettings& s = e.connectionSettings;
        return std::vector<const void*>{
            reinterpret_cast<void*>(e.chains->clientCertCallback),   reinterpret_cast<void*>(e.environmentCloseCallback),
            reinterpret_cast<void*>(s.resetSessionTypeCallback),     reinterpret_cast<void*>(s.cipherSessionResetCallback),
            reinterpret_cast<void*>(e.revocation->ldapInitCallback), reinterpret_cast<void*>(e.keys->qorAttrSetCallback),
            reinterpret_cast<void*>(e.certExpiryCallback),           reinterpret_cast<void*>(e.certPendingExpiryCallback),
            reinterpret_cast<void*>(e.keys->qorAttrGetCallback),     reinterpret_cast<void*>(e.chains->validationDoneCallback),
            reinterpret_cast<void*>(s.cipherHighwaterCallback),      reinterpret_cast<void*>(e.revocation->curlCallback),
        };
    };
    constexpr int ids[] = {802, 804, 806, 807, 808, 810, 812, 813, 815, 816, 818, 820};
    for (std::size_t i = 0; i < std::size(ids); ++i) {
        // Takes a snapshot, changes the one expected entry and compares the whole list after the
        // call. This catches a function stored in the wrong field as well as one stored in two.
        // Functions from earlier rounds are part of the snapshot and have to stay.
        std::vector<const void*> expected = places();
        expected[i] = function;
        EXPECT_EQ(setCallback(env.handle, ids[i], function), 0) << ids[i];
        EXPECT_EQ(places(), expected) << ids[i];
    }
    // The placeholder must be gone before `env` is destroyed, so that closing does not find it as
    // its callback.
    env.get().environmentCloseCallback = nullptr;
}

TEST(Callbacks, ASessionCacheAlwaysHasAContext) {
    const OpenEnvironment env(false);
    // Lambdas without captures convert to the plain function pointers that the record needs. The
    // context at the end is left null on purpose.
    SidCacheCallbackRecordEx record{[](const unsigned char*, int, int, void*) -> sessionRecordBuffer* { return nullptr; },
                                    [](sessionRecordBuffer*, const unsigned char*, int, int, void*) {}, [](const unsigned char*, int, int, void*) {},
                                    [](sessionRecordBuffer*, void*) {}, nullptr};
    EXPECT_EQ(setCallback(env.handle, ZVT_SID_CACHE_CALLBACK_EX, &record), 0);
    // The handle is filled in twice, in the caller's own record and in the library's copy, so the
    // record passed in must be writable.
    EXPECT_EQ(record.sidCacheContext, env.handle);
    EXPECT_EQ(env.get().sessions->sidCacheCallbacksEx.sidCacheContext, env.handle);
}

TEST(Callbacks, NobodyJudgesAChainThatPassesUnchecked) {
    CertValidationCallbackRecord record{judge, ZVT_VALIDATION_BY_APPLICATION, 0};
    const OpenEnvironment env(false);
    zvt_attribute_set_enum(env.handle, ZVT_SERVER_AUTH_TYPE, ZVT_SERVER_AUTH_PASSTHRU);
    // The conflict is reported before the null record, which would otherwise give
    // ZVT_INVALID_PARAMETER. Once the session type is ZVT_SERVER_SESSION, the same authentication
    // setting no longer stands in the way of a callback.
    EXPECT_EQ(setCallback(env.handle, ZVT_CERT_VALIDATION_CALLBACK, nullptr), ZVT_CONFLICTING_VALIDATION_SETTING);
    zvt_attribute_set_enum(env.handle, ZVT_SESSION_TYPE, ZVT_SERVER_SESSION);
    EXPECT_EQ(setCallback(env.handle, ZVT_CERT_VALIDATION_CALLBACK, &record), 0);
}

int failures = 0;
// Throws after counting, so the test also shows that an exception from the application's callback
// does not escape through the C interface.
void countFailure(void*) {
    ++failures;
    throw 1;
}

TEST(Agents, TellTheApplicationOfUnexpectedFailures) {
    const OpenEnvironment env(false);
    EXPECT_EQ(setCallback(env.handle, ZVT_YCAP_CALLBACK, reinterpret_cast<void*>(countFailure)), 0);
    // The call still returns 0: the failure it provokes is told to the callback and not to the
    // caller.
    EXPECT_EQ(setText(env.handle, ZVT_USER_ENVPTR, "ZVTTriggerUnexpected"), 0);
    EXPECT_EQ(failures, 1);
    EXPECT_EQ(setCallback(env.handle, ZVT_YCAP_CALLBACK, nullptr), 0);
    EXPECT_EQ(setText(env.handle, ZVT_USER_ENVPTR, "ZVTTriggerUnexpected"), 0);
    // Without a callback the second failure is not counted, and a null pointer must not be called.
    EXPECT_EQ(failures, 1);
    EXPECT_EQ(setCallback(env.handle, ZVT_TRACE_HOOK, nullptr), 0);
    zvt_stop_trace();
}

// Returns a length first, and fills the buffer in the second call. `how` chooses the behaviour.
int fetch(void*, const char*, const char*, int, const char* how, const char*, char* buffer, int* length, int* resultCode) {
    if (std::strcmp(how, "throw") == 0)
        throw 1;
    *resultCode = 200;
    // The first call only announces a size: 0 for "empty" and 10 for the others.
    if (buffer == nullptr) {
        *length = std::strcmp(how, "empty") == 0 ? 0 : 10;
        return 0;
    }
    // Copies six bytes but reports four, so a correct caller keeps "answ". For "grown" it reports
    // 11, one more than it announced.
    std::memcpy(buffer, "answer", 6);
    *length = std::strcmp(how, "grown") == 0 ? 11 : 4;
    return std::strcmp(how, "fail") == 0 ? 7 : 0;
}

// The announced 10 bytes are measured against `maxLength`: 10 is just enough, 9 makes "too large"
// fail. The second length is measured against the announcement, so "grown" fails with 11 although
// its limit is 20. After a failure the response has to be empty, even if the callback has already
// written into the buffer.
TEST(Agents, TransferInTwoCalls) {
    struct {
        const char* how;
        int maxLength, result;
        ZVTString response;
    } const rows[] = {{"", 10, 0, "answ"}, {"throw", 10, ZVTError::callbackThrew, ""}, {"empty", 10, 0, ""},
                      {"fail", 10, 7, ""}, {"grown", 20, ZVTError::outOfRange, ""},    {"too large", 9, ZVTError::outOfRange, ""}};
    const ZVTCURLCallBackAgent agent(nullptr, fetch);
    for (const auto& row : rows) {
        ZVTCURLAgent::Transfer transfer;
        // Reaches `fetch` as its parameter `how`.
        transfer.request3 = row.how;
        transfer.maxLength = row.maxLength;
        EXPECT_EQ(agent(transfer), row.result) << row.how;
        EXPECT_EQ(ZVTString(transfer.response), row.response) << row.how;
    }
}

int count(const cms_cert_data_elem_t* elements, int number, int id) {
    return static_cast<int>(std::count_if(elements, elements + number, [&](const cms_cert_data_elem_t& element) { return element.id == id; }));
}

TEST(CertificateInformation, DescribesThePeerOfTheMoment) {
    const pki::Identity root = pki::makeAuthority("Test Root"), first = pki::makeLeaf("one", root), second = pki::makeLeaf("two", root);
    const OpenEnvironment env;
    const OpenConnection soc(env);
    cms_cert_data_elem_t* elements = nullptr;
    int number = 0;
    const auto ask = [&](void* handle, int id) { return zvt_attribute_get_cert_info(handle, id, &elements, &number); };
    EXPECT_EQ(ask(soc.handle, ZVT_CERT_INFO_PEER), ZVT_INVALID_STATE);
    EXPECT_EQ(ask(env.handle, ZVT_CERT_INFO_PEER), ZVT_INVALID_HANDLE);
    EXPECT_EQ(ask(env.handle, 702), ZVT_ATTRIBUTE_INVALID_ID);
    EXPECT_EQ(zvt_attribute_get_cert_info(env.handle, ZVT_CERT_INFO_PEER, nullptr, &number), ZVT_INVALID_PARAMETER);
    soc.connect();
    EXPECT_EQ(ask(soc.handle, ZVT_CERT_INFO_PEER), 0);
    // A peer without a certificate is no error: the call succeeds and gives a null list.
    EXPECT_EQ(elements, nullptr);

    // Replaces the proven peer as a whole, as if another handshake had brought this certificate,
    // and returns the list then handed out.
    const auto bring = [&](const pki::Identity& identity) {
        const std::string der = identity.der();
        soc.get().sslHandle->provenPeer.emplace().certificateWithoutChain = ZVTBuffer(ZVTASNCBuffer(std::string_view(der)));
        EXPECT_EQ(ask(soc.handle, ZVT_CERT_INFO_PEER), 0);
        return elements;
    };
    const cms_cert_data_elem_t* const described = bring(first);
    ASSERT_NE(described, nullptr);
    EXPECT_EQ(count(described, number, CERT_INFO_DER), 1);
    // The same certificate gives the same list again, not a second description of it.
    EXPECT_EQ(bring(first), described);
    EXPECT_NE(bring(second), described);  // a renegotiation can bring another certificate
    // The list of the first certificate is found again after the second was described. An
    // application may still hold the old pointer, so a new certificate must not release or
    // overwrite it.
    EXPECT_EQ(bring(first), described);
    EXPECT_EQ(described->id, CERT_INFO_DER);
}

TEST(CertificateInformation, DescribesOwnKeys) {
    const pki::Identity root = pki::makeAuthority("Test Root");
    const std::string keyring = pki::keyring({{pki::makeLeaf("own", root), "mine"}}, {root});
    // The keyring is put in by the function that `OpenEnvironment` receives, so it is there for
    // the label lookups below.
    const OpenEnvironment env(
        true, [&](EnvironmentHandle& environment) { environment.keys->keyringData = ZVTBuffer(ZVTASNCBuffer(std::string_view(keyring))); });
    cms_cert_data_elem_t* elements = nullptr;
    int number = 0;
    env.get().connectionSettings.keyLabel = "mine";
    EXPECT_EQ(zvt_attribute_get_cert_info(env.handle, ZVT_CERT_INFO_LOCAL, &elements, &number), 0);
    ASSERT_NE(elements, nullptr);
    EXPECT_EQ(count(elements, number, CERT_INFO_KEY_LABEL), 1);
    // An unknown label must also reset both outputs. Otherwise the caller would still see the list
    // and the number from the successful query before.
    env.get().connectionSettings.keyLabel = "nobody's";
    EXPECT_EQ(zvt_attribute_get_cert_info(env.handle, ZVT_CERT_INFO_LOCAL, &elements, &number), ZVT_ERROR_BAD_KEYFILE_LABEL);
    EXPECT_EQ(elements, nullptr);
    EXPECT_EQ(number, 0);
}

TEST(DataQueries, HandOutTheListsOfTheCertificateCallback) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    // Points to itself as a marker that is not null. The three refused calls must leave it alone,
    // while the first successful one overwrites it with null because there is no list yet.
    void* list = &list;
    EXPECT_EQ(zvt_attribute_get_data(env.handle, ZVT_DATA_ACCEPTABLE_CA_NAMES, &list), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_attribute_get_data(soc.handle, 722, &list), ZVT_ATTRIBUTE_INVALID_ID);
    EXPECT_EQ(zvt_attribute_get_data(soc.handle, ZVT_DATA_ACCEPTABLE_CA_NAMES, nullptr), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(list, &list);
    EXPECT_EQ(zvt_attribute_get_data(soc.handle, ZVT_DATA_ACCEPTABLE_CA_NAMES, &list), 0);
    EXPECT_EQ(list, nullptr);
    // The connection owns this list through `acceptableKeyLabels`. The query lends out a pointer
    // to it, which is why the test does not free what it receives.
    soc.get().acceptableKeyLabels.reset(ssl_strListAppend(nullptr, "mine"));
    EXPECT_EQ(zvt_attribute_get_data(soc.handle, ZVT_DATA_ACCEPTABLE_KEY_LABELS, &list), 0);
    EXPECT_STREQ(static_cast<ssl_strList*>(list)->text, "mine");
}

}  // namespace
