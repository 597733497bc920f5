// What the numbers of exceptions become on their way to the application.

#include "cms/base/exception.h"
#include "cms/base/trace.h"
#include "state/frame.h"

namespace {

// Marks a row whose numbers pass through unchanged. It can serve as a marker because no row maps
// to the code 0.
constexpr int itself = 0;

// A range of numbers, with both ends included, and the one code they share. A single number has
// the same value in from and to.
struct Mapping {
    int from, to;
    int code;  // internal codes are negative; positive ones are public at once
};

// Searched from top to bottom, and the first row that fits decides, so a new row must not overlap
// an earlier one. Gaps are allowed: 574018 and 575009, for example, are in no row and end as the
// unknown code.
constexpr Mapping mappings[] = {
    // The library's own codes keep their meaning.
    {-10030, -10020, itself},
    {-10018, -10010, itself},
    {-10006, -10001, itself},
    {-36, -36, itself},
    {-25, -25, itself},
    {-16, -16, itself},
    {-4, -4, itself},
    {1, 1, itself},
    {9, 9, -36},
    {13, 14, itself},
    {207, 207, itself},
    {301, 302, itself},
    {401, 441, itself},
    {447, 447, itself},
    {449, 450, itself},
    {457, 457, itself},
    {702, 702, itself},
    {712, 712, itself},

    // General
    {571001, 571001, -20},
    {571002, 571002, -28},
    {571004, 571004, -13},
    {571005, 571010, -29},
    {571011, 571013, -31},
    {571014, 571016, -29},

    // Cryptography
    {572001, 572019, -36},

    // Key stores
    {574001, 574001, -202},
    {574002, 574002, -201},
    {574003, 574003, -202},
    {574004, 574005, -201},
    {574006, 574006, -202},
    {574007, 574009, -201},
    {574010, 574010, -202},
    {574011, 574015, -201},
    {574016, 574016, -204},
    {574017, 574017, -216},
    {574019, 574019, -203},
    {574020, 574020, -214},
    {574021, 574021, -215},
    {574022, 574026, -214},
    {574027, 574029, -201},
    {574030, 574030, -202},
    {574031, 574031, -208},

    // Validation of certificates
    {575002, 575002, -37},
    {575003, 575003, -36},
    {575004, 575004, -201},
    {575005, 575005, -38},
    {575006, 575008, -35},
    {575010, 575015, -35},
    {575016, 575018, -25},
    {575019, 575025, -35},
    {575027, 575040, -35},
    {575043, 575043, -35},
    {575044, 575044, -34},
    {575045, 575071, -35},

    // Directories
    {576001, 576007, -38},
    {576008, 576008, -227},
    {576009, 576009, -228},

    // PKCS#11 devices
    {577002, 577002, 440},
    {577003, 577003, 429},
    {577004, 577007, 440},
    {577008, 577008, 431},
    {577009, 577013, 440},
    {577014, 577014, 432},
    {577015, 577015, 440},
    {577016, 577016, 441},
    {577901, 577912, 440},

    // Platform stores
    {578001, 578001, 434},
    {578002, 578002, 202},
    {578003, 578003, -201},
    {578004, 578004, -48},
    {578005, 578008, -201},
    {578011, 578014, -36},
    {578016, 578016, -36},

    // ASN.1
    {82313217, 82313246, -37},
    {82313250, 82313250, -204},
};

}  // namespace

// Traces the original number before it is translated, since many numbers share one code and the
// result alone no longer tells them apart.
int cms_exceptionToError(const ZVTException& exception) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "cms_exceptionToError");
    const int number = exception.getError();
    traceMessage([&](std::ostream& out) { out << "CMS exception code: " << number << "."; }, ZVTTraceMask::failure);
    for (const Mapping& row : mappings) {
        // For example, 571007 lies between 571005 and 571010 and becomes -29, while 405 lies
        // between 401 and 441 and stays 405.
        if (row.from <= number && number <= row.to)
            return row.code == itself ? number : row.code;
    }
    // This number is left out of the table, so it reaches the same result as an unlisted one. Only
    // the traced text differs.
    constexpr int unnamed = 575001;
    traceMessage(
        [&](std::ostream& out) {
            if (number == unnamed)
                out << "UNKNOWN_ERROR set: ZVTVAL_ERR_UNKNOWN_ERROR from CMS.";
            else
                out << "UNKNOWN_ERROR set: unknown return value " << number << " from CMS.";
        },
        ZVTTraceMask::failure);
    return FrameCode::unknown;
}
