#pragma once

#include <gtest/gtest.h>

#include <string>

#include "certificate/list.h"
#include "codec/exceptions.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/handle.h"
#include "state/registry.h"
#include "support/bytes.h"
#include "support/pki.h"

// The chain as a peer sends it, without the total length.
ZVTBuffer chainOf(std::initializer_list<pki::Identity> identities);

// An environment with a keyring, and one connection with its engine. Nothing is sent.
class Site {
public:
    explicit Site(const std::string& keyring, bool isServer = false, const std::string& password = {});
    ~Site();
    Site(const Site&) = delete;
    Site& operator=(const Site&) = delete;

    std::shared_ptr<EnvironmentHandle> environment = std::make_shared<EnvironmentHandle>();
    std::shared_ptr<SecureSocHandle> connection;
    SSLHandle& handle() { return *connection->sslHandle; }
    ZVTContext& context() { return *connection->context; }

private:
    pki::Folder d_folder;
};
