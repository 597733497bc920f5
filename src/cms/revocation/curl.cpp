/*
 * Runs HTTP requests through a libcurl that is loaded at run time. The constructor resolves the
 * functions and starts the library once for the object; after that, a transfer only reads this
 * table. Each request gets its own Transfer, with a separate easy handle, header list and
 * response, so concurrent requests share no changing state here. A Transfer sets the route, then
 * the limits and callbacks, then the request, and only then performs it and reads the status.
 * Results of libcurl's easy calls go through check, which turns a failure into an exception and
 * tells silence from other errors.
 */
#include "cms/revocation/curl.h"

#include <curl/curl.h>

#include <algorithm>
#include <chrono>
#include <limits>
#include <mutex>

#include "cms/base/brokenpipe.h"
#include "cms/base/signals.h"
#include "cms/revocation/driver.h"
#include "cms/revocation/silence.h"
#include "cms/revocation/socket.h"

struct ZVTCurl::Functions {
    explicit Functions(ZVTDriver loaded) : driver(std::move(loaded)) {}

    // Has to stay the first member: the function pointers below are initialised in order of
    // declaration, and each one calls driver.get. A name that the library lacks makes the
    // constructor throw.
    ZVTDriver driver;
    ZVT_DRIVER_FUNCTION(curl_global_init);
    ZVT_DRIVER_FUNCTION(curl_easy_init);
    ZVT_DRIVER_FUNCTION(curl_easy_setopt);
    ZVT_DRIVER_FUNCTION(curl_easy_perform);
    ZVT_DRIVER_FUNCTION(curl_easy_getinfo);
    ZVT_DRIVER_FUNCTION(curl_easy_strerror);
    ZVT_DRIVER_FUNCTION(curl_easy_cleanup);
    ZVT_DRIVER_FUNCTION(curl_slist_append);
    ZVT_DRIVER_FUNCTION(curl_slist_free_all);
    ZVT_DRIVER_FUNCTION(curl_multi_init);
    ZVT_DRIVER_FUNCTION(curl_multi_setopt);
    ZVT_DRIVER_FUNCTION(curl_multi_add_handle);
    ZVT_DRIVER_FUNCTION(curl_multi_perform);
    ZVT_DRIVER_FUNCTION(curl_multi_poll);
    ZVT_DRIVER_FUNCTION(curl_multi_wakeup);
    ZVT_DRIVER_FUNCTION(curl_multi_info_read);
    ZVT_DRIVER_FUNCTION(curl_multi_remove_handle);
    ZVT_DRIVER_FUNCTION(curl_multi_cleanup);
};

// The state of a single request. It keeps references to the settings and the stop token, so both
// must outlive it. The callbacks get its address through `this`, so it must stay in place while
// libcurl runs. The response and the header count only grow, so one object serves one run.
class ZVTCurl::Transfer {
public:
    Transfer(const Functions& functions, const ZVTHttpSettings& settings, const std::stop_token& stop)
        : d_curl(functions),
          d_settings(settings),
          d_stop(stop),
          d_headers(nullptr, functions.curl_slist_free_all),
          d_handle(functions.curl_easy_init(), functions.curl_easy_cleanup) {
        if (!d_handle)
            throw std::bad_alloc();
    }

    ZVTHttpResponse run(const ZVTHttpRequest& request) {
        setRoute();
        setBounds();
        setRequest(request);
        // Both ways end in a CURLcode, so one check handles them. The request must live until
        // here, because libcurl reads the body from the caller's buffer.
        check(d_settings.poll ? performPolling() : d_curl.curl_easy_perform(d_handle.get()));
        check(d_curl.curl_easy_getinfo(d_handle.get(), CURLINFO_RESPONSE_CODE, &d_response.status));
        return std::move(d_response);
    }

private:
    const Functions& d_curl;
    const ZVTHttpSettings& d_settings;
    const std::stop_token& d_stop;
    // Declared before d_handle and so destroyed after it: the guard still holds while
    // curl_easy_cleanup closes the connection.
    const ZVTBrokenPipeGuard d_guard;
    // libcurl does not copy this list. It is freed after the handle that refers to it, again by
    // the order of declaration.
    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> d_headers;
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> d_handle;
    ZVTHttpResponse d_response;
    std::size_t d_headerBytes = 0;
    const std::chrono::steady_clock::time_point d_start = std::chrono::steady_clock::now();

    // Two cases are thrown as silence: a time-out, and a name lookup that failed only after more
    // than zvtLongestLookUp. A quick "no such name" is an ordinary failure, since something did
    // answer.
    void check(CURLcode code) const {
        const bool isNameMissing = code == CURLE_COULDNT_RESOLVE_HOST || code == CURLE_COULDNT_RESOLVE_PROXY;
        if (code == CURLE_OPERATION_TIMEDOUT || (isNameMissing && std::chrono::steady_clock::now() - d_start > zvtLongestLookUp))
            throwError<ZVTSilent<ZVTException>>(ZVTError::Chain::revocationUndetermined, d_curl.curl_easy_strerror(code));
        if (code != CURLE_OK)
            throwError(ZVTError::Chain::revocationUndetermined,
                       code == CURLE_WRITE_ERROR ? "The answer is too large" : d_curl.curl_easy_strerror(code));
    }

    // curl_easy_setopt is variadic and converts nothing, so the value must already have the type
    // that the option expects. That is why callers write 1L or long{...}; a plain int would be
    // read wrongly where long is wider.
    template <class Value>
    void set(CURLoption option, Value value) {
        check(d_curl.curl_easy_setopt(d_handle.get(), option, value));
    }

    // Both proxy options are set even if they are empty; otherwise libcurl would take them from the environment variables.
    void setRoute() {
        set(CURLOPT_PROXY, d_settings.proxy.c_str());
        set(CURLOPT_NOPROXY, "");
        set(CURLOPT_PROTOCOLS_STR, "http,https");
        set(CURLOPT_REDIR_PROTOCOLS_STR, "http");
        set(CURLOPT_FOLLOWLOCATION, long{d_settings.maxFollows > 0});
        set(CURLOPT_MAXREDIRS, long{d_settings.maxFollows});
        set(CURLOPT_POSTREDIR, long{CURL_REDIR_POST_301 | CURL_REDIR_POST_302});
    }

    void setBounds() {
        // 2147483647 / 1000 gives 2147483 seconds. Longer settings are cut to that, and 0 passes
        // unchanged.
        constexpr long longest = std::numeric_limits<int>::max() / 1000;  // libcurl counts milliseconds in an int
        set(CURLOPT_NOSIGNAL, 1L);
        // Without this option, libcurl waits for a silent name server beyond all time-outs. Versions before 7.87 lack it, so errors are ignored.
        d_curl.curl_easy_setopt(d_handle.get(), CURLOPT_QUICK_EXIT, 1L);
        set(CURLOPT_TIMEOUT, std::min<long>(d_settings.timeout, longest));
        set(CURLOPT_CONNECTTIMEOUT, std::min<long>(d_settings.connectTimeout, longest));
        set(CURLOPT_SOCKOPTFUNCTION, &noticeLostMachine);
        set(CURLOPT_WRITEFUNCTION, &takeBody);
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_HEADERFUNCTION, &countHeader);
        set(CURLOPT_HEADERDATA, this);
        set(CURLOPT_XFERINFOFUNCTION, &isStopped);
        set(CURLOPT_XFERINFODATA, this);
        set(CURLOPT_NOPROGRESS, 0L);
    }

    void setRequest(const ZVTHttpRequest& request) {
        set(CURLOPT_URL, request.url.c_str());
        // Without the size, libcurl would measure the body with strlen and cut binary data at its
        // first zero byte. With an empty body neither option is set, and the request stays a GET.
        if (!request.body.empty()) {
            set(CURLOPT_POSTFIELDSIZE, static_cast<long>(request.body.getLength()));
            set(CURLOPT_POSTFIELDS, request.body.getValue());
            addHeader("Content-Type: " + request.contentType);
        }
        if (!request.header.empty())
            addHeader(request.header);
        set(CURLOPT_HTTPHEADER, d_headers.get());
    }

    // curl_slist_append returns the head of the list, which changes only when the list was empty.
    // So d_headers takes it once; a later reset with the same pointer would free the list still in
    // use. If the call fails, d_headers still owns the earlier lines.
    void addHeader(const ZVTString& line) {
        curl_slist* const first = d_curl.curl_slist_append(d_headers.get(), line.c_str());
        if (first == nullptr)
            throw std::bad_alloc();
        if (!d_headers)
            d_headers.reset(first);
    }

    // Drives the easy handle through a multi handle, because a wait in curl_multi_poll can be
    // ended from another thread.
    CURLcode performPolling() {
        constexpr int longestWait = 1000;  // ms
        const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi(d_curl.curl_multi_init(), d_curl.curl_multi_cleanup);
        if (!multi || d_curl.curl_multi_add_handle(multi.get(), d_handle.get()) != CURLM_OK)
            return CURLE_OUT_OF_MEMORY;
        // Since 8.20, libcurl needs the quick exit for the multi handle too. Older headers lack this option, and older versions ignore it.
        constexpr auto quickExit = static_cast<CURLMoption>(21);
        d_curl.curl_multi_setopt(multi.get(), quickExit, 1L);
        // Declared after multi, so it is destroyed first. Its destructor waits for a callback that
        // is running in another thread, so no wake-up can reach a multi handle that is already
        // cleaned up.
        const std::stop_callback wake(d_stop, [&] { d_curl.curl_multi_wakeup(multi.get()); });
        int running = 0, further = 0;
        const auto perform = [&] {
            // A new thread inherits the signal mask of its creator. The block ends with this call
            // and does not cover the wait in curl_multi_poll.
            const BlockedSignals blocked;  // libcurl may start a thread that looks up the name
            return d_curl.curl_multi_perform(multi.get(), &running) == CURLM_OK && running != 0;
        };
        // The stop is tested before the first perform, so a request that is stopped beforehand
        // sends nothing.
        while (!d_stop.stop_requested() && perform()) {
            if (d_curl.curl_multi_poll(multi.get(), nullptr, 0, longestWait, nullptr) != CURLM_OK)
                break;
        }
        const CURLMsg* const end = d_curl.curl_multi_info_read(multi.get(), &further);
        // No message means that the loop ended early, by a stop or a failure of the multi handle.
        // The code is the one that libcurl itself returns when isStopped ends a transfer. It is
        // copied now because the message does not survive the removal of the handle.
        const CURLcode code = end != nullptr ? end->data.result : CURLE_ABORTED_BY_CALLBACK;
        d_curl.curl_multi_remove_handle(multi.get(), d_handle.get());
        return code;
    }

    static int noticeLostMachine(void*, curl_socket_t fd, curlsocktype) noexcept {
        zvtNoticeLostMachine(fd);
        return CURL_SOCKOPT_OK;
    }

    // takeBody and countHeader abort the transfer by returning less than they were given.
    static std::size_t takeBody(char* bytes, std::size_t, std::size_t count, void* self) noexcept {
        Transfer& transfer = *static_cast<Transfer*>(self);
        ZVTBuffer& body = transfer.d_response.body;
        // The body never exceeds the limit, so the subtraction cannot wrap, whereas a sum could
        // overflow. With a limit of 1000 and 900 bytes stored, 100 more are taken and 101 are
        // refused.
        if (count > static_cast<std::size_t>(transfer.d_settings.maxResponseSize) - body.getLength())
            return 0;
        // An exception must not pass through libcurl's C code, and noexcept would end the program.
        try {
            body.append(static_cast<unsigned>(count), bytes);
        } catch (...) {
            return 0;
        }
        return count;
    }
    static std::size_t countHeader(char*, std::size_t, std::size_t count, void* self) noexcept {
        // The limit is for all header lines together, including those of redirects: a sum of 65536
        // bytes passes, 65537 does not.
        constexpr std::size_t most = 64 * 1024;
        return (static_cast<Transfer*>(self)->d_headerBytes += count) <= most ? count : 0;
    }

    // Any value but 0 ends the transfer. With curl_easy_perform, this is how a stop gets through.
    static int isStopped(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) noexcept {
        return static_cast<Transfer*>(self)->d_stop.stop_requested();
    }
};

ZVTCurl::ZVTCurl(const ZVTString& libraryName) : d_functions(std::make_unique<const Functions>(ZVTDriver(libraryName, {"libcurl.so.4"}))) {
    // Shared by all instances, because curl_global_init is not thread-safe in every libcurl
    // version.
    static std::mutex oneAtATime;
    const std::lock_guard lock(oneAtATime);
    if (d_functions->curl_global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK)
        throwError(ZVTError::libraryNotLoaded, "libcurl does not start");
}

ZVTCurl::~ZVTCurl() = default;

ZVTHttpResponse ZVTCurl::transfer(const ZVTHttpSettings& settings, const ZVTHttpRequest& request, const std::stop_token& stop) const {
    return Transfer(*d_functions, settings, stop).run(request);
}
