#pragma once

#include <functional>
#include <string>

#include "client/framework/Singleton.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::VR {

/// Sends GET and POST requests and passes the response's text to a callback on the main thread. The requests
/// run as tasks on this component. If the component's scene is closed, the requests end without a callback.
class HttpClient : public Singleton2<HttpClient> {
public:
    using HttpCallBack = std::function<void(const std::string&)>;
    using Params = engine::OrderedMap<std::string, std::string>;

    static constexpr const char* URLNULLERRORMESSAGE = "Url is Null";

    /// Sends a GET request. `params` becomes the query: characters that an address can't contain are
    /// percent-encoded, but "%", "&" and "=" stay as they are. `timeout` is in seconds; 0 or less means no
    /// timeout.
    static void Get(const std::string& url, const Params& params, HttpCallBack onReturn,
                    HttpCallBack onError = nullptr, int timeout = 0);
    static void Post(const std::string& url, const std::string& json, HttpCallBack onReturn,
                     HttpCallBack onError = nullptr, int timeout = 0);
};

}  // namespace Telvo::VR
