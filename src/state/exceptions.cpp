// Maps the numbers of exceptions to result codes.

#include <algorithm>

#include "cms/base/errors.h"
#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "state/frame.h"

namespace {

// In the code field of a row, this stands for the number of the exception itself. As 0 is taken
// for that, no row can map an exception to the code 0.
constexpr int itself = 0;

// A row covers the numbers between its limits, both included; a row for a single number has that
// number as both limits.
struct Mapping {
    int from, to;
    int code;  // negative codes are internal, positive ones are public already
};

// The first row whose range holds the number decides, so where ranges overlap the order of the
// rows matters. The results are mixed: ZVT_INVALID_STATE stays public, ZVTError::fileNotFound
// becomes the internal Code::keyFileNotOpened, and the rows for PKCS#11 devices give public codes
// directly. old2newerr accepts both kinds.
constexpr Mapping mappings[] = {
    // The library's own codes are kept.
    {Code::bytesExhausted, Code::Engine::noMemory, itself},
    {Code::Engine::selfSigned, Code::Engine::ioFailed, itself},
    {Code::Engine::unsupportedCertificate, Code::Engine::noCiphers, itself},
    {Code::cryptoFailed, Code::cryptoFailed, itself},
    {Code::outOfDate, Code::outOfDate, itself},
    {Code::wrongState, Code::wrongState, itself},
    {Code::badPeer, Code::badPeer, itself},
    {Code::badCertificate, Code::badCertificate, itself},

    // Public codes are kept too, except ZVT_ERROR_CRYPTO, which has an internal code.
    {ZVT_INVALID_HANDLE, ZVT_INVALID_HANDLE, itself},
    {ZVT_INVALID_STATE, ZVT_INVALID_STATE, itself},
    {ZVT_ERROR_CRYPTO, ZVT_ERROR_CRYPTO, Code::cryptoFailed},
    {ZVT_INVALID_PARAMETER, ZVT_ERROR_UNEXPECTED_INT_EXCEPTION, itself},
    {ZVT_KEYRING_OPEN_ERROR, ZVT_TRACE_OPEN_FAILED, itself},

    // General
    {ZVTError::noMemory, ZVTError::noMemory, Code::noMemory},
    {ZVTError::badArgument, ZVTError::badArgument, Code::badParameter},
    {ZVTError::notSupported, ZVTError::notSupported, Code::unsupported},
    {ZVTError::outOfRange, ZVTError::outOfRange, Code::internal},
    {ZVTError::libraryNotLoaded, ZVTError::libraryNotLoaded, Code::libraryNotLoaded},
    {ZVTError::missingObject, ZVTError::invalidPointer, Code::internal},

    // Cryptography
    {ZVTError::cryptoFailed, ZVTError::randomFailed, Code::cryptoFailed},

    // Key stores
    {ZVTError::fileNotFound, ZVTError::fileNotFound, Code::keyFileNotOpened},
    {ZVTError::fileIO, ZVTError::fileIO, Code::keyFileIO},
    {ZVTError::wrongPassword, ZVTError::wrongPassword, Code::wrongPassword},
    {ZVTError::unsafeFile, ZVTError::unsafeFile, Code::badFormatOrPassword},
    {ZVTError::badFormat, ZVTError::badFormat, Code::keyFileFormat},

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
    {ZVTError::noDirectory, ZVTError::directoriesFailed, Code::directoryFailed},
    {ZVTError::noSuchDirectoryObject, ZVTError::noSuchDirectoryObject, Code::noSuchDirectoryObject},
    {ZVTError::directoryRefusedLogin, ZVTError::directoryRefusedLogin, Code::directoryRefusedLogin},

    // PKCS#11 devices
    {ZVTError::tokenFailed, ZVTError::tokenFailed, ZVT_ERROR_PKCS11_DEVICE},
    {ZVTError::driverNotLoaded, ZVTError::driverNotLoaded, ZVT_ERROR_PKCS11_LIBRARY_NOTLOADED},
    {ZVTError::loginNeeded, ZVTError::loginNeeded, ZVT_ERROR_PKCS11_DEVICE},
    {ZVTError::noToken, ZVTError::noToken, ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT},
    {ZVTError::pinRefused, ZVTError::pinRefused, ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD},
    {ZVTError::tokenBroken, ZVTError::tokenBroken, ZVT_ERROR_PKCS11_DEVICE_SEVERE},

    // ASN.1
    {ZVTError::noValue, ZVTError::badDottedText, Code::badDER},
    {ZVTError::wrongPKCS12Password, ZVTError::wrongPKCS12Password, Code::wrongPassword},
};

// These ranges have gaps. A code with a new number in a gap gets the meaning of the range: check that it fits, then correct the count.
constexpr auto countCodes(int from, int to) {
    // Includes both limits, exactly as the lookup in cms_exceptionToError does, so the count
    // covers the same numbers that the row catches.
    const auto isInside = [=](int number) { return from <= number && number <= to; };
    // Adds the matches from both tables, so a number that stands in both counts twice. The tables
    // have to be usable in constant expressions, because the assertions below are evaluated while
    // compiling.
    return std::ranges::count_if(Code::conversions, isInside, &Code::Conversion::internalCode) + std::ranges::count_if(ZVTError::numbers, isInside);
}
// A ninth code between these limits makes the count 9 and stops the build, and so does removing
// one of the eight. The limits repeat those of a row in mappings; change both together.
static_assert(countCodes(Code::bytesExhausted, Code::Engine::noMemory) == 8);
static_assert(countCodes(Code::Engine::selfSigned, Code::Engine::ioFailed) == 7);
static_assert(countCodes(Code::Engine::unsupportedCertificate, Code::Engine::noCiphers) == 5);
static_assert(countCodes(ZVTError::noDirectory, ZVTError::directoriesFailed) == 2);
// The whole range becomes Code::badDER, so a new code here has to describe a fault in the
// encoding.
static_assert(countCodes(ZVTError::noValue, ZVTError::badDottedText) == 6);

}  // namespace

// Reduces an exception to one number that the callers of the library can pass on as a result. It
// walks through mappings and returns the code of the first fitting row, or the exception's own
// number where the row says `itself`. The result can still be internal, so it needs old2newerr
// before it reaches an application.
int cms_exceptionToError(const ZVTException& exception) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "cms_exceptionToError");
    const int number = exception.getError();
    traceMessage([&](std::ostream& out) { out << "CMS exception code: " << number << "."; }, ZVTTraceMask::failure);
    for (const Mapping& row : mappings) {
        // For example, a number between ZVTError::Chain::badValidityRange and
        // ZVTError::Chain::expired gives Code::outOfDate, while one between ZVT_INVALID_PARAMETER
        // and ZVT_ERROR_UNEXPECTED_INT_EXCEPTION is returned unchanged.
        if (row.from <= number && number <= row.to)
            return row.code == itself ? number : row.code;
    }
    // Reached only if no row fits. Validation has a number of its own for an unknown error; it
    // gets a different trace text from a number that mappings lacks, but both return
    // Code::unknown.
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
