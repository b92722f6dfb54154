#include "session/guests/ScreenChoices.h"

#include <array>

#include "engine/ui/CanvasPart.h"
#include "engine/ui/widgets/Selectable.h"
#include "engine/ui/widgets/Toggle.h"
#include "session/common/ScreenWish.h"

namespace Hotfix {

using engine::ui::Toggle;

namespace {

// In the order of the numbers that the screen has for them.
constexpr std::array Views{"View/Hall", "View/Single"};
constexpr std::array Sounds{"Sound/Original", "Sound/Headset", "Sound/Speaker"};
constexpr std::array Sizes{"Size/High", "Size/Medium", "Size/Low"};

Toggle& Button(const ScreenChoices& panel, const char* path) {
    return *panel.Owner().Find(path)->GetComponent<Toggle>();
}

template <typename Value>
Value ChosenOf(const ScreenChoices& panel, const auto& row) {
    const auto on = std::ranges::find_if(row, [&](const char* path) { return Button(panel, path).IsOn(); });
    return static_cast<Value>(on == row.end() ? 0 : on - row.begin());
}

/// All of the row: while it was hidden, its buttons weren't in their group, which would switch others off.
void ShowChosen(const ScreenChoices& panel, const auto& row, auto chosen) {
    for (size_t i = 0; i < row.size(); ++i)
        Button(panel, row[i]).SetIsOnWithoutNotify(i == static_cast<size_t>(chosen));
}

}  // namespace

void ScreenChoices::OnCreated() {
    const auto listen = [this](const auto& row) {
        for (const char* path : row) {
            Button(*this, path).onValueChanged += {this, [this](bool on) {
                                                       if (on) Choose();
                                                   }};
        }
    };
    Owner().Find("Close")->GetComponent<engine::ui::Button>()->onClick +=
        {this, [this] { Owner().SetActive(false); }};
    listen(Views);
    listen(Sounds);
    listen(Sizes);
}

void ScreenChoices::ShowWish() {
    const auto chosen = std::make_shared<ScreenWish>();
    engine::MessageBus::Get().Post(ScreenWish::Asked, chosen);
    ShowChosen(*this, Views, chosen->view);
    ShowChosen(*this, Sounds, chosen->sound);
    ShowChosen(*this, Sizes, chosen->size);
    const bool hasSizes = chosen->view == ScreenWish::View::SINGLE;
    engine::ui::CanvasGroup& sizes = *Owner().Find("Size")->GetComponent<engine::ui::CanvasGroup>();
    sizes.SetInteractable(hasSizes);
    sizes.SetAlpha(hasSizes ? 1 : 0.35f);
}

void ScreenChoices::Choose() {
    const ScreenWish wish{ChosenOf<ScreenWish::View>(*this, Views),
                          ChosenOf<ScreenWish::Sound>(*this, Sounds),
                          ChosenOf<ScreenWish::Size>(*this, Sizes)};
    engine::MessageBus::Get().Post(ScreenWish::Chosen, std::make_shared<ScreenWish>(wish));
    ShowWish();
}

}  // namespace Hotfix
