/*
 * Runs an unpacked slapd on loopback from a private folder, so that tests can query a real
 * directory. The constructor writes one configuration with a database for each entry, fills these
 * databases while no server is running, and then calls start(). Both the loading and the server go
 * through command(), so they share the library path and the configuration file.
 */
#include "peers/revocation/slapd.h"

#include <filesystem>
#include <iomanip>
#include <sstream>

namespace {

const std::string unpacked = ZVT_SLAPD;

// The folder of the package's own library depends on the architecture.
std::string libraryFolders() {
    // Folders a and b give ".../usr/lib/a:.../usr/lib/b". No colon may lead, since the loader
    // takes an empty element for the current directory.
    std::string folders;
    for (const auto& folder : std::filesystem::directory_iterator(unpacked + "/usr/lib"))
        folders += (folders.empty() ? "" : ":") + folder.path().string();
    return folders;
}

std::string inQuotes(const std::string& text) {
    std::ostringstream out;
    out << std::quoted(text);
    return out.str();
}

}  // namespace

bool Slapd::isThere() {
    return std::filesystem::exists(unpacked + "/usr/sbin/slapd");
}

// Each entry is the top of its own database, because the names of the test authorities have only one part.
Slapd::Slapd(const std::vector<Entry>& entries, const std::string& moreConfiguration, int port) : d_port(port) {
    std::string configuration = "include " + inQuotes(unpacked + "/etc/ldap/schema/core.schema") + "\n" + moreConfiguration + "\n";
    for (const Entry& entry : entries) {
        // The entry must be a reference into the vector: its distance from the start is the index,
        // so the third entry gets folder "2".
        const std::string files = d_folder.path(std::to_string(&entry - entries.data()));
        std::filesystem::create_directory(files);
        configuration += "database ldif\nsuffix " + inQuotes("cn=" + entry.commonName) + "\ndirectory " + inQuotes(files) + "\n";
        // slapd accepts a rootpw only where the rootdn lies under the suffix of the database,
        // which holds for the user only here.
        if (entry.commonName == "Test Root")
            configuration += "rootdn " + inQuotes(user) + "\nrootpw " + inQuotes(password) + "\n";
    }
    d_folder.write("slapd.conf", configuration);
    for (const Entry& entry : entries) {
        std::string text = "dn: cn=" + entry.commonName + "\nobjectClass: cRLDistributionPoint\n";
        if (!entry.list.empty())
            text += "certificateRevocationList;binary:< file://" + d_folder.write("list", entry.list) + "\n";
        if (!entry.authorityList.empty())
            text += "authorityRevocationList;binary:< file://" + d_folder.write("authorities", entry.authorityList) + "\n";
        // With -T add, slapd works as slapadd: it writes into the database that -b selects by its
        // suffix, then exits.
        Process add(command({"-T", "add", "-b", "cn=" + entry.commonName, "-l", d_folder.write("entry.ldif", text)}));
        EXPECT_EQ(add.wait(), 0) << add.output();
    }
    start();
}

void Slapd::start() {
    // Given -d, even with level 0, slapd stays in the foreground, so d_process holds the server
    // itself and not a parent that has exited.
    d_process.emplace(command({"-d", "0", "-h", "ldap://127.0.0.1:" + std::to_string(d_port)}));
    close(connectTo(d_port));
}

Arguments Slapd::command(const Arguments& arguments) const {
    return Arguments{"env", "LD_LIBRARY_PATH=" + libraryFolders(), unpacked + "/usr/sbin/slapd"} + arguments +
           Arguments{"-f", d_folder.path("slapd.conf")};
}
