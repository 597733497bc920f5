#pragma once

#include <atomic>

// A PKCS#11 driver in front of SoftHSM2. It counts the calls, and simulates faults that a token in a file never has.
struct FrontControls {
    std::atomic<bool> noSlots, tokenIsAway, endsWithEmptySlot, refusesPins, lacksRawRSA, showsOtherSerial;
    std::atomic<bool> answersFromMemory;    // notices that the token was pulled only when it is asked for the slots
    std::atomic<int> failingLogins;         // how many logins are going to fail
    std::atomic<unsigned long> loginFault;  // the result of these logins; 0: CKR_GENERAL_ERROR
    std::atomic<const char*> typedPin;      // on the reader's keypad, for a login without PIN
    std::atomic<int> brokenOperations;      // how many signatures, decryptions and encryptions fail before they reach the token, and so stay open
    std::atomic<unsigned long> shownFlags;  // flags of the token, in addition to its own
    std::atomic<int> sessionLimit;          // 0: none
    std::atomic<int> openSessions;
    std::atomic<unsigned> slotShift;  // the token is in another slot, whose number is higher by this
    std::atomic<int> daemon;  // number of the daemon that has the token; awayDaemon: it has ended; 0: there is no daemon, and one list of functions
    std::atomic<std::atomic<int>*> loginsOfAll;  // counts in memory that forked processes share
    std::atomic<int> signersToMeet;              // signatures wait until so many have begun
    std::atomic<void (*)()> visitor;             // called inside the functions that reach the token
    std::atomic<int> logins, finalisations, sessions, signersMet, rawDecryptions, mechanismQuestions, encryptions, digests, randoms, keyPairs, lists;
    std::atomic<int> voidKeys;  // encryptions begun with the handle of a key that has gone; by then, another key may have this handle

    static constexpr int awayDaemon = -1;
};

extern "C" {
__attribute__((visibility("default"))) FrontControls* frontControls();
__attribute__((visibility("default"))) void frontPullToken();  // its sessions and its login end
}
