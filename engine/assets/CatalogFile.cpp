#include "engine/assets/CatalogFile.h"

#include <algorithm>

#include "engine/base/JsonMapping.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"

namespace engine {

BOOST_DESCRIBE_STRUCT(CatalogEntry, (), (kind, url, size, sha256, deps))

namespace {

/// The only version of the file format that this client can read.
constexpr int KnownFormat = 1;

/// Returns whether `text` is a valid checksum. Other texts must be rejected, because the checksum is used as
/// a file name in the cache.
bool IsSha256(const std::string& text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

/// Converts an element of a catalog's "entries". Throws a JsonError if it's invalid.
CatalogEntry ReadEntry(const JsonData& data) {
    CatalogEntry entry = FromJson<CatalogEntry>(data);
    if (entry.kind.empty() || entry.url.empty()) throw JsonError("\"kind\" or \"url\" is missing");
    if (!entry.sha256.empty() && !IsSha256(entry.sha256))
        throw JsonError("sha256 must have 64 lower-case hexadecimal digits");
    return entry;
}

}  // namespace

bool CatalogEntry::HasRelativeUrl() const { return !url.starts_with('/') && url.find("://") == url.npos; }

std::shared_ptr<const CatalogFile> CatalogFile::Read(const std::string& path) {
    const JsonData data = JsonData::Parse(files::Read(path));
    if (data.At("format").AsInt() != KnownFormat)
        throw JsonError("this client doesn't know the format of the catalog");

    auto file = std::make_shared<CatalogFile>();
    file->m_path = path;
    for (const JsonData& entry : data.At("entries").Elements()) {
        const std::string key = entry.IsObject() ? entry.GetValue("key", "") : "";
        try {
            if (key.empty()) throw JsonError("\"key\" is missing");
            file->m_entries[key] = ReadEntry(entry);
        } catch (const JsonError& error) {
            LogError("{0}: \"{1}\": {2}", path, key, error.what());
        }
    }
    return file;
}

const CatalogEntry* CatalogFile::Find(const std::string& key) const {
    const auto found = m_entries.find(key);
    return found == m_entries.end() ? nullptr : &found->second;
}

std::vector<std::string> CatalogFile::KeysWithPrefix(std::string_view prefix) const {
    std::vector<std::string> keys;
    for (const auto& [key, entry] : m_entries) {
        if (key.starts_with(prefix)) keys.push_back(key);
    }
    std::sort(keys.begin(), keys.end());
    return keys;
}

}  // namespace engine
