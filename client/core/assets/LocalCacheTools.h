#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "client/framework/Singleton.h"
#include "engine/assets/Catalog.h"
#include "engine/ui/Sprite.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace Message {
struct Args2;
}

/// A set of downloadable assets, listed in a catalog file. Catalog::OfSpace() also finds them by their keys.
struct AssetBundle {
    /// Path of the catalog file.
    std::string file;

    template <typename T>
    std::shared_ptr<engine::AssetLoad<T>> LoadAsset(const std::string& key) const {
        return engine::Catalog::OfSpace().LoadAsset<T>(key, file);
    }
};

/// Limits for pictures from untrusted sources. 0 means no limit.
struct PictureLimits {
    /// Maximum width and height in pixels. Larger pictures fail without being decoded. A download is aborted
    /// when it exceeds `longestSide` * `longestSide` bytes, or 16 MB if this is 0.
    int longestSide = 0;
    /// Maximum width in pixels after loading. Wider pictures are scaled down.
    int maxWidth = 0;
    /// Timeout for the whole download.
    std::chrono::milliseconds timeout{0};
    /// Whether a user has chosen the address. Such pictures have a cache folder of limited size, and
    /// names that can't be the same as those of other addresses.
    bool isOfUser = false;
};

/// Loads pictures and files by address. Each file is downloaded only once; later calls read it from the cache
/// folder, where it never expires. Only the folder for pictures of users (see PictureLimits) is emptied when
/// it has become too large. Pictures also stay in memory until they're released.
///
///     LocalCacheTools::LoadSprite(url, {this, [this](int32_t code, const auto& sprite) { ... }});
///
/// Callbacks are called once, on the main thread. If the picture is in memory, or if LoadFilePath() finds the
/// file in the cache folder, that happens before the function returns. After a failure, the result is null;
/// only LoadFilePath() still passes the path where the file would be.
///
/// An address that doesn't begin with "http://" or "https://" is read as a path on this device. Check
/// addresses that come from outside the client before you pass them on.
class LocalCacheTools : public VR::Singleton2<LocalCacheTools> {
public:
    using Sprite = engine::Asset<engine::ui::Sprite>;
    using Picture = engine::Asset<engine::Texture>;
    using Bundle = std::shared_ptr<const AssetBundle>;
    /// Null after a failure. An empty file gives an empty string instead.
    using Bytes = std::shared_ptr<const std::string>;

    /// Unfinished isn't used: a download that is over has either succeeded or failed.
    enum Code : int32_t { Success = 0, Failed = 2, Unfinished = 3 };

    /// Callback for the result of the functions below. Bus messages for AddListener() must contain exactly
    /// this type.
    template <typename T>
    using Callback = engine::Delegate<void(int32_t code, const T& result)>;

    // The next two functions load a picture and pass it to `callback`, immediately if it's in memory.
    static void LoadSprite(const std::string& url, const Callback<Sprite>& callback,
                           PictureLimits limits = {});
    static void LoadTexture2D(const std::string& url, const Callback<Picture>& callback,
                              PictureLimits limits = {});
    /// Loads a catalog file, whose format is described in content/README.md. Fails if an entry has no
    /// address, size or checksum.
    static void LoadBundle(const std::string& url, const Callback<Bundle>& callback);
    static void LoadFile(const std::string& url, const Callback<Bytes>& callback);
    /// Passes the path of the file in the cache folder to `callback`. Downloads the file first if necessary.
    static void LoadFilePath(const std::string& url, const Callback<std::string>& callback);
    /// Always downloads the file. Neither reads nor writes the cache.
    static void LoadData(const std::string& url, const Callback<Bytes>& callback);

    // For the next three functions, `key` is the picture's address, or the name of its sprite or texture.
    // They return false if the picture isn't in memory.

    /// The next two functions destroy the picture, even if it's still shown somewhere.
    static bool ReleaseSprite(const std::string& key);
    static bool ReleaseTexture(const std::string& key);
    /// Removes the sprite from memory if nothing else uses it; otherwise returns false.
    static bool ReleaseUnusedSprite(const std::string& key);
    /// Destroys all pictures in memory. The texture of a sprite stays if something else uses it.
    static void ReleaseAll();

    /// Starts to handle the topics "LoadSprite", "LoadTexture2D", "LoadBundle" and "LoadFile" on the message
    /// bus. A message is a Message::Args2 with an address and a Callback, which may be left out.
    void AddListener();
    void RemoveListener();

    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(LocalCacheTools, (VR::Singleton2<LocalCacheTools>), (), (), ())

private:
    using LoadMessage = std::shared_ptr<Message::Args2>;
    void OnLoadSprite(const LoadMessage& message);
    void OnLoadTexture2D(const LoadMessage& message);
    void OnLoadBundle(const LoadMessage& message);
    void OnLoadFile(const LoadMessage& message);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
