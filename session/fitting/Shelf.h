#pragma once

#include <functional>

#include "engine/scene/SceneObject.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/widgets/Slider.h"

namespace Hotfix {

/// Fills the lists of a window with copies of its templates, and keeps what they show up to date.
class Shelf {
public:
    using Test = std::function<bool()>;
    using Action = std::function<void()>;

    /// What can be pressed, and shows by its child "Chosen" whether it holds at the moment.
    struct Choice {
        std::string name, text;
        engine::Asset<engine::ui::Sprite> icon;
        Test isChosen;
        Action choose;
    };
    /// Something that goes from 0 to 1.
    struct Scale {
        std::string name, text, least, most;
        std::function<float()> value;
        std::function<void(float)> change;
    };

    explicit Shelf(engine::SceneObject& templates) : m_templates(&templates) {}

    engine::SceneObject& Add(const char* kind, engine::SceneObject& list, const std::string& text = "");
    engine::SceneObject& Add(const char* kind, engine::SceneObject& list, const Choice& choice);
    void Add(engine::SceneObject& list, const Scale& scale);
    /// Shown only while the test holds.
    void ShowWhile(engine::SceneObject& object, Test test) { m_shown.push_back({&object, std::move(test)}); }

    void Refresh();
    static void Clear(engine::SceneObject& list);

private:
    struct Shown {
        engine::Ref<engine::SceneObject> object;
        Test test;
    };
    struct Slide {
        engine::Ref<engine::ui::Slider> slider;
        std::function<float()> value;
    };

    engine::Ref<engine::SceneObject> m_templates;
    std::vector<Shown> m_shown;
    std::vector<Slide> m_slides;
};

}  // namespace Hotfix
