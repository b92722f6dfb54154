#pragma once

#include <functional>
#include <string>

#include "client/framework/Singleton.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::VR {

/// One GET or POST, with the answer's text handed to a callback on the main thread. Hosts the tasks that
/// wait.
class HttpClient : public Singleton2<HttpClient> {
public:
    using HttpCallBack = std::function<void(const std::string&)>;
    using Params = engine::OrderedMap<std::string, std::string>;

    static constexpr const char* URLNULLERRORMESSAGE = "Url is Null";

    /// `Param` becomes the query, as it is written but for what can't stand in an address. `Timeout` in
    /// seconds; 0 or less: none.
    static void Get(const std::string& Url, const Params& Param, HttpCallBack OnReturn,
                    HttpCallBack OnError = nullptr, int Timeout = 0);
    static void Post(const std::string& Url, const std::string& JsonParam, HttpCallBack OnReturn,
                     HttpCallBack OnError = nullptr, int Timeout = 0);
};

}  // namespace Telvo::VR
