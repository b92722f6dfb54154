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

/// Any file as an asset: its bytes, or its text.
struct TextFile {
    std::string bytes;

    /// Without the mark that some editors put first.
    std::string_view Text() const;
};

/// How the files of each kind become assets. A folder that brings kinds registers them when it starts.
///
/// An asset is read beside the main thread, where that costs no frame time. Reading must not touch scenes or
/// other assets:
///
///     AssetKinds::Register<Texture>("texture", [](std::string bytes, const std::string& key) {
///         return Texture::Decode(bytes, key);
///     });
///
/// What needs them is built from the parts that were read, on the main thread and quickly:
///
///     AssetKinds::Register<Template>("model", &model::Read, &model::Build);
///
/// What is another form of the same file's asset is made of that one, so that no file is decoded twice:
///
///     AssetKinds::RegisterForm<Sprite, Texture>("texture", &Sprite::Of);
///
/// One kind may give several types; the first registered is what others of its catalog load it as. All
/// functions report damage by an exception. Known from the start: "template" (Template), "scene" and "json"
/// (JsonData), "text" and again "json" (TextFile).
class AssetKinds {
public:
    /// `read` takes the bytes and the key and gives an Asset<T>.
    template <typename T, typename Read>
    static void Register(const std::string& kind, Read read) {
        Add(kind, {typeid(T), nullptr,
                   [read = std::move(read)](std::string bytes, const std::string& key) -> std::any {
                       return Asset<T>(read(std::move(bytes), key));
                   },
                   [](std::any& asset, const std::string&) { return std::move(asset); }, &Weaken<T>});
    }
    /// `read` gives anything, of which `build`, with the key, makes the Asset<T>.
    template <typename T, typename Read, typename Build>
    static void Register(const std::string& kind, Read read, Build build) {
        using Parts = std::invoke_result_t<Read, std::string, const std::string&>;
        Add(kind, {typeid(T), nullptr,
                   [read = std::move(read)](std::string bytes, const std::string& key) -> std::any {
                       return std::make_shared<Parts>(read(std::move(bytes), key));
                   },
                   [build = std::move(build)](std::any& parts, const std::string& key) -> std::any {
                       return Asset<T>(build(std::move(*std::any_cast<std::shared_ptr<Parts>&>(parts)), key));
                   },
                   &Weaken<T>});
    }
    /// `make` takes the Asset<Source> of the same kind, registered before, and gives the Asset<T>.
    template <typename T, typename Source, typename Make>
    static void RegisterForm(const std::string& kind, Make make) {
        Add(kind, {typeid(T), Find(kind, typeid(Source)), nullptr,
                   [make = std::move(make)](std::any& source, const std::string&) -> std::any {
                       return Asset<T>(make(std::any_cast<const Asset<Source>&>(source)));
                   },
                   &Weaken<T>});
    }
    /// Reads nothing: for small files of which all is built.
    static std::string Bytes(std::string bytes, const std::string& /*key*/) { return bytes; }

    // --- For the catalogs

    /// The type's name is lost here: assets travel as std::any with an Asset<T> inside.
    struct Entry {
        std::type_index type;
        /// Of whose asset this one is made; else it has a file to read.
        const Entry* source;
        std::function<std::any(std::string bytes, const std::string& key)> read;
        /// Takes what was read, or the source's asset.
        std::function<std::any(std::any& parts, const std::string& key)> build;
        /// Finds the asset again for as long as somebody holds it.
        std::function<std::any()> (*weaken)(const std::any& asset);
    };
    static void Add(const std::string& kind, Entry entry);
    /// None when the kind doesn't give this type.
    static const Entry* Find(const std::string& kind, std::type_index type);
    static const Entry* FindFirst(const std::string& kind);

private:
    template <typename T>
    static std::function<std::any()> Weaken(const std::any& asset) {
        return [weak = WeakAsset<T>(std::any_cast<const Asset<T>&>(asset))]() -> std::any {
            const Asset<T> held = weak.Lock();
            return held ? std::any(held) : std::any();
        };
    }
};

}  // namespace engine
