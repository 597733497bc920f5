/*
 * Numbers the failures of this layer and pairs each failed result of a chain validation with its
 * names and message. ZVT_ERRORS is expanded twice, into an enum for the code that throws and into
 * an array of the same numbers, so the two cannot drift apart. The results in Chain are written
 * out by hand, as is the validation table that follows their order. A new result therefore needs
 * both an enumerator and a row at the same position.
 */
#pragma once

#include <array>

// The codes of this layer's exceptions. Callers map them to the codes that the application sees.
// clang-format off
#define ZVT_ERRORS(X) \
    X(noMemory, 571001) \
    X(badArgument, 571002) \
    X(notSupported, 571004) \
    X(outOfRange, 571005) \
    X(libraryNotLoaded, 571011) \
    X(missingObject, 571015) \
    X(invalidPointer, 571016) \
    X(callbackThrew, 571017) \
    X(cryptoFailed, 572001) \
    X(badKey, 572002) \
    X(badPadding, 572003) \
    X(wrongAlgorithm, 572004) \
    X(badPeerKey, 572005) \
    X(notOffered, 572006) \
    X(randomFailed, 572007) \
    X(fileNotFound, 574001) \
    X(fileIO, 574002) \
    X(wrongPassword, 574016) \
    X(unsafeFile, 574017) \
    X(badFormat, 574019) \
    X(noDirectory, 576002) \
    X(directoriesFailed, 576004) \
    X(noSuchDirectoryObject, 576008) \
    X(directoryRefusedLogin, 576009) \
    X(tokenFailed, 577002) \
    X(driverNotLoaded, 577003) \
    X(loginNeeded, 577007) \
    X(noToken, 577008) \
    X(pinRefused, 577014) \
    X(tokenBroken, 577016) \
    X(noValue, 82313217) \
    X(integerTooLarge, 82313218) \
    X(badDER, 82313219) \
    X(boundsCheck, 82313222) \
    X(implicitChoice, 82313230) \
    X(badDottedText, 82313236) \
    X(wrongPKCS12Password, 82313250)
// clang-format on

namespace ZVTError {
// Turns each pair of the list into an enumerator, so X(noMemory, 571001) becomes noMemory =
// 571001. The comma after the last one is allowed in an enum.
#define ZVT_CONSTANT(name, number) name = number,
// The enum is unscoped, so its values convert to int by themselves and can be given straight to
// throwError, whose code parameter is an int.
enum : int { ZVT_ERRORS(ZVT_CONSTANT) };
#undef ZVT_CONSTANT
#define ZVT_NUMBER(name, number) number,
// The numbers rise but leave gaps, 571002 being followed by 571004, so the place of a code has to
// be searched for and cannot be computed. ZVT_ERRORS is undefined just below; another table made
// from the list has to be expanded before that point.
inline constexpr int numbers[] = {ZVT_ERRORS(ZVT_NUMBER)};
#undef ZVT_NUMBER
#undef ZVT_ERRORS

// The possible results of validating a certificate chain.
namespace Chain {
// The failures run from 575001 to 575074 without a gap, and the validation table has one row for
// each in the same order. A code inserted in the middle would renumber those after it, so new ones
// belong at the end.
enum : int {
    // The only result without a row in the validation table. Subtracting the first code, 575001,
    // from 0 gives a negative index, so this value has to be handled before the table is used.
    good = 0,
    unknownError = 575001,
    badEncoding = 575002,
    // ZVTError has a cryptoFailed too, with the number 572001. Outside the namespace Chain, the
    // name without its prefix means that one.
    cryptoFailed = 575003,
    storeFailed = 575004,
    directoryFailed = 575005,
    badImplementation = 575006,
    failed = 575007,
    noValidator = 575008,
    rootNotTrusted = 575009,
    noChain = 575010,
    // An X.509 certificate names its signature algorithm twice, and the signature covers only the
    // inner one, so the outer one has to be compared with it.
    signatureAlgorithmsDiffer = 575011,
    badSignature = 575012,
    versionExcludesUniqueIds = 575013,
    versionExcludesExtensions = 575014,
    unknownVersion = 575015,
    badValidityRange = 575016,
    notYetValid = 575017,
    expired = 575018,
    unknownCriticalExtension = 575019,
    duplicateExtension = 575020,
    directoryNamesDiffer = 575021,
    serialNumbersDiffer = 575022,
    keyIdsDiffer = 575023,
    unknownIssuerAltName = 575024,
    issuerIsNoAuthority = 575025,
    pathLengthWithoutAuthority = 575026,
    // The path length counts the intermediate certificates that may follow an authority, not the
    // end certificate. With a value of 0 the authority can still issue end certificates, but no
    // intermediate one may stand below it, self-issued ones aside.
    pathTooLong = 575027,
    keyMayNotSign = 575028,
    signedByNonAuthority = 575029,
    unknownSubjectAltName = 575030,
    invalidChain = 575031,
    revoked = 575032,
    unknownDistributionPoint = 575033,
    nameChainingFailed = 575034,
    notInChain = 575035,
    // A list in these names is a certificate revocation list (CRL). This code and the next concern
    // the dates of the list; notYetValid and expired concern those of a certificate.
    listNotYetValid = 575036,
    listExpired = 575037,
    versionExcludesCriticalExtensions = 575038,
    unknownDistributionPoints = 575039,
    noListForDistributionPoints = 575040,
    indirectList = 575041,
    noIssuingDistributionPoint = 575042,
    distributionPointsDiffer = 575043,
    noListSource = 575044,
    emptyAuthorityName = 575045,
    namesDoNotChain = 575046,
    noSubjectAltName = 575047,
    uniqueIdsDiffer = 575048,
    nameNotPermitted = 575049,
    nameExcluded = 575050,
    basicConstraintsNotCritical = 575051,
    nameConstraintsNotCritical = 575052,
    // The Internet profile of X.509 fixes the minimum at 0 and leaves the maximum out, so this
    // code and the next tell which of the two fields breaks the rule.
    nameConstraintHasMinimum = 575053,
    nameConstraintHasMaximum = 575054,
    unsupportedNameConstraint = 575055,
    emptyPolicyConstraints = 575056,
    badPolicies = 575057,
    policiesNotAcceptable = 575058,
    badAcceptablePolicies = 575059,
    // The sense is reversed here: this reports an extension that is critical, while the codes
    // ending in NotCritical report one that is not.
    policyMappingsCritical = 575060,
    revocationUndetermined = 575061,
    wrongExtendedKeyUsage = 575062,
    ocspUnknownVersion = 575063,
    ocspNotAnswered = 575064,
    ocspBadSignerUsage = 575065,
    // The nonce ties a response to its request, so a wrong one points to an answer for another
    // request. A nonce that is absent has the next code, which lets a caller treat responders that
    // send none differently.
    ocspWrongNonce = 575066,
    ocspMissingNonce = 575067,
    ocspNoClient = 575068,
    // Stands among the OCSP codes without being one, so a test for the range 575063 to 575071
    // would catch it too.
    inhibitAnyPolicyNotCritical = 575069,
    // An outdated response still carries a status, and this code and the next preserve it. Neither
    // equals good or revoked, so a caller that compares with those two has to decide about old
    // answers separately.
    ocspOldButGood = 575070,
    ocspOldButRevoked = 575071,
    incorrectCurve = 575072,
    incorrectKeySize = 575073,
    // The last code, at index 73 of the validation table. A further result would be 575075, with
    // its row added at the end there.
    incorrectSignatureAlgorithm = 575074,
};
}  // namespace Chain

// The names and messages of the results in Chain. getErrorString relies on the order of their codes.
struct Validation {
    // Equals 575001 plus the index of the row; expired, for example, is 575018 and stands at index
    // 17.
    int code;
    const char* name;        // in texts of this layer
    const char* publicName;  // in the table that the application sees
    const char* message;
};
// Fills a row by position, so the order of the values has to match the fields of Validation. The
// operator # makes text of the name as it is spelled: CERT_EXPIRED gives ZVTVAL_ERR_CERT_EXPIRED
// and ZVTVAL_ERROR_CERT_EXPIRED. Respelling a name therefore changes both, including the one that
// the application sees.
#define ZVT_VALIDATION(code, name, message)                       \
    Validation {                                                  \
        code, "ZVTVAL_ERR_" #name, "ZVTVAL_ERROR_" #name, message \
    }
// The number of elements is deduced from the rows, so a row left out is no compile error; the rows
// after it would move up and no longer match their codes. The messages of unknownError and failed
// differ only in the case of a letter, so telling them apart takes the code or a name.
inline constexpr std::array validation = {
    ZVT_VALIDATION(Chain::unknownError, UNKNOWN_ERROR, "internal error"),
    ZVT_VALIDATION(Chain::badEncoding, ASN_ERROR, "ASN error due to a malformed enocoding"),
    ZVT_VALIDATION(Chain::cryptoFailed, KRY_ERROR, "Cryptographic error during certificate validation"),
    ZVT_VALIDATION(Chain::storeFailed, DB_ERROR, "Key database error during certificate validation"),
    ZVT_VALIDATION(Chain::directoryFailed, DIR_ERROR, "Directory error during certificate validation"),
    ZVT_VALIDATION(Chain::badImplementation, INVALID_IMPL_LIBRARY, "The validation implementation is not valid"),
    ZVT_VALIDATION(Chain::failed, FAILED, "Internal error"),
    ZVT_VALIDATION(Chain::noValidator, NO_APPROPRIATE_VALIDATOR, "No validator fits the certificate"),
    ZVT_VALIDATION(Chain::rootNotTrusted, ROOT_NOT_TRUSTED, "The root certificate is not trusted"),
    ZVT_VALIDATION(Chain::noChain, NO_CHAIN_BUILT, "No certificate chain to a trusted root could be built"),
    ZVT_VALIDATION(Chain::signatureAlgorithmsDiffer, SIGALG_MISMATCH, "The signature algorithms inside and outside the certificate differ"),
    ZVT_VALIDATION(Chain::badSignature, SIGNATURE_MISMATCH, "The signature of a certificate does not match"),
    ZVT_VALIDATION(Chain::versionExcludesUniqueIds, VER_EXCLUDES_UNIQUE_IDS, "X.509 version does not allow Key ID's"),
    ZVT_VALIDATION(Chain::versionExcludesExtensions, VER_EXCLUDES_EXTNS, "X.509 version does not allow extensions"),
    ZVT_VALIDATION(Chain::unknownVersion, UNKNOWN_VERSION, "Unknown X.509 version"),
    ZVT_VALIDATION(Chain::badValidityRange, BAD_VALIDITY_RANGE, "The validity period of a certificate is not a valid range"),
    ZVT_VALIDATION(Chain::notYetValid, CERT_NOT_YET_VALID, "A certificate is not yet valid"),
    ZVT_VALIDATION(Chain::expired, CERT_EXPIRED, "A certificate has expired"),
    ZVT_VALIDATION(Chain::unknownCriticalExtension, UNKNOWN_CRIT_XTNS, "A certificate has an unknown critical extension"),
    ZVT_VALIDATION(Chain::duplicateExtension, DUP_XTNS, "A certificate has the same extension twice"),
    ZVT_VALIDATION(Chain::directoryNamesDiffer, DIRNAMES_DONT_MATCH, "The directory names do not match"),
    ZVT_VALIDATION(Chain::serialNumbersDiffer, SERIAL_NUMBERS_DONT_MATCH, "The serial numbers do not match"),
    ZVT_VALIDATION(Chain::keyIdsDiffer, KEY_IDS_DONT_MATCH, "The key identifiers do not match"),
    ZVT_VALIDATION(Chain::unknownIssuerAltName, UNRECOGNIZED_ISSUERALTNAME, "The alternative name of the issuer is not recognized"),
    ZVT_VALIDATION(Chain::issuerIsNoAuthority, BASIC_CONTRAINTS_NOT_CA, "An issuer is not marked as a certificate authority"),
    ZVT_VALIDATION(Chain::pathLengthWithoutAuthority, PATHLENGTH_WITH_NONCA,
                   "A path length stands in a certificate that is no certificate authority"),
    ZVT_VALIDATION(Chain::pathTooLong, BASIC_CONSTRAINTS_PATHLENGTH_EXCEEEDED, "The certificate chain is longer than its authorities allow"),
    ZVT_VALIDATION(Chain::keyMayNotSign, NO_SIGN_AUTH, "The key of an issuer may not sign certificates"),
    ZVT_VALIDATION(Chain::signedByNonAuthority, NONCA_SIGNED, "A certificate was signed by one that is no certificate authority"),
    ZVT_VALIDATION(Chain::unknownSubjectAltName, UNRECOGNIZED_SUBJECTALTNAME, "The alternative name of the subject is not recognized"),
    ZVT_VALIDATION(Chain::invalidChain, INVALID_CHAIN, "The certificate chain is not valid"),
    ZVT_VALIDATION(Chain::revoked, REVOKED_CERT, "A certificate has been revoked"),
    ZVT_VALIDATION(Chain::unknownDistributionPoint, UNRECOGNIZED_DISTRIBUTION_POINT, "A CRL distribution point is not recognized"),
    ZVT_VALIDATION(Chain::nameChainingFailed, NAME_CHAINING_FAILED, "The names of the certificate chain do not follow each other"),
    ZVT_VALIDATION(Chain::notInChain, CERT_NOT_IN_CHAIN, "The certificate is not in the chain"),
    ZVT_VALIDATION(Chain::listNotYetValid, CRL_NOT_YET_VALID, "A CRL is not yet valid"),
    ZVT_VALIDATION(Chain::listExpired, CRL_EXPIRED, "A CRL has expired"),
    ZVT_VALIDATION(Chain::versionExcludesCriticalExtensions, VER_EXCLUDES_CRIT_EXTNS, "X.509 version does not allow critical extensions"),
    ZVT_VALIDATION(Chain::unknownDistributionPoints, UNKNOWN_CRL_DIST_PTS, "The CRL distribution points are unknown"),
    ZVT_VALIDATION(Chain::noListForDistributionPoints, NO_CRLS_FOR_CRL_DIST_PTS, "No CRL was found for the CRL distribution points"),
    ZVT_VALIDATION(Chain::indirectList, INDIRECT_CRL_NOT_SUPPORTED, "Indirect CRLs are not supported"),
    ZVT_VALIDATION(Chain::noIssuingDistributionPoint, MISSING_ISSUING_DIST_POINT_NAME, "The name of the issuing distribution point is missing"),
    ZVT_VALIDATION(Chain::distributionPointsDiffer, DIST_PTS_DONT_MATCH, "The distribution points do not match"),
    ZVT_VALIDATION(Chain::noListSource, NO_AVAILABLE_CRL_DATASOURCE, "No source of CRLs is available"),
    ZVT_VALIDATION(Chain::emptyAuthorityName, NULL_CA_SUBJECT, "A certificate authority has an empty subject name"),
    ZVT_VALIDATION(Chain::namesDoNotChain, NAMES_DONT_CHAIN, "The names of issuer and subject do not chain"),
    ZVT_VALIDATION(Chain::noSubjectAltName, MISSING_SUBJECTALTNAME, "The alternative name of the subject is missing"),
    ZVT_VALIDATION(Chain::uniqueIdsDiffer, UNIQUEID_MISMATCH, "The unique identifiers do not match"),
    ZVT_VALIDATION(Chain::nameNotPermitted, NAME_NOT_PERMITTED, "A name is not permitted by a name constraint"),
    ZVT_VALIDATION(Chain::nameExcluded, NAME_EXCLUDED, "A name is excluded by a name constraint"),
    ZVT_VALIDATION(Chain::basicConstraintsNotCritical, CA_MISSING_CRITICAL_BASIC_CONSTRAINT,
                   "The basic constraints of a certificate authority are missing or not critical"),
    ZVT_VALIDATION(Chain::nameConstraintsNotCritical, NAME_CONSTRAINTS_NOT_CRITICAL, "Name constraints are not critical"),
    ZVT_VALIDATION(Chain::nameConstraintHasMinimum, NAME_CONSTRAINTS_MIN_NOT_ZERO, "The minimum of a name constraint is not zero"),
    ZVT_VALIDATION(Chain::nameConstraintHasMaximum, NAME_CONSTRAINTS_MAX_PRESENT, "A name constraint has a maximum"),
    ZVT_VALIDATION(Chain::unsupportedNameConstraint, UNSUPPORTED_NAME_CONSTRAINT, "A name constraint is not supported"),
    ZVT_VALIDATION(Chain::emptyPolicyConstraints, EMPTY_POLICY_CONSTRAINTS, "Policy constraints are empty"),
    ZVT_VALIDATION(Chain::badPolicies, BAD_CERT_POLICIES, "The certificate policies are malformed"),
    ZVT_VALIDATION(Chain::policiesNotAcceptable, CERT_POLICIES_NOT_ACCEPTABLE, "The certificate policies are not acceptable"),
    ZVT_VALIDATION(Chain::badAcceptablePolicies, BAD_ACCEPTABLE_POLICIES, "The list of acceptable policies is malformed"),
    ZVT_VALIDATION(Chain::policyMappingsCritical, POLICY_MAPPINGS_CRITICAL, "Policy mappings are critical"),
    ZVT_VALIDATION(Chain::revocationUndetermined, REVOCATIONSTATUS_UNDETERMINED, "The revocation status could not be determined"),
    ZVT_VALIDATION(Chain::wrongExtendedKeyUsage, EXTKEYUSG_BADAUTH, "The extended key usage does not allow this use"),
    ZVT_VALIDATION(Chain::ocspUnknownVersion, OCSP_UNKNOWNVERSION, "The version of the OCSP response is unknown"),
    ZVT_VALIDATION(Chain::ocspNotAnswered, OCSP_UNKNOWNRESPONSE, "The OCSP response does not answer the request"),
    ZVT_VALIDATION(Chain::ocspBadSignerUsage, OCSP_BAD_KEYUSAGE_XTN, "The key usage of the OCSP signer does not allow signing responses"),
    ZVT_VALIDATION(Chain::ocspWrongNonce, OCSP_BAD_NONCE, "The nonce of the OCSP response does not match"),
    ZVT_VALIDATION(Chain::ocspMissingNonce, OCSP_MISSING_NONCE, "The nonce of the OCSP response is missing"),
    ZVT_VALIDATION(Chain::ocspNoClient, OCSP_NO_CLIENT, "No OCSP client is available"),
    ZVT_VALIDATION(Chain::inhibitAnyPolicyNotCritical, INHIBITANYPOLICY_NOT_CRITICAL, "An inhibit-any-policy extension is not critical"),
    ZVT_VALIDATION(Chain::ocspOldButGood, OCSP_OLDBUTGOOD, "The OCSP response is good but out of date"),
    ZVT_VALIDATION(Chain::ocspOldButRevoked, OCSP_OLDBUTREVOKED, "The OCSP response says revoked and is out of date"),
    ZVT_VALIDATION(Chain::incorrectCurve, INCORRECT_CURVE, "The curve of a key is not allowed"),
    ZVT_VALIDATION(Chain::incorrectKeySize, INCORRECT_KEYSIZE, "The size of a key is not allowed"),
    ZVT_VALIDATION(Chain::incorrectSignatureAlgorithm, INCORRECT_SIGALG, "The signature algorithm of a certificate is not allowed"),
};
#undef ZVT_VALIDATION
}  // namespace ZVTError
