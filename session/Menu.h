#pragma once

#include "client/entrance/checks/CheckPackageUpdate.h"
#include "session/SidePanel.h"
#include "session/SpacePanel.h"

namespace Hotfix {

/// The menu button, and the actions behind the entries of its list. Also opens the window with the
/// announcements when there are new ones.
class Menu : public engine::Component {
public:
    /// Runs the action of a menu entry, for example "quit". Does nothing if `entry` is empty.
    void Choose(const std::string& entry);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Menu, (engine::Component), (), (), ())

private:
    void OnSpaceEntered();
    void ShowAnnouncementsOnce();
    void ToggleList();

    void OpenFittingRoom();
    void OpenAssistant();
    void OpenVoiceSettings();
    void OpenGuide();
    void OpenAnnouncements();
    void LookForUpdate();
    void SignOut();
    void Quit();

    engine::Task<> ShowUnseenAnnouncements();
    bool IsUserBusy() const;
    engine::Task<> CheckForUpdate();

    SpacePanel m_bar;
    /// Id of the space that the user has entered last.
    uint64_t m_space = 0;
    /// Whether the announcements have been requested. That happens only once after each sign-in.
    bool m_hasRequestedAnnouncements = false;
    /// Whether the menu's list is still loading.
    bool m_isListLoading = false;
    engine::TaskHandle m_announcementsTask, m_updateCheck;
};

/// The list that the menu button opens. Other code can also open it without the button, so the list finds the
/// Menu component by itself.
///
/// While the list is open, an open side panel moves to the left of the screen, so that the local player is
/// visible between the two. A click outside the list closes it, and still reaches the object that was
/// clicked. In a headset, an invisible button around the list closes it instead.
class SettingsPart : public engine::Component {
public:
    void Choose(const std::string& entry);

    void OnCreated() override;
    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(SettingsPart, (engine::Component), (Choose), (), ())

private:
    /// The side panel that was open in the last frame. A click on this panel doesn't close the menu's list,
    /// even if the same click has closed the panel.
    engine::Ref<SidePanel> m_panelInLastFrame;
    /// The last side panel that was moved to the left to make room for the menu's list. It moves back when
    /// the list closes.
    engine::Ref<SidePanel> m_movedPanel;
    /// Whether the menu's list has just opened. Clicks are ignored in its first frame, because the click that
    /// has opened the list must not close it.
    bool m_isFirstFrame = true;
};

}  // namespace Hotfix
