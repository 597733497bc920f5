#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "support/preparation.h"

// A whole application of the library, whose peer is the fuzzer. An input is
//
//     one byte that chooses the settings | all that the peer sends, with the text of protected records in the clear
//
// Input that is left after the end of a connection goes to the next one, which may resume the session. The first letter of the peer's application
// data tells the application what to do: renegotiate, ask for a certificate, shut down and so on.
class FuzzedApplication {
public:
    enum Role { client, server };

    // Records what an honest peer sends with each choice of settings, and writes it to the folder as the fuzzer's first inputs. The keys are stored
    // beside the folder: inputs contain certificates, and must mean the same in the next run.
    FuzzedApplication(Role role, const std::filesystem::path& corpus);

    void run(std::string_view input) const;

private:
    Role d_role;
    std::string d_keyring;

    std::string recordHonestPeer(unsigned char choice) const;
};
