/*
 * Checks numeric attributes whose behaviour a plain range cannot describe: values that change
 * other attributes, limits that depend on another setting, lists filled through an index, and
 * values read from the state of a connection. The tests set values through the public calls and
 * read them back, in places looking at the internal objects behind the handle. Environments made
 * with false are not yet initialised, because settings can no longer be changed afterwards. The
 * last test feeds log texts straight to the function that turns them into a warning code.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "attribute/accessors.h"
#include "attribute/validationwarning.h"
#include "record/socketio.h"
#include "state/environment/revocation.h"

namespace {

// Returns the code instead of checking it, so that a test can expect a refusal as well as a
// success.
int setNumber(void* handle, int id, int value) {
    return zvt_attribute_set_numeric_value(handle, id, value);
}

TEST(Numbers, FragmentSizesAreThoseOfTheExtension) {
    const OpenEnvironment env(false);
    for (const int size : {0, 8192, 513})
        EXPECT_EQ(setNumber(env.handle, ZVT_SSL_EXTN_MAXFRAGMENT_SIZE, size), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE) << size;
    // 16384 is the normal record size and means that no smaller fragment is asked for. It is
    // accepted but leaves SSLV2 on.
    EXPECT_EQ(setNumber(env.handle, ZVT_SSL_EXTN_MAXFRAGMENT_SIZE, 16384), 0);
    EXPECT_EQ(enumOf(env.handle, ZVT_PROTOCOL_SSLV2), ZVT_PROTOCOL_SSLV2_ON);
    // A real limit needs a hello extension, which SSLV2 cannot carry. Setting it therefore also
    // switches off SSLV2 and the SSLV2 hello.
    EXPECT_EQ(setNumber(env.handle, ZVT_SSL_EXTN_MAXFRAGMENT_SIZE, 2048), 0);
    EXPECT_EQ(numberOf(env.handle, ZVT_SSL_EXTN_MAXFRAGMENT_SIZE), 2048);
    EXPECT_EQ(enumOf(env.handle, ZVT_PROTOCOL_SSLV2), ZVT_PROTOCOL_SSLV2_OFF);
    EXPECT_EQ(enumOf(env.handle, ZVT_SSLV2HELLO_ENABLE), 0);
    EXPECT_EQ(setNumber(env.handle, ZVT_SSL_EXTN_MAXFRAGMENT_SIZE, 16384), 0);
    EXPECT_EQ(numberOf(env.handle, ZVT_SSL_EXTN_MAXFRAGMENT_SIZE), 0);
}

TEST(Numbers, TicketsFitIntoAMessage) {
    const OpenEnvironment env(false);
    setNumber(env.handle, ZVT_MAX_SSL_MESSAGE_SIZE, 65536);
    // The limit is the message size less 8 bytes: 65536 - 8 = 65528.
    EXPECT_EQ(setNumber(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE, 65528), 0);
    EXPECT_EQ(setNumber(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE, 65529), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE);
    setNumber(env.handle, ZVT_MAX_SSL_MESSAGE_SIZE, 4);
    // Here 4 - 8 is negative. If the subtraction wrapped around to a huge limit, 100 would be
    // accepted.
    EXPECT_EQ(setNumber(env.handle, ZVT_SSL_EXTN_SESSIONTICKET_MAX_SIZE, 100), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE);
}

TEST(Numbers, DirectoryServersAreAddedOneByOne) {
    const OpenEnvironment env(false);
    EXPECT_EQ(setNumber(env.handle, ZVT_LDAP_SERVER_INDEX, 2), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE);  // the first server has no name yet
    EXPECT_EQ(env.get().revocation->ldapServers.getIndex(), 1);
    setText(env.handle, ZVT_LDAP_SERVER, "first");
    setText(env.handle, ZVT_LDAP_USER, "me");
    setNumber(env.handle, ZVT_LDAP_SERVER_PORT, 636);
    // Now that the first server has a name, the index may move on. The new entry starts with no
    // user and port 389 rather than copying its predecessor, which keeps 636. The index counts
    // from 1, entries() from 0.
    EXPECT_EQ(setNumber(env.handle, ZVT_LDAP_SERVER_INDEX, 2), 0);
    EXPECT_EQ(read(env.handle, ZVT_LDAP_USER), nothing);
    EXPECT_EQ(numberOf(env.handle, ZVT_LDAP_SERVER_PORT), 389);
    EXPECT_EQ(env.get().revocation->ldapServers.entries()[0].port, 636);
}

// inetd gives its servers the connection as descriptor 0. So 0 must not mean that there is no descriptor.
TEST(Numbers, ADescriptorMayBeZero) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    const SecureSocHandle& connection = *HandleRegistry::instance().connection(soc.handle);
    EXPECT_FALSE(isBlocking(connection)) << "no descriptor has been set";
    // Keeps the test program's own descriptor 0 while /dev/null takes its place. kept is -1 if 0
    // was closed at the start, and then it is closed again at the end.
    const int kept = dup(0), device = open("/dev/null", O_RDWR);
    dup2(device, 0);
    EXPECT_EQ(setNumber(soc.handle, ZVT_FD, 0), 0);
    EXPECT_TRUE(isBlocking(connection));
    EXPECT_EQ(setNumber(soc.handle, ZVT_FD, -1), 0);
    EXPECT_FALSE(isBlocking(connection));
    kept >= 0 ? dup2(kept, 0) : close(0);
    close(device);
    close(kept);
}

TEST(Numbers, ConnectionsHaveTheirOwn) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    EXPECT_EQ(setNumber(soc.handle, ZVT_FD, 42), 0);
    EXPECT_EQ(numberOf(soc.handle, ZVT_FD), 42);
    EXPECT_EQ(numberOf(soc.handle, ZVT_CERT_PENDING_EXPIRY_DAYS), 0);
    // 0 is what a connection reports before it has a value of its own, but it cannot be set. The
    // environment keeps its 30 throughout.
    EXPECT_EQ(setNumber(soc.handle, ZVT_CERT_PENDING_EXPIRY_DAYS, 0), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE);
    EXPECT_EQ(setNumber(soc.handle, ZVT_CERT_PENDING_EXPIRY_DAYS, 9), 0);
    EXPECT_EQ(setNumber(soc.handle, ZVT_SKIO_TIMEOUT, 5000), 0);
    EXPECT_EQ(numberOf(env.handle, ZVT_SKIO_TIMEOUT), 0);
    EXPECT_EQ(numberOf(env.handle, ZVT_CERT_PENDING_EXPIRY_DAYS), 30);
}

TEST(Numbers, AlertsAreToldByDirection) {
    const OpenEnvironment env;
    const OpenConnection soc(env);
    SecureSocHandle& connection = soc.get();
    connection.getEnding().sentAlert = AlertRecord{2, 40};
    // The second field goes into the upper byte and the first into the lower: 40 * 256 + 2 =
    // 10242.
    EXPECT_EQ(numberOf(soc.handle, ZVT_TLS_ALERT_VALUE_SENT), 10242);
    EXPECT_EQ(numberOf(soc.handle, ZVT_TLS_ALERT_VALUE_RECEIVED), 0);
    EXPECT_EQ(numberOf(soc.handle, ZVT_TLS_ALERT_VALUE), 0);
    int value = 0;
    EXPECT_EQ(zvt_attribute_get_numeric_value(soc.handle, ZVT_MTU, &value), ZVT_INVALID_STATE);
    soc.connect();
    EXPECT_GT(numberOf(soc.handle, ZVT_MTU), 15000);
}

// The newest entry is the last. An error beats a later warning, so expired wins over undetermined,
// and a warning is still found when a later entry has none. One string may hold two certificates,
// and an error of the first counts. An entry that breaks off after the error field gives -1.
TEST(ValidationWarning, IsTheNewestErrorOrElseTheNewestWarning) {
    struct {
        std::vector<ZVTString> log;
        int expected;
    } const rows[] = {
        {{}, 0},
        {{"no marks at all"}, 0},
        {{"[Error=]0[Info=][Subject=]CN=a["}, 0},
        {{"[Error=]0[Info=]OCSP response expired[Subject=]CN=a[", "[Error=]0[Info=][Subject=]CN=b["}, ZVTError::Chain::unknownError},
        {{"[Error=]0[Info=]undetermined[Subject=]CN=a["}, ZVTError::Chain::revocationUndetermined},
        {{"[Error=]0[Info=]x[Subject=]CN=a[", "[Error=]ZVT_HTTPCLN_ERR_OPEN_CONNECTION_FAILED[Info=][Subject=]CN=b["},
         ZVTError::Chain::revocationUndetermined},
        {{"[Error=]ZVTVAL_ERR_CERT_EXPIRED[Info=][Subject=]CN=a[", "[Error=]0[Info=]undetermined[Subject=]CN=b["}, ZVTError::Chain::expired},
        {{"[Error=]ZVTVAL_ERR_CERT_EXPIRED[Info=][Subject=]CN=a[[Error=]0[Info=][Subject=]CN=b["}, ZVTError::Chain::expired},
        {{"[Error=]something else[Info=][Subject=]CN=a["}, ZVTError::Chain::unknownError},
        {{"[Error=]0"}, -1},
    };
    // back() must not be called on an empty log, so that row is labelled by a word instead.
    for (const auto& row : rows)
        EXPECT_EQ(getLastCertificateValidationWarning(row.log), row.expected) << (row.log.empty() ? "empty" : row.log.back());
}

}  // namespace
