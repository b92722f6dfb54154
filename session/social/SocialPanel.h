#pragma once

#include "engine/ui/widgets/Toggle.h"
#include "session/social/FriendPage.h"
#include "session/social/FriendsPage.h"
#include "session/social/TalkPage.h"
#include "session/social/TalksPage.h"

namespace Hotfix {

/// The panel at the side with all talks and friends. One page is seen at a time.
class SocialPanel : public engine::Component {
public:
    /// With the talks and the friends, one beside the other.
    engine::Ref<engine::SceneObject> home;
    engine::Ref<engine::ui::Toggle> talksTab, friendsTab;
    engine::Ref<engine::SceneObject> talksDot, friendsDot;
    engine::Ref<TalksPage> talks;
    engine::Ref<FriendsPage> friends;
    // These open from there.
    engine::Ref<TalkPage> talk;
    engine::Ref<FriendPage> person;

    /// None while it's closed.
    static engine::Maybe<SocialPanel> Find();
    /// Opens where something waits.
    static void Open();
    static void OpenTalk(uint64_t role, const std::string& name);
    void Close();

    void ShowTalk(const Partner& partner, const std::string& name);
    void ShowFriend(uint64_t role);
    /// To the talks or the friends, whichever were seen last.
    void Back();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(SocialPanel, (engine::Component),
                         (home, talksTab, friendsTab, talksDot, friendsDot, talks, friends, talk, person,
                          Close, Back),
                         (), ())

private:
    static void Open(std::function<void(SocialPanel&)> show);
    void ShowPage(const engine::SceneObject& page);
    void ShowDots();
};

}  // namespace Hotfix
