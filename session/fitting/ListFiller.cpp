#include "session/fitting/ListFiller.h"

#include "engine/ui/widgets/Label.h"

namespace Hotfix {

using engine::SceneObject;
using engine::ui::Button;
using engine::ui::Image;
using engine::ui::TextGraphic;

namespace {

/// Sets the text of the child with this name. Does nothing if there is no such child.
void SetText(const SceneObject& object, const char* child, const std::string& text) {
    if (const auto label = object.Find(child)) label->GetComponent<TextGraphic>()->SetText(text);
}

}  // namespace

SceneObject& ListFiller::Add(const char* kind, SceneObject& list, const std::string& text) {
    SceneObject& element = *engine::Instantiate(*m_templates->Find(kind), &list);
    SetText(element, "Text", text);
    return element;
}

SceneObject& ListFiller::Add(const char* kind, SceneObject& list, const Choice& choice) {
    SceneObject& element = Add(kind, list, choice.text);
    element.SetName(choice.name);
    if (const auto icon = element.Find("Icon")) {
        icon->SetActive(static_cast<bool>(choice.icon));
        icon->GetComponent<Image>()->SetSprite(choice.icon);
    }
    element.GetComponent<Button>()->onClick += {&element, choice.choose};
    ShowWhile(*element.Find("Chosen"), choice.isChosen);
    return element;
}

void ListFiller::Add(SceneObject& list, const SliderRow& sliderRow) {
    SceneObject& element = Add("Scale", list, sliderRow.text);
    element.SetName(sliderRow.name);
    SetText(element, "Least", sliderRow.least);
    SetText(element, "Most", sliderRow.most);
    const auto slider = element.Find("Slider")->GetComponent<engine::ui::Slider>();
    slider->SetValueWithoutNotify(sliderRow.value());
    slider->onValueChanged += {&element, sliderRow.change};
    m_sliders.push_back({slider.Get(), sliderRow.value});
}

void ListFiller::Refresh() {
    // Forget what has been removed from the lists.
    std::erase_if(m_conditionalObjects, [](const ConditionalObject& entry) { return !entry.object; });
    std::erase_if(m_sliders, [](const ShownSlider& entry) { return !entry.slider; });

    for (const ConditionalObject& entry : m_conditionalObjects) entry.object->SetActive(entry.isShown());
    for (const ShownSlider& entry : m_sliders) entry.slider->SetValueWithoutNotify(entry.value());
}

void ListFiller::Clear(SceneObject& list) {
    while (list.ChildCount() > 0) list.Child(0).Destroy();
}

}  // namespace Hotfix
