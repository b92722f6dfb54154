#pragma once

#include <memory>

#include "engine/assets/AssetKinds.h"
#include "engine/assets/Content.h"
#include "engine/assets/Resources.h"
#include "engine/base/Crypto.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "tests/engine/device/OwnFolders.h"

namespace engine::test {

/// A component that refers to an asset.
class Sign : public Component {
public:
    Asset<TextFile> text;
    BOOST_DESCRIBE_CLASS(Sign, (Component), (text), (), ())
};

/// Fixture with a temporary content folder. Tests write content to it, and then start an application that
/// uses it.
class CatalogTest : public OwnFolders {
protected:
    /// A catalog entry and the content of its file. `deps`: the keys of the assets that it needs.
    struct Thing {
        std::string key, kind, url, bytes;
        std::vector<std::string> deps = {};
    };

    CatalogTest() {
        Settings::Get().content = root + "/content";
        ComponentType::Register<Sign>();
    }

    /// Writes a catalog and its files. Entries with a web address get no file.
    void Write(const std::string& path, const std::vector<Thing>& things) {
        JsonData entries = JsonData::Array();
        for (const Thing& thing : things) {
            JsonData& entry = entries.Add(JsonData::Object());
            entry["key"] = thing.key;
            entry["kind"] = thing.kind;
            entry["url"] = thing.url;
            entry["size"] = thing.bytes.size();
            entry["sha256"] = ToHex(Sha256(thing.bytes));
            for (const std::string& needed : thing.deps) entry["deps"].Add(needed);
            if (thing.url.find("://") == std::string::npos) {
                files::Write(path.substr(0, path.rfind('/') + 1) + thing.url, thing.bytes);
            }
        }
        JsonData catalog;
        catalog["format"] = 1;
        catalog["entries"] = entries;
        files::Write(path, catalog.Write());
    }
    /// Writes the catalog of the content that the client ships. Call this before Start().
    void Ship(const std::vector<Thing>& things) { Write(root + "/content/catalog.json", things); }
    /// Starts an application, whose catalogs then read the content.
    void Start() {
        app = std::make_unique<Application>();
        app->clock.SetManual();
        assets::Start(*app);
    }

    /// Runs frames until the request has called its handlers.
    void RunUntilComplete(const std::shared_ptr<LoadRequest>& load) {
        app->RunUntil([&] { return !load->KeepWaiting(); }, /*frames=*/100000);
    }
    /// Loads a text. Returns its content, or "(reason)" if it can't be loaded. `file` is the path of a file
    /// from LoadCatalog(), in which the key is looked up first.
    std::string TextOf(Catalog& catalog, const std::string& key, const std::string& file = {}) {
        const auto load = catalog.LoadAsset<TextFile>(key, file);
        load->Wait();
        return load->Result() ? load->Result()->bytes : "(" + load->Error() + ")";
    }

    std::unique_ptr<Application> app;
};

}  // namespace engine::test
