#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "catalogue/names.h"
#include "cms/base/buffer.h"

// The protocols that have a list of cipher suites. Tables with one row for each protocol are in this order.
enum class CipherProtocol { SSLV20, SSLV30, TLSV10, TLSV11, TLSV12, TLSV13, DTLSV10, DTLSV12 };
constexpr unsigned cipherProtocolCount = 8;

// Suites as their codes, the most preferred one first: two bytes, or three for the cipher kinds of SSLv2.
using CipherSpecList = std::vector<std::uint32_t>;

// The server's key, which limits the suites it can choose. The numbers are those of the key types in certificate information.
enum class ServerKey { any = 0, RSA = 1, DSA = 2, EC = 3 };

// Which cipher suites an environment or a connection enables, for each protocol version.
//
// A connection has its own copy, which its handshake reduces permanently. The lists have no lock, so change the configuration of an environment
// before any connections are created from it.
class CipherSuite : public NameTexts {
public:
    CipherSuite();  // the default lists

    CipherSpecList& operator[](CipherProtocol protocol) { return d_lists[static_cast<unsigned>(protocol)]; }
    const CipherSpecList& operator[](CipherProtocol protocol) const { return d_lists[static_cast<unsigned>(protocol)]; }
    static std::uint32_t getProtocolMask(CipherProtocol protocol);  // its bit in a mask of protocol versions

    // Whole configurations. Those for Suite B and step-up do not change the TLS 1.3 list.
    void setDefaultCipherSpecs();
    void setFIPSCipherSpecs();
    void setFIPSCipherSpecsNoTDEA();  // without triple DES
    void setSuiteBCipherSpecs();
    void setSuiteB128BitCipherSpecs();
    void setSuiteB192BitCipherSpecs();
    void setStepUpCipherSpecs();
    void clearPreTLSV13CipherSpecs();

    // Sets one list, from names as returned by `parse`. SSLv3 and TLS also accept "default" and "allowed" as the first name. An empty list, repeated
    // suites and suites that the protocol lacks are refused with ZVT_INVALID_PARAMETER, and change nothing.
    void setCipherString(CipherProtocol protocol, const NameList& names);

    // Set several lists from one. These refuse nothing: each list keeps the names that its protocol has, so a keyword empties all of them.
    void setTLSV12TLSV11TLSV10CipherString(const NameList& names);  // sets the list of SSLv3 too
    void setDTLSV12DTLSV10CipherString(const NameList& names);

    // A list as text: names joined by commas, or the codes of the old interface.
    ZVTString getCipherString(CipherProtocol protocol) const;
    ZVTString getCipherString_oldAPI(CipherProtocol protocol) const;  // SSLv2 to TLS 1.2

    // The code strings of the old interface: one digit for each SSLv2 cipher kind, two hexadecimal digits for each other suite. An unknown code
    // throws Code::badV2Cipher or Code::badV3Cipher, an odd number of digits ZVT_INVALID_PARAMETER.
    static void parse_oldAPI_V2(const ZVTConstString& text, NameList& list);
    static void parse_oldAPI_V3(const ZVTConstString& text, NameList& list);

    static bool isValid(CipherProtocol protocol, const NameList& names);      // whether setCipherString takes them; no keywords
    static void setAllowed(CipherProtocol protocol, NameList& names);         // everything that the protocol has, sorted by name
    static bool getCipherSpecName(std::uint32_t code, ZVTConstString& name);  // false, without a change, for SSLv2 and unknown codes

    // Filters. The last two put the remaining suites into the order of their fixed sets; all others keep the order of the lists.
    void pruneOffECCCipherSpecs();
    void pruneOffECWithDSACipherSpecs();  // not in the DTLS lists: for these, pass the server's key to selectV3Cipher
    void pruneOffECWithRSACipherSpecs();
    void pruneOffNonECCCipherSpecs();
    void pruneOffNonDSSCipherSpecs();
    void pruneOffWeakCipherSpecs();  // in all lists except that of SSLv2
    void pruneNonLTSCipherSpecs();   // TLS 1.2 and DTLS 1.2
    void pruneNonFIPSCipherSpecs();

    // Return the first suite of the own list that the peer offers, or -1. An offer is the content of a cipher_suites field; `FromV2` and `V2` read
    // the three-byte entries of a hello in SSLv2 format. With a server key, suites that this key cannot serve are skipped.
    int selectV3Cipher(std::uint32_t enabledProtocols, std::uint8_t major, std::uint8_t minor, ZVTASNCBuffer offer,
                       ServerKey key = ServerKey::any) const;
    int selectV3CipherFromV2(std::uint8_t major, std::uint8_t minor, ZVTASNCBuffer offer) const;
    // Whether the version is enabled and its list contains the suite.
    bool allows(std::uint32_t enabledProtocols, std::uint8_t major, std::uint8_t minor, std::uint32_t code) const;
    int selectV2Cipher(ZVTASNCBuffer offer) const;
    static bool search_V3Suite(std::uint32_t code, ZVTASNCBuffer offer);  // false for an offer of odd length

    // Return the client's offer: the lists of the highest protocol first, and each suite once. Both permanently empty the lists of the protocols that
    // are not enabled, and throw Code::Engine::noCiphers if nothing is left to offer.
    ZVTBuffer getV3CipherSuite(std::uint32_t enabledProtocols);      // does not empty the list of SSLv2
    ZVTBuffer getV3CipherSuiteInV2(std::uint32_t enabledProtocols);  // three-byte entries; no suite of TLS 1.2; leaves TLS 1.3 and DTLS unchanged

    // The signalling values at the start of the offer: 00 FF requests secure renegotiation, 56 00 marks a fallback.
    static ZVTBuffer getV3SpecialCipherSuite(std::uint32_t enabledProtocols, bool renegotiationScsv, bool fallbackScsv);
    bool getHaveECCCipherSuite(std::uint32_t enabledProtocols) const;  // not counting TLS 1.3

private:
    std::array<CipherSpecList, cipherProtocolCount> d_lists;
};
