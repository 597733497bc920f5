/*
 * Carries out special operations on an environment, chosen by number. One entry point resets an
 * environment, works through its queued validations or fails on demand; the other removes a single
 * session from the session cache. Both look the handle up in the registry and check the state
 * first: a reset needs an environment that is not yet initialised, while validation and forgetting
 * a session need the context that initialisation builds.
 */
#include <algorithm>
#include <cstring>

#include "api/connectioncalls.h"
#include "api/environmentcalls.h"
#include "cms/crypto/utility.h"
#include "session/sessioncache.h"
#include "state/context.h"
#include "state/frame.h"
#include "state/registry.h"
#include "state/states.h"
#include "validation/service.h"

namespace {

// The old environment is held until the new one exists, so that their addresses differ.
int resetEnvironment(const std::shared_ptr<EnvironmentHandle>& environment, void** handle) {
    const int code = closeEnvironmentNow(environment);
    *handle = nullptr;
    // Unlike zvt_environment_open, this does not apply the ZVT_ variables. If the close has
    // failed, no new environment is opened and the caller's handle stays null.
    return code != 0 ? code : ZvtEnvironmentOpen(handle, false);
}

// Takes the session by value, because each search sets its own major version and must then renew
// the hash.
bool forgetSession(ZVTSIDCacheManager& caches, ZvtSSLSession session, std::uint32_t majorVersion) {
    session.majorVersion = majorVersion;
    session.rehash();
    // Spans both Peek and Delete, so that the answer still holds when the entry is deleted.
    const auto hold = caches.hold(session);
    if (!caches.Peek(session))
        return false;
    caches.Delete(session);
    return true;
}

// A client may have an SSL 2.0 session and a later one under the same peer ID.
int forgetSession(ZVTContext& context, const ZvtSSLSession& session) {
    // Both searches run before the results are combined. Inside the || expression, a hit for
    // version 3 would skip the one for version 2.
    const bool hadLater = forgetSession(*context.sidCacheManager, session, 3);
    const bool hadSSLv2 = forgetSession(*context.sidCacheManager, session, 2);
    return hadLater || hadSSLv2 ? ZVT_OK : ZVT_INVALID_SESSION;
}

}  // namespace

ZvtSSLSession serverSession(ZVTASNCBuffer base64Id) {
    ZvtSSLSession session(true);
    try {
        session.sessionId = ZVTKRYUtility::decodeData_BASE64(base64Id);
    } catch (const ZVTException&) {
        // No session has such an ID.
    }
    session.majorVersion = 3;
    // Comes last, because the hash has to match the ID and version set above.
    session.rehash();
    return session;
}

int zvt_environment_misc(void** env, int operation) {
    if (env == nullptr)
        return ZVT_INVALID_HANDLE;
    return guardedCall("zvt_environment_misc", Failures::traced, [&]() -> int {
        traceHandle(*env);
        traceMessage([&](std::ostream& out) { out << operation; });
        const auto environment = HandleRegistry::instance().environment(*env);
        if (!environment)
            return ZVT_INVALID_HANDLE;
        using namespace EnvironmentState;
        // Unknown operations need the opened state too: on an initialised environment they return
        // ZVT_INVALID_STATE, not ZVT_MISC_INVALID_ID.
        if (environment->state != (operation == ZVT_ENV_VALIDATE_QUEUED ? initialised : opened))
            return ZVT_INVALID_STATE;

        switch (operation) {
            case ZVT_ENV_RESET:
                return resetEnvironment(environment, env);
            case ZVT_ENV_VALIDATE_QUEUED:
                if (const std::shared_ptr<ZVTValQueue>& queue = environment->securityContext->chainChecks.get().queue)
                    ZVTValService{queue, ZVTTraceMask::library}();
                return ZVT_OK;
            case ZVT_ENV_UNEXPECTED_FAILURE:
                // Thrown, not returned, so that it takes the path of an unexpected exception
                // through guardedCall.
                throw ZVT_INVALID_STATE;
            default:
                return ZVT_MISC_INVALID_ID;
        }
    });
}

int zvt_environment_misc_ex(void** env, int operation, const void* buffer, unsigned length) {
    if (env == nullptr)
        return ZVT_INVALID_HANDLE;
    return guardedCall("zvt_environment_misc_ex", Failures::traced, [&]() -> int {
        const ZVTASNCBuffer data(buffer, length);
        traceHandle(*env);
        traceMessage([&](std::ostream& out) { out << operation; });
        if (!data.empty())
            traceMessage([&](std::ostream& out) { out << ZVTString(data); });
        const auto environment = HandleRegistry::instance().environment(*env);
        if (!environment)
            return ZVT_INVALID_HANDLE;

        const bool ofServer = operation == ZVT_ENV_FORGET_SERVER_SESSION;
        // Checked before the state, so here an unknown operation gets its own code in whatever
        // state the environment is.
        if (!ofServer && operation != ZVT_ENV_FORGET_CLIENT_SESSION)
            return ZVT_MISC_EX_INVALID_ID;
        if (environment->state != EnvironmentState::initialised)
            return ZVT_INVALID_STATE;
        // The limit applies to peer IDs alone; a server session is named by its ID in Base64.
        if (!ofServer && length > peerIdSize)
            return ZVT_PEERID_LENGTH_ERROR;
        if (buffer == nullptr && length != 0)
            return ZVT_INVALID_PARAMETER;
        return forgetSession(*environment->securityContext, ofServer ? serverSession(data) : ZvtSSLSession(false, sessionPeerId(data)));
    });
}
