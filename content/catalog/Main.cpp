// A build tool that prepares the client's content: the scenes, windows, models, sounds and other files that
// the client loads at run time. Copies the given folders into the build folder, and writes the catalogs in
// which the client looks up these files. content/README.md explains what each folder is for.

#include <cstdio>
#include <filesystem>
#include <map>
#include <set>
#include <span>

#include "content/catalog/Parts.h"
#include "engine/base/Crypto.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/render/model/GltfReader.h"
#include "engine/render/model/Model.h"

namespace {

namespace fs = std::filesystem;
using engine::JsonData;

/// Kinds of the files in the folders "assets" and "resources", by suffix.
const std::map<std::string, std::string> Kinds = {
    {".prefab", "template"},   {".json", "json"},      {".txt", "text"},       {".csv", "text"},
    {".bytes", "text"},        {".png", "texture"},    {".jpg", "texture"},    {".jpeg", "texture"},
    {".mat", "material"},      {".shader", "shader"},  {".glb", "model"},      {".wav", "sound"},
    {".spriteatlas", "atlas"}, {".asset", "pipeline"}, {".anim", "animation"}, {".animset", "animationset"}};
/// Kinds of files that are JSON and may refer to other files, as {"asset": key}.
const std::set<std::string> ReferringKinds = {"template", "scene", "material", "atlas", "pipeline"};

/// An entry of a catalog; content/README.md describes the members.
struct Entry {
    std::string kind, url, sha256;
    uint64_t size = 0;
    std::vector<std::string> deps;
};
/// Entries by key.
using Entries = std::map<std::string, Entry>;

/// Adds to `keys` all keys to which `data` refers, as {"asset": key}.
void CollectReferences(const JsonData& data, std::vector<std::string>& keys) {
    for (const auto& [name, value] : data.Members()) {
        if (name == "asset" && value.IsString())
            keys.push_back(value.AsText());
        else
            CollectReferences(value, keys);
    }
    for (const JsonData& element : data.Elements()) CollectReferences(element, keys);
}

/// Adds to `keys` the keys of all materials that a model uses. `model`: the bytes of its file. There may be
/// no file for some of these keys: the engine then takes the material's colour and picture from the model
/// itself.
void CollectMaterials(const std::string& model, std::vector<std::string>& keys) {
    const engine::model::GltfReader file(model);
    for (const JsonData& material : engine::model::GltfReader::List(file.Root(), "materials"))
        keys.push_back(engine::model::MaterialKey(material.GetValue("name", "")));
}

/// The content that the client ships: files in a folder, and catalogs that list them.
class Shipment {
public:
    explicit Shipment(std::string target) : m_target(std::move(target)) {}

    /// Ships the files of a folder.
    void Add(const std::string& folder) {
        const std::string folderName = fs::path(folder).filename();
        for (const std::string& file : engine::files::List(folder)) {
            const bool isHidden = file.starts_with(".") || file.find("/.") != file.npos;
            if (isHidden) continue;

            const std::string source = folder + "/" + file;
            try {
                AddFile(source, folderName, file);
            } catch (const std::exception& error) {
                throw std::runtime_error(source + ": " + error.what());
            }
        }
    }

    /// Reads the parts, such as buttons, from which scenes and templates are built. Call this before Add(),
    /// which replaces each use of a part with the part's content. The parts' own files aren't shipped.
    void ReadParts(const std::string& folder) {
        for (const std::string& file : engine::files::List(folder)) {
            if (fs::path(file).extension() != ".json") continue;
            try {
                m_parts.Add(fs::path(file).stem(), engine::files::Read(folder + "/" + file));
            } catch (const std::exception& error) {
                throw std::runtime_error(folder + "/" + file + ": " + error.what());
            }
        }
    }

    /// Reads the keys of another catalog, to which the shipped files may then refer. For example, a package
    /// that clients download can refer to files that are shipped with the client.
    void AddKnownKeys(const std::string& catalog) {
        const JsonData list = JsonData::Parse(engine::files::Read(catalog));
        for (const JsonData& entry : list.At("entries").Elements()) m_known.insert(entry.At("key").AsText());
    }

    /// Writes the catalogs of everything that was added. Call this at the end.
    void WriteCatalogs() {
        AddProfileViews();
        RemoveUnknownReferences();
        Write("settings.json", R"({"catalog":"catalog.json"})");
        Write("catalog.json", CatalogText(m_assets));
        if (!m_resources.empty()) Write("resources.json", CatalogText(m_resources));
        RemoveStaleFiles();
    }

private:
    /// Ships a file and adds it to a catalog. `source`: its path; `folder`: name of the folder that is
    /// shipped; `file`: the path inside this folder.
    void AddFile(const std::string& source, const std::string& folder, const std::string& file) {
        const std::string url = folder + "/" + file;
        std::string bytes = engine::files::Read(source);
        // Only scenes and templates can use parts. They're shipped with the parts' content.
        const bool mayUseParts = folder == "scenes" || file.ends_with(".prefab");
        if (mayUseParts) {
            bytes = m_parts.Expand(JsonData::Parse(bytes)).Write();
            m_files.insert(url);
            Write(url, bytes);
        } else {
            Copy(source, url);
        }
        AddEntry(folder, file, url, bytes);
    }

    /// Adds catalog entries for the windows of desktops and headsets. For the phone's
    /// "mobile/UI/Friends.prefab", these are "pc/UI/Friends.prefab" and "vr/UI/Friends.prefab". Each entry
    /// refers to the phone's file, unless there is a variant for the profile beside it, such as
    /// "Friends@headset.prefab".
    void AddProfileViews() {
        constexpr std::string_view PhoneFolder = "mobile";
        Entries views;
        for (const auto& [key, phoneView] : m_assets) {
            const fs::path path(key);
            const bool isWindow = path.parent_path() == "mobile/UI" && path.extension() == ".prefab";
            const bool isVariant = key.find('@') != key.npos;
            if (!isWindow || isVariant) continue;

            for (const auto& [folder, profile] : {std::pair{"pc", "@desktop"}, {"vr", "@headset"}}) {
                const auto variant = m_assets.find("mobile/UI/" + path.stem().string() + profile + ".prefab");
                const Entry& view = variant == m_assets.end() ? phoneView : variant->second;
                views.emplace(folder + key.substr(PhoneFolder.size()), view);
            }
        }
        m_assets.merge(views);
    }

    /// Removes references to assets that don't exist, and reports them. The materials of models may be
    /// missing, see CollectMaterials().
    void RemoveUnknownReferences() {
        for (auto& [key, entry] : m_assets) {
            std::vector<std::string> found;
            for (const std::string& needed : entry.deps) {
                const bool isKnown = m_assets.contains(needed) || m_known.contains(needed);
                if (isKnown)
                    found.push_back(needed);
                else if (entry.kind != "model")
                    std::fprintf(stderr,
                                 "content: \"%s\" refers to \"%s\", which isn't part of the content\n",
                                 key.c_str(), needed.c_str());
            }
            entry.deps = std::move(found);
        }
    }

    /// Adds a file to the catalog of its folder. Only scenes, resources and assets are in a catalog. `file`:
    /// path inside the folder; `bytes`: the file's content as it is shipped.
    void AddEntry(const std::string& folder, const std::string& file, const std::string& url,
                  const std::string& bytes) {
        const bool isScene = folder == "scenes", isResource = folder == "resources";
        const bool isInCatalog = isScene || isResource || folder == "assets";
        if (!isInCatalog) return;

        const fs::path path(file);
        const auto kind = Kinds.find(path.extension());
        if (kind == Kinds.end()) throw std::runtime_error("files of this type can't be added to the catalog");
        Entry entry{.kind = isScene ? "scene" : kind->second,
                    .url = url,
                    .sha256 = engine::ToHex(engine::Sha256(bytes)),
                    .size = bytes.size()};
        if (ReferringKinds.contains(entry.kind)) CollectReferences(JsonData::Parse(bytes), entry.deps);
        if (entry.kind == "model") CollectMaterials(bytes, entry.deps);

        // The client finds scenes by their name, resources by their path without suffix, and assets by their
        // path.
        std::string key = file;
        if (isScene) key = path.stem().string();
        if (isResource) key = fs::path(path).replace_extension().string();
        // Scenes are in the same catalog as assets.
        Entries& catalog = isResource ? m_resources : m_assets;
        const bool isNew = catalog.emplace(key, std::move(entry)).second;
        if (!isNew) throw std::runtime_error("another file has the same key");
    }

    /// Copies a file and its modification time. Skips files whose copy already has the same time and size, so
    /// that a build without changes writes nothing.
    void Copy(const std::string& source, const std::string& url) {
        m_files.insert(url);
        const fs::path target = m_target + "/" + url;
        const auto time = fs::last_write_time(source);
        std::error_code ignored;  // there may be no copy yet
        const bool hasSameTime = fs::last_write_time(target, ignored) == time;
        if (hasSameTime && fs::file_size(target) == fs::file_size(source)) return;

        engine::files::Write(target, engine::files::Read(source));
        fs::last_write_time(target, time);
    }

    static std::string CatalogText(const Entries& list) {
        JsonData text;
        text["format"] = 1;
        JsonData& entries = text["entries"] = JsonData::Array();
        for (const auto& [key, asset] : list) {
            JsonData& entry = entries.Add(JsonData::Object());
            entry["key"] = key;
            entry["kind"] = asset.kind;
            entry["url"] = asset.url;
            entry["size"] = asset.size;
            entry["sha256"] = asset.sha256;
            for (const std::string& needed : asset.deps) entry["deps"].Add(needed);
        }
        return text.Write();
    }

    /// Writes a file, unless it already has this content.
    void Write(const std::string& name, const std::string& text) {
        const std::string path = m_target + "/" + name;
        const bool isUpToDate = engine::files::Exists(path) && engine::files::Read(path) == text;
        if (!isUpToDate) engine::files::Write(path, text);
    }

    /// Removes files that an earlier run has shipped but this one hasn't. Keeps all other files, because
    /// other programs, such as the local server, write into this folder, too.
    void RemoveStaleFiles() {
        const std::string path = m_target + "/.shipped";
        const std::string shippedBefore = engine::files::Exists(path) ? engine::files::Read(path) : "";
        for (const std::string& url : engine::Split(shippedBefore, "\n")) {
            const bool isStale = !url.empty() && !m_files.contains(url);
            if (isStale) engine::files::Remove(m_target + "/" + url);
        }
        Write(".shipped", engine::Join({m_files.begin(), m_files.end()}, "\n"));
    }

    const std::string m_target;
    Parts m_parts;
    /// URLs of all shipped files.
    std::set<std::string> m_files;
    /// Keys of other catalogs, to which the shipped files may refer.
    std::set<std::string> m_known;
    /// The two catalogs. Scenes are among the assets.
    Entries m_assets, m_resources;
};

/// Ships `sources`: folders with content, and the catalogs to which it may refer.
void Ship(const std::string& target, std::span<char*> sources) {
    Shipment shipment(target);
    const auto isPartsFolder = [](const char* source) { return fs::path(source).filename() == "parts"; };

    // The parts come first, because scenes and templates use them.
    for (const char* source : sources) {
        if (isPartsFolder(source)) shipment.ReadParts(source);
    }
    for (const char* source : sources) {
        const bool isCatalog = fs::path(source).extension() == ".json";
        if (isCatalog)
            shipment.AddKnownKeys(source);
        else if (!isPartsFolder(source) && fs::exists(source))
            shipment.Add(source);
    }
    shipment.WriteCatalogs();
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 3) {
        std::fprintf(stderr, "usage: %s TARGET [CATALOG.json] FOLDER...\n", arguments[0]);
        return 2;
    }
    try {
        Ship(arguments[1], {arguments + 2, arguments + count});
    } catch (const std::exception& error) {
        std::fprintf(stderr, "content: %s\n", error.what());
        return 1;
    }
    return 0;
}
