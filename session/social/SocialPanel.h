#pragma once

#include "engine/ui/widgets/Toggle.h"
#include "session/social/FriendPage.h"
#include "session/social/FriendsPage.h"
#include "session/social/TalkPage.h"
#include "session/social/TalksPage.h"

namespace Hotfix {

/// The panel at the side with all chats and friends. Shows one page at a time.
class SocialPanel : public engine::Component {
public:
    /// The page with the tabs for chats and friends.
    engine::Ref<engine::SceneObject> home;
    engine::Ref<engine::ui::Toggle> talksTab, friendsTab;
    engine::Ref<engine::SceneObject> talksDot, friendsDot;
    engine::Ref<TalksPage> talks;
    engine::Ref<FriendsPage> friends;
    // The pages of a single chat and of a single friend, which open from the lists.
    engine::Ref<TalkPage> talk;
    engine::Ref<FriendPage> person;

    /// Returns the panel, or null while it's closed.
    static engine::Maybe<SocialPanel> Find();
    /// Opens the panel with the friends tab if friend requests are waiting and no message is unread, else
    /// with the tab for chats.
    static void Open();
    static void OpenTalk(uint64_t playerId, const std::string& name);
    void Close();

    void ShowTalk(const Partner& partner, const std::string& name);
    void ShowFriend(uint64_t playerId);
    /// Goes back to the chats or the friends, whichever tab was open last.
    void Back();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(SocialPanel, (engine::Component),
                         (home, talksTab, friendsTab, talksDot, friendsDot, talks, friends, talk, person,
                          Close, Back),
                         (), ())

private:
    static void Open(std::function<void(SocialPanel&)> choosePage);
    void ShowPage(const engine::SceneObject& page);
    void UpdateRedDots();
};

}  // namespace Hotfix
