// OpenSSL's libssl, used as its manual pages describe.

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <stdexcept>

#include "library.h"

namespace {

void check(bool succeeded, const char* what) {
    if (succeeded)
        return;
    char reason[256];
    ERR_error_string_n(ERR_get_error(), reason, sizeof reason);
    throw std::runtime_error(std::string(what) + ": " + reason);
}

// The BIO only refers to the text, without a copy, and is gone when the function returns. Text
// that cannot be parsed gives a null pointer, which the callers' checks then turn into an
// exception.
template <class T>
std::unique_ptr<T, void (*)(T*)> readPEM(const std::string& text, T* (*reader)(BIO*, T**, pem_password_cb*, void*), void (*release)(T*)) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> in(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())), BIO_free);
    return {reader(in.get(), nullptr, nullptr, nullptr), release};
}

// The BIO does not own the End, which is part of the Wire, so the Wire must outlive the
// connection.
End& endOf(BIO* bio) {
    return *static_cast<End*>(BIO_get_data(bio));
}

BIO_METHOD* wireMethod() {
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "wire");
        BIO_meth_set_read(made, [](BIO* bio, char* buffer, int length) {
            BIO_clear_retry_flags(bio);
            const std::size_t taken = endOf(bio).in->read(buffer, static_cast<std::size_t>(length));
            if (taken != 0)
                return static_cast<int>(taken);
            // An empty wire is no failure. The retry flag makes SSL_get_error answer
            // SSL_ERROR_WANT_READ, on which step gives the turn to the other end; without it the
            // handshake would fail.
            BIO_set_retry_read(bio);
            return -1;
        });
        BIO_meth_set_write(made, [](BIO* bio, const char* bytes, int length) {
            endOf(bio).out->write(bytes, static_cast<std::size_t>(length));
            return length;
        });
        // libssl flushes after it has written a flight of messages and takes 0 as a failure, so
        // this command must return 1.
        BIO_meth_set_ctrl(made, [](BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH ? 1L : 0L; });
        BIO_meth_set_create(made, [](BIO* bio) {
            BIO_set_init(bio, 1);
            return 1;
        });
        return made;
    }();
    return method;
}

using Context = std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)>;
using Socket = std::unique_ptr<SSL, decltype(&SSL_free)>;
using Session = std::unique_ptr<SSL_SESSION, decltype(&SSL_SESSION_free)>;

Context makeContext(const Task& task) {
    const bool isTLS13 = task.version == Version::TLS13, isDTLS = task.version == Version::DTLS12;
    Context context(SSL_CTX_new(isDTLS ? DTLS_method() : TLS_method()), SSL_CTX_free);
    const int version = isDTLS ? DTLS1_2_VERSION : isTLS13 ? TLS1_3_VERSION : TLS1_2_VERSION;
    check(SSL_CTX_set_min_proto_version(context.get(), version) == 1 && SSL_CTX_set_max_proto_version(context.get(), version) == 1, "version");
    // TLS 1.3 suites have a list of their own, which takes the standard names. The older list
    // takes OpenSSL's names, so TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256 is translated to
    // ECDHE-RSA-AES128-GCM-SHA256.
    if (isTLS13)
        check(SSL_CTX_set_ciphersuites(context.get(), task.suite.c_str()) == 1, "suite");
    else
        check(SSL_CTX_set_cipher_list(context.get(), OPENSSL_cipher_name(task.suite.c_str())) == 1, "suite");
    check(SSL_CTX_set1_groups_list(context.get(), isTLS13 ? "X25519" : "P-256") == 1, "group");
    // Otherwise a server that also trusts the root would complete its chain from that store and
    // send the root too.
    SSL_CTX_set_mode(context.get(), SSL_MODE_NO_AUTO_CHAIN);
    return context;
}

// The store takes its own reference to the root, so the local one may be released. The second
// verify flag has an effect only on servers, which then reject a client without a certificate.
void trust(SSL_CTX* context, const pki::Identity& authority) {
    const auto root = readPEM(authority.certificatePEM(), PEM_read_bio_X509, X509_free);
    check(X509_STORE_add_cert(SSL_CTX_get_cert_store(context), root.get()) == 1, "root");
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
}

void show(SSL_CTX* context, const pki::Identity& own) {
    const auto certificate = readPEM(own.certificatePEM(), PEM_read_bio_X509, X509_free);
    const auto key = readPEM(own.keyPEM(), PEM_read_bio_PrivateKey, EVP_PKEY_free);
    check(SSL_CTX_use_certificate(context, certificate.get()) == 1 && SSL_CTX_use_PrivateKey(context, key.get()) == 1, "key");
}

Context makeClient(const Task& task, const pki::Identity& root, const pki::Identity* own) {
    Context context = makeContext(task);
    trust(context.get(), root);
    if (own != nullptr)
        show(context.get(), *own);
    return context;
}

// All clients get the same cookie, which costs the least time.
void askForCookies(SSL_CTX* context) {
    constexpr unsigned cookieLength = 32;
    SSL_CTX_set_options(context, SSL_OP_COOKIE_EXCHANGE);
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);  // like our library, which keeps no DTLS sessions
    SSL_CTX_set_cookie_generate_cb(context, [](SSL*, unsigned char* cookie, unsigned* length) {
        std::memset(cookie, 'c', *length = cookieLength);
        return 1;
    });
    SSL_CTX_set_cookie_verify_cb(context, [](SSL*, const unsigned char*, unsigned length) { return int{length == cookieLength}; });
}

Context makeServer(const Task& task, const pki::Identity& root, const pki::Identity& own) {
    Context context = makeContext(task);
    show(context.get(), own);
    // A server asks for a certificate only if it verifies its peer, so without this call clients
    // are not asked for one.
    if (task.strangers == Strangers::clients)
        trust(context.get(), root);
    if (task.version == Version::DTLS12)
        askForCookies(context.get());
    // Without tickets, TLS 1.2 resumes by session ID from the cache in this context. The number of
    // tickets below matters only to TLS 1.3.
    if (task.version != Version::TLS13)
        SSL_CTX_set_options(context.get(), SSL_OP_NO_TICKET);
    check(SSL_CTX_set_num_tickets(context.get(), task.resumes ? 1 : 0) == 1, "tickets");
    check(SSL_CTX_set_session_id_context(context.get(), reinterpret_cast<const unsigned char*>("bench"), 5) == 1, "session context");
    return context;
}

// Both sockets work on the two ends of one Wire. The session belongs to the library and passes
// from one connection to the next: the constructor offers it, the destructor replaces it.
class LibsslConnection : public Connection {
public:
    LibsslConnection(SSL_CTX* client, SSL_CTX* server, Wire& wire, Session* session)
        : d_client(open(client, wire.client)), d_server(open(server, wire.server)), d_session(session) {
        SSL_set_connect_state(d_client.get());
        SSL_set_accept_state(d_server.get());
        if (d_session != nullptr && *d_session)
            SSL_set_session(d_client.get(), d_session->get());
    }
    // The session is fetched this late because TLS 1.3 tickets arrive after the handshake, when
    // the client reads data. SSL_get1_session adds a reference, which d_session then owns.
    ~LibsslConnection() override {
        if (d_session != nullptr)
            d_session->reset(SSL_get1_session(d_client.get()));
        for (SSL* socket : {d_client.get(), d_server.get()})
            SSL_set_shutdown(socket, SSL_SENT_SHUTDOWN | SSL_RECEIVED_SHUTDOWN);  // otherwise the session cannot be resumed
    }
    LibsslConnection(const LibsslConnection&) = delete;
    LibsslConnection& operator=(const LibsslConnection&) = delete;

    // The client goes first because the server has nothing to answer before the ClientHello. An
    // end that has finished is not called again, while the other still reads its last messages.
    void shakeHands() override {
        bool clientDone = false, serverDone = false;
        while (!clientDone || !serverDone) {
            clientDone = clientDone || step(d_client.get());
            serverDone = serverDone || step(d_server.get());
        }
    }
    void send(bool fromServer, const char* bytes, int length) override {
        check(SSL_write((fromServer ? d_server : d_client).get(), bytes, length) == length, "SSL_write");
    }
    void receive(bool atServer, char* buffer, int length) override {
        // SSL_read returns at most one record, so 1 MiB takes at least 64 calls of 16384 bytes.
        for (int received = 0; received < length;) {
            const int count = SSL_read((atServer ? d_server : d_client).get(), buffer + received, length - received);
            check(count > 0, "SSL_read");
            received += count;
        }
    }
    bool isResumed() const override { return SSL_session_reused(d_client.get()) == 1; }

private:
    Socket d_client, d_server;
    Session* d_session;

    static Socket open(SSL_CTX* context, End& end) {
        Socket socket(SSL_new(context), SSL_free);
        BIO* const bio = BIO_new(wireMethod());
        BIO_set_data(bio, &end);
        SSL_set_bio(socket.get(), bio, bio);
        if (SSL_is_dtls(socket.get()) == 1) {
            // The wire cannot answer a query for the path MTU, so libssl is told not to ask and
            // gets a fixed value.
            SSL_set_options(socket.get(), SSL_OP_NO_QUERY_MTU);
            check(SSL_set_mtu(socket.get(), pathMtu) != 0, "path MTU");
        }
        return socket;
    }
    static bool step(SSL* socket) {
        const int result = SSL_do_handshake(socket);
        check(result == 1 || SSL_get_error(socket, result) == SSL_ERROR_WANT_READ, "SSL_do_handshake");
        return result == 1;
    }
};

// The contexts outlast the single connections, because a server's context holds the session cache
// and the ticket keys that a later handshake needs.
class Libssl : public Library {
public:
    Libssl(const Task& task, const Identities& identities) : d_resumes(task.resumes) {
        if (task.strangers == Strangers::clients) {
            for (const pki::Identity& stranger : identities.strangers)
                d_clients.add(makeClient(task, identities.root, &stranger));
        } else {
            d_clients.add(makeClient(task, identities.root, nullptr));
        }
        for (const pki::Identity& server : task.strangers == Strangers::servers ? identities.strangers : std::vector{identities.server})
            d_servers.add(makeServer(task, identities.root, server));
    }
    std::unique_ptr<Connection> connect(Wire& wire) override {
        // Without resumption the connection gets a null pointer and leaves d_session alone, so
        // connections on several threads do not share it.
        return std::make_unique<LibsslConnection>(d_clients.next().get(), d_servers.next().get(), wire, d_resumes ? &d_session : nullptr);
    }

private:
    Side<Context> d_clients, d_servers;
    bool d_resumes;
    Session d_session{nullptr, SSL_SESSION_free};
};

}  // namespace

std::unique_ptr<Library> makeLibssl(const Task& task, const Identities& identities) {
    return std::make_unique<Libssl>(task, identities);
}
