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
    {".prefab", "template"},   {".json", "json"},      {".txt", "text"},      {".csv", "text"},
    {".bytes", "text"},        {".png", "texture"},    {".jpg", "texture"},   {".jpeg", "texture"},
    {".mat", "material"},      {".shader", "shader"},  {".glb", "model"},     {".wav", "sound"},
    {".spriteatlas", "atlas"}, {".asset", "pipeline"}, {".anim", "animation"},
    {".animset", "animationset"}};
/// Kinds of files that are JSON and may refer to other files, as {"asset": key}.
const std::set<std::string> ReferringKinds = {"template", "scene", "material", "atlas", "pipeline"};

struct Entry {
    std::string kind, url, sha256;
    uint64_t size = 0;
    std::vector<std::string> deps;
};
using Entries = std::map<std::string, Entry>;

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

class Shipment {
public:
    explicit Shipment(std::string target) : m_target(std::move(target)) {}

    void Add(const std::string& folder) {
        const std::string part = fs::path(folder).filename();
        for (const std::string& file : engine::files::List(folder)) {
            if (file.starts_with(".") || file.find("/.") != file.npos) continue;
            const std::string source = folder + "/" + file, url = part + "/" + file;
            try {
                std::string bytes = engine::files::Read(source);
                if (part == "scenes" || file.ends_with(".prefab")) {
                    bytes = m_parts.Expand(JsonData::Parse(bytes)).Write();
                    m_files.insert(url);
                    Write(url, bytes);
                } else {
                    Copy(source, url);
                }
                AddEntry(part, file, url, bytes);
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

    void WriteCatalogs() {
        AddProfileViews();
        for (auto& [key, thing] : m_assets) {
            std::erase_if(thing.deps, [&, &key = key](const std::string& needed) {
                const bool unknown = !m_assets.contains(needed) && !m_known.contains(needed);
                if (unknown && thing.kind != "model")
                    std::fprintf(stderr,
                                 "content: \"%s\" refers to \"%s\", which isn't part of the content\n",
                                 key.c_str(), needed.c_str());
                return unknown;
            });
        }
        Write("settings.json", R"({"catalog":"catalog.json"})");
        Write("catalog.json", CatalogText(m_assets));
        if (!m_resources.empty()) Write("resources.json", CatalogText(m_resources));
        RemoveStaleFiles();
    }

private:
    /// Adds catalog entries for the windows of desktops and headsets. For the phone's
    /// "mobile/UI/Friends.prefab", these are "pc/UI/Friends.prefab" and "vr/UI/Friends.prefab". Each entry
    /// refers to the phone's file, unless there is a variant for the profile beside it, such as
    /// "Friends@headset.prefab".
    void AddProfileViews() {
        Entries views;
        for (const auto& [key, thing] : m_assets) {
            const fs::path path(key);
            if (path.parent_path() != "mobile/UI" || path.extension() != ".prefab" ||
                key.find('@') != key.npos)
                continue;
            for (const auto& [folder, profile] : {std::pair{"pc", "@desktop"}, {"vr", "@headset"}}) {
                const auto own = m_assets.find("mobile/UI/" + path.stem().string() + profile + ".prefab");
                views.emplace(folder + key.substr(6), own == m_assets.end() ? thing : own->second);
            }
        }
        m_assets.merge(views);
    }

    void AddEntry(const std::string& part, const std::string& file, const std::string& url,
                  const std::string& bytes) {
        const bool scene = part == "scenes", resource = part == "resources";
        if (!scene && !resource && part != "assets") return;
        const fs::path path(file);
        const auto kind = Kinds.find(path.extension());
        if (kind == Kinds.end()) throw std::runtime_error("files of this type can't be added to the catalog");
        Entry asset{scene ? "scene" : kind->second, url, engine::ToHex(engine::Sha256(bytes)), bytes.size()};
        if (ReferringKinds.contains(asset.kind)) CollectReferences(JsonData::Parse(bytes), asset.deps);
        if (asset.kind == "model") CollectMaterials(bytes, asset.deps);
        const std::string key = scene      ? path.stem().string()
                                : resource ? fs::path(path).replace_extension().string()
                                           : file;
        if (!(resource ? m_resources : m_assets).emplace(key, std::move(asset)).second) {
            throw std::runtime_error("another file has the same key");
        }
    }

    /// Copies a file and its modification time. Skips files whose copy already has the same time and size, so
    /// that a build without changes writes nothing.
    void Copy(const std::string& source, const std::string& url) {
        m_files.insert(url);
        const fs::path target = m_target + "/" + url;
        const auto time = fs::last_write_time(source);
        std::error_code absent;
        if (fs::last_write_time(target, absent) == time && fs::file_size(target) == fs::file_size(source))
            return;
        engine::files::Write(target, engine::files::Read(source));
        fs::last_write_time(target, time);
    }

    static std::string CatalogText(const Entries& list) {
        JsonData text;
        text["format"] = 1;
        JsonData& entries = text["entries"] = JsonData::Array();
        for (const auto& [key, thing] : list) {
            JsonData& entry = entries.Add(JsonData::Object());
            entry["key"] = key;
            entry["kind"] = thing.kind;
            entry["url"] = thing.url;
            entry["size"] = thing.size;
            entry["sha256"] = thing.sha256;
            for (const std::string& needed : thing.deps) entry["deps"].Add(needed);
        }
        return text.Write();
    }

    void Write(const std::string& name, const std::string& text) {
        const std::string path = m_target + "/" + name;
        if (!engine::files::Exists(path) || engine::files::Read(path) != text)
            engine::files::Write(path, text);
    }

    /// Removes files that an earlier run has shipped but this one hasn't. Keeps all other files, because
    /// other programs, such as the local server, write into this folder, too.
    void RemoveStaleFiles() {
        const std::string path = m_target + "/.shipped";
        const std::string before = engine::files::Exists(path) ? engine::files::Read(path) : "";
        for (const std::string& url : engine::Split(before, "\n")) {
            if (!url.empty() && !m_files.contains(url)) engine::files::Remove(m_target + "/" + url);
        }
        Write(".shipped", engine::Join({m_files.begin(), m_files.end()}, "\n"));
    }

    const std::string m_target;
    Parts m_parts;
    std::set<std::string> m_files, m_known;
    Entries m_assets, m_resources;
};

}  // namespace

int main(int count, char** arguments) {
    if (count < 3) {
        std::fprintf(stderr, "usage: %s TARGET [CATALOG.json] FOLDER...\n", arguments[0]);
        return 2;
    }
    try {
        Shipment shipment(arguments[1]);
        const std::span folders(arguments + 2, arguments + count);
        const auto isParts = [](const char* folder) { return fs::path(folder).filename() == "parts"; };
        for (const char* folder : folders) {
            if (isParts(folder)) shipment.ReadParts(folder);
        }
        for (const char* folder : folders) {
            if (fs::path(folder).extension() == ".json")
                shipment.AddKnownKeys(folder);
            else if (!isParts(folder) && fs::exists(folder))
                shipment.Add(folder);
        }
        shipment.WriteCatalogs();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "content: %s\n", error.what());
        return 1;
    }
    return 0;
}
