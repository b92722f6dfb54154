#pragma once

#include <algorithm>
#include <vector>

#include "engine/scene/Payload.h"

namespace Telvo::Zuzi::QEL::UI {

/// The entries that a list shows, whatever they are.
class DataProvider {
public:
    virtual ~DataProvider() = default;
    virtual int Count() const = 0;
    /// Empty for an entry that is none.
    virtual engine::Payload At(int index) const = 0;
    /// -1 when it isn't there.
    virtual int IndexOf(const engine::Payload& entry) const = 0;
};

/// Entries of one kind, usually records in a std::shared_ptr.
///
/// The list and whoever fills it share one; after a change the list wants its RefreshDataProvider().
template <typename T>
class DataList : public DataProvider {
public:
    std::vector<T> entries;

    int Count() const override { return static_cast<int>(entries.size()); }
    engine::Payload At(int index) const override {
        const T& entry = entries[static_cast<size_t>(index)];
        if constexpr (requires { typename T::element_type; })
            if (!entry) return {};
        return entry;
    }
    int IndexOf(const engine::Payload& entry) const override {
        const auto wanted = entry.Get<T>();
        const auto found = wanted ? std::find(entries.begin(), entries.end(), *wanted) : entries.end();
        return found == entries.end() ? -1 : static_cast<int>(found - entries.begin());
    }
};

}  // namespace Telvo::Zuzi::QEL::UI
