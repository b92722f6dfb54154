#pragma once

#include <typeindex>

#include "client/config/ZData.h"
#include "client/core/AdaptorMgr.h"

namespace Telvo::Zuzi::QEL::Loading {
class LoadingPanel;
}

namespace Telvo::Zuzi::QEL::Loading::Adaptor {

/// What a session module may add to the loading screen of a scene switch. It registers one by this type in
/// AdaptorMgr; without one the screen shows what the session says.
class ILoadingServiceAdaptor : public MetaCore::Adaptor::IAdaptor {
public:
    /// The panel is new, open and ready: the adaptor may change it.
    virtual void OnOpenLoadingPanel(LoadingPanel& panel) = 0;
    /// The panel is gone, and the user can hear and walk again.
    virtual void OnCloseLoadingPanel() = 0;
    /// True when the adaptor has named the destination itself. Not asked in a headset.
    virtual bool CheckRefreshLoadingPanel(LoadingPanel& panel) = 0;
    /// A configuration table. The loading screen asks for Define::Loading::CarouseImageData; none leaves its
    /// pictures as they are.
    template <typename T>
    std::shared_ptr<T> GetConfig() {
        return std::dynamic_pointer_cast<T>(FindConfig(typeid(T)));
    }
    /// Progress jumps, and closing waits for nothing.
    virtual bool BanLerp() const = 0;
    /// For session modules among themselves.
    virtual bool BanAutoClose() const = 0;

protected:
    virtual std::shared_ptr<Config::Protocol::ZData> FindConfig(std::type_index type) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Loading::Adaptor
