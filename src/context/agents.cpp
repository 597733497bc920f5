#include "context/agents.h"

#include "cms/base/errors.h"
#include "cms/base/trace.h"

int ZVTLDAPInitCallBackAgent::operator()() {
    LdapInitRecord record{0, d_server.c_str(), d_port, 0, 0};
    int size = sizeof record;
    try {
        d_status = d_environment.ldapInitCallback(&d_environment, &record, &size);
    } catch (...) {
        traceMessage("Caught exception from LDAP init callback");
        return ZVTError::callbackThrew;
    }
    d_firstResult = record.result1;
    d_secondResult = record.result2;
    return d_status;
}

int ZVTLDAPInitCallBackAgent::getSecondResult(int* result) {
    if (result != nullptr)
        *result = d_secondResult;
    return d_secondResult;
}

template <int (*EnvironmentHandle::*callback)(int)>
int ZVTQORCallBackAgent<callback>::operator()(int argument) {
    try {
        d_status = (d_environment.*callback)(argument);
    } catch (...) {
        constexpr bool sets = callback == &EnvironmentHandle::qorAttrSetCallback;
        traceMessage(sets ? "Caught exception from QOR set callback" : "Caught exception from QOR get callback");
        return ZVTError::callbackThrew;
    }
    return d_status;
}

template class ZVTQORCallBackAgent<&EnvironmentHandle::qorAttrSetCallback>;
template class ZVTQORCallBackAgent<&EnvironmentHandle::qorAttrGetCallback>;
