#pragma once

#include <typeindex>

#include "client/config/ZData.h"
#include "client/core/AdaptorMgr.h"

namespace Telvo::Zuzi::QEL::Loading {
class LoadingPanel;
}

namespace Telvo::Zuzi::QEL::Loading::Adaptor {

/// Lets a downloaded module customise the loading screen of a scene switch. The module registers its adaptor
/// in AdaptorMgr as an ILoadingServiceAdaptor. Without an adaptor, the screen shows the name of the user's
/// current space.
class ILoadingServiceAdaptor : public MetaCore::Adaptor::IAdaptor {
public:
    /// Called when a new panel has opened. The adaptor may change the panel here.
    virtual void OnOpenLoadingPanel(LoadingPanel& panel) = 0;
    /// Called after the panel has closed. The sound is fading in at that time, and gravity acts on the player
    /// again. Half a second later, the user can walk with the keyboard.
    virtual void OnCloseLoadingPanel() = 0;
    /// Called when the loading screen opens or starts again, except in a headset. May show the destination on
    /// `panel` in its own way, and has to return true in that case. If it returns false, the loading screen
    /// shows the destination.
    virtual bool CheckRefreshLoadingPanel(LoadingPanel& panel) = 0;
    /// Returns the configuration table of type T, or null. The loading screen asks for
    /// Define::Loading::CarouseImageData. If that is null, the screen keeps its current pictures.
    template <typename T>
    std::shared_ptr<T> GetConfig() {
        return std::dynamic_pointer_cast<T>(FindConfig(typeid(T)));
    }
    /// Returns whether animations are turned off. The progress bar then jumps to its new values, and the
    /// screen closes without delay.
    virtual bool BanLerp() const = 0;
    /// Returns a value for downloaded modules, which can read it with SceneLoadingManager::BanAutoClose().
    /// The client ignores it.
    virtual bool BanAutoClose() const = 0;

protected:
    virtual std::shared_ptr<Config::Protocol::ZData> FindConfig(std::type_index type) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Loading::Adaptor
