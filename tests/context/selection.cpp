// Tests which own key is chosen for which request.

#include "place.h"

namespace {

const pki::Identity& root() {
    static const pki::Identity identity = pki::makeAuthority("Test Root");
    return identity;
}

// The usage goes into the certificate's extendedKeyUsage extension, as names or numbers separated
// by commas.
pki::Identity forUsage(const std::string& name, const std::string& usage) {
    return pki::makeLeaf(name, root(), {.extensions = {{"extendedKeyUsage", usage}}});
}

std::vector<ZVTConstString> usages(std::initializer_list<const char*> names) {
    return {names.begin(), names.end()};
}

TEST(KeySelection, LabelAndDefault) {
    const pki::Identity a = pki::makeLeaf("a", root()), b = pki::makeLeaf("b", root()), c = pki::makeLeaf("c", root());
    // The default is neither the first nor the last key, so a lookup that simply took either end
    // would be noticed.
    Place place(mark(pki::keyring({{a, "k"}, {b, "middle"}, {c, "k"}}, {root()}), "middle", "default: yes"));
    const ZVTContext& context = place.build();
    EXPECT_EQ(context.GetKeyByLabel("k", true), context.keyVector[2].get());  // the last key with this label
    // Labels are compared with regard to case.
    EXPECT_EQ(context.GetKeyByLabel("K", true), nullptr);
    EXPECT_EQ(context.GetKeyByLabel("", false), context.keyVector[1].get());
    EXPECT_EQ(context.GetKeyByLabelAndCertByEKU("", usages({"serverAuth"}), false), context.keyVector[1].get());
}

TEST(KeySelection, OnlyKeyWithoutADefault) {
    Place place(pki::keyring({{pki::makeLeaf("a", root()), "a"}}, {root()}));
    ZVTContext& context = place.build();
    // Removes the default after the build to reach the fallback: with true, the empty label finds
    // the only key, and with false it finds nothing.
    context.defaultKeyIndex = ZVTContext::noKey;
    EXPECT_EQ(context.GetKeyByLabel("", false), nullptr);
    EXPECT_EQ(context.GetKeyByLabel("", true), context.keyVector[0].get());
}

TEST(KeySelection, Purpose) {
    // All keys share one label, so the purpose alone decides. Each certificate is named after its
    // index.
    Place place(pki::keyring(
        {{forUsage("0", "serverAuth,1.2.3.4"), "k"}, {forUsage("1", "anyExtendedKeyUsage"), "k"}, {forUsage("2", "clientAuth"), "k"}}, {root()}));
    const ZVTContext& context = place.build();
    // 1.3.6.1.5.5.7.3.1 is the number of serverAuth, so names and numbers can be mixed.
    // "ServerAuth" is no known purpose and, like an empty list, leads to the last key with the
    // label.
    struct {
        std::vector<ZVTConstString> wanted;
        std::size_t index;
    } const cases[] = {
        {usages({"serverAuth"}), 0},          {usages({"1.3.6.1.5.5.7.3.1", "1.2.3.4"}), 0},
        {usages({"anyExtendedKeyUsage"}), 1},                                             // only a key that names exactly this purpose
        {usages({"clientAuth"}), 2},          {usages({"serverAuth", "clientAuth"}), 2},  // no key has both purposes, so the last one is chosen
        {usages({"ServerAuth"}), 2},          {usages({}), 2},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(context.GetKeyByLabelAndCertByEKU("k", row.wanted, true), context.keyVector[row.index].get())
            << (row.wanted.empty() ? ZVTString() : row.wanted.front().substr(0));
    }
    // A label that no key has gives null, even though a key for this purpose exists.
    EXPECT_EQ(context.GetKeyByLabelAndCertByEKU("other", usages({"serverAuth"}), true), nullptr);
}

TEST(KeySelection, Authorities) {
    const pki::Identity other = pki::makeAuthority("Other Root");
    const auto leaf = [](const char* name, const pki::Identity& issuer) { return pki::makeLeaf(name, issuer); };
    Place place(pki::keyring({{leaf("1", root()), "srv"},
                              {leaf("2", root()), "cn=Test"},
                              {leaf("3", other), "foreign"},
                              {leaf("4", root()), "x##y"},
                              {leaf("5", root()), "a##b##c"}},
                             {root(), other}));
    const ZVTContext& context = place.build();
    // Labels come in reverse order of the store, cut after their last "##", so "a##b##c" becomes
    // "a##b##". The key from Other Root is left out because that issuer was not asked for.
    // "cn=Test" is left out although its issuer fits.
    EXPECT_EQ(context.GetSupportedKeysList({"CN=Test Root", "CN=Nobody"}), (std::vector<ZVTString>{"a##b##", "x##", "srv"}));
    // Naming no authority gives no keys rather than all of them.
    EXPECT_TRUE(context.GetSupportedKeysList({}).empty());
}

}  // namespace
