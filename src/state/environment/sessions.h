/*
 * Holds the lifetimes and sizes of the session caches, the callbacks that can replace them, and
 * the settings and keys for session tickets.
 */
#pragma once

#include "session/ticketkeys.h"
#include "state/environment.h"

// Caches of sessions, and tickets.
struct SessionSettings {
    std::int32_t sslv2SessionTimeout = 100;          // s (301)
    // 86400 s are one day, against 100 s for SSLv2.
    std::int32_t sslv3SessionTimeout = 86400;        // s (302)
    std::int32_t sslv2SidCacheSize = 256;            // (304)
    std::int32_t sslv3SidCacheSize = 512;            // (305)
    std::int32_t sidCacheBuckets = 0;                // (339)
    SidCacheCallbackRecord sidCacheCallbacks{};      // (801)
    SidCacheCallbackRecordEx sidCacheCallbacksEx{};  // (814)

    TicketKeys ticketKeys;                     // always under its keyLock
    bool sessionTicketEnable = false;          // (480, also sets newSessionTicketEnable)
    // Setting 480 writes this flag as well, so the order matters: a choice made through 4039 is
    // lost if 480 is set afterwards.
    bool newSessionTicketEnable = false;       // (4039)
    bool sessionTicketEphemeral = false;       // (490)
    bool ticketForwardSecrecy = false;         // (4038)
    bool ticketResumeForwardSecrecy = true;    // (4037)
    bool ticketNoReuse = false;                // (4036; 1 also sets forward secrecy)
    std::int32_t sessionTicketMaxSize = 8192;  // (341)
    std::int32_t sessionTicketNumber = 2;      // (352)
};
