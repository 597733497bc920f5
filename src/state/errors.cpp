// The public result codes: their names, their messages, and the mapping from internal codes.

#include <algorithm>

#include "cms/base/errors.h"
#include "codec/codes.h"
#include "state/frame.h"
#include "zvtssl.h"

namespace {

// Both texts are plain pointers, so copying a row copies no characters. The rows of errorTable
// point to string literals, which live as long as the program.
struct ErrorRow {
    int code;
    const char* name;
    const char* message;
};

// The operand of # is not macro-expanded, so the name is the identifier exactly as written in the
// row, even where the constant is itself a macro. ROW(ZVT_OK, "text") gives the value of ZVT_OK,
// the name "ZVT_OK" and the text, so number and name cannot drift apart.
#define ROW(code, message) \
    { code, #code, message }

// The search runs from the top, so the rows need no order by number, but of two rows with the same
// code the first would win. Messages are not unique: ZVT_ERROR_SSL_CLOSED and
// ZVT_ERROR_BAD_SEC_TYPE both read "Internal error", and only the name tells them apart. A new
// public code needs a row here or in ZVTError::validation, or else it is reported as "Error value
// unknown".
constexpr ErrorRow errorTable[] = {
    ROW(ZVT_OK, "Function completed with no error"),
    ROW(ZVT_INVALID_HANDLE, "Invalid handle passed to function"),
    ROW(ZVT_API_NOT_AVAILABLE, "ZVT DLL's not loaded"),
    ROW(ZVT_INTERNAL_ERROR, "Internal error"),
    ROW(ZVT_INSUFFICIENT_STORAGE, "Main memory is insufficient to perform the operation"),
    ROW(ZVT_INVALID_STATE, "handle is in an invalid state for operation"),
    ROW(ZVT_ERROR_UNEXPECTED_INT_EXCEPTION, "an unexpected internal error has occurred"),
    ROW(ZVT_ERROR_NO_RESULT, "no result"),
    ROW(ZVT_KEY_LABEL_NOT_FOUND, "No key with this label was found"),
    ROW(ZVT_CERTIFICATE_NOT_AVAILABLE, "Certificate not received from partner"),
    ROW(ZVT_ERROR_CERT_VALIDATION, "The certificate did not pass validation"),
    ROW(ZVT_ERROR_CRYPTO, "A cryptographic operation failed"),
    ROW(ZVT_ERROR_ASN, "Error validating ASN fields in encoding"),
    ROW(ZVT_ERROR_LDAP, "The LDAP server could not be reached or used"),
    ROW(ZVT_ERROR_UNKNOWN_ERROR, "Internal unknown error"),
    ROW(ZVT_OPEN_CIPHER_ERROR, "The cryptographic library could not be opened"),
    ROW(ZVT_KEYFILE_IO_ERROR, "Reading the key file failed"),
    ROW(ZVT_KEYFILE_INVALID_FORMAT, "The key file has a format that is not known"),
    ROW(ZVT_KEYFILE_DUPLICATE_KEY, "The key file holds a key twice"),
    ROW(ZVT_KEYFILE_DUPLICATE_LABEL, "The key file holds a label twice"),
    ROW(ZVT_BAD_FORMAT_OR_INVALID_PASSWORD, "The key file is damaged, or the password is wrong"),
    ROW(ZVT_KEYFILE_CERT_EXPIRED, "certificate expired"),
    ROW(ZVT_ERROR_LOAD_ZVTLIB,
        "error loading one of the ZVT dynamic link libraries or test QOR selftest failed. Be sure ZVT was installed correctly"),
    ROW(ZVT_PENDING_CLOSE_ERROR,
        "Indicates that a connection is trying to be made in a zvt environment after the ZVT_ENVIRONMENT_CLOSE_OPTIONS has been set to "
        "ZVT_DELAYED_ENVIRONMENT_CLOSE and zvt_environment_close() function has been called"),
    ROW(ZVT_NO_KEYFILE_PASSWORD, "No password was given for the key file"),
    ROW(ZVT_KEYRING_OPEN_ERROR, "Keyring file did not open"),
    ROW(ZVT_RSA_TEMP_KEY_PAIR, "The temporary RSA key pair could not be made"),
    ROW(ZVT_ERROR_LDAP_NO_SUCH_OBJECT, "The LDAP server has no such object"),
    ROW(ZVT_ERROR_LDAP_INVALID_CREDENTIALS, "The LDAP server refused the user or the password"),
    ROW(ZVT_ERROR_BAD_INDEX, "The index is out of range"),
    ROW(ZVT_ERROR_FIPS_NOT_SUPPORTED, "FIPS mode is not supported here"),
    ROW(ZVT_CLOSE_FAILED, "Closing the environment failed"),
    ROW(ZVT_ERROR_TIMEOUT, "Timeout while waiting for a close lock, and the operation should be retried"),
    ROW(ZVT_ERROR_BAD_DATE, "A certificate is not valid now"),
    ROW(ZVT_ERROR_NO_CIPHERS, "No cipher suite or protocol version is enabled on both sides"),
    ROW(ZVT_ERROR_NO_CERTIFICATE, "A certificate is needed and there is none"),
    ROW(ZVT_ERROR_BAD_CERTIFICATE, "A certificate is bad"),
    ROW(ZVT_ERROR_UNSUPPORTED_CERTIFICATE_TYPE, "The type of the certificate is not supported"),
    ROW(ZVT_ERROR_UNUSABLE_CERTIFICATE, "The local certificate was unusable - check configuration"),
    ROW(ZVT_ERROR_IO, "Reading from or writing to the connection failed"),
    ROW(ZVT_ERROR_BAD_KEYFILE_LABEL, "The key file has no key with this label"),
    ROW(ZVT_ERROR_BAD_KEYFILE_PASSWORD, "The password of the key file is wrong or missing"),
    ROW(ZVT_ERROR_BAD_KEY_LEN_FOR_EXPORT, "The key is too long for an export cipher"),
    ROW(ZVT_ERROR_BAD_MESSAGE, "An incorrectly formatted SSL message was received from the partner"),
    ROW(ZVT_ERROR_BAD_MAC, "A record was damaged or forged on its way"),
    ROW(ZVT_ERROR_UNSUPPORTED, "The operation is not supported"),
    ROW(ZVT_ERROR_BAD_CERT_SIG, "The signature of a certificate is wrong"),
    ROW(ZVT_ERROR_BAD_CERT, "The certificate of the partner was refused"),
    ROW(ZVT_ERROR_BAD_PEER, "The partner does not follow the protocol"),
    ROW(ZVT_ERROR_PERMISSION_DENIED, "Internal error"),
    ROW(ZVT_ERROR_SELF_SIGNED, "The certificate is self-signed and not trusted"),
    ROW(ZVT_ERROR_NO_READ_FUNCTION, "No function for reading is set"),
    ROW(ZVT_ERROR_NO_WRITE_FUNCTION, "No function for writing is set"),
    ROW(ZVT_ERROR_SOCKET_CLOSED, "The partner closed the connection"),
    ROW(ZVT_ERROR_SSL_CLOSED, "Internal error"),
    ROW(ZVT_ERROR_BAD_V2_CIPHER, "cipher is not valid"),
    ROW(ZVT_ERROR_BAD_V3_CIPHER, "cipher is not valid"),
    ROW(ZVT_ERROR_BAD_SEC_TYPE, "Internal error"),
    ROW(ZVT_ERROR_BAD_SEC_TYPE_COMBINATION, "Internal error"),
    ROW(ZVT_ERROR_HANDLE_CREATION_FAILED, "Internal error"),
    ROW(ZVT_ERROR_INITIALIZATION_FAILED, "Internal error"),
    ROW(ZVT_ERROR_LDAP_NOT_AVAILABLE, "LDAP is not available"),
    ROW(ZVT_ERROR_NO_PRIVATE_KEY, "The certificate has no private key"),
    ROW(ZVT_ERROR_PKCS11_LIBRARY_NOTLOADED, "The PKCS#11 driver could not be loaded"),
    ROW(ZVT_ERROR_PKCS11_TOKEN_LABELMISMATH, "No token with this label is present"),
    ROW(ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT, "No token is present"),
    ROW(ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD, "The password of the token is wrong"),
    ROW(ZVT_ERROR_INVALID_V2_HEADER, "The SSL header received was not a properly formated header"),
    ROW(ZVT_CSP_OPEN_ERROR, "The crypto service provider could not be opened"),
    ROW(ZVT_CONFLICTING_ATTRIBUTE_SETTING, "The setting conflicts with another one"),
    ROW(ZVT_UNSUPPORTED_PLATFORM, "The function does not exist on this platform"),
    ROW(ZVT_PEERID_NOT_SET_ERROR, "Internal error"),
    ROW(ZVT_ERROR_INCORRECT_SESSION_TYPE, "The session type does not allow this"),
    ROW(ZVT_ERROR_BAD_TLSV11_CIPHER, "Cipher is not a part TLSv1.1 cipher-suites"),
    ROW(ZVT_ERROR_PKCS11_DEVICE, "internal error"),
    ROW(ZVT_ERROR_PKCS11_DEVICE_SEVERE, "internal error"),
    ROW(ZVT_INVALID_BUFFER_SIZE, "The buffer size is negative or zero"),
    ROW(ZVT_WOULD_BLOCK, "Used with non-blocking I/O"),
    ROW(ZVT_ERROR_PROTOCOL_MISMATCH, "Wrong protocol"),
    ROW(ZVT_EVENT_IO_WANT_READ, "read is blocked - retry"),
    ROW(ZVT_EVENT_IO_WANT_WRITE, "write is blocked - retry"),
    ROW(ZVT_ERROR_NOT_SSLV3, "The operation needs SSLv3 or later"),
    ROW(ZVT_MISC_INVALID_ID, "An invalid ID was specified for the zvt_secure_soc_misc function call"),
    ROW(ZVT_MISC_EX_INVALID_ID, "An invalid ID was specified for the zvt_envionment_misc_ex call"),
    ROW(ZVT_ERROR_TOO_MANY_CERT_REQUESTS, "Too many certificate request messages have been requested using the zvt_secure_soc_misc function call"),
    ROW(ZVT_INVALID_SESSION, "Session is not in session cache"),
    ROW(ZVT_ATTRIBUTE_INVALID_ID, "Invalid attribute identifier"),
    ROW(ZVT_ATTRIBUTE_INVALID_LENGTH, "Length negative or too long"),
    ROW(ZVT_ATTRIBUTE_INVALID_ENUMERATION, "Invalid enumeration for specified ID"),
    ROW(ZVT_ATTRIBUTE_INVALID_SID_CACHE, "Invalid parameter list for replacing the SID cache routines"),
    ROW(ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE, "the specified value is invalid for the specific attribute being set"),
    ROW(ZVT_CONFLICTING_VALIDATION_SETTING, "Conflicting parameters have been set for additional certificate validation"),
    ROW(ZVT_AES_UNSUPPORTED, "AES is not supported"),
    ROW(ZVT_PEERID_LENGTH_ERROR, "The length of the peer ID is incorrect"),
    ROW(ZVT_FIPS_CIPHER_INVALID_WHEN_FIPS_MODE_OFF, "The cipher needs FIPS mode, which is off"),
    ROW(ZVT_CIPHER_INVALID_WHEN_FIPS_MODE_ON, "No FIPS approved cipher have been selected in FIPS mode"),
    ROW(ZVT_CIPHER_INVALID_WHEN_SUITEB_MODE_ON, "Internal error"),
    ROW(ZVT_ATTRIBUTE_INSUFFICIENT_BUFFER_SIZE, "The buffer is too small for the value"),
    ROW(ZVT_TRACE_ALREADY_STARTED, "ZVTsuite trace has already been started"),
    ROW(ZVT_TRACE_OPEN_FAILED, "ZVTsuite trace failed to open a trace file"),
    ROW(ZVT_ERROR_NO_APPLICATION_PROTOCOL, "The partners have no application protocol in common"),
    ROW(ZVT_ERROR_MISSING_EXTENSION, "A message of the partner lacks an extension that it must have"),
    ROW(ZVT_ERROR_UNSUPPORTED_EXTENSION, "The partner sent an extension that it may not send"),
    ROW(ZVT_ERROR_ILLEGAL_PARAMETER, "A message of the partner holds a value that is not allowed"),
    ROW(ZVT_ERROR_DECODE_ERROR, "A message of the partner could not be decoded"),
    ROW(ZVT_ERROR_DECRYPT_ERROR, "A signature or a Finished message of the partner is wrong"),
    ROW(ZVT_ERROR_EMPTY_DATA_SEGMENT, "A record without data was received"),
    ROW(ZVT_ERROR_NO_RI_INDICATION, "The partner does not take part in secure renegotiation"),
    ROW(ZVT_ERROR_SEQNUM_EXHAUSTED, "The sequence numbers are used up; renegotiate earlier"),
    ROW(ZVT_ERROR_BYTECOUNT_EXHAUSTED, "The cipher has protected all that it may; renegotiate earlier"),
    ROW(ZVT_ERROR_OTHER_FATAL_ALERT, "The partner sent a fatal alert"),
    ROW(ZVT_INVALID_PARAMETER, "invalid parameter"),
    ROW(ZVT_ERROR_CERTIFICATE_INVALIDSIGALG, "A certificate is signed with an algorithm that is not allowed"),
    ROW(ZVT_ERROR_TRACE_CALLBACK_SET, "zvt_environment_init is not allowed on an enviromnent with a trace callback function set"),
    ROW(ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION,
        "Handshake was aborted because extended_master_secret extension was missing from peer and ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CRITICAL "
        "is set to ZVT_TRUE"),
    ROW(ZVT_ERROR_NO_ENCRYPTTHENMAC_EXTENSION,
        "Handshake was aborted because encrypt_then_mac extension was missing from peer and ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL is set to "
        "ZVT_TRUE"),
    ROW(ZVT_ERROR_NO_LONG_TERM_SUPPORT_EXTENSION, "LTS not being negotiated and we are configured as a critical LTS server"),
    ROW(ZVT_EVENT_WANT_VALIDATE, "Want Certificate Validation Event - retry"),
    ROW(ZVT_EVENT_WANT_HANDSHAKE, "Want Handshake event - retry"),
    ROW(ZVT_EVENT_WANT_HANDLE_BUSY, "Internal error"),
};
#undef ROW

// The fallback for codes in neither table. Its code is 0 and not the number that was looked up, so
// callers may use only the texts. Both texts are the same, so zvt_strerror and zvt_msgerror agree
// for an unknown code.
constexpr ErrorRow unknownError = {0, "Error value unknown", "Error value unknown"};

// Looks in errorTable first and then in ZVTError::validation, so a row of this file wins over a
// validation result with the same number. The row is returned by value because the second lookup
// builds its result on the spot, and a reference to that would dangle.
ErrorRow findErrorEntry(int code) {
    const auto row = std::ranges::find(errorTable, code, &ErrorRow::code);
    if (row != std::end(errorTable))
        return *row;
    // The validation results have a table of their own with different field names, so the match is
    // repacked as an ErrorRow below.
    const auto result = std::ranges::find(ZVTError::validation, code, &ZVTError::Validation::code);
    if (result != std::end(ZVTError::validation))
        return {result->code, result->publicName, result->message};
    return unknownError;
}

// Turns a result of the library into a public code in three steps: a code in Code::conversions
// gets the public code of its pair, a code that is public already passes unchanged, and whatever
// is left becomes ZVT_INTERNAL_ERROR. The table comes first, so a number listed there is converted
// even if it would pass the public test. A negative internal code without a pair ends as
// ZVT_INTERNAL_ERROR.
int convert(int code) {
    const auto pair = std::ranges::find(Code::conversions, code, &Code::Conversion::internalCode);
    if (pair != std::end(Code::conversions))
        return pair->publicCode;
    // Much of the library returns public codes already. Of the small numbers, only these are public codes.
    constexpr int smallPublicCodes[] = {ZVT_OK, ZVT_INVALID_HANDLE, ZVT_INVALID_STATE, ZVT_INVALID_PARAMETER, ZVT_ERROR_UNEXPECTED_INT_EXCEPTION};
    // From ZVT_KEYRING_OPEN_ERROR upwards a number counts as public without a look at errorTable,
    // so one without a row passes here and is named unknown later. Below that limit only the
    // listed numbers pass. A new public code with a small number has to join smallPublicCodes or
    // get a pair in Code::conversions, or callers will see ZVT_INTERNAL_ERROR in its place.
    const bool isPublic = code >= ZVT_KEYRING_OPEN_ERROR || std::ranges::find(smallPublicCodes, code) != std::end(smallPublicCodes);
    return isPublic ? code : ZVT_INTERNAL_ERROR;
}

}  // namespace

// Gives the symbolic name, such as "ZVT_OK", and not a sentence. The number is looked up as it is,
// without convert, so internal codes have to go through old2newerr first. The caller must not free
// the result.
const char* zvt_strerror(int code) {
    return findErrorEntry(code).name;
}
// Does the same lookup as zvt_strerror but returns the explanation: ZVT_OK gives "Function
// completed with no error". Since codes can share a message, a log that must identify the error
// needs the name or number too.
const char* zvt_msgerror(int code) {
    return findErrorEntry(code).message;
}

// Converts an internal code and traces both numbers. Convert a code only once: a public code below
// ZVT_KEYRING_OPEN_ERROR that is neither in smallPublicCodes nor in Code::conversions would come
// out of a second call as ZVT_INTERNAL_ERROR.
int old2newerr(int internalCode) {
    // Computed before the try block, so the result is there to return whatever happens in the
    // trace.
    const int publicCode = convert(internalCode);
    try {
        // Made inside the try block, so that an exception from the guard is caught like one from
        // the message.
        TraceFunctionGuard guard(ZVTTraceMask::library, "old2newerr");
        traceMessage([&](std::ostream& out) {
            out << "Old error: " << internalCode << " converted to new error : " << publicCode << " - " << zvt_strerror(publicCode);
        });
    } catch (...) {
        // The error is returned even if the trace fails.
    }
    return publicCode;
}

// Writes one trace line and does not convert, so the code has to be public already. Because the
// function is noexcept, an escaping exception would end the program through std::terminate; the
// catch-all below must stay.
void traceNewError(int publicCode, const char* prefix) noexcept {
    // Zero is not an error, so a successful call leaves no line in the trace.
    if (publicCode == 0)
        return;
    try {
        traceMessage([&](std::ostream& out) {
            // The prefix is optional. Streaming a null character pointer is undefined behaviour,
            // so it is left out together with its dash.
            if (prefix != nullptr)
                out << prefix << " - ";
            // With the prefix "open" the line reads "open - New error[ N ] trace entry - " and the
            // name of code N; with a null prefix it starts at "New error".
            out << "New error[ " << publicCode << " ] trace entry - " << zvt_strerror(publicCode);
        });
    } catch (...) {
        // The call goes on even if the trace fails.
    }
}
