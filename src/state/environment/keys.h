/*
 * Gathers the settings that say where keys come from and which cryptography works on them. Keys
 * can come from a key store file, from memory, from the Windows stores or from a PKCS#11 token.
 * With the defaults no callback is set, the Windows stores and the accelerators are off, and the
 * system default library is selected.
 */
#pragma once

#include "cms/crypto/factory.h"
#include "cms/crypto/secrets.h"
#include "state/environment.h"

// Key stores, tokens, and the underlying cryptography.
struct KeySettings {
    ZVTString keyringFile, keyringStashFile;  // (201, 204)
    ZVTBuffer keyringData;                    // a key store given in memory, PEM; marked sensitive (272)
    // Held in a ZVTPasswordEncryptor and not in a ZVTString like the file names, as is the token
    // password below; keep new passwords out of plain strings too.
    ZVTPasswordEncryptor keyringPassword;     // (202)
    bool strictKeyfileErrors = false;         // (476)
    bool useWindowsCertStore = false;         // (4059)
    bool mscapiEnable = false;                // (461)
    bool mscngEnable = false;                 // (459)
    ZVTKRYAttachInfo::MSCNG mscngAttachInfo;  // (249 to 251, 460)

    ZVTString pkcs11DriverPath, pkcs11TokenLabel;                                                                       // (213, 214)
    ZVTPasswordEncryptor pkcs11TokenPassword;                                                                           // (215)
    bool pkcs11OnlyTrusted = false;                                                                                     // (431)
    // The only PKCS#11 switch that starts out true; the others have to be turned on.
    bool pkcs11RsaPaddingProtection = true;                                                                             // (434)
    bool pkcs11UseMechDirect = false;                                                                                   // (4057)
    bool pkcs11ForceCacheTokenInfo = false;                                                                             // (4058)
    // Four independent switches share one number, so code that sets them has to update all four
    // together.
    bool pkcs11SymmetricCipher = false, pkcs11Digest = false, pkcs11RandomDataGen = false, pkcs11PublicKeyGen = false;  // (417)

    std::uint32_t baseCryptoLibrary = ZVT_BASE_CRYPTO_SYSTEM_DEFAULT;       // (416)
    std::uint32_t rainbowAcceleratorMode = ZVT_ACCELERATOR_RAINBOW_CS_OFF;  // (408)
    std::uint32_t ncipherAcceleratorMode = ZVT_ACCELERATOR_NCIPHER_NF_OFF;  // (409)
    // Both start true beside modes that are OFF, so an OFF that was chosen can be told from one
    // that was never touched. Code that sets a mode has to keep its flag in step.
    bool rainbowAcceleratorModeDefaulted = true, ncipherAcceleratorModeDefaulted = true;
    std::int32_t qorPrngSelection = 0, qorTrngSelection = 0, qorNumRngSelection = 0;  // (325, 328, 332)
    bool qorAesNiDisable = false;                                                     // (465)
    bool qorNoLoadN = false;                                                          // (4006)
    bool qorNoLoadC = false;                                                          // (4007)
    bool cryptoTestEnable = false;                                                    // (458)
    bool tdeaKeyCheck = false;                                                        // (464)
    bool nistDesFipsDeprecation = false;                                              // (433)
    zvt_qorAttrSetCallback qorAttrSetCallback = nullptr;                              // (810)
    zvt_qorAttrGetCallback qorAttrGetCallback = nullptr;                              // (815)
    // Five separate switches behind one number; all start false, so none of these restrictions
    // applies by default.
    bool ccDisableStashFile = false, ccEnforceStrongPassword = false, ccEnforceStrongKdb = false, ccEnforceRip = false, ccFipsMode = false;  // (418)
};
