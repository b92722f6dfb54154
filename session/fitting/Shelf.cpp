#include "session/fitting/Shelf.h"

#include "engine/ui/widgets/Label.h"

namespace Hotfix {

using engine::SceneObject;
using engine::ui::Button;
using engine::ui::Image;
using engine::ui::TextGraphic;

namespace {

void SetText(const SceneObject& object, const char* child, const std::string& text) {
    if (const auto label = object.Find(child)) label->GetComponent<TextGraphic>()->SetText(text);
}

}  // namespace

SceneObject& Shelf::Add(const char* kind, SceneObject& list, const std::string& text) {
    SceneObject& made = *engine::Instantiate(*m_templates->Find(kind), &list);
    SetText(made, "Text", text);
    return made;
}

SceneObject& Shelf::Add(const char* kind, SceneObject& list, const Choice& choice) {
    SceneObject& made = Add(kind, list, choice.text);
    made.SetName(choice.name);
    if (const auto icon = made.Find("Icon")) {
        icon->SetActive(static_cast<bool>(choice.icon));
        icon->GetComponent<Image>()->SetSprite(choice.icon);
    }
    made.GetComponent<Button>()->onClick += {&made, choice.choose};
    ShowWhile(*made.Find("Chosen"), choice.isChosen);
    return made;
}

void Shelf::Add(SceneObject& list, const Scale& scale) {
    SceneObject& made = Add("Scale", list, scale.text);
    made.SetName(scale.name);
    SetText(made, "Least", scale.least);
    SetText(made, "Most", scale.most);
    const auto slider = made.Find("Slider")->GetComponent<engine::ui::Slider>();
    slider->SetValueWithoutNotify(scale.value());
    slider->onValueChanged += {&made, scale.change};
    m_slides.push_back({slider.Get(), scale.value});
}

void Shelf::Refresh() {
    std::erase_if(m_shown, [](const Shown& shown) { return !shown.object; });
    std::erase_if(m_slides, [](const Slide& slide) { return !slide.slider; });
    for (const Shown& shown : m_shown) shown.object->SetActive(shown.test());
    for (const Slide& slide : m_slides) slide.slider->SetValueWithoutNotify(slide.value());
}

void Shelf::Clear(SceneObject& list) {
    while (list.ChildCount() > 0) list.Child(0).Destroy();
}

}  // namespace Hotfix
