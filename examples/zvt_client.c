/*
 * Connects to a TLS server, or with --protocols dtls1.2 to a DTLS server,
 * sends standard input and prints what comes back.
 *
 *     echo hello | zvt_client localhost 4433 --ca root.pem
 *
 * The socket is non-blocking: TLS may have to read before it can write, so a program that serves two sides must never block in one
 * call. The library returns an event instead of waiting, and one poll() waits for everything.
 */
#include <arpa/inet.h>
#include <errno.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <time.h>
#include <unistd.h>

#include "common.h"
#include "datagram.h"

enum { farewellMilliseconds = 5000, silenceSeconds = 10 };

static int speaksDatagrams;

static int is_event(int code) {
    return code == ZVT_EVENT_IO_WANT_READ || code == ZVT_EVENT_IO_WANT_WRITE;
}

static void wait_for(int fd, int event) {
    struct pollfd entry = {fd, event == ZVT_EVENT_IO_WANT_WRITE ? POLLOUT : POLLIN, 0};
    poll(&entry, 1, speaksDatagrams ? datagramWaitMilliseconds : silenceSeconds * 1000);
}

static time_t steady_seconds(void) {
    struct timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec;
}

static int connect_to(const char* host, const char* port) {
    struct addrinfo hints = {0}, *found = NULL;
    int fd = -1, on = 1, error;
    hints.ai_socktype = speaksDatagrams ? SOCK_DGRAM : SOCK_STREAM;
    hints.ai_family = speaksDatagrams && strcmp(host, "localhost") == 0 ? AF_INET : AF_UNSPEC; /* UDP does not show which address works */
    error = getaddrinfo(host, port, &hints, &found);
    if (error != 0) {
        fprintf(stderr, "%s: %s\n", host, gai_strerror(error));
        return -1;
    }
    for (struct addrinfo* next = found; next != NULL && fd < 0; next = next->ai_next) {
        fd = socket(next->ai_family, next->ai_socktype, next->ai_protocol);
        if (fd >= 0 && connect(fd, next->ai_addr, next->ai_addrlen) != 0) {
            error = errno;
            close(fd);
            errno = error;
            fd = -1;
        }
    }
    freeaddrinfo(found);
    if (fd < 0)
        fprintf(stderr, "%s port %s: %s\n", host, port, strerror(errno));
    else if (!speaksDatagrams) /* otherwise a short write waits until the previous one is acknowledged, which may take 40 ms */
        setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return fd;
}

static void stop_blocking(int fd) {
    fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) | O_NONBLOCK);
}

/* Advice for the fatal alert of a server; null if there was none. */
static const char* advice_for_alert(int alert) {
    switch (alert) {
        case -1:
            return NULL;
        case 40:
            return "Client and server share no version (--protocols), cipher suite (common.c names ours) or group, the server wants a client\n"
                   "certificate (--keyring, --label), or its own key does not suit this client: its log tells.";
        case 44:
        case 45:
            return "The server takes our certificate for revoked or expired: look at --keyring and --label, and at the server's clock.";
        case 48:
            return "The server does not trust the authority of our certificate: look at --keyring and --label.";
        case 42:
        case 43:
        case 46:
        case 116:
            return "The server wants another client certificate, or one at all (--keyring, --label), or it cannot use its own: its log tells.";
        case 70:
            return "Client and server share no version: look at --protocols.";
        case 112:
            return "The server does not know this name: --name HOST asks for another.";
        case 120:
            return "The server speaks none of the application protocols that were offered.";
        default:
            return "The server's log may tell why.";
    }
}

/* Prints advice after a failure. If there is no connection, soc is null. */
static void advise(void* soc, int code) {
    static const char chain[] =
        "Either the root of the server's chain is not in the file given with --ca, or the server fails to send the certificates between.\n"
        "Those may stand in that file too.";
    static const char ownKey[] = "The server takes no signature of our key, or of its authority's. RSA 2048 and P-256 suit all, Ed25519 none.";
    static const struct {
        int code;
        const char* advice;
    } advices[] = {
        {ZVTVAL_ERROR_ROOT_NOT_TRUSTED, chain},
        {ZVTVAL_ERROR_NO_CHAIN_BUILT, chain},
        {ZVTVAL_ERROR_CERT_EXPIRED, "The server needs a new certificate, or this machine's clock is wrong."},
        {ZVTVAL_ERROR_CERT_NOT_YET_VALID, "Is this machine's clock right?"},
        {ZVTVAL_ERROR_EXTKEYUSG_BADAUTH, "This certificate is not made for servers: the server needs another."},
        {ZVTVAL_ERROR_INCORRECT_KEYSIZE, "The server needs another key: RSA 2048 and P-256 suit all."},
        {ZVTVAL_ERROR_REVOKED_CERT, "The server's certificate or that of an authority above it is revoked: do not trust this server."},
        {ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED, "No OCSP responder gave a usable answer: --trace FILE tells why."},
        {ZVTVAL_ERROR_NO_CRLS_FOR_CRL_DIST_PTS, "No usable revocation list was found: --trace FILE tells why."},
        {ZVTVAL_ERROR_NO_AVAILABLE_CRL_DATASOURCE, "No source of revocation lists could be asked: --trace FILE tells why."},
        {ZVT_ERROR_NO_CERTIFICATE, ownKey},
        {ZVT_ERROR_CERTIFICATE_INVALIDSIGALG, ownKey},
        {ZVT_ERROR_NO_CIPHERS, "Client and server share no version or cipher suite: look at --protocols, and at the suites in common.c."},
        {ZVT_ERROR_PROTOCOL_MISMATCH, "Client and server share no version: look at --protocols."},
        {ZVT_ERROR_BAD_MESSAGE, "Does the server speak TLS on this port, and a version that --protocols names? --trace FILE shows what came."},
        {ZVT_ERROR_IO, "Is the server there, on this port and with this protocol? --trace FILE tells what the system said."},
        {ZVT_ERROR_SOCKET_CLOSED, "The server ended the connection: its log may tell why. It may want a client certificate (--keyring, --label)."},
    };
    const char* text = advice_for_alert(alert_of(soc));
    for (size_t i = 0; i < sizeof advices / sizeof *advices && text == NULL; i++)
        if (advices[i].code == code)
            text = advices[i].advice;
    if (text == NULL)
        text = advice_for_settings(code);
    fprintf(stderr, "%s\n", text != NULL ? text : "--trace FILE writes down what happened.");
}

/* The library has checked the certificate's chain. The application has to check the name in the certificate. */
static int is_server_named(void* soc, const char* name) {
    if (strcmp(text_of(soc, ZVT_HOST_MATCHED_ID), name) == 0)
        return 1;
    fprintf(stderr, "The server's certificate is good, but not for %s. --name HOST expects another name.\n", name);
    return 0;
}

static int handshake(void* soc, int fd, const char* name) {
    char line[1024];
    const time_t start = steady_seconds();
    int code, isLate = 0;
    while (is_event(code = shake_hands(soc))) {
        wait_for(fd, code);
        if (!isLate && (isLate = steady_seconds() - start >= silenceSeconds)) /* it may still succeed, and the user can end the program */
            fprintf(stderr, "Still no handshake after %d seconds. Is this the right port, and does the server speak %s?\n", silenceSeconds,
                    speaksDatagrams ? "DTLS there, over a path that loses none of its datagrams" : "TLS there");
    }
    if (code != 0) {
        advise(soc, report_handshake(soc, code));
        return 0;
    }
    describe(soc, line, sizeof line);
    fprintf(stderr, "%s\n", line);
    return is_server_named(soc, name);
}

static int print(const char* data, int count) {
    if (fwrite(data, 1, (size_t)count, stdout) == (size_t)count && fflush(stdout) == 0)
        return 1;
    perror("standard output");
    return 0;
}

static int end_sending(void* soc, int fd) {
    if (speaks_ssl2(soc))
        return shutdown(fd, SHUT_WR) == 0 ? 0 : ZVT_ERROR_IO;
    return zvt_secure_soc_misc(soc, ZVT_SOC_SHUTDOWN);
}

/* Reports why an established connection has ended. */
static void explain_end(void* soc, int code) {
    const int alert = alert_of(soc);
    report("transfer", code);
    if (alert >= 0) /* in TLS 1.3, a server checks the client's certificate after the client's handshake has finished */
        fprintf(stderr, "The server refused to go on, with alert %d. RFC 8446, section 6, names them.\n", alert);
    if (code == ZVT_ERROR_SOCKET_CLOSED && alert < 0)
        fprintf(stderr, "The server closed without a goodbye. Many do so behind a whole answer, but an answer that was cut off looks the same.\n");
    else
        advise(soc, code);
}

/* Transfers data in both directions until the server closes, and returns whether everything has arrived. Continues to read while a write is blocked,
 * because the server may be blocked by its own answer. */
static int transfer(void* soc, int fd, int input) {
    char data[16384];
    int count = 0, most = 0, is_input_over = 0;
    int sending = 0; /* the event that the last write or shutdown has returned */
    int code = zvt_attribute_get_numeric_value(soc, ZVT_MTU, &most);
    if (most > (int)sizeof data)
        most = (int)sizeof data;
    stop_blocking(fd);

    while (code == 0) {
        struct pollfd entries[2] = {{fd, POLLIN, 0}, {sending != 0 || is_input_over ? -1 : input, POLLIN, 0}};

        /* Read until the library wants more from the socket: it may hold bytes that poll() does not see. */
        while ((code = zvt_secure_soc_read(soc, data, sizeof data, &count)) == 0) {
            if (!print(data, count))
                return 0;
        }
        if (!is_event(code) && code != ZVT_WOULD_BLOCK) /* DTLS returns ZVT_WOULD_BLOCK */
            break;
        if (code == ZVT_EVENT_IO_WANT_WRITE || sending == ZVT_EVENT_IO_WANT_WRITE)
            entries[0].events |= POLLOUT;
        if (poll(entries, 2, speaksDatagrams && is_input_over ? farewellMilliseconds : -1) == 0)
            return 1; /* the closing alert may get lost in DTLS */

        code = 0;
        if (entries[1].revents != 0) {
            ssize_t got = read(input, data, (size_t)most);
            is_input_over = got <= 0; /* end of input; before TLS 1.3, some servers break off their answer now */
            code = is_input_over ? end_sending(soc, fd) : zvt_secure_soc_write(soc, data, (int)got, &count);
        } else if (sending != 0) { /* the library has the data: an empty write continues with them */
            code = is_input_over ? end_sending(soc, fd) : zvt_secure_soc_write(soc, NULL, 0, &count);
        }
        sending = is_event(code) ? code : 0;
        if (sending != 0)
            code = 0;
    }
    if (is_clean_close(soc, code))
        return 1;
    while (zvt_secure_soc_read(soc, data, sizeof data, &count) == 0 && print(data, count)) {
        /* after a failed write, the server's last data may still be there */
    }
    explain_end(soc, code);
    return 0;
}

/* For --reconnect: says if the session was not resumed, which is mostly the server's choice. */
static void explain_new_session(void* soc) {
    int first = ZVT_SID_NOT_FIRST;
    zvt_attribute_get_enum(soc, ZVT_SID_FIRST, &first);
    if (speaksDatagrams)
        fprintf(stderr, "DTLS resumes no sessions here.\n");
    else if (first == ZVT_SID_IS_FIRST)
        fprintf(stderr, "The session was not resumed: the server has given no ticket, or did not take it.\n");
}

static int talk(void* env, const char* host, const char* port, const char* name, int input, int mayBeSsl2, int isRepeated) {
    unsigned char address[16];
    int isAddress = inet_pton(AF_INET, name, address) == 1 || inet_pton(AF_INET6, name, address) == 1;
    int fd = connect_to(host, port), code, good = 0;
    void* soc = NULL;
    if (fd < 0)
        return 0;
    if (!mayBeSsl2) /* SSL 2.0 needs a blocking socket for its handshake */
        stop_blocking(fd);

    code = zvt_secure_soc_open(env, &soc);
    if (code == 0)
        code = zvt_attribute_set_numeric_value(soc, ZVT_FD, fd);
    if (code == 0 && !isAddress && !mayBeSsl2) /* the server may choose its certificate by this name, which SSL 2.0 cannot send */
        code = zvt_attribute_set_buffer(soc, ZVT_SSL_EXTN_SERVERNAME_REQUEST, name, (int)strlen(name) + 1);
    if (code == 0)
        code = zvt_attribute_set_buffer(soc, ZVT_HOST_URI_REFID, name, 0);
    if (code == 0) /* sessions are cached under this ID: use a separate one for each server whose name is checked */
        code = zvt_attribute_set_buffer(soc, ZVT_PEER_ID, "server", 0);
    if (code != 0)
        report("connection", code);
    else
        good = handshake(soc, fd, name);
    if (good && isRepeated && !mayBeSsl2)
        explain_new_session(soc);
    good = good && transfer(soc, fd, input);

    if (soc != NULL)
        zvt_secure_soc_close(&soc);
    close(fd);
    return good;
}

/* Standard input can be read only once, so --reconnect sends a copy of it. */
static int copy_input(void) {
    FILE* copy = tmpfile();
    char data[16384];
    ssize_t count = 0;
    int isWhole = copy != NULL;
    while (isWhole && (count = read(STDIN_FILENO, data, sizeof data)) > 0)
        isWhole = fwrite(data, 1, (size_t)count, copy) == (size_t)count;
    if (!isWhole || count < 0 || fflush(copy) != 0) {
        perror(count < 0 ? "standard input" : "temporary file");
        exit(1);
    }
    return fileno(copy);
}

static const char usage[] =
    "zvt_client HOST PORT (--ca FILE | --keyring FILE) [--name HOST] [--password TEXT | --stash FILE] [--label TEXT]\n"
    "           [--protocols tls1.2,tls1.3|dtls1.2] [--post-quantum on|off] [--attribute KIND:ID=VALUE]... [--reconnect N] [--trace FILE]\n";

int main(int argc, char** argv) {
    struct settings settings = {0};
    const char* name = argc > 1 ? argv[1] : NULL;
    int again = 0, input = STDIN_FILENO, good = 1, code;
    void* env;

    if (wants_help(argc, argv)) {
        printf("%s", usage);
        return 0;
    }
    for (int i = 3; i < argc; i += 2) {
        const char* value = argv[i + 1];
        if (value != NULL && strcmp(argv[i], "--ca") == 0) {
            settings.keyring = value;
        } else if (value != NULL && strcmp(argv[i], "--name") == 0) {
            name = value;
        } else if (value != NULL && strcmp(argv[i], "--reconnect") == 0) {
            again = atoi(value);
        } else if (value == NULL || !take_option(&settings, argv[i], value)) {
            fprintf(stderr, "%s: unknown, or without a value\n%s", argv[i], usage);
            return 2;
        }
    }
    if (argc < 3 || settings.keyring == NULL) {
        fprintf(stderr, "%s", usage);
        return 2;
    }

    speaksDatagrams = speaks_datagrams(&settings);
    env = open_environment(&settings, ZVT_CLIENT_SESSION);
    if (env == NULL)
        return 1;
    zvt_attribute_set_enum(env, ZVT_USE_IO_EVENTS, ZVT_TRUE);
    zvt_attribute_set_enum(env, ZVT_USE_IO_EVENTS_HANDSHAKE, ZVT_TRUE);
    code = zvt_environment_init(env);
    if (code != 0) {
        report(settings.keyring, code);
        advise(NULL, code);
        good = 0;
    }

    if (again > 0)
        input = copy_input();
    for (int i = 0; i <= again && good; i++) {
        if (again > 0)
            lseek(input, 0, SEEK_SET);
        good = talk(env, argv[1], argv[2], name, input, wants_ssl2(&settings), i > 0);
    }
    zvt_environment_close(&env);
    return good ? 0 : 1;
}
