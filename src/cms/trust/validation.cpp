/*
 * Judges a peer's certificate by a list of validators and keeps what the verdict rests on.
 * ZVTVALManager::validate makes one Judgement per validator: its constructor finds the path, then
 * judge() checks role and revocation and writes its findings into the validator. The judgements
 * share their revocation questions, so a later validator reuses earlier answers. The manager works
 * on d_own, a copy of d_given made on demand, while d_known holds a path for getPath() and d_life
 * tells how long the verdict lasts. buildChain and buildOwnChain only look for a path and ask
 * nobody about revocation.
 */
#include "cms/trust/validation.h"

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/memory.h"
#include "cms/base/utility.h"
#include "cms/trust/ocsp.h"
#include "cms/trust/path.h"

namespace {

// For people, who may read it long after the certificate is gone.
ZVTString subjectOf(const ZVTASNx509Certificate& certificate) {
    constexpr std::size_t longest = 1000;
    const ZVTString text = ZVTASNUtility::getRFC2253String(certificate.subject());
    // text[end] is the first byte dropped. If a two-byte character fills bytes 999 and 1000, end
    // goes back from 1000 to 999, and the whole character is left out.
    std::size_t end = std::min(text.size(), longest);
    while (end > 0 && end < text.size() && (text[end] & 0xC0) == 0x80)  // do not split a UTF-8 character
        --end;
    return text.substr(0, end);
}

// Without the extension, a certificate passes unless extendedKeyUsageCritical is set. An extension
// that is unreadable or has bytes behind its list fits no role.
bool fitsRole(const ZVTValidator& validator, const ZVTASNx509Certificate& certificate) {
    const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_ExtendedKeyUsage);
    if (extension == nullptr)
        return !validator.extendedKeyUsageCritical;
    ZVTASNSequenceOf<ZVTASNObjectID> purposes;
    ZVTASNCBuffer value = extension->extnValue;
    if (purposes.read(value) != 0 || !value.empty())
        return false;
    const std::string_view role =
        validator.peerIsClient ? ZVTASNOID::VALUE_ExtendedKeyUsage_clientAuth : ZVTASNOID::VALUE_ExtendedKeyUsage_serverAuth;
    return std::any_of(purposes.begin(), purposes.end(), [&](const ZVTASNObjectID& purpose) {
        return purpose == role || purpose == ZVTASNOID::VALUE_ExtendedKeyUsage_anyExtendedKeyUsage;
    });
}

// Returns the more serious of two findings about revocation. A missing list is the least serious one, because the application may accept it.
int graver(int first, int second) {
    // Of two other failures the earlier one stays, and a 0 never hides a failure. A missing list
    // and revocationUndetermined give the latter in either order.
    const bool yields = first == 0 || first == ZVTError::Chain::noListForDistributionPoints || second == ZVTError::Chain::revoked;
    return second != 0 && yields ? second : first;
}

// The next time at which a verdict on these certificates could change merely because time has passed.
std::int64_t getNextDate(const ZVTASNCertificateContainer& certificates) {
    const std::int64_t now = ZVTVariantTime::now().getSeconds();
    std::int64_t next = ZVTRevocationAnswer::noEnd;
    try {
        for (const ZVTASNx509Certificate& certificate : certificates) {
            const std::int64_t from = certificate.notBefore().getSeconds();
            // With now = 100, a validity from 150 to 900 counts as 150, and one from 50 to 80 as
            // 80, so the result may lie in the past.
            next = std::min(next, from > now ? from : certificate.notAfter().getSeconds());
        }
    } catch (const ZVTASNException&) {
        // Damaged dates allow no forecast, so the verdict gets no lifetime.
        return now;
    }
    return next;
}

// Returns 0 or a 575... code, and stores the path with its anchor first.
template <class Find>
int takeFirstPath(const std::vector<ZVTValidator>& validators, ZVTASNCertificateContainer& chain, Find find) {
    // Paths come with the end entity first, hence the reversed copy. If all validators fail, chain
    // keeps its old content and the first fault is returned.
    int first = 0;
    for (const ZVTValidator& validator : validators) {
        const ZVTCertificatePath path = find(validator);
        if (!path.fault) {
            chain.assign(path.certificates.rbegin(), path.certificates.rend());
            return 0;
        }
        if (first == 0)
            first = path.fault->status;
    }
    return first != 0 ? first : ZVTError::Chain::noValidator;
}

// Readers take a value up to the next "[", so a subject must not contain one.
void writeLog(ZVTValidator& validator, int status, const ZVTString& subject) {
    // Status 0 and the subject CN=a[b give [Error=]0[Info=][Subject=]CN=a\5Bb[ unless revocation
    // is undetermined. The last bracket ends the subject.
    ZVTString entry = "[Error=]" + (status == 0 ? ZVTString("0") : ZVTUtility::getErrorString(status));
    entry += validator.unknownRevocation ? "[Info=]undetermined[Subject=]" : "[Info=][Subject=]";
    for (char c : subject) {
        if (c == '[')
            entry += "\\5B";
        else
            entry += c;
    }
    validator.log.push_back(entry + "[");
}

// One validator's judgement of a chain. The checks run in order of precedence.
class Judgement {
public:
    // The path search runs here, so it may throw before judge() is called. Validator, questions
    // and end entity are held by reference and must outlive the judgement.
    Judgement(ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers,
              ZVTRevocationQuestions& questions)
        : d_validator(validator), d_questions(questions), d_endEntity(endEntity), d_path(zvtFindPath(validator, endEntity, helpers, true)) {}

    int judge() {
        d_validator.unknownRevocation = false;
        d_validator.unknownRevocationSubject.clear();
        d_validator.unknownRevocationSubjectNoAIA.clear();
        d_validator.validationFailSubject.clear();
        int status = fromPath(d_path.fault);
        // The role comes before revocation, so a certificate for another purpose causes no
        // revocation request.
        if (status == 0 && d_validator.checkExtendedKeyUsage && !fitsRole(d_validator, d_endEntity))
            status = fail(ZVTError::Chain::wrongExtendedKeyUsage, d_endEntity);
        if (status == 0)
            status = checkRevocation();
        if (status == ZVTError::Chain::noListForDistributionPoints && d_path.reservation)
            status = ZVTError::Chain::noListSource;  // an application that accepts a missing list must not accept the unknown extension with it
        if (status == 0)
            status = fromPath(d_path.reservation);  // the application may accept an unknown extension, so this must come after everything else
        if (status == 0) {
            for (const ZVTASNx509Certificate& certificate : d_path.certificates)
                certificate.remember();  // the peer will probably come again
        }
        writeLog(d_validator, status, d_validator.validationFailSubject.empty() ? subjectOf(d_endEntity) : d_validator.validationFailSubject);
        return status;
    }

    const ZVTCertificatePath& getPath() const { return d_path; }

private:
    ZVTValidator& d_validator;
    ZVTRevocationQuestions& d_questions;
    const ZVTASNx509Certificate& d_endEntity;
    ZVTCertificatePath d_path;

    int fail(int status, const ZVTASNx509Certificate& certificate) {
        d_validator.validationFailSubject = subjectOf(certificate);
        return status;
    }

    int fromPath(const std::optional<ZVTCertificatePath::Finding>& finding) { return finding ? fail(finding->status, finding->certificate) : 0; }

    bool isKnownGood(const ZVTASNx509Certificate& certificate) const {
        return std::ranges::count(d_validator.KnownOCSPRevocationResponses, certificate) != 0;
    }

    // If nobody is to be asked about revocation, a staple without a result only causes a warning to the application.
    int warnOfUndeterminedStaples() {
        for (const ZVTASNx509Certificate& certificate : d_validator.undeterminedStaples) {
            d_validator.unknownRevocation = true;
            d_validator.unknownRevocationSubject += subjectOf(certificate);
        }
        return 0;
    }

    // Starts below the anchor, which is last, and for which nobody vouches. The addresses in a certificate are used only after its issuer has passed
    // the check.
    int checkRevocation() {
        if (!d_validator.responders && !d_validator.lists)
            return warnOfUndeterminedStaples();
        const ZVTASNCertificateContainer& path = d_path.certificates;
        int status = 0;
        // In a path of three, i = 3 asks about path[1] with the issuer path[2], then i = 2 about
        // path[0] with path[1]. A path of one asks nothing. After a missing list the loop goes on,
        // because a certificate further down may still be revoked.
        for (std::size_t i = path.size(); i > 1 && (status == 0 || status == ZVTError::Chain::noListForDistributionPoints); --i) {
            const ZVTASNx509Certificate& certificate = path[i - 2];
            const std::optional<int> found = askSources(certificate, path[i - 1]);
            // If no source is named, status stays as it is and only a warning is noted. After a
            // missing list further up even that is omitted, so that the earlier note keeps its
            // subject.
            if (found ? *found != 0 && *found != ZVTError::Chain::revoked : status == 0)
                noteUnknownStatus(certificate);
            // A good answer does not reset status, so a missing list further up still counts at
            // the end.
            if (found.value_or(0) != 0)
                status = fail(*found, certificate);
        }
        return status;
    }

    // Returns nothing if no source is named for the certificate. A good staple replaces the responders, but not the lists.
    std::optional<int> askSources(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer) {
        std::optional<int> status;
        // If the responders report revoked, the lists are not asked. An empty status counts as 0
        // here, so the first finding replaces it.
        const auto ask = [&](ZVTRevocationSource* source) {
            if (source != nullptr && status != ZVTError::Chain::revoked && source->isNamedFor(certificate))
                status = graver(status.value_or(0), d_questions.ask(*source, certificate, issuer));
        };
        // This 0 is a result even if no list is named, so checkRevocation() gives no warning.
        if (isKnownGood(certificate))
            status = 0;
        else
            ask(d_validator.responders.get());
        ask(d_validator.lists.get());
        return status;
    }

    void noteUnknownStatus(const ZVTASNx509Certificate& certificate) {
        d_validator.unknownRevocation = true;
        d_validator.unknownRevocationSubject = subjectOf(certificate);
        if (zvtGetResponderAddresses(certificate).empty())
            d_validator.unknownRevocationSubjectNoAIA = subjectOf(certificate);
    }
};
}  // namespace

void ZVTValidator::reset() {
    KnownOCSPRevocationResponses.clear();
    undeterminedStaples.clear();
    unknownRevocation = false;
    for (ZVTString* text : {&unknownRevocationSubject, &unknownRevocationSubjectNoAIA, &validationFailSubject})
        text->clear();
    log.clear();
}

bool ZVTValidator::hasFindings() const {
    return unknownRevocation || !unknownRevocationSubject.empty() || !unknownRevocationSubjectNoAIA.empty() || !validationFailSubject.empty() ||
           !log.empty();
}

ZVTVALManager::ZVTVALManager(std::vector<ZVTValidator> validators)
    : d_given(std::make_shared<const std::vector<ZVTValidator>>(std::move(validators))) {}

// The new manager shares d_given but none of the changes made through getValidators(), because the
// copied d_own is dropped.
std::unique_ptr<ZVTVALManager> ZVTVALManager::create() const {
    auto manager = std::make_unique<ZVTVALManager>(*this);
    discard(manager->d_own, manager->d_known, manager->d_life);
    return manager;
}

// The copy is needed because judgements write into their validators, while d_given is const and
// shared between managers.
std::vector<ZVTValidator>& ZVTVALManager::getValidators() {
    if (d_own.empty())
        d_own = *d_given;
    return d_own;
}

// Validators are kept only while they hold staples or findings. After that, getValidators() copies
// d_given again, so the settings are the given ones. d_life stays.
void ZVTVALManager::shrink() {
    discard(d_known);
    if (!hasStaples() && std::ranges::none_of(d_own, &ZVTValidator::hasFindings))
        discard(d_own);
}

void ZVTVALManager::reset() {
    for (ZVTValidator& validator : getValidators())
        validator.reset();
    d_known = {};
    d_life = {};
}

bool ZVTVALManager::hasStaples() const {
    return std::ranges::any_of(getValidators(), &ZVTValidator::hasStaples);
}

int ZVTVALManager::validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers) {
    ZVTAllowance withoutLimit;
    return validate(endEntity, helpers, withoutLimit);
}

int ZVTVALManager::validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers, ZVTAllowance& allowance) {
    d_life = {};
    d_known = {};
    ZVTRevocationQuestions questions(allowance);
    std::int64_t nextDate = ZVTRevocationAnswer::noEnd;
    int first = 0;
    for (ZVTValidator& validator : getValidators()) {
        d_life.isAboutTheChain = false;  // in case the judgement throws
        Judgement judgement(validator, endEntity, helpers, questions);
        const int status = judgement.judge();
        // Validators that refused count as well, because a date that passes could change their
        // result, too.
        nextDate = std::min(nextDate, getNextDate(judgement.getPath().certificates));
        // The first value is the earliest date or end of an answer so far. The second is false if
        // a revocation question is still open or this validator has good staples, because the
        // verdict then rests on more than the chain.
        d_life = {std::min(nextDate, questions.getUntil()), questions.areAllAnswered() && validator.KnownOCSPRevocationResponses.empty()};
        if (status == 0)
            d_known = {endEntity, helpers != nullptr ? *helpers : ZVTASNCertificateContainer(), judgement.getPath().certificates};
        // Revoked ends the loop, so that no later validator can accept the certificate. After
        // other failures the next one is tried; if the first says expired and the second noChain,
        // expired is returned.
        if (status == 0 || status == ZVTError::Chain::revoked)
            return status;
        if (first == 0)
            first = status;
    }
    return first != 0 ? first : ZVTError::Chain::noValidator;
}

int ZVTVALManager::buildChain(const ZVTASNx509Certificate& certificate, ZVTASNCertificateContainer& chain,
                              const ZVTASNCertificateContainer* helpers) const {
    return takeFirstPath(getValidators(), chain, [&](const ZVTValidator& validator) { return zvtFindPath(validator, certificate, helpers, false); });
}

// The longest life decides only among the paths of one validator. The first validator that finds a
// path wins, whatever later ones might find.
int ZVTVALManager::buildOwnChain(const ZVTASNx509Certificate& certificate, ZVTASNCertificateContainer& chain) const {
    return takeFirstPath(getValidators(), chain, [&](const ZVTValidator& validator) { return zvtFindOwnPath(validator, certificate); });
}

// Reuses the path of a successful validate() with equal arguments. A new search ignores role and
// revocation, so a path does not imply that validate() would accept. An empty result is stored,
// too. The reference points into d_known, which validate(), reset(), shrink() and adopt() change.
const ZVTASNCertificateContainer& ZVTVALManager::getPath(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer& helpers) {
    if (d_known.endEntity == endEntity && d_known.helpers == helpers)
        return d_known.path;
    KnownPath known{endEntity, helpers, {}};
    for (const ZVTValidator& validator : getValidators()) {
        if (ZVTCertificatePath path = zvtFindPath(validator, endEntity, &helpers, true); !path.fault) {
            known.path = std::move(path.certificates);
            break;
        }
    }
    d_known = std::move(known);
    return d_known.path;
}

// Takes only the ZVTFindings part of the validators, without settings. DER states its own length,
// so the certificates can follow each other without separators.
ZVTKeptValidation ZVTVALManager::keep() const {
    ZVTKeptValidation kept;
    kept.findings.assign(getValidators().begin(), getValidators().end());
    for (const ZVTASNx509Certificate& certificate : d_known.path)
        kept.path.append(certificate.getDER());
    return kept;
}

// Findings are matched by position, so kept must come from a manager with as many validators as
// this one.
void ZVTVALManager::adopt(const ZVTKeptValidation& kept, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer& helpers) {
    auto findings = kept.findings.begin();
    for (ZVTValidator& validator : getValidators())
        static_cast<ZVTFindings&>(validator) = *findings++;
    d_known = {};
    if (kept.path.empty())
        return;
    // Built aside, so that an unreadable certificate leaves d_known empty instead of with half a
    // path. read() must advance the cursor, or the loop would not end.
    KnownPath known{endEntity, helpers, {}};
    for (ZVTASNCBuffer cursor = kept.path; !cursor.empty();) {
        ZVTASNx509Certificate certificate;
        if (const int error = certificate.read(cursor); error != 0)
            throwError<ZVTVALException>(error, "a path that was kept");
        known.path.push_back(std::move(certificate));
    }
    d_known = std::move(known);
}

// Records a refusal whose status the caller supplies. The other validators lose their subjects, so
// that only the first one names a certificate; without validators nothing is recorded.
void ZVTVALManager::noteRefusal(int status, const ZVTASNx509Certificate& certificate) {
    if (getValidators().empty())
        return;
    for (ZVTValidator& validator : getValidators())
        validator.validationFailSubject.clear();
    ZVTValidator& first = getValidators().front();
    first.validationFailSubject = subjectOf(certificate);
    writeLog(first, status, first.validationFailSubject);
}
