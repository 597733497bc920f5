/*
 * zvtssl.h - TLS for C and C++ programs.
 *
 * Open an environment, configure it, initialise it. Then open one secure socket for each connection, hand it a connected
 * descriptor, and read and write through it:
 *
 *     void *env = NULL, *soc = NULL;
 *     int count = 0;
 *
 *     zvt_environment_open(&env);
 *     zvt_attribute_set_enum(env, ZVT_SESSION_TYPE, ZVT_CLIENT_SESSION);
 *     zvt_attribute_set_enum(env, ZVT_PROTOCOL_TLSV12, ZVT_TRUE);
 *     zvt_attribute_set_enum(env, ZVT_PROTOCOL_TLSV13, ZVT_TRUE);
 *     zvt_attribute_set_buffer(env, ZVT_KEYRING_FILE, "trust.p12", 0);
 *     zvt_attribute_set_buffer(env, ZVT_KEYRING_PW, "secret", 0);
 *     zvt_environment_init(env);
 *
 *     zvt_secure_soc_open(env, &soc);
 *     zvt_attribute_set_numeric_value(soc, ZVT_FD, fd);
 *     zvt_secure_soc_init(soc);
 *     zvt_secure_soc_write(soc, "hello\n", 6, &count);
 *     zvt_secure_soc_close(&soc);
 *     zvt_environment_close(&env);
 *
 * Switch on TLS 1.2, TLS 1.3 or both, as above: a fresh environment only offers the versions before them, which few peers
 * still answer.
 *
 * Every function answers 0 for success and else a result code; zvt_strerror and zvt_msgerror turn codes into text.
 * Handles are opaque. A closed or foreign handle is answered with ZVT_INVALID_HANDLE. All functions may be called from
 * any thread, but an environment is configured, initialised and closed by one thread at a time. On one connection, one thread
 * may read while another writes; a second reader or writer is answered with ZVT_INVALID_HANDLE too. No function is a
 * cancellation point: pthread_cancel takes effect after the call. To end a call that waits, shut its socket down.
 *
 * A peer that sends thousands of records in a row that carry nothing, such as warnings, ends the call with
 * ZVT_ERROR_BAD_MESSAGE. Only a blocking read of TLS 1.3 takes new keys and tickets without end.
 *
 * The key store above holds the authority that signed the server's certificate. Such a file, and the one that a server needs:
 *
 *     openssl pkcs12 -export -nokeys -in ca.pem -out trust.p12
 *     openssl pkcs12 -export -inkey server.key -in server.pem -certfile ca.pem -name server -out server.p12
 *
 * Contents: functions, result codes, attributes, values, callbacks, certificate information.
 */
#ifndef ZVTSSL_H
#define ZVTSSL_H

#include <stdint.h>
#include <time.h>

#if defined(__GNUC__)
#define ZVTSSL_API __attribute__((visibility("default")))
#else
#define ZVTSSL_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* One item of certificate information: see the last section. Texts end with a NUL that length does not count. */
typedef struct cms_cert_data_elem_t {
    int id;
    char* value;
    unsigned length;
} cms_cert_data_elem_t;

/* A list of texts; null is the empty list. */
typedef struct ssl_strList {
    char* text;
    struct ssl_strList* next;
} ssl_strList;

/* ====================================================================================================================
 * Functions
 * ================================================================================================================== */

/* ---- Environments ---- */

/* Makes an environment with its defaults and the settings found in the process's ZVT_ variables, and stores its handle in
 * *env. Give it back with zvt_environment_close. */
ZVTSSL_API int zvt_environment_open(void** env);

/* Reads the keys and makes the environment ready for connections. Settings are fixed from here on. After a failure they can
 * be mended and the call repeated, but the password must be given again: it is forgotten at the end of every call. */
ZVTSSL_API int zvt_environment_init(void* env);

/* Closes the environment and sets *env to null. Close its connections first. With ZVT_DELAYED_ENVIRONMENT_CLOSE the call
 * answers 0 while connections are open, *env stays, and the last of them closes the environment: do not use it any more. */
ZVTSSL_API int zvt_environment_close(void** env);

/* Runs one of the ZVT_ENV_ operations below. ZVT_ENV_RESET replaces the handle in *env. */
ZVTSSL_API int zvt_environment_misc(void** env, int operation);
#define ZVT_ENV_RESET 100              /* before init: back to the defaults, without the ZVT_ variables */
#define ZVT_ENV_VALIDATE_QUEUED 101    /* after init: check the waiting peer chains now, on this thread */
#define ZVT_ENV_UNEXPECTED_FAILURE 102 /* before init: a failure report, for tests of the report's way */

/* The same for operations that take data: length bytes at buffer. ZVT_INVALID_SESSION means that no such session is cached. */
ZVTSSL_API int zvt_environment_misc_ex(void** env, int operation, const void* buffer, unsigned length);
#define ZVT_ENV_FORGET_SERVER_SESSION 10000 /* buffer: the session ID as ZVT_SID_VALUE gives it */
#define ZVT_ENV_FORGET_CLIENT_SESSION 10001 /* buffer: the peer id, at most 16 bytes */

/* ---- Connections ---- */

/* Makes a connection of an initialised environment and stores its handle in *soc. Give it back with zvt_secure_soc_close. */
ZVTSSL_API int zvt_secure_soc_open(void* env, void** soc);

/* Runs the handshake over the descriptor set as ZVT_FD. 0 means that the peer's certificates are in order; which of the names
 * given as ZVT_HOST_URI_REFID the peer bears, ZVT_HOST_MATCHED_ID tells.
 *
 * Non-blocking descriptors need ZVT_USE_IO_EVENTS_HANDSHAKE on the environment. Then ZVT_EVENT_IO_WANT_READ and
 * ZVT_EVENT_IO_WANT_WRITE mean: wait for the descriptor and call again. ZVT_EVENT_WANT_VALIDATE and
 * ZVT_EVENT_WANT_HANDSHAKE mean: call again once the peer's chain has been checked. Without that switch an interrupted
 * handshake answers ZVT_WOULD_BLOCK and cannot be taken up again.
 *
 * All that the getters tell of the peer (certificate, chain, matched name, session, server name, application protocol, cipher
 * suite) is of the last complete handshake; before the first they tell nothing. Only the callbacks that judge a chain or choose
 * a client certificate see a peer that has yet to prove itself.
 *
 * A failure is final. After a handshake that failed, or a fatal alert of either side, this call, transfers and operations
 * answer ZVT_INVALID_STATE; the alert attributes can still be read. Close the handle. */
ZVTSSL_API int zvt_secure_soc_init(void* soc);

/* Reads up to size bytes into buffer and stores their number in *count. With a null buffer nothing is read and *count tells
 * how many bytes wait inside the library. ZVT_ERROR_SOCKET_CLOSED: the peer has closed the connection. After that, and after
 * most other failures, all that is left to do is zvt_secure_soc_close; other calls answer ZVT_INVALID_STATE.
 *
 * A read also runs the handshakes that come after the first. It answers ZVT_EVENT_IO_WANT_WRITE when there is nothing to read and
 * the peer waits for bytes of this side: read again once the descriptor is ready for either. */
ZVTSSL_API int zvt_secure_soc_read(void* soc, char* buffer, int size, int* count);

/* As zvt_secure_soc_read, but leaves the bytes for the next read. */
ZVTSSL_API int zvt_secure_soc_peek(void* soc, char* buffer, int size, int* count);

/* Sends length bytes and stores in *written how many were taken. With ZVT_USE_IO_EVENTS on, one call takes at most ZVT_MTU bytes; more is
 * answered with ZVT_INVALID_BUFFER_SIZE.
 *
 * The answers mean the same in all versions:
 *   0                        These bytes, and all before them, are with the transport.
 *   ZVT_EVENT_IO_WANT_WRITE  The library has the bytes; giving them again would send them twice. Finish with a write of length 0,
 *                            which reports the length of all writes that have answered so since the last 0.
 *   ZVT_WOULD_BLOCK          Events are off. Repeat the same call with the same data: the library goes on behind what it has taken.
 *   ZVT_EVENT_IO_WANT_READ   Nothing was taken. A write of length 0 answers it while its data wait for the end of a handshake. Go on
 *                            reading meanwhile: data of the peer may stand in that handshake's way.
 *   ZVT_ERROR_IO             The transport has failed or the time is up, and any part of the bytes may still arrive. Later writes
 *                            answer ZVT_INVALID_STATE.
 * Before TLS 1.3, a write of length 0 answers ZVT_INVALID_BUFFER_SIZE when there is nothing to finish or events are off.
 * One thread may write while another reads. */
ZVTSSL_API int zvt_secure_soc_write(void* soc, const char* buffer, int length, int* written);

/* Runs one of the ZVT_SOC_ operations below on an established connection.
 *
 * An operation that sends answers 0 when its bytes are with the transport. Until then it answers an event, or ZVT_WOULD_BLOCK where
 * events are off: call it again until it answers 0. That begins no second one, even if reads and writes, which go on meanwhile, have
 * finished the first. Another operation runs behind it at once; when that one sends too, it is the one to repeat.
 *
 * A client's renegotiation is done when its handshake is, a server's when the request is sent; one that is under way serves both. It
 * answers ZVT_EVENT_IO_WANT_READ, also without events, when reads have to go first: the peer's data stand in the way, or another thread
 * is reading. After ZVT_SOC_SHUTDOWN no handshake goes on, and a client's new hello ends a read with ZVT_ERROR_BAD_MESSAGE. */
ZVTSSL_API int zvt_secure_soc_misc(void* soc, int operation);
#define ZVT_SOC_USE_SECOND_KEY 98 /* take the key labelled "second" as own key; ZVT_ERROR_BAD_KEYFILE_LABEL: none, nothing changes */
/* After 99 or 101 a TLS 1.3 client keeps no further tickets, and 104 answers ZVT_INVALID_SESSION. Tickets that a server has issued before
 * survive both, unless they only name a session in its cache (ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY). */
#define ZVT_SOC_INVALIDATE_SESSION 99   /* this session will not be resumed */
#define ZVT_SOC_RENEGOTIATE 100         /* new handshake; TLS 1.3: new keys */
#define ZVT_SOC_FORGET_SESSION 101      /* take the session out of the cache */
#define ZVT_SOC_SHUTDOWN 102            /* send the closing alert; reading stays possible */
#define ZVT_SOC_RENEGOTIATE_NEW 103     /* new handshake with a new session; TLS 1.3: new keys */
#define ZVT_SOC_SEND_TICKET 104         /* TLS 1.3 server: send a session ticket */
#define ZVT_SOC_REQUEST_CERTIFICATE 105 /* TLS 1.3 server: ask for a client certificate now */
#define ZVT_SOC_IS_SESSION_CACHED 106   /* 0, or ZVT_INVALID_SESSION */
#define ZVT_SOC_VALIDATE_OWN_CERT 107   /* check the certificate of the connection's key label, for the connection's own role */
#define ZVT_SOC_UNEXPECTED_FAILURE 108  /* a failure report, for tests of the report's way */

/* Closes the connection and sets *soc to null. The descriptor stays open: it is the caller's. No closing alert is sent: that is
 * ZVT_SOC_SHUTDOWN. The call waits until no other thread is inside the connection; with ZVT_CLOSELOCK_TIMEOUT it may answer
 * ZVT_ERROR_TIMEOUT instead: the handle stays valid, call again. While it waits without limit, new reads and writes are answered
 * with ZVT_INVALID_HANDLE. From the connection's own I/O or would-block callback it answers ZVT_INVALID_STATE, and closes nothing. */
ZVTSSL_API int zvt_secure_soc_close(void** soc);

/* ---- Attributes: handle is an environment before its init, or a connection before its init ---- */

/* Stores length bytes; length 0 takes buffer as a text that ends with NUL. The bytes are copied. */
ZVTSSL_API int zvt_attribute_set_buffer(void* handle, int id, const char* buffer, int length);

/* Stores in *buffer where the value lies, and in *length how long it is. The bytes belong to the library: copy what you need,
 * the next call may replace them. */
ZVTSSL_API int zvt_attribute_get_buffer(void* handle, int id, const char** buffer, int* length);

ZVTSSL_API int zvt_attribute_set_enum(void* handle, int id, int value);
ZVTSSL_API int zvt_attribute_get_enum(void* handle, int id, int* value);
ZVTSSL_API int zvt_attribute_set_numeric_value(void* handle, int id, int value);
ZVTSSL_API int zvt_attribute_get_numeric_value(void* handle, int id, int* value);

/* Installs functions of the application. callbackRecord is the address of a record or the function itself: see the callbacks
 * section. */
ZVTSSL_API int zvt_attribute_set_callback(void* handle, int id, void* callbackRecord);

/* Describes the peer's or the own certificate: stores an array of items in *elements and their number in *count. The array
 * belongs to the library and lives as long as the handle. *elements is null when there is no certificate. */
ZVTSSL_API int zvt_attribute_get_cert_info(void* handle, int id, cms_cert_data_elem_t** elements, int* count);
#define ZVT_CERT_INFO_PEER 700  /* connections only */
#define ZVT_CERT_INFO_LOCAL 701 /* the connection's own key, or the one of the environment's label */

/* For use inside the client-certificate callback: stores an ssl_strList* in *result, which belongs to the library. */
ZVTSSL_API int zvt_attribute_get_data(void* soc, int id, void** result);
#define ZVT_DATA_ACCEPTABLE_KEY_LABELS 720 /* own keys that the server would accept */
#define ZVT_DATA_ACCEPTABLE_CA_NAMES 721   /* certificate authorities that the server named */

/* ---- Certificates and keys ---- */

/* Describes the certificate of an own key, as zvt_attribute_get_cert_info does. The array belongs to the library. */
ZVTSSL_API int zvt_get_cert_by_label(void* handle, const char* label, cms_cert_data_elem_t** elements, int* count);

/* Checks a chain as the handshake would: certificates in DER, each behind its length in three bytes, the peer's own first.
 * A single certificate in DER will do as well. */
ZVTSSL_API int zvt_validate_certificate_chain(void* soc, const void* buffer, int length);

/* Answers the result of the connection's last chain check itself, not a result code: 0 good, else why not. */
ZVTSSL_API int zvt_get_last_validation_error(void* soc);

/* 0 when this is the password of the key store that the key came from, else ZVT_ERROR_BAD_KEYFILE_PASSWORD or another code. */
ZVTSSL_API int zvt_validate_password(void* handle, const char* label, const char* password);

/* ---- Texts and tracing ---- */

#define ZVTSSL_FILE_VERSION "1.0.0.0"
extern ZVTSSL_API const char zvtssl_SCCSInfo[]; /* lines of "name: value", among them the version of the library in use */
extern ZVTSSL_API const char zvtssl_Copyright[];

/* The name of a result code ("ZVT_INVALID_HANDLE"), and what it means. The texts are constant; both work at any time. */
ZVTSSL_API const char* zvt_strerror(int code);
ZVTSSL_API const char* zvt_msgerror(int code);

/* Starts writing the trace to a file. The masks choose what is written; ~0u is everything. A null file name only changes the masks,
 * and answers 0. These three answer one of the ZVT_TRACE_ codes below, or a result code. */
ZVTSSL_API int zvt_start_trace(const char* fileName, unsigned components, unsigned levels);

/* The same, with the size in bytes at which a file gives way to the next (0: never) and the number of files kept. option is 0. */
ZVTSSL_API int zvt_start_trace_ext(const char* fileName, unsigned option, unsigned components, unsigned levels, unsigned fileSize,
                                   unsigned fileCount);
ZVTSSL_API int zvt_stop_trace(void);

#define ZVT_TRACE_STARTED 1601
#define ZVT_TRACE_STOPPED 1602
#define ZVT_TRACE_NOT_STARTED 1603
#define ZVT_TRACE_ALREADY_STARTED 1604
#define ZVT_TRACE_OPEN_FAILED 1605

#define ZVT_TRACE_COMPONENT_SSL 0x40u
#define ZVT_TRACE_COMPONENT_VALIDATION 0x10u
#define ZVT_TRACE_LEVEL_INFORMATION 1u
#define ZVT_TRACE_LEVEL_FAILURE 2u
#define ZVT_TRACE_LEVEL_DUMP 0x10u
#define ZVT_TRACE_LEVEL_APPLICATION 0x20u /* texts given as ZVT_USERTRACEMESSAGE */
#define ZVT_TRACE_LEVEL_ENTRY 0x80000000u
#define ZVT_TRACE_LEVEL_EXIT 0x40000000u

/* ====================================================================================================================
 * Result codes
 * ================================================================================================================== */

#define ZVT_OK 0

/* ---- No failures: wait, then call again ---- */
#define ZVT_EVENT_IO_WANT_READ 550
#define ZVT_EVENT_IO_WANT_WRITE 551
#define ZVT_EVENT_WANT_VALIDATE 552
#define ZVT_EVENT_WANT_HANDSHAKE 553
#define ZVT_EVENT_WANT_HANDLE_BUSY 554
#define ZVT_WOULD_BLOCK 502 /* the same for descriptors without events */

/* ---- Wrong calls ---- */
#define ZVT_INVALID_HANDLE 1
#define ZVT_INVALID_STATE 5 /* too early, too late, or after the connection failed */
#define ZVT_INVALID_PARAMETER 13
#define ZVT_INVALID_BUFFER_SIZE 501
#define ZVT_MISC_INVALID_ID 602
#define ZVT_MISC_EX_INVALID_ID 605
#define ZVT_INVALID_SESSION 604
#define ZVT_ERROR_NOT_SSLV3 601
#define ZVT_ERROR_TOO_MANY_CERT_REQUESTS 603
#define ZVT_ERROR_TRACE_CALLBACK_SET 208
#define ZVT_PENDING_CLOSE_ERROR 109

/* ---- Attributes ---- */
#define ZVT_ATTRIBUTE_INVALID_ID 701
#define ZVT_ATTRIBUTE_INVALID_LENGTH 702
#define ZVT_ATTRIBUTE_INVALID_ENUMERATION 703
#define ZVT_ATTRIBUTE_INVALID_SID_CACHE 704
#define ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE 705
#define ZVT_ATTRIBUTE_INSUFFICIENT_BUFFER_SIZE 712
#define ZVT_CONFLICTING_ATTRIBUTE_SETTING 435
#define ZVT_CONFLICTING_VALIDATION_SETTING 706
#define ZVT_AES_UNSUPPORTED 707
#define ZVT_PEERID_LENGTH_ERROR 708
#define ZVT_PEERID_NOT_SET_ERROR 437
#define ZVT_FIPS_CIPHER_INVALID_WHEN_FIPS_MODE_OFF 709
#define ZVT_CIPHER_INVALID_WHEN_FIPS_MODE_ON 710
#define ZVT_CIPHER_INVALID_WHEN_SUITEB_MODE_ON 711
#define ZVT_ERROR_BAD_INDEX 206
#define ZVT_ERROR_BAD_V2_CIPHER 421
#define ZVT_ERROR_BAD_V3_CIPHER 422
#define ZVT_ERROR_BAD_TLSV11_CIPHER 439
#define ZVT_ERROR_BAD_SEC_TYPE 423
#define ZVT_ERROR_BAD_SEC_TYPE_COMBINATION 424
#define ZVT_ERROR_INCORRECT_SESSION_TYPE 438

/* ---- Own keys and key stores ---- */
#define ZVT_KEYRING_OPEN_ERROR 202
#define ZVT_KEYFILE_IO_ERROR 102
#define ZVT_KEYFILE_INVALID_FORMAT 103
#define ZVT_KEYFILE_DUPLICATE_KEY 104
#define ZVT_KEYFILE_DUPLICATE_LABEL 105
#define ZVT_KEYFILE_CERT_EXPIRED 107
#define ZVT_BAD_FORMAT_OR_INVALID_PASSWORD 106
#define ZVT_ERROR_BAD_KEYFILE_PASSWORD 408
#define ZVT_NO_KEYFILE_PASSWORD 201
#define ZVT_KEY_LABEL_NOT_FOUND 6
#define ZVT_ERROR_BAD_KEYFILE_LABEL 407
#define ZVT_CERTIFICATE_NOT_AVAILABLE 7
#define ZVT_ERROR_NO_PRIVATE_KEY 428
#define ZVT_RSA_TEMP_KEY_PAIR 203
#define ZVT_ERROR_PKCS11_LIBRARY_NOTLOADED 429
#define ZVT_ERROR_PKCS11_TOKEN_LABELMISMATH 430
#define ZVT_ERROR_PKCS11_TOKEN_NOTPRESENT 431
#define ZVT_ERROR_PKCS11_TOKEN_BADPASSWORD 432
#define ZVT_ERROR_PKCS11_DEVICE 440
#define ZVT_ERROR_PKCS11_DEVICE_SEVERE 441

/* ---- The connection ended ---- */
#define ZVT_ERROR_SOCKET_CLOSED 420 /* the peer closed it, or sent a fatal alert */
#define ZVT_ERROR_SSL_CLOSED 503    /* this side closed it for sending */
#define ZVT_ERROR_IO 406
#define ZVT_ERROR_TIMEOUT 302
#define ZVT_ERROR_OTHER_FATAL_ALERT 446

/* ---- The peers found no common ground ---- */
#define ZVT_ERROR_NO_CIPHERS 402
#define ZVT_ERROR_UNSUPPORTED 412
#define ZVT_ERROR_PROTOCOL_MISMATCH 504
#define ZVT_ERROR_NO_APPLICATION_PROTOCOL 448
#define ZVT_ERROR_NO_RI_INDICATION 443
#define ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION 449
#define ZVT_ERROR_NO_ENCRYPTTHENMAC_EXTENSION 450
#define ZVT_ERROR_NO_LONG_TERM_SUPPORT_EXTENSION 451
#define ZVT_ERROR_MISSING_EXTENSION 452
#define ZVT_ERROR_UNSUPPORTED_EXTENSION 453

/* ---- The peer sent something wrong ---- */
#define ZVT_ERROR_BAD_MESSAGE 410
#define ZVT_ERROR_BAD_MAC 411
#define ZVT_ERROR_BAD_PEER 415
#define ZVT_ERROR_INVALID_V2_HEADER 433
#define ZVT_ERROR_EMPTY_DATA_SEGMENT 442
#define ZVT_ERROR_ILLEGAL_PARAMETER 454
#define ZVT_ERROR_DECODE_ERROR 455
#define ZVT_ERROR_DECRYPT_ERROR 456
#define ZVT_ERROR_SEQNUM_EXHAUSTED 444
#define ZVT_ERROR_BYTECOUNT_EXHAUSTED 445

/* ---- Certificates ---- */
#define ZVT_ERROR_CERT_VALIDATION 8
#define ZVT_ERROR_NO_CERTIFICATE 403
#define ZVT_ERROR_BAD_CERTIFICATE 404
#define ZVT_ERROR_BAD_CERT 414
#define ZVT_ERROR_BAD_CERT_SIG 413
#define ZVT_ERROR_BAD_DATE 401
#define ZVT_ERROR_SELF_SIGNED 417
#define ZVT_ERROR_UNSUPPORTED_CERTIFICATE_TYPE 405
#define ZVT_ERROR_UNUSABLE_CERTIFICATE 457
#define ZVT_ERROR_CERTIFICATE_INVALIDSIGALG 447
#define ZVT_ERROR_BAD_KEY_LEN_FOR_EXPORT 409

/* ---- Directories ---- */
#define ZVT_ERROR_LDAP 11
#define ZVT_ERROR_LDAP_NOT_AVAILABLE 427
#define ZVT_ERROR_LDAP_NO_SUCH_OBJECT 204
#define ZVT_ERROR_LDAP_INVALID_CREDENTIALS 205

/* ---- Inside the library ---- */
#define ZVT_API_NOT_AVAILABLE 2
#define ZVT_INTERNAL_ERROR 3
#define ZVT_INSUFFICIENT_STORAGE 4
#define ZVT_ERROR_CRYPTO 9
#define ZVT_ERROR_ASN 10
#define ZVT_ERROR_UNKNOWN_ERROR 12
#define ZVT_ERROR_UNEXPECTED_INT_EXCEPTION 14
#define ZVT_ERROR_NO_RESULT 15
#define ZVT_OPEN_CIPHER_ERROR 101
#define ZVT_ERROR_LOAD_ZVTLIB 108
#define ZVT_ERROR_FIPS_NOT_SUPPORTED 207
#define ZVT_CLOSE_FAILED 301
#define ZVT_ERROR_PERMISSION_DENIED 416
#define ZVT_ERROR_NO_READ_FUNCTION 418
#define ZVT_ERROR_NO_WRITE_FUNCTION 419
#define ZVT_ERROR_HANDLE_CREATION_FAILED 425
#define ZVT_ERROR_INITIALIZATION_FAILED 426
#define ZVT_CSP_OPEN_ERROR 434
#define ZVT_UNSUPPORTED_PLATFORM 436

/* ---- Why a certificate chain was refused (also from zvt_get_last_validation_error) ---- */
#define ZVTVAL_ERROR_UNKNOWN_ERROR 575001
#define ZVTVAL_ERROR_ASN_ERROR 575002
#define ZVTVAL_ERROR_KRY_ERROR 575003
#define ZVTVAL_ERROR_DB_ERROR 575004
#define ZVTVAL_ERROR_DIR_ERROR 575005
#define ZVTVAL_ERROR_INVALID_IMPL_LIBRARY 575006
#define ZVTVAL_ERROR_FAILED 575007
#define ZVTVAL_ERROR_NO_APPROPRIATE_VALIDATOR 575008
#define ZVTVAL_ERROR_ROOT_NOT_TRUSTED 575009
#define ZVTVAL_ERROR_NO_CHAIN_BUILT 575010
#define ZVTVAL_ERROR_SIGALG_MISMATCH 575011
#define ZVTVAL_ERROR_SIGNATURE_MISMATCH 575012
#define ZVTVAL_ERROR_VER_EXCLUDES_UNIQUE_IDS 575013
#define ZVTVAL_ERROR_VER_EXCLUDES_EXTNS 575014
#define ZVTVAL_ERROR_UNKNOWN_VERSION 575015
#define ZVTVAL_ERROR_BAD_VALIDITY_RANGE 575016
#define ZVTVAL_ERROR_CERT_NOT_YET_VALID 575017
#define ZVTVAL_ERROR_CERT_EXPIRED 575018
#define ZVTVAL_ERROR_UNKNOWN_CRIT_XTNS 575019
#define ZVTVAL_ERROR_DUP_XTNS 575020
#define ZVTVAL_ERROR_DIRNAMES_DONT_MATCH 575021
#define ZVTVAL_ERROR_SERIAL_NUMBERS_DONT_MATCH 575022
#define ZVTVAL_ERROR_KEY_IDS_DONT_MATCH 575023
#define ZVTVAL_ERROR_UNRECOGNIZED_ISSUERALTNAME 575024
#define ZVTVAL_ERROR_BASIC_CONTRAINTS_NOT_CA 575025
#define ZVTVAL_ERROR_PATHLENGTH_WITH_NONCA 575026
#define ZVTVAL_ERROR_BASIC_CONSTRAINTS_PATHLENGTH_EXCEEEDED 575027
#define ZVTVAL_ERROR_NO_SIGN_AUTH 575028
#define ZVTVAL_ERROR_NONCA_SIGNED 575029
#define ZVTVAL_ERROR_UNRECOGNIZED_SUBJECTALTNAME 575030
#define ZVTVAL_ERROR_INVALID_CHAIN 575031
#define ZVTVAL_ERROR_REVOKED_CERT 575032
#define ZVTVAL_ERROR_UNRECOGNIZED_DISTRIBUTION_POINT 575033
#define ZVTVAL_ERROR_NAME_CHAINING_FAILED 575034
#define ZVTVAL_ERROR_CERT_NOT_IN_CHAIN 575035
#define ZVTVAL_ERROR_CRL_NOT_YET_VALID 575036
#define ZVTVAL_ERROR_CRL_EXPIRED 575037
#define ZVTVAL_ERROR_VER_EXCLUDES_CRIT_EXTNS 575038
#define ZVTVAL_ERROR_UNKNOWN_CRL_DIST_PTS 575039
#define ZVTVAL_ERROR_NO_CRLS_FOR_CRL_DIST_PTS 575040
#define ZVTVAL_ERROR_INDIRECT_CRL_NOT_SUPPORTED 575041
#define ZVTVAL_ERROR_MISSING_ISSUING_DIST_POINT_NAME 575042
#define ZVTVAL_ERROR_DIST_PTS_DONT_MATCH 575043
#define ZVTVAL_ERROR_NO_AVAILABLE_CRL_DATASOURCE 575044
#define ZVTVAL_ERROR_NULL_CA_SUBJECT 575045
#define ZVTVAL_ERROR_NAMES_DONT_CHAIN 575046
#define ZVTVAL_ERROR_MISSING_SUBJECTALTNAME 575047
#define ZVTVAL_ERROR_UNIQUEID_MISMATCH 575048
#define ZVTVAL_ERROR_NAME_NOT_PERMITTED 575049
#define ZVTVAL_ERROR_NAME_EXCLUDED 575050
#define ZVTVAL_ERROR_CA_MISSING_CRITICAL_BASIC_CONSTRAINT 575051
#define ZVTVAL_ERROR_NAME_CONSTRAINTS_NOT_CRITICAL 575052
#define ZVTVAL_ERROR_NAME_CONSTRAINTS_MIN_NOT_ZERO 575053
#define ZVTVAL_ERROR_NAME_CONSTRAINTS_MAX_PRESENT 575054
#define ZVTVAL_ERROR_UNSUPPORTED_NAME_CONSTRAINT 575055
#define ZVTVAL_ERROR_EMPTY_POLICY_CONSTRAINTS 575056
#define ZVTVAL_ERROR_BAD_CERT_POLICIES 575057
#define ZVTVAL_ERROR_CERT_POLICIES_NOT_ACCEPTABLE 575058
#define ZVTVAL_ERROR_BAD_ACCEPTABLE_POLICIES 575059
#define ZVTVAL_ERROR_POLICY_MAPPINGS_CRITICAL 575060
#define ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED 575061
#define ZVTVAL_ERROR_EXTKEYUSG_BADAUTH 575062
#define ZVTVAL_ERROR_OCSP_UNKNOWNVERSION 575063
#define ZVTVAL_ERROR_OCSP_UNKNOWNRESPONSE 575064
#define ZVTVAL_ERROR_OCSP_BAD_KEYUSAGE_XTN 575065
#define ZVTVAL_ERROR_OCSP_BAD_NONCE 575066
#define ZVTVAL_ERROR_OCSP_MISSING_NONCE 575067
#define ZVTVAL_ERROR_OCSP_NO_CLIENT 575068
#define ZVTVAL_ERROR_INHIBITANYPOLICY_NOT_CRITICAL 575069
#define ZVTVAL_ERROR_OCSP_OLDBUTGOOD 575070
#define ZVTVAL_ERROR_OCSP_OLDBUTREVOKED 575071
#define ZVTVAL_ERROR_INCORRECT_CURVE 575072
#define ZVTVAL_ERROR_INCORRECT_KEYSIZE 575073
#define ZVTVAL_ERROR_INCORRECT_SIGALG 575074

/* ====================================================================================================================
 * Attributes
 *
 * The number tells the kind: 200 to 299 and 2000 to 2099 are buffers, 300 to 399 numbers, 400 to 499 and 4000 to 4099 enums.
 * Switches take ZVT_TRUE and ZVT_FALSE unless a section of values names others. "Read-only" attributes only have a getter.
 * ================================================================================================================== */

/* ---- The connection ---- */
#define ZVT_FD 300                              /* socket descriptor */
#define ZVT_USER_DATA 200                       /* bytes for the application's I/O callbacks */
#define ZVT_USER_ENVPTR 246                     /* a pointer of the application, kept with the environment; give a length above 0 */
#define ZVT_SKIO_TIMEOUT 310                    /* longest wait for a blocked descriptor in ms, before TLS 1.3; 0 none */
#define ZVT_CLOSELOCK_TIMEOUT 331               /* how long a close waits for other threads, in ms; 0 no limit, -1 not at all */
#define ZVT_USE_IO_EVENTS 473                   /* report a blocked read or write as an event */
#define ZVT_USE_IO_EVENTS_HANDSHAKE 494         /* the same for handshakes too: what non-blocking descriptors need */
#define ZVT_USE_SOC_MUTEX 424                   /* each connection has a lock */
#define ZVT_USE_SESSION_PROTECTION_IO 425       /* that lock is free while the descriptor is read or written */
#define ZVT_USE_KALDO_DEFAULT_IO_CALLBACKS 4041 /* own I/O functions that wait up to 90 seconds */
#define ZVT_ALERTSPECIFIC_ERROR 467             /* a fatal alert of the peer answers a code of its own, not ZVT_ERROR_SOCKET_CLOSED */
#define ZVT_ENVIRONMENT_CLOSE_OPTIONS 411

/* ---- Role and authentication ---- */
#define ZVT_SESSION_TYPE 402 /* client or server */
#define ZVT_CLIENT_AUTH_TYPE 401
#define ZVT_SERVER_AUTH_TYPE 410
#define ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE 4035 /* TLS 1.3: certificate requests after the handshake */
#define ZVT_CLIENT_DEFAULT_CERT_ENABLE 4056
#define ZVT_CERTREQ_DNLIST_ENABLE 457     /* server: name the accepted authorities */
#define ZVT_CERTIFICATEMESSAGE_NOROOT 462 /* leave the root out of the own chain */
#define ZVT_ALLOW_UNAUTHENTICATED_RESUME 423

/* ---- Protocol versions ---- */
#define ZVT_PROTOCOL_SSLV2 403
#define ZVT_PROTOCOL_SSLV3 404
#define ZVT_PROTOCOL_TLSV1 407 /* TLS 1.0 */
#define ZVT_PROTOCOL_TLSV10 436
#define ZVT_PROTOCOL_TLSV11 437
#define ZVT_PROTOCOL_TLSV12 438
#define ZVT_PROTOCOL_TLSV13 4030
#define ZVT_PROTOCOL_DTLSV10 474
#define ZVT_PROTOCOL_DTLSV12 475
#define ZVT_SSLV2HELLO_ENABLE 439         /* client opens in the format of SSLv2 */
#define ZVT_SSLV2HELLO_SERVER_ENABLE 4011 /* server accepts that format */
#define ZVT_STRICT_CLIENT_VERSION_CHECK 468
#define ZVT_FALLBACK_SCSV_CLIENT 496
#define ZVT_FALLBACK_SCSV_SERVER 495
#define ZVT_TLS_EXTN_SUPPORTEDVERSION_CLIENT_ENABLE 4050
#define ZVT_TLS_EXTN_SUPPORTEDVERSION_SERVER_ENABLE 4051
#define ZVT_TLSV13_MIDDLEBOXMODE 4034

/* ---- What was agreed (read-only, after the handshake) ---- */
#define ZVT_CONNECT_SEC_TYPE 208 /* protocol version: "TLSV13", "TLSV12", "TLSV11", "TLSV0" for TLS 1.0, "SSLV3" */
#define ZVT_PROTOCOL_USED 405
#define ZVT_CONNECT_CIPHER_SPEC_EX 244 /* name of the cipher suite */
#define ZVT_CONNECT_CIPHER_SPEC 207    /* the low byte of its number, two hexadecimal digits */
#define ZVT_CONNECT_COMPRESSION 247
#define ZVT_TLS_EXTN_SUPPORTED_GROUP_USED 2009
#define ZVT_TLS_EXTN_PEER_SUPPORTED_GROUPS 2007
#define ZVT_TLS_EXTN_SIG_SCHEME_USED 2012
#define ZVT_TLS_EXTN_SIG_SCHEME_PEER_USED 2013
#define ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL 277
#define ZVT_SSL_EXTN_SELECTED_PROTOCOL 260 /* through NPN */
#define ZVT_SSL_EXTN_SERVERNAME 234
#define ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED 4005
#define ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED 486
#define ZVT_SSL_EXTN_LONG_TERM_SUPPORT_NEGOTIATED 4017
#define ZVT_TLS_ALERT_VALUE 330 /* last alert received, like the next: description * 256 + level; 0 none */
#define ZVT_TLS_ALERT_VALUE_RECEIVED 353
#define ZVT_TLS_ALERT_VALUE_SENT 354

/* ---- Own keys ----
 *
 * A key store is a PKCS#12 file or a PEM keyring: PRIVATE KEY, ENCRYPTED PRIVATE KEY and CERTIFICATE blocks in any order. A key
 * needs its certificate and those of its authorities up to the root. Certificates without a key are the authorities that peers
 * are checked against. The label of a key is its friendly name, which "openssl pkcs12 -export -name" gives it, or else the common
 * name of its certificate. "openssl pkcs12 -in keys.p12 -out keys.pem" turns the one kind of file into the other. */
#define ZVT_KEYRING_FILE 201
#define ZVT_KEYRING_DATA 272 /* a PEM keyring as text, instead of a file */
#define ZVT_KEYRING_PW 202
#define ZVT_KEYRING_PW_EX 288      /* read-only: copies the password into the caller's buffer */
#define ZVT_KEYRING_STASH_FILE 204 /* file with the password on its first line; nobody else may be able to read it */
#define ZVT_KEYRING_LABEL 203      /* which key to use; the default key when not set */
#define ZVT_KEYRING_LABEL_EX 263   /* several keys for several kinds of peers, separated by commas; see also ZVT_PQCDEMO_ENABLE */
#define ZVT_FILTER_BY_EXTENDEDKEYUSAGE 2015
#define ZVT_STRICT_KEYFILE_ERRORS 476
#define ZVT_CERT_PENDING_EXPIRY_DAYS 338
#define ZVT_SSL_DH_PARAMS_LABEL 285
#define ZVT_SSL_DH_PARAMS_MINIMUM_BITS 342
#define ZVT_SSL_DH_PARAMS_EPHEMERAL 4009
#define ZVT_SSL_DSS_PARAMS_LABEL 286
#define ZVT_SSL_PRE_SHARED_KEY_LABEL 287

/* ---- Who the peer must be ---- */
#define ZVT_HOST_URI_REFID 255  /* a name that the peer may bear; each call adds one */
#define ZVT_HOST_MATCHED_ID 256 /* read-only: which of them its certificate holds, resumed too; empty: none */
/* A host matches only within the DNS name constraints of the certificate's path, and no wildcard matches an IP address. */
#define ZVT_HOST_PIN_URI_REFID 257                   /* pins the next chain to this name */
#define ZVT_HOST_PIN_CERT_CHAIN 258                  /* that chain, as ZVT_PEER_CERT_CHAIN gives it */
#define ZVT_PEER_CERT_CHAIN 239                      /* read-only: each certificate in DER behind its length in three bytes */
#define ZVT_SSL_EXTN_SERVERNAME_REQUEST 230          /* client: host name to ask for, its NUL counted */
#define ZVT_SSL_EXTN_SERVERNAME_CRITICAL_REQUEST 231 /* the same, and no connection when the server does not acknowledge it */
#define ZVT_SSL_EXTN_SERVERNAME_REQUEST_ONRESUME 4020
#define ZVT_SSL_EXTN_SERVERNAME_LIST 232 /* server: host name, NUL, key label, NUL; each call adds one */
#define ZVT_SSL_EXTN_SERVERNAME_CRITICAL_LIST 233

/* ---- Application protocols ---- */
#define ZVT_SSL_EXTN_ALPN 276 /* names, separated by commas */
#define ZVT_SSL_EXTN_NEXT_PROTOCOL_NEGOTIATION 259

/* ---- Cipher suites: _EX takes names separated by commas, the others numbers as text ----
 *
 * A server takes the first suite of its own list that the client offers too. The TLS 1.2 list starts with RSA key transport: put
 * ECDHE suites in front where recorded connections must stay secret even if the server's key becomes known. */
#define ZVT_TLSV13_CIPHER_SPECS_EX 2008
#define ZVT_TLSV12_CIPHER_SPECS_EX 243
#define ZVT_TLSV11_CIPHER_SPECS_EX 242
#define ZVT_TLSV10_CIPHER_SPECS_EX 241
#define ZVT_V3_CIPHER_SPECS_EX 240
#define ZVT_DTLSV12_CIPHER_SPECS_EX 262
#define ZVT_DTLSV10_CIPHER_SPECS_EX 261
#define ZVT_TLSV12_TLSV11_TLSV10_CIPHER_SPECS 278 /* names, for several versions at once */
#define ZVT_TLS12_TLS11_TLS10_CIPHER_SPECS 265
#define ZVT_DTLSV12_DTLSV10_CIPHER_SPECS 279
#define ZVT_DTLS12_DTLS10_CIPHER_SPECS 266
#define ZVT_TLSV12_CIPHER_SPECS 238
#define ZVT_TLSV11_CIPHER_SPECS 237
#define ZVT_TLSV10_CIPHER_SPECS 236
#define ZVT_TLSV2_CIPHER_SPECS 229 /* older names of the three above */
#define ZVT_TLSV1_CIPHER_SPECS 228
#define ZVT_TLSV0_CIPHER_SPECS 227
#define ZVT_TLS_CIPHER_SPECS 218 /* TLS 1.0 */
#define ZVT_V3_CIPHER_SPECS 206
#define ZVT_V2_CIPHER_SPECS 205
#define ZVT_ALLOWED_TLSV13_CIPHERS 299 /* read-only: names to choose from, here and below */
#define ZVT_ALLOWED_TLSV12_CIPHERS 295
#define ZVT_ALLOWED_TLSV11_CIPHERS 294
#define ZVT_ALLOWED_TLSV10_CIPHERS 293
#define ZVT_ALLOWED_SSLV3_CIPHERS 292
#define ZVT_ALLOWED_SSLV2_CIPHERS 291
#define ZVT_ALLOWED_DTLSV12_CIPHERS 297
#define ZVT_ALLOWED_DTLSV10_CIPHERS 296

/* ---- Signatures and groups: names separated by commas ---- */
#define ZVT_SSL_EXTN_SIGALG 245         /* TLS 1.2: offered; setting it switches TLS 1.2 on, and binds certificates in older versions too */
#define ZVT_SSL_EXTN_SIGALG_ALLOWED 284 /* accepted */
#define ZVT_SSL_EXTN_SIGALG_SELECT_ALL 483
#define ZVT_ALLOWED_SIGALG 2010 /* read-only: names to choose from */
#define ZVT_STRICT_SIGALG 466
#define ZVT_TLS_EXTN_SIG_SCHEME 2001 /* TLS 1.3: offered, for handshakes */
#define ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED 2002
#define ZVT_TLS_EXTN_SIG_SCHEME_CERT 2003 /* the same for certificates */
#define ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED 2004
#define ZVT_TLS_EXTN_SIG_SCHEME_SELECT_ALL 4025
#define ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED_SELECT_ALL 4026
#define ZVT_TLS_EXTN_SIG_SCHEME_CERT_SELECT_ALL 4027
#define ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED_SELECT_ALL 4028
#define ZVT_ALLOWED_SIG_SCHEME 2011 /* read-only: names to choose from */
#define ZVT_TLS_EXTN_SUPPORTED_GROUPS 2005
#define ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED 2006
#define ZVT_TLS_EXTN_SEND_EMPTY_KEY_SHARE 4031
#define ZVT_TLSV12_SAFE_CURVES_ENABLE 4046
#define ZVT_MIN_RSA_KEY_SIZE 335 /* environment; bits of each RSA or RSA-PSS key that is sent, or on the peer's path below the anchor */

/* ---- Sessions and tickets ---- */
#define ZVT_PEER_ID 217            /* names the peer, up to 16 bytes: a client only resumes sessions when it is set */
#define ZVT_SID_VALUE 212          /* read-only: session ID in Base64 */
#define ZVT_SID_FIRST 406          /* read-only: was this a full handshake? */
#define ZVT_V2_SESSION_TIMEOUT 301 /* seconds */
/* Seconds from the full handshake until a session is resumed no more, by tickets neither; the end of the peer's certificate comes first.
 * 0: no cache, and a day for sessions in tickets. */
#define ZVT_V3_SESSION_TIMEOUT 302
#define ZVT_V2_SIDCACHE_SIZE 304
#define ZVT_V3_SIDCACHE_SIZE 305
#define ZVT_SIDCACHE_BUCKETS 339
#define ZVT_SIDCACHE_STATS 281                    /* read-only */
#define ZVT_SSL_EXTN_SESSIONTICKET_ENABLE 480     /* tickets in all versions */
#define ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE 4039 /* tickets of TLS 1.3, which resumes sessions in no other way */
#define ZVT_SSL_EXTN_SESSIONTICKET_ENABLE_EPHEMERAL 490
#define ZVT_SSL_EXTN_SESSIONTICKET_KEY 271
#define ZVT_SSL_EXTN_SESSIONTICKET_KEY_KEYLABEL 274
#define ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME 337 /* seconds */
#define ZVT_SSL_EXTN_SESSIONTICKET_NAME 275
#define ZVT_SSL_EXTN_SESSIONTICKET_ID 280 /* read-only */
#define ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE 341
#define ZVT_SSL_EXTN_SESSIONTICKET_NUMBER 352 /* TLS 1.3: tickets after a handshake */
#define ZVT_SSL_EXTN_SESSIONTICKET_NOREUSE 4036
#define ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY 4038
#define ZVT_SSL_EXTN_SESSIONTICKET_RESUMEFORWARDSECRECY 4037

/* ---- Other hello extensions ---- */
#define ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE 4003 /* off at first; some servers refuse TLS 1.2 without it */
#define ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE 4002
#define ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CRITICAL 4004
#define ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE 485
#define ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE 484
#define ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL 4014
#define ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE 440 /* OCSP stapling */
#define ZVT_SSL_EXTN_MULTIPLECERTSTATUSREQ_ENABLE 479
#define ZVT_SSL_EXTN_MAXFRAGMENT_SIZE 321
#define ZVT_SSL_EXTN_PADDING_ENABLE 487
#define ZVT_SSL_EXTN_TCA_ENABLE 491 /* trusted authorities */
#define ZVT_SSL_EXTN_TCA_ID 273
#define ZVT_SSL_EXTN_EXTENDEDRANDOM_SIZE 322
#define ZVT_SSL_EXTN_EXTENDEDRANDOM_CRITICAL_SIZE 323
#define ZVT_SSL_EXTN_LONG_TERM_SUPPORT 4016
#define ZVT_SSL_EXTN_LONG_TERM_SUPPORT_CRITICAL 4019

/* ---- Renegotiation ---- */
#define ZVT_NO_RENEGOTIATION 442
#define ZVT_ALLOW_ANY_RENEGOTIATION 446 /* the opposite */
#define ZVT_ALLOW_ABBREVIATED_RENEGOTIATION 443
#define ZVT_ALLOW_ONLY_EXTENDED_RENEGOTIATION 447
#define ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK 453
#define ZVT_EXTENDED_RENEGOTIATION_INDICATION_ENABLE 448
#define ZVT_EXTENDED_RENEGOTIATION_INDICATION_SCSV 449
#define ZVT_EXTENDED_RENEGOTIATION_INDICATION_RIEXTN 450
#define ZVT_EXTENDED_RENEGOTIATION_CRITICAL_CLIENT 451
#define ZVT_EXTENDED_RENEGOTIATION_CRITICAL_SERVER 452

/* ---- Records ---- */
#define ZVT_MAX_SSL_MESSAGE_SIZE 320
#define ZVT_DEFLATE_ENABLE 444
#define ZVT_DEFLATE_DISABLE 445
#define ZVT_CLIENT_DEFLATE_ENABLE 469
#define ZVT_SERVER_DEFLATE_ENABLE 470
#define ZVT_TLS_CBCPROTECTION_METHOD 329
#define ZVT_STRICTCHECK_CBCPADBYTES 471
#define ZVT_STRICTCHECK_CBCPADBYTES_SSL 472
#define ZVT_PADDINGCHECK_PROTECT_MAXSIZE 350
#define ZVT_PADDING_PROTECT_MAXSIZE 351
#define ZVT_ENFORCE_RC4_RESTRICTION 482
#define ZVT_ENFORCE_TDEA_RESTRICTION 463
#define ZVT_ENFORCE_GCM_RESTRICTION 498
#define ZVT_ENFORCE_GCM_RESTRICTION_EX 4024
#define ZVT_RESTRICTED_PROCESSING_OPTION 419
#define ZVT_MTU 333              /* read-only: bytes that one record or datagram of the connection holds */
#define ZVT_DTLS_PMTU 334        /* path MTU of datagram connections */
#define ZVT_UNEXPECTED_DATA 2014 /* read-only */

/* ---- Checks of the peer's chain ---- */
#define ZVT_LAST_VALIDATION_ERROR 311 /* read-only, as the next four */
#define ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS 346
#define ZVT_VALIDATIONFAIL_SUBJECT 235
#define ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT 224
#define ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA 252
#define ZVT_VALIDATION_LOG 248
#define ZVT_PKIX_CERT_VALIDATION_MODE 422          /* environment; default off: chains must meet all demands of RFC 5280 */
#define ZVT_VALIDATION_USER_INITIAL_POLICY_SET 270 /* environment; label of a certificate: a chain must hold one of its policies */
#define ZVT_VALIDATION_MAX_CHAIN_LEN 344           /* environment; default 35: certificates that a peer may send */
#define ZVT_VALIDATION_MAX_CHAIN_ATTEMPTS 345      /* environment; default 10: paths tried where issuers share a name; one at least */
#define ZVT_CHECK_PEER_CERT_CHAIN 488
#define ZVT_TRUNCATE_PEER_CERTCHAIN 4043
#define ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE 430
#define ZVT_VALIDATE_EXTENDEDKEYUSAGE_CRITICAL 4008
#define ZVT_STRICT_EE_KEYUSAGE_CHECK 478
#define ZVT_STRICT_BASIC_CONSTRAINT 489
#define ZVT_BINARY_DN_MATCHING_ENABLE 441        /* no effect: names are always compared without regard to case and string type */
#define ZVT_TLS_FEATURES_EXTN_ENABLE 4013        /* environment; once a staple is asked for, a must-staple certificate needs a good one */
#define ZVT_ALLOW_NONCRITICALBASICCONSTRAINT 432 /* environment; PKIX mode, like the next two: an issuer need not mark it critical */
#define ZVT_ALLOW_NONCRITICALINHIBITANYPOLICY 4021
#define ZVT_ALLOW_NONCRITICAL_NAME_CONSTRAINTS 4049
#define ZVT_ALLOW_IGNORESYMANTECCAPOLICY 4023 /* no effect: no authority has rules of its own */
#define ZVT_ALLOW_IGNOREPKIXPOLICY 4040       /* environment; in every mode: policies are not checked, not even the application's */
#define ZVT_ALLOW_RSASSAPSS_CERTIFICATES 4010
#define ZVT_ALLOW_SHA3_CERTIFICATES 4015
#define ZVT_ALLOW_NONSTANDARD_ECCERT 4000

/* ---- Chain checks away from the handshake's thread ----
 *
 * With a cache, the events and the service switched on, a handshake queues the peer's chain for the library's workers:
 *
 *     switch (zvt_secure_soc_init(soc)) {
 *     case ZVT_EVENT_WANT_VALIDATE:   go on with other connections; call again after ZVT_VALIDATION_DONE_CALLBACK
 *     case ZVT_EVENT_WANT_HANDSHAKE:  the chain is good; call again at once
 *     case ZVT_EVENT_IO_WANT_READ:    as always
 *     }
 *
 * A read answers the same two events in a renegotiation. The callback comes once for each queued chain, unless the connection is
 * closed or a call has taken the verdict before. It runs on a worker, with that connection's lock held: let it wake your loop, by a pipe for
 * example, and take no lock in it that you hold while you call the library. It may close its connection. zvt_environment_close waits for it.
 *
 * Without the service, ZVT_ENV_VALIDATE_QUEUED does the workers' job on a thread of yours. If nobody does, the next call checks the chain itself
 * and no callback comes; before TLS 1.3 it then answers ZVT_EVENT_WANT_VALIDATE in place of ZVT_EVENT_WANT_HANDSHAKE.
 *
 * These are checked inside the handshake all the same: chains under ZVT_CERT_VALIDATION_CALLBACK or ZVT_TRUNCATE_PEER_CERTCHAIN, the answer to
 * ZVT_SOC_REQUEST_CERTIFICATE, and before TLS 1.3 the chain of a server which has promised a staple. */
#define ZVT_USE_VALIDATION_EVENTS 4032        /* environment; switch, off at first: a handshake stops for the check of a chain */
#define ZVT_VALIDATION_SERVICE_ENABLE 4033    /* environment; switch, off at first: workers check the chains; needs the events and a cache */
#define ZVT_VALIDATION_SERVICE_MAXTHREADS 347 /* environment; 1 to 32, default 2: how many workers; they do not survive a fork */
#define ZVT_VALIDATION_STATUS_CACHE_SIZE 348  /* environment; 0 or more, default 0: about so many verdicts are kept; 0: none, and no queue */
/* A verdict ends sooner with a certificate, OCSP answer or list that it rests on. Until it ends, a revocation goes unnoticed. */
#define ZVT_VALIDATION_STATUS_CACHE_ENTRY_LIFETIME 349 /* environment; seconds, 0 to 86400, default 3600: how long a verdict is kept */
#define ZVT_VALSTATUSCACHE_STATS 298                   /* environment; read-only text: the cache's hits and misses */

/* ---- Revocation: OCSP ----
 * Nothing is asked unless a setting says so, and nothing for a chain that leads to no trusted root. Then every certificate below the root is
 * checked, from the top down, with responders and with lists where both are on, and the handshake waits for the answers.
 *   Any source says "revoked": refused, with ZVTVAL_ERROR_REVOKED_CERT as the last validation error.
 *   A source is named and gives no usable answer: refused, with ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED or one of the two codes for lists
 *   below. ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT names the certificate, and the trace tells the reason.
 *   Neither the certificate nor a setting names a source: accepted, with a warning in ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS and the
 *   certificate's name in ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA.
 * An answer or a list without a next update counts for seven days. Clocks may differ by 5 minutes. A good staple takes the place of the
 * responder; with ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE the own staples come from the same responders. Proxies in the process environment are not
 * used. All settings of these three sections belong to the environment; switches are off and texts empty unless said otherwise. */
#define ZVT_OCSP_ENABLE 426                  /* ask the responders that the certificate names; http addresses alone */
#define ZVT_OCSP_URL 221                     /* ask this one about every certificate; http or https */
#define ZVT_OCSP_CHECK_AIA_FIRST 493         /* with both: the certificate's first. The next is asked when one does not know */
#define ZVT_OCSP_RETRIEVE_VIA_GET 435        /* GET in place of POST */
#define ZVT_OCSP_GET_VIA_HEADER 499          /* a GET by libcurl also has the request, in base64, in the header OCSP-Request */
#define ZVT_OCSP_NONCE_CHECK_ENABLE 427      /* send a nonce, and refuse a responder's answer without it */
#define ZVT_OCSP_NONCE_GENERATION_ENABLE 428 /* send a nonce, and refuse an answer with another one */
#define ZVT_OCSP_NONCE_SIZE 324              /* bytes, default 0, which means 8 */
#define ZVT_OCSP_REQUEST_SIGKEYLABEL 222     /* the own key that signs requests; they go unsigned when there is no such key */
#define ZVT_OCSP_REQUEST_SIGALG 313          /* for an RSA key: 0 (default) and 2 SHA-1, 1 MD5. Other keys sign with SHA-256 */
#define ZVT_OCSP_MAX_RESPONSE_SIZE 315       /* bytes, 100 or more, default 20480 */
#define ZVT_OCSP_MAX_FOLLOWS 355             /* 2 to 10: so many redirects to http are followed, for lists too; else none */
#define ZVT_OCSP_TIMEOUT 318                 /* seconds, default 30, 0 without limit: how long one responder may take in all */
#define ZVT_OCSP_CLIENT_CACHE_SIZE 326       /* default 0: so many answers are kept until their next update */
#define ZVT_OCSPCACHE_STATS 290              /* read-only: "size=8 entries=1 hits=3 misses=1 expired=0"; nothing without a cache */
#define ZVT_OCSP_PROXY_SERVER_NAME 223       /* an HTTP proxy for responders */
#define ZVT_OCSP_PROXY_SERVER_PORT 312       /* default 0, which means 80 */

/* ---- Revocation: lists ----
 * ZVT_LDAP_SERVER turns lists on; "URI" does so without a directory. They are sought at the certificate's distribution points, then under the
 * issuer's name in the directories, until one covers the certificate. It must be a complete list in DER that the issuer has signed itself:
 * indirect lists, delta lists and lists for some reasons only do not count. Without one the error is ZVTVAL_ERROR_NO_AVAILABLE_CRL_DATASOURCE
 * when no directory answered or no address could be used, else ZVTVAL_ERROR_NO_CRLS_FOR_CRL_DIST_PTS. With named directories alone, http
 * addresses are only used when OCSP is on, or ZVT_LIBCURLNAME or ZVT_CURL_CALLBACK is set. */
#define ZVT_URI_CDP_DISABLE 429            /* do not fetch lists from the addresses in certificates */
#define ZVT_HTTP_CDP_MAX_RESPONSE_SIZE 316 /* bytes, 100 or more, default 204800 */
#define ZVT_HTTP_CDP_TIMEOUT 319           /* seconds, default 30, 0 without limit: how long one address may take in all */
#define ZVT_HTTP_CONNECT_TIMEOUT 336       /* seconds, default 0 for libcurl's own limit: how long connecting may take, to responders too */
#define ZVT_HTTP_POLL_ENABLE 4001          /* default on: closing the environment ends HTTP transfers at once; off: within a second */
#define ZVT_HTTP_PROXY_SERVER_NAME 225     /* an HTTP proxy for lists */
#define ZVT_HTTP_PROXY_SERVER_PORT 317     /* default 0, which means 80 */
#define ZVT_HTTP_CRL_CACHE_SIZE 327        /* default 0: so many lists from http addresses are kept until their next update */
#define ZVT_CRL_CACHE_SIZE 309             /* the same for directory entries; default 0, which means 32 when the next one is set */
#define ZVT_CRL_CACHE_ENTRY_LIFETIME 308   /* seconds, default 0 without limit: these are kept no longer */
#define ZVT_CRLCACHE_SOURCES 289           /* read-only: a line for each of the two caches, or "cache unused." */
#define ZVT_LIBCURLNAME 2016 /* libcurl 7.85 or later; empty: the system's. Loaded when needed, or init fails with ZVT_ERROR_LOAD_ZVTLIB */

/* ---- Revocation: directories ----
 * Servers are asked in the order in which they were named; the settings from the port to the driver, the time-outs and ZVT_TRACE_FULL_CRL
 * belong to the last one so far. The server "URI" stands for those in the ldap addresses of certificates, which then get its user and password;
 * without it, the entries in such addresses are sought in the named directories. */
#define ZVT_LDAP_SERVER 209                       /* a host, or "URI" */
#define ZVT_LDAP_SERVER_PORT 303                  /* default 389 */
#define ZVT_LDAP_SERVER_VERSION 314               /* 2 (default) or 3; most directories want 3 */
#define ZVT_LDAP_SERVER_INDEX 306                 /* one more than there are: begins another server */
#define ZVT_LDAP_USER 210                         /* a distinguished name; empty: anonymous */
#define ZVT_LDAP_USER_PW 211                      /* it travels in the clear. A directory that refuses it fails init */
#define ZVT_LDAP_DRIVER_PATH 219                  /* OpenLDAP's libldap; empty: the system's. Loaded as libcurl is */
#define ZVT_LDAP_REQUIRED_AT_INIT 412             /* on: init fails with ZVT_ERROR_LDAP unless a named directory answers */
#define ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD 307 /* seconds, 0 to 86400, for which a dead server is left alone; default 300, 0 for a single one */
#define ZVT_LDAP_CONNECT_TIMEOUT 343              /* seconds for connection and login; default 0: as the next */
#define ZVT_LDAP_SEARCH_TIMEOUT 340               /* seconds; default 0: without limit, and ZVT_HTTP_CDP_TIMEOUT for "URI" */
#define ZVT_INHIBIT_LDAP_CRL 4012                 /* fetch no lists from directories */
#define ZVT_TRACE_FULL_CRL 4018                   /* the trace shows the bytes of this server's lists */

/* ---- Tokens and accelerators (environment) ----
 *
 * With a driver, a token's label and its PIN, the RSA and EC keys on that token that have a certificate become own keys named "token:label",
 * and never leave it. Its other certificates complete chains, and its self-signed ones ARE TRUSTED like those of the key store, which is
 * still needed. zvt_environment_init answers
 *   429  no such file, or no driver          431  the driver has no slots        430  no token of this label, also when all slots are empty
 *   432  the PIN is wrong, locked or missing 440  the driver or the token failed 441  the token reports a fault of its own
 * A certificate without its key is no key: ZVT_ERROR_BAD_KEYFILE_LABEL. While the token is away, handshakes that need it fail with 431; when it
 * is back, the library logs in again. A PIN that is refused is forgotten, never tried twice: 432 once, then 440 until a new login.
 * A login holds for the whole process. The driver must be fit for threads, and is finalised only if the library has initialised it. Initialise
 * the environment after a fork, not before. Keys that want their PIN for every use (CKA_ALWAYS_AUTHENTICATE) cannot be used. */
#define ZVT_PKCS11_DRIVER_PATH 213 /* text: the driver's shared library; alone, it serves ZVT_PKCS11_CALLBACK and the accelerator mode */
#define ZVT_PKCS11_TOKEN_LABEL 214 /* text: the token whose keys and certificates are taken at init */
#define ZVT_PKCS11_TOKEN_PWD 215   /* text, write-only: its PIN, held enciphered; leave it out for a reader with a keypad */
/* Write-only, all off at first; values below. Sends work to the first token that has the mechanism: AES-CBC, AES-GCM and 3DES; plain digests;
 * random bytes; the DH and P-curve keys of one handshake. libcrypto does what the token declines. ZVT_FACTORY_IMPL_MAP tells who does what. */
#define ZVT_PKCS11_ACCELERATOR_MODE 417
#define ZVT_PKCS11_ONLY_TRUSTED 431 /* default off: of the token's self-signed certificates, trust only those with CKA_TRUSTED */
/* Default on: for RSA key transport the token decrypts raw where it can, and the padding is judged here in constant time. Otherwise the token
 * judges it: the peer gets the same alert at the same place, but the time taken may tell. */
#define ZVT_PKCS11_RSAPADDING_PROTECTION_ENABLE 434
#define ZVT_PKCS11_USE_MECH_DIRECT 4057        /* default off: use mechanisms without asking the token whether it has them */
#define ZVT_PKCS11_FORCE_CACHE_TOKEN_INFO 4058 /* default off: ask the token once about each mechanism, not before each use */
#define ZVT_ACCELERATOR_RAINBOW_CS 408         /* no effect, as the next: there are no drivers for these cards, and init switches them off */
#define ZVT_ACCELERATOR_NCIPHER_NF 409

/* ---- Key stores of Windows ---- */
#define ZVT_USE_WINDOWS_CERT_STORE 4059
#define ZVT_MSCAPI_ENABLE 461
#define ZVT_MSCAPI_CSP_NAME 253
#define ZVT_CSP_NAME 216
#define ZVT_MSCNG_ENABLE 459
#define ZVT_MSCNG_CRYPTO_PROVIDER 249
#define ZVT_MSCNG_STORAGE_PROVIDER 250
#define ZVT_MSCNG_PIN 251
#define ZVT_MSCNG_SMARTCARD_SELECT 460

/* ---- Rules of authorities, and the cryptography beneath ---- */
#define ZVT_FIPS_MODE_PROCESSING 415
#define ZVT_SSL_FIPS_MODE_PROCESSING 420
/* On: ciphers, digests, signatures, key agreement, key derivation and random numbers come from libcrypto's FIPS provider, set up by
 * fipsmodule.cnf in libcrypto's directory (`openssl fipsinstall`); without it init answers 207. It has no MD5, so use TLS 1.2 or 1.3, and
 * no ChaCha20: ZVT_FIPS_MODE_PROCESSING switches this on and also drops such suites. The ordinary provider still opens key files, seals
 * passwords and stored sessions, and checks the signatures of revocation data. */
#define ZVT_QOR_FIPS_MODE_PROCESSING 421
#define ZVT_NIST_SP800_131A_MODE 477
#define ZVT_NIST_DES_FIPS_DEPRECATION 433
#define ZVT_SSL_SUITEB_MODE_PROCESSING 454
#define ZVT_SSL_SUITEB_128BIT_MODE_PROCESSING 455
#define ZVT_SSL_SUITEB_192BIT_MODE_PROCESSING 456
#define ZVT_CC_MODE_CONTROL 418
#define ZVT_CRYPTOTEST_ENABLE 458 /* self test at init */
#define ZVT_BASE_CRYPTO_LIBRARY 416
#define ZVT_AES_SUPPORT 413 /* read-only */
#define ZVT_TDEA_KEYCHECK 464
#define ZVT_TDEA_OFF 4052
#define ZVT_VACCINATE 497
#define ZVT_QOR_PRNG_SELECTION 325
#define ZVT_QOR_TRNG_SELECTION 328
#define ZVT_QOR_NUM_RNG_SELECTION 332
#define ZVT_QOR_AESNI_DISABLE 465
#define ZVT_QOR_NOLOAD_N 4006
#define ZVT_QOR_NOLOAD_C 4007

/* ---- The post-quantum mode ----
 *
 * A TLS 1.3 handshake that rests on ML-KEM-1024 and on a curve, for one more round trip. It is a mode of this library's own, which no other
 * speaks; it is not the X25519MLKEM768 of browsers. Any peer can decline it, and gets an ordinary handshake: an application that needs the
 * mode asks ZVT_PQCDEMO_NEGOTIATED before it sends anything. It does not go with FIPS mode.
 *
 * The two sides know each other by a mark in the random of the hello. One hello in 32768 of other clients bears it by chance, and a server in
 * the mode refuses that one.
 *
 * A side whose ZVT_KEYRING_LABEL_EX holds exactly two labels proves itself with both keys: the first a classical one, the second of ML-DSA.
 * The certificates must have the same subject and the same issuer name, and the serial number of one must be the SHA-256 of the other's
 * DER. The peer checks both chains, each with its own events and callbacks; what it tells its application is of the classical one.
 */
#define ZVT_PQCDEMO_ENABLE 4042 /* environment; default ZVT_FALSE. Switches TLS 1.3 on, with TLS_AES_256_GCM_SHA384 alone, and 1.0 to 1.2 off */
/* These four are read-only, on a connection after its handshake. One that was resumed has no certificates: the last two read ZVT_FALSE. */
#define ZVT_PQCDEMO_NEGOTIATED 4045        /* both ends are in the mode */
#define ZVT_PQCDEMO_FALLBACK 4044          /* client that is not in the mode: the server's hello bears the mark */
#define ZVT_PQCDEMO_CERTFALLBACK 4047      /* in the mode, but one side or both sent a single chain, or an empty one */
#define ZVT_PQCDEMO_PQCCERTNEGOTIATED 4048 /* one side or both signed with ML-DSA; with 4047 off, each side that sent a certificate sent two */

/* ---- The library, and texts for people ---- */
#define ZVT_VERSION_NUMBER 220 /* read-only, as the next two */
#define ZVT_SSL_LIB_PATH 254
#define ZVT_FACTORY_IMPL_MAP 226
#define ZVT_USERTRACEMESSAGE 264 /* writes a text to the trace */
#define ZVT_HANDSHAKE_TRANSCRIPT 282
#define ZVT_HANDSHAKE_TRANSCRIPT_TEXT 283
#define ZVT_T61_AS_LATIN1 414

/* ====================================================================================================================
 * Values of the enum attributes
 * ================================================================================================================== */

#define ZVT_FALSE 0
#define ZVT_TRUE 1
#define ZVT_NULL 500 /* no value */

/* ZVT_SESSION_TYPE */
#define ZVT_CLIENT_SESSION 507
#define ZVT_SERVER_SESSION 508
#define ZVT_SERVER_SESSION_WITH_CL_AUTH 509          /* asks for a client certificate */
#define ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL 594 /* requires one */

/* ZVT_CLIENT_AUTH_TYPE, ZVT_SERVER_AUTH_TYPE: check the peer's chain, or let it pass unchecked */
#define ZVT_CLIENT_AUTH_FULL 503
#define ZVT_CLIENT_AUTH_PASSTHRU 505
#define ZVT_SERVER_AUTH_FULL 534
#define ZVT_SERVER_AUTH_PASSTHRU 535

/* ZVT_PROTOCOL_SSLV2, ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_TLSV1; the later versions take ZVT_TRUE and ZVT_FALSE */
#define ZVT_PROTOCOL_SSLV2_ON 510
#define ZVT_PROTOCOL_SSLV2_OFF 511
#define ZVT_PROTOCOL_SSLV3_ON 512
#define ZVT_PROTOCOL_SSLV3_OFF 513
#define ZVT_PROTOCOL_TLSV1_ON 518
#define ZVT_PROTOCOL_TLSV1_OFF 519

/* ZVT_PROTOCOL_USED */
#define ZVT_PROTOCOL_USED_SSLV2 514
#define ZVT_PROTOCOL_USED_SSLV3 515
#define ZVT_PROTOCOL_USED_TLSV1 520
#define ZVT_PROTOCOL_USED_TLSV11 595
#define ZVT_PROTOCOL_USED_TLSV12 596
#define ZVT_PROTOCOL_USED_TLSV13 5000
#define ZVT_PROTOCOL_USED_DTLSV10 599
#define ZVT_PROTOCOL_USED_DTLSV12 600

/* ZVT_SID_FIRST: a full handshake, or a resumed session */
#define ZVT_SID_IS_FIRST 516
#define ZVT_SID_NOT_FIRST 517

/* ZVT_ENVIRONMENT_CLOSE_OPTIONS: at once, or with the last connection */
#define ZVT_NORMAL_ENVIRONMENT_CLOSE 537
#define ZVT_DELAYED_ENVIRONMENT_CLOSE 536

/* ZVT_USE_SOC_MUTEX, ZVT_USE_SESSION_PROTECTION_IO */
#define ZVT_USE_SOC_MUTEX_ON 590
#define ZVT_USE_SOC_MUTEX_OFF 591
#define ZVT_USE_SESSION_PROTECTION_IO_ON 592
#define ZVT_USE_SESSION_PROTECTION_IO_OFF 593

/* ZVT_ALLOW_UNAUTHENTICATED_RESUME, ZVT_PKIX_CERT_VALIDATION_MODE, ZVT_LDAP_REQUIRED_AT_INIT */
#define ZVT_ALLOW_UNAUTHENTICATED_RESUME_ON 588
#define ZVT_ALLOW_UNAUTHENTICATED_RESUME_OFF 589
#define ZVT_PKIX_CERT_VALIDATION_MODE_ON 577
#define ZVT_PKIX_CERT_VALIDATION_MODE_OFF 578
#define ZVT_INIT_CRL_LDAP_REQUIRED_ON 538
#define ZVT_INIT_CRL_LDAP_REQUIRED_OFF 539

/* ZVT_FIPS_MODE_PROCESSING, ZVT_SSL_FIPS_MODE_PROCESSING, ZVT_QOR_FIPS_MODE_PROCESSING */
#define ZVT_FIPS_MODE_PROCESSING_ON 544
#define ZVT_FIPS_MODE_PROCESSING_OFF 545
#define ZVT_SSL_FIPS_MODE_PROCESSING_ON 573
#define ZVT_SSL_FIPS_MODE_PROCESSING_OFF 574
#define ZVT_QOR_FIPS_MODE_PROCESSING_ON 575
#define ZVT_QOR_FIPS_MODE_PROCESSING_OFF 576

/* ZVT_BASE_CRYPTO_LIBRARY, ZVT_AES_SUPPORT, ZVT_T61_AS_LATIN1 */
#define ZVT_BASE_CRYPTO_SYSTEM_DEFAULT 548
#define ZVT_BASE_CRYPTO_RSA 546
#define ZVT_BASE_CRYPTO_QOR 547
#define ZVT_AES_SUPPORT_ON 540
#define ZVT_AES_SUPPORT_OFF 541
#define ZVT_T61_AS_LATIN1_ON 542
#define ZVT_T61_AS_LATIN1_OFF 543

/* ZVT_CC_MODE_CONTROL: one call for each */
#define ZVT_CC_MODE_DISABLE_STASH_FILE_ON 555
#define ZVT_CC_MODE_DISABLE_STASH_FILE_OFF 556
#define ZVT_CC_MODE_FIPS_ON 557
#define ZVT_CC_MODE_FIPS_OFF 558
#define ZVT_CC_MODE_ENFORCE_STRONG_PWD_ON 559
#define ZVT_CC_MODE_ENFORCE_STRONG_PWD_OFF 560
#define ZVT_CC_MODE_DISABLE_PKCS11_ON 561
#define ZVT_CC_MODE_DISABLE_PKCS11_OFF 562
#define ZVT_CC_MODE_ENFORCE_STRONG_KDB_ON 563 /* a PEM or PKCS#12 file with a private key in the clear is refused */
#define ZVT_CC_MODE_ENFORCE_STRONG_KDB_OFF 564
#define ZVT_CC_MODE_STRICT_BASIC_CONST_ON 565
#define ZVT_CC_MODE_STRICT_BASIC_CONST_OFF 566
#define ZVT_CC_MODE_ENFORCE_RIP_ON 567 /* a failed transfer leaves no data of the connection behind */
#define ZVT_CC_MODE_ENFORCE_RIP_OFF 568
#define ZVT_QOR_CC_MODE_DISABLE_ALT_TRNG_ON 598
#define ZVT_QOR_CC_MODE_DISABLE_ALT_TRNG_OFF 597

/* ZVT_RESTRICTED_PROCESSING_OPTION */
#define ZVT_RESTRICTED_PROCESSING_SSL_SPECIAL_RECORD_COALESCE_OFF 569
#define ZVT_RESTRICTED_PROCESSING_SSL_SPECIAL_RECORD_COALESCE_ON 570

/* ZVT_PKCS11_ACCELERATOR_MODE: one call for each */
#define ZVT_PKCS11_SYMMETRIC_CIPHER_ON 549
#define ZVT_PKCS11_SYMMETRIC_CIPHER_OFF 550
#define ZVT_PKCS11_DIGEST_ON 551
#define ZVT_PKCS11_DIGEST_OFF 552
#define ZVT_PKCS11_RANDOMDATAGEN_ON 553
#define ZVT_PKCS11_RANDOMDATAGEN_OFF 554
#define ZVT_PKCS11_PUBLICKEYGEN_ON 571
#define ZVT_PKCS11_PUBLICKEYGEN_OFF 572

/* ZVT_ACCELERATOR_RAINBOW_CS, ZVT_ACCELERATOR_NCIPHER_NF */
#define ZVT_ACCELERATOR_RAINBOW_CS_ON 530
#define ZVT_ACCELERATOR_RAINBOW_CS_OFF 531
#define ZVT_ACCELERATOR_NCIPHER_NF_ON 532
#define ZVT_ACCELERATOR_NCIPHER_NF_OFF 533

/* ====================================================================================================================
 * Callbacks
 *
 * "Record": give the record's address, which is read during the call alone. "Function": give the function itself, cast to
 * void*; null takes it out again. Set them before the init of the environment or, where a connection is named, of the
 * connection. Callbacks may call this library, and may throw in C++: the exception ends at the call.
 * ================================================================================================================== */

/* ---- Input and output (environment or connection) ---- */

/* Record. Null members keep the function that is installed. userData is what ZVT_USER_DATA holds, or null. */
#define ZVT_IO_CALLBACK 800

/* Answer the number of bytes moved, 0 when the peer has closed, ZVT_IO_WOULD_BLOCK (or -1 with errno EAGAIN), or another
 * negative number for a failure. */
typedef int (*zvt_ioRead)(int fd, char* buffer, int length, void* userData);
typedef int (*zvt_ioWrite)(int fd, char* buffer, int length, void* userData);
typedef int (*zvt_ioGetPeerId)(int fd);
typedef int (*zvt_ioSetSocketOptions)(void);
/* Asked when a blocking transfer finds its descriptor blocked: a negative answer gives up, any other tries again. */
typedef int (*zvt_ioWouldBlock)(void* soc, int fd, int direction, time_t start, int length, int done);

#define ZVT_IO_WOULD_BLOCK (-30)
#define ZVT_IO_DATAGRAM_TOO_LARGE (-31)
#define ZVT_IO_DIRECTION_READ 0
#define ZVT_IO_DIRECTION_WRITE 1

typedef struct IoCallbackRecord {
    zvt_ioRead ioRead;
    zvt_ioWrite ioWrite;
    zvt_ioGetPeerId ioGetPeerId;
    zvt_ioSetSocketOptions ioSetSocketOptions;
    zvt_ioWouldBlock ioWouldBlock;
} IoCallbackRecord;

/* Record, with version 1: the same for datagrams. */
#define ZVT_DTLS_IO_CALLBACK 811
#define ZVT_DTLS_IO_VERSION 1

typedef int (*zvt_dtlsRead)(void* soc, int fd, char* buffer, int length, void* userData);
typedef int (*zvt_dtlsWrite)(void* soc, int fd, char* buffer, int length, void* userData);

typedef struct DtlsIoCallbackRecord {
    int version;
    zvt_dtlsRead dtlsRead;
    zvt_dtlsWrite dtlsWrite;
} DtlsIoCallbackRecord;

/* ---- Session cache of the application ---- */

/* Records. All four functions are needed. type tells sessions of different protocols apart. The bytes given to putSession are
 * valid during the call alone; what getSession answers is given back to freeSession. Records hold secrets in enciphered form. */
#define ZVT_SID_CACHE_CALLBACK 801
#define ZVT_SID_CACHE_CALLBACK_EX 814 /* with a pointer of the application; null becomes the environment's handle */

#define ZVT_SID_TYPE_SSLV2 20
#define ZVT_SID_TYPE_SSLV3 30 /* and all later versions */

typedef struct sessionRecordBuffer {
    uint32_t length;
    unsigned char* data;
} sessionRecordBuffer;

typedef sessionRecordBuffer* (*zvt_getSession)(const unsigned char* key, int keyLength, int type);
typedef void (*zvt_putSession)(sessionRecordBuffer* session, const unsigned char* key, int keyLength, int type);
typedef void (*zvt_deleteSession)(const unsigned char* key, int keyLength, int type);
typedef void (*zvt_freeSession)(sessionRecordBuffer* session);

typedef struct SidCacheCallbackRecord {
    zvt_getSession getSession;
    zvt_putSession putSession;
    zvt_deleteSession deleteSession;
    zvt_freeSession freeSession;
} SidCacheCallbackRecord;

typedef sessionRecordBuffer* (*zvt_getSessionEx)(const unsigned char* key, int keyLength, int type, void* sidCacheContext);
typedef void (*zvt_putSessionEx)(sessionRecordBuffer* session, const unsigned char* key, int keyLength, int type, void* sidCacheContext);
typedef void (*zvt_deleteSessionEx)(const unsigned char* key, int keyLength, int type, void* sidCacheContext);
typedef void (*zvt_freeSessionEx)(sessionRecordBuffer* session, void* sidCacheContext);

typedef struct SidCacheCallbackRecordEx {
    zvt_getSessionEx getSession;
    zvt_putSessionEx putSession;
    zvt_deleteSessionEx deleteSession;
    zvt_freeSessionEx freeSession;
    void* sidCacheContext;
} SidCacheCallbackRecordEx;

/* ---- Certificates ---- */

/* Function. A server wants a client certificate: set ZVT_KEYRING_LABEL on the connection and answer 0, answer
 * ZVT_ERROR_NO_CERTIFICATE to send none, or anything else to give up. zvt_attribute_get_data tells what the server accepts. */
#define ZVT_CLIENT_CERT_CALLBACK 802
typedef int (*zvt_clientCertCallback)(void* soc);

/* Record. Judges the peer's chain: 0 accepts it. chain starts with the length of the rest in three bytes; then come the
 * certificates in DER, each behind its length in three bytes. status is what the library found: 0, or why it would refuse. */
#define ZVT_CERT_VALIDATION_CALLBACK 805
typedef int (*zvt_validateCertificate)(unsigned char* chain, int status);

#define ZVT_VALIDATION_BY_APPLICATION 900 /* validationMode: the library does not judge, status is 900 */
#define ZVT_VALIDATION_AFTER_LIBRARY 901
#define ZVT_VALIDATION_CHAIN_RECEIVED 950 /* invocationMode: the chain as the peer sent it; any unknown value means this */
#define ZVT_VALIDATION_CHAIN_BUILT 951    /* as the library built it */
#define ZVT_VALIDATION_CHAIN_LEAF 952     /* the peer's own certificate alone */

typedef struct CertValidationCallbackRecord {
    zvt_validateCertificate validateCertificate;
    uint32_t validationMode;
    uint32_t invocationMode;
} CertValidationCallbackRecord;

/* Functions. A peer's certificates have arrived (TLS 1.3 alone); a queued check is done. userData is what ZVT_USER_DATA holds, or null. */
#define ZVT_PEER_CERT_READY_CALLBACK 817
#define ZVT_VALIDATION_DONE_CALLBACK 816
typedef void (*zvt_peerCertReadyCallback)(void* soc, void* userData);
typedef void (*zvt_validationDoneCallback)(void* soc, void* userData);

/* Functions (environment or connection). An own certificate has expired, or will in so many days. */
#define ZVT_CERT_EXPIRY_CALLBACK 812
#define ZVT_CERT_PENDING_EXPIRY_CALLBACK 813
typedef void (*zvt_certExpiryCallback)(void* handle, const char* label);
typedef void (*zvt_certPendingExpiryCallback)(void* handle, const char* label, int days);

/* Record (environment or connection). Client: with a loginPrompt, the keys of all tokens are added to ZVT_DATA_ACCEPTABLE_KEY_LABELS before the
 * client-certificate callback. insertPrompt (may be null) is called for an empty slot, loginPrompt for a token that needs its PIN: write it to
 * `pin`, with its NUL, in at most ZVT_PKCS11_PIN_SIZE bytes. The buffer comes empty, or holding ZVT_PKCS11_PIN_REFUSED after a wrong PIN, and is
 * wiped afterwards. The login lasts until the token is pulled or the environment is closed. */
#define ZVT_PKCS11_CALLBACK 803
#define ZVT_PKCS11_PROMPT_DONE 1501 /* any other answer skips the token */
#define ZVT_PKCS11_PIN_SIZE 100
#define ZVT_PKCS11_PIN_REFUSED "0xFFFFFFFF"
typedef int (*zvt_insertPrompt)(void* soc);
typedef int (*zvt_loginPrompt)(const char* tokenLabel, char* pin, void* soc);

typedef struct Pkcs11CallbackRecord {
    zvt_insertPrompt insertPrompt;
    zvt_loginPrompt loginPrompt;
} Pkcs11CallbackRecord;

/* ---- Events of a connection (environment or connection) ---- */

/* Function. Server: a client hello has come; *sessionType may be changed to another of the server's types. */
#define ZVT_RESET_SESSION_TYPE_CALLBACK 806
typedef void (*zvt_resetSessionTypeCallback)(int* sessionType, const char* sessionId);

/* Functions. A renegotiation or key update is about to replace the keys; a key nears the end of its use: renegotiate. */
#define ZVT_CIPHER_SESSION_RESET 807
#define ZVT_CIPHER_HIGHWATER_CALLBACK 818
typedef void (*zvt_cipherSessionResetCallback)(void* soc);
typedef void (*zvt_cipherHighwaterCallback)(void* soc, int fd, void* userData);

/* ---- Events of an environment ---- */

/* Function. The environment is about to go: the handle's last use. */
#define ZVT_ENVIRONMENT_CLOSE_CALLBACK 804
typedef void (*zvt_environmentCloseCallback)(void* env);

/* Functions. Every record of the trace; a report of an unexpected failure inside the library. An environment with a trace hook
 * cannot be initialised: open one for the hook alone. */
#define ZVT_TRACE_HOOK 809
#define ZVT_YCAP_CALLBACK 819
typedef void (*zvt_traceHookCallback)(void* env, const char* text, int length);
typedef void (*zvt_ycapCallback)(void* env);

/* ---- Services that the application provides ---- */

/* Function. Called before each connection to a directory, at init and on the threads of handshakes, with the server that is about to be opened.
 * Unless it answers 0, that server counts as dead. *size is the size of the record; result1 and result2 have no effect. */
#define ZVT_LDAP_INIT 808

typedef struct LdapInitRecord {
    int reserved;
    const char* server;
    int port;
    int result2;
    int result1;
} LdapInitRecord;

typedef int (*zvt_ldapInitCallback)(void* env, LdapInitRecord* record, int* size);

/* Function. Makes the HTTP transfers for revocation in place of libcurl, on any thread and on several at once; time-outs and redirects are its
 * own affair. request1 is the URL, request2 the proxy as host:port or empty, requestFlag 1 for POST, request3 the content type, request4 the body
 * in base64. It is called twice: with a null buffer it stores the answer's length, then it fills the buffer and may lower the length. It stores
 * the HTTP status in *resultCode, where only 200 counts, and answers 0 unless the transfer failed. */
#define ZVT_CURL_CALLBACK 820
typedef int (*zvt_curlCallback)(void* env, const char* request1, const char* request2, int requestFlag, const char* request3, const char* request4,
                                char* buffer, int* length, int* resultCode);

/* Functions. Init calls the first before it attaches the crypto provider and the second after, both with 0. libcrypto has no use for their answers.
 */
#define ZVT_QOR_ATTR_SET 810
#define ZVT_QOR_ATTR_GET 815
typedef int (*zvt_qorAttrSetCallback)(int value);
typedef int (*zvt_qorAttrGetCallback)(int value);

/* ====================================================================================================================
 * Certificate information
 *
 * Ids of the items that describe a certificate. An id can occur several times, or not at all. Values are texts unless told.
 * ================================================================================================================== */

#define CERT_INFO_KEY_LABEL 692 /* own certificates only */
#define CERT_INFO_DER 600       /* the certificate itself, bytes */
#define CERT_INFO_BASE64 601    /* the same in Base64, without a NUL */
#define CERT_INFO_SERIAL 602    /* "01:02:ff" */
#define CERT_INFO_VERSION 660

#define CERT_INFO_SUBJECT_DN 616 /* the whole name, then its parts */
#define CERT_INFO_SUBJECT_CN 610
#define CERT_INFO_SUBJECT_L 611
#define CERT_INFO_SUBJECT_ST 612
#define CERT_INFO_SUBJECT_C 613
#define CERT_INFO_SUBJECT_O 614
#define CERT_INFO_SUBJECT_OU 615
#define CERT_INFO_SUBJECT_PC 618 /* postal code */
#define CERT_INFO_SUBJECT_EMAIL 619
#define CERT_INFO_SUBJECT_DER 617 /* bytes */
#define CERT_INFO_SUBJECT_UNIQUE_ID 670

#define CERT_INFO_ISSUER_DN 656
#define CERT_INFO_ISSUER_CN 650
#define CERT_INFO_ISSUER_L 651
#define CERT_INFO_ISSUER_ST 652
#define CERT_INFO_ISSUER_C 653
#define CERT_INFO_ISSUER_O 654
#define CERT_INFO_ISSUER_OU 655
#define CERT_INFO_ISSUER_PC 658
#define CERT_INFO_ISSUER_EMAIL 659
#define CERT_INFO_ISSUER_DER 657 /* bytes */
#define CERT_INFO_ISSUER_UNIQUE_ID 669

#define CERT_INFO_NOT_BEFORE 662 /* seconds since 1970 */
#define CERT_INFO_NOT_BEFORE_NUM 686
#define CERT_INFO_NOT_BEFORE_TEXT 681
#define CERT_INFO_NOT_AFTER 663
#define CERT_INFO_NOT_AFTER_NUM 687
#define CERT_INFO_NOT_AFTER_TEXT 682

#define CERT_INFO_SIG_ALG_OID 661
#define CERT_INFO_SIG_ALG_NAME 690
#define CERT_INFO_DIGEST_ALG 667
#define CERT_INFO_MD5_FINGERPRINT 668
#define CERT_INFO_SHA1_FINGERPRINT 683
#define CERT_INFO_SHA256_FINGERPRINT 684

#define CERT_INFO_SAN_DNS 673 /* alternative names of the subject */
#define CERT_INFO_SAN_EMAIL 672
#define CERT_INFO_SAN_URI 675
#define CERT_INFO_SAN_DIRNAME 674
#define CERT_INFO_SAN_IP 676 /* bytes */
#define CERT_INFO_SAN_IP_TEXT 695

#define CERT_INFO_KEY_USAGE 671
#define CERT_INFO_EXT_KEY_USAGE 685
#define CERT_INFO_BASIC_CA 678 /* "1" or "0" */
#define CERT_INFO_BASIC_PATHLEN 679
#define CERT_INFO_POLICY 677
#define CERT_INFO_CRL_DP 680
#define CERT_INFO_OCSP 688

#ifdef __cplusplus
}
#endif

#endif
