#include "session/figure/CharacterTag.h"

#include "client/ui/UIManager.h"

namespace Hotfix {

using engine::SceneObject;
using Telvo::Zuzi::QEL::UI::HeadTopManager;
using Telvo::Zuzi::QEL::UI::HeadTopShowType;
using Telvo::Zuzi::QEL::UI::UIManager;

engine::Maybe<HeadTopManager> CharacterTag::Manager() {
    const auto root = UIManager::Instance();
    return root ? root->HeadTop() : nullptr;
}

void CharacterTag::OnCreated() {
    m_avatar = GetComponent<NetworkAvatar>();
    SceneObject* anchor = SceneObject::Create("NameAnchor", &Owner());
    m_anchor = &anchor->Transform();
}

void CharacterTag::PlaceAt(float height, float behind) { m_anchor->SetLocalPosition({0, height, -behind}); }

void CharacterTag::Update() {
    if (!m_avatar->IsSelf && !m_avatar->name.empty()) Show(m_avatar->name, m_avatar->Id);
}

void CharacterTag::Show(const std::string& name, uint64_t id) {
    m_name = name;
    m_id = id;
    // A task that is already making the tag shows the new name by itself.
    if (m_tag)
        m_tag->Show(m_name);
    else if (!m_making.Running())
        m_making = StartTask(MakeTag());
}

/// Creates the tag, and places it above the character's head.
engine::Task<> CharacterTag::MakeTag() {
    if (!m_template)
        m_template = engine::Catalog::OfClient().LoadAsset<engine::Template>("mobile/UI/NameTag.prefab");
    co_await m_template;
    if (!m_template->Result()) co_return;
    SceneObject* tag = engine::Instantiate(m_template->Result()->Root());
    m_tag = tag->GetComponent<NameTag>();
    m_tag->Show(m_name);
    // Load the portrait when the tag is visible for the first time. Most players never come close enough.
    m_tag->OnFirstShown += {this, &CharacterTag::LoadPortrait};
    AttachTag();
}

/// Lets the HeadTopManager place the tag above the head in each frame.
void CharacterTag::AttachTag() {
    if (const auto manager = Manager(); manager && m_tag)
        manager->Show(m_anchor.Get(), &m_tag->Owner(), HeadTopShowType::Name);
}

void CharacterTag::LoadPortrait() {
    m_portrait.Load(*this, m_id, [this](const PortraitLoader::Sprite& picture) {
        if (m_tag) m_tag->SetPortrait(picture);
    });
}

void CharacterTag::OnEnabled() {
    // If there is no tag yet, make it now: the task that was making it has ended if the object was
    // deactivated.
    if (m_tag) {
        AttachTag();
    } else if (m_avatar) {
        Update();  // shows the player's name
    } else if (!m_name.empty()) {
        // Pass a copy, because Show() assigns to `m_name`.
        Show(std::string(m_name), m_id);
    }
}

void CharacterTag::OnDisabled() {
    if (!m_tag) return;
    // Close() only stops placing the tag, so also hide it.
    if (const auto manager = Manager()) manager->Close(&m_tag->Owner(), HeadTopShowType::Name);
    m_tag->Owner().SetActive(false);
}

void CharacterTag::OnDestroyed() {
    if (m_tag) {
        // Remove the portrait from the UI. Otherwise, Release() below would leave it in memory.
        m_tag->SetPortrait(nullptr);
        m_tag->Owner().Destroy();
    }
    m_portrait.Release();
}

}  // namespace Hotfix
