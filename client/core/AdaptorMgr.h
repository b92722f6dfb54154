#pragma once

#include <memory>
#include <typeindex>
#include <unordered_map>

#include "client/core/Singleton.h"

namespace Telvo::Zuzi::QEL::MetaCore::Adaptor {

/// The base of what a host application may plug into the core.
class IAdaptor {
public:
    virtual ~IAdaptor() = default;
};

/// The host application's adaptors by the interface that they serve. Main thread only.
///
///     AdaptorMgr::Inst().Register(typeid(ILoadingServiceAdaptor), std::make_shared<Pictures>());
///     if (const auto adaptor = AdaptorMgr::Inst().Get<ILoadingServiceAdaptor>()) ...
class AdaptorMgr : public Singleton<AdaptorMgr> {
public:
    /// Replaces an earlier one.
    void Register(std::type_index type, std::shared_ptr<IAdaptor> adaptor) {
        typeAdaptors[type] = std::move(adaptor);
    }
    void UnRegister(std::type_index type) { typeAdaptors.erase(type); }

    /// None when there is none, or it doesn't serve that interface.
    template <typename T>
    std::shared_ptr<T> Get() const {
        const auto found = typeAdaptors.find(typeid(T));
        return found == typeAdaptors.end() ? nullptr : std::dynamic_pointer_cast<T>(found->second);
    }

private:
    std::unordered_map<std::type_index, std::shared_ptr<IAdaptor>> typeAdaptors;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore::Adaptor
