#include <gtest/gtest.h>

#include "context/place.h"
#include "state/connection.h"
#include "state/validation.h"

namespace {

TEST(ValidationQueue, GivesTheOldestOrThatOfAConnection) {
    Place place(pki::keyring({}, {pki::makeAuthority("Test Root")}));
    place.build();
    const auto connect = [&] { return std::make_shared<SecureSocHandle>(place.environment, place.context); };
    const auto a = connect(), b = connect(), c = connect();
    const auto request = std::make_shared<AwaitedChain>();
    ZVTValQueue queue;
    EXPECT_TRUE(queue.pop(ZVTValLane::quick).isEmpty());
    for (const auto& connection : {a, b, a})
        queue.push({connection, request});
    EXPECT_TRUE(queue.pop(c.get()).isEmpty());
    EXPECT_EQ(queue.pop(b.get()).connection, b);
    EXPECT_TRUE(queue.pop(b.get()).isEmpty());
    EXPECT_EQ(queue.pop(ZVTValLane::quick).connection, a);
    EXPECT_EQ(a.use_count(), 2);  // here and in the queue
    EXPECT_EQ(queue.pop(ZVTValLane::quick).request, request);
    EXPECT_TRUE(queue.pop(ZVTValLane::quick).isEmpty());
}

// An entry keeps its connection alive, and the connection keeps the context, which owns the queue. So a closed queue must drop its entries.
// Otherwise, none of these objects would ever be freed.
TEST(ValidationQueue, ClosedContextLetsGoOfConnections) {
    Place place(pki::keyring({}, {pki::makeAuthority("Test Root")}));
    place.build().chainChecks.get().queue = std::make_shared<ZVTValQueue>();
    const auto connection = std::make_shared<SecureSocHandle>(place.environment, place.context);
    place.context->chainChecks.get().queue->push({connection, {}});
    place.context->close();
    place.context->chainChecks.get().queue->push({connection, {}});
    EXPECT_EQ(connection.use_count(), 1);
}

}  // namespace
