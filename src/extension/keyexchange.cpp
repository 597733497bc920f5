// What a TLS 1.2 key exchange needs to know about the peer: signature algorithms, groups, point formats.

#include <algorithm>

#include "extension/groups.h"
#include "extension/methods.h"
#include "extension/signaturepairs.h"
#include "state/connection.h"
#include "state/environment/algorithms.h"

namespace TLSExtnMethod {

namespace {

template <class List>
bool contains(const List& list, const typename List::value_type& value) {
    return std::ranges::find(list, value) != std::end(list);
}

}  // namespace

// ---- Signature algorithms ----

// A resumption repeats the pairs of the session's first hello. If the application has set none, the secure ones are offered, because peers refuse a
// hello without any.
ZVTBuffer SA::getExtensionRequest() {
    // This is a reference into the session, so the assignment below also stores the encoded pairs
    // there, where a later resumption finds them. A resumed session that holds no pairs gets a
    // fresh list too.
    ZVTBuffer& sent = session().signatureAlgorithms;
    if (session().newSession || sent.empty())
        sent = encodeSignaturePairs(getAcceptedSignaturePairs(environment()));
    // The offer is recorded by decoding the very bytes that are sent, so the record and the hello
    // agree even when the bytes come from an older session.
    shp.offeredSignatureAlgorithms = decodeSignaturePairs(sent);
    zvtsslDissector_Length2ByteVector list;
    list.setValue(sent);
    // The inner call writes the list with its own two-byte length, and the outer one adds type and
    // length of the extension. Four pairs give a list length of 8 and an extension length of 10.
    return encodeExtension(type, encodeExtension(list));
}

// Only clients send signature_algorithms (RFC 5246, 7.4.1.4.1).
void SA::parseExtensionReply(ZVTASNCBuffer) {
    refuse(Alert::unsupportedExtension, "SA Extension sent by Server is illegal");
}

// A resumption can still become a full handshake, so its pairs are stored too, but errors in them are ignored.
ZVTBuffer SA::parseExtensionRequest(ZVTASNCBuffer extension) {
    const bool isJudged = session().newSession;
    constexpr unsigned least = 2;
    // readBody would refuse on any error, so tryDecode is used here and the decision is left to
    // isJudged. hasList only tells an extension too short for a list length from one whose list
    // does not decode.
    const auto whole = tryDecode<SSLV3SingleExtension>(extension);
    const bool hasList = whole && whole->extension_data.length >= least;
    const auto list = hasList ? tryDecode<zvtsslDissector_Length2ByteVector>(whole->extension_data.getValue()) : std::nullopt;
    if (!list) {
        if (isJudged)
            refuse(Alert::decodeError, hasList ? "SA List Length Not valid" : "SA Length Not valid");
        return {};
    }

    SignaturePairs allowed;
    environment().algorithms->sigAlgAllowedList.getSigAlgListValues(allowed);
    // An empty allowed list removes every pair. The check below therefore insists on a match only
    // if something was allowed.
    shp.peerSignatureAlgorithms = decodeAllowedSignaturePairs(list->getValue(), allowed);
    if (isJudged && !allowed.empty() && shp.peerSignatureAlgorithms.empty())
        refuse(Alert::handshakeFailure, "No matching allowed sigalg", ZVT_ERROR_CERTIFICATE_INVALIDSIGALG);
    return {};
}

// ---- Groups ----

ZVTBuffer EC_NC::getExtensionRequest() {
    if (!shp.eccSuitesAllowed)
        return {};
    const SuiteB suiteB(environment());
    SSLV3Extension_ECURVES curves;
    const auto offer = [&](std::initializer_list<std::uint32_t> groups) {
        for (const std::uint32_t group : groups)
            curves.namedCurves.emplace_back(group);
    };
    using namespace NamedGroup;
    if (suiteB.is128)
        offer({secp256r1, secp384r1});
    if (suiteB.is192)
        offer({secp384r1});
    // Groups beyond the Suite B ones are offered only if neither level is on. The order matters,
    // because TLS reads this list as the client's order of preference.
    if (!suiteB.any() && TLSv12SafeCurvesSupported(shp))
        offer({x25519, secp256r1, secp384r1, secp521r1, x448});
    else if (!suiteB.any())
        offer({secp256r1, secp384r1, secp521r1});
    return encodeExtension(curves);
}

// Keeps the acceptable groups in the client's order and selects the first. Having none in common
// is no error: it only gives up the suites with elliptic curves. The result is empty on every
// path, so the server never answers with groups.
ZVTBuffer EC_NC::parseExtensionRequest(ZVTASNCBuffer extension) {
    if (!shp.eccSuitesAllowed)
        return {};
    const ZVTBuffer body = readBody(extension, "EC_NC Length Not valid", 2);
    const ZVTBuffer list = decode<zvtsslDissector_Length2ByteVector>(body, "EC_NC List Length Not valid").getValue();
    if (list.empty())
        refuse(Alert::handshakeFailure, "zero length EC_NC is illegal as we are in RI protected mode");
    // The loop reads two bytes per group, so five bytes would leave a single one for the third
    // decode.
    if (list.getLength() % 2 != 0)
        refuse(Alert::decodeError, "EC_NC List Length Not valid");

    const SuiteB suiteB(environment());
    const bool safeCurves = mayChooseSafeCurves(shp);
    const auto isAccepted = [&](std::uint32_t group) {
        // Suite B restricts both kinds of group. Beyond that, a safe curve depends on the
        // connection, and any other group must map to a known curve. Unknown numbers are skipped,
        // not refused.
        return suiteB.allows(group) && (isSafeCurve(group) ? safeCurves : !getCurveOfGroup(group).empty());
    };
    for (zvtsslData groups(list); groups.getRemaining() != 0;) {
        zvtsslDissector_16Bits group;
        group.decode(groups);
        if (isAccepted(group.get()))
            shp.sharedList.push_back(group.get());
    }
    // After a fallback, the groups must also be among those allowed for TLS 1.3. This can remove
    // the last one, so it has to come before the test for an empty list.
    if (shp.fellBackFromTLS13) {
        std::vector<std::uint32_t> allowed;
        environment().algorithms->supportedGroupsAllowed.getECNamedGroupListValues(allowed);
        std::erase_if(shp.sharedList, [&](std::uint32_t group) { return !contains(allowed, group); });
    }
    if (shp.sharedList.empty()) {
        shp.eccSuitesAllowed = false;
        traceMessage(shp.fellBackFromTLS13 ? "no match with TLSv1.3 supported groups found." : "no match found.", ZVTTraceMask::failure);
        return {};
    }
    // If the client lists x25519, secp384r1, secp256r1 and safe curves are ruled out, the last two
    // are shared and secp384r1 is selected.
    shp.selectedNamedGroup = shp.sharedList.front();
    return {};
}

// ---- Point formats ----

namespace {
constexpr unsigned char uncompressed = 0;
ZVTBuffer makePointFormats() {
    SSLV3Extension_EPOINTS points;
    points.ecPointFormats.emplace_back(uncompressed);
    return encodeExtension(points);
}
}  // namespace

ZVTBuffer EC_PF::getExtensionRequest() {
    return shp.eccSuitesAllowed ? makePointFormats() : ZVTBuffer();
}

// Gives up the suites with elliptic curves if the peer does not know uncompressed points.
void EC_PF::checkFormats(ZVTASNCBuffer extension) {
    const ZVTBuffer body = readBody(extension, "EC_PF Length Not valid", 1);
    const ZVTBuffer formats = decode<zvtsslDissector_Length1ByteVector>(body, "EC_PF List Length Not valid").getValue();
    if (formats.empty())
        refuse(Alert::handshakeFailure, "zero length EC_PF is illegal");
    // Other formats in the list do no harm: the bytes 1, 0 pass, while 1, 2 turn the suites off.
    if (const ZVTASNCBuffer list = formats; std::find(list.begin(), list.end(), uncompressed) == list.end()) {
        shp.eccSuitesAllowed = false;
        traceMessage("no match found.", ZVTTraceMask::failure);
    }
}

void EC_PF::parseExtensionReply(ZVTASNCBuffer extension) {
    if (shp.eccSuitesAllowed)
        checkFormats(extension);
}

ZVTBuffer EC_PF::parseExtensionRequest(ZVTASNCBuffer extension) {
    if (shp.eccSuitesAllowed)
        checkFormats(extension);
    // This must follow the check, which may have cleared eccSuitesAllowed; the result is then
    // empty and no point formats are sent back.
    return getExtensionRequest();
}

}  // namespace TLSExtnMethod
