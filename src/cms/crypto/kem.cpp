// Key encapsulation.

#include "cms/crypto/lattice/mlkem.h"
#include "cms/crypto/utility.h"

namespace {
// Serves either side of an exchange. The side that offers a key calls getPublicKey, then
// decapsulate; its peer calls only encapsulate. Both then find the result in getSharedSecret.
class Kyber1024 final : public ZVTKRYKEMAlgorithm {
public:
    ZVTKRYKey getPublicKey() override {
        // Created on first use, so repeated calls return the same public key.
        if (!d_privateKey)
            d_privateKey.emplace(ZVTKRYUtility::generateRandomData(mlkem::seedLength));
        return {ZVTKRYKey::publicKey, ZVTKRYKey::KEM, ZVTKRYKey::rawKEM, d_privateKey->publicKey().encoding()};
    }

    ZVTBuffer encapsulate(const ZVTKRYKey& peerKey) override {
        const std::optional<mlkem::PublicKey> key = mlkem::PublicKey::decode(peerKey.getKeyBlob());
        if (!key)
            throwError<ZVTKRYException>(ZVTError::badPeerKey, "Not a public key of ML-KEM-1024");
        mlkem::Encapsulation made = key->encapsulate(ZVTKRYUtility::generateRandomData(mlkem::randomLength));
        d_sharedSecret = std::move(made.sharedSecret);
        return ZVTBuffer(ZVTASNCBuffer(made.ciphertext));
    }

    void decapsulate(ZVTASNCBuffer ciphertext) override {
        // Without an earlier getPublicKey there is nothing to decapsulate with.
        if (!d_privateKey)
            throwError<ZVTKRYException>(ZVTError::badKey, "No key to decapsulate with");
        std::optional<ZVTBuffer> secret = d_privateKey->decapsulate(ciphertext);
        if (!secret)
            throwError<ZVTKRYException>(ZVTError::badPeerKey, "Not a ciphertext of ML-KEM-1024");
        d_sharedSecret = std::move(*secret);
        // The private key serves one successful decapsulation. After a malformed ciphertext it
        // remains, because the exception leaves before this line.
        d_privateKey.reset();
    }

    // The secret is empty until one of the two operations has succeeded.
    ZVTKRYKey getSharedSecret() const override { return {ZVTKRYKey::secretKey, ZVTKRYKey::KEM, ZVTKRYKey::raw, d_sharedSecret}; }

private:
    std::optional<mlkem::PrivateKey> d_privateKey;
    ZVTBuffer d_sharedSecret;
};
}  // namespace

Made<ZVTKRYKEMAlgorithm> ZVTKRYAlgorithmFactory::make_Kyber_KEMAlgorithm(const ZVTASNKyberParms& parms) const {
    constexpr int parameterSet = 1024;
    // Any other parameter set yields null, as does FIPS mode.
    return !d_fips && parms.getNumber() == parameterSet ? std::make_unique<Kyber1024>() : nullptr;
}
