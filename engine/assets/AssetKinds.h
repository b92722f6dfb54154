#pragma once

#include <any>
#include <functional>
#include <string>
#include <string_view>
#include <typeindex>

#include "engine/base/Asset.h"

namespace engine {

/// Any file as an asset: its bytes, or its text.
struct TextFile {
    std::string bytes;

    /// Without the mark that some editors put first.
    std::string_view Text() const;
};

/// How the files of each kind become assets. A folder that brings kinds registers them when it starts:
///
///     AssetKinds::Register<Texture>("texture", [](std::string bytes, const std::string& key) {
///         return Texture::Decode(bytes, key);
///     }, AssetKinds::Thread::Any);
///
/// One kind may give several types; the first registered is what others of its catalog load it as. A loader
/// reports damage by an exception. Known from the start: "template" (Template), "scene" and "json"
/// (JsonData), "text" and again "json" (TextFile).
class AssetKinds {
public:
    template <typename T>
    using Load = std::function<Asset<T>(std::string bytes, const std::string& key)>;

    /// A loader for any thread must not touch scenes or other assets; it costs no frame time.
    enum class Thread { Main, Any };

    template <typename T>
    static void Register(const std::string& kind, Load<T> load, Thread thread = Thread::Main) {
        Add(kind, {typeid(T), thread,
                   [load = std::move(load)](std::string bytes, const std::string& key) -> std::any {
                       return load(std::move(bytes), key);
                   },
                   [](const std::any& asset) -> std::function<std::any()> {
                       return [weak = WeakAsset<T>(std::any_cast<const Asset<T>&>(asset))]() -> std::any {
                           const Asset<T> held = weak.Lock();
                           return held ? std::any(held) : std::any();
                       };
                   }});
    }

    // --- For the catalogs

    /// The type's name is lost here: assets travel as std::any with an Asset<T> inside.
    struct Entry {
        std::type_index type;
        Thread thread;
        std::function<std::any(std::string bytes, const std::string& key)> load;
        /// Finds the asset again for as long as somebody holds it.
        std::function<std::any()> (*weaken)(const std::any& asset);
    };
    static void Add(const std::string& kind, Entry entry);
    /// None when the kind doesn't give this type.
    static const Entry* Find(const std::string& kind, std::type_index type);
    static const Entry* FindFirst(const std::string& kind);
};

}  // namespace engine
