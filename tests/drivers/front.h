#pragma once

#include <atomic>

// A PKCS#11 driver that stands in front of SoftHSM2. It counts what passes, and plays the troubles that a file on a disk never has.
struct FrontControls {
    std::atomic<bool> noSlots, tokenIsAway, endsWithEmptySlot, refusesPins, lacksRawRSA, showsOtherSerial;
    std::atomic<bool> answersFromMemory;    // it sees that the token was pulled only when it is asked for the slots
    std::atomic<int> failingLogins;         // so many fail for a reason of their own
    std::atomic<unsigned long> shownFlags;  // of the token, more than it has itself
    std::atomic<int> sessionLimit;          // 0: none
    std::atomic<int> signersToMeet;         // signatures wait until so many have begun
    std::atomic<void (*)()> visitor;        // called inside the functions that reach the token
    std::atomic<int> logins, finalisations, sessions, signersMet, rawDecryptions, mechanismQuestions, encryptions, digests, randoms, keyPairs;
};

extern "C" {
__attribute__((visibility("default"))) FrontControls* frontControls();
__attribute__((visibility("default"))) void frontPullToken();  // its sessions and its login end
}
