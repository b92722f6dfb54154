#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

namespace Telvo::Zuzi::QEL::MetaCore {

/// Gets users' head icon data from the back end, and caches each result for a minute.
///
/// Use Utils to load the pictures that this data describes.
class UserHeadIconTools {
public:
    using Callback = std::function<void(const std::string& iconData)>;

    /// Passes the user's icon data to `callback`, immediately if it's cached. The data is empty if the user
    /// has no icon or the server refuses the request. If the server can't be reached or its response has no
    /// icon data, `callback` is never called.
    static void GetAvartarHeadRes(const std::string& userId, Callback callback);
    /// Replaces the user's cached icon data.
    static void UpdateAvartarHeadRes(const std::string& userId, const std::string& data);
    static void DeleteAvartarHeadRes(const std::string& userId);

    /// Called with std::nullopt if the response has no icon data, and with an empty text if the server
    /// refuses the request. Not called if there is no response.
    using Answered = std::function<void(const std::optional<std::string>& iconData)>;
    /// Requests icon data from `url`, an address of the back end.
    static void RequestIconData(const std::string& url, Answered onAnswer);

private:
    static const std::string* FindCached(const std::string& userId);

    struct CacheItem {
        std::string Data;
        std::chrono::milliseconds Timestamp{};
        /// Identifies the latest request for this user: responses to earlier requests are out of date, so
        /// they aren't cached. Null once the latest request has been answered.
        std::shared_ptr<int> LatestRequest;
    };

    inline static std::unordered_map<std::string, CacheItem> s_cache;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
