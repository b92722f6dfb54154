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

/// Helper functions for windows, scene behaviours and downloaded modules: messages, delays, prefabs, texts,
/// times and users' head icons. Main thread only.
///
/// Not to be confused with the Utils class of client/framework, which parses numbers.
class Utils {
public:
    using Handler = engine::MessageBus::Handler;
    using Sprite = LocalCacheTools::Sprite;
    using Picture = LocalCacheTools::Picture;

    // --- Messages on the bus, by topic; see engine/scene/MessageBus.h

    static void Send(std::string_view type, engine::Payload data, double delay);
    static void Send(std::string_view type, double delay = 0);

    /// Subscribes `handler` to a topic. The subscription starts with the next update of the bus, which
    /// happens once per frame, or immediately if `immediate` is true.
    static void OnReceive(std::string_view type, Handler handler, bool immediate = false);
    /// Subscribes `handler` until `owner` is destroyed.
    static void OnReceive(std::string_view type, engine::Object* owner, Handler handler,
                          bool immediate = false);
    /// Subscribes `handler` to the messages that are posted with this filter.
    static void OnReceive(std::string_view type, std::string filter, Handler handler, bool immediate = false);

    // The next three unsubscribe a handler. Pass the same owner or filter as to OnReceive().
    static void BeRemoved(std::string_view type, const Handler& handler, bool immediate = false);
    static void BeRemoved(std::string_view type, engine::Object* owner, const Handler& handler,
                          bool immediate = false);
    static void BeRemoved(std::string_view type, const std::string& filter, const Handler& handler,
                          bool immediate = false);
    // The next two unsubscribe all handlers that were passed to OnReceive() with this owner or filter.
    static void BeRemoved(std::string_view type, engine::Object* owner, bool immediate);
    static void BeRemoved(std::string_view type, const std::string& filter, bool immediate);
    /// Unsubscribes all handlers of the topic, no matter who subscribed them. Always takes effect
    /// immediately.
    template <std::same_as<bool> Flag>
    static void BeRemoved(std::string_view type, Flag /*immediate*/) {
        engine::MessageBus::Get().UnsubscribeAll(type);
    }

    // --- Calls and objects

    /// Returns the scene object that the prefab has assigned to the behaviour at `index` of `ExtralDatas`.
    /// Logs an error and returns null if the behaviour is null or the index is out of range.
    static engine::Maybe<engine::SceneObject> Get(int index, const BaseXRBehaviour* behaviour);
    /// Calls `action` after `delay` seconds of real time, rounded down to milliseconds, even if game time is
    /// paused.
    static void DelayInvoke(double delay, engine::Delegate<void()> action);
    /// Calls `callback` after `delayedTimer` seconds of game time. Stop the returned handle to cancel the
    /// call.
    static engine::TweenHandle InvokeDelay(double delayedTimer, engine::Delegate<void()> callback);

    using Loaded = engine::Delegate<void(const std::shared_ptr<engine::InstanceLoad>& load)>;
    /// Creates an object from the prefab `key`. Looks for the prefab in the current space's catalog first,
    /// then in the client's own. `callback` gets the finished load, whose Result() is null if neither catalog
    /// could provide the prefab.
    static void LoadPrefab(const std::string& key, const Loaded& callback);

    /// Returns the text for `key` in the client's language, with `args` in place of "{0}", "{1}" and so on.
    template <typename... Args>
    static std::string GetText(const std::string& key, const Args&... args) {
        return engine::Format(Localization::Get(key), args...);
    }

    // --- Texts and times

    using DateTime = std::chrono::local_time<std::chrono::milliseconds>;

    /// Returns the current time, in milliseconds since 1970 UTC.
    static int64_t TIMERequest();
    /// Converts `target`, in milliseconds since 1970 UTC, to the device's local time.
    static DateTime ParseDateTime(int64_t target);
    /// Returns the whole seconds between two times, in either order. Never negative.
    static int64_t DataDiff(DateTime dateBegin, DateTime dateEnd);
    /// Formats a duration: 3725 gives "01:02:05".
    static std::string FormatTime(int64_t totalSeconds);
    /// Formats a duration as minutes and seconds, and adds the hours only if there are any: 65 gives "01:05".
    static std::string FormatTwoTime(int64_t totalSeconds);
    /// Shortens `s` to at most `length` characters. A shortened text ends with "...", which counts too.
    /// Throws an InvalidArgumentError if `s` is too long and `length` is below 3.
    static std::string GetLongStr(int length, const std::string& s);
    /// Returns the MD5 hash of `input` as 32 lower-case hexadecimal digits.
    static std::string MD5(const std::string& input);
    /// Decrypts a file with AES-ECB. The key has 16, 24 or 32 bytes. If the file wasn't encrypted with this
    /// key, logs an error, writes nothing and returns false. Throws if the key has another length, or if a
    /// file can't be read or written.
    static bool AesDecrypt(const std::string& cypherFileLocation, const std::string& decryptedFileLocation,
                           const std::string& key);

    // --- Head icons. A user's icon data is the URL of a picture, or a HeadIconData as JSON

    enum HeadIconCode : int32_t { Success = 0, NoData = 1, NoPicture = 2, NoAddress = 3 };

    /// Passes a user's icon data to `callback`; see UserHeadIconTools.
    static void GetAvartarHeadRes(const std::string& userId,
                                  std::function<void(const std::string&)> callback);
    /// Loads the picture that `iconData` describes and calls `callback` once, immediately if the picture is
    /// in memory. If loading fails, `callback` gets the default head icon, which may be null.
    ///
    /// If you keep the sprite after the callback, it stays in memory until you pass its name to
    /// LocalCacheTools::ReleaseUnusedSprite().
    static void GetHeadIconSprite(const std::string& iconData,
                                  const LocalCacheTools::Callback<Sprite>& callback);
    static void GetHeadIconTexture(const std::string& iconData,
                                   const LocalCacheTools::Callback<Picture>& callback);
    /// Sets the signed-in user's head icon. `icon`: the URL of a picture, or a HeadIconData as JSON.
    /// `callback` gets the HTTP status, or 0 if there was no response.
    static void SetAvartarHeadIcon(const std::string& icon, std::function<void(int64_t code)> callback);

    // The next two functions show a user's head icon in `target`. If there are several requests for one
    // target, the last one wins.

    static void GetAvartarHeadIcon(engine::Ref<engine::ui::RawImage> target, const std::string& userId,
                                   std::function<void(const std::string& iconData)> callback);
    static void GetAvartarHeadIcon(engine::Ref<engine::ui::Image> target, const std::string& userId);

    /// Requests a user's icon data from the complete address `url`. This function and the next two are for
    /// back ends whose icon data is always the URL of a picture.
    static void GetAvartarHeadResTessera(const std::string& url,
                                         std::function<void(const std::string&)> callback);
    // The next two functions show a user's head icon in `target`, like GetAvartarHeadIcon().
    static void GetAvartarHeadIconTessera(engine::Ref<engine::ui::RawImage> target,
                                          const std::string& userId);
    static void GetAvartarHeadIconTessera(engine::Ref<engine::ui::Image> target, const std::string& userId);

    /// Copies the sprite's pixels to a new texture. If `sprite` is null, logs an error and returns null.
    static Picture ConvertSpriteToTexture(const Sprite& sprite);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
