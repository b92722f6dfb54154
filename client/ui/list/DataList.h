#pragma once

#include <algorithm>
#include <vector>

#include "engine/scene/Payload.h"

namespace Telvo::Zuzi::QEL::UI {

/// Interface to the entries of a list. They can be of any type.
class DataProvider {
public:
    virtual ~DataProvider() = default;
    virtual int Count() const = 0;
    /// Returns an entry; an empty payload if the entry is a null pointer.
    virtual engine::Payload At(int index) const = 0;
    /// Returns the entry's index; -1 if the list doesn't contain it.
    virtual int IndexOf(const engine::Payload& entry) const = 0;
};

/// The entries of a list, in a vector. Usually, T is a std::shared_ptr to the data of an entry.
///
/// The code that fills the list shares this object with the DynamicInfinityListRenderer that shows it. After
/// changing `entries`, call the renderer's RefreshDataProvider().
template <typename T>
class DataList : public DataProvider {
public:
    std::vector<T> entries;

    int Count() const override { return static_cast<int>(entries.size()); }
    engine::Payload At(int index) const override {
        const T& entry = entries[static_cast<size_t>(index)];
        // Return an empty payload for a null pointer, because item views ignore that. Only smart pointers
        // have an `element_type`.
        constexpr bool IsPointer = requires { typename T::element_type; };
        if constexpr (IsPointer)
            if (!entry) return {};
        return entry;
    }
    int IndexOf(const engine::Payload& entry) const override {
        // Empty if `entry` is of another type than T.
        const auto wanted = entry.Get<T>();
        const auto found = wanted ? std::find(entries.begin(), entries.end(), *wanted) : entries.end();
        return found == entries.end() ? -1 : static_cast<int>(found - entries.begin());
    }
};

}  // namespace Telvo::Zuzi::QEL::UI
