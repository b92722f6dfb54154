#pragma once

#include "client/entrance/checks/CheckPackageUpdate.h"
#include "session/SidePanel.h"
#include "session/SpacePanel.h"

namespace Hotfix {

/// The button at the top right of a space, with the list that it opens. Shows the announcements by itself
/// when there are new ones.
class Menu : public engine::Component {
public:
    /// What an entry of the list stands for. Closes the list in any case.
    void Choose(const std::string& entry);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Menu, (engine::Component), (), (), ())

private:
    /// Opens the list, or closes it.
    void Switch();

    void OpenFittingRoom();
    void OpenAssistant();
    void OpenVoiceSettings();
    void OpenGuide();
    void OpenNews();
    void LookForUpdate();
    void SignOut();
    void Quit();

    engine::Task<> TellNews();
    /// Something is open, or the user is on the way or in a theatre: no time for announcements.
    bool IsBusy() const;
    engine::Task<> Update();

    SpacePanel m_bar;
    /// Where the user arrived last.
    uint64_t m_space = 0;
    /// For new announcements, which happens once for each user.
    bool m_asked = false;
    /// The list is still loading.
    bool m_isOpening = false;
    engine::TaskHandle m_news, m_update;
};

/// The list itself. It also opens without the button, so it finds the menu on its own.
///
/// The panel that is open there goes to the other side meanwhile, so that users see themselves between the
/// two. A click elsewhere closes the list, and still reaches what is there. A headset's lasers meet a surface
/// around the list instead.
class SettingsPart : public engine::Component {
public:
    void Choose(const std::string& entry);

    void OnCreated() override;
    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(SettingsPart, (engine::Component), (Choose), (), ())

private:
    /// That panel as it was in the last frame: a click may have closed it.
    engine::Ref<SidePanel> m_beside;
    /// The last one that went.
    engine::Ref<SidePanel> m_moved;
    /// The click that opened the list is over.
    bool m_stands = false;
};

}  // namespace Hotfix
