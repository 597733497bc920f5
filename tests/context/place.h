#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "state/context.h"
#include "state/environment/keys.h"
#include "support/bytes.h"
#include "support/pki.h"

// An environment that is about to be initialised. Tests change its settings, then build the context.
class Place {
public:
    explicit Place(const std::string& keyStore, const std::string& password = {}) {
        environment->keys->keyringFile = d_folder.write("keys", keyStore);
        if (!password.empty())
            environment->keys->keyringPassword.setPassword(text(password));
    }
    ZVTContext& build() {
        context = std::make_shared<ZVTContext>(*environment);
        return *context;
    }
    int errorOfBuild() {
        return errorOf([&] { build(); });
    }

    std::shared_ptr<EnvironmentHandle> environment = std::make_shared<EnvironmentHandle>();
    std::shared_ptr<ZVTContext> context;

private:
    pki::Folder d_folder;
};

// Gives every item of a keyring with this label one more attribute, like "default: yes".
inline std::string mark(std::string keyring, const std::string& label, const std::string& attribute) {
    const std::string line = "friendlyName: " + label + "\n";
    for (std::size_t at = keyring.find(line); at != std::string::npos; at = keyring.find(line, at + 1))
        keyring.insert(at + line.size(), "    " + attribute + "\n");
    return keyring;
}

inline ZVTASNx509Certificate toCertificate(const pki::Identity& identity) {
    return ZVTASNx509Certificate(text(identity.der()));
}
