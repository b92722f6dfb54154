#include "outside/publish/Publish.h"

#include <algorithm>
#include <ctime>
#include <fstream>
#include <map>
#include <nlohmann/json.hpp>
#include <set>
#include <stdexcept>

#include "outside/server/Encoding.h"

namespace outside {

namespace {

namespace fs = std::filesystem;
using Json = nlohmann::ordered_json;

std::string Read(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) throw std::runtime_error("Can't read " + path.string());
    return {std::istreambuf_iterator<char>(file), {}};
}

/// Writes a file in one step: first writes its content to another file, and then renames that file.
void Write(const fs::path& path, const std::string& bytes) {
    fs::create_directories(path.parent_path());
    const fs::path newFile = path.string() + ".new";
    std::ofstream file(newFile, std::ios::binary);
    if (!file.write(bytes.data(), static_cast<std::streamsize>(bytes.size())).flush())
        throw std::runtime_error("Can't write " + path.string());
    file.close();
    fs::rename(newFile, path);
}

/// Returns a newer version than `version`. Its last number is the time in minutes, so that it's also newer
/// than versions from other build folders. Clients may have one of those, and only accept a newer one.
std::string NextVersion(const std::string& version) {
    const size_t lastNumber = version.rfind('.') + 1;
    const long following = std::stol(version.substr(lastNumber)) + 1;
    const long minutes = std::time(nullptr) / 60;
    return version.substr(0, lastNumber) + std::to_string(std::max(minutes, following));
}

/// Writes the files of a package one by one, and the list of them at the end.
class Package {
public:
    explicit Package(fs::path folder) : m_folder(std::move(folder)) {}

    /// Adds a file. If it exists with another content, WriteList() replaces it.
    void Add(const std::string& path, const std::string& bytes) {
        if (!fs::exists(m_folder / path))
            Write(m_folder / path, bytes);
        else if (Read(m_folder / path) != bytes)
            m_replaced[path] = bytes;
        m_contents.push_back({{"path", path}, {"md5", Md5(bytes)}, {"size", bytes.size()}});
    }
    /// Adds a file as a bundle, whose name contains a checksum. Returns this name.
    std::string AddBundle(const std::string& path, const std::string& bytes) {
        const fs::path name(path);
        const std::string hashed =
            (name.parent_path() / (name.stem().string() + "_" + Md5(bytes) + ".bundle")).generic_string();
        Add(hashed, bytes);
        return hashed;
    }
    /// Writes the list of all added files. If `version` is empty, takes the next version number, or writes
    /// nothing if the list is the same as before.
    void WriteList(std::string version) {
        // Replace changed files as late as possible: until the new list is written, clients check them
        // against the checksums of the old one.
        for (const auto& [name, bytes] : m_replaced) Write(m_folder / name, bytes);

        const fs::path path = m_folder / "version_config.json";
        if (version.empty()) {
            const Json last = fs::exists(path) ? Json::parse(Read(path)) : Json::object();
            if (last.value("contents", Json()) == m_contents) return;
            version = NextVersion(last.value("version_num", "1.0.0.0"));
        }
        Write(path, Json{{"version_num", version}, {"contents", m_contents}}.dump());
    }

private:
    const fs::path m_folder;
    /// The version list's entries for the files that were added.
    Json m_contents = Json::array();
    /// New contents of changed files, by path.
    std::map<std::string, std::string> m_replaced;
};

/// Returns the paths of all files below a folder, in alphabetical order. Leaves out files whose names begin
/// with a dot.
std::set<std::string> FilesBelow(const fs::path& folder) {
    std::set<std::string> paths;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        const bool isHidden = entry.path().filename().string().starts_with('.');
        if (entry.is_regular_file() && !isHidden)
            paths.insert(entry.path().lexically_relative(folder).generic_string());
    }
    return paths;
}

}  // namespace

void Publish(const fs::path& source, const fs::path& target, const std::string& version) {
    Package package(target);
    Json catalog = Json::object();
    if (fs::exists(source / "catalog.json")) catalog = Json::parse(Read(source / "catalog.json"));

    // New values for the catalog's entries, by the file's path in `source`. They are null until the file has
    // been added to the package, and stay so if there is no such file.
    std::map<std::string, Json> newValues;
    for (const Json& entry : catalog.value("entries", Json::array()))
        newValues.emplace(entry.at("url").get<std::string>(), nullptr);

    for (const std::string& path : FilesBelow(source)) {
        // These two files are written at the end.
        if (path == "catalog.json" || path == "version_config.json") continue;
        const std::string bytes = Read(source / path);
        const bool isBundle = newValues.contains(path) || path.ends_with(".bundle");
        if (isBundle)
            newValues[path] = {
                {"url", package.AddBundle(path, bytes)}, {"size", bytes.size()}, {"sha256", Sha256(bytes)}};
        else
            package.Add(path, bytes);
    }

    if (!catalog.empty()) {
        for (Json& entry : catalog["entries"]) {
            // Leave entries without a file as they are: their content is at a web address, or shipped with
            // the client.
            const Json& values = newValues[entry.at("url").get<std::string>()];
            if (!values.empty()) entry.update(values);
        }
        package.Add("catalog.json", catalog.dump());
    }
    package.WriteList(version);
}

}  // namespace outside
