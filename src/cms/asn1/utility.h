#pragma once

#include <string_view>
#include <vector>

#include "cms/asn1/certificate.h"

namespace ZVTASNUtility {

// The usual functions for decoding and encoding.
void setDEREncoding(ZVTASNObject& object, ZVTASNCBuffer der);  // throws unless there is exactly one element
ZVTBuffer getDEREncoding(const ZVTASNObject& object);          // throws if a value is missing; empty if the object is left out

const ZVTASNx509Extension* getExtension(const ZVTASNx509Extensions& list, std::string_view oid);  // null: absent

// Hashes are called "SHA1", "SHA224", "SHA256", "SHA384" or "SHA512"; others have their dotted text. Empty parameters mean the defaults.
void decodePSSParams(ZVTASNCBuffer parameters, ZVTString& hashName, ZVTString& mgfHashName, int& saltLength);
void readPSSParams(const ZVTASNRSASSAPssParms& parameters, ZVTString& hashName, ZVTString& mgfHashName, int& saltLength);

// The same name always gives the same text: keys are found by comparing these texts.
ZVTString getRFC2253String(const ZVTASNx500Name& name);
ZVTString parseRFC2253String(const ZVTString& text, const ZVTString& prefix);  // the value after a prefix like "CN="; "" when absent
ZVTASNx500Name parseRFC2253Name(const ZVTString& text);                        // throws badDER

// All values of one type. Values of one RDN are joined by " + ", others by ", ".
ZVTString joinValues(const ZVTASNx500Name& name, std::string_view type, ZVTString (*textOf)(const ZVTASNAttribute& attribute));

struct SpkiElement {
    int id;
    ZVTBuffer value;
};
std::vector<SpkiElement> getSpkiData(const ZVTASNSubjectPublicKeyInfo& spki);  // algorithm, size in bits, octets of the key

}  // namespace ZVTASNUtility

// Whether TeletexStrings are read as Latin-1, which nearly all of them contain. Process-wide; initially on.
namespace ZVTCMSGlobal {
void setT61asLatin1(bool on);
bool treatT61asLatin1();
}  // namespace ZVTCMSGlobal
