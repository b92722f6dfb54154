#pragma once

#include "client/core/CoreEvent.h"
#include "client/core/Message.h"
#include "client/entrance/loading/CarouseImage.h"
#include "client/entrance/loading/ILoadingServiceAdaptor.h"

namespace Hotfix {

namespace Message = Telvo::Zuzi::QEL::MetaCore::Message;

/// Shows the loading screen while the user signs in to the world, and while a space loads. The screen shows
/// the name and pictures of the destination, and how many users are ahead in the queue.
///
///     m_screen->ShowWaiting();  // the destination isn't known yet
///     m_screen->ShowLoading();  // the server has let the local player into a space
///     m_screen->PostProgress(Message::SceneLoadingStatus::EndLoad, 1);
///     m_screen->Close();        // the player has arrived there
class LoadingScreen : public Telvo::Zuzi::QEL::Loading::Adaptor::ILoadingServiceAdaptor,
                      public std::enable_shared_from_this<LoadingScreen> {
public:
    /// Creates the object, and registers it as the adaptor that the client's loading screen calls.
    static std::shared_ptr<LoadingScreen> Make();

    /// Opens the loading screen while the destination isn't known yet. Does nothing if the user still sees a
    /// space, for example after a lost connection.
    void ShowWaiting();
    void ShowLoading();
    void PostProgress(Message::SceneLoadingStatus status, float progress);
    /// Asks the user whether to try again. Returns false if they choose the other button, whose text is
    /// `leave`. If the task is stopped, the dialog closes.
    engine::Task<bool> AskToTryAgain(std::string title, std::string text, std::string leave);
    void Close();
    /// Closes the loading screen because the user has signed out. The next ShowWaiting() opens it again.
    void CloseOnSignOut();

private:
    using LoadingPanel = Telvo::Zuzi::QEL::Loading::LoadingPanel;
    using ZData = Telvo::Zuzi::QEL::Config::Protocol::ZData;

    void OnOpenLoadingPanel(LoadingPanel& panel) override;
    void OnCloseLoadingPanel() override;
    bool CheckRefreshLoadingPanel(LoadingPanel& panel) override;
    bool BanLerp() const override;
    bool BanAutoClose() const override { return false; }
    std::shared_ptr<ZData> FindConfig(std::type_index type) override;

    void OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event);
    void PreloadPictures(uint64_t space);
    void Open(uint64_t space);
    void ShowDestinationName();

    engine::Ref<LoadingPanel> m_panel;
    /// Whether there is already a space behind the loading screen. If so, ShowWaiting() doesn't open the
    /// screen, so that the user still sees the space.
    bool m_hasSpaceBehind = false;
    /// False while a space loads, because it may have no ground yet. If the loading screen closes during that
    /// time, the player must not fall.
    bool m_hasGround = true;
    /// Id of the space to which the user is on the way; 0 if it isn't known yet.
    uint64_t m_destination = 0;
    /// Pictures of the destination. They stay loaded as long as they are in this list.
    Telvo::Zuzi::QEL::Loading::CarouseImage::Loads m_pictures;
};

}  // namespace Hotfix
