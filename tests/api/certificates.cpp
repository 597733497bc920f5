/*
 * Checks the calls that judge a chain handed over by the caller, look a key up by its label, and
 * judge a connection's own certificate. Authorities, leaves and key rings are made in memory, and
 * a ring enters the environment through the function given to OpenEnvironment, which runs before
 * initialisation. A verdict shows twice: in the return code and in zvt_get_last_validation_error
 * of the same connection.
 */
#include "api/interface.h"
#include "state/environment/keys.h"

namespace {

// Puts the certificate's length in front of it as three bytes, highest first, as in a TLS
// certificate list. 700 bytes are 0x0002BC and give 00 02 BC. The length must stay below 2^24,
// because higher bits are lost.
std::string chainEntry(const std::string& der) {
    const auto length = static_cast<unsigned>(der.size());
    return std::string{static_cast<char>(length >> 16), static_cast<char>(length >> 8), static_cast<char>(length)} + der;
}

}  // namespace

TEST(CertificateCalls, ValidateAChainOnRequest) {
    const pki::Identity root = pki::makeAuthority("Test Root"), stranger = pki::makeAuthority("Other Root");
    const std::string keyring = pki::keyring({}, {root});
    OpenEnvironment environment(true, [&](EnvironmentHandle& settings) { settings.keys->keyringData = ZVTBuffer(ZVTASNCBuffer(keyring)); });
    const OpenConnection connection(environment);
    const auto validate = [&](const std::string& chain) {
        return zvt_validate_certificate_chain(connection.handle, chain.data(), static_cast<int>(chain.size()));
    };

    // Both leaves carry the same name, so only the root that is absent from the ring can explain
    // why the second is refused.
    const std::string good = pki::makeLeaf("localhost", root).der(), bad = pki::makeLeaf("localhost", stranger).der();
    EXPECT_EQ(validate(chainEntry(good)), 0);
    EXPECT_EQ(validate(good), 0);
    EXPECT_EQ(zvt_get_last_validation_error(connection.handle), 0);
    EXPECT_NE(validate(chainEntry(bad)), 0);
    EXPECT_NE(validate(bad), 0);
    EXPECT_NE(zvt_get_last_validation_error(connection.handle), 0);
    EXPECT_NE(validate("no certificate"), 0);
    EXPECT_EQ(validate(""), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(zvt_validate_certificate_chain(environment.handle, good.data(), 1), ZVT_INVALID_HANDLE);
}

TEST(CertificateCalls, RefuseWhatTheyCannotFind) {
    OpenEnvironment opened(false), environment;
    const OpenConnection connection(environment);
    cms_cert_data_elem_t* elements = nullptr;
    int count = 0;
    // Wrong in two ways, the null handle and the null count, and the parameter wins. The calls
    // below go on in that order: handle, state, and the label last.
    EXPECT_EQ(zvt_get_cert_by_label(nullptr, "x", &elements, nullptr), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(zvt_get_cert_by_label(nullptr, "x", &elements, &count), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_get_cert_by_label(opened.handle, "x", &elements, &count), ZVT_INVALID_STATE);
    EXPECT_EQ(zvt_get_cert_by_label(connection.handle, "x", &elements, &count), ZVT_INVALID_STATE);
    EXPECT_EQ(zvt_get_cert_by_label(environment.handle, "x", &elements, &count), ZVT_ERROR_BAD_KEYFILE_LABEL);
    EXPECT_EQ(elements, nullptr);

    EXPECT_EQ(zvt_validate_password(nullptr, "x", nullptr), ZVT_INVALID_PARAMETER);
    EXPECT_EQ(zvt_validate_password(nullptr, "x", "y"), ZVT_INVALID_HANDLE);
    EXPECT_EQ(zvt_validate_password(opened.handle, "x", "y"), ZVT_INVALID_STATE);
    // Unlike the lookup by label, this call accepts a connection's handle too.
    for (void* handle : {environment.handle, connection.handle})
        EXPECT_EQ(zvt_validate_password(handle, "x", "y"), ZVT_ERROR_BAD_KEYFILE_LABEL);
}

TEST(CertificateCalls, DescribeAKeyWhoseRootIsMissing) {
    const pki::Identity own = pki::makeLeaf("localhost", pki::makeAuthority("Absent Root"));
    const std::string keyring = pki::keyring({{own, "own"}}, {pki::makeAuthority("Other Root")});
    OpenEnvironment environment(true, [&](EnvironmentHandle& settings) {
        settings.keys->keyringData = ZVTBuffer(ZVTASNCBuffer(keyring));
        settings.connectionSettings.keyLabel = "own";
    });
    cms_cert_data_elem_t* elements = nullptr;
    int count = 0;
    // The call reports the broken chain and still delivers the elements, so the caller can look at
    // the certificate.
    EXPECT_EQ(zvt_get_cert_by_label(environment.handle, "own", &elements, &count), ZVT_ERROR_CERT_VALIDATION);
    const auto der = std::ranges::find(elements, elements + count, CERT_INFO_DER, &cms_cert_data_elem_t::id);
    EXPECT_TRUE(der != elements + count && std::string(der->value, der->length) == own.der());

    const OpenConnection connection(environment);
    // Needs no handshake; an open connection is enough.
    EXPECT_EQ(zvt_secure_soc_misc(connection.handle, ZVT_SOC_VALIDATE_OWN_CERT), ZVT_ERROR_CERT_VALIDATION);
    EXPECT_EQ(zvt_get_last_validation_error(connection.handle), ZVTVAL_ERROR_NO_CHAIN_BUILT);
}
