#pragma once

#include "client/core/CoreEvent.h"
#include "client/core/Message.h"
#include "client/entrance/loading/CarouseImage.h"
#include "client/entrance/loading/ILoadingServiceAdaptor.h"

namespace Hotfix {

namespace Message = Telvo::Zuzi::QEL::MetaCore::Message;

/// The loading screen on the way into the world and from space to space: says how many are ahead in the
/// queue, names the place, and picks its pictures.
///
///     m_screen->Wait();       // for the world
///     m_screen->BeginLoad();  // of the space that the server let the own player into
///     m_screen->Tell(Message::SceneLoadingStatus::EndLoad, 1);
///     m_screen->Close();      // and here it is
class Loading : public Telvo::Zuzi::QEL::Loading::Adaptor::ILoadingServiceAdaptor,
                public std::enable_shared_from_this<Loading> {
public:
    /// Also registers it.
    static std::shared_ptr<Loading> Make();

    /// Until it is known where the user goes. Who stands in a space keeps seeing it.
    void Wait();
    void BeginLoad();
    void Tell(Message::SceneLoadingStatus status, float progress);
    /// True when the user wants to try again, false when they prefer to `leave`. The question goes with the
    /// task.
    engine::Task<bool> AskToTryAgain(std::string title, std::string text, std::string leave);
    void Close();
    /// The user has left the world: there is nothing to wait for.
    void Abandon();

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
    /// Fetches the pictures for the way there, so that they come with the screen.
    void Expect(uint64_t space);
    void Open(uint64_t space);
    /// The place, and what is being waited for there.
    void Name();

    engine::Ref<LoadingPanel> m_panel;
    /// A space can be seen behind the screen.
    bool m_arrived = false;
    /// Without ground nobody may fall.
    bool m_hasGround = true;
    uint64_t m_space = 0;
    Telvo::Zuzi::QEL::Loading::CarouseImage::Loads m_pictures;
};

}  // namespace Hotfix
