#include "engine/assets/AssetKinds.h"

#include <deque>
#include <map>

namespace engine {

namespace {

/// Returns the entries of each kind, in the order in which they were registered. Jobs keep pointers to the
/// entries. So a deque holds them, which never moves them, and nothing here is ever destroyed.
std::map<std::string, std::deque<AssetKinds::Entry>>& Kinds() {
    static auto& kinds = *new std::map<std::string, std::deque<AssetKinds::Entry>>;
    return kinds;
}

}  // namespace

std::string_view TextFile::Text() const {
    constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";
    const std::string_view text = bytes;
    return text.starts_with(ByteOrderMark) ? text.substr(ByteOrderMark.size()) : text;
}

void AssetKinds::Add(const std::string& kind, Entry entry) {
    if (!Find(kind, entry.type)) Kinds()[kind].push_back(std::move(entry));
}

const AssetKinds::Entry* AssetKinds::Find(const std::string& kind, std::type_index type) {
    for (const Entry& entry : Kinds()[kind]) {
        if (entry.type == type) return &entry;
    }
    return nullptr;
}

const AssetKinds::Entry* AssetKinds::FindFirst(const std::string& kind) {
    const auto& entries = Kinds()[kind];
    return entries.empty() ? nullptr : &entries.front();
}

}  // namespace engine
