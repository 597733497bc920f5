/*
 * Bounds the requests made while a chain is judged, and ends them on closing.
 */
#include "certificate/allowance.h"

#include "state/context.h"
#include "state/lockfreed.h"

// If a token has already been stopped, its callback runs during construction, and the stop is
// requested at once.
ConnectionAllowance::ConnectionAllowance(const SecureSocHandle& connection, unsigned places)
    : ZVTAllowance(2 * connection.context->longestQuestion, places),
      d_onClose(connection.leaving.get_token(), Relay{getStop()}),
      d_onEnvironmentClose(connection.context->chainChecks.get().questions.get_token(), Relay{getStop()}) {}

void LockedAllowance::run(const std::function<void()>& questions) {
    const ConnectionLockFreed freed(d_connection, ZVTPresence::working);  // not `waiting`, because answers are also read and checked here
    questions();
}
