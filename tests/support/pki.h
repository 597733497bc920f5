#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

typedef struct evp_pkey_st EVP_PKEY;
typedef struct x509_st X509;

// Authorities and certificates for tests, created on demand:
//
//     pki::Identity root = pki::makeAuthority("Test Root");
//     pki::Identity server = pki::makeLeaf("localhost", root);
//     pki::Folder folder;
//     std::string file = folder.write("server.p12", pki::pkcs12({{server, "server"}}, {root}, "secret"));
namespace pki {

enum class KeyKind { RSA, RSAPSS, P256, P384, P521, RSAPSSWithSHA384 };  // the last allows no other hash

struct Options {
    KeyKind key = KeyKind::P256;
    int fromDays = -1, toDays = 9500;  // relative to today; real roots also last beyond 2038
    std::string hash = "SHA256";
    // Names and values as in a configuration file of openssl: {"keyUsage", "critical,digitalSignature"}. Each replaces the default extension of the
    // same name; an empty value removes it.
    std::vector<std::pair<std::string, std::string>> extensions = {};
    bool breakSignature = false;
    std::shared_ptr<EVP_PKEY> existingKey = {};  // instead of a new key
    int rsaBits = 2048;
    bool signedWithPSS = false;  // the issuer must have an RSA key
};

// A certificate with its key. Copies share both.
struct Identity {
    std::shared_ptr<EVP_PKEY> key;
    std::shared_ptr<X509> certificate;

    std::string der() const;
    std::string certificatePEM() const;
    std::string keyPEM(const std::string& password = {}) const;  // encrypted if there is a password
};

// subject: "Test Root", or a whole name like "/C=DE/O=Test/CN=Test Root". Without an issuer the certificate signs itself.
Identity makeAuthority(const std::string& subject, const Options& options = {}, const Identity* issuer = nullptr);
// Valid for both ends of a connection. Unless the options say otherwise, subjectAltName contains the common name as a DNS name.
Identity makeLeaf(const std::string& subject, const Identity& issuer, const Options& options = {});

// A different key with which the signature on someone else's certificate also verifies: it uses a curve made for that signature. The issuer's key
// must be on P-256.
std::shared_ptr<EVP_PKEY> makeKeyForSignature(const Identity& certificate, const Identity& issuer);

struct Entry {
    Identity identity;
    std::string label;
};
// The bytes of a PKCS#12 file, which `openssl pkcs12` can read too. legacy: with RC2 and 3DES, like files of old programs.
std::string pkcs12(const std::vector<Entry>& keys, const std::vector<Identity>& others, const std::string& password, bool legacy = false);
std::string openPKCS12(const Identity& identity);  // without encryption and MAC
// A PEM keyring with the same content. With a password, the keys are encrypted.
std::string keyring(const std::vector<Entry>& keys, const std::vector<Identity>& others, const std::string& password = {});

// An OCSP response, from a responder or as a staple. The issuer signs it, unless another signer is given.
enum class Revocation { good, revoked, unknown };
struct Answer {
    Revocation status = Revocation::good;
    int fromDays = -1, toDays = 7;
    const Identity* signer = nullptr;
    std::string nonce = {};  // its bytes; empty: none
    std::string hash = "SHA1";
    bool namesEnd = true;                    // includes toDays as nextUpdate
    std::optional<Revocation> further = {};  // the status in another answer about the same certificate, after the first one
};
std::string ocspResponse(const Identity& certificate, const Identity& issuer, const Answer& answer = {});  // DER

// A folder that is removed with its object.
class Folder {
public:
    Folder();
    ~Folder();
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;
    std::string path(const std::string& name) const;
    std::string write(const std::string& name, const std::string& content) const;  // returns the path

private:
    std::filesystem::path d_path;
};

}  // namespace pki
