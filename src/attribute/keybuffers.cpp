// Where the own keys are, how to open them, and which one to use; the keys of session tickets.

#include "attribute/buffers.h"
#include "attribute/tables.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "cms/revocation/listsource.h"
#include "codec/exceptions.h"
#include "state/context.h"
#include "state/states.h"

namespace {

// A key store is given either as a file or as text, so each replaces the other.
int setKeyringFile(Target& target, const BufferValue& value) {
    // Inline data is dropped whatever the new name is, so at most one of the two sources remains
    // set.
    target.environment->keys->keyringData.clear();
    target.environment->keys->keyringFile = value.text();
    return ZVT_OK;
}
int setKeyringData(Target& target, const BufferValue& value) {
    target.environment->keys->keyringData.assign(static_cast<unsigned>(value.bytes.size()), value.bytes.data());
    // Empty data only removes earlier data and leaves a configured file in force. Non-empty data
    // replaces the file.
    if (!value.empty())
        target.environment->keys->keyringFile.clear();
    return ZVT_OK;
}
// Refers to the environment's own buffer instead of copying it, so the answer depends on that
// buffer staying unchanged.
int getKeyringData(Target& target, BufferAnswer& answer) {
    answer.refer(ZVTASNCBuffer(target.environment->keys->keyringData));
    return ZVT_OK;
}

// One setter for several passwords: the template argument names the member, and at<> finds it from
// the target. Clearing first means that an empty value removes the password.
template <auto password>
int setPassword(Target& target, const BufferValue& value) {
    ZVTPasswordEncryptor& encryptor = at<password>(target);
    encryptor.clear();
    if (!value.empty())
        encryptor.setPassword(value);
    return ZVT_OK;
}
// Without a password the answer is left untouched and the call still succeeds.
int getPassword(Target& target, BufferAnswer& answer) {
    if (target.environment->keys->keyringPassword.hasPassword())
        answer.keep(target.environment->keys->keyringPassword.getPassword());
    return ZVT_OK;
}

// Fills the caller's buffer, so that no copy remains in the library. Without a buffer, returns only the length.
int copyPassword(Target& target, BufferAnswer& answer) {
    const ZVTPasswordEncryptor& encryptor = target.environment->keys->keyringPassword;
    if (!encryptor.hasPassword())
        return ZVT_OK;
    const ZVTBuffer password = encryptor.getPassword();
    // The capacity has to be read before the length is overwritten with the password's size, since
    // both use the same field. With a 12-byte password and an 8-byte buffer, the length becomes 12
    // and the call throws without copying. A caller that asks with capacity 0 also gets 12 and can
    // then come back with enough room.
    const int capacity = answer.length();
    char* const destination = const_cast<char*>(answer.buffer());
    answer.length() = static_cast<int>(password.getLength());
    if (capacity == 0 || destination == nullptr)
        return ZVT_OK;
    if (capacity < answer.length())
        throwError<ZVTSSLException>(ZVT_ATTRIBUTE_INSUFFICIENT_BUFFER_SIZE, "ATTRIBUTE_INSUFFICIENT_BUFFER_SIZE");
    // Copies exactly the reported number of bytes and adds no NUL.
    std::copy(ZVTASNCBuffer(password).begin(), ZVTASNCBuffer(password).end(), destination);
    return ZVT_OK;
}

int setKeyLabel(Target& target, const BufferValue& value) {
    target.settings().keyLabel = value.text();
    return ZVT_OK;
}
int getKeyLabel(Target& target, BufferAnswer& answer) {
    if (target.isConnection())
        answer.refer(target.settings().keyLabel);
    else
        answer.referIfAny(target.settings().keyLabel);
    return ZVT_OK;
}
// Extra condition in the ZVT_KEYRING_LABEL row. It holds only for a connection that is inside its
// client certificate callback, which is when the application picks a key for that handshake; it is
// false for an environment.
bool duringCertificateCallback(const Target& target, const BufferValue&) {
    return target.isConnection() && target.connection->inClientCertCallback;
}

// Each set adds to the list; "NONE" empties it.
template <auto list>
int addToList(Target& target, const BufferValue& value) {
    // An empty value is refused, so a list cannot be emptied by accident.
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    splitListString(ZVTConstString(value.text()), at<list>(target));
    return ZVT_OK;
}
// Builds one text from the list for the answer. An empty list is not an error.
template <auto list>
int getList(Target& target, BufferAnswer& answer) {
    ZVTString text;
    joinListString(text, at<list>(target));
    answer.keep(text);
    return ZVT_OK;
}
// Extends the list of key labels and makes its first entry the single key label too. The first
// entry is that of the whole list, not of the new value: if "a" is already there and "b" is added,
// "a" remains the single label.
int addKeyLabels(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    // Starts from a copy of the current labels, because the new ones are added to those already
    // set.
    NameList labels = target.settings().keyLabelList;
    splitListString(ZVTConstString(value.text()), labels);
    if (!labels.empty()) {
        // Goes through the public attribute call, so that ZVT_KEYRING_LABEL gets the same checks
        // as when the application sets it. That call takes a raw handle, either the connection or
        // the environment. An emptied list skips this and leaves the single label as it was.
        void* const handle = target.isConnection() ? static_cast<void*>(target.connection.get()) : target.environment.get();
        const std::string_view first = labels.front();
        zvt_attribute_set_buffer(handle, ZVT_KEYRING_LABEL, first.data(), static_cast<int>(first.size()));
    }
    target.settings().keyLabelList = labels;
    return ZVT_OK;
}

// Tokens have their own acceleration, so the other accelerators are switched off.
int setTokenDriver(Target& target, const BufferValue& value) {
    Env& environment = *target.environment;
    environment.keys->pkcs11DriverPath = value.text();
    environment.keys->rainbowAcceleratorMode = ZVT_ACCELERATOR_RAINBOW_CS_OFF;
    environment.keys->ncipherAcceleratorMode = ZVT_ACCELERATOR_NCIPHER_NF_OFF;
    // Marks both modes as chosen and no longer as defaults, since they were set on purpose here.
    environment.keys->rainbowAcceleratorModeDefaulted = environment.keys->ncipherAcceleratorModeDefaulted = false;
    return ZVT_OK;
}

// The template argument selects the crypto or the storage provider. A row in the table must name
// the same member for its setter and its getter.
template <ZVTBuffer ZVTKRYAttachInfo::MSCNG::*name>
int setProvider(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    target.environment->keys->mscngAttachInfo.*name = ZVTBuffer(value);
    return ZVT_OK;
}
template <ZVTBuffer ZVTKRYAttachInfo::MSCNG::*name>
int getProvider(Target& target, BufferAnswer& answer) {
    answer.keep(target.environment->keys->mscngAttachInfo.*name);
    return ZVT_OK;
}
int setPin(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    target.environment->keys->mscngAttachInfo.pin.setPassword(value);
    return ZVT_OK;
}
int getPin(Target& target, BufferAnswer& answer) {
    answer.keep(target.environment->keys->mscngAttachInfo.pin.getPassword());
    return ZVT_OK;
}

// The security context, or null if there is none.
std::shared_ptr<ZVTContext> getContext(const Target& target) {
    // The returned shared pointer keeps the context alive while a getter works with it, even if
    // the environment lets go of its own reference meanwhile.
    return target.environment->state == EnvironmentState::initialised ? target.environment->securityContext : nullptr;
}

// Returns a copy made under the lock. The lock is released on return, so callers do not hold it
// during the slow RSA operations or while a key is installed.
ZVTString getTicketKeyLabel(Env& environment) {
    const std::scoped_lock lock(environment.sessions->ticketKeys.keyLock);
    return environment.sessions->ticketKeys.keyLabel;
}

// Affects later calls only: setTicketKey reads the label when it is called, so the label has to be
// set before a key that is encrypted for it. The key already installed is not touched.
int setTicketKeyLabel(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    const std::scoped_lock lock(target.environment->sessions->ticketKeys.keyLock);
    target.environment->sessions->ticketKeys.keyLabel = value.text();
    return ZVT_OK;
}

// With a label, the key is encrypted for that label's key. If no key has the label, there is no current ticket key any more, and the next ticket
// creates a random one.
int setTicketKey(Target& target, const BufferValue& value) {
    Env& environment = *target.environment;
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    ZVTBuffer key;
    // Marks the buffer as sensitive before any key bytes go into it.
    key.setSensitiveData();
    const ZVTString label = getTicketKeyLabel(environment);
    if (label.empty()) {
        key.append(ZVTASNCBuffer(value));
    } else {
        // Decryption needs the key records and the algorithm factory of the context, so an
        // encrypted key cannot be set before a context exists. A plain key has no such need.
        const std::shared_ptr<ZVTContext> context = environment.securityContext;
        if (!context)
            return ZVT_INVALID_STATE;
        const ZVTKeyRecord* const record = context->GetKeyByLabel(label, true);
        if (record == nullptr) {
            // The key is still empty here, and installing it is what removes the current one.
            environment.sessions->ticketKeys.install(key);
            return ZVT_OK;
        }
        key = ZVTKRYUtility::decryptData_RSAPKCS(record->GetPrivateKey(), value, &context->algorithmFactory);
    }
    // Checks plain and decrypted keys alike. A key of the wrong size is refused before the
    // install, so the current ticket key stays in use.
    if (key.getLength() != TicketKeys::keySize)
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    environment.sessions->ticketKeys.install(key);
    return ZVT_OK;
}

// Creates a new key for the application to distribute. It is not used until it is set.
int getTicketKey(Target& target, BufferAnswer& answer) {
    const std::shared_ptr<ZVTContext> context = getContext(target);
    if (!context)
        return ZVT_INVALID_STATE;
    const ZVTBuffer key = ssl_GenerateTicketKey(&context->algorithmFactory);
    const ZVTString label = getTicketKeyLabel(*target.environment);
    // The counterpart of setTicketKey: what is encrypted here with the label's public key can be
    // set wherever the matching private key has the same label. Without a label the key is handed
    // out as it is, in the form that setTicketKey accepts when it has no label either.
    const ZVTKeyRecord* const record = label.empty() ? nullptr : context->GetKeyByLabel(label, true);
    answer.keep(record != nullptr ? ZVTKRYUtility::encryptData_RSAPKCS(record->GetPublicKey(), key, &context->algorithmFactory) : key);
    return ZVT_OK;
}

// Holds the same lock as the label, because these attributes may be set at any time, also while
// connections are using the ticket keys.
int setTicketKeyName(Target& target, const BufferValue& value) {
    if (value.empty())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    const std::scoped_lock lock(target.environment->sessions->ticketKeys.keyLock);
    target.environment->sessions->ticketKeys.keyName = ZVTBuffer(value);
    return ZVT_OK;
}
// Creates a new name on each call and does not return the one in use. Like a new key, it takes
// effect only once the application sets it.
int getTicketKeyName(Target& target, BufferAnswer& answer) {
    const std::shared_ptr<ZVTContext> context = getContext(target);
    if (!context)
        return ZVT_INVALID_STATE;
    answer.keep(ssl_GenerateTicketKeyName(&context->algorithmFactory));
    return ZVT_OK;
}

// Lists one algorithm per line, then three spaces and its provider. The reported length includes
// the final NUL: for "A" and "B" the line has 6 characters and the length is 7.
int getImplementationMap(Target& target, BufferAnswer& answer) {
    const std::shared_ptr<ZVTContext> context = getContext(target);
    if (!context)
        return ZVT_INVALID_STATE;
    ZVTString text;
    for (const auto& [algorithm, provider] : context->algorithmFactory.getLastImplHandlerMap())
        text += algorithm + "   " + provider + '\n';
    answer.keep(text, BufferAnswer::Count::textAndNul);
    return ZVT_OK;
}

int getCrlCacheSources(Target& target, BufferAnswer& answer) {
    const auto context = getContext(target);
    if (!context)
        return ZVT_INVALID_STATE;
    // A context without a list source and a source without statistics give the same text, "cache
    // unused.", which counts as 14 with its NUL.
    const ZVTString text = context->listSource ? context->listSource->getStatistics() : ZVTString();
    answer.keep(text.empty() ? ZVTString("cache unused.") : text, BufferAnswer::Count::textAndNul);
    return ZVT_OK;
}

// The rows for ticket keys carry atAnyTime, which is why their functions lock keyLock. Passwords
// and labels without a getter can be set but not read back. Two rows have neither setter nor
// getter: their ids are known here but offer no operation.
constexpr auto keyTable = sortedById(std::to_array<BufferAttribute>({
    {NAMED(ZVT_KEYRING_FILE), E, E, setKeyringFile, getTextIfAny<&Keys::keyringFile>},
    {NAMED(ZVT_KEYRING_DATA), E, E, setKeyringData, getKeyringData},
    {NAMED(ZVT_KEYRING_PW), E, E, setPassword<&Keys::keyringPassword>, getPassword},
    {NAMED(ZVT_KEYRING_PW_EX), none, E, nullptr, copyPassword},
    {NAMED(ZVT_KEYRING_STASH_FILE), E, E, setText<&Keys::keyringStashFile>, getTextIfAny<&Keys::keyringStashFile>},
    {NAMED(ZVT_KEYRING_LABEL), EC, EC, setKeyLabel, getKeyLabel, duringCertificateCallback},
    {NAMED(ZVT_KEYRING_LABEL_EX), EC, EC, addKeyLabels, getList<&Soc::keyLabelList>},
    {NAMED(ZVT_FILTER_BY_EXTENDEDKEYUSAGE), EC, EC, addToList<&Soc::ekuFilterList>, getList<&Soc::ekuFilterList>},

    {NAMED(ZVT_SSL_DH_PARAMS_LABEL), E, none, setText<&Algorithms::dhParamsLabel>, nullptr},
    {NAMED(ZVT_SSL_DSS_PARAMS_LABEL), E, none, setText<&Algorithms::dssParamsLabel>, nullptr},
    {NAMED(ZVT_SSL_PRE_SHARED_KEY_LABEL), E, none, setText<&Algorithms::preSharedKeyLabel>, nullptr},
    {NAMED(ZVT_OCSP_REQUEST_SIGKEYLABEL), E, E, setText<&Revocation::ocspRequestSigKeyLabel>, getTextIfAny<&Revocation::ocspRequestSigKeyLabel>},

    {NAMED(ZVT_PKCS11_DRIVER_PATH), E, E, setTokenDriver, getTextIfAny<&Keys::pkcs11DriverPath>},
    {NAMED(ZVT_PKCS11_TOKEN_LABEL), E, E, setText<&Keys::pkcs11TokenLabel>, getTextIfAny<&Keys::pkcs11TokenLabel>},
    {NAMED(ZVT_PKCS11_TOKEN_PWD), E, none, setPassword<&Keys::pkcs11TokenPassword>, nullptr},
    {NAMED(ZVT_MSCNG_CRYPTO_PROVIDER), E, E, setProvider<&ZVTKRYAttachInfo::MSCNG::cryptoProvider>,
     getProvider<&ZVTKRYAttachInfo::MSCNG::cryptoProvider>},
    {NAMED(ZVT_MSCNG_STORAGE_PROVIDER), E, E, setProvider<&ZVTKRYAttachInfo::MSCNG::storageProvider>,
     getProvider<&ZVTKRYAttachInfo::MSCNG::storageProvider>},
    {NAMED(ZVT_MSCNG_PIN), E, E, setPin, getPin},

    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_KEY), E, E, setTicketKey, getTicketKey, atAnyTime},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_KEY_KEYLABEL), E, none, setTicketKeyLabel, nullptr, atAnyTime},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_NAME), E, E, setTicketKeyName, getTicketKeyName, atAnyTime},

    {NAMED(ZVT_FACTORY_IMPL_MAP), none, E, nullptr, getImplementationMap},
    {NAMED(ZVT_SSL_LIB_PATH), none, E, nullptr, getText<&Env::libraryPath>},
    {NAMED(ZVT_CRLCACHE_SOURCES), none, E, nullptr, getCrlCacheSources},
    {NAMED(ZVT_CSP_NAME), none, none, nullptr, nullptr},
    {NAMED(ZVT_MSCAPI_CSP_NAME), none, none, nullptr, nullptr},
    {NAMED(ZVT_LIBCURLNAME), E, E, setText<&Revocation::libcurlName>, getText<&Revocation::libcurlName>},
}));

}  // namespace

// Gives code outside this file access to the table, which is otherwise local to it.
const BufferAttribute* findKeyBuffer(int id) {
    return findById(keyTable, id);
}
