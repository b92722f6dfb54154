#include "session/social/FriendMark.h"

#include <algorithm>

#include "engine/scene/Scenes.h"
#include "session/figure/Names.h"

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
    if (!isFriend) return Hide();
    if (!m_mark && !m_making.Running()) m_making = StartTask(Make());
    // From the feet on, as the manager counts.
    if (const auto manager = Names::Manager(); manager && m_mark)
        manager->Show(&Owner().Transform(), m_mark.Get(), HeadTopShowType::Firend);
}

engine::Task<> FriendMark::Make() {
    const auto loading =
        engine::Catalog::Internal().LoadAsset<engine::Template>("mobile/UI/FriendMark.prefab");
    co_await loading;
    if (!loading->Result()) co_return;
    m_mark = engine::Instantiate(loading->Result()->Root());
    // They may be none any more.
    Update();
}

void FriendMark::Hide() {
    if (!m_mark) return;
    // Only names can be taken away.
    if (const auto manager = Names::Manager()) manager->Close(m_mark.Get(), HeadTopShowType::Name);
    m_mark->SetActive(false);
}

void FriendMark::OnDestroyed() {
    if (m_mark) m_mark->Destroy();
}

}  // namespace Hotfix
