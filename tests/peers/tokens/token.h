#pragma once

#include <set>

#include "drivers/front.h"
#include "peers/programs.h"

// A SoftHSM2 token "tok", filled once for all tests by the usual tools:
//   rsa, p256   servers' keys, issued by an authority whose certificate is only on the token
//   client      a client's key               mismatch   a certificate with the key of another one
//   pss, pss384   servers' keys whose certificates allow only RSA-PSS, the second only with SHA-384
//   lonely      a certificate without key    marked, unmarked   roots with and without CKA_TRUSTED
//   a-..., b-...   two sets of RSA and EC keys. Each set has one identifier, and the keys of the second also share one label
struct SoftToken {
    static constexpr const char* pin = "sesame-4711";
    pki::Identity marked = pki::makeAuthority("Marked Root"), unmarked = pki::makeAuthority("Unmarked Root");

    const std::vector<std::string> twins = {"a-rsa", "a-ec", "a-ec2", "b-ec", "b-rsa-long", "b-rsa", "b-ec2"};
    std::multiset<std::string> keys;  // "tok:label" of each certificate with a key

    static const SoftToken& get();

private:
    SoftToken();
    ~SoftToken();
    void add(const std::string& label, const pki::Identity& certificate, const pki::Identity* key = nullptr, const Arguments& more = {"--login"});
    void addUnder(int id, const std::string& label, const std::string& keyLabel, const pki::Identity& certificate, const pki::Identity* key,
                  const Arguments& more = {"--login"});

    const int d_owner = getpid();
    std::string d_folder;
    int d_objects = 0;
};

// The token is used through the tests' own driver, which begins each test without faults and with its counters at 0.
class TokenTest : public ::testing::Test {
protected:
    void SetUp() override;

    static Settings driverOnly() { return {{ZVT_PKCS11_DRIVER_PATH, ZVT_FRONT_DRIVER}}; }
    static Settings loggedIn() { return driverOnly() + Settings{{ZVT_PKCS11_TOKEN_LABEL, "tok"}, {ZVT_PKCS11_TOKEN_PWD, SoftToken::pin}}; }
    static Settings withKey(const std::string& label) { return loggedIn() + Settings{{ZVT_KEYRING_LABEL, "tok:" + label}}; }
    static void* driverFunction(const char* name);
    static void pullToken();
    static std::pair<int, int> connect(const Environment& client, const Environment& server);  // the codes of both

    const Authority& authority = Authority::get();
    static inline FrontControls* front = nullptr;
};
