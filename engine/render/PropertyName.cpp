#include "engine/render/PropertyName.h"

#include <deque>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

namespace engine {

namespace {

/// `texts`: the text of each id. A deque, because it never moves them: the keys of `ids` refer to them.
struct Names {
    std::shared_mutex mutex;
    std::deque<std::string> texts{""};
    std::unordered_map<std::string_view, int> ids{{"", 0}};
};

Names& AllNames() {
    static Names& names = *new Names;
    return names;
}

}  // namespace

/// Looks up the name's id. A new name gets the next one.
PropertyName::PropertyName(std::string_view name) {
    Names& names = AllNames();
    // Most names are known already. Several threads can look them up at the same time.
    {
        std::shared_lock lock(names.mutex);
        const auto found = names.ids.find(name);
        if (found != names.ids.end()) {
            m_id = found->second;
            return;
        }
    }

    // Search again, since another thread may have added the name between the two locks.
    std::unique_lock lock(names.mutex);
    const auto found = names.ids.find(name);
    if (found != names.ids.end()) {
        m_id = found->second;
        return;
    }

    m_id = static_cast<int>(names.texts.size());
    const std::string& text = names.texts.emplace_back(name);
    names.ids.emplace(text, m_id);
}

const std::string& PropertyName::Text() const {
    Names& names = AllNames();
    std::shared_lock lock(names.mutex);
    return names.texts[static_cast<size_t>(m_id)];
}

}  // namespace engine
