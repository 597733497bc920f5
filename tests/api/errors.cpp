/*
 * Checks the library's error codes from several sides: the names and messages of public codes, the
 * conversion of internal codes to public ones, and guardedCall, which turns whatever a callable
 * throws into a return code. The last test joins two of these, since it uses the name lookup to
 * find out which codes exist and then throws each of them through guardedCall.
 */
#include <gtest/gtest.h>

#include <new>
#include <vector>

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "state/frame.h"
#include "zvtssl.h"

TEST(PublicCodes, NamesAndMessages) {
    struct {
        int code;
        const char* name;
        const char* message;
    } const rows[] = {
        {0, "ZVT_OK", "Function completed with no error"},
        {503, "ZVT_ERROR_SSL_CLOSED", "Internal error"},
        {430, "ZVT_ERROR_PKCS11_TOKEN_LABELMISMATH", "No token with this label is present"},
        {575018, "ZVTVAL_ERROR_CERT_EXPIRED", "A certificate has expired"},
        {1605, "ZVT_TRACE_OPEN_FAILED", "ZVTsuite trace failed to open a trace file"},
        {-1, "Error value unknown", "Error value unknown"},
        {1601, "Error value unknown", "Error value unknown"},
    };
    for (const auto& row : rows) {
        EXPECT_STREQ(zvt_strerror(row.code), row.name);
        EXPECT_STREQ(zvt_msgerror(row.code), row.message);
    }
}

TEST(PublicCodes, ConversionOfInternalCodes) {
    // The conversion must be applied only once: -20 becomes 4, but 4 itself becomes 3.
    constexpr std::pair<int, int> pairs[] = {{-20, 4},    {-152, 14},  {-99, 12},     {-29, 3},    {-2000, 3},  {-10018, 417},
                                             {0, 0},      {13, 13},    {4, 3},        {201, 3},    {202, 202},  {1604, 1604},
                                             {-150, 550}, {-154, 553}, {-10038, 456}, {-212, 407}, {-204, 408}, {575032, 575032}};
    for (const auto& [internalCode, publicCode] : pairs)
        EXPECT_EQ(old2newerr(internalCode), publicCode) << internalCode;
    // A lookup gives one result for each internal code, so a code listed twice with different
    // public codes fails here on one of its rows.
    for (const Code::Conversion& row : Code::conversions)
        EXPECT_EQ(old2newerr(row.internalCode), row.publicCode) << row.internalCode << " has two public codes";
}

TEST(CallFrame, WhatIsThrownBecomesACode) {
    const auto codeOf = [](auto work) { return guardedCall("test", Failures::traced, work); };
    EXPECT_EQ(codeOf([] { return 5; }), 5);
    EXPECT_EQ(codeOf([]() -> int { throw std::bad_alloc(); }), ZVT_INSUFFICIENT_STORAGE);
    EXPECT_EQ(codeOf([]() -> int { throw 5; }), ZVT_ERROR_UNEXPECTED_INT_EXCEPTION);
    EXPECT_EQ(codeOf([]() -> int { throw "text"; }), ZVT_ERROR_UNKNOWN_ERROR);
    EXPECT_EQ(codeOf([]() -> int { throwError<ZVTSSLException>(Code::Engine::badMessage, "bad decode"); }), ZVT_ERROR_BAD_MESSAGE);
}

TEST(CallFrame, AThrownPublicCodeStaysWhatItIs) {
    std::vector<int> codes = {ZVT_INVALID_HANDLE, ZVT_INVALID_STATE, ZVT_ERROR_CRYPTO, ZVT_INVALID_PARAMETER, ZVT_ERROR_UNEXPECTED_INT_EXCEPTION};
    for (int code = ZVT_KEYRING_OPEN_ERROR; code <= ZVT_TRACE_OPEN_FAILED; ++code) {
        // This compares pointers, not text, so it relies on zvt_strerror returning the same string
        // for each unknown code.
        if (zvt_strerror(code) != zvt_strerror(-1))
            codes.push_back(code);
    }
    // Without this check, a filter that rejected every code would leave little to test and still
    // pass.
    EXPECT_GT(codes.size(), 80u);
    for (const int code : codes)
        EXPECT_EQ(guardedCall("test", Failures::traced, [&]() -> int { throwError<ZVTSSLException>(code); }), code);
}
