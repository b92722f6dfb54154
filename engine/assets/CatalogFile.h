#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace engine {

/// Where a thing is and what it needs.
struct CatalogEntry {
    std::string kind;
    /// An address, an absolute path, or a path beside the catalog's file.
    std::string url;
    /// 0 and empty when the catalog doesn't say.
    uint64_t size = 0;
    std::string sha256;
    /// Keys of what is loaded before it.
    std::vector<std::string> deps;

    bool Relative() const;
};

/// The keys of one "catalog.json".
class CatalogFile {
public:
    /// Throws a FileError or a JsonError. A damaged entry is logged and left out.
    static std::shared_ptr<const CatalogFile> Read(const std::string& path);

    const std::string& Path() const { return m_path; }
    std::string Folder() const { return m_path.substr(0, m_path.rfind('/')); }
    const CatalogEntry* Find(const std::string& key) const;
    /// All keys that begin so, in order.
    std::vector<std::string> KeysBelow(std::string_view start) const;

private:
    std::string m_path;
    std::unordered_map<std::string, CatalogEntry> m_entries;
};

}  // namespace engine
