/*
 * zvtssl.h - TLS for C and C++ programs.
 *
 * Open an environment, configure it and initialise it. Then, for each connection, open a secure socket, give it a connected descriptor,
 * and read and write through it. The client below sends a line, and is safe to copy. It needs <arpa/inet.h>, <stdio.h>, <string.h>,
 * <sys/socket.h> and <sys/time.h>:
 *
 *     #define TRY(call) (code = code != 0 ? code : (call))
 *
 *     int greet(int fd, const char *host) {
 *         void *env = NULL, *soc = NULL;
 *         const char *name = NULL;
 *         char address[sizeof(struct in6_addr)], rest[1000];
 *         int isAddress = inet_pton(AF_INET, host, address) == 1 || inet_pton(AF_INET6, host, address) == 1;
 *         const struct timeval patience = {10, 0};
 *         int code = 0, reason = 0, count = 0;
 *
 *         setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
 *         TRY(zvt_environment_open(&env));
 *         TRY(zvt_attribute_set_enum(env, ZVT_PROTOCOL_SSLV2, ZVT_PROTOCOL_SSLV2_OFF));
 *         TRY(zvt_attribute_set_enum(env, ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_OFF));
 *         TRY(zvt_attribute_set_enum(env, ZVT_PROTOCOL_TLSV10, ZVT_FALSE));
 *         TRY(zvt_attribute_set_enum(env, ZVT_PROTOCOL_TLSV11, ZVT_FALSE));
 *         TRY(zvt_attribute_set_enum(env, ZVT_PROTOCOL_TLSV12, ZVT_TRUE));
 *         TRY(zvt_attribute_set_enum(env, ZVT_PROTOCOL_TLSV13, ZVT_TRUE));
 *         TRY(zvt_attribute_set_enum(env, ZVT_SERVER_AUTH_TYPE, ZVT_SERVER_AUTH_FULL));
 *         TRY(zvt_attribute_set_enum(env, ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE, ZVT_TRUE));
 *         TRY(zvt_attribute_set_enum(env, ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK, ZVT_TRUE));
 *         TRY(zvt_attribute_set_buffer(env, ZVT_KEYRING_FILE, "root.pem", 0));
 *         TRY(zvt_environment_init(env));
 *
 *         TRY(zvt_secure_soc_open(env, &soc));
 *         TRY(zvt_attribute_set_numeric_value(soc, ZVT_FD, fd));
 *         if (!isAddress)
 *             TRY(zvt_attribute_set_buffer(soc, ZVT_SSL_EXTN_SERVERNAME_REQUEST, host, (int)strlen(host) + 1));
 *         TRY(zvt_attribute_set_buffer(soc, ZVT_HOST_URI_REFID, host, 0));
 *         TRY(zvt_secure_soc_init(soc));
 *         TRY(zvt_attribute_get_buffer(soc, ZVT_HOST_MATCHED_ID, &name, &count));
 *         if (code == 0 && (count == 0 || strcmp(name, host) != 0)) {
 *             fprintf(stderr, "The certificate is good, but not for %s\n", host);
 *             code = ZVT_ERROR_BAD_CERT;
 *         }
 *         TRY(zvt_secure_soc_write(soc, "hello\n", 6, &count));
 *         TRY(zvt_secure_soc_misc(soc, ZVT_SOC_SHUTDOWN));
 *         while ((code == 0 || code == ZVT_ERROR_IO) && zvt_secure_soc_read(soc, rest, sizeof rest, &count) == 0) {
 *         }
 *         if (soc != NULL && zvt_attribute_get_numeric_value(soc, ZVT_TLS_ALERT_VALUE_RECEIVED, &count) == 0 && count % 256 == 2) {
 *             code = ZVT_ERROR_OTHER_FATAL_ALERT;
 *             fprintf(stderr, "The server refused, with alert %d. RFC 8446, section 6, names them\n", count / 256);
 *         }
 *         if (code == ZVT_WOULD_BLOCK)
 *             fprintf(stderr, "The server was silent for %d seconds\n", (int)patience.tv_sec);
 *         else if (code != 0)
 *             fprintf(stderr, "%s: %s\n", zvt_strerror(code), zvt_msgerror(code));
 *         if (soc != NULL && (reason = zvt_get_last_validation_error(soc)) != 0)
 *             fprintf(stderr, "%s: %s\n", zvt_strerror(reason), zvt_msgerror(reason));
 *         zvt_secure_soc_close(&soc);
 *         zvt_environment_close(&env);
 *         return code;
 *     }
 *
 * The result 0 means that the line was sent. Only an answer can tell you that it has arrived. ZVT_WOULD_BLOCK means that the server was
 * silent for ten seconds.
 *
 * Using it safely. The defaults are those that old programs rely on. In a new program, do as the client above does, and mind these
 * points:
 *   Versions       SSL 3.0, TLS 1.0 and TLS 1.1 are on by default. TLS 1.2 and 1.3 are off. Set each of them.
 *   Variables      Environment variables whose names begin with ZVT_ change the defaults. One of them makes a client accept every server:
 *                  see zvt_environment_open.
 *   The name       A handshake succeeds with any valid certificate, no matter whose it is. Compare the name.
 *   Trust          Every self-signed certificate in the key store is trusted, including the root of your own key.
 *   Purposes       By default, neither the purposes of a certificate nor its revocation are checked.
 *   Key sizes      In DTLS, and wherever TLS 1.3 is off, a peer's RSA key of 512 bits is accepted. Set ZVT_MIN_RSA_KEY_SIZE. The limit applies
 *                  to your own keys too.
 *   Own keys       zvt_environment_init accepts a key whose certificate has expired, lacks its authorities or belongs to another key. Then
 *                  every handshake fails. In a running server, handshakes fail from the second in which the certificate expires.
 *                  ZVT_SOC_VALIDATE_OWN_CERT finds these faults: call it for each label before a new environment takes over. It does not
 *                  find a key that is shorter than ZVT_MIN_RSA_KEY_SIZE.
 *   Renegotiation  A peer may change its certificate in the middle of a connection, unless you forbid it.
 *   Cipher suites  Before TLS 1.3, suites without forward secrecy come first. Set your own list, and set it after any mode. A client that
 *                  sets its list for TLS 1.2 must also switch the older versions off: see "Cipher suites".
 *   The end        Only ZVT_TLS_ALERT_VALUE_RECEIVED tells a clean close from a cut connection. Read until the peer closes before you
 *                  close the socket. If you leave unread data in it, the last data you sent may never arrive.
 *   The goodbye    Before TLS 1.3, a server that receives a client's closing alert may close at once, in the middle of its answer. So
 *                  read the whole answer before you call ZVT_SOC_SHUTDOWN.
 *
 * Results. Unless its comment says otherwise, a function answers 0 for success and a result code for anything else. zvt_strerror and
 * zvt_msgerror turn codes into text.
 *
 * Handles are opaque. An unknown one is answered with ZVT_INVALID_HANDLE. But the value of a closed handle is soon used again for a new
 * one, and a late call with it acts on somebody else's connection. Make sure that no thread keeps it.
 *
 * Threads. You may call all functions from any thread, with these limits:
 *   - Configure, initialise and close an environment from one thread at a time.
 *   - On one connection, one thread may read while another writes. A second reader or writer gets ZVT_INVALID_HANDLE.
 *   - No function is a cancellation point: pthread_cancel takes effect after the call.
 *   - To end a call that waits, call shutdown(2) on its descriptor. A close may wait for such a call. A question about revocation ends
 *     only with a close or with its own time-out.
 *
 * The end of the process. When one thread calls exit() or returns from main, calls on other threads stop. If one of them is busy, the
 * exit waits for it, for two seconds at most. If the process is still alive a moment later, because an exit handler waits for their
 * threads, these calls answer ZVT_INVALID_HANDLE. The destructors of global objects may still write, say goodbye and close, with these
 * limits:
 *   - After the end of libcrypto, a handshake answers ZVT_INVALID_STATE.
 *   - A connection that a stopped thread still holds, because a callback has not returned, answers ZVT_ERROR_TIMEOUT.
 *   - ZVT_SOC_SHUTDOWN after a write that a stopped thread has not finished answers ZVT_ERROR_IO.
 *   - Objects that were made after the first use of the library are destroyed before it learns that the process ends. A close there waits
 *     for other threads as usual, unless ZVT_CLOSELOCK_TIMEOUT is set.
 *
 * Forks. A forked child has a copy of every handle and may close it, but only one of the two processes may go on with a connection. Fork
 * only while no other thread is busy in the library; threads that wait or run a callback do no harm. Otherwise the child may find a lock
 * that is never released. This does not matter if the child only starts another program.
 *
 * Empty records. A peer that sends thousands of records in a row without any data, such as warnings, ends the call with
 * ZVT_ERROR_BAD_MESSAGE. Only a blocking read of TLS 1.3 accepts them without limit, since it may get nothing but new keys for days.
 *
 * Key stores. root.pem above holds the root of the server's chain. A server needs a key store with its own key. This command makes one;
 * set ZVT_KEYRING_PW to the password that you give it:
 *
 *     openssl pkcs12 -export -inkey server.key -in server.pem -certfile root.pem -name server -out server.p12
 *
 * Contents: functions, result codes, attributes, values, callbacks, certificate information.
 */
#ifndef ZVTSSL_H
#define ZVTSSL_H

#include <stdint.h>
#include <time.h> /* nothing below needs it, but programs have come to count on it */

#if defined(__GNUC__)
#define ZVTSSL_API __attribute__((visibility("default")))
#else
#define ZVTSSL_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* One item of certificate information: see the last section. Texts end with a NUL, which length does not count. */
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

/* Makes an environment and stores its handle in *env. Give it back with zvt_environment_close.
 *
 * The environment starts with the library's defaults, as changed by environment variables of the process whose names begin with ZVT_.
 * What you set afterwards overrides a variable, and ZVT_ENV_RESET undoes all of them.
 *
 * A program that is set-user-ID or set-group-ID, or has capabilities from its file (setcap cap_net_bind_service, for example), READS NO
 * VARIABLES, and nothing tells you so. Such a program has to set its key file and its revocation checks itself.
 *
 * A variable has the name of its attribute, or the name in brackets. These are read, listed here without the ZVT_ in front:
 *   A text or number   KEYRING_FILE, KEYRING_PW, KEYRING_STASH_FILE (KEYRING_STASH), KEYRING_LABEL (KEY_LABEL), PKCS11_DRIVER_PATH,
 *                      V2_CIPHER_SPECS, V3_CIPHER_SPECS, V2_SESSION_TIMEOUT, V3_SESSION_TIMEOUT, V2_SIDCACHE_SIZE, V3_SIDCACHE_SIZE,
 *                      OCSP_URL, OCSP_NONCE_SIZE (9 or more), OCSP_MAX_RESPONSE_SIZE, HTTP_CDP_MAX_RESPONSE_SIZE, OCSP_PROXY_SERVER_NAME,
 *                      OCSP_PROXY_SERVER_PORT, HTTP_PROXY_SERVER_NAME, HTTP_PROXY_SERVER_PORT, CRL_CACHE_SIZE, CRL_CACHE_ENTRY_LIFETIME,
 *                      LDAP_SERVER, LDAP_SERVER_PORT (LDAP_PORT), LDAP_SERVER_VERSION (LDAP_VERSION), LDAP_USER, LDAP_USER_PW
 *                      (LDAP_PASSWORD), LDAP_FAILOVER_RECONNECTION_PERIOD, QOR_TRNG_SELECTION (TRNG_SETTING)
 *   A value's name     SERVER_AUTH_TYPE, which with ZVT_SERVER_AUTH_PASSTHRU ACCEPTS EVERY SERVER; ENVIRONMENT_CLOSE_OPTIONS,
 *                      LDAP_REQUIRED_AT_INIT
 *   ON or OFF          PROTOCOL_SSLV2 (CIPHER_V2), PROTOCOL_SSLV3 (CIPHER_V3), PROTOCOL_TLSV1, NO_RENEGOTIATION, USE_SOC_MUTEX,
 *                      ALLOW_ABBREVIATED_RENEGOTIATION, PKIX_CERT_VALIDATION_MODE, OCSP_RETRIEVE_VIA_GET, ACCELERATOR_RAINBOW_CS,
 *                      ACCELERATOR_NCIPHER_NF
 *   On if it exists    OCSP_ENABLE, OCSP_NONCE_CHECK_ENABLE, OCSP_NONCE_GENERATION_ENABLE, STRICTCHECK_CBCPADBYTES,
 *                      STRICTCHECK_CBCPADBYTES_SSL, BINARY_DN_MATCHING_ENABLE, TRACE_FULL_CRL
 *   Others             OCSP_GET_VIA_HEADER=true, T61_AS_LATIN1=YES or NO; TRACE_FILE=name writes a full trace to that file
 * Where a number is expected, any other text is ignored, and only the trace tells you. */
ZVTSSL_API int zvt_environment_open(void** env);

/* Reads the keys and makes the environment ready for connections. Its settings are fixed from here on.
 *
 * After a failure, you can correct the settings and call again. Set the password again first, because each call forgets it. Only the copy
 * that reading ZVT_KEYRING_PW has made remains.
 *
 * The call does not fail over an own key that cannot be used: check it with ZVT_SOC_VALIDATE_OWN_CERT.
 *
 * The call connects to each directory named in ZVT_LDAP_SERVER. It waits 10 s at most for a directory without a time-out of its own. */
ZVTSSL_API int zvt_environment_init(void* env);

/* Closes the environment and sets *env to null. Close its connections first. With ZVT_DELAYED_ENVIRONMENT_CLOSE, the call answers 0 even
 * while connections are open, and leaves *env as it is. The last connection to close then closes the environment. Do not use it any more. */
ZVTSSL_API int zvt_environment_close(void** env);

/* Runs one of the ZVT_ENV_ operations below. ZVT_ENV_RESET replaces the handle in *env. */
ZVTSSL_API int zvt_environment_misc(void** env, int operation);
#define ZVT_ENV_RESET 100              /* before init: back to the defaults, without the ZVT_ variables */
#define ZVT_ENV_VALIDATE_QUEUED 101    /* after init: check the waiting peer chains now, on this thread */
#define ZVT_ENV_UNEXPECTED_FAILURE 102 /* before init: makes a failure report, to test how reports are handled */

/* The same for operations that take data: length bytes at buffer. ZVT_INVALID_SESSION means that no such session is cached. */
ZVTSSL_API int zvt_environment_misc_ex(void** env, int operation, const void* buffer, unsigned length);
#define ZVT_ENV_FORGET_SERVER_SESSION 10000 /* buffer: the session ID as ZVT_SID_VALUE gives it */
#define ZVT_ENV_FORGET_CLIENT_SESSION 10001 /* buffer: the peer id, at most 16 bytes; later tickets of that session are not kept */

/* ---- Connections ---- */

/* Makes a connection in an initialised environment and stores its handle in *soc. Give it back with zvt_secure_soc_close. */
ZVTSSL_API int zvt_secure_soc_open(void* env, void** soc);

/* Runs the handshake over the descriptor set as ZVT_FD.
 *
 * 0 means that the peer's chain is valid. It does not mean that the peer is the right one: compare ZVT_HOST_MATCHED_ID. But no chain was
 * checked if pass-through is set, by your program or by a variable, or if a client has sent no certificate and none is required.
 *
 * Do not call it again after 0, unless both ends agree to: it begins a new handshake, unencrypted, in the middle of the stream. DTLS has
 * no second handshake and answers ZVT_INVALID_STATE.
 *
 * Non-blocking descriptors need ZVT_USE_IO_EVENTS_HANDSHAKE on the environment. The call then also answers these events:
 *   ZVT_EVENT_IO_WANT_READ, ZVT_EVENT_IO_WANT_WRITE    Wait for the descriptor, and call again.
 *   ZVT_EVENT_WANT_VALIDATE, ZVT_EVENT_WANT_HANDSHAKE  Call again once the peer's chain has been checked.
 * Without that switch, a handshake answers ZVT_WOULD_BLOCK when a non-blocking descriptor would make it wait, or when the descriptor's
 * time-out is over. It cannot be continued then.
 *
 * A signal can end a waiting handshake with ZVT_ERROR_IO, unless ZVT_USE_IO_EVENTS_HANDSHAKE is on. A signal whose handler lacks
 * SA_RESTART does so. If the descriptor has SO_RCVTIMEO or SO_SNDTIMEO, any signal does, even Ctrl-Z and fg. To go on waiting instead,
 * switch ZVT_USE_KALDO_DEFAULT_IO_CALLBACKS on.
 *
 * All that the getters tell you about the peer (certificate, chain, matched name, session, server name, application protocol, cipher
 * suite) comes from the last complete handshake. Before the first one, they tell you nothing. Only the callbacks that judge a chain or
 * choose a client certificate see a peer that has not proved its identity yet.
 *
 * A failure is final. After a handshake that failed or stopped half-way, a stream that was cut, or a fatal alert from either side, this
 * call, transfers and operations answer ZVT_INVALID_STATE. You can still read the alert attributes. Close the handle. */
ZVTSSL_API int zvt_secure_soc_init(void* soc);

/* Reads up to size bytes into buffer and stores their number in *count. A read takes no more than one record of data from the socket.
 * With a null buffer, nothing is read, and *count tells you how many bytes wait inside the library. Long records are decrypted in your
 * buffer, so bytes after the first *count may be set to 0.
 *
 * The peer's end. ZVT_ERROR_SOCKET_CLOSED means that the peer sent its closing alert or a fatal alert, or that the stream was cut. You
 * have all data only if ZVT_TLS_ALERT_VALUE_RECEIVED is 1 then. After that, and after most other failures, all you can do is call
 * zvt_secure_soc_close: other calls answer ZVT_INVALID_STATE. But a peer that has sent its closing alert may still read:
 *   TLS 1.3         You may go on writing for as long as you like. End with ZVT_SOC_SHUTDOWN. Until then, reads answer
 *                   ZVT_ERROR_SOCKET_CLOSED again.
 *   Before TLS 1.3  The read has already sent this side's closing alert, or leaves that to the end of an unfinished write. To
 *                   finish, repeat a write that has answered ZVT_WOULD_BLOCK. Send what the library has taken already with a write of
 *                   length 0, or with ZVT_SOC_SHUTDOWN. Until all of it has left, reads answer ZVT_ERROR_SOCKET_CLOSED again. A new write
 *                   usually answers ZVT_INVALID_STATE, or ZVT_ERROR_SSL_CLOSED while another write is unfinished.
 *
 * Interruptions. A waiting read answers ZVT_WOULD_BLOCK, or an event where events are on, in these cases. You may then call again.
 *   - A signal came whose handler lacks SA_RESTART.
 *   - Any signal came, and the descriptor has SO_RCVTIMEO or SO_SNDTIMEO.
 *   - The descriptor's time-out is over. errno is EAGAIN then, and EINTR after a signal.
 * With ZVT_USE_KALDO_DEFAULT_IO_CALLBACKS, the read goes on waiting. After 90 s it answers ZVT_ERROR_IO with ETIMEDOUT in errno, and you
 * may call again.
 *
 * Later handshakes. A read also runs the handshakes that come after the first. It answers ZVT_EVENT_IO_WANT_WRITE when there is nothing
 * to read and the peer waits for bytes from this side. Read again once the descriptor is ready for reading or for writing. */
ZVTSSL_API int zvt_secure_soc_read(void* soc, char* buffer, int size, int* count);

/* Like zvt_secure_soc_read, but leaves the bytes for the next read. */
ZVTSSL_API int zvt_secure_soc_peek(void* soc, char* buffer, int size, int* count);

/* Sends length bytes and stores in *written how many were taken. With ZVT_USE_IO_EVENTS on, one call takes at most ZVT_MTU bytes, and
 * answers ZVT_INVALID_BUFFER_SIZE to more. One thread may write while another reads.
 *
 * The answers mean the same in all versions:
 *   0                        These bytes, and all before them, have been handed to the transport.
 *   ZVT_EVENT_IO_WANT_WRITE  The library has taken the bytes. Do not pass them again, or they are sent twice. Finish with a write of
 *                            length 0. Its *written is the length of all writes that have answered this event since the last 0.
 *   ZVT_WOULD_BLOCK          Events are off, and the descriptor takes no more bytes for now, or a signal came. (That is a signal whose
 *                            handler lacks SA_RESTART, or any signal if the descriptor has SO_RCVTIMEO or SO_SNDTIMEO.) Repeat the call
 *                            with the same data. You may append more: the library goes on after what it has taken. Other data is answered
 *                            with ZVT_INVALID_PARAMETER, and nothing is sent. With ZVT_USE_KALDO_DEFAULT_IO_CALLBACKS, the write goes on
 *                            waiting instead.
 *   ZVT_EVENT_IO_WANT_READ   Nothing was taken. Read, then write again: data of the peer may stand in the way of a handshake. A write of
 *                            length 0 also answers this, while the data that the library has taken waits for the end of a handshake.
 *   ZVT_ERROR_IO             The transport has failed, or the time is up. Any part of the bytes may still arrive. Later writes answer
 *                            ZVT_INVALID_STATE. Reads still bring what the peer has sent, such as the alert that tells why. There is no
 *                            SIGPIPE.
 * Before TLS 1.3, a write of length 0 answers ZVT_INVALID_BUFFER_SIZE when there is nothing to finish or events are off.
 *
 * During a renegotiation, few peers accept data, so a write finishes the handshake first. Without events, or when you repeat it before you
 * read, the write keeps what the peer sends meanwhile for the next reads, even if it fails. So ask how many bytes wait inside the library,
 * with a read into a null buffer, before you wait for the descriptor. A client keeps 16 MiB, a server 256 KiB. If more is in the way, the
 * answer is ZVT_EVENT_IO_WANT_READ: read, then repeat the write. */
ZVTSSL_API int zvt_secure_soc_write(void* soc, const char* buffer, int length, int* written);

/* Runs one of the ZVT_SOC_ operations below on an established connection. ZVT_SOC_VALIDATE_OWN_CERT needs no handshake, not even a
 * descriptor.
 *
 * An operation that sends answers 0 when its bytes have been handed to the transport. Until then it answers an event, or ZVT_WOULD_BLOCK
 * where events are off. Call it again until it answers 0. This never starts a second operation, even if a read or write has finished the
 * first one meanwhile. You may go on reading and writing. You may also start another operation at once: it runs after the first. If it
 * sends too, it is the one to repeat.
 *
 * While another thread writes, an operation is sent after the record that is under way, and ZVT_SOC_SHUTDOWN after the whole write,
 * including its repetitions. Neither call waits for the write.
 *
 * A client's renegotiation is done when its handshake is, a server's when the request is sent. If a renegotiation is already under way,
 * the operation joins it. It answers ZVT_EVENT_IO_WANT_READ, even without events, when you have to read first: the peer's data is in the
 * way, or another thread is reading. After ZVT_SOC_SHUTDOWN, no handshake goes on, and a client's new hello ends a read with
 * ZVT_ERROR_BAD_MESSAGE. */
ZVTSSL_API int zvt_secure_soc_misc(void* soc, int operation);
/* A peer that shows no certificate in a full renegotiation has none afterwards. ZVT_SOC_RENEGOTIATE_NEW does not join a resumption that
 * is under way: a full handshake follows it. A server asks for that handshake in the read that completes the resumption. */
#define ZVT_SOC_USE_SECOND_KEY 98 /* use the key labelled "second" as own key; if there is none: ZVT_ERROR_BAD_KEYFILE_LABEL, and no change */
/* If pass-through has let a peer in and you refuse it yourself, call ZVT_SOC_INVALIDATE_SESSION and issue no tickets: a resumed
 * connection has no chain to look at. After that or ZVT_SOC_FORGET_SESSION, a TLS 1.3 client keeps no further tickets, and
 * ZVT_SOC_SEND_TICKET answers ZVT_INVALID_SESSION. Tickets that a server has issued before stay valid, unless they only name a session in
 * its cache (ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY). */
#define ZVT_SOC_INVALIDATE_SESSION 99 /* this session will not be resumed */
/* On a server, ZVT_SOC_RENEGOTIATE and ZVT_SOC_RENEGOTIATE_NEW only send a request. The client may ignore it and go on with the old keys
 * and identity. */
#define ZVT_SOC_RENEGOTIATE 100    /* new handshake; TLS 1.3: new keys */
#define ZVT_SOC_FORGET_SESSION 101 /* take the session out of the cache */
/* 0 means that the transport has all that you wrote, followed by the closing alert. A read may have sent that alert already, in answer to
 * the peer's. If the call fails, the peer may not get everything.
 *
 * If you give up a write that has answered ZVT_WOULD_BLOCK, close the connection without ZVT_SOC_SHUTDOWN. Otherwise the peer takes the
 * part that it got for the whole.
 *
 * If another thread has left such a write unfinished, the answer is ZVT_WOULD_BLOCK for as long as the socket takes no bytes. Once it takes
 * bytes again, that thread has one second to go on with its write. If it does not, the answer is ZVT_ERROR_IO, and no alert is sent. You
 * may still repeat the write and this call. */
#define ZVT_SOC_SHUTDOWN 102        /* send the closing alert; reading stays possible */
#define ZVT_SOC_RENEGOTIATE_NEW 103 /* new handshake with a new session; TLS 1.3: new keys */
#define ZVT_SOC_SEND_TICKET 104     /* TLS 1.3 server: send a session ticket */
/* ZVT_SOC_REQUEST_CERTIFICATE: 0 means "sent" and proves nothing, since the client may ignore the request and send data. Its answer is
 * processed inside a read. An empty answer leaves the former certificate in place. Another certificate replaces it, despite
 * ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK. ZVT_PEER_CERT_READY_CALLBACK tells you when the client has answered with a proof.
 *
 * ZVT_SOC_VALIDATE_OWN_CERT also calls ZVT_CERT_VALIDATION_CALLBACK, which cannot tell your own chain from a peer's. It does not object to
 * some keys that cannot be used: those of Ed25519 and Ed448, and RSA keys that are shorter than ZVT_MIN_RSA_KEY_SIZE. It answers
 * ZVT_ERROR_BAD_DATE for an expired authority too, even if peers know another certificate of that authority and would go on. With OCSP or
 * lists on, it also checks your own chain for revocation, and waits for that. It then answers ZVT_ERROR_CERT_VALIDATION if there is no
 * usable answer, even though handshakes would succeed. */
#define ZVT_SOC_REQUEST_CERTIFICATE 105 /* TLS 1.3 server: ask for a client certificate now */
#define ZVT_SOC_IS_SESSION_CACHED 106   /* 0, or ZVT_INVALID_SESSION */
#define ZVT_SOC_VALIDATE_OWN_CERT 107   /* check the certificate of the connection's key label, for the connection's own role */
#define ZVT_SOC_UNEXPECTED_FAILURE 108  /* makes a failure report, to test how reports are handled */

/* Closes the connection and sets *soc to null. The descriptor stays open: it is yours to close, after this call. Data that still waits in
 * the library is dropped, and no closing alert is sent: call ZVT_SOC_SHUTDOWN first.
 *
 * In TLS 1.3, the close makes up for two common omissions, unless you have I/O functions of your own. Do not count on either:
 *   - It sends this side's closing alert if a read has met the peer's, no write is left half-way, and the descriptor takes the alert at
 *     once.
 *   - A client's close takes unread records out of the socket, most of which are tickets. Left there, they make the system break the
 *     connection off when you close the descriptor, and the server may lose what you sent last. Records that come later still do that. To
 *     be safe, read until the server closes. And close a handle before you start another connection on the same socket.
 *
 * After ZVT_ERROR_SOCKET_CLOSED, call ZVT_SOC_SHUTDOWN yourself if you have I/O functions of your own, close the descriptor first, have
 * forked since your last write, or go on using the socket. Otherwise no closing alert leaves, or it lands in the data that follows. If you
 * break off an answer on purpose, call shutdown(2) on the descriptor first. Otherwise the peer may take a part for the whole.
 *
 * The call waits until no other thread is inside the connection. With ZVT_CLOSELOCK_TIMEOUT it may answer ZVT_ERROR_TIMEOUT instead: the
 * handle stays valid, and you can call again. While it waits without limit, the other threads leave with ZVT_INVALID_HANDLE as soon as
 * their callback returns. Only a write goes on for as long as the transport takes its bytes.
 *
 * Inside the connection's own I/O or would-block callback, the call answers ZVT_INVALID_STATE and closes nothing. It does the same in the
 * connection's other callbacks while another thread waits for the descriptor. */
ZVTSSL_API int zvt_secure_soc_close(void** soc);

/* ---- Attributes: handle is an environment before its init, or a connection before its init ---- */

/* Stores length bytes. With length 0, buffer is a text that ends with a NUL. The bytes are copied. */
ZVTSSL_API int zvt_attribute_set_buffer(void* handle, int id, const char* buffer, int length);

/* Stores the address of the value in *buffer, and its length in *length. The bytes belong to the library. Copy what you need: the next
 * call for this attribute and handle may replace them, even one on another thread. Threads that read the same attribute of an environment
 * must take turns, and copy the value before the next one reads. */
ZVTSSL_API int zvt_attribute_get_buffer(void* handle, int id, const char** buffer, int* length);

ZVTSSL_API int zvt_attribute_set_enum(void* handle, int id, int value);
ZVTSSL_API int zvt_attribute_get_enum(void* handle, int id, int* value);
ZVTSSL_API int zvt_attribute_set_numeric_value(void* handle, int id, int value);
ZVTSSL_API int zvt_attribute_get_numeric_value(void* handle, int id, int* value);

/* Installs your functions. callbackRecord is the address of a record, or the function itself: see the callbacks section. */
ZVTSSL_API int zvt_attribute_set_callback(void* handle, int id, void* callbackRecord);

/* Describes the peer's certificate or your own: stores an array of items in *elements and their number in *count. The array belongs to
 * the library and lives as long as the handle. *elements is null when there is no certificate. */
ZVTSSL_API int zvt_attribute_get_cert_info(void* handle, int id, cms_cert_data_elem_t** elements, int* count);
#define ZVT_CERT_INFO_PEER 700  /* connections only */
#define ZVT_CERT_INFO_LOCAL 701 /* the connection's own key, or the one of the environment's label */

/* For use inside the client-certificate callback: stores an ssl_strList* in *result, which belongs to the library. A server that names no
 * authorities accepts any key. Both lists are empty then. */
ZVTSSL_API int zvt_attribute_get_data(void* soc, int id, void** result);
#define ZVT_DATA_ACCEPTABLE_KEY_LABELS 720 /* own keys that the server would accept */
#define ZVT_DATA_ACCEPTABLE_CA_NAMES 721   /* certificate authorities that the server named */

/* ---- Certificates and keys ---- */

/* Describes the certificate of an own key, as zvt_attribute_get_cert_info does. An empty label means the default key. The array belongs
 * to the library. ZVT_ERROR_CERT_VALIDATION means that the key is there, but its chain is missing or not valid. For an expired
 * certificate the answer is 0. */
ZVTSSL_API int zvt_get_cert_by_label(void* handle, const char* label, cms_cert_data_elem_t** elements, int* count);

/* Checks the path of a chain, and its revocation if OCSP or lists are on. buffer holds certificates in DER, each after its length in three
 * bytes, with the peer's own first. It may also hold a single certificate in DER. A handshake checks more: this function ignores
 * ZVT_MIN_RSA_KEY_SIZE, ZVT_VALIDATION_MAX_CHAIN_LEN, the lists of signatures, ZVT_STRICT_EE_KEYUSAGE_CHECK and
 * ZVT_CHECK_PEER_CERT_CHAIN. */
ZVTSSL_API int zvt_validate_certificate_chain(void* soc, const void* buffer, int length);

/* Answers why the library refused the connection's last chain; this is not a result code. 0 does not prove that the chain was good: it is
 * also the answer when nothing was checked, as with pass-through, and after your own callback has refused the chain. */
ZVTSSL_API int zvt_get_last_validation_error(void* soc);

/* Answers 0 when this is the password of the key store that the key came from, else ZVT_ERROR_BAD_KEYFILE_PASSWORD or another code. */
ZVTSSL_API int zvt_validate_password(void* handle, const char* label, const char* password);

/* ---- Texts and tracing ---- */

#define ZVTSSL_FILE_VERSION "1.0.0.0"
extern ZVTSSL_API const char zvtssl_SCCSInfo[]; /* lines of "name: value", among them the version of the library in use */
extern ZVTSSL_API const char zvtssl_Copyright[];

/* The name of a result code ("ZVT_INVALID_HANDLE"), and what it means. The texts are constant. Both functions work at any time. */
ZVTSSL_API const char* zvt_strerror(int code);
ZVTSSL_API const char* zvt_msgerror(int code);

/* Starts writing the trace to a file. The masks choose what is written; ~0u is everything. With a null file name, the call only changes
 * the masks, and answers 0. A named pipe needs a reader. If the disk is full, records are lost, and nothing tells you. These three
 * functions answer a ZVT_TRACE_ code below, or a result code. */
ZVTSSL_API int zvt_start_trace(const char* fileName, unsigned components, unsigned levels);

/* The same, but starts a new file after fileSize bytes (0: never), and keeps fileCount files. option is 0. */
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
#define ZVT_ERROR_SOCKET_CLOSED 420 /* the peer closed it or sent a fatal alert, or the stream was cut */
#define ZVT_ERROR_SSL_CLOSED 503    /* this side closed it for sending */
#define ZVT_ERROR_IO 406
#define ZVT_ERROR_TIMEOUT 302
#define ZVT_ERROR_OTHER_FATAL_ALERT 446

/* ---- The peers found no common ground ---- */
#define ZVT_ERROR_NO_CIPHERS 402
#define ZVT_ERROR_UNSUPPORTED 412 /* from a TLS 1.3 server, mostly: no group or signature scheme in common; elsewhere: not possible here */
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
#define ZVTVAL_ERROR_INCORRECT_CURVE 575072 /* before TLS 1.3, a certificate's signature too: see ZVT_ALLOW_RSASSAPSS_CERTIFICATES */
#define ZVTVAL_ERROR_INCORRECT_KEYSIZE 575073
#define ZVTVAL_ERROR_INCORRECT_SIGALG 575074

/* ====================================================================================================================
 * Attributes
 *
 * An attribute's number tells its kind: 200 to 299 and 2000 to 2099 are buffers, 300 to 399 are numbers, 400 to 499 and 4000 to 4099 are
 * enums.
 *
 * The comment of each attribute begins with the handle that takes it:
 *   environment, connection  The other handle answers ZVT_ATTRIBUTE_INVALID_ID.
 *   both                     A connection starts with its environment's value.
 *   read-only, write-only    There is no setter, or no getter.
 * A default of "on" or "off" marks a switch, which takes ZVT_TRUE and ZVT_FALSE. If the default is a name, the attribute takes the values
 * of that name's group: see the section of values. Buffers are texts, and empty at first, unless the comment says otherwise.
 * ================================================================================================================== */

/* ---- The connection ---- */
/* Set TCP_NODELAY at both ends. Otherwise the first answer of a TLS 1.3 connection may come 40 ms late. */
#define ZVT_FD 300        /* connection; default 0: the socket's descriptor */
#define ZVT_USER_DATA 200 /* connection; bytes, which you may set at any time: callbacks get the address of a copy as userData */
/* Set it with a length above 0. Its getter does not change *length. For any handle but an environment, it answers 0 and stores nothing. */
#define ZVT_USER_ENVPTR 246 /* environment; a pointer of the application: it is kept, not the bytes behind it */
/* This does not limit a blocking descriptor: that one waits for ever, unless it has an SO_RCVTIMEO. */
#define ZVT_SKIO_TIMEOUT 310      /* both; ms, 0 or more, default 0: how long to wait for a non-blocking descriptor; not with TLS 1.3 on */
#define ZVT_CLOSELOCK_TIMEOUT 331 /* environment; ms, default 0: how long a close waits for other threads; 0 no limit, -1 not at all */
#define ZVT_USE_IO_EVENTS 473     /* environment; default off: a blocked read or write answers an event */
/* Non-blocking descriptors need this switch. With it, a client silently ignores a server's request to renegotiate: see "Renegotiation". */
#define ZVT_USE_IO_EVENTS_HANDSHAKE 494         /* environment; default off: the same for handshakes; switches the one above on too */
#define ZVT_USE_SOC_MUTEX 424                   /* environment; default ZVT_USE_SOC_MUTEX_ON: connections have a lock, which threads need */
#define ZVT_USE_SESSION_PROTECTION_IO 425       /* both; default ZVT_USE_SESSION_PROTECTION_IO_ON: that lock is free during socket calls */
#define ZVT_USE_KALDO_DEFAULT_IO_CALLBACKS 4041 /* both; default off: installs I/O functions that wait up to 90 s; off does not remove them */
#define ZVT_ALERTSPECIFIC_ERROR 467             /* environment; default off: a peer's fatal alert has its own code, not ZVT_ERROR_SOCKET_CLOSED */
#define ZVT_ENVIRONMENT_CLOSE_OPTIONS 411       /* environment; default ZVT_NORMAL_ENVIRONMENT_CLOSE: see zvt_environment_close */

/* ---- Role and authentication ---- */
#define ZVT_SESSION_TYPE 402     /* both; default ZVT_CLIENT_SESSION: client or server, and what a server asks of its clients */
#define ZVT_CLIENT_AUTH_TYPE 401 /* environment; default ZVT_CLIENT_AUTH_FULL: whether a server checks the chains of clients */
/* The environment variable of the same name can switch the check off from outside. So set ZVT_SERVER_AUTH_FULL in every client. */
#define ZVT_SERVER_AUTH_TYPE 410                     /* environment; default ZVT_SERVER_AUTH_FULL: whether a client checks the server's chain */
#define ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE 4035 /* both; default off: a TLS 1.3 client allows ZVT_SOC_REQUEST_CERTIFICATE */
#define ZVT_CLIENT_DEFAULT_CERT_ENABLE 4056          /* both; default off: a client with no label and no default key uses a token's only key */
#define ZVT_CERTREQ_DNLIST_ENABLE 457                /* environment; default on: a server that asks for a certificate names its authorities */
#define ZVT_CERTIFICATEMESSAGE_NOROOT 462            /* both; default off: this side's chain is sent without its root */
/* If this is on, a server that requires a client certificate also resumes sessions that have none. */
#define ZVT_ALLOW_UNAUTHENTICATED_RESUME 423 /* environment; default ZVT_ALLOW_UNAUTHENTICATED_RESUME_OFF */

/* ---- SSL 2.0 ----
 *
 * SSL 2.0 is broken by design. It is spoken only if ZVT_V2_CIPHER_SPECS names a cipher, and by default it names none. That list has a
 * digit for each cipher: 1 RC4, 3 RC2, 2 and 4 the same with 40 secret bits, 6 DES, 7 triple DES.
 *
 * A key that serves SSL 2.0 endangers every connection made with that key, in any version and by any program. An attacker on the path can
 * force two ends that allow SSL 2.0 to use it, and can cut its data short.
 *  - Its handshake needs a descriptor that waits: a blocking one, ZVT_SKIO_TIMEOUT or a would-block callback. Reads and writes do not
 *    need that.
 *  - TLS 1.3 and FIPS mode rule it out. On a client, so do TLS 1.2, any hello extension, and ZVT_SSLV2HELLO_ENABLE off.
 *  - Keys are RSA. A certificate comes without its chain, so the key store must hold every authority above the peer's certificate.
 *  - There is no peek, no read with a null buffer, no renegotiation and no ZVT_SOC_SHUTDOWN. A read answers ZVT_ERROR_IO both when the
 *    peer closes and when the connection is cut. */

/* ---- Protocol versions ----
 *
 * By default, an environment speaks SSL 3.0, TLS 1.0 and TLS 1.1. Switching TLS 1.2 on does not switch them off. A version without a
 * cipher suite is not spoken. With TLS 1.3 on, neither version of SSL is spoken. */
#define ZVT_PROTOCOL_SSLV2 403              /* both; default ZVT_PROTOCOL_SSLV2_ON: SSL 2.0, which has no cipher until one is named */
#define ZVT_PROTOCOL_SSLV3 404              /* both; default ZVT_PROTOCOL_SSLV3_ON: SSL 3.0 */
#define ZVT_PROTOCOL_TLSV1 407              /* both; default ZVT_PROTOCOL_TLSV1_ON: an older name for the next one */
#define ZVT_PROTOCOL_TLSV10 436             /* both; default on: TLS 1.0 */
#define ZVT_PROTOCOL_TLSV11 437             /* both; default on: TLS 1.1 */
#define ZVT_PROTOCOL_TLSV12 438             /* both; default off: TLS 1.2 */
#define ZVT_PROTOCOL_TLSV13 4030            /* both; default off: TLS 1.3 */
#define ZVT_PROTOCOL_DTLSV10 474            /* environment, write-only; off at first: DTLS 1.0 on, and all TLS and SSL off; see "DTLS" below */
#define ZVT_PROTOCOL_DTLSV12 475            /* environment, write-only; off at first: the same for DTLS 1.2 */
#define ZVT_SSLV2HELLO_ENABLE 439           /* environment; default on: a client opens in SSL 2.0's format, unless TLS 1.2 or an extension is on */
#define ZVT_SSLV2HELLO_SERVER_ENABLE 4011   /* environment; default on: a server accepts that, unless TLS 1.3 is on; off: only if it speaks SSL 2.0 */
#define ZVT_STRICT_CLIENT_VERSION_CHECK 468 /* environment; default off: from TLS 1.1 on, an RSA premaster must hold the version offered */
#define ZVT_FALLBACK_SCSV_CLIENT 496        /* environment; default off: a client says that it is retrying with a lower version (RFC 7507) */
#define ZVT_FALLBACK_SCSV_SERVER 495        /* environment; default off: a server that has a higher version, up to TLS 1.2, refuses such a client */
#define ZVT_TLS_EXTN_SUPPORTEDVERSION_CLIENT_ENABLE 4050 /* both; default off: a client without TLS 1.3 sends supported_versions */
#define ZVT_TLS_EXTN_SUPPORTEDVERSION_SERVER_ENABLE 4051 /* both; default on: a server without TLS 1.3 obeys that list */
#define ZVT_TLSV13_MIDDLEBOXMODE 4034 /* environment; default on: TLS 1.3 sends a session ID and ChangeCipherSpec, for old firewalls */

/* ---- What was agreed: ask after the handshake ---- */
#define ZVT_CONNECT_SEC_TYPE 208       /* connection, read-only; "TLSV13", "TLSV12", "TLSV11", "TLSV0", "SSLV3", "SSLV2", "DTLSV12", "DTLSV10" */
#define ZVT_PROTOCOL_USED 405          /* connection, read-only; the same as a ZVT_PROTOCOL_USED_ value */
#define ZVT_CONNECT_CIPHER_SPEC_EX 244 /* connection, read-only; the name of the cipher suite */
#define ZVT_CONNECT_CIPHER_SPEC 207    /* connection, read-only; the low byte of its number, two hexadecimal digits */
#define ZVT_CONNECT_COMPRESSION 247    /* connection, read-only; "NONE" or "DEFLATE" */
#define ZVT_TLS_EXTN_SUPPORTED_GROUP_USED 2009            /* connection, read-only; the group of the key exchange; "NONE" before TLS 1.3 */
#define ZVT_TLS_EXTN_PEER_SUPPORTED_GROUPS 2007           /* connection, read-only; the groups that the peer named; one NUL before TLS 1.3 */
#define ZVT_TLS_EXTN_SIG_SCHEME_USED 2012                 /* connection, read-only; what this side signed with; "NONE" before TLS 1.3 */
#define ZVT_TLS_EXTN_SIG_SCHEME_PEER_USED 2013            /* connection, read-only; the same for the peer */
#define ZVT_SSL_EXTN_SELECTED_ALPN_PROTOCOL 277           /* connection, read-only; the application protocol; null without one */
#define ZVT_SSL_EXTN_SELECTED_PROTOCOL 260                /* connection, read-only; the same through NPN */
#define ZVT_SSL_EXTN_SERVERNAME 234                       /* connection, read-only; the host name that the server acknowledged; null without one */
#define ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_NEGOTIATED 4005 /* connection, read-only; ZVT_TRUE: the extended master secret is in use */
#define ZVT_SSL_EXTN_ENCRYPTTHENMAC_NEGOTIATED 486        /* connection, read-only; ZVT_TRUE: encrypt-then-MAC is in use */
#define ZVT_SSL_EXTN_LONG_TERM_SUPPORT_NEGOTIATED 4017    /* connection, read-only; always ZVT_FALSE: that extension cannot be switched on */
#define ZVT_TLS_ALERT_VALUE_RECEIVED 353                  /* connection, read-only; the last alert received: description * 256 + level; 0 none */
#define ZVT_TLS_ALERT_VALUE 330                           /* connection, read-only; the same */
#define ZVT_TLS_ALERT_VALUE_SENT 354                      /* connection, read-only; the last alert sent, in the same form */

/* ---- Own keys, and whom to trust ----
 *
 * A key store is a PKCS#12 file or a PEM keyring. A keyring holds PRIVATE KEY, ENCRYPTED PRIVATE KEY and CERTIFICATE blocks in any order,
 * and DH PARAMETERS and PRE-SHARED KEY blocks where suites need them. Other blocks are skipped, and only the trace tells you. These
 * include "RSA PRIVATE KEY" and "EC PRIVATE KEY", which "openssl pkey" converts. To turn a PKCS#12 file into a keyring, use
 * "openssl pkcs12 -in keys.p12 -out keys.pem".
 *
 * Use RSA or EC keys. Ed25519 and Ed448 keys do not work, nor do keys whose certificate was signed by such an authority. RSA-PSS keys
 * work only in TLS 1.3.
 *
 * A key needs its certificate and those of its authorities up to the root. Its label is its friendly name, which
 * "openssl pkcs12 -export -name" sets, or else the common name of its certificate. The default key is the first one. If two keys have the
 * same label, it means the last one. So if you append a renewed key, its label selects the new one, while the old one stays the default.
 *
 * The chain that a key is shown with is chosen at init:
 *  - If an authority was renewed with the same name and key, put both of its certificates in. The one that lasts longer is shown.
 *  - A cross-signed certificate that lasts longer leads to another root. Leave it out while peers trust only the former root.
 *  - A root is preferred to its own cross-signed certificate. Leave a new root out while peers trust only the old one.
 *
 * EVERY SELF-SIGNED CERTIFICATE IN THE STORE IS TRUSTED, and nothing else is. A store with only an issuing authority refuses everybody. A
 * self-signed certificate of your own is trusted too, and so is the root that your own key needs. If that is a public root, all customers
 * of that authority pass client authentication.
 *
 * In a keyring, these lines may stand before a block. They count only if they are indented under the first:
 *
 *     Bag Attributes
 *         friendlyName: web
 *         default: yes         this is the default key
 *         trusted: no          peers are not checked against this certificate
 *
 * "trusted: no" on the root of your own key makes that key unusable. To admit only the clients of one authority, look at the root in
 * ZVT_CERT_VALIDATION_CALLBACK: with ZVT_VALIDATION_CHAIN_BUILT, it is the last certificate of the chain. */
/* A client that checks nobody and has no key needs no key store: switch ZVT_MSCAPI_ENABLE on. */
#define ZVT_KEYRING_FILE 201 /* environment; the key store's file; init needs this or the next */
#define ZVT_KEYRING_DATA 272 /* environment; a PEM keyring itself, in place of a file */
#define ZVT_KEYRING_PW 202   /* environment; the store's password. Reading it leaves a readable copy until the environment is closed */
/* Before the call, set *buffer to your own buffer and *length to its size. Afterwards, *length is the length of the password, which gets
 * no NUL. If there is no password, as after init, the call answers 0 and changes neither. */
#define ZVT_KEYRING_PW_EX 288 /* environment, read-only; copies the password out, and keeps no copy */
/* The file must belong to this user or to root. Its group may read it. Nobody else may read it, and only its owner may write to it. */
#define ZVT_KEYRING_STASH_FILE 204 /* environment; a file with the password on its first line, used when none is set */
/* The store must also hold the authorities of a client's key, up to the root. Without them, the client sends no certificate. */
#define ZVT_KEYRING_LABEL 203 /* both; which key to use; empty: the default key, in a client too */
/* Separate labels by commas or blanks. Each call appends to the list, and "NONE" empties it.
 *
 * A server's list overrides ZVT_KEYRING_LABEL, even one that is set on a connection: to use that one, first set this list to "NONE" on the
 * connection. Labels without a key are skipped. But if the first label has none, a server's handshakes fail with
 * ZVT_ERROR_BAD_KEYFILE_LABEL. A client shows the first key, whatever the server accepts, unless ZVT_CLIENT_CERT_CALLBACK chooses another.
 * See also ZVT_PQCDEMO_ENABLE. */
#define ZVT_KEYRING_LABEL_EX 263            /* both; several keys, of which a server uses the one that suits the client */
#define ZVT_FILTER_BY_EXTENDEDKEYUSAGE 2015 /* both; "serverAuth" and the like, or OIDs: of keys with the same label, prefer one that has all */
#define ZVT_STRICT_KEYFILE_ERRORS 476       /* environment; default off: a bad stash file and a wrong PKCS#12 password get exact codes */
#define ZVT_CERT_PENDING_EXPIRY_DAYS 338    /* both; days, 1 or more, default 30: how early ZVT_CERT_PENDING_EXPIRY_CALLBACK warns */
#define ZVT_SSL_DH_PARAMS_LABEL 285         /* environment, write-only; the DH PARAMETERS for a server's DHE suites; empty: the unnamed ones */
#define ZVT_SSL_DH_PARAMS_MINIMUM_BITS 342  /* environment; 1024 or more, default 2048: the smallest DHE prime, own or a server's */
#define ZVT_SSL_DH_PARAMS_EPHEMERAL 4009    /* environment, write-only; off at first: init provides parameters of that size itself */
#define ZVT_SSL_DSS_PARAMS_LABEL 286        /* environment, write-only; no effect: DSA PARAMETERS are read, but no suite uses them */
#define ZVT_SSL_PRE_SHARED_KEY_LABEL 287    /* environment, write-only; the PRE-SHARED KEY for PSK suites, of 16 bytes or more */

/* ---- Who the peer must be ----
 *
 * No handshake fails over a name. Set the names that you expect, and compare ZVT_HOST_MATCHED_ID with them after the handshake.
 *
 * The names are looked up among the certificate's alternative names, or in its common name if it has no alternative names at all. Case
 * does not matter, nor does the scheme of a URI.
 *  - A star in the certificate stands for any part of the first label, however short the rest is: "*.com" matches bank.com. It never
 *    stands for text with an "@", a "=" or a blank, since those name persons.
 *  - A host matches only within the DNS name constraints of the certificate's path.
 *  - No wildcard matches an IP address.
 *
 * A pin restricts nothing: other chains still match by their names. And a pinned chain is reported under the name of its pin, even if you
 * did not ask for that name. */
#define ZVT_HOST_URI_REFID 255      /* both, write-only; a name that the peer may have; each call adds one, "NONE" removes all */
#define ZVT_HOST_MATCHED_ID 256     /* connection, read-only; the name that matches, in a resumed session too; empty: none */
#define ZVT_HOST_PIN_URI_REFID 257  /* both, write-only; the name for the chain that you set next; "NONE" removes all pins */
#define ZVT_HOST_PIN_CERT_CHAIN 258 /* both, write-only; that chain, as ZVT_PEER_CERT_CHAIN gives it */
#define ZVT_PEER_CERT_CHAIN 239     /* connection, read-only; each certificate in DER, after its length in three bytes */

/* ---- Server names (SNI) ---- */
#define ZVT_SSL_EXTN_SERVERNAME_REQUEST 230 /* both; client: the host to ask for, its NUL counted. On a server's connection: the host asked for */
#define ZVT_SSL_EXTN_SERVERNAME_CRITICAL_REQUEST 231  /* both, write-only; the same, and the server must acknowledge it */
#define ZVT_SSL_EXTN_SERVERNAME_REQUEST_ONRESUME 4020 /* both; default on: before TLS 1.3, a client that resumes asks again */
/* Each call adds one entry, and "NONE" removes all. Neither list refuses a client that names no host: it gets the default key.
 *
 * A host's name must match as a whole. Case does not matter, and a star is not a wildcard. If one of a host's keys is missing or has
 * expired, nobody can connect to that host. If you replace a host's certificate, its sessions go on. To end them, change the ticket key
 * too, and empty your own cache.
 *
 * In TLS 1.3, a list switches ZVT_KEYRING_LABEL_EX off for clients that name no host on it. They get the key of ZVT_KEYRING_LABEL. That
 * is the first of the several keys, unless you set it after them. */
#define ZVT_SSL_EXTN_SERVERNAME_LIST 232          /* both, write-only; server: host name, NUL, key label, NUL */
#define ZVT_SSL_EXTN_SERVERNAME_CRITICAL_LIST 233 /* both, write-only; the same, but other names are refused; the last call decides */

/* ---- Application protocols ----
 *
 * Names, separated by commas, the best first. There are seven: h2, stun.nat-discovery, stun.turn, http/1.1, spdy/1, spdy/2 and spdy/3.
 * For any other name, such as h3 or imap, the answer is ZVT_INVALID_PARAMETER. */
#define ZVT_SSL_EXTN_ALPN 276 /* both; ALPN. A server with a list refuses clients that offer only others: ZVT_ERROR_BAD_MESSAGE */
#define ZVT_SSL_EXTN_NEXT_PROTOCOL_NEGOTIATION 259 /* both; NPN, before TLS 1.3; only the last four names */

/* ---- Cipher suites ----
 *
 * Each version has its own list: read it to see the default. An empty text or "NONE" empties the list, which switches the version off.
 * The modes below replace all these lists.
 *
 * A server takes the first suite of its own list that the client offers too. The default lists before TLS 1.3 start with RSA key
 * transport and contain triple DES. Name ECDHE suites if recorded connections must stay secret even after the server's key becomes known.
 *
 * If a server's certificate is only for digital signatures, the server skips RSA key transport, unless the client offers nothing else. It
 * keeps the cipher that it would have taken, if the client offers that cipher with another key exchange.
 *
 * A CLIENT'S HELLO JOINS THE LISTS OF ALL ITS VERSIONS, and a server of TLS 1.2 may choose from all of them. If its choice is not on the
 * client's list for TLS 1.2, the client ends the handshake with ZVT_ERROR_BAD_PEER. So if you narrow that list, switch the older versions
 * off, or narrow all lists with ZVT_TLSV12_TLSV11_TLSV10_CIPHER_SPECS.
 *
 * With TLS 1.3 on, a connection drops weak suites, such as RC4, DES and the export ones, from every list. */
#define ZVT_TLSV13_CIPHER_SPECS_EX 2008 /* both; names, separated by commas, for TLS 1.3; at first AES-GCM and ChaCha20 */
#define ZVT_TLSV12_CIPHER_SPECS_EX 243  /* both; names for TLS 1.2; at first RSA, then ECDHE, with AES-GCM and CBC */
#define ZVT_TLSV11_CIPHER_SPECS_EX 242  /* both; names for TLS 1.1; at first RSA with AES-CBC and triple DES, as the next two */
#define ZVT_TLSV10_CIPHER_SPECS_EX 241  /* both; names for TLS 1.0 */
#define ZVT_V3_CIPHER_SPECS_EX 240      /* both; names for SSL 3.0 */
#define ZVT_DTLSV12_CIPHER_SPECS_EX 262 /* both; names for DTLS 1.2; at first those of TLS 1.2 */
#define ZVT_DTLSV10_CIPHER_SPECS_EX 261 /* both; names for DTLS 1.0; at first those of TLS 1.1 */
/* Each version takes the names that it knows. All others, even "default", are dropped, and the call still answers 0. */
#define ZVT_TLSV12_TLSV11_TLSV10_CIPHER_SPECS 278 /* both, write-only; names for SSL 3.0 to TLS 1.2 at once */
#define ZVT_TLS12_TLS11_TLS10_CIPHER_SPECS 265    /* both, write-only; the same */
#define ZVT_DTLSV12_DTLSV10_CIPHER_SPECS 279      /* both, write-only; names for both versions of DTLS at once */
#define ZVT_DTLS12_DTLS10_CIPHER_SPECS 266        /* both, write-only; the same */
/* The same lists as codes: two hexadecimal digits for each suite, with nothing between them. Suites with longer numbers, like C02F, have
 * no code. */
#define ZVT_TLSV12_CIPHER_SPECS 238     /* both; default "9C9D3C3D2F350A": codes for TLS 1.2 */
#define ZVT_TLSV11_CIPHER_SPECS 237     /* both; default "2F350A": codes for TLS 1.1 */
#define ZVT_TLSV10_CIPHER_SPECS 236     /* both; default "2F350A": codes for TLS 1.0 */
#define ZVT_TLSV2_CIPHER_SPECS 229      /* both; an older name of ZVT_TLSV12_CIPHER_SPECS */
#define ZVT_TLSV1_CIPHER_SPECS 228      /* both; an older name of ZVT_TLSV11_CIPHER_SPECS */
#define ZVT_TLSV0_CIPHER_SPECS 227      /* both; an older name of ZVT_TLSV10_CIPHER_SPECS */
#define ZVT_TLS_CIPHER_SPECS 218        /* both; another older name of ZVT_TLSV10_CIPHER_SPECS */
#define ZVT_V3_CIPHER_SPECS 206         /* both; default "2F350A": codes for SSL 3.0 */
#define ZVT_V2_CIPHER_SPECS 205         /* both; default "": codes for SSL 2.0, one digit each: see "SSL 2.0" above */
#define ZVT_ALLOWED_TLSV13_CIPHERS 299  /* environment, read-only; the names to choose from for TLS 1.3 */
#define ZVT_ALLOWED_TLSV12_CIPHERS 295  /* environment, read-only; for TLS 1.2. This list and those below include broken suites */
#define ZVT_ALLOWED_TLSV11_CIPHERS 294  /* environment, read-only; for TLS 1.1 */
#define ZVT_ALLOWED_TLSV10_CIPHERS 293  /* environment, read-only; for TLS 1.0 */
#define ZVT_ALLOWED_SSLV3_CIPHERS 292   /* environment, read-only; for SSL 3.0 */
#define ZVT_ALLOWED_SSLV2_CIPHERS 291   /* environment, read-only; for SSL 2.0 */
#define ZVT_ALLOWED_DTLSV12_CIPHERS 297 /* environment, read-only; for DTLS 1.2 */
#define ZVT_ALLOWED_DTLSV10_CIPHERS 296 /* environment, read-only; for DTLS 1.0 */

/* ---- Signatures: names, separated by commas ----
 *
 * THE LISTS THAT YOU OFFER BIND THE PEER: ZVT_SSL_EXTN_SIGALG, ZVT_TLS_EXTN_SIG_SCHEME and ZVT_TLS_EXTN_SIG_SCHEME_CERT. The lists that
 * end in _ALLOWED only limit what this side signs with, and which certificates it shows. To a peer with a single list for both, it shows
 * what ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED or ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED allows.
 *
 * In TLS 1.3, ZVT_STRICT_SIGALG applies your lists to the peer's whole chain too, and so keeps SHA-1 out of it. No list applies to the
 * signature of a root on itself, which proves nothing. */
/* Empty, the list stands for RSA and ECDSA with SHA-2 and SHA-1. If you set it, it also applies to certificates in older versions, and
 * the init switches TLS 1.2 on: see "Modes". With TLS 1.2 on, MD5 is refused in older versions too, unless the list names it. */
#define ZVT_SSL_EXTN_SIGALG 245            /* environment; default "": offered in TLS 1.2 */
#define ZVT_SSL_EXTN_SIGALG_ALLOWED 284    /* environment; own signatures in TLS 1.2; at first that same set */
#define ZVT_SSL_EXTN_SIGALG_SELECT_ALL 483 /* environment, write-only; ZVT_TRUE fills the offered list with that set, ZVT_FALSE empties it */
#define ZVT_ALLOWED_SIGALG 2010            /* environment, read-only; the names to choose from for these lists */
#define ZVT_STRICT_SIGALG 466              /* environment; default off: your whole chain must suit the peer's list, not just its first certificate */
#define ZVT_TLS_EXTN_SIG_SCHEME 2001       /* environment; offered in TLS 1.3; at first RSA, RSA-PSS and ECDSA with SHA-256 to SHA-512 */
#define ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED 2002      /* environment; own signatures in TLS 1.3; at first the same */
#define ZVT_TLS_EXTN_SIG_SCHEME_CERT 2003         /* environment; default "": offered for certificates; empty: as for the handshake */
#define ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED 2004 /* environment; signatures on own certificates; at first as for own signatures */
/* ZVT_TRUE fills the list of that name with all schemes, including those with SHA-1. */
#define ZVT_TLS_EXTN_SIG_SCHEME_SELECT_ALL 4025              /* environment, write-only; ZVT_FALSE: back to the default */
#define ZVT_TLS_EXTN_SIG_SCHEME_ALLOWED_SELECT_ALL 4026      /* environment, write-only; ZVT_FALSE: back to the default */
#define ZVT_TLS_EXTN_SIG_SCHEME_CERT_SELECT_ALL 4027         /* environment, write-only; ZVT_FALSE: empty */
#define ZVT_TLS_EXTN_SIG_SCHEME_CERT_ALLOWED_SELECT_ALL 4028 /* environment, write-only; ZVT_FALSE: back to the default */
#define ZVT_ALLOWED_SIG_SCHEME 2011                          /* environment, read-only; the names to choose from for TLS 1.3 */

/* ---- Groups and key sizes ----
 *
 * The two lists have no effect unless TLS 1.3 is on. They take names, separated by commas: ZVT_TLS_SUPPORTED_GROUP_ followed by
 * ECDHE_X25519, ECDHE_SECP256R1, ECDHE_SECP384R1, ECDHE_SECP521R1 or ECDHE_X448. All five are the default of both. The init drops
 * FFDHE2048 to FFDHE8192. */
#define ZVT_TLS_EXTN_SUPPORTED_GROUPS 2005         /* environment; the groups that a client offers */
#define ZVT_TLS_EXTN_SUPPORTED_GROUPS_ALLOWED 2006 /* environment; the groups that a server accepts */
#define ZVT_TLS_EXTN_SEND_EMPTY_KEY_SHARE 4031     /* both; default off: a TLS 1.3 client lets the server choose first, which takes a round trip */
#define ZVT_TLSV12_SAFE_CURVES_ENABLE 4046         /* both; default off: TLS 1.2 may use X25519 and X448 even without TLS 1.3 */
/* The limit applies to each RSA or RSA-PSS key that the peer sends or has on its path below the trusted root. IT APPLIES TO YOUR OWN CHAIN
 * TOO: if a key there is shorter, every handshake that shows it fails. Until you set the limit, it is 2048 bits while TLS 1.3 is on. A
 * peer's RSA key of more than 8,192 bits is always refused. */
#define ZVT_MIN_RSA_KEY_SIZE 335 /* environment; bits, 0 or more, default 0: the smallest RSA key of a peer */

/* ---- Sessions and tickets ----
 *
 * A resumed session is not judged again: no chain is checked, and ZVT_CERT_VALIDATION_CALLBACK is not called. So environments that share
 * a ticket key, or a cache of the application, accept each other's clients. Share only among environments that judge clients alike.
 *
 * ZVT_V3_SIDCACHE_SIZE is rounded down to a power of two. Half of that is for sessions that keep coming back: 512 keeps 256 new ones, and
 * so does 1000.
 *
 * A client that keeps its sessions through ZVT_SID_CACHE_CALLBACK resumes none that came with a ticket.
 *
 * In TLS 1.3, a client collects the tickets of a session until they are together larger than ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE, and
 * ignores newer ones. If a server accepts each ticket only once, the client resumes every second time. With
 * ZVT_SSL_EXTN_SESSIONTICKET_NOREUSE on in the client, it resumes every time.
 *
 * Before TLS 1.3, a server with tickets issues a new one in each resumption. nginx, as a proxy in front of such a server, then resumes
 * only every second time. It resumes every time if the server has a cache and no tickets. */
#define ZVT_PEER_ID 217            /* connection; up to 16 bytes for the server, and the user if there are several: a client needs it to resume */
#define ZVT_SID_VALUE 212          /* connection, read-only; the session ID in Base64 */
#define ZVT_SID_FIRST 406          /* connection, read-only; ZVT_SID_IS_FIRST after a full handshake, else ZVT_SID_NOT_FIRST */
#define ZVT_V2_SESSION_TIMEOUT 301 /* environment; seconds, 0 to 100, default 100: how long a session of SSL 2.0 lasts */
/* The time counts from the full handshake, for tickets too. A session ends earlier if the peer's certificate does. 0 means no cache, and
 * a day for tickets. */
#define ZVT_V3_SESSION_TIMEOUT 302 /* environment; seconds, 0 to 86400, default 86400: how long any later session lasts */
#define ZVT_V2_SIDCACHE_SIZE 304   /* environment; 0 to 2047, default 256: how many sessions of SSL 2.0 are kept */
#define ZVT_V3_SIDCACHE_SIZE 305   /* environment; 0 or more, default 512: how many sessions of later versions are kept */
#define ZVT_SIDCACHE_BUCKETS 339   /* environment; 0 or more, default 0: how many parts that cache has, for programs with many threads */
#define ZVT_SIDCACHE_STATS 281     /* environment, read-only; after init: the cache's figures, as readable text */
/* In TLS 1.3, tickets arrive after the handshake. Many servers send them only if the client also has a ZVT_PEER_ID.
 *
 * If you close the descriptor with a ticket unread, the system breaks the connection off, and the server may lose all that you have
 * written. zvt_secure_soc_close takes unread tickets out of the socket, so call it before you close the descriptor. Tickets that come
 * later still break the connection off. The safe way is to read until the server closes. */
#define ZVT_SSL_EXTN_SESSIONTICKET_ENABLE 480     /* environment; default off: tickets in all versions; sets the next one too */
#define ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE 4039 /* environment; default off: tickets in TLS 1.3, which resumes in no other way */
/* This one is about renegotiations before TLS 1.3, on a connection that runs under a DHE or ECDHE suite. A first handshake always gets
 * its ticket, whatever the suite. */
#define ZVT_SSL_EXTN_SESSIONTICKET_ENABLE_EPHEMERAL 490 /* environment; default off: these get none */
/* A server makes its own ticket keys. To share a key among several servers, use the next three settings, at any time. Forked workers
 * count as several servers.
 *  - A key that you set is replaced by a random one after its lifetime. Before then, set the next key, or the same one again.
 *  - Keep the name when you change the key: tickets with another name are not opened.
 *  - After init, the getters make up a new value that is not in use yet.
 *
 * A client keeps a ticket no longer than twice its own ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME, even if the server allows a day. */
#define ZVT_SSL_EXTN_SESSIONTICKET_KEY 271             /* environment; 64 bytes: the key that seals tickets */
#define ZVT_SSL_EXTN_SESSIONTICKET_KEY_KEYLABEL 274    /* environment, write-only; an own RSA key: the ticket key is set and read encrypted for it */
#define ZVT_SSL_EXTN_SESSIONTICKET_NAME 275            /* environment; 16 bytes: the key's name, which is part of each ticket */
#define ZVT_SSL_EXTN_SESSIONTICKET_KEY_LIFETIME 337    /* environment; seconds, 1 to 86400, default 300, at any time: how long a key seals tickets */
#define ZVT_SSL_EXTN_SESSIONTICKET_ID 280              /* connection, read-only; the peer ID under which the session is kept, in Base64 */
#define ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE 341        /* environment; bytes, default 8192: a client ignores larger tickets */
#define ZVT_SSL_EXTN_SESSIONTICKET_NUMBER 352          /* environment; 0 to 16, default 2: tickets after a full handshake of TLS 1.3 */
#define ZVT_SSL_EXTN_SESSIONTICKET_NOREUSE 4036        /* environment; default off: a TLS 1.3 ticket works once; needs the next switch, and sets it */
#define ZVT_SSL_EXTN_SESSIONTICKET_FORWARDSECRECY 4038 /* environment; default off: TLS 1.3 tickets only name a session in the cache */
#define ZVT_SSL_EXTN_SESSIONTICKET_RESUMEFORWARDSECRECY 4037 /* environment; default on: no effect */

/* ---- Other hello extensions ----
 *
 * The first two _CRITICAL switches refuse a peer without the extension, but ONLY IF THE _ENABLE SWITCH FOR YOUR OWN ROLE IS ON. Alone
 * they do nothing.
 *
 * ZVT_SSL_EXTN_EXTENDEDRANDOM_CRITICAL_SIZE demands its extension even if you set it to 0, and a client then refuses every server before
 * TLS 1.3. To undo that, set ZVT_SSL_EXTN_EXTENDEDRANDOM_SIZE.
 *
 * Do not switch ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE on in a server that has OCSP on and a certificate that names no responder. Let's
 * Encrypt's certificates name none. Before TLS 1.3, Firefox cannot connect to such a server, because the staple says "unauthorized". */
/* The extended master secret (RFC 7627). Without it, some servers refuse TLS 1.2, and those in Java resume no session. A client that
 * offers it speaks no SSL. */
#define ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE 4003 /* both; default off: a client offers it */
#define ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_SERVER_ENABLE 4002 /* both; default on: a server agrees to it */
#define ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CRITICAL 4004      /* both; default off: where enabled, it is required before TLS 1.3 */
#define ZVT_SSL_EXTN_ENCRYPTTHENMAC_CLIENT_ENABLE 485        /* both; default off: a client offers encrypt-then-MAC for CBC (RFC 7366) */
#define ZVT_SSL_EXTN_ENCRYPTTHENMAC_SERVER_ENABLE 484        /* both; default on: a server agrees to it */
#define ZVT_SSL_EXTN_ENCRYPTTHENMAC_CRITICAL 4014            /* both; default off: where enabled, it is required before TLS 1.3 */
#define ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE 440                /* environment; default off: this side asks for OCSP staples, and sends them */
#define ZVT_SSL_EXTN_MULTIPLECERTSTATUSREQ_ENABLE 479        /* environment; default off: the same for whole chains, before TLS 1.3 */
/* 512, 1024, 2048 or 4096. With 16384, the client asks for nothing, and the value reads back as 0. */
#define ZVT_SSL_EXTN_MAXFRAGMENT_SIZE 321    /* environment; bytes, default 0: before TLS 1.3, a client asks for records no larger than this */
#define ZVT_SSL_EXTN_PADDING_ENABLE 487      /* environment; default off: a client pads its hello (RFC 7685), a server checks that */
#define ZVT_SSL_EXTN_TCA_ENABLE 491          /* both; default off: before TLS 1.3, a client names its roots, for the server's choice of key */
#define ZVT_SSL_EXTN_TCA_ID 273              /* environment, write-only; how: "PRE_AGREED" (at first), "KEY_SHA1", "X509_NAME", "CERT_SHA1" */
#define ZVT_SSL_EXTN_EXTENDEDRANDOM_SIZE 322 /* environment; 0 or more, default 0: extra random bytes in hellos before TLS 1.3; 65,000 fit */
#define ZVT_SSL_EXTN_EXTENDEDRANDOM_CRITICAL_SIZE 323 /* environment; 0 or more, default 0: the same number, and the peer must agree */
#define ZVT_SSL_EXTN_LONG_TERM_SUPPORT 4016           /* both; default off: no effect, it stays off */
#define ZVT_SSL_EXTN_LONG_TERM_SUPPORT_CRITICAL 4019  /* both; default off: if on, a server refuses every client before TLS 1.3 */

/* ---- Renegotiation, before TLS 1.3 ----
 *
 * By default, a peer may renegotiate if it does so securely (RFC 5746). This happens inside a read. The peer may then show any other
 * valid certificate, after you have compared its name. ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK prevents that.
 *
 * The first of the next three switches that is on decides. So ZVT_NO_RENEGOTIATION ALONE STOPS NOTHING. To refuse every renegotiation,
 * switch ZVT_ALLOW_ONLY_EXTENDED_RENEGOTIATION off as well.
 *
 * With ZVT_EXTENDED_RENEGOTIATION_CRITICAL_CLIENT on, a server too refuses clients that do not announce secure renegotiation, if their
 * hello has other extensions.
 *
 * A client with ZVT_USE_IO_EVENTS_HANDSHAKE ignores a server's request without an alert, whatever you set here. A server that asks for a
 * certificate in this way waits in vain. */
#define ZVT_ALLOW_ONLY_EXTENDED_RENEGOTIATION 447        /* environment; default on: secure renegotiations are allowed, and no others */
#define ZVT_ALLOW_ABBREVIATED_RENEGOTIATION 443          /* environment; default off: a server allows secure ones, and any that resume the session */
#define ZVT_ALLOW_ANY_RENEGOTIATION 446                  /* environment; default off: every renegotiation is allowed, the insecure one too */
#define ZVT_NO_RENEGOTIATION 442                         /* environment; default on: the opposite of the one above, and nothing else */
#define ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK 453        /* environment; default off: the peer must keep its certificate, and show it */
#define ZVT_EXTENDED_RENEGOTIATION_INDICATION_ENABLE 448 /* environment; default on: this side announces secure renegotiation */
#define ZVT_EXTENDED_RENEGOTIATION_INDICATION_SCSV 449   /* environment; default on: a client announces it with the signalling suite */
#define ZVT_EXTENDED_RENEGOTIATION_INDICATION_RIEXTN 450 /* environment; default off: a client announces it with the extension */
#define ZVT_EXTENDED_RENEGOTIATION_CRITICAL_CLIENT 451   /* environment; default off: a client refuses servers that do not announce it */
#define ZVT_EXTENDED_RENEGOTIATION_CRITICAL_SERVER 452   /* environment; default off: a server refuses such clients */

/* ---- Records ---- */
/* TLS 1.3 also accepts longer messages if they fit into one record. */
#define ZVT_MAX_SSL_MESSAGE_SIZE 320 /* environment; bytes, 0 or more, default 131072: the longest handshake message of a peer */
/* Compression, before TLS 1.3. It lets an attacker who can add to your data guess the secrets next to them. */
#define ZVT_CLIENT_DEFLATE_ENABLE 469 /* environment; default off: a client offers it */
#define ZVT_DEFLATE_ENABLE 444        /* environment; default off: the same */
#define ZVT_SERVER_DEFLATE_ENABLE 470 /* environment; default off: a server agrees to it */
#define ZVT_DEFLATE_DISABLE 445       /* environment; default on: the opposite of the one above */
/* This protects SSL 3.0 and TLS 1.0 against chosen plaintext. 0: not at all; 1: an empty record first; 2: one byte first; 3: like 2, but
 * not in the first write. */
#define ZVT_TLS_CBCPROTECTION_METHOD 329     /* environment; 0 to 3, default 0: how writes under CBC are split */
#define ZVT_STRICTCHECK_CBCPADBYTES 471      /* environment; default on: in TLS, every byte of CBC padding is checked */
#define ZVT_STRICTCHECK_CBCPADBYTES_SSL 472  /* environment; default off: in SSL 3.0 too, whose peers may pad with anything */
#define ZVT_PADDING_PROTECT_MAXSIZE 351      /* environment; bytes, 0 to 16384, default 0: TLS 1.3 pads shorter data to this length */
#define ZVT_PADDINGCHECK_PROTECT_MAXSIZE 350 /* environment; 0 to 16384, default 0: records up to this size are unpadded in constant time */
/* Before TLS 1.3, a key that has been used this much ends the connection with ZVT_ERROR_BYTECOUNT_EXHAUSTED.
 *
 * In TLS 1.3, a read answers that after 23.7 million records of AES-GCM if the peer never renews its key. A peer that writes a single
 * long answer may never read the request to do so. ChaCha20 has no such limit. */
#define ZVT_ENFORCE_RC4_RESTRICTION 482      /* environment; default off: 2^26 records of RC4 */
#define ZVT_ENFORCE_TDEA_RESTRICTION 463     /* environment; default off: 32 GiB of triple DES */
#define ZVT_ENFORCE_GCM_RESTRICTION 498      /* environment; default off: 2^32 records of AES-GCM */
#define ZVT_ENFORCE_GCM_RESTRICTION_EX 4024  /* environment; default off: 2^24.5 of them, with ZVT_CIPHER_HIGHWATER_CALLBACK before */
#define ZVT_RESTRICTED_PROCESSING_OPTION 419 /* environment, write-only; no effect; values below */
#define ZVT_MTU 333                          /* connection, read-only; after the handshake: the bytes that one record or datagram holds */
/* A handshake needs more: 90 bytes with AES-GCM, and up to 106 with other suites. With less, it answers ZVT_ERROR_IO. */
#define ZVT_DTLS_PMTU 334 /* both; bytes, default -1, which means 548: the largest datagram that DTLS sends, 17 to 16356; 0: a stream */

/* ---- Checks of the peer's chain ----
 *
 * A chain must lead to a trusted root, with valid signatures, dates, authority marks and name constraints. The purpose of the certificate
 * is not checked unless a switch below says so: one that is only for mail passes as a server's. Its name is not checked either: see "Who
 * the peer must be". */
#define ZVT_LAST_VALIDATION_ERROR 311                    /* connection, read-only; what zvt_get_last_validation_error answers */
#define ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS 346 /* connection, read-only; the same, or what was wrong with a chain that passed */
#define ZVT_VALIDATIONFAIL_SUBJECT 235                   /* connection, read-only; the subject of the certificate that was refused */
#define ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT 224          /* connection, read-only; of the one whose source of revocation gave no answer */
#define ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA 252    /* connection, read-only; of the one that names no such source */
#define ZVT_VALIDATION_LOG 248            /* connection; what the last checks found, as readable text. "NONE" empties it, at any time */
#define ZVT_PKIX_CERT_VALIDATION_MODE 422 /* environment; default ZVT_PKIX_CERT_VALIDATION_MODE_OFF: on, all of RFC 5280 except key identifiers */
/* Set the label of a certificate in the key store. A LABEL THAT NAMES NONE SWITCHES THE CHECK OFF, and only the trace tells you. If that
 * certificate is self-signed, it is trusted like any other. */
#define ZVT_VALIDATION_USER_INITIAL_POLICY_SET 270 /* environment, write-only; a chain must hold one of that certificate's policies */
#define ZVT_VALIDATION_MAX_CHAIN_LEN 344           /* environment; 0 or more, default 35: how many certificates a peer may send */
#define ZVT_VALIDATION_MAX_CHAIN_ATTEMPTS 345      /* environment; 0 or more, default 10: paths tried when issuers share a name; at least one */
#define ZVT_CHECK_PEER_CERT_CHAIN 488              /* environment; default off: each certificate sent must have signed the one before it */
#define ZVT_TRUNCATE_PEER_CERTCHAIN 4043 /* environment; default off: only a peer's first certificate counts; the store must have the rest */
/* These two check only the peer's own certificate: an authority that is restricted to mail can still issue servers' certificates. */
#define ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE 430    /* environment; default off: if it names purposes, the peer's role must be one of them */
#define ZVT_VALIDATE_EXTENDEDKEYUSAGE_CRITICAL 4008 /* environment; default off: it must name purposes; needs the one above */
#define ZVT_STRICT_EE_KEYUSAGE_CHECK 478            /* environment; default off: the server's key usage, not a client's, must suit the handshake */
#define ZVT_STRICT_BASIC_CONSTRAINT 489             /* environment; default off: a root too must be marked as an authority */
#define ZVT_BINARY_DN_MATCHING_ENABLE 441           /* environment; default off: no effect, names are compared without case and string type */
#define ZVT_TLS_FEATURES_EXTN_ENABLE 4013 /* environment; default off: when you ask for staples, a must-staple certificate needs a good one */
/* In PKIX mode, these switches accept an extension that the issuer has not marked as critical. */
#define ZVT_ALLOW_NONCRITICALBASICCONSTRAINT 432    /* environment; default off: basic constraints */
#define ZVT_ALLOW_NONCRITICALINHIBITANYPOLICY 4021  /* environment; default off: inhibit anyPolicy */
#define ZVT_ALLOW_NONCRITICAL_NAME_CONSTRAINTS 4049 /* environment; default off: name constraints */
#define ZVT_ALLOW_IGNORESYMANTECCAPOLICY 4023       /* environment; default off: no effect, no authority has rules of its own */
#define ZVT_ALLOW_IGNOREPKIXPOLICY 4040             /* environment; default off: policies are not checked, not even those that you set */
/* If this is off, a peer whose certificate is signed with RSA-PSS is refused before TLS 1.3, with ZVTVAL_ERROR_INCORRECT_CURVE. */
#define ZVT_ALLOW_RSASSAPSS_CERTIFICATES 4010 /* environment; default off: in TLS 1.2's lists, RSA covers certificates signed with PSS */
#define ZVT_ALLOW_SHA3_CERTIFICATES 4015      /* environment; default off: in the lists of signatures, SHA-2 covers SHA-3 on certificates */
#define ZVT_ALLOW_NONSTANDARD_ECCERT 4000     /* environment; default off: no effect, it stays off */

/* ---- Chain checks away from the handshake's thread ----
 *
 * Set a cache (ZVT_VALIDATION_STATUS_CACHE_SIZE), and switch on the events (ZVT_USE_VALIDATION_EVENTS) and the service
 * (ZVT_VALIDATION_SERVICE_ENABLE). A handshake then queues the peer's chain for the library's workers:
 *
 *     switch (zvt_secure_soc_init(soc)) {
 *     case ZVT_EVENT_WANT_VALIDATE:   go on with other connections; call again after ZVT_VALIDATION_DONE_CALLBACK
 *     case ZVT_EVENT_WANT_HANDSHAKE:  the chain is good; call again at once
 *     case ZVT_EVENT_IO_WANT_READ:    as always
 *     }
 *
 * In a renegotiation, a read answers the same two events.
 *
 * The callback comes once for each queued chain, unless the connection is closed or a call has taken the verdict before. It runs on a
 * worker, with that connection's lock held. Let it wake your loop, for example through a pipe. In it, take no lock that you hold while
 * you call the library. It may close its connection. zvt_environment_close waits for it.
 *
 * WITHOUT A CACHE THERE IS NO SERVICE, AND NO CALLBACK COMES: call again at once, and that call checks the chain. The same is true if the
 * events are on only for connections, and not for the environment.
 *
 * Without the service, you can do the workers' job on a thread of your own, with ZVT_ENV_VALIDATE_QUEUED. If you do not, the next call
 * checks the chain itself, and no callback comes. Before TLS 1.3, that call then answers ZVT_EVENT_WANT_VALIDATE instead of
 * ZVT_EVENT_WANT_HANDSHAKE.
 *
 * These chains are always checked inside the handshake:
 *  - chains under ZVT_CERT_VALIDATION_CALLBACK or ZVT_TRUNCATE_PEER_CERTCHAIN
 *  - the answer to ZVT_SOC_REQUEST_CERTIFICATE
 *  - before TLS 1.3, the chain of a server that has promised a staple */
#define ZVT_USE_VALIDATION_EVENTS 4032     /* both; default off: a handshake stops for the check of a chain */
#define ZVT_VALIDATION_SERVICE_ENABLE 4033 /* environment; default off: workers check the chains; needs the events and a cache */
/* With revocation on, there are as many again, and at least eight, for chains that have to wait for responders or lists. */
#define ZVT_VALIDATION_SERVICE_MAXTHREADS 347 /* environment; 1 to 32, default 2: how many workers; a forked process starts its own */
#define ZVT_VALIDATION_STATUS_CACHE_SIZE 348  /* environment; 0 or more, default 0: about how many verdicts are kept; 0: none, and no queue */
/* A verdict ends earlier if a certificate that it rests on does, or when a cache would fetch its OCSP answer or list again. Until the
 * verdict ends, a revocation goes unnoticed. */
#define ZVT_VALIDATION_STATUS_CACHE_ENTRY_LIFETIME 349 /* environment; seconds, 0 to 86400, default 3600: how long a verdict is kept */
#define ZVT_VALSTATUSCACHE_STATS 298                   /* environment, read-only; after init: the cache's hits and misses */

/* ---- Revocation: OCSP ----
 *
 * By default, nothing is asked. With OCSP or lists on, every certificate below the root is checked, from the top down. If both are on,
 * both are asked. The handshake waits for the answers. For a chain that leads to no trusted root, nothing is asked. The result is one of
 * these:
 *  - Any source says "revoked": the peer is refused, and the last validation error is ZVTVAL_ERROR_REVOKED_CERT.
 *  - A source is named, but gives no usable answer: the peer is refused, with ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED or one of the
 *    two codes for lists below. ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT names the certificate, and the trace tells the reason.
 *  - Neither the certificate nor a setting names a source: the peer is accepted. ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS has a
 *    warning, and ZVT_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA names the certificate.
 *
 * A resumed session is not checked again: a revoked peer can come back until its session or ticket ends.
 *
 * Answers. An answer or a list without a next update counts for seven days, and is kept in a cache for thirty seconds. One whose next
 * update is late is also kept for thirty seconds. Clocks may differ by 5 minutes. No certificate may sign the answer about itself. A good
 * staple replaces the responder's answer, unless the cache has one that says "revoked" and is no older.
 *
 * Own staples. With ZVT_SSL_EXTN_CERTSTATUSREQ_ENABLE, your own staples come from the same responders. They are fetched inside the
 * handshake, and without the cache for a peer that sends a nonce. A staple whose next update is due is not sent. So a cache keeps one for
 * half of the time that it had left when it came.
 *  - A handshake waits 6 s at most for each responder. Then it goes on with the last staple, or without one. While one handshake waits,
 *    the others go on after a second. Before TLS 1.3, a peer that would get no staple gets one that says "unauthorized", which Firefox
 *    refuses.
 *  - After such a silence, the library does not ask for that staple for ten times as long as the silence lasted.
 *
 * Event loops. ALL CONNECTIONS OF THE LOOP STAND STILL while one handshake asks about its peer, for up to ZVT_OCSP_TIMEOUT, or asks for
 * an own staple, for up to 6 s. So with ZVT_USE_IO_EVENTS_HANDSHAKE, all peers get the same staple, without a nonce of theirs. After each
 * question for it, there is a pause of thirty times the length of the question, even if it was answered.
 *
 * Limits. For one chain, the library asks responders, lists and directories for no longer than twice the longest time-out that is set for
 * them; the last question may add its own. It asks at no more than eight places for each certificate. An address that was silent about
 * one issuer's certificates for a whole time-out is asked again at once, by one handshake. If it is silent again, it is not asked about
 * them for as long as that took. An address also counts as silent if the search for its name fails after more than 4 s. What was not
 * asked counts as not answered.
 *
 * Proxies in the process environment are not used. */
#define ZVT_OCSP_ENABLE 426           /* environment; default off: ask the responders that the certificate names; only http addresses */
#define ZVT_OCSP_URL 221              /* environment; ask this one about every certificate; http, or https with the system's roots */
#define ZVT_OCSP_CHECK_AIA_FIRST 493  /* environment, write-only; off at first: with both, the certificate's responders are asked first */
#define ZVT_OCSP_RETRIEVE_VIA_GET 435 /* environment; default off: GET in place of POST */
#define ZVT_OCSP_GET_VIA_HEADER 499   /* environment; default off: libcurl's GET also has the request in the header OCSP-Request */
/* The next two are only about responders: a staple is accepted without a nonce. */
#define ZVT_OCSP_NONCE_CHECK_ENABLE 427      /* environment; default off: send a nonce, and refuse an answer without it */
#define ZVT_OCSP_NONCE_GENERATION_ENABLE 428 /* environment; default off: send a nonce, and refuse an answer with another one */
#define ZVT_OCSP_NONCE_SIZE 324              /* environment; bytes, 0 or more, default 0, which means 8: the length of a nonce */
#define ZVT_OCSP_REQUEST_SIGKEYLABEL 222     /* environment; the own key that signs requests; they go unsigned when there is no such key */
#define ZVT_OCSP_REQUEST_SIGALG 313          /* environment; 0 to 2, default 0: an RSA key signs with MD5 for 1, else SHA-1; others SHA-256 */
#define ZVT_OCSP_MAX_RESPONSE_SIZE 315       /* environment; bytes, 100 or more, default 20480: the longest answer */
#define ZVT_OCSP_MAX_FOLLOWS 355 /* environment; default 0: if between 2 and 10, this many redirects to http are followed, for lists too */
/* Keep this time-out, and those for lists, far below the time that your program gives a handshake. If a question is broken off, the
 * library does not learn that the responder is silent. Then each peer asks again, and takes a worker from the peers of other authorities. */
#define ZVT_OCSP_TIMEOUT 318           /* environment; seconds, 0 or more, default 30: how long one responder may take; 0 no limit */
#define ZVT_OCSP_CLIENT_CACHE_SIZE 326 /* environment; 0 or more, default 0: how many answers are kept, each until its next update */
#define ZVT_OCSPCACHE_STATS 290        /* environment, read-only; "size=8 entries=1 hits=3 misses=1 expired=0"; null without a cache */
#define ZVT_OCSP_PROXY_SERVER_NAME 223 /* environment; an HTTP proxy for responders */
#define ZVT_OCSP_PROXY_SERVER_PORT 312 /* environment; default 0, which means 80: its port */

/* ---- Revocation: lists ----
 *
 * ZVT_LDAP_SERVER turns lists on; its value "URI" does so without a directory of your own. The library looks for a list at the
 * certificate's distribution points, then under the issuer's name in the directories, until one covers the certificate. It must be a
 * complete list in DER that the issuer has signed itself. Indirect lists, delta lists and lists for only some reasons do not count.
 *
 * If there is none, the error is ZVTVAL_ERROR_NO_AVAILABLE_CRL_DATASOURCE when no directory answered or no address could be used, and
 * else ZVTVAL_ERROR_NO_CRLS_FOR_CRL_DIST_PTS.
 *
 * If you have only named directories, http addresses are used only when OCSP is on, or ZVT_LIBCURLNAME or ZVT_CURL_CALLBACK is set. */
#define ZVT_URI_CDP_DISABLE 429            /* environment; default off: do not fetch lists from the addresses in certificates */
#define ZVT_HTTP_CDP_MAX_RESPONSE_SIZE 316 /* environment; bytes, 100 or more, default 204800: the longest list over HTTP */
#define ZVT_HTTP_CDP_TIMEOUT 319           /* environment; seconds, 0 or more, default 30: how long one address may take; 0 no limit */
#define ZVT_HTTP_CONNECT_TIMEOUT 336       /* environment; seconds, 0 or more, default 0, libcurl's limit: for connecting, to responders too */
#define ZVT_HTTP_POLL_ENABLE 4001          /* environment; default on: a close ends transfers at once; off: within a second */
#define ZVT_HTTP_PROXY_SERVER_NAME 225     /* environment; an HTTP proxy for lists */
#define ZVT_HTTP_PROXY_SERVER_PORT 317     /* environment; default 0, which means 80: its port */
#define ZVT_HTTP_CRL_CACHE_SIZE 327        /* environment; 0 or more, default 0: how many lists from HTTP are kept, each until its next update */
#define ZVT_CRL_CACHE_SIZE 309             /* environment; 0 or more, default 0, or 32 when the next is set: the same for directory entries */
#define ZVT_CRL_CACHE_ENTRY_LIFETIME 308   /* environment; seconds, 0 or more, default 0 for no limit: these are kept no longer */
#define ZVT_CRLCACHE_SOURCES 289           /* environment, read-only; a line for each of the two caches, or "cache unused." */
/* libcurl is loaded only when a setting needs it. If that fails, init answers ZVT_ERROR_LOAD_ZVTLIB. It also answers that in a
 * set-user-ID, set-group-ID or setcap program while the variable SSLKEYLOGFILE or SASL_PATH exists, because these libraries would obey
 * it. Both rules hold for ZVT_LDAP_DRIVER_PATH too. */
#define ZVT_LIBCURLNAME 2016 /* environment; the file of libcurl 7.85 or later; empty: the system's */

/* ---- Revocation: directories ----
 *
 * Servers are asked in the order in which you name them. The settings from the port to the driver, the time-outs and ZVT_TRACE_FULL_CRL
 * belong to the server that you named last.
 *
 * The server "URI" stands for the directories in the ldap addresses of certificates. These then get its user and password. Without it,
 * the entries in such addresses are looked up in the named directories. */
#define ZVT_LDAP_SERVER 209           /* environment; a host, or "URI" */
#define ZVT_LDAP_SERVER_PORT 303      /* environment; default 389: its port */
#define ZVT_LDAP_SERVER_VERSION 314   /* environment; default 2: the version of LDAP; most directories want 3 */
#define ZVT_LDAP_SERVER_INDEX 306     /* environment, write-only; one more than there are servers: begins another one */
#define ZVT_LDAP_USER 210             /* environment; a distinguished name; empty: anonymous */
#define ZVT_LDAP_USER_PW 211          /* environment; its password, which travels in the clear. Init fails if a directory refuses it */
#define ZVT_LDAP_DRIVER_PATH 219      /* environment; OpenLDAP's libldap; empty: the system's. Loaded as libcurl is */
#define ZVT_LDAP_REQUIRED_AT_INIT 412 /* environment; default ZVT_INIT_CRL_LDAP_REQUIRED_OFF: on, init needs a directory that answers */
/* Until you set it, the period is 300 seconds, and 0 for a single server. If all servers are dead, they are left alone for no longer than
 * it took to find out. If the others have no list for a certificate, one handshake at a time asks the dead ones sooner. */
#define ZVT_LDAP_FAILOVER_RECONNECTION_PERIOD 307 /* environment; seconds, 0 to 86400, default -1: how long a dead server is left alone */
#define ZVT_LDAP_CONNECT_TIMEOUT 343              /* environment; seconds, 0 or more, default 0, as the next: for connection and login */
#define ZVT_LDAP_SEARCH_TIMEOUT 340               /* environment; seconds, 0 or more, default 0: no limit, and ZVT_HTTP_CDP_TIMEOUT for "URI" */
#define ZVT_INHIBIT_LDAP_CRL 4012                 /* environment; default off: fetch no lists from directories */
#define ZVT_TRACE_FULL_CRL 4018                   /* environment; default off: the trace shows the bytes of this server's lists */

/* ---- Tokens and accelerators ----
 *
 * Set a driver, a token's label and its PIN. The RSA and EC keys on that token that have a certificate then become own keys named
 * "token:label", and never leave the token. Its other certificates complete chains. Its self-signed certificates ARE TRUSTED like those
 * of the key store, which is still needed.
 *
 * zvt_environment_init answers
 *   429  no such file, or it is not a driver
 *   430  no token has this label, or all slots are empty
 *   431  the driver has no slots
 *   432  the PIN is wrong, locked or missing
 *   440  the driver or the token failed
 *   441  the token reports a fault of its own
 *
 * While the token is away, handshakes that need it fail with 431. When it is back, the library logs in again. A certificate without its
 * key is no key: ZVT_ERROR_BAD_KEYFILE_LABEL.
 *
 * PINs. A wrong PIN can lock the token: most lock after three tries, some for good.
 *  - Each init and each login prompt sends the PIN that it is given. So every new environment with a wrong PIN costs a try.
 *  - A PIN that was refused is forgotten and never sent again, not even by a forked child. The answer is 432 once, then 440 until a new
 *    login.
 *  - A PIN that was good before is sent every few seconds while the token has trouble of its own (440, 441). After other failures it is
 *    sent once more, but not while the token shows failed tries.
 *  - While the token has only one try left, or none, the library sends no PIN by itself: 432.
 *  - A login holds for the whole process. If your program or a prompt has logged in before, the token checks no PIN until it has been
 *    away.
 *
 * Drivers. The driver must support threads. The library never finalises it, since others may use it. If one of them does, the next
 * handshake initialises it and logs in again. A forked child does the same.
 *  - A driver that does not support forks, such as tpm2-pkcs11, needs its environment made in the child. Otherwise the children lock the
 *    TPM.
 *  - A driver that has lost its own connection to the token stays lost until somebody calls its C_Finalize. p11-kit finds its daemon
 *    again.
 *
 * Keys that want their PIN for every use (CKA_ALWAYS_AUTHENTICATE) do not work. With an RSA key on a token that has no RSA-PSS, every
 * client that speaks TLS 1.3 is refused, and init does not tell you. */
#define ZVT_PKCS11_DRIVER_PATH 213 /* environment; the driver's library; without a token, only for ZVT_PKCS11_CALLBACK and the accelerator mode */
#define ZVT_PKCS11_TOKEN_LABEL 214 /* environment; the token whose keys and certificates are taken at init */
#define ZVT_PKCS11_TOKEN_PWD 215   /* environment, write-only; its PIN, kept encrypted; leave it out for a reader with a keypad */
/* This sends work to the first token that has the mechanism: AES-CBC, AES-GCM and 3DES; plain digests; random bytes; the DH and P-curve
 * keys that serve a single handshake. libcrypto does what the token declines. ZVT_FACTORY_IMPL_MAP shows who does what. */
#define ZVT_PKCS11_ACCELERATOR_MODE 417 /* environment, write-only; values below, all off at first */
#define ZVT_PKCS11_ONLY_TRUSTED 431     /* environment; default off: of a token's self-signed certificates, trust only those with CKA_TRUSTED */
/* In RSA key transport, the token decrypts without looking at the padding, where it can. Otherwise the token judges the padding. The peer
 * then gets the same alert at the same place, but the time taken may give the result away. */
#define ZVT_PKCS11_RSAPADDING_PROTECTION_ENABLE 434 /* environment; default on: the padding is judged here, in constant time */
#define ZVT_PKCS11_USE_MECH_DIRECT 4057             /* environment; default off: use mechanisms without asking the token whether it has them */
#define ZVT_PKCS11_FORCE_CACHE_TOKEN_INFO 4058      /* environment; default off: ask once about each mechanism, not before each use */
/* There are no drivers for these cards, and init switches them off. */
#define ZVT_ACCELERATOR_RAINBOW_CS 408 /* environment; default ZVT_ACCELERATOR_RAINBOW_CS_OFF: no effect */
#define ZVT_ACCELERATOR_NCIPHER_NF 409 /* environment; default ZVT_ACCELERATOR_NCIPHER_NF_OFF: no effect */

/* ---- Key stores of Windows: there are none here ---- */
#define ZVT_USE_WINDOWS_CERT_STORE 4059 /* environment; default off: no effect */
#define ZVT_MSCAPI_ENABLE 461           /* environment; default off: its only effect is that init does not insist on a key store */
#define ZVT_MSCNG_ENABLE 459            /* environment; default off: the same */
#define ZVT_MSCAPI_CSP_NAME 253         /* neither; always answers ZVT_ATTRIBUTE_INVALID_ID */
#define ZVT_CSP_NAME 216                /* neither; always answers ZVT_ATTRIBUTE_INVALID_ID */
#define ZVT_MSCNG_CRYPTO_PROVIDER 249   /* environment; no effect */
#define ZVT_MSCNG_STORAGE_PROVIDER 250  /* environment; no effect */
#define ZVT_MSCNG_PIN 251               /* environment; no effect */
#define ZVT_MSCNG_SMARTCARD_SELECT 460  /* environment; default off: no effect */

/* ---- Modes: the rules of authorities ----
 *
 * A policy for the whole machine in libcrypto's openssl.cnf, such as FIPS mode or a lowest version, does not apply to this library. Set
 * it here.
 *
 * SET MODES FIRST, and your own lists after them. Suite B and every mode with "approved lists" replace the cipher lists, even those that
 * you have narrowed or emptied. The approved lists start with RSA key transport, and bring triple DES back after ZVT_TDEA_OFF. Switching
 * a mode off restores nothing.
 *
 * After ZVT_VACCINATE, SP 800-131A, Suite B or a list in ZVT_SSL_EXTN_SIGALG, THE INIT SWITCHES TLS 1.2 ON AGAIN, whatever you set later.
 * If you want only TLS 1.3, empty ZVT_TLSV12_CIPHER_SPECS_EX too. */
#define ZVT_FIPS_MODE_PROCESSING 415     /* environment; default ZVT_FIPS_MODE_PROCESSING_OFF: the provider below, no SSL, pruned lists */
#define ZVT_SSL_FIPS_MODE_PROCESSING 420 /* environment; default ZVT_SSL_FIPS_MODE_PROCESSING_OFF: approved lists and groups, no SSL */
/* If this is on, ciphers, digests, signatures, key agreement, key derivation and random numbers come from libcrypto's FIPS provider. If
 * there is none, init answers 207, and the trace says why. The provider is set up by fipsmodule.cnf in libcrypto's directory. On Debian,
 * make that file with
 *     openssl fipsinstall -module /usr/lib/x86_64-linux-gnu/ossl-modules/fips.so -out /usr/lib/ssl/fipsmodule.cnf
 *  - The provider has no MD5, so switch TLS 1.2 or 1.3 on.
 *  - Suites and groups that it lacks are neither offered nor chosen. The same is true of those that it declines if it was installed with
 *    -pedantic. It may then demand the extended master secret: the three settings for that count as on.
 *  - Diffie-Hellman parameters must be a group of RFC 3526 or RFC 7919 with 2048 bits or more. Own RSA keys need 2048 bits too.
 *  - For an own key that the provider does not sign with, ZVT_SOC_VALIDATE_OWN_CERT answers 9.
 *  - The ordinary provider still opens key files, seals passwords and stored sessions, and checks the signatures of revocation data. */
#define ZVT_QOR_FIPS_MODE_PROCESSING 421 /* environment; default 0, which is off: the FIPS provider; values below */
/* This sets the approved lists, TLS 1.2 on and SSL off, signatures only with SHA-2, and ZVT_STRICT_SIGALG. It also sets
 * ZVT_MIN_RSA_KEY_SIZE to 2048, even if it was more: set that afterwards. */
#define ZVT_NIST_SP800_131A_MODE 477 /* environment; default off: NIST SP 800-131A */
/* Suite B (RFC 6460) switches TLS 1.2 on and the older versions off. It applies only to TLS 1.2: TLS 1.3 MUST STAY OFF. The three
 * switches add up: P-256 is excluded only if the one for 192 bits is on alone. Any curve but P-256 and P-384 is refused. */
#define ZVT_SSL_SUITEB_MODE_PROCESSING 454        /* environment; default off: ECDHE, ECDSA and AES-GCM in both strengths */
#define ZVT_SSL_SUITEB_128BIT_MODE_PROCESSING 455 /* environment; default off: its level of 128 bits */
#define ZVT_SSL_SUITEB_192BIT_MODE_PROCESSING 456 /* environment; default off: its level of 192 bits, with P-384 and AES-256 */
#define ZVT_TDEA_OFF 4052                         /* environment, write-only; ZVT_TRUE: the approved lists, without triple DES */
/* This switches on SP 800-131A with its approved lists, ZVT_TDEA_OFF, PKIX mode, the extended master secret, encrypt-then-MAC, padded
 * hellos, the checks of a server's key usage and of a renegotiating peer, the limits of GCM and triple DES, ZVT_TDEA_KEYCHECK and the
 * self test. TLS 1.0 and 1.1 stay on. */
#define ZVT_VACCINATE 497       /* environment, write-only; ZVT_TRUE: all of these at once */
#define ZVT_CC_MODE_CONTROL 418 /* environment, write-only; Common Criteria: values below, all off at first */

/* ---- The cryptography beneath ---- */
#define ZVT_CRYPTOTEST_ENABLE 458         /* environment; default off: init tests the algorithms */
#define ZVT_BASE_CRYPTO_LIBRARY 416       /* environment; default ZVT_BASE_CRYPTO_SYSTEM_DEFAULT: libcrypto; with _RSA, init fails */
#define ZVT_AES_SUPPORT 413               /* environment, read-only; always ZVT_AES_SUPPORT_ON */
#define ZVT_TDEA_KEYCHECK 464             /* environment; default off: the three parts of a triple DES key must differ */
#define ZVT_NIST_DES_FIPS_DEPRECATION 433 /* environment; default off: no effect */
#define ZVT_QOR_PRNG_SELECTION 325        /* environment; 0 or more, default 0: no effect, random numbers are libcrypto's */
#define ZVT_QOR_TRNG_SELECTION 328        /* environment; 0 to 5, default 0: no effect */
#define ZVT_QOR_NUM_RNG_SELECTION 332     /* environment; 1 to 256, default 0: no effect */
#define ZVT_QOR_AESNI_DISABLE 465         /* environment; default off: no effect */
#define ZVT_QOR_NOLOAD_N 4006             /* environment; default off: no effect */
#define ZVT_QOR_NOLOAD_C 4007             /* environment; default off: no effect */

/* ---- The post-quantum mode ----
 *
 * A TLS 1.3 handshake that rests on ML-KEM-1024 together with an elliptic curve. It takes one more round trip. It is a mode of this
 * library's own, which no other speaks; it is not the X25519MLKEM768 of browsers. Together with FIPS mode, zvt_environment_init answers
 * 207.
 *
 * Any peer can decline the mode, and then gets an ordinary handshake. If you need the mode, check ZVT_PQCDEMO_NEGOTIATED before you send
 * anything.
 *
 * The two sides recognise each other by a mark in the random of the hello. One in 32768 hellos of other clients has that mark by chance,
 * and a server in the mode refuses it.
 *
 * Two keys. To prove its identity with both a classical key and one of ML-DSA, a side puts exactly two labels into ZVT_KEYRING_LABEL_EX,
 * the classical one first.
 *  - The certificates must have the same subject and the same issuer name, and the serial number of one must be the SHA-256 of the
 *    other's DER.
 *  - The peer checks both chains, each with its own events and callbacks. What it tells its application comes from the classical one.
 *  - If a client-certificate callback names another key, or none, the library obeys.
 *  - An ML-DSA key is worth only as much as its authorities: the library does not demand that they have such keys too. Nor do the lists
 *    of signatures apply to a peer's certificate in this mode, as long as RSA_PKCS1_SHA256 is in them, as it is by default. */
#define ZVT_PQCDEMO_ENABLE 4042 /* environment; default off: switches TLS 1.3 on, with only TLS_AES_256_GCM_SHA384, and 1.0 to 1.2 off */
/* Read these four after the handshake. A resumed one has no certificates, so the last two are ZVT_FALSE. */
#define ZVT_PQCDEMO_NEGOTIATED 4045   /* connection, read-only; both ends are in the mode */
#define ZVT_PQCDEMO_FALLBACK 4044     /* connection, read-only; on a client that is not in the mode: the server's hello has the mark */
#define ZVT_PQCDEMO_CERTFALLBACK 4047 /* connection, read-only; in the mode, but a side sent one chain, none, or two of classical keys */
/* If ZVT_PQCDEMO_CERTFALLBACK is false, each side that sent a certificate has signed with both kinds of key. */
#define ZVT_PQCDEMO_PQCCERTNEGOTIATED 4048 /* connection, read-only; one side or both signed with ML-DSA */

/* ---- The library, and readable texts ---- */
/* Before TLS 1.3, the transcript lacks the last Finished of the handshake on the side that sent it. */
#define ZVT_VERSION_NUMBER 220            /* environment, read-only; the version of the library in use */
#define ZVT_SSL_LIB_PATH 254              /* environment, read-only; the file that it was loaded from */
#define ZVT_FACTORY_IMPL_MAP 226          /* environment, read-only; after init: a line for each algorithm used, with its provider */
#define ZVT_UNEXPECTED_DATA 2014          /* both, read-only; the report of an unexpected failure: see ZVT_YCAP_CALLBACK */
#define ZVT_USERTRACEMESSAGE 264          /* both, write-only; writes a text to the trace; on a connection at any time */
#define ZVT_HANDSHAKE_TRANSCRIPT 282      /* connection; the bytes of the handshake's messages. Before TLS 1.3, setting it empties them */
#define ZVT_HANDSHAKE_TRANSCRIPT_TEXT 283 /* connection; the same, as readable text. Setting it has no effect */
/* This changes the whole process, whichever environment you set it on. */
#define ZVT_T61_AS_LATIN1 414 /* environment; default ZVT_T61_AS_LATIN1_ON: Teletex strings in names are read as Latin-1 */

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

/* ZVT_CLIENT_AUTH_TYPE, ZVT_SERVER_AUTH_TYPE: check the peer's chain, or accept it unchecked */
#define ZVT_CLIENT_AUTH_FULL 503
#define ZVT_CLIENT_AUTH_PASSTHRU 505
#define ZVT_SERVER_AUTH_FULL 534
#define ZVT_SERVER_AUTH_PASSTHRU 535

/* ZVT_PROTOCOL_SSLV2, ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_TLSV1. The others take ZVT_TRUE and ZVT_FALSE: for them, ZVT_PROTOCOL_TLSV1_OFF means on */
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
#define ZVT_CC_MODE_DISABLE_STASH_FILE_ON 555 /* ZVT_KEYRING_STASH_FILE is not read */
#define ZVT_CC_MODE_DISABLE_STASH_FILE_OFF 556
#define ZVT_CC_MODE_FIPS_ON 557 /* the FIPS provider, approved lists, and the limit and key check of triple DES */
#define ZVT_CC_MODE_FIPS_OFF 558
#define ZVT_CC_MODE_ENFORCE_STRONG_PWD_ON 559 /* the password needs 12 characters of three kinds: small, capital, digit, other */
#define ZVT_CC_MODE_ENFORCE_STRONG_PWD_OFF 560
#define ZVT_CC_MODE_DISABLE_PKCS11_ON 561 /* no effect */
#define ZVT_CC_MODE_DISABLE_PKCS11_OFF 562
#define ZVT_CC_MODE_ENFORCE_STRONG_KDB_ON 563 /* a key file or ZVT_KEYRING_DATA with an unencrypted private key is refused */
#define ZVT_CC_MODE_ENFORCE_STRONG_KDB_OFF 564
#define ZVT_CC_MODE_STRICT_BASIC_CONST_ON 565 /* no effect */
#define ZVT_CC_MODE_STRICT_BASIC_CONST_OFF 566
#define ZVT_CC_MODE_ENFORCE_RIP_ON 567 /* a failed transfer leaves no data of the connection behind */
#define ZVT_CC_MODE_ENFORCE_RIP_OFF 568
#define ZVT_QOR_CC_MODE_DISABLE_ALT_TRNG_ON 598 /* no effect */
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
 * The comment of each callback says what to pass to zvt_attribute_set_callback:
 *   Record    The address of a record, which is read only during the call.
 *   Function  The function itself, cast to void*. Null removes it.
 * Set callbacks on the environment before its init. Where the comment names a connection, you can set them on that too.
 *
 * Callbacks may call this library. In C++ they may throw: the exception ends at the call. A thread that is ended inside a callback, by
 * pthread_exit or by Python at its own end, does not end: it stays there for good. It keeps its connection locked, and a close without
 * ZVT_CLOSELOCK_TIMEOUT waits for it.
 * ================================================================================================================== */

/* ---- Input and output (environment or connection) ---- */

/* Record. A null member keeps the function that is installed. userData is what ZVT_USER_DATA holds, or null. */
#define ZVT_IO_CALLBACK 800

/* Answer the number of bytes moved, 0 when the peer has closed, ZVT_IO_WOULD_BLOCK (or -1 with errno EAGAIN), or another negative number
 * for a failure. */
typedef int (*zvt_ioRead)(int fd, char* buffer, int length, void* userData);
typedef int (*zvt_ioWrite)(int fd, char* buffer, int length, void* userData);
typedef int (*zvt_ioGetPeerId)(int fd);      /* never called */
typedef int (*zvt_ioSetSocketOptions)(void); /* never called */
/* Called when a blocking transfer finds its descriptor blocked. A negative answer gives up, any other tries again. TLS 1.3 never calls
 * it. With that version switched on, it is not called either while the peer's hello is awaited. start is the time of day, in seconds,
 * when the transfer was first blocked. Declare it as long: a time_t is larger in 32-bit programs that are built with -D_TIME_BITS=64. */
typedef int (*zvt_ioWouldBlock)(void* soc, int fd, int direction, long start, int length, int done);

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

/* ---- DTLS ----
 *
 * With ZVT_PROTOCOL_DTLSV12 or ZVT_PROTOCOL_DTLSV10 on, connections use datagrams. They reach the network only through the two functions
 * below: without them, the handshake answers ZVT_INVALID_STATE. Each connection must exchange its datagrams with one address, as a
 * connected UDP socket does. The server's cookie then proves that the client is there. examples/datagram.c has both functions to copy,
 * for a socket that does not block or has an SO_RCVTIMEO.
 *
 * Handshakes. The handshake sends lost messages again, after a second and then ever more slowly. It gives up with ZVT_ERROR_IO after some
 * minutes. It has no thread for that, and needs your help:
 *  - With ZVT_USE_IO_EVENTS_HANDSHAKE, call zvt_secure_soc_init at least once a second, even if nothing has arrived.
 *  - Without it, a function that cannot go on must wait a short while and then answer ZVT_IO_WOULD_BLOCK, so that the timer runs.
 *  - In a server, go on reading after the handshake: its last message may get lost, and the read repeats it.
 * Until the keys are in force, anybody who can send from the peer's address can make a handshake fail. After that, forged datagrams
 * change nothing.
 *
 * Servers. A server opens a connection for each new address before it knows that anybody is there. To answer a hello with a cookie takes
 * no private key, but the connection holds some 8 KB until it is closed. Its ZVT_HANDSHAKE_TRANSCRIPT is empty until the client has
 * returned the cookie: limit the number of such connections, and close them soon.
 *
 * A client that comes back from the same address and port is not heard until its old connection is closed. If your server has one socket
 * for all clients, give the new hello to a second connection. Once the transcript of the second is no longer empty, let it replace the old
 * one. Such a server also has to keep the datagrams that come while a client's chain is judged: the client repeats them only after a
 * second.
 *
 * Writes. One write is one datagram of at most ZVT_MTU bytes; more is answered with ZVT_INVALID_BUFFER_SIZE. It arrives once or not at
 * all, and not always in order. A write that answers ZVT_WOULD_BLOCK has sent nothing. It also answers that when the path has refused the
 * datagram; ZVT_MTU is smaller then. If the path refuses a datagram after its write has answered ZVT_EVENT_IO_WANT_WRITE, the datagram is
 * lost. If it was the last of them, the write of length 0 answers ZVT_INVALID_BUFFER_SIZE.
 *
 * Reads. A read brings the bytes of one write. What does not fit into the buffer stays for the next read. When nothing has arrived, a
 * read answers ZVT_WOULD_BLOCK, with and without events. It may also do so when it has discarded a datagram. Read until then before you
 * wait for the socket: one datagram of a peer can hold several writes.
 *
 * Sessions are not resumed. ZVT_SOC_RENEGOTIATE answers ZVT_ERROR_UNSUPPORTED, and a peer that tries to renegotiate ends the connection.
 * Tickets, stapled OCSP answers, NPN and compression are neither offered nor granted. */

/* Record, with version 1. Set it on the environment or on a connection. */
#define ZVT_DTLS_IO_CALLBACK 811
#define ZVT_DTLS_IO_VERSION 1

/* Each call moves one whole datagram, for the connection soc and its ZVT_FD. Answer one of these:
 *   its length                 The datagram has been moved.
 *   0                          The peer has closed, and the connection ends. Do not answer this for an empty datagram, which anybody can
 *                              send.
 *   ZVT_IO_WOULD_BLOCK         Nothing has arrived, or there is no room to send. -1 with errno EAGAIN means the same.
 *   ZVT_IO_DATAGRAM_TOO_LARGE  In a read, the datagram is discarded. In a write, the path MTU steps down, to 1232, 548 and at last 40.
 *   another negative number    A failure: ZVT_ERROR_IO.
 * With ZVT_DTLS_PMTU 0, the functions carry a stream instead, and may move any part of the bytes. */
typedef int (*zvt_dtlsRead)(void* soc, int fd, char* buffer, int length, void* userData);
typedef int (*zvt_dtlsWrite)(void* soc, int fd, char* buffer, int length, void* userData);

typedef struct DtlsIoCallbackRecord {
    int version;
    zvt_dtlsRead dtlsRead;
    zvt_dtlsWrite dtlsWrite;
} DtlsIoCallbackRecord;

/* ---- Session cache of the application ---- */

/* Records. You must provide all four functions. type tells sessions of different protocols apart. The bytes given to putSession are valid
 * only during the call. What getSession answers is given back to freeSession. When you call the library, hold no lock that these
 * functions take.
 *
 * A session's master secret is encrypted with the key store's password. If there is none, the secret is IN THE CLEAR. The peer's
 * certificate is never protected: anybody who can write to the cache can choose identities. Share a cache only among environments that
 * judge clients alike.
 *
 * A record has no room for a ticket. So a client with these functions resumes no session that came with one, and none of TLS 1.3. */
#define ZVT_SID_CACHE_CALLBACK 801
#define ZVT_SID_CACHE_CALLBACK_EX 814 /* with a pointer of yours; if that is null, it is overwritten with the environment: no const record */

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

/* Function. Called when a server wants a client certificate. zvt_attribute_get_data tells you what the server accepts. Answer
 *   0                         after setting ZVT_KEYRING_LABEL on the connection, to send that certificate,
 *   ZVT_ERROR_NO_CERTIFICATE  to send none,
 *   anything else             to give up.
 *
 * A resumption asks for no certificate. So a session that was made with a certificate is resumed only by a connection whose
 * ZVT_KEYRING_LABEL names that certificate from the start. A session for which the function chose none is resumed by no other connection.
 * If the function answers ZVT_SOC_REQUEST_CERTIFICATE with another certificate than the connection had, the client keeps no further
 * tickets of that connection. */
#define ZVT_CLIENT_CERT_CALLBACK 802
typedef int (*zvt_clientCertCallback)(void* soc);

/* Record. Judges the peer's chain; answer 0 to accept it. chain starts with the length of the rest in three bytes. Then come the
 * certificates in DER, each after its length in three bytes.
 *
 * With ZVT_VALIDATION_AFTER_LIBRARY, you are asked only if status is 0, ZVTVAL_ERROR_UNKNOWN_CRIT_XTNS or
 * ZVTVAL_ERROR_NO_CRLS_FOR_CRL_DIST_PTS. Any other chain, such as an untrusted one, is refused without asking you. Your own refusal does
 * not change the last validation error.
 *
 * Do not set pass-through for the same role: the library would judge nobody, and never ask you. So the second of the two settings is
 * refused with ZVT_CONFLICTING_VALIDATION_SETTING. If the role was settled after both, zvt_secure_soc_init answers that, before it sends
 * anything.
 *
 * To judge alone, use ZVT_VALIDATION_BY_APPLICATION and no pass-through. Then check the name constraints yourself too:
 * ZVT_HOST_MATCHED_ID ignores them. */
#define ZVT_CERT_VALIDATION_CALLBACK 805
typedef int (*zvt_validateCertificate)(unsigned char* chain, int status);

#define ZVT_VALIDATION_BY_APPLICATION 900 /* validationMode: the library does not judge; status is 900, invocationMode is ignored */
#define ZVT_VALIDATION_AFTER_LIBRARY 901
#define ZVT_VALIDATION_CHAIN_RECEIVED 950 /* invocationMode: the chain as the peer sent it; any unknown value means this */
#define ZVT_VALIDATION_CHAIN_BUILT 951    /* as the library built it */
#define ZVT_VALIDATION_CHAIN_LEAF 952     /* only the peer's own certificate */

typedef struct CertValidationCallbackRecord {
    zvt_validateCertificate validateCertificate;
    uint32_t validationMode;
    uint32_t invocationMode;
} CertValidationCallbackRecord;

/* Functions. The first is called when a peer's certificates have arrived (only in TLS 1.3), the second when a queued check is done.
 * userData is what ZVT_USER_DATA holds, or null. */
#define ZVT_PEER_CERT_READY_CALLBACK 817
#define ZVT_VALIDATION_DONE_CALLBACK 816
typedef void (*zvt_peerCertReadyCallback)(void* soc, void* userData);
typedef void (*zvt_validationDoneCallback)(void* soc, void* userData);

/* Functions (environment or connection). The first is called when a certificate has expired, the second when it will expire in the given
 * number of days. On an environment, they report the trusted certificates in its key store; on a connection, its own certificate. A
 * connection's ZVT_CERT_PENDING_EXPIRY_DAYS is 0 until you set it. */
#define ZVT_CERT_EXPIRY_CALLBACK 812
#define ZVT_CERT_PENDING_EXPIRY_CALLBACK 813
typedef void (*zvt_certExpiryCallback)(void* handle, const char* label);
typedef void (*zvt_certPendingExpiryCallback)(void* handle, const char* label, int days);

/* Record (environment or connection), for clients. With a loginPrompt, the keys of all tokens are added to ZVT_DATA_ACCEPTABLE_KEY_LABELS
 * before the client-certificate callback is called.
 *   insertPrompt  Called for an empty slot. It may be null.
 *   loginPrompt   Called for a token that needs its PIN. Write the PIN to pin, with its NUL, in at most ZVT_PKCS11_PIN_SIZE bytes. The
 *                 buffer comes empty, or holds ZVT_PKCS11_PIN_REFUSED after a wrong PIN. If you leave it as it came, the PIN is asked for
 *                 on the reader's keypad. The buffer is wiped afterwards.
 * The login lasts until the token is pulled or the environment is closed. */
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

/* Function, for servers before TLS 1.3. Called when a session is about to be resumed from the cache. If you raise *sessionType from
 * ZVT_SERVER_SESSION, there is a full handshake instead, which asks for a certificate. Other changes are ignored. It is not called for
 * new clients, nor for those of TLS 1.3: to demand certificates, set ZVT_SESSION_TYPE. */
#define ZVT_RESET_SESSION_TYPE_CALLBACK 806
typedef void (*zvt_resetSessionTypeCallback)(int* sessionType, const char* sessionId);

/* Functions. The first is called when the keys are about to be replaced, by a key update of TLS 1.3 or, only on a server, by a
 * renegotiation. The second is called with ZVT_ENFORCE_GCM_RESTRICTION_EX and AES-GCM before TLS 1.3, when a key has 16384 records left:
 * renegotiate then. */
#define ZVT_CIPHER_SESSION_RESET 807
#define ZVT_CIPHER_HIGHWATER_CALLBACK 818
typedef void (*zvt_cipherSessionResetCallback)(void* soc);
typedef void (*zvt_cipherHighwaterCallback)(void* soc, int fd, void* userData);

/* ---- Events of an environment ---- */

/* Function. Called when the environment is about to go. Do not use the handle after that. */
#define ZVT_ENVIRONMENT_CLOSE_CALLBACK 804
typedef void (*zvt_environmentCloseCallback)(void* env);

/* Functions. The first gets each record of the trace, the second a report of an unexpected failure. Closing their environment waits for
 * them: during that call, hold no lock that they take.
 *
 * Until zvt_start_trace changes the masks, the trace hook gets only information. An environment with a trace hook cannot be initialised:
 * open one just for the hook. */
#define ZVT_TRACE_HOOK 809
#define ZVT_YCAP_CALLBACK 819
typedef void (*zvt_traceHookCallback)(void* env, const char* text, int length);
typedef void (*zvt_ycapCallback)(void* env);

/* ---- Services that the application provides ---- */

/* Function. Called before each connection to a directory, with the server that is about to be opened. This happens at init and on the
 * threads of handshakes. Unless you answer 0, that server counts as dead. *size is the size of the record. result1 and result2 have no
 * effect. */
#define ZVT_LDAP_INIT 808

typedef struct LdapInitRecord {
    int reserved;
    const char* server;
    int port;
    int result2;
    int result1;
} LdapInitRecord;

typedef int (*zvt_ldapInitCallback)(void* env, LdapInitRecord* record, int* size);

/* Function. Makes the HTTP transfers for revocation in place of libcurl, on any thread and on several at once. Time-outs and redirects
 * are up to you. Answer soon: handshakes wait for it, even if it is only about an own staple.
 *   request1     the URL
 *   request2     the proxy as host:port, or empty
 *   requestFlag  1 for POST
 *   request3     the content type
 *   request4     the body in base64
 * The function is called twice. With a null buffer, store the answer's length in *length. The second time, fill the buffer; you may lower
 * *length. Store the HTTP status in *resultCode, where only 200 counts. Answer 0 unless the transfer failed. */
#define ZVT_CURL_CALLBACK 820
typedef int (*zvt_curlCallback)(void* env, const char* request1, const char* request2, int requestFlag, const char* request3, const char* request4,
                                char* buffer, int* length, int* resultCode);

/* Functions. The init calls the first before it attaches the crypto provider and the second after, both with 0. Their answers have no
 * effect. */
#define ZVT_QOR_ATTR_SET 810
#define ZVT_QOR_ATTR_GET 815
typedef int (*zvt_qorAttrSetCallback)(int value);
typedef int (*zvt_qorAttrGetCallback)(int value);

/* ====================================================================================================================
 * Certificate information
 *
 * Ids of the items that describe a certificate. Any of them may be missing. Items of lists, such as alternative names, come once for each
 * entry. A part of a name comes only once, with its last value: only the _DN items hold all values. Values are texts, unless the comment
 * says otherwise.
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

#define CERT_INFO_NOT_BEFORE 662      /* seconds since 1970, at most 2147483647: for dates from 2038 on, take _NUM */
#define CERT_INFO_NOT_BEFORE_NUM 686  /* "20310504120000" */
#define CERT_INFO_NOT_BEFORE_TEXT 681 /* "2031-05-04 12:00:00 UTC" */
#define CERT_INFO_NOT_AFTER 663
#define CERT_INFO_NOT_AFTER_NUM 687
#define CERT_INFO_NOT_AFTER_TEXT 682

#define CERT_INFO_KEY_ALG_OID 664
#define CERT_INFO_KEY_BITS 665
#define CERT_INFO_PUBLIC_KEY 666 /* bytes */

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
