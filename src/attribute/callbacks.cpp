// The functions of an application that the library calls.

#include <type_traits>

#include "attribute/agents.h"
#include "attribute/names.h"
#include "attribute/tables.h"
#include "attribute/target.h"
#include "certificate/agents.h"
#include "state/frame.h"
#include "state/validation.h"

namespace {

// Stores a function: the argument itself, or null to remove it.
template <auto member>
int setFunction(const Target& target, void* function) {
    // The reference matters twice: the next statement writes through it into the settings that the
    // handle stands for, and its type tells the cast which function type the untyped argument is
    // to become.
    auto& place = at<member>(target);
    place = reinterpret_cast<std::remove_reference_t<decltype(place)>>(function);
    return ZVT_OK;
}
// The environment and the connection keep the function in different classes, so the template takes
// one member pointer for each. Both members must have the same type, since only then is the
// conditional expression an lvalue to which the reference can bind. Setting it on a connection
// leaves the environment's function as it was. Null is stored like any other value and so removes
// the function.
template <auto ofEnvironment, auto ofConnection>
int setExpiryCallback(const Target& target, void* function) {
    auto& place = target.isConnection() ? (*target.connection).*ofConnection : (*target.environment).*ofEnvironment;
    place = reinterpret_cast<std::remove_reference_t<decltype(place)>>(function);
    return ZVT_OK;
}

// Null means "keep the present function" here, not "remove it". An application can therefore pass
// a record in which only the functions to be changed are filled in.
template <class Function>
void replaceIfGiven(Function& place, Function function) {
    if (function != nullptr)
        place = function;
}

// The argument is dereferenced at once, so the table row must have needsRecord set. The record is
// merged field by field: one with only ioRead filled in changes ioRead and keeps the other four
// functions.
int setIoCallbacks(const Target& target, void* argument) {
    const auto& record = *static_cast<const IoCallbackRecord*>(argument);
    IoCallbackRecord& callbacks = target.settings().ioCallbacks;
    replaceIfGiven(callbacks.ioRead, record.ioRead);
    replaceIfGiven(callbacks.ioWrite, record.ioWrite);
    replaceIfGiven(callbacks.ioGetPeerId, record.ioGetPeerId);
    replaceIfGiven(callbacks.ioSetSocketOptions, record.ioSetSocketOptions);
    replaceIfGiven(callbacks.ioWouldBlock, record.ioWouldBlock);
    return ZVT_OK;
}

int setDtlsIoCallbacks(const Target& target, void* argument) {
    const auto& record = *static_cast<const DtlsIoCallbackRecord*>(argument);
    // The version is compared before either function is taken over, so a refused record leaves the
    // settings as they were.
    if (record.version != ZVT_DTLS_IO_VERSION)
        return ZVT_INVALID_PARAMETER;
    replaceIfGiven(target.settings().dtlsIoCallbacks.dtlsRead, record.dtlsRead);
    replaceIfGiven(target.settings().dtlsIoCallbacks.dtlsWrite, record.dtlsWrite);
    return ZVT_OK;
}

// Unlike the two I/O records, this one replaces the stored record as a whole. A null function in
// it overwrites one that an earlier call has set.
int setPkcs11Callbacks(const Target& target, void* argument) {
    target.settings().pkcs11Callbacks = *static_cast<const Pkcs11CallbackRecord*>(argument);
    return ZVT_OK;
}

// A template, because the plain and the extended record are separate types that share these four
// member names. A cache needs all four functions together, so a partly filled record is refused
// instead of being merged with the earlier one.
template <class Record>
bool isComplete(const Record& record) {
    return record.getSession != nullptr && record.putSession != nullptr && record.deleteSession != nullptr && record.freeSession != nullptr;
}

int setSidCacheCallbacks(const Target& target, void* argument) {
    // Null is refused here and not through needsRecord, which changes the order of the errors: a
    // wrong handle or a handle past its configuration is reported before the missing record.
    if (argument == nullptr)
        return ZVT_INVALID_PARAMETER;
    const auto& record = *static_cast<const SidCacheCallbackRecord*>(argument);
    if (!isComplete(record))
        return ZVT_ATTRIBUTE_INVALID_SID_CACHE;
    // Reached only after both checks, so a refused call leaves the earlier functions in force.
    target.environment->sessions->sidCacheCallbacks = record;
    return ZVT_OK;
}
int setSidCacheCallbacksEx(const Target& target, void* argument) {
    if (argument == nullptr)
        return ZVT_INVALID_PARAMETER;
    // Not const, unlike the records of the other setters, because a missing context is written
    // back into the application's own record.
    auto& record = *static_cast<SidCacheCallbackRecordEx*>(argument);
    if (!isComplete(record))
        return ZVT_ATTRIBUTE_INVALID_SID_CACHE;
    if (record.sidCacheContext == nullptr)
        record.sidCacheContext = target.environment.get();  // shows the application which context its functions will get
    // Must follow the filling in of the context, so that the stored record and the application's
    // record name the same one.
    target.environment->sessions->sidCacheCallbacksEx = record;
    return ZVT_OK;
}

// The application cannot judge chains if every chain passes unchecked.
int setCertValidationCallback(const Target& target, void* argument) {
    Env& environment = *target.environment;
    const bool isClient = environment.connectionSettings.sessionType == ZVT_CLIENT_SESSION;
    // The session type decides which setting counts: ZVT_CLIENT_SESSION is judged by
    // serverAuthType, every other type by clientAuthType. This test precedes the one for null, so
    // under a passthru setting even a null argument gives ZVT_CONFLICTING_VALIDATION_SETTING.
    if (isClient ? environment.chains->serverAuthType == ZVT_SERVER_AUTH_PASSTHRU : environment.chains->clientAuthType == ZVT_CLIENT_AUTH_PASSTHRU)
        return ZVT_CONFLICTING_VALIDATION_SETTING;
    if (argument == nullptr)
        return ZVT_INVALID_PARAMETER;
    environment.chains->certValidationCallback = *static_cast<const CertValidationCallbackRecord*>(argument);
    return ZVT_OK;
}

// An application that sets a trace hook expects records.
void listenToTrace() {
    constexpr unsigned allComponents = 0xFFFFFFFF;
    // A trace that is already on keeps its own level and components; the values here apply only
    // when it was off. The default trace is a static object, so turning it on is not limited to
    // one environment.
    if (!ZVTTrace::s_defaultTracePtr->isOn())
        ZVTTrace::s_defaultTracePtr->turnOn(0, allComponents, ZVTTraceMask::information, nullptr, 0, 0);
}

// The environment's earlier agent is released first, whether the function is being replaced or
// removed. The function is stored before the new agent is made, and the trace learns of the agent
// last, when both are in place.
int setTraceHook(const Target& target, void* function) {
    Env& environment = *target.environment;
    environment.traceAgent.reset();
    environment.traceHookCallback = reinterpret_cast<zvt_traceHookCallback>(function);
    // Removal ends here: no new agent is made, and the trace is not turned on for it.
    if (function == nullptr)
        return ZVT_OK;
    environment.traceAgent = std::make_shared<ZVTTraceCallBackAgent>(&environment);
    listenToTrace();
    // The trace receives a plain pointer. The owner is the shared pointer in the environment,
    // which therefore has to hold the agent before this call.
    ZVTTrace::s_defaultTracePtr->setAgent(environment.traceAgent.get());
    return ZVT_OK;
}

// Takes the same steps as setTraceHook, but for the separate agent that is registered through
// setYCAPAgent. Both hooks can be set on one environment, since each has its own function and its
// own agent.
int setFailureHook(const Target& target, void* function) {
    Env& environment = *target.environment;
    environment.ycapAgent.reset();
    environment.ycapCallback = reinterpret_cast<zvt_ycapCallback>(function);
    if (function == nullptr)
        return ZVT_OK;
    environment.ycapAgent = std::make_shared<ZVTYCAPCallBackAgent>(&environment);
    listenToTrace();
    // Cleared before registration, so that the trace receives the agent with this flag already
    // off.
    environment.ycapAgent->inert = false;
    ZVTTrace::s_defaultTracePtr->setYCAPAgent(environment.ycapAgent.get());
    return ZVT_OK;
}

int setTransferCallback(const Target& target, void* function) {
    Env& environment = *target.environment;
    // Has to come first, because the agent below is constructed from the stored function. With
    // null, the agent pointer becomes null too, and the environment gives up its share of the
    // earlier agent.
    environment.revocation->curlCallback = reinterpret_cast<zvt_curlCallback>(function);
    environment.revocation->curlAgent =
        function != nullptr ? std::make_shared<ZVTCURLCallBackAgent>(&environment, environment.revocation->curlCallback) : nullptr;
    return ZVT_OK;
}

int setValidationDoneCallback(const Target& target, void* function) {
    Env& environment = *target.environment;
    environment.chains->validationDoneCallback = reinterpret_cast<zvt_validationDoneCallback>(function);
    // A new agent is made even for a null function, so after this call the agent pointer is set in
    // either case, unlike curlAgent.
    environment.chains->validationDoneAgent = std::make_shared<ZVTValidationDoneCallbackAgent>(environment.chains->validationDoneCallback);
    return ZVT_OK;
}

int setPeerCertReadyCallback(const Target& target, void* function) {
    target.environment->chains->peerCertReadyAgent =
        std::make_shared<ZVTPeerCertReadyCallbackAgent>(reinterpret_cast<zvt_peerCertReadyCallback>(function));
    // Also set when the function is null: the flag records that the attribute was set, not that
    // there is a function to call.
    target.environment->chains->peerCertReadyCallbackSet = true;
    return ZVT_OK;
}

// One row of the table below. The setter can rely on the checks of zvt_attribute_set_callback: the
// handle is valid, of a permitted kind and still configurable.
struct CallbackAttribute : Attribute {
    Handles handles;
    int (*set)(const Target& target, void* argument);
    // Where this stays false, null reaches the setter, which either stores it to remove the
    // function or refuses it itself.
    bool needsRecord = false;  // null is refused, whatever the handle
};

// A new row whose setter dereferences its argument without a test must end in true, as the first
// three do. The setters of the session cache and of certificate validation test for null
// themselves, and setFunction takes null as a removal. The field after the name is compared with
// the handle's kind before the setter runs.
constexpr auto callbackTable = sortedById(std::to_array<CallbackAttribute>({
    {NAMED(ZVT_IO_CALLBACK), EC, setIoCallbacks, true},
    {NAMED(ZVT_DTLS_IO_CALLBACK), EC, setDtlsIoCallbacks, true},
    {NAMED(ZVT_PKCS11_CALLBACK), EC, setPkcs11Callbacks, true},
    {NAMED(ZVT_RESET_SESSION_TYPE_CALLBACK), EC, setFunction<&Soc::resetSessionTypeCallback>},
    {NAMED(ZVT_CIPHER_SESSION_RESET), EC, setFunction<&Soc::cipherSessionResetCallback>},
    {NAMED(ZVT_CIPHER_HIGHWATER_CALLBACK), EC, setFunction<&Soc::cipherHighwaterCallback>},
    {NAMED(ZVT_CERT_EXPIRY_CALLBACK), EC, setExpiryCallback<&Env::certExpiryCallback, &SecureSocHandle::certExpiryCallback>},
    {NAMED(ZVT_CERT_PENDING_EXPIRY_CALLBACK), EC, setExpiryCallback<&Env::certPendingExpiryCallback, &SecureSocHandle::certPendingExpiryCallback>},

    {NAMED(ZVT_SID_CACHE_CALLBACK), E, setSidCacheCallbacks},
    {NAMED(ZVT_SID_CACHE_CALLBACK_EX), E, setSidCacheCallbacksEx},
    {NAMED(ZVT_CLIENT_CERT_CALLBACK), E, setFunction<&Chains::clientCertCallback>},
    {NAMED(ZVT_CERT_VALIDATION_CALLBACK), E, setCertValidationCallback},
    {NAMED(ZVT_PEER_CERT_READY_CALLBACK), E, setPeerCertReadyCallback},
    {NAMED(ZVT_VALIDATION_DONE_CALLBACK), E, setValidationDoneCallback},
    {NAMED(ZVT_ENVIRONMENT_CLOSE_CALLBACK), E, setFunction<&Env::environmentCloseCallback>},
    {NAMED(ZVT_TRACE_HOOK), E, setTraceHook},
    {NAMED(ZVT_YCAP_CALLBACK), E, setFailureHook},
    {NAMED(ZVT_LDAP_INIT), E, setFunction<&Revocation::ldapInitCallback>},
    {NAMED(ZVT_CURL_CALLBACK), E, setTransferCallback},
    {NAMED(ZVT_QOR_ATTR_SET), E, setFunction<&Keys::qorAttrSetCallback>},
    {NAMED(ZVT_QOR_ATTR_GET), E, setFunction<&Keys::qorAttrGetCallback>},
}));

}  // namespace

// Returns the row as its base type, because the row type with its setter is known only inside this
// file. The result is null for an id that the table lacks.
const Attribute* findCallback(int id) {
    return findById(callbackTable, id);
}

// The order of the checks decides which error an application sees: unknown id, missing record,
// wrong handle, wrong state. ZVT_IO_CALLBACK with a null record, for instance, gives
// ZVT_INVALID_PARAMETER even if the handle is bad too.
int zvt_attribute_set_callback(void* handle, int id, void* callbackRecord) {
    return guardedCall("zvt_attribute_set_callback", Failures::traced, [&]() -> int {
        traceHandle(handle);
        traceMessage([&](std::ostream& out) { out << getAttributeName(id); });
        traceCallbackAddress(callbackRecord);
        const CallbackAttribute* const row = findById(callbackTable, id);
        if (row == nullptr)
            return ZVT_ATTRIBUTE_INVALID_ID;
        if (row->needsRecord && callbackRecord == nullptr)
            return ZVT_INVALID_PARAMETER;
        const Target target(handle, Target::Lock::no);
        if (!target || !target.isOneOf(row->handles))
            return ZVT_INVALID_HANDLE;
        // There is no exception by value or attribute here, as alsoSettable gives for buffers:
        // once the handle is no longer configurable, no callback can be changed or removed.
        return target.isConfigurable() ? row->set(target, callbackRecord) : ZVT_INVALID_STATE;
    });
}
