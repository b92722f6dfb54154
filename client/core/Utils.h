#pragma once

#include <chrono>
#include <concepts>
#include <functional>
#include <string>
#include <string_view>

#include "client/core/Localization.h"
#include "client/core/assets/LocalCacheTools.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/Tween.h"

namespace engine::ui {
class Image;
class RawImage;
}  // namespace engine::ui

namespace Telvo::Zuzi::QEL::MetaCore {

class BaseXRBehaviour;

/// What windows, scene behaviours and session modules need again and again: messages, delays, templates,
/// texts and times, and users' head icons. Main thread only.
///
/// The framework's class of this name reads numbers.
class Utils {
public:
    using Handler = engine::MessageBus::Handler;
    using Sprite = LocalCacheTools::Sprite;
    using Picture = LocalCacheTools::Picture;

    // --- Messages on the bus, by topic; see engine/scene/MessageBus.h

    static void Send(std::string_view type, engine::Payload data, double delay);
    static void Send(std::string_view type, double delay = 0);

    /// Counts from the bus's next step, or at once with `immediate`.
    static void OnReceive(std::string_view type, Handler handler, bool immediate = false);
    /// Ends with `owner`.
    static void OnReceive(std::string_view type, engine::Object* owner, Handler handler,
                          bool immediate = false);
    /// Only what is posted to `filter`.
    static void OnReceive(std::string_view type, std::string filter, Handler handler, bool immediate = false);

    static void BeRemoved(std::string_view type, const Handler& handler, bool immediate = false);
    static void BeRemoved(std::string_view type, engine::Object* owner, const Handler& handler,
                          bool immediate = false);
    static void BeRemoved(std::string_view type, const std::string& filter, const Handler& handler,
                          bool immediate = false);
    // All that were given to OnReceive() with this owner or filter.
    static void BeRemoved(std::string_view type, engine::Object* owner, bool immediate);
    static void BeRemoved(std::string_view type, const std::string& filter, bool immediate);
    /// Everybody's handlers of the topic, always at once.
    template <std::same_as<bool> Flag>
    static void BeRemoved(std::string_view type, Flag /*immediate*/) {
        engine::MessageBus::Get().UnsubscribeAll(type);
    }

    // --- Calls and objects

    /// The object that the behaviour's template names at this place. None, with a log line, without one.
    static engine::Maybe<engine::SceneObject> Get(int index, const BaseXRBehaviour* behaviour);
    /// By the device's clock, also while game time stands still.
    static void DelayInvoke(double delay, engine::Delegate<void()> action);
    /// In game time. The handle cancels it.
    static engine::TweenHandle InvokeDelay(double delayedTimer, engine::Delegate<void()> callback);

    using Loaded = engine::Delegate<void(const std::shared_ptr<engine::InstanceLoad>& load)>;
    /// A new object from the shared catalog, else from the client's own. The result is none when neither can
    /// give it.
    static void LoadPrefab(const std::string& key, const Loaded& callback);

    /// In the client's language, with "{0}", "{1}" and so on filled in.
    template <typename... Args>
    static std::string GetText(const std::string& key, const Args&... args) {
        return engine::Format(Localization::Get(key), args...);
    }

    // --- Texts and times

    using DateTime = std::chrono::local_time<std::chrono::milliseconds>;

    /// Milliseconds since 1970, UTC.
    static int64_t TIMERequest();
    /// The device's local time at so many milliseconds since 1970, UTC.
    static DateTime ParseDateTime(int64_t target);
    /// Whole seconds between the two, whichever comes first.
    static int64_t DataDiff(DateTime dateBegin, DateTime dateEnd);
    /// 3725 gives "01:02:05".
    static std::string FormatTime(int64_t totalSeconds);
    /// Without hours below one: 65 gives "01:05".
    static std::string FormatTwoTime(int64_t totalSeconds);
    /// At most `length` characters, the last three being "..." when there were more.
    static std::string GetLongStr(int length, const std::string& s);
    /// 32 lower-case digits.
    static std::string MD5(const std::string& input);
    /// AES-ECB with a key of 16, 24 or 32 bytes. False, with a log line, when the file isn't one of this key;
    /// nothing is written then. Files that can't be used and keys of another length throw.
    static bool AesDecrypt(const std::string& cypherFileLocation, const std::string& decryptedFileLocation,
                           const std::string& key);

    // --- Head icons. A user's icon data is the address of a picture, or a HeadIconData as JSON.

    enum HeadIconCode : int32_t { Success = 0, NoData = 1, NoPicture = 2, NoAddress = 3 };

    static void GetAvartarHeadRes(const std::string& userId,
                                  std::function<void(const std::string&)> callback);
    /// Called once, inside the call when the picture is there. Every failure gives the default head, which
    /// may be none itself. A picture that is held after that stays in memory until
    /// LocalCacheTools::ReleaseUnusedSprite() gets the sprite's name.
    static void GetHeadIconSprite(const std::string& iconData,
                                  const LocalCacheTools::Callback<Sprite>& callback);
    static void GetHeadIconTexture(const std::string& iconData,
                                   const LocalCacheTools::Callback<Picture>& callback);
    /// Sets the own one. The code is the HTTP status, 0 without an answer.
    static void SetAvartarHeadIcon(const std::string& icon, std::function<void(int64_t code)> callback);

    // Show a user's head icon. What a target was asked for last counts.

    static void GetAvartarHeadIcon(engine::Ref<engine::ui::RawImage> target, const std::string& userId,
                                   std::function<void(const std::string& iconData)> callback);
    static void GetAvartarHeadIcon(engine::Ref<engine::ui::Image> target, const std::string& userId);

    /// Of a back end that knows addresses only: the icon data, from the whole url.
    static void GetAvartarHeadResTessera(const std::string& url,
                                         std::function<void(const std::string&)> callback);
    static void GetAvartarHeadIconTessera(engine::Ref<engine::ui::RawImage> target,
                                          const std::string& userId);
    static void GetAvartarHeadIconTessera(engine::Ref<engine::ui::Image> target, const std::string& userId);

    /// A texture of its own with the sprite's pixels. None, with a log line, for none.
    static Picture ConvertSpriteToTexture(const Sprite& sprite);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
