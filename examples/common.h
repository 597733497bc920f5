/* Shared by both example programs: settings from the command line, and readable reports. */
#ifndef EXAMPLES_COMMON_H
#define EXAMPLES_COMMON_H

#include <zvtssl.h>

struct settings {
    const char* keyring;   /* PKCS#12 file, or PEM file with certificates and keys */
    const char* password;  /* of the keyring */
    const char* stash;     /* a file with the password */
    const char* label;     /* the key to use */
    const char* protocols; /* "tls1.2,tls1.3" */
    int postQuantum;       /* offer the hybrid mode, which uses only TLS 1.3 */
    const char* trace;
    const char* attributes[64]; /* "KIND:ID=VALUE" */
    int attributeCount;
};

/* Is --help on the command line? */
int wants_help(int argc, char** argv);

/* Takes one option of the command line. Returns 0 if the option is unknown or its value is not valid. */
int take_option(struct settings* settings, const char* name, const char* value);

/* Do these settings ask for DTLS, and so for UDP? */
int speaks_datagrams(const struct settings* settings);

/* Opens an environment with these settings, ready for zvt_environment_init. Null after a failure, which has been reported. */
void* open_environment(const struct settings* settings, int sessionType);

/* Does --protocols name SSL 2.0? Does this connection use it? SSL 2.0 needs a blocking socket for its handshake, and has no closing alert. */
int wants_ssl2(const struct settings* settings);
int speaks_ssl2(void* soc);

/* Prints the name and meaning of a result code, after the place where it occurred. */
void report(const char* place, int code);

/* Was the call interrupted by the check of a chain (ZVT_USE_VALIDATION_EVENTS)? Then this waits a moment, and the caller repeats the call. */
int waited_for_verdict(int code);

/* Calls zvt_secure_soc_init until it no longer waits for the check of a chain. */
int shake_hands(void* soc);

/* The number of the fatal alert that the peer has sent, or -1. */
int alert_of(void* soc);

/* The number of the fatal alert that this side has sent, or -1. */
int sent_alert_of(void* soc);

/* Reports a failed handshake, and what was wrong with the peer's certificate, if that was the cause. Returns the more specific code. */
int report_handshake(void* soc, int code);

/* Advice after a failure of zvt_environment_init, or null. */
const char* advice_for_settings(int code);

/* Returns a text attribute of a connection, or "" if it has none. Valid until the next call for the connection. */
const char* text_of(void* soc, int attribute);

/* Did the connection end properly? Only a closing alert shows that the peer has sent everything; otherwise the data may be truncated. */
int is_clean_close(void* soc, int code);

/* "TLSV13 TLS_AES_256_GCM_SHA384 X25519, new session, peer CN=localhost" */
void describe(void* soc, char* line, int size);

#endif
