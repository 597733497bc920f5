/*
 * Fills one software token with keys and certificates by running command-line tools, and opens the
 * driver through which the tests use it. The first call of get() makes a folder for this process,
 * writes the configuration, names it in SOFTHSM2_CONF and imports the objects; later calls return
 * the same token. An object passes from memory through a PEM file to the tools, its key before its
 * certificate. The test fixture asks for the token before it loads the driver, because SoftHSM2
 * finds its configuration through that variable.
 */
#include "peers/tokens/token.h"

#include <dlfcn.h>
#include <openssl/x509.h>

#include <fstream>

namespace {

void runTokenTool(const Arguments& arguments) {
    Process tool(arguments);
    tool.closeInput();
    EXPECT_EQ(tool.wait(), 0) << tool.output();
}

// softhsm2-util does not support keys that are limited to RSA-PSS. So the key on the token is an ordinary one, and only its certificate has the
// limit.
pki::Identity withoutBonds(const pki::Identity& bound) {
    const std::unique_ptr<PKCS8_PRIV_KEY_INFO, decltype(&PKCS8_PRIV_KEY_INFO_free)> info(EVP_PKEY2PKCS8(bound.key.get()), PKCS8_PRIV_KEY_INFO_free);
    const unsigned char* numbers = nullptr;
    int length = 0;
    PKCS8_pkey_get0(nullptr, &numbers, &length, nullptr, info.get());
    // The type is given here as plain RSA, and the numbers alone are read, so the limit in the
    // outer structure is left behind. `numbers` points into `info`, which must live until this
    // call is over.
    return {{d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &numbers, length), EVP_PKEY_free}, bound.certificate};
}

}  // namespace

const SoftToken& SoftToken::get() {
    static const SoftToken instance;
    return instance;
}

// The process number keeps test programs that run side by side apart. A folder left by an earlier
// process with the same number is removed first.
SoftToken::SoftToken() : d_folder(ZVT_TOKEN_FOLDER "/token-" + std::to_string(getpid())) {
    std::filesystem::remove_all(d_folder);
    std::filesystem::create_directories(d_folder + "/tokens");
    std::ofstream(d_folder + "/softhsm2.conf") << "directories.tokendir = " << d_folder << "/tokens\nlog.level = ERROR\n";
    // The tools inherit this variable, so it must be set before the first of them starts.
    setenv("SOFTHSM2_CONF", (d_folder + "/softhsm2.conf").c_str(), 1);
    runTokenTool({"softhsm2-util", "--init-token", "--free", "--label", "tok", "--pin", pin, "--so-pin", pin});

    const Authority& authority = Authority::get();
    const pki::Identity issuer = pki::makeAuthority("Token Issuer", {}, &authority.root);
    const pki::Identity rsa = pki::makeLeaf("localhost", issuer, {.key = pki::KeyKind::RSA}), p256 = pki::makeLeaf("localhost", issuer);
    add("issuer", issuer);
    add("rsa", rsa, &rsa);
    add("p256", p256, &p256);
    for (const auto& [label, kind] : {std::pair{"pss", pki::KeyKind::RSAPSS}, {"pss384", pki::KeyKind::RSAPSSWithSHA384}}) {
        const pki::Identity bound = pki::makeLeaf("localhost", issuer, {.key = kind}), key = withoutBonds(bound);
        add(label, bound, &key);
    }
    add("client", authority.client, &authority.client);
    add("mismatch", authority.p256, &p256);
    add("lonely", authority.rsa);
    add("unmarked", unmarked);
    // These arguments replace the default "--login", since PKCS #11 lets only the security officer
    // set CKA_TRUSTED.
    add("marked", marked, nullptr, {"--so-login", "--mark-trusted"});
    // A token finds its objects in the order in which they were added. So one set begins with an RSA key, and the other one with an EC key.
    for (const std::string& label : twins) {
        const bool isRSA = label.find("rsa") != label.npos, isLong = label.ends_with("long"), isInFirstSet = label.starts_with("a-");
        const pki::Identity twin =
            pki::makeLeaf("localhost", issuer, {.key = isRSA ? pki::KeyKind::RSA : pki::KeyKind::P256, .rsaBits = isLong ? 3072 : 2048});
        // For example, "b-rsa-long" gets 3072 bits, identifier 91 and the key label "b", while
        // "a-ec" gets identifier 90 and keeps its own label. The ten objects above have used 10 to
        // 19, so there is no clash.
        addUnder(isInFirstSet ? 90 : 91, label, isInFirstSet ? label : "b", twin, &twin);
    }
}

SoftToken::~SoftToken() {
    std::error_code ignored;
    // A forked child that calls exit() runs this destructor too, but the parent still needs the
    // folder.
    if (getpid() == d_owner)  // not in a child
        std::filesystem::remove_all(d_folder, ignored);
}

// softhsm2-util makes keys sensitive and not extractable. So the token must do all the work with them.
void SoftToken::add(const std::string& label, const pki::Identity& certificate, const pki::Identity* key, const Arguments& more) {
    addUnder(10 + d_objects++, label, label, certificate, key, more);
}

void SoftToken::addUnder(int number, const std::string& label, const std::string& keyLabel, const pki::Identity& certificate,
                         const pki::Identity* key, const Arguments& more) {
    const std::string id = std::to_string(number), file = d_folder + "/object.pem";
    if (key != nullptr) {
        // The entry has the certificate's label even if the key on the token has another one:
        // "tok:b-rsa" stands for a key labelled "b".
        keys.insert("tok:" + label);
        std::ofstream(file) << key->keyPEM();
        // The file is complete by now, because the temporary stream closes at the end of its
        // statement. Without --force, the tool would refuse a second key with the same identifier,
        // which the twins need.
        runTokenTool(
            {"softhsm2-util", "--import", file, "--no-public-key", "--token", "tok", "--label", keyLabel, "--id", id, "--pin", pin, "--force"});
    }
    std::ofstream(file) << certificate.certificatePEM();
    runTokenTool(Arguments{"p11tool", "--provider", ZVT_SOFTHSM_OF_TOOLS, "--set-pin", pin, "--set-so-pin", pin, "--write", "--load-certificate",
                           file, "--no-mark-private", "--label", label, "--id", id} +
                 more + Arguments{"pkcs11:token=tok"});
}

void TokenTest::SetUp() {
    if (!std::filesystem::exists(ZVT_SOFTHSM))
        GTEST_SKIP() << "There is no SoftHSM2 for this build: " ZVT_SOFTHSM;
    SoftToken::get();
    front = reinterpret_cast<decltype(&frontControls)>(driverFunction("frontControls"))();
    // Puts the initial values back in place, so the address that the driver gave stays valid.
    std::construct_at(front);
}

void* TokenTest::driverFunction(const char* name) {
    static void* const driver = dlopen(ZVT_FRONT_DRIVER, RTLD_NOW);
    return dlsym(driver, name);
}

void TokenTest::pullToken() {
    reinterpret_cast<decltype(&frontPullToken)>(driverFunction("frontPullToken"))();
}

std::pair<int, int> TokenTest::connect(const Environment& client, const Environment& server) {
    const auto [one, other] = socketPair();
    Connection clientEnd(client, one), serverEnd(server, other);
    return shakeHands(clientEnd, serverEnd);
}
