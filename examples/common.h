/* What both example programs share: settings from the command line, and results told to a person. */
#ifndef EXAMPLES_COMMON_H
#define EXAMPLES_COMMON_H

#include <zvtssl.h>

struct settings {
    const char* keyring;   /* PKCS#12 file, or PEM file with certificates and keys */
    const char* password;  /* of the keyring */
    const char* stash;     /* or a file that holds it */
    const char* label;     /* the key to use */
    const char* protocols; /* "tls1.2,tls1.3" */
    int postQuantum;       /* offer the hybrid mode, which speaks TLS 1.3 alone */
    const char* trace;
    const char* attributes[64]; /* "KIND:ID=VALUE" */
    int attributeCount;
};

/* Is --help on the command line? */
int wants_help(int argc, char** argv);

/* Takes one option of the command line. 0: it is none of these. */
int take_option(struct settings* settings, const char* name, const char* value);

/* Do these settings ask for DTLS, and so for UDP? */
int speaks_datagrams(const struct settings* settings);

/* Opens an environment with these settings, ready for zvt_environment_init. Null after a failure, which has been reported. */
void* open_environment(const struct settings* settings, int sessionType);

/* Does --protocols name SSL 2.0? Has this connection agreed on it? It needs a socket that waits for its handshake, and knows no goodbye. */
int wants_ssl2(const struct settings* settings);
int speaks_ssl2(void* soc);

/* Prints the name and meaning of a result code, behind the place where it came up. */
void report(const char* place, int code);

/* Has the call stopped for the check of a chain (ZVT_USE_VALIDATION_EVENTS)? Then it is now time to repeat it. */
int waited_for_verdict(int code);

/* zvt_secure_soc_init, which waits while the library's workers check the chain. */
int shake_hands(void* soc);

/* The number of the alert with which the other side has refused to go on; -1: it has not. */
int alert_of(void* soc);

/* The same for an alert of this side. */
int sent_alert_of(void* soc);

/* Reports a failed handshake, and what was wrong with the peer's certificate if that was the matter. Answers the code that tells most. */
int report_handshake(void* soc, int code);

/* What to look at when zvt_environment_init has failed; null: nobody can tell. */
const char* advice_for_settings(int code);

/* Looks up a text attribute of a connection; empty when it has none. Valid until the next call for the connection. */
const char* text_of(void* soc, int attribute);

/* Was this a good end? Only a peer that says goodbye has sent everything; a connection that just breaks off may have been cut. */
int is_clean_close(void* soc, int code);

/* "TLSV13 TLS_AES_256_GCM_SHA384 X25519, new session, peer CN=localhost" */
void describe(void* soc, char* line, int size);

#endif
