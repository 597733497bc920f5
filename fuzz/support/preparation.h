#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "support/pki.h"
#include "zvtssl.h"

// For calls that must succeed with any input.
inline void require(int code, const char* what) {
    if (code == 0)
        return;
    std::fprintf(stderr, "%s: %s\n", what, zvt_strerror(code));
    std::abort();
}

// Loads a keyring with the key "own" and its authority, or creates it if the file does not exist.
inline std::string loadKeyring(const std::filesystem::path& file) {
    if (!std::filesystem::exists(file)) {
        const pki::Identity root = pki::makeAuthority("Root", {.key = pki::KeyKind::RSA});
        std::ofstream(file) << pki::keyring({{pki::makeLeaf("localhost", root, {.key = pki::KeyKind::RSA}), "own"}}, {root});
    }
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}
