#pragma once

#include <map>
#include <optional>
#include <span>

#include "cms/asn1/structures.h"
#include "cms/base/text.h"

// A device that takes work off libcrypto. It keeps no state between calls. Any call may decline without changing its data, and libcrypto then does
// the work. So a device that disappears breaks no connection. All threads may call at the same time.
class ZVTKRYAccelerator {
public:
    enum class Cipher { AES_CBC, TDEA_CBC, AES_GCM };
    struct CipherJob {
        Cipher cipher;
        bool decrypts;
        ZVTASNCBuffer key, iv, aad;
        unsigned tagLength;
    };
    struct KeyNumbers {
        ZVTBuffer publicValue;   // an uncompressed point, or a big-endian number
        ZVTBuffer privateValue;  // a big-endian number
    };

    virtual ~ZVTKRYAccelerator() = default;

    virtual bool takes(Cipher cipher) const = 0;
    virtual bool takesDigest(int hash) const = 0;                               // hash numbers as in make_SignatureAlgorithm
    virtual void describe(std::map<ZVTString, ZVTString>& handlers) const = 0;  // adds itself for the algorithms that it supports

    // Works in place. The tag, if there is one, is at the end of the data. Declines data that is not authentic.
    virtual bool crypt(const CipherJob& job, std::span<unsigned char> data) const noexcept = 0;
    virtual bool digest(int hash, ZVTASNCBuffer data, std::span<unsigned char> value) const = 0;
    virtual bool random(std::span<unsigned char> bytes) const = 0;
    virtual std::optional<KeyNumbers> generate(const ZVTASNECParameters& curve) const = 0;
    virtual std::optional<KeyNumbers> generate(const ZVTASNDHParms& group) const = 0;
};

// A cipher with its key, as passed to an accelerator. Without an accelerator, it declines everything.
class ZVTKRYAcceleratedCipher {
public:
    ZVTKRYAcceleratedCipher() = default;
    ZVTKRYAcceleratedCipher(std::shared_ptr<const ZVTKRYAccelerator> device, ZVTKRYAccelerator::Cipher cipher, ZVTASNCBuffer key, bool decrypts)
        : d_device(std::move(device)), d_cipher(cipher), d_decrypts(decrypts) {
        d_key.setSensitiveData();
        d_key.append(key);
    }
    explicit operator bool() const { return d_device != nullptr; }
    bool crypt(std::span<unsigned char> data, ZVTASNCBuffer iv, ZVTASNCBuffer aad = {}, unsigned tagLength = 0) const noexcept {
        return d_device && d_device->crypt({d_cipher, d_decrypts, d_key, iv, aad, tagLength}, data);
    }

private:
    std::shared_ptr<const ZVTKRYAccelerator> d_device;
    ZVTKRYAccelerator::Cipher d_cipher{};
    bool d_decrypts = false;
    ZVTBuffer d_key;
};
