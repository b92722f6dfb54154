#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

namespace Telvo::Zuzi::QEL::MetaCore {

/// What users have chosen as their head icons, as the back end says; each answer counts for a minute.
///
/// Utils makes pictures of it.
class UserHeadIconTools {
public:
    using Callback = std::function<void(const std::string& iconData)>;

    /// Empty for a user without one. Never called when the server can't be reached or says nothing of use.
    static void GetAvartarHeadRes(const std::string& userId, Callback callback);
    static void UpdateAvartarHeadRes(const std::string& userId, const std::string& data);
    static void DeleteAvartarHeadRes(const std::string& userId);

    /// None for an answer without icon data, empty for a refusal; never called without an answer.
    using Answered = std::function<void(const std::optional<std::string>& iconData)>;
    /// The icon data at an address of the back end.
    static void Ask(const std::string& url, Answered onAnswer);

private:
    struct CacheItem {
        std::string Data;
        std::chrono::milliseconds Timestamp{};
        /// The last one, until it is answered: answers to earlier ones are out of date.
        std::shared_ptr<int> Question;
    };

    inline static std::unordered_map<std::string, CacheItem> s_cache;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
