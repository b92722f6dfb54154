#pragma once

#include <memory>
#include <typeindex>
#include <unordered_map>

#include "client/core/Singleton.h"

namespace Telvo::Zuzi::QEL::MetaCore::Adaptor {

/// Base class of adaptors, with which the downloaded session module customises parts of the client, for
/// example the loading screen.
class IAdaptor {
public:
    virtual ~IAdaptor() = default;
};

/// The adaptors that the downloaded session module has registered, one for each interface. Main thread only.
///
///     AdaptorMgr::Inst().Register(typeid(ILoadingServiceAdaptor), std::make_shared<Pictures>());
///     if (const auto adaptor = AdaptorMgr::Inst().Get<ILoadingServiceAdaptor>()) ...
class AdaptorMgr : public Singleton<AdaptorMgr> {
public:
    /// Registers the adaptor for the interface `type`. Replaces the previous one, if any.
    void Register(std::type_index type, std::shared_ptr<IAdaptor> adaptor) {
        typeAdaptors[type] = std::move(adaptor);
    }
    void UnRegister(std::type_index type) { typeAdaptors.erase(type); }

    /// Returns the adaptor for the interface T. Null if none is registered, or if it doesn't implement T.
    template <typename T>
    std::shared_ptr<T> Get() const {
        const auto found = typeAdaptors.find(typeid(T));
        return found == typeAdaptors.end() ? nullptr : std::dynamic_pointer_cast<T>(found->second);
    }

private:
    std::unordered_map<std::type_index, std::shared_ptr<IAdaptor>> typeAdaptors;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore::Adaptor
