/*
 * Checks the list of numbered text values that the library makes of a certificate, either from its
 * DER bytes or from the label of a key. describe() copies the C array into a multimap and frees
 * it, and valuesOf() then picks the values of one id, so most checks compare short lists of
 * strings. An id may occur several times, and then the order of its values counts. The tests for
 * failures and for labels call the library directly, because they look at the raw output variables
 * and at who owns the array.
 */
#include "certificate/information.h"

#include <gtest/gtest.h>

#include <map>

#include "certificate/keys.h"
#include "site.h"

namespace {

using Described = std::multimap<int, std::string>;

// A failed call is reported but does not end the function: with no elements and a count of 0 the
// result is an empty map, and the caller's own checks go on.
Described describe(const pki::Identity& identity, const ZVTString& label = {}) {
    cms_cert_data_elem_t* elements = nullptr;
    std::uint32_t count = 0;
    EXPECT_EQ(cms_getNewCertData(text(identity.der()), elements, count, nullptr, label), 0);
    Described all;
    for (std::uint32_t i = 0; i < count; ++i) {
        // A value must have a NUL right behind its length, so that it can also be read as a C
        // string. The copy below goes by the length instead, which keeps zero bytes inside binary
        // values such as the DER.
        EXPECT_EQ(elements[i].value[elements[i].length], '\0');
        // A multimap keeps equal keys in the order of insertion, so the tests can compare the
        // order of repeated values.
        all.emplace(elements[i].id, std::string(elements[i].value, elements[i].length));
    }
    if (elements != nullptr)
        cms_freeNewCertData(elements, count);
    return all;
}

std::vector<std::string> valuesOf(const Described& all, int id) {
    std::vector<std::string> values;
    for (auto [at, end] = all.equal_range(id); at != end; ++at)
        values.push_back(at->second);
    return values;
}

TEST(CertificateInformation, NamesAndDates) {
    const pki::Identity root = pki::makeAuthority("/C=DE/O=Test, Inc./DC=example/CN=Root");
    // The full name is expected in reverse order, with CN first. The two mail addresses get
    // different keywords there, but are joined in certificate order in the single value for the
    // subject's email.
    const pki::Identity leaf = pki::makeLeaf("/C=DE/postalCode=10115/emailAddress=a@b.example/emailAddress=c@d.example/CN=localhost", root);
    const Described all = describe(leaf, "my key");
    const struct {
        int id;
        const char* value;
    } cases[] = {
        {CERT_INFO_KEY_LABEL, "my key"},
        {CERT_INFO_SUBJECT_DN, "CN=localhost,MAIL=c@d.example,EMAIL=a@b.example,PC=10115,C=DE"},
        {CERT_INFO_SUBJECT_CN, "localhost"},
        {CERT_INFO_SUBJECT_PC, "10115"},
        {CERT_INFO_SUBJECT_EMAIL, "a@b.example, c@d.example"},
        {CERT_INFO_ISSUER_O, "Test, Inc."},
        {CERT_INFO_ISSUER_C, "DE"},
        {CERT_INFO_VERSION, "3"},
        {CERT_INFO_SIG_ALG_OID, "1.2.840.10045.4.3.2"},
        {665, "256"},
    };
    // Comparing with a list of one string also proves that the id occurs exactly once.
    for (const auto& row : cases)
        EXPECT_EQ(valuesOf(all, row.id), std::vector<std::string>{row.value}) << row.id;
    EXPECT_EQ(valuesOf(all, CERT_INFO_DER), std::vector<std::string>{leaf.der()});
    // A SHA-256 digest has 32 bytes, which makes 64 hexadecimal digits. If the value is missing,
    // at(0) throws and the test fails.
    EXPECT_EQ(valuesOf(all, CERT_INFO_SHA256_FINGERPRINT).at(0).size(), 64U);
    EXPECT_TRUE(valuesOf(all, CERT_INFO_SUBJECT_O).empty());
    // 27000 days are about 74 years, which is past the last second a signed 32-bit time can hold
    // in 2038. The value must stop at 2147483647 and not wrap to a negative number.
    EXPECT_EQ(valuesOf(describe(pki::makeAuthority("a", {.toDays = 9000 * 3})), CERT_INFO_NOT_AFTER), std::vector<std::string>{"2147483647"});
}

TEST(CertificateInformation, Extensions) {
    const pki::Identity root = pki::makeAuthority("Root", {.extensions = {{"basicConstraints", "critical,CA:TRUE,pathlen:3"}}});
    EXPECT_EQ(valuesOf(describe(root), CERT_INFO_BASIC_PATHLEN), std::vector<std::string>{"3"});
    // Key usage is expected as a number: digitalSignature is bit 0 and keyEncipherment is bit 2,
    // so 1 + 4 gives 5. The IPv6 address is written without the "::" abbreviation. Entries of the
    // authority information that are no OCSP address still appear under the OCSP id, as a text
    // that names the method or the kind of location.
    const Described all = describe(pki::makeLeaf(
        "localhost", root,
        {.extensions = {{"subjectAltName", "DNS:a.example,DNS:b.example,email:x@y.example,URI:https://a.example/,IP:192.0.2.1,IP:2001:db8::1"},
                        {"keyUsage", "digitalSignature,keyEncipherment"},
                        {"extendedKeyUsage", "serverAuth,clientAuth"},
                        {"certificatePolicies", "1.2.3.4"},
                        {"crlDistributionPoints", "URI:http://a.example/crl"},
                        {"authorityInfoAccess", "OCSP;URI:http://ocsp.example/,caIssuers;URI:http://a.example/ca,OCSP;DNS:a.example"}}}));
    const struct {
        int id;
        std::vector<std::string> values;
    } cases[] = {
        {CERT_INFO_SAN_DNS, {"a.example", "b.example"}},
        {CERT_INFO_SAN_EMAIL, {"x@y.example"}},
        {CERT_INFO_SAN_URI, {"https://a.example/"}},
        {CERT_INFO_SAN_IP_TEXT, {"192.0.2.1", "2001:db8:0:0:0:0:0:1"}},
        {CERT_INFO_KEY_USAGE, {"5"}},
        {CERT_INFO_EXT_KEY_USAGE, {"1.3.6.1.5.5.7.3.1", "1.3.6.1.5.5.7.3.2"}},
        {CERT_INFO_POLICY, {"1.2.3.4"}},
        {CERT_INFO_CRL_DP, {"http://a.example/crl"}},
        {CERT_INFO_OCSP, {"http://ocsp.example/", "OCSP unknown access method : 1.3.6.1.5.5.7.48.2", "OCSP unknown access location : 2"}},
    };
    for (const auto& row : cases)
        EXPECT_EQ(valuesOf(all, row.id), row.values) << row.id;
}

// The owner of evil.example can get a certificate for "good.example\0.evil.example". If the name ended at the NUL, the certificate would seem to
// belong to good.example.
TEST(CertificateInformation, ANameIsNeverCutAtANul) {
    // The DER form passes the raw bytes of the extension, since the text form of a name could not
    // carry a NUL.
    const std::string name = "DER:301c821a676f6f642e6578616d706c65002e6576696c2e6578616d706c65";
    const Described all = describe(pki::makeLeaf("localhost", pki::makeAuthority("Root"), {.extensions = {{"subjectAltName", name}}}));
    // The name is left out altogether and not shortened, while describe() still expects the call
    // itself to succeed.
    EXPECT_TRUE(valuesOf(all, CERT_INFO_SAN_DNS).empty());
}

TEST(CertificateInformation, FailuresLeaveTheOutputsAlone) {
    cms_cert_data_elem_t* elements = nullptr;
    // The 7 is a marker: a failing call that resets the count to 0 would be noticed as well.
    std::uint32_t count = 7;
    // A key usage has to be a bit string, and this one is not. The second input is no certificate
    // at all.
    const std::string der = pki::makeLeaf("a", pki::makeAuthority("Root"), {.extensions = {{"keyUsage", "DER:0500"}}}).der();
    EXPECT_NE(cms_getNewCertData(text(der), elements, count, nullptr, {}), 0);
    EXPECT_NE(cms_getNewCertData(text("x"), elements, count, nullptr, {}), 0);
    EXPECT_EQ(elements, nullptr);
    EXPECT_EQ(count, 7U);
}

TEST(CertificateInformation, ByTheLabelOfAKey) {
    const pki::Identity root = pki::makeAuthority("Root"), one = pki::makeLeaf("one", root);
    Site site(pki::keyring({{one, "one"}}, {root}));
    cms_cert_data_elem_t *elements = nullptr, *again = nullptr;
    std::uint32_t count = 0;
    EXPECT_EQ(cms_getCertByLabel(site.context(), "two", elements, count, nullptr), Code::noSuchLabel);
    EXPECT_EQ(elements, nullptr);
    EXPECT_EQ(cms_getCertByLabel(site.context(), "one", elements, count, site.connection.get()), 0);
    EXPECT_GT(count, 10U);
    // The same array comes back with and without a connection. It belongs to the key and not to
    // the caller, so this test must not free it as describe() does.
    EXPECT_EQ(cms_getCertByLabel(site.context(), "one", again, count, nullptr), 0);
    EXPECT_EQ(again, elements) << "the key keeps its description";
}

}  // namespace
