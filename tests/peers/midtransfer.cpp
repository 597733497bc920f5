// New handshakes while megabytes are transferred in both directions. OpenSSL's library is the peer, because its tool cannot be told to renegotiate
// without a pause. OpenSSL ends the connection if data arrives between a hello and the Finished, so the library must hold its writes back.

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <thread>

#include "peers/programs.h"

namespace {

// A piece of 15000 bytes fits into one TLS record, which holds at most 16384. The 4194304 bytes
// make 279 full pieces and a last one of 9304.
constexpr std::size_t total = 4 << 20, atOnce = 15000;

// The fixed seed gives the same bytes in every run, and both ends compare what they receive with
// this one string. A static local is initialized once even if two threads ask for it together.
const std::string& text() {
    static const std::string instance = [] {
        std::mt19937 random(5);
        std::string bytes(total, '\0');
        for (char& byte : bytes)
            byte = static_cast<char>(random());
        return bytes;
    }();
    return instance;
}

// One end of the transfer: the progress of both directions, and the next piece.
struct Progress {
    // Atomic, because with two threads the writer changes one counter and the reader the other,
    // while both look at the two in isOver().
    std::atomic<std::size_t> sent{0}, received{0};

    // substr() shortens the last piece by itself, and gives an empty one when everything is sent.
    std::string_view next() const { return std::string_view(text()).substr(sent, atOnce); }
    // Compares the bytes with the text at the current position, so a lost, repeated or reordered
    // piece shows as a mismatch. The length is checked first, so surplus bytes fail too. A count
    // of 0 is right and changes nothing.
    bool take(const char* bytes, std::size_t count) {
        const bool isRight = count <= total - received && std::string_view(text()).substr(received, count) == std::string_view(bytes, count);
        received += count;
        return isRight;
    }
    bool isOver() const { return sent == total && received == total; }
};

void waitFor(int fd, bool forRoom) {
    // Room is asked for only if something waits to be sent. A socket is writable most of the time,
    // so POLLOUT without need would turn the callers' loops into busy ones. After a second without
    // events the caller simply tries again.
    pollfd ready{fd, static_cast<short>(POLLIN | (forRoom ? POLLOUT : 0)), 0};
    poll(&ready, 1, 1000);
}

// Drives OpenSSL through two memory BIOs: moveBytes() carries the encrypted bytes between them and
// the socket, while read() and write() handle the plain text. All of this happens on the one
// thread that calls run().
class OpensslPeer {
public:
    OpensslPeer(int fd, bool isServer, bool renegotiates) : d_fd(fd), d_isServer(isServer), d_renegotiates(renegotiates) {
        makeNonBlocking(fd);
        // TLS 1.3 has no renegotiation, so the version is pinned to 1.2.
        SSL_CTX_set_min_proto_version(d_context.get(), TLS1_2_VERSION);
        SSL_CTX_set_max_proto_version(d_context.get(), TLS1_2_VERSION);
        // Without this option, an OpenSSL 3 server refuses a handshake that the client begins.
        SSL_CTX_set_options(d_context.get(), SSL_OP_ALLOW_CLIENT_RENEGOTIATION);
        SSL_CTX_use_certificate_file(d_context.get(), Authority::get().rsaFile.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(d_context.get(), Authority::get().rsaFile.c_str(), SSL_FILETYPE_PEM);
        d_ssl.reset(SSL_new(d_context.get()));
        // The SSL object takes ownership of both BIOs, so they are not freed separately.
        SSL_set_bio(d_ssl.get(), d_input, d_output);
        SSL_set_msg_callback_arg(d_ssl.get(), &d_handshakes);
        // Counts the Finished messages that this end sends, one in each handshake, the first
        // included. The first byte of a handshake message is its type.
        SSL_set_msg_callback(d_ssl.get(), [](int isSent, int, int type, const void* message, std::size_t, SSL*, void* handshakes) {
            constexpr char finished = 20;
            *static_cast<int*>(handshakes) += isSent != 0 && type == SSL3_RT_HANDSHAKE && *static_cast<const char*>(message) == finished;
        });
        isServer ? SSL_set_accept_state(d_ssl.get()) : SSL_set_connect_state(d_ssl.get());
    }
    ~OpensslPeer() { ::close(d_fd); }

    int countHandshakes() const { return d_handshakes; }

    void run() {
        // The last bytes of data are not the end: a handshake may still be running, and its
        // messages may still be queued in d_unsent.
        while (!d_progress.isOver() || SSL_in_init(d_ssl.get()) || !d_unsent.empty()) {
            renegotiate();
            const bool hasRead = read(), hasWritten = write();
            // moveBytes() stands first so that it runs in every round. The thread sleeps only if
            // neither OpenSSL nor the socket has made progress.
            if (!moveBytes() && !hasRead && !hasWritten)
                waitFor(d_fd, !d_unsent.empty());
            if (::testing::Test::HasFailure())
                return;
        }
    }

private:
    // Makes a deleter type out of a C function, so that unique_ptr need not store a function
    // pointer.
    template <auto release>
    struct Releaser {
        template <class T>
        void operator()(T* object) const {
            release(object);
        }
    };

    int d_fd;
    bool d_isServer, d_renegotiates;
    int d_begun = 0, d_handshakes = 0;
    Progress d_progress;
    // Encrypted bytes that the socket has not accepted yet, in their order.
    std::string d_unsent;
    std::unique_ptr<SSL_CTX, Releaser<SSL_CTX_free>> d_context{SSL_CTX_new(TLS_method())};
    // OpenSSL cannot continue a handshake while a write of data is blocked by a socket. So it reads and writes in memory, where nothing blocks.
    BIO* const d_input = BIO_new(BIO_s_mem());
    BIO* const d_output = BIO_new(BIO_s_mem());
    std::unique_ptr<SSL, Releaser<SSL_free>> d_ssl;

    void renegotiate() {
        // The three handshakes become due when more than 1048576, 2097152 and 3145728 bytes are
        // sent. The first one thus follows the 70th piece, at 1050000 bytes.
        const bool isDue = d_renegotiates && d_begun < 3 && d_progress.sent > total / 4 * static_cast<std::size_t>(d_begun + 1);
        if (!isDue || SSL_in_init(d_ssl.get()))
            return;
        ++d_begun;
        // This only marks the handshake as wanted. A client begins it in its next read or write,
        // but a server must send a request to the client first.
        SSL_renegotiate(d_ssl.get());
        if (d_isServer)
            SSL_do_handshake(d_ssl.get());  // sends the request
    }
    bool read() {
        char buffer[atOnce];
        const int count = SSL_read(d_ssl.get(), buffer, sizeof buffer);
        // SSL_read also advances handshakes, so it is called even when no data is expected. An
        // empty input BIO gives SSL_ERROR_WANT_READ, and any other failure is an error.
        EXPECT_TRUE(count > 0 || SSL_get_error(d_ssl.get(), count) == SSL_ERROR_WANT_READ) << "at " << d_progress.received << ": " << error();
        EXPECT_TRUE(d_progress.take(buffer, static_cast<std::size_t>(std::max(count, 0))));
        return count > 0;
    }
    bool write() {
        // The memory BIO accepts any amount, so without this limit the whole text would be
        // encrypted long before the socket could carry it, and the new handshakes would no longer
        // fall amid the transfer.
        constexpr std::size_t longestQueue = 200000;
        // No data is offered during a handshake; read() has to finish it first.
        if (SSL_in_init(d_ssl.get()) || d_progress.sent == total || d_unsent.size() > longestQueue)
            return false;
        const std::string_view piece = d_progress.next();
        const int count = SSL_write(d_ssl.get(), piece.data(), static_cast<int>(piece.size()));
        EXPECT_EQ(count, static_cast<int>(piece.size())) << error();
        d_progress.sent += piece.size();
        return true;
    }
    bool moveBytes() {
        char buffer[30000];
        const auto got = ::recv(d_fd, buffer, sizeof buffer, 0);
        if (got > 0)
            BIO_write(d_input, buffer, static_cast<int>(got));
        // Empties the output BIO completely, since handshake messages from read() gather there as
        // well as data from write().
        for (int count = 0; (count = BIO_read(d_output, buffer, sizeof buffer)) > 0;)
            d_unsent.append(buffer, static_cast<std::size_t>(count));
        // The socket may take only a part, and the rest stays for the next round. A failure gives
        // -1, which erases nothing. MSG_NOSIGNAL prevents a SIGPIPE if the other end is closed.
        const auto put = ::send(d_fd, d_unsent.data(), d_unsent.size(), MSG_NOSIGNAL);
        d_unsent.erase(0, static_cast<std::size_t>(std::max<decltype(put)>(put, 0)));
        return got > 0 || put > 0;
    }
    static std::string error() {
        char buffer[200] = "";
        ERR_error_string_n(ERR_get_error(), buffer, sizeof buffer);
        return buffer;
    }
};

// ---- The library's end, used by four kinds of applications ----

class Application {
public:
    Application(Connection& connection, bool renegotiates) : d_connection(connection), d_renegotiates(renegotiates) {}

    // The descriptor blocks here, so every call must return 0; an event code would fail the test.
    void runOnOneThread() {
        while (goesOn()) {
            operate();
            if (d_progress.sent < total)
                write({0});
            if (d_progress.received < total)
                read({0});
        }
    }
    // The calling thread writes and starts the handshakes, while the other one only reads. Both
    // use the same connection handle at the same time.
    void runOnTwoThreads() {
        std::thread reader([this] {
            while (goesOn() && d_progress.received < total)
                read({0});
        });
        while (goesOn() && d_progress.sent < total) {
            operate();
            write({0});
        }
        reader.join();
    }
    void runWithEvents() {
        makeNonBlocking(d_connection.fd);
        while (goesOn()) {
            operate();
            // Only data counts as progress. If neither direction has moved, the loop waits for the
            // socket instead of spinning.
            const std::size_t before = d_progress.sent + d_progress.received;
            if (d_progress.sent < total)
                writeWithEvents();
            if (d_progress.received < total)
                read({0, ZVT_EVENT_IO_WANT_READ, ZVT_EVENT_IO_WANT_WRITE});
            if (d_progress.sent + d_progress.received == before)
                waitFor(d_connection.fd, d_unfinished && d_lastWrite == ZVT_EVENT_IO_WANT_WRITE);
        }
    }
    void runWithRepeatedWrites() {  // reads only after a write is complete
        d_repeatsWrites = true;
        runWithEvents();
    }

private:
    Connection& d_connection;
    bool d_renegotiates, d_repeatsWrites = false;
    Progress d_progress;
    // Initialized from d_renegotiates, which must therefore be declared before it.
    int d_operationsLeft = d_renegotiates ? 3 : 0;
    // The first flag means that the renegotiation call must be repeated, the second that the
    // library still holds a piece that it could not send completely.
    bool d_isOperating = false, d_unfinished = false;
    int d_lastWrite = 0;

    bool goesOn() const { return !d_progress.isOver() && !::testing::Test::HasFailure(); }
    void operate() {
        // With 3, 2 and 1 operations left, the thresholds are 1, 2 and 3 quarters of the text. An
        // operation that has begun is repeated regardless of the progress.
        if (d_operationsLeft == 0 || (!d_isOperating && d_progress.sent < total / 4 * static_cast<std::size_t>(4 - d_operationsLeft)))
            return;
        const int code = zvt_secure_soc_misc(d_connection.handle, ZVT_SOC_RENEGOTIATE);
        ASSERT_TRUE(code == 0 || code == ZVT_WOULD_BLOCK || code == ZVT_EVENT_IO_WANT_READ || code == ZVT_EVENT_IO_WANT_WRITE) << code;
        d_isOperating = code != 0;
        d_operationsLeft -= code == 0;
    }
    void write(std::initializer_list<int> allowed) {
        // While a piece is unfinished, the call passes no bytes, because the library already has
        // them. Offering the piece again could send it twice.
        const std::string_view piece = d_unfinished ? "" : d_progress.next();
        int written = 0;
        d_lastWrite = zvt_secure_soc_write(d_connection.handle, piece.data(), static_cast<int>(piece.size()), &written);
        ASSERT_EQ(std::ranges::count(allowed, d_lastWrite), 1) << "write " << d_progress.sent << ": " << zvt_strerror(d_lastWrite);
        // ZVT_EVENT_IO_WANT_READ leaves the flag as it is. If no piece was pending, the same bytes
        // are offered next time, because `sent` has not moved.
        d_unfinished |= d_lastWrite == ZVT_EVENT_IO_WANT_WRITE;
        if (d_lastWrite == 0) {
            // Counted only when a call returns 0, so a piece that took several calls is added
            // once.
            d_progress.sent += static_cast<std::size_t>(written);
            d_unfinished = false;
        }
    }
    void writeWithEvents() {
        // Without d_repeatsWrites this is a single attempt. With it, the loop stays until the
        // piece is complete or the test has failed, and nothing is read meanwhile.
        do {
            write({0, ZVT_EVENT_IO_WANT_READ, ZVT_EVENT_IO_WANT_WRITE});
            if (d_repeatsWrites && d_unfinished)
                waitFor(d_connection.fd, d_lastWrite == ZVT_EVENT_IO_WANT_WRITE);
        } while (d_repeatsWrites && d_unfinished && goesOn());
    }
    void read(std::initializer_list<int> allowed) {
        char buffer[atOnce];
        int count = 0;
        const int code = zvt_secure_soc_read(d_connection.handle, buffer, sizeof buffer, &count);
        // A failed ASSERT leaves only this function; the loops stop because goesOn() looks for
        // failures.
        ASSERT_EQ(std::ranges::count(allowed, code), 1) << "read " << d_progress.received << ": " << zvt_strerror(code);
        ASSERT_TRUE(d_progress.take(buffer, static_cast<std::size_t>(count)));
    }
};

struct Style {
    const char* name;
    void (Application::*run)();
    Settings settings;
};
const Style styles[] = {
    {"OneThread", &Application::runOnOneThread, {}},
    {"TwoThreads", &Application::runOnTwoThreads, {}},
    {"TransferEvents", &Application::runWithEvents, {{ZVT_USE_IO_EVENTS, 1}}},
    {"HandshakeEvents", &Application::runWithEvents, {{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}}},
    {"RepeatedWrites", &Application::runWithRepeatedWrites, {{ZVT_USE_IO_EVENTS, 1}}},
};

// The parameters: the style, whether the library is the server, and whether OpenSSL begins the new
// handshakes.
struct MidTransfer : ::testing::TestWithParam<std::tuple<Style, bool, bool>> {};

TEST_P(MidTransfer, everyByteArrivesOnce) {
    const auto& [style, isServer, isBegunByPeer] = GetParam();
    const Authority& authority = Authority::get();
    const Environment environment(isServer ? ZVT_SERVER_SESSION : ZVT_CLIENT_SESSION, isServer ? authority.rsaServer : authority.trust,
                                  speak(TLS12) + style.settings);
    const auto [own, other] = socketPair();
    Connection connection(environment, own);
    OpensslPeer peer(other, !isServer, isBegunByPeer);
    // Each end needs the other's answers, so the peer runs on its own thread. Afterwards it closes
    // only its sending direction, which is the end of the stream that the last read below expects.
    std::thread thread([&] {
        peer.run();
        ::shutdown(other, SHUT_WR);
    });
    EXPECT_EQ(waitAndRepeat(connection, [&] { return connection.handshake(); }), 0);
    Application application(connection, !isBegunByPeer);
    (application.*style.run)();
    if (HasFailure())
        ::shutdown(own, SHUT_RDWR);
    // If a handshake has begun after the last data, this read finishes it.
    EXPECT_EQ(waitAndRepeat(connection, [&] { return connection.readCode(); }), ZVT_ERROR_SOCKET_CLOSED);
    thread.join();
    const bool isRequestDropped = !isServer && isBegunByPeer && style.name == std::string("HandshakeEvents");  // this client ignores the request
    // The first handshake counts as one, so only a larger number proves a renegotiation.
    EXPECT_EQ(peer.countHandshakes() > 1, !isRequestDropped);
}

INSTANTIATE_TEST_SUITE_P(All, MidTransfer, ::testing::Combine(::testing::ValuesIn(styles), ::testing::Bool(), ::testing::Bool()),
                         [](const auto& test) {
                             return std::string(std::get<0>(test.param).name) + (std::get<1>(test.param) ? "_asServer" : "_asClient") +
                                    (std::get<2>(test.param) ? "_byPeer" : "_byUs");
                         });

}  // namespace
