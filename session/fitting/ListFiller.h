#pragma once

#include <functional>

#include "engine/scene/SceneObject.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/widgets/Slider.h"

namespace Hotfix {

/// Fills a window's lists with copies of template objects. Refresh() updates what they show.
class ListFiller {
public:
    using Test = std::function<bool()>;
    using Action = std::function<void()>;

    /// A button for a choice. Its child "Chosen" is visible while `isChosen` returns true.
    struct Choice {
        std::string name, text;
        engine::Asset<engine::ui::Sprite> icon;
        Test isChosen;
        Action choose;
    };
    /// A slider from 0 to 1. `least` and `most` are the texts at its ends.
    struct SliderRow {
        std::string name, text, least, most;
        std::function<float()> value;
        std::function<void(float)> change;
    };

    explicit ListFiller(engine::SceneObject& templates) : m_templates(&templates) {}

    /// The next three functions add a text, a button or a slider to a list, as a copy of a template object.
    /// `kind` is the template's name.
    engine::SceneObject& Add(const char* kind, engine::SceneObject& list, const std::string& text = "");
    engine::SceneObject& Add(const char* kind, engine::SceneObject& list, const Choice& choice);
    void Add(engine::SceneObject& list, const SliderRow& sliderRow);
    /// Shows the object only while `test` returns true. Refresh() calls the test.
    void ShowWhile(engine::SceneObject& object, Test test) {
        m_conditionalObjects.push_back({&object, std::move(test)});
    }

    /// Updates the lists after a change of the data that they show: which objects are visible, such as the
    /// marks of chosen buttons, and the values of the sliders.
    void Refresh();
    static void Clear(engine::SceneObject& list);

private:
    /// An object that is visible only while `isShown` returns true.
    struct ConditionalObject {
        engine::Ref<engine::SceneObject> object;
        Test isShown;
    };
    struct ShownSlider {
        engine::Ref<engine::ui::Slider> slider;
        std::function<float()> value;
    };

    engine::Ref<engine::SceneObject> m_templates;
    std::vector<ConditionalObject> m_conditionalObjects;
    std::vector<ShownSlider> m_sliders;
};

}  // namespace Hotfix
