/*
 * Turns the text of a PEM keyring into the certificates, keys and blobs of a store. The
 * constructor that takes the text walks over it with takeLine, which shortens a view and copies
 * nothing. Attribute lines are gathered until the next block, which uses them up. A private key
 * reaches readKey as DER, directly or by way of decipherKey, and one ZVTPasswordWork adds up the
 * cost of the passwords in the whole keyring. Only when the text has been read to its end does
 * take receive the contents, in file order.
 */
#include <openssl/pkcs12.h>
#include <openssl/x509.h>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/trace.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"
#include "cms/store/contents.h"

namespace {
std::string_view trimmed(std::string_view text) {
    const std::size_t first = text.find_first_not_of(" \t\r");
    return first == std::string_view::npos ? std::string_view() : text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

// Removes the next line from the text. The end marker of a block also ends its line: in joined files, the next block may follow directly, or after a
// byte-order mark.
std::string_view takeLine(std::string_view& text) {
    constexpr std::string_view mark = "\xEF\xBB\xBF", end = "-----END ", dashes = "-----";
    if (text.starts_with(mark))
        text.remove_prefix(mark.size());
    const std::string_view line = text.substr(0, text.find('\n'));
    // The search for the closing dashes starts behind "-----END ", or it would find the leading
    // ones. Example: from "-----END X----------BEGIN Y-----" this takes "-----END X-----" and
    // leaves "-----BEGIN Y-----" as the next line.
    const std::size_t closing = trimmed(line).starts_with(end) ? line.find(dashes, line.find(end) + end.size()) : line.npos;
    const std::size_t length = closing == line.npos ? line.size() + 1 : closing + dashes.size();
    // The last line may lack its line feed; then the length is one more than what is left.
    text.remove_prefix(std::min(length, text.size()));
    return line.substr(0, length);
}

// The keyring is loaded without the skipped parts, and no error is reported. So its owner can learn of them only from the trace.
void tracePassedOver(const char* what, std::string_view text) {
    traceMessage([&](std::ostream& out) { out << "Keyring: passed over " << what << ": " << text; }, ZVTTraceMask::failure);
}

// Returns the key as unencrypted PKCS#8 DER, so that readKey can treat it like one that was never
// encrypted.
ZVTBuffer decipherKey(ZVTASNCBuffer der, const ZVTPasswordEncryptor& password, ZVTPasswordWork& work) {
    ZVTErrorQueueGuard guard;
    const unsigned char* at = der.getValue();
    ZVTOwned<X509_SIG, X509_SIG_free> enciphered(d2i_X509_SIG(nullptr, &at, static_cast<long>(der.getLength())));
    checkCrypto<ZVTASNException>(enciphered != nullptr, ZVTError::badDER, "Damaged private key");
    const X509_ALGOR* scheme = nullptr;
    X509_SIG_get0(enciphered.get(), &scheme, nullptr);
    // Must come before the decryption: the file sets the number of rounds, and an excessive one is
    // refused before any of them is computed.
    work.begin(scheme);
    const ZVTBuffer secret = password.getPassword();
    // An empty password goes to libcrypto as an empty string of length 0, not as a null pointer.
    const char* const text = secret.empty() ? "" : reinterpret_cast<const char*>(secret.getValue());
    ZVTOwned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> info(
        PKCS8_decrypt_ex(enciphered.get(), text, static_cast<int>(secret.getLength()), cryptoLibrary(), nullptr));
    // A missing cipher makes the decryption fail too. In that case zvtDemandCipher throws; if it
    // returns, the password is blamed.
    if (!info)
        zvtDemandCipher(scheme);
    checkCrypto<ZVTDBException>(info != nullptr, ZVTError::wrongPassword, "Wrong password for a private key");
    unsigned char* bytes = nullptr;
    const int length = i2d_PKCS8_PRIV_KEY_INFO(info.get(), &bytes);
    checkCrypto<ZVTDBException>(length > 0, ZVTError::wrongPassword, "Damaged private key");
    ZVTBuffer result;
    result.setSensitiveData();
    result.append(static_cast<unsigned>(length), bytes);
    // These bytes are the key in clear, so they are wiped before they are freed.
    OPENSSL_clear_free(bytes, static_cast<std::size_t>(length));
    return result;
}

ZVTKRYKey readKey(ZVTASNCBuffer der) {
    ZVTASNPrivateKeyInfo info;
    ZVTASNUtility::setDEREncoding(info, der);
    ZVTKRYKey key(info);
    if (key.getHandle() == nullptr)
        throwError<ZVTKRYException>(ZVTError::badKey, "Damaged or unknown private key");
    return key;
}
}  // namespace

// The temporary buffer with the file lives until the other constructor is done, so the views into
// it stay valid.
ZVTDBDataStore::ZVTDBDataStore(const ZVTString& fileName, const ZVTPasswordEncryptor& password, bool strong)
    : ZVTDBDataStore(zvtReadKeyFile(fileName), password, strong) {}

ZVTDBDataStore::ZVTDBDataStore(ZVTASNCBuffer text, const ZVTPasswordEncryptor& password, bool strong) {
    struct {
        std::string_view type, oid, label;
    } constexpr blobKinds[] = {
        {"DH PARAMETERS", ZVTASNOID::VALUE_ZVT_DiffieHellmanParms, "defaultDhParams"},
        {"DSA PARAMETERS", ZVTASNOID::VALUE_ZVT_DSAParms, "defaultDssParams"},
        {"PRE-SHARED KEY", ZVTASNOID::VALUE_ZVT_EncryptedSymmetricKey, "defaultPsk"},
    };
    constexpr std::string_view begin = "-----BEGIN ", dashes = "-----";

    Contents contents;
    ZVTPasswordWork work;
    Contents::Attributes attributes;  // of the next block
    bool inAttributes = false, found = false;
    std::string_view rest(reinterpret_cast<const char*>(text.getValue()), text.getLength());

    const auto readAttribute = [&](std::string_view line) {
        // Only the first colon separates: "friendlyName: a:b" gives the label "a:b". Without a
        // colon the value is empty, so a bare "trusted" counts as no. An attribute that does not
        // occur stays unset, and take chooses the default.
        const std::size_t colon = line.find(':');
        const std::string_view name = trimmed(line.substr(0, colon)),
                               value = colon == line.npos ? line.substr(line.size()) : trimmed(line.substr(colon + 1));
        if (name == "friendlyName")
            attributes.label = ZVTString(value);
        else if (name == "trusted")
            attributes.trusted = value == "yes";
        else if (name == "default")
            attributes.isDefault = value == "yes";
    };
    const auto readBlock = [&](std::string_view type, ZVTASNCBuffer body) {
        // Decodes only when called, so the body of an unknown block is never decoded and may
        // contain anything.
        const auto content = [&] { return ZVTKRYUtility::decodeData_BASE64(body); };
        if (type == "CERTIFICATE") {
            contents.certificates.push_back({attributes, ZVTASNx509Certificate(content())});
        } else if (type == "PRIVATE KEY") {
            if (strong)
                throwError<ZVTDBException>(ZVTError::wrongPassword, "A private key without a password is not allowed");
            contents.keys.push_back({attributes, readKey(content())});
        } else if (type == "ENCRYPTED PRIVATE KEY") {
            contents.keys.push_back({attributes, readKey(decipherKey(content(), password, work))});
        } else {
            for (const auto& kind : blobKinds) {
                if (type != kind.type)
                    continue;
                contents.blobs.push_back({attributes.label.empty() ? ZVTString(kind.label) : attributes.label, kind.oid, content()});
                return true;
            }
            // A block such as "RSA PRIVATE KEY" ends up here. It does not count as found, so a
            // file with nothing else is refused.
            tracePassedOver("a block of an unknown type", type);
            return false;
        }
        return true;
    };

    while (!rest.empty()) {
        const std::string_view line = takeLine(rest), bare = trimmed(line);
        // The size check demands a type of at least one character. "-----BEGIN CERTIFICATE-----"
        // has 27 characters, and 27 - 11 - 5 leaves the 11 of the type.
        if (bare.starts_with(begin) && bare.ends_with(dashes) && bare.size() > begin.size() + dashes.size()) {
            const std::string_view type = bare.substr(begin.size(), bare.size() - begin.size() - dashes.size());
            const std::string_view body = rest;
            std::size_t length = 0;
            do {
                // Measured before the line is taken, so that the body stops where the END line
                // begins.
                length = body.size() - rest.size();
                // takeLine removes nothing from an empty text, so without this check the loop
                // would not end.
                if (rest.empty())
                    throwError<ZVTDBException>(ZVTError::badFormat, "A block of the keyring does not end");
            } while (!trimmed(takeLine(rest)).starts_with("-----END "));
            found |= readBlock(type, ZVTASNCBuffer(body.substr(0, length)));
            attributes = {};
            inAttributes = false;
        } else if (line.starts_with("Bag Attributes")) {
            // Starts afresh, so attributes without a block do not pass to a later one. Unindented
            // lines in between, such as "subject=", leave the list open.
            attributes = {};
            inAttributes = true;
        } else if (inAttributes && (line.starts_with(' ') || line.starts_with('\t'))) {
            readAttribute(line);
        } else if (bare.starts_with("trusted:") || bare.starts_with("default:") || bare.starts_with("friendlyName:")) {
            // Such a line has no effect. For example, a certificate without a key stays trusted
            // despite a "trusted: no" that is passed over here.
            tracePassedOver("a line that is not indented under \"Bag Attributes\"", bare);
        }
    }
    if (!found)
        throwError<ZVTDBException>(ZVTError::badFormat, "Not a keyring");
    take(std::move(contents));
}
