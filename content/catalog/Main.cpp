// Ships content: copies its folders into the build and writes the lists by which the client finds things. See
// content/README.md for what each folder means.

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

/// What a file of the folders "assets" and "resources" is, by its suffix.
const std::map<std::string, std::string> Kinds = {
    {".prefab", "template"},   {".json", "json"},      {".txt", "text"},      {".csv", "text"},
    {".bytes", "text"},        {".png", "texture"},    {".jpg", "texture"},   {".jpeg", "texture"},
    {".mat", "material"},      {".shader", "shader"},  {".glb", "model"},     {".wav", "sound"},
    {".spriteatlas", "atlas"}, {".asset", "pipeline"}, {".anim", "animation"},
    {".animset", "animationset"}};
/// These hold JSON, which may name other things as {"asset": key}.
const std::set<std::string> Naming = {"template", "scene", "material", "atlas", "pipeline"};

struct Thing {
    std::string kind, url, sha256;
    uint64_t size = 0;
    std::vector<std::string> deps;
};
using List = std::map<std::string, Thing>;

void CollectNamed(const JsonData& data, std::vector<std::string>& keys) {
    for (const auto& [name, value] : data.Members()) {
        if (name == "asset" && value.IsString())
            keys.push_back(value.AsText());
        else
            CollectNamed(value, keys);
    }
    for (const JsonData& element : data.Elements()) CollectNamed(element, keys);
}

/// Materials that a model wears where they are shipped; see engine/render/model/Model.h.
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
                Enter(part, file, url, bytes);
            } catch (const std::exception& error) {
                throw std::runtime_error(source + ": " + error.what());
            }
        }
    }

    /// What scenes and templates are made from; not shipped itself.
    void AddParts(const std::string& folder) {
        for (const std::string& file : engine::files::List(folder)) {
            if (fs::path(file).extension() != ".json") continue;
            try {
                m_parts.Add(fs::path(file).stem(), engine::files::Read(folder + "/" + file));
            } catch (const std::exception& error) {
                throw std::runtime_error(folder + "/" + file + ": " + error.what());
            }
        }
    }

    /// Another catalog whose things may be named too.
    void AddKnown(const std::string& catalog) {
        const JsonData list = JsonData::Parse(engine::files::Read(catalog));
        for (const JsonData& entry : list.At("entries").Elements()) m_known.insert(entry.At("key").AsText());
    }

    void Finish() {
        ListViews();
        for (auto& [key, thing] : m_assets) {
            std::erase_if(thing.deps, [&, &key = key](const std::string& needed) {
                const bool unknown = !m_assets.contains(needed) && !m_known.contains(needed);
                if (unknown && thing.kind != "model")
                    std::fprintf(stderr, "content: \"%s\" names \"%s\", which isn't shipped\n", key.c_str(),
                                 needed.c_str());
                return unknown;
            });
        }
        Write("settings.json", R"({"catalog":"catalog.json"})");
        Write("catalog.json", ListText(m_assets));
        if (!m_resources.empty()) Write("resources.json", ListText(m_resources));
        RemoveOld();
    }

private:
    /// Each view of spaces for each profile: windows open under "pc/" and "vr/" what phones have under
    /// "mobile/", or a form of its own that lies beside it, as "Friends@headset.prefab".
    void ListViews() {
        List views;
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

    void Enter(const std::string& part, const std::string& file, const std::string& url,
               const std::string& bytes) {
        const bool scene = part == "scenes", resource = part == "resources";
        if (!scene && !resource && part != "assets") return;
        const fs::path path(file);
        const auto kind = Kinds.find(path.extension());
        if (kind == Kinds.end()) throw std::runtime_error("this kind of file has no place in the catalog");
        Thing thing{scene ? "scene" : kind->second, url, engine::ToHex(engine::Sha256(bytes)), bytes.size()};
        if (Naming.contains(thing.kind)) CollectNamed(JsonData::Parse(bytes), thing.deps);
        if (thing.kind == "model") CollectMaterials(bytes, thing.deps);
        const std::string key = scene      ? path.stem().string()
                                : resource ? fs::path(path).replace_extension().string()
                                           : file;
        if (!(resource ? m_resources : m_assets).emplace(key, std::move(thing)).second) {
            throw std::runtime_error("another file has the same key");
        }
    }

    /// Untouched files keep their time, so that a build without changes writes nothing.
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

    static std::string ListText(const List& list) {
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

    /// Only what an earlier shipment brought: the folder also holds what `run` writes.
    void RemoveOld() {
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
    List m_assets, m_resources;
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
            if (isParts(folder)) shipment.AddParts(folder);
        }
        for (const char* folder : folders) {
            if (fs::path(folder).extension() == ".json")
                shipment.AddKnown(folder);
            else if (!isParts(folder) && fs::exists(folder))
                shipment.Add(folder);
        }
        shipment.Finish();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "content: %s\n", error.what());
        return 1;
    }
    return 0;
}
