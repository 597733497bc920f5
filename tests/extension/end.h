#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "engine/protocolmanager.h"
#include "extension/methods.h"
#include "handshake/versions.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "support/bytes.h"
#include "support/pki.h"

// The keys "one" and "two" under one root; the first is the default.
struct Keys {
    pki::Identity root = pki::makeAuthority("Test Root"), one = pki::makeLeaf("one", root), two = pki::makeLeaf("two", root);
    static const Keys& get();
    std::string keyring() const;
};

// One end of a connection with its extensions. What it sends is not read.
class End {
public:
    explicit End(bool isServer, std::uint32_t protocol = ProtocolMask::TLSV12);
    ~End();
    End(const End&) = delete;
    End& operator=(const End&) = delete;

    std::shared_ptr<EnvironmentHandle> environment = std::make_shared<EnvironmentHandle>();
    std::shared_ptr<SecureSocHandle> connection;
    std::shared_ptr<SSLHandle> engine;
    std::shared_ptr<SSLV3Protocol> protocol;
    SSLHandle& shp() { return *engine; }
    ZvtSSLSession& session() { return *engine->session; }
    SecureSocSettings& settings() { return connection->settings; }

    // Extension blocks are hexadecimal digits. `refused` returns the alert and the code with which a call has failed, or "" if it has not.
    std::string request();
    std::string answer(std::string_view hello);
    void accept(std::string_view reply) { protocol->parseReplyExtensions(hex(reply)); }
    std::string refused(const std::function<void()>& call);

    void startHandshake();                                // clears what a new hello clears
    void giveMessage(unsigned type, ZVTASNCBuffer body);  // as if it had just been read
    std::string takeSentMessage();                        // in digits, from the transcript

private:
    pki::Folder d_folder;
};

std::string digits(ZVTASNCBuffer bytes);
std::string block(const std::string& extensions);  // with the length in front
