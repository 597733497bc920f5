#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

typedef struct evp_pkey_st EVP_PKEY;
typedef struct x509_st X509;

// Authorities and certificates for tests, made on the spot:
//
//     pki::Identity root = pki::makeAuthority("Test Root");
//     pki::Identity server = pki::makeLeaf("localhost", root);
//     pki::Folder folder;
//     std::string file = folder.write("server.p12", pki::pkcs12({{server, "server"}}, {root}, "secret"));
namespace pki {

enum class KeyKind { RSA, RSAPSS, P256, P384, P521, RSAPSSWithSHA384 };  // the last allows no other hash

struct Options {
    KeyKind key = KeyKind::P256;
    int fromDays = -1, toDays = 9500;  // seen from today; roots of real life run beyond 2038 too
    std::string hash = "SHA256";
    // Names and values as in a configuration file of openssl: {"keyUsage", "critical,digitalSignature"}. They take the place of the
    // extension of that name which every certificate of its kind has; an empty value leaves it out.
    std::vector<std::pair<std::string, std::string>> extensions = {};
    bool breakSignature = false;
    std::shared_ptr<EVP_PKEY> existingKey = {};  // in place of a fresh one
    int rsaBits = 2048;
    bool signedWithPSS = false;  // by an issuer whose RSA key may sign in either way
};

// A certificate with its key. Copies share both.
struct Identity {
    std::shared_ptr<EVP_PKEY> key;
    std::shared_ptr<X509> certificate;

    std::string der() const;
    std::string certificatePEM() const;
    std::string keyPEM(const std::string& password = {}) const;  // enciphered when there is a password
};

// subject: "Test Root", or a whole name like "/C=DE/O=Test/CN=Test Root". Without an issuer the certificate signs itself.
Identity makeAuthority(const std::string& subject, const Options& options = {}, const Identity* issuer = nullptr);
// Good for both ends of a connection. Its subjectAltName is the common name, as DNS name, unless the options say otherwise.
Identity makeLeaf(const std::string& subject, const Identity& issuer, const Options& options = {});

// A key of one's own under which the signature of somebody else's certificate verifies too: it stands on a curve made for that signature. Both
// certificates have keys on P-256.
std::shared_ptr<EVP_PKEY> makeKeyForSignature(const Identity& certificate, const Identity& issuer);

struct Entry {
    Identity identity;
    std::string label;
};
// The bytes of a PKCS#12 file, which `openssl pkcs12` reads too. legacy: with RC2 and 3DES, as old programs wrote it.
std::string pkcs12(const std::vector<Entry>& keys, const std::vector<Identity>& others, const std::string& password, bool legacy = false);
std::string openPKCS12(const Identity& identity);  // with nothing enciphered and no MAC
// A PEM keyring with the same content. With a password the keys are enciphered.
std::string keyring(const std::vector<Entry>& keys, const std::vector<Identity>& others, const std::string& password = {});

// What a server staples. The signer is the issuer, unless another one is given.
enum class Revocation { good, revoked, unknown };
struct Answer {
    Revocation status = Revocation::good;
    int fromDays = -1, toDays = 7;
    const Identity* signer = nullptr;
    std::string nonce = {};  // its octets; empty: none
    std::string hash = "SHA1";
    bool namesEnd = true;                    // toDays stands in it as nextUpdate
    std::optional<Revocation> further = {};  // what another answer about the same certificate says, behind the first
};
std::string ocspResponse(const Identity& certificate, const Identity& issuer, const Answer& answer = {});  // DER

// A folder that goes away with its object.
class Folder {
public:
    Folder();
    ~Folder();
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;
    std::string path(const std::string& name) const;
    std::string write(const std::string& name, const std::string& content) const;  // answers the path

private:
    std::filesystem::path d_path;
};

}  // namespace pki
