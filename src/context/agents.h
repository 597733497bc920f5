#pragma once

#include "cms/base/agent.h"
#include "state/environment.h"

// Callbacks of the application that directory clients and crypto providers make. Whatever these throw is traced, and the call answers 571017.
// The function is looked up at each call; the results kept are those of the last call that returned.

class ZVTLDAPInitCallBackAgent : public ZVTAgent {  // (808), made for the server that is about to be opened
public:
    ZVTLDAPInitCallBackAgent(EnvironmentHandle& owner, const ZVTString& server, int port) : d_environment(owner), d_server(server), d_port(port) {}
    using ZVTAgent::operator();
    int operator()() override;
    int getFirstResult() override { return d_firstResult; }
    int getSecondResult(int* result) override;
    int getStatus() override { return d_status; }

private:
    EnvironmentHandle& d_environment;
    ZVTString d_server;
    int d_port;
    int d_status = 0, d_firstResult = 0, d_secondResult = 0;
};

// Asks or tells the application about an attribute of the provider.
template <int (*EnvironmentHandle::*callback)(int)>
class ZVTQORCallBackAgent : public ZVTAgent {
public:
    explicit ZVTQORCallBackAgent(EnvironmentHandle& owner) : d_environment(owner) {}
    int operator()() override { return (*this)(0); }
    int operator()(int argument) override;
    int getStatus() override { return d_status; }

private:
    EnvironmentHandle& d_environment;
    int d_status = 0;
};
using ZVTQORSetCallBackAgent = ZVTQORCallBackAgent<&EnvironmentHandle::qorAttrSetCallback>;  // (810)
using ZVTQORGetCallBackAgent = ZVTQORCallBackAgent<&EnvironmentHandle::qorAttrGetCallback>;  // (815)
