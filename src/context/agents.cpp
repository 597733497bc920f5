/*
 * Calls the application's own functions on behalf of the library. Each agent goes through
 * ZVTPresence::callApplication and hands back the number that the callback returns. An exception
 * from the callback ends here: it is traced and becomes an error number.
 */
#include "context/agents.h"

#include "cms/base/errors.h"
#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "state/environment/keys.h"
#include "state/environment/revocation.h"

int ZVTLDAPInitCallBackAgent::operator()() {
    LdapInitRecord record{0, d_server.c_str(), d_port, 0, 0};
    int size = sizeof record;
    try {
        // The record and its size are locals, so the pointers that the callback gets are good only
        // during this call.
        return ZVTPresence::callApplication([&] { return d_environment.revocation->ldapInitCallback(&d_environment, &record, &size); });
    } catch (...) {
        traceMessage("Caught exception from LDAP init callback");
        return ZVTError::callbackThrew;
    }
}

template <int (*KeySettings::*callback)(int)>
int ZVTQORCallBackAgent<callback>::operator()() {
    try {
        return ZVTPresence::callApplication([&] { return ((*d_environment.keys).*callback)(0); });
    } catch (...) {
        constexpr bool sets = callback == &KeySettings::qorAttrSetCallback;
        traceMessage(sets ? "Caught exception from QOR set callback" : "Caught exception from QOR get callback");
        return ZVTError::callbackThrew;
    }
}

// The template's body is in this file alone, so the two forms that the header names must be
// instantiated here for others to link.
template class ZVTQORCallBackAgent<&KeySettings::qorAttrSetCallback>;
template class ZVTQORCallBackAgent<&KeySettings::qorAttrGetCallback>;
