// A log entry has the form "[Error=]v[Info=]v[Subject=]v[", possibly repeated. Each value ends at the next bracket.

#include "attribute/validationwarning.h"

#include "cms/base/errors.h"
#include "state/frame.h"
#include "zvtssl.h"

namespace {

constexpr std::string_view errorMark = "[Error=]", infoMark = "[Info=]", subjectMark = "[Subject=]";

// The value after the first mark from `start` on.
ZVTString getInfo(const ZVTString& entry, std::size_t start, std::string_view mark) {
    // In "[Error=]0[Info=]x[" with infoMark, the mark is found at 9, the value starts at 9 + 7 =
    // 16 and the bracket at 17 ends it, which gives "x".
    const std::size_t found = entry.find(mark, start);
    if (found == ZVTString::npos) {
        traceMessage("ZVT_LAST_VALIDATION_ERRORINCLUDING_WARNINGS getInfo: ignored malformed log, no info");
        return {};
    }
    const std::size_t value = found + mark.size(), end = entry.find('[', value);
    // A value without a closing bracket is dropped, not returned in part. Callers get the same
    // empty text as for a missing mark or an empty value.
    if (end == ZVTString::npos) {
        traceMessage("ZVT_LAST_VALIDATION_ERROR_INCLUDING_WARNINGS getInfo: ignored malformed log, no info end");
        return {};
    }
    return entry.substr(value, end - value);
}

// What the scan hands to the conversion into a code. If malformed is set, it takes precedence over
// a summary that was collected earlier.
struct Finding {
    ZVTString error;    // empty: no more than a warning
    ZVTString summary;  // empty: nothing was found
    bool malformed = false;
};

// Goes from the last entry to the first, and within an entry from the last mark to the first. An
// error ends the search at once. A warning is only remembered while the search goes on, so an
// older error still wins over a newer warning.
Finding findNewest(const std::vector<ZVTString>& log) {
    Finding finding;
    for (auto entry = log.rbegin(); entry != log.rend(); ++entry) {
        // rfind accepts a match that starts at the given position or before it, so mark - 1 leads
        // to the previous mark. At 0 the subtraction would wrap around and find the same mark
        // again without end, hence the separate case.
        for (std::size_t mark = entry->rfind(errorMark); mark != ZVTString::npos;
             mark = mark == 0 ? ZVTString::npos : entry->rfind(errorMark, mark - 1)) {
            const std::size_t value = mark + errorMark.size(), end = entry->find('[', value);
            if (end == ZVTString::npos) {
                traceMessage("getLastCertificateValidationWarning ignored malformed log");
                finding.malformed = true;
                return finding;
            }
            const std::string_view error = std::string_view(*entry).substr(value, end - value);
            const bool isWarning = error == "0";
            // The newest warning is kept; older ones must not overwrite it.
            if (isWarning && !finding.summary.empty())
                continue;
            const ZVTString info = getInfo(*entry, value, infoMark);
            // Error 0 without any info text is not a finding.
            if (isWarning && info.empty())
                continue;
            // Assigning, not appending, discards the summary of a newer warning when an older
            // error is found.
            finding.summary = "Subject=";
            finding.summary += getInfo(*entry, value, subjectMark);
            finding.summary += ", Error=";
            // A warning leaves this field blank, as in "Subject=x, Error=, Info=undetermined".
            if (!isWarning)
                finding.summary += error;
            finding.summary += ", Info=";
            finding.summary += info;
            if (!isWarning) {
                finding.error = ZVTString(error);
                return finding;
            }
        }
    }
    return finding;
}

bool contains(const ZVTString& text, std::string_view part) {
    return text.find(part) != ZVTString::npos;
}

// Searches the text composed by findNewest, so the labels here and there must stay the same.
int codeOfWarning(const ZVTString& summary) {
    if (summary.empty())
        return 0;
    if (contains(summary, "Info=undetermined"))
        return ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED;
    return contains(summary, "Error=ZVTVAL_ERR_NO_CHAIN_BUILT") ? ZVTVAL_ERROR_NO_CHAIN_BUILT : ZVTVAL_ERROR_UNKNOWN_ERROR;
}

// Names must match the validation table exactly. One further name, from a failed connection,
// counts as an undetermined revocation status; all others are traced and become the unknown error.
int codeOfError(const ZVTString& error) {
    for (const ZVTError::Validation& row : ZVTError::validation) {
        if (error == row.name)
            return row.code;
    }
    if (error == "ZVT_HTTPCLN_ERR_OPEN_CONNECTION_FAILED")
        return ZVTVAL_ERROR_REVOCATIONSTATUS_UNDETERMINED;
    traceMessage([&](std::ostream& out) { out << "getLastCertificateValidationWarning unknown error:" << error; });
    return ZVTVAL_ERROR_UNKNOWN_ERROR;
}

}  // namespace

// Nothing may leave a noexcept function, so exceptions are turned into codes too. The results 0
// and -1 bypass old2newerr, which converts the internal codes to public ones.
int getLastCertificateValidationWarning(const std::vector<ZVTString>& log) noexcept {
    try {
        TraceFunctionGuard guard(ZVTTraceMask::library, "getLastCertificateValidationWarning");
        const Finding finding = findNewest(log);
        if (finding.malformed)
            return -1;
        const int code = finding.error.empty() ? codeOfWarning(finding.summary) : codeOfError(finding.error);
        if (!finding.summary.empty())
            traceMessage([&](std::ostream& out) { out << "getLastCertificateValidationWarning:" << finding.summary; });
        return code == 0 ? 0 : old2newerr(code);
    } catch (...) {
        const int code = caughtToInternalCode();
        return code == 0 ? 0 : old2newerr(code);
    }
}
