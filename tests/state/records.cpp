#include <gtest/gtest.h>

#include <sstream>

#include "state/environment/revocation.h"

TEST(LDAPServers, GrowOneByOneOnceTheFirstHasAName) {
    LDAPServerList servers;
    EXPECT_EQ(servers.setIndex(1), 0);
    EXPECT_EQ(servers.setIndex(2), ZVT_ERROR_BAD_INDEX);
    EXPECT_EQ(servers.getIndex(), 1);
    servers.current().server = "first";
    servers.current().port = 636;
    EXPECT_EQ(servers.setIndex(2), 0);
    EXPECT_EQ(servers.setIndex(2), 0);
    EXPECT_EQ(servers.getIndex(), 2);
    EXPECT_EQ(servers.current().port, 389);
    for (int index : {0, 1, 4, -1})
        EXPECT_EQ(servers.setIndex(index), ZVT_ERROR_BAD_INDEX);
}

TEST(ServerNames, AreComparedWithoutRegardToCase) {
    ZVTServerNameKeyMap map;
    map.add("Alpha", "A");
    map.add("ALPHA", "B");
    EXPECT_EQ(map.size(), 1);
    EXPECT_EQ(map.getKeyLabels("alpha"), (std::vector<ZVTConstString>{"A", "B"}));
    EXPECT_TRUE(map.getKeyLabels("beta").empty());
    std::ostringstream out;
    map.display(out);
    EXPECT_EQ(out.str(), " name: Alpha label: A\n");
}
