/*
 * Encrypts secrets with AES-GCM in one layout: the nonce, then what the cipher returns. Both
 * classes go through seal and open and differ in the key, which is either random and shared by the
 * whole process or the hash of the caller's bytes.
 */
#include "cms/crypto/secrets.h"

#include "cms/crypto/utility.h"

namespace {
constexpr unsigned nonceLength = 12;

ZVTBuffer seal(const ZVTKRYKey& key, ZVTASNCBuffer data) {
    // GCM needs a new nonce for each message under the same key. It is not secret, so it can stand
    // in front.
    const ZVTBuffer nonce = ZVTKRYUtility::generateRandomData(nonceLength);
    ZVTBuffer sealed(ZVTASNCBuffer{nonce});
    sealed.append(ZVTASNCBuffer(ZVTKRYUtility::encryptData_AESGCM(key, nonce, {}, data)));
    return sealed;
}

ZVTBuffer open(const ZVTKRYKey& key, ZVTASNCBuffer sealed) {
    // Without this check, the subtraction below would wrap around. An input of 40 bytes splits
    // into 12 and 28.
    if (sealed.getLength() < nonceLength)
        throwError<ZVTKRYException>(ZVTError::badPadding, "Sealed data is too short");
    return ZVTKRYUtility::decryptData_AESGCM(key, sealed.sub(0, nonceLength), {}, sealed.sub(nonceLength, sealed.getLength() - nonceLength));
}

ZVTKRYKey sealingKey(ZVTASNCBuffer bytes) {
    return ZVTKRYKey(ZVTKRYKey::secretKey, ZVTKRYKey::AES, ZVTKRYKey::raw, bytes);
}

// Never destroyed: objects with passwords may outlive static variables.
const ZVTKRYKey& processKey() {
    // C++ runs this initialisation once even if threads race, so all of them get the same key.
    static const ZVTKRYKey* const key = new ZVTKRYKey(sealingKey(ZVTKRYUtility::generateRandomData(32)));
    return *key;
}
}  // namespace

ZVTPasswordEncryptor::ZVTPasswordEncryptor(ZVTASNCBuffer password) {
    setPassword(password);
}
void ZVTPasswordEncryptor::setPassword(ZVTASNCBuffer password) {
    // Even an empty password yields at least the 12 bytes of nonce, so hasPassword then returns
    // true.
    d_sealed = seal(processKey(), password);
}
ZVTBuffer ZVTPasswordEncryptor::getPassword() const {
    if (hasPassword())
        return open(processKey(), d_sealed);
    ZVTBuffer none;
    none.setSensitiveData();
    return none;
}
void ZVTPasswordEncryptor::clear() {
    d_sealed.setSensitiveData();  // so that the next line wipes the ciphertext
    d_sealed = ZVTBuffer();
}

ZVTMemoryEncryptor::ZVTMemoryEncryptor(ZVTASNCBuffer key) {
    // Hashing an empty key would give a usable one, so d_key stays empty and both calls refuse.
    if (key.empty())
        return;
    d_key.setSensitiveData();
    d_key.append(ZVTASNCBuffer(ZVTKRYUtility::digestData_SHA256(key)));
}
ZVTBuffer ZVTMemoryEncryptor::encrypt(ZVTASNCBuffer data) const {
    if (d_key.empty())
        throwError<ZVTKRYException>(ZVTError::badKey, "No key to seal with");
    return seal(sealingKey(d_key), data);
}
ZVTBuffer ZVTMemoryEncryptor::decrypt(ZVTASNCBuffer data) const {
    if (d_key.empty())
        throwError<ZVTKRYException>(ZVTError::badKey, "No key to open with");
    return open(sealingKey(d_key), data);
}
