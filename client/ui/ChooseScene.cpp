#include "client/ui/ChooseScene.h"

#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

void ChooseSceneItem::Init(int32_t index, const std::string& name) {
    id = index;
    space = name;
    btn->Owner().GetComponentBelow<engine::ui::TextGraphic>()->SetText(name);
}

void ChooseSceneItem::OnStarted() { chooseScene = Owner().GetComponentAbove<ChooseScene>().Get(); }

/// Reports that the user has chosen this space.
void ChooseSceneItem::OnClick() {
    if (!chooseScene) return;
    // Call a copy, since the handler may replace `onClick`.
    const auto handler = chooseScene->onClick;
    if (handler) handler(id, space);
}

void ChooseScene::Add(int32_t index, const std::string& name) {
    const auto entry = engine::Instantiate(item->Root(), content.Get())->GetComponent<ChooseSceneItem>();
    entry->Init(index, name);
    items.emplace_back(entry.Get());
}

void ChooseScene::Clear() {
    for (const auto& entry : std::exchange(items, {})) {
        if (entry) entry->Owner().Destroy();
    }
}

void PlayerUI::SetShellConutActive(bool active) {
    for (const auto& shell : {leftShellCount, rightShellCount}) {
        if (shell) shell->SetActive(active);
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
