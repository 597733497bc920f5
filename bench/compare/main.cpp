// The same work through this library and through OpenSSL's libssl, in one process and in turns.
//
//     bench_compare [word]     only the rows whose title has the word in it

#include <openssl/crypto.h>

#include <cstdio>
#include <stdexcept>
#include <string_view>
#include <thread>

#include "heap.h"
#include "primitives.h"

namespace {

constexpr const char* aes = "TLS_AES_128_GCM_SHA256";
constexpr const char* chacha = "TLS_CHACHA20_POLY1305_SHA256";
constexpr const char* aesTLS12 = "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256";
constexpr const char* chachaTLS12 = "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256";
constexpr int strangerCount = 200;

// The first call makes both sets, whichever key is asked for, before any timing of that row
// starts. They last until the program ends, so references to them stay valid.
const Identities& identitiesOf(pki::KeyKind key) {
    static const auto make = [](pki::KeyKind kind) {
        const pki::Identity root = pki::makeAuthority("Root", {.key = kind});
        Identities identities{root, pki::makeLeaf("localhost", root, {.key = kind}), {}};
        // RSA keys take long to generate, and no library recognises a key in another certificate. So all strangers with RSA share one key.
        const pki::Options options{.key = kind, .existingKey = kind == pki::KeyKind::RSA ? identities.server.key : nullptr};
        for (int i = 0; i < strangerCount; ++i)
            identities.strangers.push_back(pki::makeLeaf("host" + std::to_string(i), root, options));
        return identities;
    };
    static const Identities rsa = make(pki::KeyKind::RSA), p256 = make(pki::KeyKind::P256);
    return key == pki::KeyKind::RSA ? rsa : p256;
}

struct Contestants {
    std::unique_ptr<Library> zvt, libssl;
    explicit Contestants(const Task& task) : zvt(makeZVT(task, identitiesOf(task.key))), libssl(makeLibssl(task, identitiesOf(task.key))) {}
};

// Runs a handshake, and transfers the server's first byte, with which the client also reads its tickets.
std::unique_ptr<Connection> establish(Library& library, Wire& wire) {
    // Bytes left over from an earlier connection would otherwise reach the new one, which may use
    // the same wire.
    wire.clear();
    std::unique_ptr<Connection> connection = library.connect(wire);
    connection->shakeHands();
    char byte = '!';
    connection->send(true, &byte, 1);
    connection->receive(false, &byte, 1);
    return connection;
}

// A bare of 0 means that there is no figure to compare with, and leaves out the last two columns.
// Otherwise the percentage is our share of it: 900 against 1000 prints 90 %.
void print(const std::string& title, double zvt, double libssl, double ratio, double bare = 0) {
    std::printf("%-46s %10.0f %10.0f %7.2f", title.c_str(), zvt, libssl, ratio);
    if (bare != 0)
        std::printf(" %10.0f %5.0f %%", bare, 100 * zvt / bare);
    std::printf("\n");
    std::fflush(stdout);
}
void printLess(const std::string& title, double zvt, double libssl) {  // the smaller, the better
    // The quotient is turned round, so that above 1 still means ahead: 2 against 6 gives 3.00.
    // Equal figures give 1, which also covers 0 against 0.
    print(title, zvt, libssl, zvt == libssl ? 1 : libssl / zvt);
}

void compareHandshakes(const std::string& title, const Task& task) {
    Contestants contestants(task);
    Wire wire;
    const auto work = [&](Library& library) {
        // This connection closes at the end of the statement and leaves its session behind. So the
        // next one can resume, and its result is checked before anything is timed.
        establish(library, wire);
        if (establish(library, wire)->isResumed() != task.resumes)
            throw std::runtime_error(task.resumes ? "the session was not resumed" : "a session was resumed");
        return [&] { establish(library, wire); };
    };
    // The works keep their order in the results: 0 is ours, 1 is libssl, and 2 exists only with a
    // bound.
    std::vector<Work> works{work(*contestants.zvt), work(*contestants.libssl)};
    const bool hasBound = !task.resumes || task.version == Version::TLS13;  // resumption by session ID needs no key exchange
    if (hasBound)
        works.push_back(publicKeyWork(task, identitiesOf(task.key)));
    const std::vector<double> seconds = measure(works);
    // Seconds for one call become calls per second: 0.0005 and 0.001 print 2000 and 1000, with a
    // ratio of 2.00.
    print(title, 1 / seconds[0], 1 / seconds[1], seconds[1] / seconds[0], hasBound ? 1 / seconds[2] : 0);
}

// All threads share the two environments. The column of the bare primitives shows the rate of one thread, multiplied by the number of cores.
void compareOnAllCores(const std::string& title, const Task& task) {
    const Contestants contestants(task);
    const auto rate = [](Library& library, unsigned threads) {
        // The function is called in each thread, so each has a Wire of its own. The pointer is
        // shared because std::function needs a callable that can be copied.
        return measureRate(threads, [&]() -> Work { return [&library, wire = std::make_shared<Wire>()] { establish(library, *wire); }; });
    };
    const unsigned cores = std::max(1U, std::thread::hardware_concurrency());
    const double alone = rate(*contestants.zvt, 1), zvt = rate(*contestants.zvt, cores), libssl = rate(*contestants.libssl, cores);
    // The percentage shows how well our library scales: with 8 cores, 1000 alone and 6000 together
    // it is 6000 / 8000, or 75 %.
    print(title, zvt, libssl, zvt / libssl, cores * alone);
}

// libssl does not have our post-quantum mode. So this compares ours with our own ordinary handshake that takes as many round trips.
void comparePostQuantum(const std::string& title) {
    const auto make = [](Exchange exchange) {
        return makeZVT({Version::TLS13, pki::KeyKind::P256, "TLS_AES_256_GCM_SHA384", false, exchange}, identitiesOf(pki::KeyKind::P256));
    };
    const std::unique_ptr<Library> hybrid = make(Exchange::postQuantum), ordinary = make(Exchange::retried);
    Wire wire;
    const std::vector<double> seconds = measure({[&] { establish(*hybrid, wire); }, [&] { establish(*ordinary, wire); }});
    // The quotient is one of times, not of rates, so above 1 means slower: 0.0012 s against 0.001
    // s prints 1.20.
    std::printf("%-46s %10.0f   %.2f times the cost of our own with a HelloRetryRequest\n", title.c_str(), 1 / seconds[0], seconds[0] / seconds[1]);
}

void compareStatusCache(const std::string& title) {
    const auto make = [](bool caches) {
        return makeZVT({.version = Version::TLS13, .key = pki::KeyKind::P256, .suite = aes, .cachesVerdicts = caches},
                       identitiesOf(pki::KeyKind::P256));
    };
    // Each handshake brings the same server chain, so the caching client has to check it only in
    // the first.
    const std::unique_ptr<Library> caching = make(true), ordinary = make(false);
    Wire wire;
    const std::vector<double> seconds = measure({[&] { establish(*caching, wire); }, [&] { establish(*ordinary, wire); }});
    std::printf("%-46s %10.0f   %.0f us less than our own without the cache\n", title.c_str(), 1 / seconds[0], (seconds[1] - seconds[0]) * 1e6);
}

void compareTransfers(const std::string& title, const Task& task, int length) {
    Contestants contestants(task);
    // Both connections stay open together and establish clears its wire, so each needs its own.
    // Wires and contestants are declared before the owners, so the connections are destroyed
    // first.
    Wire wires[2];
    // The elements of an initializer list are const, so a unique_ptr could not be moved out of
    // them. That is why raw pointers pass through the list to their owners in the next line.
    const auto connections = {establish(*contestants.zvt, wires[0]).release(), establish(*contestants.libssl, wires[1]).release()};
    std::vector<std::unique_ptr<Connection>> owners(connections.begin(), connections.end());
    std::vector<char> sent(static_cast<std::size_t>(length), 'x'), received(sent.size());
    std::vector<Work> works;
    for (const auto& connection : owners) {
        works.emplace_back([&, end = connection.get()] {
            end->send(false, sent.data(), length);
            end->receive(true, received.data(), length);
        });
    }
    works.push_back(recordWork(task.suite, length));
    const std::vector<double> seconds = measure(works);
    // Millions of bytes per second: 1048576 bytes in 0.001 s give 1049. Only one direction counts,
    // from client to server.
    const auto rate = [&](double time) { return length / time / 1e6; };
    print(title, rate(seconds[0]), rate(seconds[1]), seconds[1] / seconds[0], rate(seconds[2]));
}

void compareHeap(const std::string& version, const Task& task) {
    // Each figure of bytes is for one end, each count of allocations for both ends together. All
    // work runs on the calling thread, the only one that readHeap counts.
    struct Use {
        double idle, idleAfterUse, inHandshake, inRecord;
    };
    const auto measureUse = [&](std::unique_ptr<Library> library) {
        constexpr int count = 200;
        Wire wire;
        std::vector<char> text(16384);
        const auto transfer = [&](Connection& connection, bool fromServer) {
            connection.send(fromServer, text.data(), static_cast<int>(text.size()));
            connection.receive(!fromServer, text.data(), static_cast<int>(text.size()));
        };
        std::vector<std::unique_ptr<Connection>> idle;
        // Space for all pointers is taken before the first reading, so that the vector itself does
        // not count.
        idle.reserve(count);
        // A first connection, closed at once, takes up allocations that are made only once, so
        // that they do not count below.
        transfer(*establish(*library, wire), true);

        const Heap before = readHeap();
        for (int i = 0; i < count; ++i)
            idle.push_back(establish(*library, wire));
        const Heap established = readHeap();
        for (const auto& connection : idle) {
            transfer(*connection, false);
            transfer(*connection, true);
        }
        const Heap used = readHeap();
        // Shrinking keeps the vector's memory. One transfer goes before the count, in case the new
        // length makes a library allocate once more.
        text.resize(1024);
        transfer(*idle.back(), true);
        const std::uint64_t start = readHeap().allocations;
        for (int i = 0; i < count; ++i)
            transfer(*idle.back(), true);
        const std::uint64_t end = readHeap().allocations;

        // Every connection has two ends, so 200 connections are 400 ends: a growth of 4000000
        // bytes gives 10000 for each.
        const auto forOneEnd = [&](const Heap& now) { return static_cast<double>(now.bytes - before.bytes) / (2 * count); };
        // The figure after use is measured from the same start and so includes the idle bytes. The
        // handshake count includes the one byte that establish transfers.
        return Use{forOneEnd(established), forOneEnd(used), static_cast<double>(established.allocations - before.allocations) / count,
                   static_cast<double>(end - start) / count};
    };
    const Use zvt = measureUse(makeZVT(task, identitiesOf(task.key)));
    const Use libssl = measureUse(makeLibssl(task, identitiesOf(task.key)));
    constexpr struct {
        const char* title;
        double Use::*value;
    } rows[] = {
        {"Heap bytes of an idle end", &Use::idle},
        {"The same after 16 KiB each way", &Use::idleAfterUse},
        {"Allocations in a full handshake", &Use::inHandshake},
        {"Allocations for a record", &Use::inRecord},
    };
    for (const auto& row : rows)
        printLess(row.title + (", " + version), zvt.*row.value, libssl.*row.value);
}

void compareDatagramAllocations(const std::string& title, const Task& task, int length) {
    const auto count = [&](Library& library) {
        constexpr int records = 200;
        Wire wire;
        const std::unique_ptr<Connection> connection = establish(library, wire);
        std::vector<char> text(static_cast<std::size_t>(length));
        const auto transfer = [&] {
            connection->send(true, text.data(), length);
            connection->receive(false, text.data(), length);
        };
        transfer();
        const std::uint64_t start = readHeap().allocations;
        for (int i = 0; i < records; ++i)
            transfer();
        return static_cast<double>(readHeap().allocations - start) / records;
    };
    const Contestants contestants(task);
    printLess(title, count(*contestants.zvt), count(*contestants.libssl));
}

struct Row {
    std::string title;
    Work run;
};

// Only builds the list. Nothing is measured, and no library is made, until main calls run.
std::vector<Row> makeRows() {
    using enum Version;
    using enum pki::KeyKind;
    std::vector<Row> rows;
    const struct {
        const char* title;
        Task task;
    } handshakes[] = {
        {"Handshakes/s, TLS 1.2, ECDHE, RSA 2048", {TLS12, RSA, aesTLS12}},
        {"Handshakes/s, TLS 1.3, RSA 2048", {TLS13, RSA, aes}},
        {"Handshakes/s, TLS 1.3, ECDSA P-256", {TLS13, P256, aes}},
        {"Handshakes/s, DTLS 1.2, ECDHE, RSA 2048", {DTLS12, RSA, aesTLS12}},
        {"Handshakes/s, TLS 1.2, resumed", {TLS12, RSA, aesTLS12, true}},
        {"Handshakes/s, TLS 1.3, resumed", {TLS13, RSA, aes, true}},
        {"Handshakes/s, TLS 1.2, RSA 2048, new servers", {.version = TLS12, .key = RSA, .suite = aesTLS12, .strangers = Strangers::servers}},
        {"Handshakes/s, TLS 1.3, P-256, new servers", {.version = TLS13, .key = P256, .suite = aes, .strangers = Strangers::servers}},
        {"Handshakes/s, TLS 1.2, RSA 2048, new clients", {.version = TLS12, .key = RSA, .suite = aesTLS12, .strangers = Strangers::clients}},
        {"Handshakes/s, TLS 1.3, P-256, new clients", {.version = TLS13, .key = P256, .suite = aes, .strangers = Strangers::clients}},
    };
    for (const auto& row : handshakes)
        rows.push_back({row.title, [&title = row.title, task = row.task, name = std::string(row.title)] { compareHandshakes(name, task); }});
    const std::string allCores = "Handshakes/s, TLS 1.3, P-256, all cores";
    rows.push_back({allCores, [=] { compareOnAllCores(allCores, {TLS13, P256, aes}); }});
    const std::string cached = "Handshakes/s, TLS 1.3, P-256, cached verdict";
    rows.push_back({cached, [=] { compareStatusCache(cached); }});
    const std::string postQuantum = "Handshakes/s, TLS 1.3, P-256, post-quantum";
    rows.push_back({postQuantum, [=] { comparePostQuantum(postQuantum); }});
    const struct {
        const char* title;
        Task task;
    } transfers[] = {
        {"MB/s, TLS 1.2, AES-128-GCM", {TLS12, RSA, aesTLS12}},
        {"MB/s, TLS 1.2, ChaCha20-Poly1305", {TLS12, RSA, chachaTLS12}},
        {"MB/s, TLS 1.3, AES-128-GCM", {TLS13, RSA, aes}},
        {"MB/s, TLS 1.3, ChaCha20-Poly1305", {TLS13, RSA, chacha}},
    };
    for (const auto& row : transfers) {
        // The three lengths shift the weight from the cipher to the fixed cost of a record. Four
        // entries with three lengths make 12 rows.
        for (const int length : {longestTransfer, 1024, 64}) {
            const std::string title = row.title + (length == longestTransfer ? ", 1 MiB" : ", " + std::to_string(length) + " bytes");
            // The row runs after this function has returned, so it holds copies of the title, the
            // length and the task.
            rows.push_back({title, [=, task = row.task] { compareTransfers(title, task, length); }});
        }
    }
    // Fits in one datagram: with 13 bytes of header, 8 of nonce and 16 of tag, a record has 1237
    // bytes, below the path MTU of 1400.
    constexpr int datagramLength = 1200;
    const Task datagrams{DTLS12, RSA, aesTLS12};
    const std::string datagramRate = "MB/s, DTLS 1.2, AES-128-GCM, 1200 bytes", datagramHeap = "Allocations for a record, DTLS 1.2";
    rows.push_back({datagramRate, [=] { compareTransfers(datagramRate, datagrams, datagramLength); }});
    rows.push_back({datagramHeap, [=] { compareDatagramAllocations(datagramHeap, datagrams, datagramLength); }});
    // These titles choose the row, but compareHeap prints four lines with titles of its own, so
    // the word "idle" selects nothing.
    rows.push_back({"Heap, TLS 1.2", [] { compareHeap("TLS 1.2", {TLS12, RSA, aesTLS12}); }});
    rows.push_back({"Heap, TLS 1.3", [] { compareHeap("TLS 1.3", {TLS13, RSA, aes}); }});
    return rows;
}

}  // namespace

int main(int argc, char** argv) {
    // Without an argument the word is empty, and find returns 0 for it in every title, so all rows
    // run.
    const std::string_view wanted = argc > 1 ? argv[1] : "";
    int failures = 0;
    std::thread([] {}).join();  // locks and shared pointers are cheaper in a process that has never had a second thread
    std::printf("%s, %u cores\n", OpenSSL_version(OPENSSL_VERSION), std::thread::hardware_concurrency());
    std::printf("%-46s %10s %10s %7s %10s\n", "both ends in one thread, processor time", "zvt8ssl", "libssl", "ahead", "bare");
    for (const Row& row : makeRows()) {
        // Case matters: "resumed" selects two rows, "Resumed" none.
        if (row.title.find(wanted) == std::string::npos)
            continue;
        // A failure ends only its own row. The others still run, and the exit code is 1 at the
        // end.
        try {
            row.run();
        } catch (const std::exception& failure) {
            std::printf("%-46s %s\n", row.title.c_str(), failure.what());
            ++failures;
        }
    }
    return failures == 0 ? 0 : 1;
}
