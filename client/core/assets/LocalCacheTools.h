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

/// Things that were put together for downloading; Catalog::Shared() knows their keys.
struct AssetBundle {
    /// Of the catalog file that lists them.
    std::string file;

    template <typename T>
    std::shared_ptr<engine::AssetLoad<T>> LoadAsset(const std::string& key) const {
        return engine::Catalog::Shared().LoadAsset<T>(key, file);
    }
};

/// What a picture from strangers may cost; 0 is no limit.
struct PictureLimits {
    /// In pixels. A larger picture fails without being decoded, a file of more bytes than the largest one has
    /// pixels without being read to its end.
    int longestSide = 0;
    /// Wider pictures are made smaller before they come.
    int shownSide = 0;
    /// For the whole download.
    std::chrono::milliseconds timeout{0};
    /// Whether another user has chosen the address. Such pictures have a cache folder of limited size, and
    /// names that can't be the same as those of other addresses.
    bool isOfUser = false;
};

/// Pictures and files by address. Each is downloaded once and then read from the cache folder, for ever;
/// pictures also stay in memory until somebody releases them.
///
///     LocalCacheTools::LoadSprite(url, {this, [this](int32_t code, const auto& sprite) { ... }});
///
/// Callbacks come on the main thread, once, and for a picture in memory inside the call. Without success the
/// result is none, and only LoadFilePath() still tells where the file would be. What isn't "http://..." or
/// "https://..." is read as a path of this device: who passes on an address from outside checks that first.
class LocalCacheTools : public VR::Singleton2<LocalCacheTools> {
public:
    using Sprite = engine::Asset<engine::ui::Sprite>;
    using Picture = engine::Asset<engine::Texture>;
    using Bundle = std::shared_ptr<const AssetBundle>;
    /// None isn't the same as an empty file.
    using Bytes = std::shared_ptr<const std::string>;

    enum Code : int32_t { Success = 0, Failed = 2, Unfinished = 3 };

    /// Under these types callbacks also travel on the bus, in Message::Args2 behind the address.
    template <typename T>
    using Callback = engine::Delegate<void(int32_t code, const T& result)>;

    static void LoadSprite(const std::string& url, const Callback<Sprite>& callback,
                           PictureLimits limits = {});
    static void LoadTexture2D(const std::string& url, const Callback<Picture>& callback,
                              PictureLimits limits = {});
    /// A catalog file as content/README.md describes it, in which each entry has an address, a size and a
    /// checksum; anything else fails.
    static void LoadBundle(const std::string& url, const Callback<Bundle>& callback);
    static void LoadFile(const std::string& url, const Callback<Bytes>& callback);
    static void LoadFilePath(const std::string& url, const Callback<std::string>& callback);
    /// Always from the network.
    static void LoadData(const std::string& url, const Callback<Bytes>& callback);

    // `key` is the address, or the name that the sprite or texture has. False when it isn't in memory.

    /// Destroys it, also for those who still show it.
    static bool ReleaseSprite(const std::string& key);
    static bool ReleaseTexture(const std::string& key);
    /// The same, unless somebody else still holds it.
    static bool ReleaseUnusedSprite(const std::string& key);
    static void ReleaseAll();

    /// Serves the topics "LoadSprite", "LoadTexture2D", "LoadBundle" and "LoadFile".
    void AddListener();
    void RemoveListener();

    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(LocalCacheTools, (VR::Singleton2<LocalCacheTools>), (), (), ())

private:
    using Order = std::shared_ptr<Message::Args2>;
    void OnLoadSprite(const Order& order);
    void OnLoadTexture2D(const Order& order);
    void OnLoadBundle(const Order& order);
    void OnLoadFile(const Order& order);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
