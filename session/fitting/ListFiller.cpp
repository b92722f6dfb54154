#include "session/fitting/ListFiller.h"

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

SceneObject& ListFiller::Add(const char* kind, SceneObject& list, const std::string& text) {
    SceneObject& made = *engine::Instantiate(*m_templates->Find(kind), &list);
    SetText(made, "Text", text);
    return made;
}

SceneObject& ListFiller::Add(const char* kind, SceneObject& list, const Choice& choice) {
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

void ListFiller::Add(SceneObject& list, const SliderRow& sliderRow) {
    SceneObject& made = Add("Scale", list, sliderRow.text);
    made.SetName(sliderRow.name);
    SetText(made, "Least", sliderRow.least);
    SetText(made, "Most", sliderRow.most);
    const auto slider = made.Find("Slider")->GetComponent<engine::ui::Slider>();
    slider->SetValueWithoutNotify(sliderRow.value());
    slider->onValueChanged += {&made, sliderRow.change};
    m_slides.push_back({slider.Get(), sliderRow.value});
}

void ListFiller::Refresh() {
    std::erase_if(m_shown, [](const Shown& shown) { return !shown.object; });
    std::erase_if(m_slides, [](const Slide& slide) { return !slide.slider; });
    for (const Shown& shown : m_shown) shown.object->SetActive(shown.test());
    for (const Slide& slide : m_slides) slide.slider->SetValueWithoutNotify(slide.value());
}

void ListFiller::Clear(SceneObject& list) {
    while (list.ChildCount() > 0) list.Child(0).Destroy();
}

}  // namespace Hotfix
