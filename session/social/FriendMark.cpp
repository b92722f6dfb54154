#include "session/social/FriendMark.h"

#include <algorithm>

#include "engine/scene/Scenes.h"
#include "session/figure/CharacterTag.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::UI::HeadTopShowType;

void FriendMark::OnCreated() {
    m_avatar = GetComponent<Telvo::Zuzi::QEL::MetaCore::NetworkAvatar>();
    m_contacts = engine::Scenes::Get().FindFirst<Contacts>();
    if (m_contacts) m_contacts->onChanged += {this, &FriendMark::Update};
}

void FriendMark::Update() {
    if (!m_contacts || !m_avatar || !ActiveAndEnabled()) return;
    const uint64_t id = m_avatar->Id;
    // In a space that doesn't show friends, Friends() is empty, so there are no marks. FindFriend() would
    // find the player even there.
    const bool isFriend = std::ranges::any_of(
        m_contacts->Friends(), [=](const auto& friendInfo) { return friendInfo->RoleId == id; });
    if (!isFriend) {
        HideMark();
        return;
    }

    // LoadMark() calls this function again when the mark has loaded.
    if (!m_mark && !m_loadingTask.Running()) m_loadingTask = StartTask(LoadMark());
    // The manager places friend marks relative to the feet, so pass the figure's own transform.
    const auto manager = CharacterTag::Manager();
    if (manager && m_mark) manager->Show(&Owner().Transform(), m_mark.Get(), HeadTopShowType::Firend);
}

/// Loads the mark, and shows it if the player is still a friend.
engine::Task<> FriendMark::LoadMark() {
    const auto loading =
        engine::Catalog::OfClient().LoadAsset<engine::Template>("mobile/UI/FriendMark.prefab");
    co_await loading;
    if (!loading->Result()) co_return;
    m_mark = engine::Instantiate(loading->Result()->Root());
    // The friendship may have ended while the mark was loading.
    Update();
}

void FriendMark::HideMark() {
    if (!m_mark) return;
    // Close() ignores the type `Firend`, with which the mark was shown. So pass another one.
    if (const auto manager = CharacterTag::Manager()) manager->Close(m_mark.Get(), HeadTopShowType::Name);
    m_mark->SetActive(false);
}

void FriendMark::OnDestroyed() {
    if (m_mark) m_mark->Destroy();
}

}  // namespace Hotfix
