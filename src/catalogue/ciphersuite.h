#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "catalogue/names.h"
#include "cms/base/buffer.h"

// The lists of a configuration, in the order of every table over protocols.
enum class CipherProtocol { SSLV20, SSLV30, TLSV10, TLSV11, TLSV12, TLSV13, DTLSV10, DTLSV12 };
constexpr unsigned cipherProtocolCount = 8;

// Suites as their codes, the most preferred one first: two bytes, or three for the cipher kinds of SSLv2.
using CipherSpecList = std::vector<std::uint32_t>;

// The server's key, which limits the suites it can choose. The numbers are those of the key types in certificate information.
enum class ServerKey { any = 0, RSA = 1, DSA = 2, EC = 3 };

// Which cipher suites an environment or a connection enables, for each protocol version.
//
// A connection works on its own copy, which its handshake narrows for good. No lock guards the lists: whoever changes the
// configuration of an environment does so before connections are made from it.
class CipherSuite : public NameTexts {
public:
    CipherSuite();  // the default lists

    CipherSpecList& operator[](CipherProtocol protocol) { return d_lists[static_cast<unsigned>(protocol)]; }
    const CipherSpecList& operator[](CipherProtocol protocol) const { return d_lists[static_cast<unsigned>(protocol)]; }
    static std::uint32_t getProtocolMask(CipherProtocol protocol);  // its bit in a mask of protocol versions

    // Whole configurations. Those for Suite B and step-up leave the TLS 1.3 list alone.
    void setDefaultCipherSpecs();
    void setFIPSCipherSpecs();
    void setFIPSCipherSpecsNoTDEA();  // without triple DES
    void setSuiteBCipherSpecs();
    void setSuiteB128BitCipherSpecs();
    void setSuiteB192BitCipherSpecs();
    void setStepUpCipherSpecs();
    void clearPreTLSV13CipherSpecs();

    // One list, from names as `parse` gives them. SSLv3 and TLS also take "default" and "allowed" as the first name. A list that is
    // empty, names a suite twice or names one that the protocol lacks is refused with ZVT_INVALID_PARAMETER and changes nothing.
    void setCipherString(CipherProtocol protocol, const NameList& names);

    // Several lists from one. These refuse nothing: each list keeps the names that its protocol has, so a keyword empties them all.
    void setTLSV12TLSV11TLSV10CipherString(const NameList& names);  // and SSLv3
    void setDTLSV12DTLSV10CipherString(const NameList& names);

    // A list as text: names joined by commas, or the codes of the old interface.
    ZVTString getCipherString(CipherProtocol protocol) const;
    ZVTString getCipherString_oldAPI(CipherProtocol protocol) const;  // SSLv2 to TLS 1.2

    // The code strings of the old interface: one digit for each SSLv2 cipher kind, two hexadecimal digits for each other suite. An
    // unknown code throws Code::badV2Cipher or Code::badV3Cipher, an odd number of digits ZVT_INVALID_PARAMETER.
    static void parse_oldAPI_V2(const ZVTConstString& text, NameList& list);
    static void parse_oldAPI_V3(const ZVTConstString& text, NameList& list);

    static bool isValid(CipherProtocol protocol, const NameList& names);      // whether setCipherString takes them; no keywords
    static void setAllowed(CipherProtocol protocol, NameList& names);         // all that the protocol has, sorted by name
    static bool getCipherSpecName(std::uint32_t code, ZVTConstString& name);  // false, and no change, for an unknown code

    // Filters. Those that remove keep the order of the lists, those that keep a set put what remains into the order of the set.
    void pruneOffECCCipherSpecs();
    void pruneOffECWithDSACipherSpecs();  // not in the DTLS lists: hand the server's key to selectV3Cipher
    void pruneOffECWithRSACipherSpecs();
    void pruneOffNonECCCipherSpecs();
    void pruneOffNonDSSCipherSpecs();
    void pruneOffWeakCipherSpecs();  // in the TLS 1.3 list too
    void pruneNonLTSCipherSpecs();   // TLS 1.2 and DTLS 1.2
    void pruneNonFIPSCipherSpecs();

    // The first suite of the own list that the peer offers, or -1. An offer is the content of a cipher_suites field; `FromV2` and `V2`
    // read the three-byte entries of an SSLv2-format hello. With a server key, suites that it cannot serve are passed over.
    int selectV3Cipher(std::uint32_t enabledProtocols, std::uint8_t major, std::uint8_t minor, ZVTASNCBuffer offer,
                       ServerKey key = ServerKey::any) const;
    int selectV3CipherFromV2(std::uint8_t major, std::uint8_t minor, ZVTASNCBuffer offer) const;
    // The version is enabled, and the suite stands in its list.
    bool allows(std::uint32_t enabledProtocols, std::uint8_t major, std::uint8_t minor, std::uint32_t code) const;
    int selectV2Cipher(ZVTASNCBuffer offer) const;
    static bool search_V3Suite(std::uint32_t code, ZVTASNCBuffer offer);  // false for an offer of odd length

    // What a client offers, the lists of the highest protocol first and each suite once. Both empty the lists of the protocols that
    // are not enabled, for good, and throw Code::Engine::noCiphers when nothing is left to offer.
    ZVTBuffer getV3CipherSuite(std::uint32_t enabledProtocols);
    ZVTBuffer getV3CipherSuiteInV2(std::uint32_t enabledProtocols);  // three-byte entries; no suite of TLS 1.2

    // The signalling values that stand in front of the offer: 00 FF asks for secure renegotiation, 56 00 marks a fallback.
    static ZVTBuffer getV3SpecialCipherSuite(std::uint32_t enabledProtocols, bool renegotiationScsv, bool fallbackScsv);
    bool getHaveECCCipherSuite(std::uint32_t enabledProtocols) const;  // TLS 1.3 does not count

private:
    std::array<CipherSpecList, cipherProtocolCount> d_lists;
};
