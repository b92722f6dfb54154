#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

namespace Telvo::Zuzi::QEL::MetaCore {

/// Key of a template for networked objects: its id on the server, and the skin (0 for the default one).
struct PoolKey {
    uint64_t staticID = 0;
    int32_t skinID = 0;

    bool operator==(const PoolKey&) const = default;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore

template <>
struct std::hash<Telvo::Zuzi::QEL::MetaCore::PoolKey> {
    /// Shifts the template's id by a number of bits that depends on the skin.
    size_t operator()(const Telvo::Zuzi::QEL::MetaCore::PoolKey& key) const {
        return static_cast<uint32_t>(key.staticID) << ((static_cast<uint32_t>(key.skinID) + 3) % 32) << 5;
    }
};
