/*
 * Builds TLS records and handshake messages as plain byte strings, and reads the other side's
 * answer from a socket without any keys. The builders nest, from numbers through content with a
 * length up to whole records, and do not check whether the result makes sense. A Peer gathers
 * handshake bytes across records and remembers the last alert, so awaitEnd() also reports one that
 * awaitMessage() met earlier. expectAlert() then compares this with what the connection says it
 * has sent.
 */
#include "peers/hostile/rawpeer.h"

#include <cerrno>

namespace raw {

namespace {
// An alert in clear has two bytes: 02 28 gives 0x0228. Content of another size is taken for an
// encrypted alert.
int valueOf(const std::string& content) {
    return content.size() == 2 ? static_cast<unsigned char>(content[0]) << 8 | static_cast<unsigned char>(content[1]) : sealedAlert;
}
}  // namespace

// Higher bytes that do not fit are dropped: number(0x12345, 2) gives 23 45. Callers must choose a
// size that is large enough.
std::string number(std::size_t value, int size) {
    std::string bytes;
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8)
        bytes += static_cast<char>(value >> shift);
    return bytes;
}

std::string sized(int sizeOfLength, std::string content) {
    return number(content.size(), sizeOfLength) + content;
}

std::string record(int type, const std::string& content, int version) {
    return static_cast<char>(type) + number(static_cast<std::size_t>(version), 2) + sized(2, content);
}

std::string message(int type, const std::string& body) {
    return static_cast<char>(type) + sized(3, body);
}

std::string extension(int type, const std::string& data) {
    return number(static_cast<std::size_t>(type), 2) + sized(2, data);
}

void Peer::send(const std::string& bytes) const {
    for (std::size_t done = 0; done < bytes.size();) {
        const ssize_t count = ::send(d_fd, bytes.data() + done, bytes.size() - done, MSG_NOSIGNAL);
        if (count <= 0)
            return;
        done += static_cast<std::size_t>(count);
    }
}

void Peer::hangUp() const {
    ::shutdown(d_fd, SHUT_WR);
}

std::string Peer::read(std::size_t size) const {
    std::string bytes(size, '\0');
    // MSG_WAITALL gathers the full size unless the stream ends, an error occurs or the receive
    // timeout expires, which shows as EAGAIN.
    const ssize_t count = ::recv(d_fd, bytes.data(), size, MSG_WAITALL);
    EXPECT_FALSE(count < 0 && errno == EAGAIN) << "the other side neither speaks nor closes";
    return count == static_cast<ssize_t>(size) ? bytes : std::string();
}

std::string Peer::readToEnd() const {
    std::string bytes, next;
    // Single bytes, because read() returns nothing when it gets less than it asked for; larger
    // steps would lose the tail.
    while (!(next = read(1)).empty())
        bytes += next;
    return bytes;
}

std::optional<Peer::Record> Peer::readRecord() const {
    const std::string header = read(5);
    if (header.empty())
        return std::nullopt;
    const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(header[at]); };
    return Record{byte(0), read(static_cast<std::size_t>(byte(3) << 8 | byte(4)))};
}

bool Peer::awaitMessage(int type) {
    while (const auto next = readRecord()) {
        if (next->type == alert) {
            d_alert = valueOf(next->content);
            return false;
        }
        d_messages += next->content;
        // One record may hold several messages, and one message may span records. An incomplete
        // one stays here until more arrives.
        while (d_messages.size() >= 4) {
            const auto byte = [this](std::size_t at) { return static_cast<std::size_t>(static_cast<unsigned char>(d_messages[at])); };
            const std::size_t length = 4 + (byte(1) << 16 | byte(2) << 8 | byte(3));
            if (d_messages.size() < length)
                break;
            const int found = static_cast<unsigned char>(d_messages[0]);
            d_messages.erase(0, length);
            if (found == type)
                return true;
        }
    }
    return false;
}

int Peer::awaitEnd() {
    while (const auto next = readRecord()) {
        // Checked before d_alert is updated, so a second alert fails the test too.
        EXPECT_EQ(d_alert, 0) << "a record of type " << next->type << " behind the alert " << (d_alert & 0xFF);
        if (next->type == alert)
            d_alert = valueOf(next->content);
    }
    return d_alert;
}

void expectAlert(const Connection& connection, int end, int description) {
    if (description == 0) {
        EXPECT_EQ(end, 0) << "level " << (end >> 8) << ", alert " << (end & 0xFF);
        return;
    }
    constexpr int fatal = 2;
    int sent = 0;
    EXPECT_OK(zvt_attribute_get_numeric_value(connection.handle, ZVT_TLS_ALERT_VALUE_SENT, &sent));
    // The attribute has the description in the high byte and the level in the low one, the reverse
    // of the wire: a fatal alert 40 is 0x2802 here and 0x0228 in end.
    EXPECT_EQ(sent >> 8, description);
    EXPECT_EQ(sent & 0xFF, fatal);
    if (end != sealedAlert) {
        EXPECT_EQ(end, fatal << 8 | description) << "alert " << (end & 0xFF) << " on the wire";
    }
}

}  // namespace raw
