// What the numbers of exceptions become on their way to the application.

#include "cms/base/errors.h"
#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "state/frame.h"

namespace {

constexpr int itself = 0;

struct Mapping {
    int from, to;
    int code;  // internal codes are negative; positive ones are public at once
};

constexpr Mapping mappings[] = {
    // The library's own codes keep their meaning.
    {Code::bytesExhausted, Code::Engine::noMemory, itself},
    {Code::Engine::selfSigned, Code::Engine::ioFailed, itself},
    {Code::Engine::unsupportedCertificate, Code::Engine::noCiphers, itself},
    {Code::cryptoFailed, Code::cryptoFailed, itself},
    {Code::outOfDate, Code::outOfDate, itself},
    {Code::wrongState, Code::wrongState, itself},
    {Code::badPeer, Code::badPeer, itself},
    {Code::badCertificate, Code::badCertificate, itself},

    // So do the public ones.
    {ZVT_INVALID_HANDLE, ZVT_INVALID_HANDLE, itself},
    {ZVT_INVALID_STATE, ZVT_INVALID_STATE, itself},
    {ZVT_ERROR_CRYPTO, ZVT_ERROR_CRYPTO, Code::cryptoFailed},
    {ZVT_INVALID_PARAMETER, ZVT_ERROR_UNEXPECTED_INT_EXCEPTION, itself},
    {ZVT_KEYRING_OPEN_ERROR, ZVT_TRACE_OPEN_FAILED, itself},

    // General
    {ZVTError::noMemory, ZVTError::noMemory, Code::noMemory},
    {ZVTError::badArgument, ZVTError::badArgument, Code::badParameter},
    {ZVTError::notSupported, ZVTError::notSupported, Code::unsupported},
    {571005, 571010, Code::internal},
    {571011, 571013, Code::libraryNotLoaded},
    {571014, 571016, Code::internal},

    // Cryptography
    {572001, 572019, Code::cryptoFailed},

    // Key stores
    {ZVTError::fileNotFound, ZVTError::fileNotFound, Code::keyFileNotOpened},
    {ZVTError::fileIO, ZVTError::fileIO, Code::keyFileIO},
    {574003, 574003, Code::keyFileNotOpened},
    {574004, 574005, Code::keyFileIO},
    {574006, 574006, Code::keyFileNotOpened},
    {574007, 574009, Code::keyFileIO},
    {574010, 574010, Code::keyFileNotOpened},
    {574011, 574015, Code::keyFileIO},
    {ZVTError::wrongPassword, ZVTError::wrongPassword, Code::wrongPassword},
    {ZVTError::unsafeFile, ZVTError::unsafeFile, Code::badFormatOrPassword},
    {ZVTError::badFormat, ZVTError::badFormat, Code::keyFileFormat},
    {574020, 574020, Code::duplicateKey},
    {574021, 574021, Code::duplicateLabel},
    {574022, 574026, Code::duplicateKey},
    {574027, 574029, Code::keyFileIO},
    {574030, 574030, Code::keyFileNotOpened},
    {574031, 574031, Code::keyFileUnusable},

    // Validation of certificates
    {ZVTError::Chain::badEncoding, ZVTError::Chain::badEncoding, Code::badDER},
    {ZVTError::Chain::cryptoFailed, ZVTError::Chain::cryptoFailed, Code::cryptoFailed},
    {ZVTError::Chain::storeFailed, ZVTError::Chain::storeFailed, Code::keyFileIO},
    {ZVTError::Chain::directoryFailed, ZVTError::Chain::directoryFailed, Code::directoryFailed},
    {ZVTError::Chain::badImplementation, ZVTError::Chain::noValidator, Code::validationFailed},
    {ZVTError::Chain::noChain, ZVTError::Chain::unknownVersion, Code::validationFailed},
    {ZVTError::Chain::badValidityRange, ZVTError::Chain::expired, Code::outOfDate},
    {ZVTError::Chain::unknownCriticalExtension, ZVTError::Chain::pathLengthWithoutAuthority, Code::validationFailed},
    {ZVTError::Chain::pathTooLong, ZVTError::Chain::noListForDistributionPoints, Code::validationFailed},
    {ZVTError::Chain::distributionPointsDiffer, ZVTError::Chain::distributionPointsDiffer, Code::validationFailed},
    {ZVTError::Chain::noListSource, ZVTError::Chain::noListSource, Code::noDirectory},
    {ZVTError::Chain::emptyAuthorityName, ZVTError::Chain::incorrectCurve, Code::validationFailed},

    // Directories
    {576001, 576007, Code::directoryFailed},
    {ZVTError::noSuchDirectoryObject, ZVTError::noSuchDirectoryObject, Code::noSuchDirectoryObject},
    {ZVTError::directoryRefusedLogin, ZVTError::directoryRefusedLogin, Code::directoryRefusedLogin},

    // PKCS#11 devices
    {ZVTError::tokenFailed, ZVTError::tokenFailed, ZVT_ERROR_PKCS11_DEVICE},
    {ZVTError::driverNotLoaded, ZVTError::driverNotLoaded, ZVT_ERROR_PKCS11_LIBRARY_NOTLOADED},
    {577004, 577007, ZVT_ERROR_PKCS11_DEVICE},
    {ZVTError::noToken, ZVTError::noToken, ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT},
    {577009, 577013, ZVT_ERROR_PKCS11_DEVICE},
    {ZVTError::pinRefused, ZVTError::pinRefused, ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD},
    {577015, 577015, ZVT_ERROR_PKCS11_DEVICE},
    {ZVTError::tokenBroken, ZVTError::tokenBroken, ZVT_ERROR_PKCS11_DEVICE_SEVERE},
    {577901, 577912, ZVT_ERROR_PKCS11_DEVICE},

    // Platform stores
    {578001, 578001, ZVT_CSP_OPEN_ERROR},
    {578002, 578002, ZVT_KEYRING_OPEN_ERROR},
    {578003, 578003, Code::keyFileIO},
    {578004, 578004, Code::unsupportedPlatform},
    {578005, 578008, Code::keyFileIO},
    {578011, 578014, Code::cryptoFailed},
    {578016, 578016, Code::cryptoFailed},

    // ASN.1
    {82313217, 82313246, Code::badDER},
    {ZVTError::wrongPKCS12Password, ZVTError::wrongPKCS12Password, Code::wrongPassword},
};

}  // namespace

int cms_exceptionToError(const ZVTException& exception) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "cms_exceptionToError");
    const int number = exception.getError();
    traceMessage([&](std::ostream& out) { out << "CMS exception code: " << number << "."; }, ZVTTraceMask::failure);
    for (const Mapping& row : mappings) {
        if (row.from <= number && number <= row.to)
            return row.code == itself ? number : row.code;
    }
    constexpr int unnamed = ZVTError::Chain::unknownError;
    traceMessage(
        [&](std::ostream& out) {
            if (number == unnamed)
                out << "UNKNOWN_ERROR set: ZVTVAL_ERR_UNKNOWN_ERROR from CMS.";
            else
                out << "UNKNOWN_ERROR set: unknown return value " << number << " from CMS.";
        },
        ZVTTraceMask::failure);
    return Code::unknown;
}
