/*
 * Turns command-line options into a configured environment, and results of the library into text
 * for people. take_option() fills the settings, and open_environment() applies them in a fixed
 * order, stopping at the first failure. After that, shake_hands() drives a connection, and
 * report_handshake() or describe() tells how it went. Functions that return int codes use 0 for
 * success, while the yes-or-no questions return 1 for yes.
 */
#include "common.h"

#include <poll.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "datagram.h"

/* Starts at 1 to skip the program's name. It looks at every argument, so --help also counts where
   the value of another option would stand. */
int wants_help(int argc, char** argv) {
    for (int i = 1; i < argc; i++)
        if (strcmp(argv[i], "--help") == 0)
            return 1;
    return 0;
}

/* Keeps the pointers without copying the texts, so they must stay valid as long as the settings
   are used. A known option with an unusable value falls through to the end like an unknown one:
   --post-quantum with anything but "on" or "off", or a 65th --attribute, for which the array has
   no room. */
int take_option(struct settings* settings, const char* name, const char* value) {
    if (strcmp(name, "--keyring") == 0)
        settings->keyring = value;
    else if (strcmp(name, "--password") == 0)
        settings->password = value;
    else if (strcmp(name, "--stash") == 0)
        settings->stash = value;
    else if (strcmp(name, "--label") == 0)
        settings->label = value;
    else if (strcmp(name, "--protocols") == 0)
        settings->protocols = value;
    else if (strcmp(name, "--post-quantum") == 0 && (strcmp(value, "on") == 0 || strcmp(value, "off") == 0))
        settings->postQuantum = strcmp(value, "on") == 0;
    else if (strcmp(name, "--trace") == 0)
        settings->trace = value;
    else if (strcmp(name, "--attribute") == 0 && settings->attributeCount < 64)
        settings->attributes[settings->attributeCount++] = value;
    else
        return 0;
    return 1;
}

void report(const char* place, int code) {
    fprintf(stderr, "%s: %s: %s\n", place, zvt_strerror(code), zvt_msgerror(code));
}

/* Without --protocols the answer is no, which fits the default of TLS 1.2 and 1.3 in
   open_environment(). The search for a part of the text is enough, because only the DTLS names
   contain "dtls". */
int speaks_datagrams(const struct settings* settings) {
    return settings->protocols != NULL && strstr(settings->protocols, "dtls") != NULL;
}

/* Sets every version explicitly, because by default old versions are on and new ones off. */
static int set_protocols(void* env, const char* list) {
    static const struct {
        const char* name;
        int attribute, on, off;
    } versions[] = {
        {"ssl2", ZVT_PROTOCOL_SSLV2, ZVT_PROTOCOL_SSLV2_ON, ZVT_PROTOCOL_SSLV2_OFF},
        {"ssl3", ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_ON, ZVT_PROTOCOL_SSLV3_OFF},
        {"tls1.0", ZVT_PROTOCOL_TLSV10, ZVT_TRUE, ZVT_FALSE},
        {"tls1.1", ZVT_PROTOCOL_TLSV11, ZVT_TRUE, ZVT_FALSE},
        {"tls1.2", ZVT_PROTOCOL_TLSV12, ZVT_TRUE, ZVT_FALSE},
        {"tls1.3", ZVT_PROTOCOL_TLSV13, ZVT_TRUE, ZVT_FALSE},
        {"dtls1.0", ZVT_PROTOCOL_DTLSV10, ZVT_TRUE, ZVT_FALSE}, /* these two switch all others off */
        {"dtls1.2", ZVT_PROTOCOL_DTLSV12, ZVT_TRUE, ZVT_FALSE},
    };
    enum { count = sizeof versions / sizeof *versions };
    /* The whole list is read before any attribute is set, so a misspelt name leaves the
       environment unchanged. */
    int wanted[count] = {0};

    while (*list != '\0') {
        size_t length = strcspn(list, ",");
        int i = 0;
        /* Comparing the length as well rules out prefixes: "tls1" has 4 characters and does not
           match "tls1.0" with 6. */
        while (i < count && (strlen(versions[i].name) != length || strncmp(versions[i].name, list, length) != 0))
            i++;
        if (i == count) {
            fprintf(stderr, "--protocols: there is no '%.*s', only ssl2, ssl3, tls1.0, tls1.1, tls1.2, tls1.3, dtls1.0 and dtls1.2\n", (int)length,
                    list);
            return ZVT_INVALID_PARAMETER;
        }
        wanted[i] = 1;
        list += length;
        /* Skips the comma if there is one. For "tls1.2,tls1.3" the list moves on by 6 + 1
           characters, and a comma at the very end is accepted. An empty name before a comma is an
           error, since no version has length 0. */
        list += *list == ',';
    }

    int code = 0;
    /* Versions that were not named are switched off, not left alone. The DTLS rows come last in
       the table, and so are applied after all TLS and SSL rows. */
    for (int i = 0; i < count && code == 0; i++)
        code = zvt_attribute_set_enum(env, versions[i].attribute, wanted[i] ? versions[i].on : versions[i].off);
    return code;
}

/* Enables checks that may be off in a new environment. */
static int set_checks(void* env) {
    static const struct {
        int attribute, value;
    } checks[] = {
        {ZVT_SERVER_AUTH_TYPE, ZVT_SERVER_AUTH_FULL},      /* overrides the environment variable of that name */
        {ZVT_VALIDATE_EXTENDEDKEYUSAGE_ENABLE, ZVT_TRUE},  /* rejects certificates for other purposes, such as mail */
        {ZVT_RENEGOTIATION_PEER_IDENTITY_CHECK, ZVT_TRUE}, /* a renegotiation must not change the peer whose name was checked */
    };
    int code = 0;
    for (size_t i = 0; i < sizeof checks / sizeof *checks && code == 0; i++)
        code = zvt_attribute_set_enum(env, checks[i].attribute, checks[i].value);
    return code;
}

/* Takes a text like "enum:4003=1". */
static int set_attribute(void* env, const char* text) {
    /* Room for 7 letters, the limit in the format below, and the terminating zero. */
    char kind[8];
    int id, start = 0;
    /* %n does not count towards the result and is reached only after the "=", so start stays 0 if
       that is missing. For "enum:4003=1" it becomes 10, and text + 10 is "1". A text that does not
       fit gets an empty kind, so that no branch below uses an id that was never read. */
    if (sscanf(text, "%7[a-z]:%d=%n", kind, &id, &start) != 2 || start == 0)
        kind[0] = '\0';
    if (strcmp(kind, "buffer") == 0)
        return zvt_attribute_set_buffer(env, id, text + start, 0);
    if (strcmp(kind, "enum") == 0)
        return zvt_attribute_set_enum(env, id, atoi(text + start));
    if (strcmp(kind, "number") == 0)
        return zvt_attribute_set_numeric_value(env, id, atoi(text + start));
    fprintf(stderr, "--attribute takes buffer:ID=TEXT, enum:ID=NUMBER or number:ID=NUMBER, with the numbers that zvtssl.h has for the names.\n");
    return ZVT_INVALID_PARAMETER;
}

/* Only suites whose recorded traffic stays secret even if the server's key is lost later. The library's default list starts with others. */
static const char suites[] =
    "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256,"
    "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384,TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384,"
    "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256,TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256";

int wants_ssl2(const struct settings* settings) {
    return settings->protocols != NULL && strstr(settings->protocols, "ssl2") != NULL;
}

/* Every step runs only if code is still 0, so the first failure skips the rest. By then, place
   names the option or step to blame in the report. The caller owns the returned environment and
   still has to call zvt_environment_init. */
void* open_environment(const struct settings* settings, int sessionType) {
    const struct {
        const char *option, *value;
        int attribute;
    } texts[] = {
        {"--keyring", settings->keyring, ZVT_KEYRING_FILE},
        {"--password", settings->password, ZVT_KEYRING_PW},
        {"--stash", settings->stash, ZVT_KEYRING_STASH_FILE},
        {"--label", settings->label, ZVT_KEYRING_LABEL},
    };
    const char* protocols = settings->protocols != NULL ? settings->protocols : "tls1.2,tls1.3";
    void* env = NULL;
    const char* place = "--trace";
    int code = 0;

    /* Tracing starts before the environment exists, so that the trace can cover its opening too.
       ZVT_TRACE_STARTED is a success that is not 0, so it has to be mapped before the checks that
       follow. */
    if (settings->trace != NULL) {
        code = zvt_start_trace(settings->trace, ~0u, ~0u);
        if (code == ZVT_TRACE_STARTED)
            code = 0;
    }
    if (code == 0) {
        place = "open";
        code = zvt_environment_open(&env);
    }
    if (code == 0)
        code = zvt_attribute_set_enum(env, ZVT_SESSION_TYPE, sessionType);
    if (code == 0 && wants_ssl2(settings)) /* SSL 2.0 has no cipher until one is set: triple DES, then RC4 */
        code = zvt_attribute_set_buffer(env, ZVT_V2_CIPHER_SPECS, "71", 0);
    if (code == 0 && !wants_ssl2(settings)) /* allows resumption without a cache on the server */
        code = zvt_attribute_set_enum(env, ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, ZVT_TRUE);
    if (code == 0 && strstr(protocols, "ssl") == NULL) /* many servers require it of a client, but it excludes SSL 2.0 and 3.0 */
        code = zvt_attribute_set_enum(env, ZVT_SSL_EXTN_EXTENDEDMASTERSECRET_CLIENT_ENABLE, ZVT_TRUE);
    if (code == 0)
        code = zvt_attribute_set_buffer(env, ZVT_TLSV12_CIPHER_SPECS_EX, suites, 0);
    if (code == 0)
        code = zvt_attribute_set_buffer(env, ZVT_DTLSV12_CIPHER_SPECS_EX, suites, 0);
    if (code == 0 && speaks_datagrams(settings))
        code = use_datagrams(env);
    if (code == 0)
        code = set_checks(env);
    if (code == 0 && strstr(protocols, "ssl") == NULL) /* the remaining machines that use SSL have shorter keys */
        code = zvt_attribute_set_numeric_value(env, ZVT_MIN_RSA_KEY_SIZE, 2048);
    /* From here on, place changes with each option, so that a failure is reported under the name
       the user typed. The steps before it share "open". */
    if (code == 0) {
        place = "--protocols";
        code = set_protocols(env, protocols);
    }
    if (code == 0 && settings->postQuantum) {
        place = "--post-quantum";
        code = zvt_attribute_set_enum(env, ZVT_PQCDEMO_ENABLE, ZVT_TRUE);
    }
    for (size_t i = 0; i < sizeof texts / sizeof *texts && code == 0; i++) {
        place = texts[i].option;
        /* Options that were not given stay null and leave the library's own setting in place. */
        if (texts[i].value != NULL)
            code = zvt_attribute_set_buffer(env, texts[i].attribute, texts[i].value, 0);
    }
    /* These come last so that a user can override what the steps above have set, such as the
       minimum key size. */
    for (int i = 0; i < settings->attributeCount && code == 0; i++) {
        place = settings->attributes[i];
        code = set_attribute(env, place);
    }
    if (code == 0)
        return env;
    report(place, code);
    /* A failure to start the trace or to open the environment leaves nothing to close. */
    if (env != NULL)
        zvt_environment_close(&env);
    return NULL;
}

/* This thread has nothing else to do, so it polls. An event loop with many connections waits for ZVT_VALIDATION_DONE_CALLBACK instead. */
int waited_for_verdict(int code) {
    /* With no descriptors, poll() is just a pause of one millisecond, which keeps the caller's
       loop from using a whole processor. ZVT_EVENT_WANT_HANDSHAKE also asks for a repeat, but
       without a pause. */
    if (code == ZVT_EVENT_WANT_VALIDATE)
        poll(NULL, 0, 1);
    return code == ZVT_EVENT_WANT_VALIDATE || code == ZVT_EVENT_WANT_HANDSHAKE;
}

/* Ends with 0 or with the first code that is not about a verdict. That code may be an error or
   another event, so the caller has to look at it. */
int shake_hands(void* soc) {
    int code;
    do
        code = zvt_secure_soc_init(soc);
    while (waited_for_verdict(code));
    return code;
}

/* The attribute packs the alert as 256 * description + level. A fatal alert 120 is 30722: the
   remainder 2 is the level, and the quotient 120 is the result. Warnings, a null connection and a
   failed query all give -1, because 0 is a valid description. */
static int fatal_alert(void* soc, int attribute) {
    enum { fatal = 2 };
    int alert = 0;
    return soc != NULL && zvt_attribute_get_numeric_value(soc, attribute, &alert) == 0 && alert % 256 == fatal ? alert / 256 : -1;
}

int alert_of(void* soc) {
    return fatal_alert(soc, ZVT_TLS_ALERT_VALUE_RECEIVED);
}

int sent_alert_of(void* soc) {
    return fatal_alert(soc, ZVT_TLS_ALERT_VALUE_SENT);
}

/* Accepts a null connection, for which it prints only the code. An alert from the peer is
   mentioned first. An alert of this side appears only if no certificate error explains it better. */
int report_handshake(void* soc, int code) {
    const int reason = soc != NULL ? zvt_get_last_validation_error(soc) : 0, alert = alert_of(soc);
    const int sent = sent_alert_of(soc); /* often says more than the code: 120 is "no application protocol in common" */
    report("handshake", code);
    if (alert >= 0)
        fprintf(stderr, "The other side refused, with alert %d. RFC 8446, section 6, names them.\n", alert);
    else if (sent >= 0 && reason == 0)
        fprintf(stderr, "This side refused, with alert %d. RFC 8446, section 6, names them.\n", sent);
    /* Avoids printing the same meaning twice if the handshake already failed with the
       certificate's code. */
    if (reason != 0 && reason != code)
        report("certificate", reason);
    if (reason != 0 && *text_of(soc, ZVT_VALIDATIONFAIL_SUBJECT) != '\0') /* the certificate may be that of an authority */
        fprintf(stderr, "That is about the certificate of %s.\n", text_of(soc, ZVT_VALIDATIONFAIL_SUBJECT));
    return reason != 0 ? reason : code;
}

/* Covers only the codes for which there is something concrete to try. For the others the caller
   gets null and must not print it. */
const char* advice_for_settings(int code) {
    switch (code) {
        case ZVT_KEYRING_OPEN_ERROR:
        case ZVT_KEYFILE_IO_ERROR:
            return "Does this file exist, and may this user read it?";
        case ZVT_KEYFILE_INVALID_FORMAT:
            return "The file has to be PEM or PKCS#12.";
        case ZVT_ERROR_BAD_KEYFILE_PASSWORD:
            return "Look at --password, or at --stash: a file that is missing, or that everybody can read, is not used.";
        case ZVT_BAD_FORMAT_OR_INVALID_PASSWORD:
            return "Look at --password.";
        case ZVT_ERROR_LOAD_ZVTLIB:
            return "OCSP and lists need libcurl, directories libldap: --trace FILE names the one that is missing.";
        default:
            return NULL;
    }
}

/* Never returns null, so callers can look at the first character or print the text without a
   check. */
const char* text_of(void* soc, int attribute) {
    const char* text = NULL;
    int length = 0;
    return zvt_attribute_get_buffer(soc, attribute, &text, &length) == 0 && text != NULL ? text : "";
}

/* If the version cannot be read, the answer is no, and is_clean_close() then applies the stricter
   rule of TLS. */
int speaks_ssl2(void* soc) {
    int version = 0;
    return zvt_attribute_get_enum(soc, ZVT_PROTOCOL_USED, &version) == 0 && version == ZVT_PROTOCOL_USED_SSLV2;
}

/* For TLS, a closed socket is not enough: the last alert received must be the closing one. In the
   packing that fatal_alert() takes apart, this is 256 * 0 + 1 = 1. */
int is_clean_close(void* soc, int code) {
    enum { closeNotify = 1 }; /* level "warning", description 0 */
    int alert = 0;
    if (speaks_ssl2(soc)) /* SSL 2.0 has no closing alert, so nobody can tell a complete stream from a truncated one */
        return code == ZVT_ERROR_IO;
    return code == ZVT_ERROR_SOCKET_CLOSED && zvt_attribute_get_numeric_value(soc, ZVT_TLS_ALERT_VALUE_RECEIVED, &alert) == 0 && alert == closeNotify;
}

/* Writes at most size bytes, including the terminating zero, and cuts off a longer description. It
   is meant for the time after the handshake, when version, suite and peer are known. */
void describe(void* soc, char* line, int size) {
    char version[16], suite[80], group[80];
    cms_cert_data_elem_t* items = NULL;
    const char *peer = "without a certificate", *name;
    /* These values stand if the queries below fail, so the session is then called new and without
       the post-quantum mode. */
    int count = 0, first = ZVT_SID_IS_FIRST, postQuantum = 0;

    /* Each text is copied at once, because the next call for the connection may invalidate what
       text_of() returned. */
    snprintf(version, sizeof version, "%s", text_of(soc, ZVT_CONNECT_SEC_TYPE));
    snprintf(suite, sizeof suite, "%s", text_of(soc, ZVT_CONNECT_CIPHER_SPEC_EX));
    snprintf(group, sizeof group, "%s", text_of(soc, ZVT_TLS_EXTN_SUPPORTED_GROUP_USED));
    /* Keeps the part after the last underscore, here "X25519". A text without an underscore, such
       as "NONE" or an empty one, gives null, and the line then leaves out the group and its space. */
    name = strrchr(group, '_'); /* for example ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519; "NONE" before TLS 1.3 */
    zvt_attribute_get_enum(soc, ZVT_SID_FIRST, &first);
    zvt_attribute_get_enum(soc, ZVT_PQCDEMO_NEGOTIATED, &postQuantum); /* the peer may have declined the mode */
    /* Tells three cases apart: no certificate, a certificate without a subject, and one with a
       subject, whose name is printed. */
    if (zvt_attribute_get_cert_info(soc, ZVT_CERT_INFO_PEER, &items, &count) == 0 && items != NULL) {
        peer = "with a certificate that has no subject";
        for (int i = 0; i < count; i++)
            if (items[i].id == CERT_INFO_SUBJECT_DN && items[i].length != 0)
                peer = items[i].value;
    }

    snprintf(line, (size_t)size, "%s %s%s%s%s, %s session, peer %s", version, suite, name != NULL ? " " : "", name != NULL ? name + 1 : "",
             postQuantum ? ", post-quantum" : "", first == ZVT_SID_NOT_FIRST ? "resumed" : "new", peer);
}
