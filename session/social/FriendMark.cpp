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
    const bool isFriend =
        std::ranges::any_of(m_contacts->Friends(), [=](const auto& known) { return known->RoleId == id; });
    if (!isFriend) {
        Hide();
        return;
    }

    // Make() calls this function again when the mark has loaded.
    if (!m_mark && !m_making.Running()) m_making = StartTask(Make());
    // The manager places friend marks relative to the feet, so pass the figure's own transform.
    if (const auto manager = CharacterTag::Manager(); manager && m_mark)
        manager->Show(&Owner().Transform(), m_mark.Get(), HeadTopShowType::Firend);
}

engine::Task<> FriendMark::Make() {
    const auto loading =
        engine::Catalog::OfClient().LoadAsset<engine::Template>("mobile/UI/FriendMark.prefab");
    co_await loading;
    if (!loading->Result()) co_return;
    m_mark = engine::Instantiate(loading->Result()->Root());
    // The friendship may have ended while the mark was loading.
    Update();
}

void FriendMark::Hide() {
    if (!m_mark) return;
    // Pass the type `Name`, although this is a friend mark: Close() ignores the type `Firend`.
    if (const auto manager = CharacterTag::Manager()) manager->Close(m_mark.Get(), HeadTopShowType::Name);
    m_mark->SetActive(false);
}

void FriendMark::OnDestroyed() {
    if (m_mark) m_mark->Destroy();
}

}  // namespace Hotfix
