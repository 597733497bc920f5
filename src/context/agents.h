#pragma once

#include "cms/base/agent.h"
#include "state/environment/keys.h"

// Callbacks of the application for directory clients and crypto providers. Exceptions from these are traced, and the call returns
// ZVTError::callbackThrew.

class ZVTLDAPInitCallBackAgent : public ZVTAgent {  // ZVT_LDAP_INIT, for the server that is about to be opened
public:
    ZVTLDAPInitCallBackAgent(EnvironmentHandle& owner, const ZVTString& server, int port) : d_environment(owner), d_server(server), d_port(port) {}
    int operator()() override;

private:
    EnvironmentHandle& d_environment;
    ZVTString d_server;
    int d_port;
};

// Calls the application about the provider, which has no attributes: the argument is always 0.
template <int (*KeySettings::*callback)(int)>
class ZVTQORCallBackAgent : public ZVTAgent {
public:
    explicit ZVTQORCallBackAgent(EnvironmentHandle& owner) : d_environment(owner) {}
    int operator()() override;

private:
    EnvironmentHandle& d_environment;
};

using ZVTQORSetCallBackAgent = ZVTQORCallBackAgent<&KeySettings::qorAttrSetCallback>;
using ZVTQORGetCallBackAgent = ZVTQORCallBackAgent<&KeySettings::qorAttrGetCallback>;
