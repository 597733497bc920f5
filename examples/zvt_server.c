/*
 * A TLS server on this machine, which sends back what it receives or, with --reply http, a small page.
 *
 *     zvt_server --port 4433 --keyring server.p12 --password secret --reply http
 *
 * Each thread serves one connection at a time, over blocking sockets. All threads share one environment. With
 * --protocols dtls1.2, the sockets are UDP sockets.
 */
#include <arpa/inet.h>
#include <errno.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <pthread.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <time.h>
#include <unistd.h>

#include "common.h"
#include "datagram.h"

enum { maxThreads = 256, strangerSeconds = 2, handshakeSeconds = 10, exchangeSeconds = 30, farewellSeconds = 2 };

static void* env;
static int listener, speaksHttp, speaksDatagrams, asksForCertificate;

/* The client of each thread. After the deadline, the main thread shuts the socket down, which ends the call that waits for it. Otherwise a few slow
 * clients could occupy all threads. SO_RCVTIMEO is not enough: it starts again with every byte. */
struct client {
    int fd; /* -1: none */
    time_t deadline;
};
static pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;
static struct client clients[maxThreads];
static int isStopping;

static time_t steady_seconds(void) {
    struct timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec;
}

static void allow_seconds(struct client* client, int seconds) {
    pthread_mutex_lock(&lock);
    client->deadline = steady_seconds() + seconds;
    pthread_mutex_unlock(&lock);
}

/* A call on a datagram socket waits only for a moment, and cannot notice that the client has gone. */
static int may_wait_for(const struct client* client) {
    return speaksDatagrams && !isStopping && steady_seconds() < client->deadline;
}

/* The address of the first datagram may be forged. The transcript is empty until the client has proved that it receives datagrams there. */
static int is_stranger(void* soc) {
    const char* transcript;
    int length = 0;
    return speaksDatagrams && (zvt_attribute_get_buffer(soc, ZVT_HANDSHAKE_TRANSCRIPT, &transcript, &length) != 0 || length == 0);
}

static int handshake(void* soc, struct client* client) {
    int code, wasStranger = speaksDatagrams;
    do {
        code = shake_hands(soc);
        if (wasStranger && !(wasStranger = is_stranger(soc)))
            allow_seconds(client, handshakeSeconds);
    } while ((code == ZVT_EVENT_IO_WANT_READ || code == ZVT_EVENT_IO_WANT_WRITE) && may_wait_for(client));
    return code;
}

static int receive(void* soc, const struct client* client, char* data, int size, int* count) {
    int code;
    do
        code = zvt_secure_soc_read(soc, data, size, count);
    while (waited_for_verdict(code) || (code == ZVT_WOULD_BLOCK && may_wait_for(client))); /* a renegotiation may need the check of another chain */
    return code;
}

/* Each write in DTLS sends one datagram, of at most ZVT_MTU bytes. */
static int send_all(void* soc, const char* data, int length) {
    int most = length, written = 0;
    int code = speaksDatagrams ? zvt_attribute_get_numeric_value(soc, ZVT_MTU, &most) : 0;
    for (int done = 0; done < length && code == 0; done += written)
        code = zvt_secure_soc_write(soc, data + done, length - done < most ? length - done : most, &written);
    return code;
}

static void echo(void* soc, struct client* client) {
    char data[16384];
    int code, count = 0;
    while ((code = receive(soc, client, data, sizeof data, &count)) == 0 && (code = send_all(soc, data, count)) == 0)
        allow_seconds(client, exchangeSeconds);
    if (!is_clean_close(soc, code) && !isStopping)
        report("transfer", code);
}

/* Accepts any request: it ends with an empty line. */
static void answer_request(void* soc, const struct client* client, const char* description) {
    char request[16384], page[2048];
    int length = 0, count = 0, code;
    do {
        code = receive(soc, client, request + length, (int)sizeof request - 1 - length, &count);
        if (code != 0) {
            if (!is_clean_close(soc, code) && !isStopping)
                report("request", code);
            return;
        }
        length += count;
        request[length] = '\0';
    } while (strstr(request, "\r\n\r\n") == NULL && strstr(request, "\n\n") == NULL && length < (int)sizeof request - 1);

    length = snprintf(page, sizeof page,
                      "HTTP/1.1 200 OK\r\nContent-Type: text/plain; charset=utf-8\r\nConnection: close\r\n\r\n"
                      "Hello. This connection is secured with\n%s\n",
                      description);
    if (length >= (int)sizeof page)
        length = (int)sizeof page - 1;
    code = send_all(soc, page, length);
    if (code != 0)
        report("answer", code);
}

/* close() resets a connection that has unread data, and the client may then lose our last bytes. So the rest is read first. */
static void await_end(int fd) {
    char data[4096];
    shutdown(fd, SHUT_WR);
    while (recv(fd, data, sizeof data, 0) > 0) {
    }
}

/* Advice after a failed handshake with a client; null if the report says enough. */
static const char* advice_for_client(void* soc, int code) {
    enum { handshakeFailure = 40, noApplicationProtocol = 120 };
    const int sent = sent_alert_of(soc);
    switch (alert_of(soc)) {
        case -1:
            break;
        case 42:
        case 46:
        case 48:
            return "The client does not accept the server's certificate: it has to trust its root.";
        default:
            return NULL;
    }
    if (sent == noApplicationProtocol)
        return "The client speaks none of this server's application protocols.";
    switch (code) {
        case ZVT_ERROR_BAD_MESSAGE:
            return "Does the client speak TLS, as with https:// and not http://, and without a proxy's line in front? --trace FILE shows what came.";
        case ZVT_ERROR_NO_CIPHERS:
            return "Look at --protocols, at the cipher suites in common.c, and at the groups that the client offers.";
        case ZVT_ERROR_UNSUPPORTED:
            return sent == handshakeFailure ? "Client and server share no group or kind of signature." : NULL;
        case ZVT_ERROR_NO_CERTIFICATE:
            if (!asksForCertificate || sent == handshakeFailure)
                return "The client takes no signature of the server's key, or of its authority's. RSA 2048 and P-256 suit everybody.";
            /* fall through */
        case ZVT_ERROR_BAD_CERT:
            return "The client has shown no certificate. --client-auth request would let it in.";
        case ZVTVAL_ERROR_NO_CHAIN_BUILT:
        case ZVTVAL_ERROR_ROOT_NOT_TRUSTED:
            return "Either the root of the client's chain is not in the server's --keyring, or the client fails to send the certificates between.";
        default:
            return NULL;
    }
}

static void serve(struct client* client) {
    char description[1024];
    void* soc = NULL;
    int code = zvt_secure_soc_open(env, &soc);
    if (code == 0)
        code = zvt_attribute_set_numeric_value(soc, ZVT_FD, client->fd);
    if (code == 0)
        code = handshake(soc, client);
    if (code == 0) {
        describe(soc, description, sizeof description);
        printf("%s\n", description);
        allow_seconds(client, exchangeSeconds);
        if (speaksHttp)
            answer_request(soc, client, description);
        else
            echo(soc, client);
        allow_seconds(client, farewellSeconds);
        zvt_secure_soc_misc(soc, ZVT_SOC_SHUTDOWN); /* sends the closing alert, unless the connection has failed */
        if (!speaksDatagrams)
            await_end(client->fd);
    } else if (!isStopping) {
        const char* advice = advice_for_client(soc, report_handshake(soc, code));
        if (advice != NULL)
            fprintf(stderr, "%s\n", advice);
    }
    if (soc != NULL)
        zvt_secure_soc_close(&soc);
}

static int accept_client(void) {
    static pthread_mutex_t turn = PTHREAD_MUTEX_INITIALIZER;
    int fd, on = 1;
    if (!speaksDatagrams) {
        fd = accept(listener, NULL, NULL);
        if (fd >= 0) /* otherwise the first answer may wait until the tickets before it are acknowledged */
            setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        return fd;
    }
    pthread_mutex_lock(&turn);
    fd = isStopping ? -1 : accept_datagram_client(&listener);
    pthread_mutex_unlock(&turn);
    return fd;
}

static void* work(void* slot) {
    struct client* mine = slot;
    for (;;) {
        int fd = accept_client(), stopping;
        pthread_mutex_lock(&lock);
        stopping = isStopping;
        mine->fd = fd;
        mine->deadline = steady_seconds() + (speaksDatagrams ? strangerSeconds : handshakeSeconds);
        pthread_mutex_unlock(&lock);
        if (fd >= 0 && !stopping)
            serve(mine);

        pthread_mutex_lock(&lock);
        mine->fd = -1;
        pthread_mutex_unlock(&lock);
        if (fd >= 0)
            close(fd);
        if (stopping)
            return NULL;
        if (fd < 0 && errno != EINTR && errno != ECONNABORTED && errno != EAGAIN) {
            perror("accept");
            sleep(1); /* for example out of descriptors, which may pass */
        }
    }
}

static int open_stream_listener(int port) {
    struct sockaddr_in address = {0};
    int fd = socket(AF_INET, SOCK_STREAM, 0), on = 1;
    address.sin_family = AF_INET;
    address.sin_port = htons((unsigned short)port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    return bind(fd, (struct sockaddr*)&address, sizeof address) == 0 && listen(fd, 64) == 0 ? fd : -1;
}

static int listen_on(int port) {
    struct sockaddr_in address;
    socklen_t size = sizeof address;
    listener = speaksDatagrams ? open_datagram_listener(port) : open_stream_listener(port);
    if (listener < 0 || getsockname(listener, (struct sockaddr*)&address, &size) != 0) {
        perror("listen");
        return 0;
    }
    printf("listening on 127.0.0.1:%d\n", ntohs(address.sin_port));
    return 1;
}

static void cut_off_clients(int threads) {
    pthread_mutex_lock(&lock);
    for (int i = 0; i < threads; i++) {
        if (clients[i].fd < 0 || (!isStopping && steady_seconds() <= clients[i].deadline))
            continue;
        if (!isStopping)
            fprintf(stderr, "a client is too slow, and is cut off\n");
        shutdown(clients[i].fd, SHUT_RDWR);
    }
    pthread_mutex_unlock(&lock);
}

static void run(int threads) {
    const struct timespec oneSecond = {1, 0};
    pthread_t workers[maxThreads];
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &signals, NULL); /* the threads inherit this mask, so that only sigtimedwait gets the signals */
    for (int i = 0; i < threads; i++) {
        clients[i].fd = -1;
        if (pthread_create(&workers[i], NULL, work, &clients[i]) != 0) {
            fprintf(stderr, "%d threads in place of %d\n", i, threads);
            threads = i;
        }
    }
    while (sigtimedwait(&signals, NULL, &oneSecond) < 0)
        cut_off_clients(threads);

    pthread_mutex_lock(&lock);
    isStopping = 1;
    if (!speaksDatagrams) /* a datagram listener wakes up by itself, and may be replaced at this moment */
        shutdown(listener, SHUT_RDWR);
    pthread_mutex_unlock(&lock);
    cut_off_clients(threads);
    for (int i = 0; i < threads; i++)
        pthread_join(workers[i], NULL);
}

/* Does the server's certificate have a key or a signature of Ed25519 or Ed448? */
static int has_edwards_algorithm(void) {
    static const char edwards[] = "1.3.101.";
    cms_cert_data_elem_t* items = NULL;
    int count = 0;
    if (zvt_attribute_get_cert_info(env, ZVT_CERT_INFO_LOCAL, &items, &count) != 0 || items == NULL)
        return 0;
    for (int i = 0; i < count; i++) {
        const int id = items[i].id;
        if ((id == CERT_INFO_KEY_ALG_OID || id == CERT_INFO_SIG_ALG_OID) && strncmp(items[i].value, edwards, sizeof edwards - 1) == 0)
            return 1;
    }
    return 0;
}

/* Is the server's certificate valid today? Then an expired certificate in its chain is that of an authority. */
static int is_own_certificate_current(void) {
    const time_t now = time(NULL);
    struct tm utc;
    char text[16];
    cms_cert_data_elem_t* items = NULL;
    int count = 0, begun = 0, ended = 1;
    strftime(text, sizeof text, "%Y%m%d%H%M%S", gmtime_r(&now, &utc));
    if (zvt_attribute_get_cert_info(env, ZVT_CERT_INFO_LOCAL, &items, &count) != 0 || items == NULL)
        return 0;
    for (int i = 0; i < count; i++) {
        if (items[i].id == CERT_INFO_NOT_BEFORE_NUM)
            begun = strcmp(items[i].value, text) <= 0;
        else if (items[i].id == CERT_INFO_NOT_AFTER_NUM)
            ended = strcmp(items[i].value, text) < 0;
    }
    return begun && !ended;
}

/* Init succeeds even without a usable key, or with an expired certificate. Every handshake would then fail as if the client were at fault. */
static int has_usable_key(const struct settings* settings) {
    void* soc = NULL;
    int code = zvt_secure_soc_open(env, &soc), reason = 0;
    if (code == 0) {
        code = zvt_secure_soc_misc(soc, ZVT_SOC_VALIDATE_OWN_CERT);
        reason = zvt_get_last_validation_error(soc);
        zvt_secure_soc_close(&soc);
    }
    if (code == 0 && settings->attributeCount == 0 && has_edwards_algorithm()) { /* the check above accepts such keys */
        fprintf(stderr, "%s: the library serves no key of Ed25519 or Ed448, nor one that such an authority has signed: take RSA 2048 or P-256.\n",
                settings->keyring);
        return 0;
    }
    /* Without --label, --attribute may select the key in another way. */
    if (code == 0 || (code == ZVT_ERROR_BAD_KEYFILE_LABEL && settings->attributeCount > 0 && settings->label == NULL))
        return 1;
    report(settings->keyring, code);
    if (reason != 0)
        report("certificate", reason);
    if (reason == ZVTVAL_ERROR_CERT_EXPIRED && is_own_certificate_current()) {
        fprintf(stderr, "It is one of the server's authorities: clients that know another one go on.\n");
        return 1;
    }
    if (reason == ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED) {
        fprintf(stderr, "The server starts all the same, because its clients can find out for themselves.\n");
        return 1;
    }
    if (reason == ZVTVAL_ERROR_EXTKEYUSG_BADAUTH)
        fprintf(stderr, "This certificate is not made for servers.\n");
    else if (reason == ZVTVAL_ERROR_CERT_EXPIRED || reason == ZVTVAL_ERROR_CERT_NOT_YET_VALID)
        fprintf(stderr, "If that is not so, this machine's clock is wrong.\n");
    else if (code == ZVT_ERROR_CERT_VALIDATION)
        fprintf(stderr, "The server's own chain is incomplete or not valid: the file needs the certificates of its authorities, up to the root.\n");
    else if (code == ZVT_ERROR_BAD_KEYFILE_LABEL)
        fprintf(stderr,
                "The file needs a key with the certificate that fits it, under the --label if one is given. 'openssl pkey' converts keys that\n"
                "are marked RSA PRIVATE KEY or EC PRIVATE KEY. --trace FILE tells what was passed over.\n");
    return 0;
}

static const char usage[] =
    "zvt_server --keyring FILE [--port N] [--password TEXT | --stash FILE] [--label TEXT] [--protocols tls1.2,tls1.3|dtls1.2]\n"
    "           [--client-auth none|request|require] [--reply echo|http] [--attribute KIND:ID=VALUE]... [--threads N] [--trace FILE]\n"
    "           [--post-quantum on|off]\n";

/* Returns the session type for a value of --client-auth, or 0 if the value is unknown. */
static int session_type(const char* clientAuth) {
    if (strcmp(clientAuth, "none") == 0)
        return ZVT_SERVER_SESSION;
    if (strcmp(clientAuth, "request") == 0)
        return ZVT_SERVER_SESSION_WITH_CL_AUTH;
    return strcmp(clientAuth, "require") == 0 ? ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL : 0;
}

int main(int argc, char** argv) {
    struct settings settings = {0};
    int port = 0, threads = 8, type = ZVT_SERVER_SESSION, code;

    if (wants_help(argc, argv)) {
        printf("%s", usage);
        return 0;
    }
    for (int i = 1; i < argc; i += 2) {
        const char* value = argv[i + 1];
        int known = value != NULL;
        if (known && strcmp(argv[i], "--port") == 0)
            known = (port = atoi(value)) >= 0 && port < 65536;
        else if (known && strcmp(argv[i], "--threads") == 0)
            known = (threads = atoi(value)) > 0 && threads <= maxThreads;
        else if (known && strcmp(argv[i], "--client-auth") == 0)
            known = (type = session_type(value)) != 0;
        else if (known && strcmp(argv[i], "--reply") == 0)
            known = (speaksHttp = strcmp(value, "http") == 0) || strcmp(value, "echo") == 0;
        else if (known)
            known = take_option(&settings, argv[i], value);
        if (!known) {
            fprintf(stderr, "%s: unknown, or without a good value\n%s", argv[i], usage);
            return 2;
        }
    }
    if (settings.keyring == NULL) {
        fprintf(stderr, "%s", usage);
        return 2;
    }

    asksForCertificate = type != ZVT_SERVER_SESSION;
    setvbuf(stdout, NULL, _IOLBF, 0);
    speaksDatagrams = speaks_datagrams(&settings);
    env = open_environment(&settings, type);
    if (env == NULL)
        return 1;
    code = zvt_environment_init(env);
    if (code != 0) {
        const char* advice = advice_for_settings(code);
        report(settings.keyring, code);
        fprintf(stderr, "%s\n", advice != NULL ? advice : "--trace FILE writes down what happened.");
    }
    if (code == 0 && has_usable_key(&settings) && listen_on(port))
        run(threads);
    else
        code = 1;
    zvt_environment_close(&env);
    zvt_stop_trace();
    return code == 0 ? 0 : 1;
}
