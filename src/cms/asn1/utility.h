#pragma once

#include <string_view>
#include <vector>

#include "cms/asn1/certificate.h"

namespace ZVTASNUtility {

// The ordinary way in and out.
void setDEREncoding(ZVTASNObject& object, ZVTASNCBuffer der);  // exactly one element, else it throws
ZVTBuffer getDEREncoding(const ZVTASNObject& object);          // throws what write answers; empty when the object is absent

const ZVTASNx509Extension* getExtension(const ZVTASNx509Extensions& list, std::string_view oid);  // null: absent

// Names the hashes "SHA1", "SHA224", "SHA256", "SHA384" or "SHA512", and others by their dotted text. Empty parameters are the defaults.
void decodePSSParams(ZVTASNCBuffer parameters, ZVTString& hashName, ZVTString& mgfHashName, int& saltLength);
void readPSSParams(const ZVTASNRSASSAPssParms& parameters, ZVTString& hashName, ZVTString& mgfHashName, int& saltLength);

// One name has one text: keys are found by comparing these.
ZVTString getRFC2253String(const ZVTASNx500Name& name);
ZVTString parseRFC2253String(const ZVTString& text, const ZVTString& prefix);  // the value behind a prefix like "CN="; "" when absent
ZVTASNx500Name parseRFC2253Name(const ZVTString& text);                        // throws badDER

// All values of one type. Those of one RDN are joined by " + ", others by ", ".
ZVTString joinValues(const ZVTASNx500Name& name, std::string_view type, ZVTString (*textOf)(const ZVTASNAttribute& attribute));

struct SpkiElement {
    int id;
    ZVTBuffer value;
};
std::vector<SpkiElement> getSpkiData(const ZVTASNSubjectPublicKeyInfo& spki);  // algorithm, size in bits, octets of the key

}  // namespace ZVTASNUtility

// Whether TeletexStrings are read as Latin-1, as nearly all of them are meant. Process-wide, on at start.
namespace ZVTCMSGlobal {
void setT61asLatin1(bool on);
bool treatT61asLatin1();
}  // namespace ZVTCMSGlobal
