#pragma once

#include <any>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeindex>

#include "engine/base/Asset.h"

namespace engine {

/// The contents of a file, unchanged, as an asset.
struct TextFile {
    std::string bytes;

    /// Returns the text without the byte order mark that some editors put at the start.
    std::string_view Text() const;
};

/// The registry of asset kinds: how to turn the files of each kind into assets. Each part of the client
/// registers its kinds at start.
///
/// The `read` function runs on a background thread, where it costs no frame time. It must not use scenes or
/// other assets:
///
///     AssetKinds::Register<Texture>("texture", [](std::string bytes, const std::string& key) {
///         return Texture::Decode(bytes, key);
///     });
///
/// If scenes or other assets are needed, add a second function, `build`. It makes the asset from the result
/// of `read`. It runs on the main thread, so it has to be quick:
///
///     AssetKinds::Register<Template>("model", &model::Read, &model::Build);
///
/// An asset can also be made from another asset of the same file, so that the file is decoded only once:
///
///     AssetKinds::RegisterConversion<Sprite, Texture>("texture", &Sprite::Of);
///
/// A kind can have several asset types. A file that is loaded as a dependency of another asset gets the type
/// that was registered first. The registered functions throw an exception if the file is damaged.
///
/// assets::Start() registers "template" (Template), "scene" (JsonData), "text" (TextFile) and "json"
/// (TextFile and JsonData).
class AssetKinds {
public:
    /// Registers a kind of file with one function: `read(bytes, key)` returns the finished Asset<T>, so that
    /// `build` only passes it on.
    template <typename T, typename Read>
    static void Register(const std::string& kind, Read read) {
        Add(kind, {.type = typeid(T),
                   .source = nullptr,
                   .read = [read = std::move(read)](std::string bytes, const std::string& key) -> std::any {
                       return Asset<T>(read(std::move(bytes), key));
                   },
                   .build = [](std::any& asset, const std::string&) { return std::move(asset); },
                   .makeWeakReference = &MakeWeakReference<T>});
    }
    /// Registers a kind of file with two functions. `read(bytes, key)` decodes the file on a background
    /// thread, and returns parts of any type. `build(parts, key)` makes the Asset<T> from them on the main
    /// thread, where it can use scenes and other assets.
    template <typename T, typename Read, typename Build>
    static void Register(const std::string& kind, Read read, Build build) {
        using Parts = std::invoke_result_t<Read, std::string, const std::string&>;
        // The parts are passed in a shared pointer, because `std::any` can only hold what can be copied.
        Add(kind, {.type = typeid(T),
                   .source = nullptr,
                   .read = [read = std::move(read)](std::string bytes, const std::string& key) -> std::any {
                       return std::make_shared<Parts>(read(std::move(bytes), key));
                   },
                   .build = [build = std::move(build)](std::any& parts, const std::string& key) -> std::any {
                       Parts& readParts = *std::any_cast<std::shared_ptr<Parts>&>(parts);
                       return Asset<T>(build(std::move(readParts), key));
                   },
                   .makeWeakReference = &MakeWeakReference<T>});
    }
    /// Registers another asset type for a kind: a file with a Texture, for example, can also be loaded as a
    /// Sprite. `make(source)` gets the file's Asset<Source> and returns the Asset<T>. Register `Source` for
    /// this kind first.
    template <typename T, typename Source, typename Make>
    static void RegisterConversion(const std::string& kind, Make make) {
        Add(kind, {.type = typeid(T),
                   .source = Find(kind, typeid(Source)),
                   .read = nullptr,
                   .build = [make = std::move(make)](std::any& source, const std::string&) -> std::any {
                       return Asset<T>(make(std::any_cast<const Asset<Source>&>(source)));
                   },
                   .makeWeakReference = &MakeWeakReference<T>});
    }
    /// A `read` function that returns the bytes unchanged, for small files that `build` decodes quickly.
    static std::string ReadBytes(std::string bytes, const std::string& /*key*/) { return bytes; }

    // --- Used by the catalogs

    /// How to make assets of one type from files of one kind. Assets are passed as `std::any`, each with an
    /// Asset<T> inside.
    struct Entry {
        std::type_index type;
        /// If RegisterConversion() has registered this type: the entry of the asset type from which it's
        /// made. Null if assets are made directly from the file.
        const Entry* source;
        std::function<std::any(std::string bytes, const std::string& key)> read;
        /// Makes the asset. `parts`: the result of `read` or, if `source` isn't null, the asset from which
        /// this one is made.
        std::function<std::any(std::any& parts, const std::string& key)> build;
        /// Returns a weak reference to `asset`: a function that returns the asset while it's still in use,
        /// and an empty `std::any` after that.
        std::function<std::any()> (*makeWeakReference)(const std::any& asset);
    };
    static void Add(const std::string& kind, Entry entry);
    /// Returns the entry for this kind and asset type, or null if there is none.
    static const Entry* Find(const std::string& kind, std::type_index type);
    static const Entry* FindFirst(const std::string& kind);

private:
    /// Returns a function that returns the asset while it's still in use, and an empty `std::any` after that.
    template <typename T>
    static std::function<std::any()> MakeWeakReference(const std::any& asset) {
        return [weak = WeakAsset<T>(std::any_cast<const Asset<T>&>(asset))]() -> std::any {
            const Asset<T> existing = weak.Lock();
            return existing ? std::any(existing) : std::any();
        };
    }
};

}  // namespace engine
