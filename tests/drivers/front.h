#pragma once

#include <atomic>

// A PKCS#11 driver that stands in front of SoftHSM2. It counts what passes, and plays the troubles that a file on a disk never has.
struct FrontControls {
    std::atomic<bool> noSlots, tokenIsAway, endsWithEmptySlot, refusesPins, lacksRawRSA, showsOtherSerial;
    std::atomic<bool> answersFromMemory;    // it sees that the token was pulled only when it is asked for the slots
    std::atomic<int> failingLogins;         // so many fail for a reason of their own
    std::atomic<unsigned long> loginFault;  // which is this one; 0: CKR_GENERAL_ERROR
    std::atomic<const char*> typedPin;      // on the reader's keypad, for a login without PIN
    std::atomic<int> brokenOperations;      // so many signatures, decryptions and encryptions fail before they begin, and stay open
    std::atomic<unsigned long> shownFlags;  // of the token, more than it has itself
    std::atomic<int> sessionLimit;          // 0: none
    std::atomic<int> openSessions;
    std::atomic<unsigned> slotShift;  // the token is in another slot, so many further on
    std::atomic<int> daemon;          // the number of the one that has the token, which each list of functions reaches by itself, as with p11-kit;
                                      // awayDaemon: it has ended; 0: there is none, and one list
    std::atomic<std::atomic<int>*> loginsOfAll;  // counted in memory that a fork shares
    std::atomic<int> signersToMeet;              // signatures wait until so many have begun
    std::atomic<void (*)()> visitor;             // called inside the functions that reach the token
    std::atomic<int> logins, finalisations, sessions, signersMet, rawDecryptions, mechanismQuestions, encryptions, digests, randoms, keyPairs, lists;
    std::atomic<int> voidKeys;  // encryptions that were begun with the handle of a key that has gone; it may be another's by then

    static constexpr int awayDaemon = -1;
};

extern "C" {
__attribute__((visibility("default"))) FrontControls* frontControls();
__attribute__((visibility("default"))) void frontPullToken();  // its sessions and its login end
}
