#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace engine {

/// An asset in a catalog: where its file is, and what it needs.
struct CatalogEntry {
    std::string kind;
    /// An address, an absolute path, or a path relative to the catalog file's folder.
    std::string url;
    /// `size`: the file's size in bytes, or 0 if the catalog doesn't give it. `sha256`: the file's checksum,
    /// or empty.
    uint64_t size = 0;
    std::string sha256;
    /// Keys of the assets that this one needs. They are loaded first.
    std::vector<std::string> deps;

    bool HasRelativeUrl() const;
};

/// The entries of a "catalog.json", by key.
class CatalogFile {
public:
    /// Reads a catalog file. Throws a FileError or a JsonError. Invalid entries are logged and left out.
    static std::shared_ptr<const CatalogFile> Read(const std::string& path);

    const std::string& Path() const { return m_path; }
    std::string Folder() const { return m_path.substr(0, m_path.rfind('/')); }
    const CatalogEntry* Find(const std::string& key) const;
    /// Returns all keys that begin with `prefix`, sorted.
    std::vector<std::string> KeysWithPrefix(std::string_view prefix) const;

private:
    std::string m_path;
    std::unordered_map<std::string, CatalogEntry> m_entries;
};

}  // namespace engine
