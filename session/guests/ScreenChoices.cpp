#include "session/guests/ScreenChoices.h"

#include <array>

#include "engine/ui/CanvasPart.h"
#include "engine/ui/widgets/Selectable.h"
#include "engine/ui/widgets/Toggle.h"
#include "session/common/ScreenSettings.h"

namespace Hotfix {

using engine::ui::Toggle;

namespace {

// Paths of the buttons in each row, in the order of the values in ScreenSettings's enums.
constexpr std::array Views{"View/Hall", "View/Single"};
constexpr std::array Sounds{"Sound/Original", "Sound/Headset", "Sound/Speaker"};
constexpr std::array Sizes{"Size/High", "Size/Medium", "Size/Low"};

Toggle& FindToggle(const ScreenChoices& panel, const char* path) {
    return *panel.Owner().Find(path)->GetComponent<Toggle>();
}

template <typename Value>
Value SelectedValue(const ScreenChoices& panel, const auto& row) {
    const auto on =
        std::ranges::find_if(row, [&](const char* path) { return FindToggle(panel, path).IsOn(); });
    return static_cast<Value>(on == row.end() ? 0 : on - row.begin());
}

/// Selects the button with the index `chosen`. Sets all buttons of the row, because the toggle group doesn't
/// do that for buttons that were hidden.
void SelectToggle(const ScreenChoices& panel, const auto& row, auto chosen) {
    for (size_t i = 0; i < row.size(); ++i)
        FindToggle(panel, row[i]).SetIsOnWithoutNotify(i == static_cast<size_t>(chosen));
}

}  // namespace

void ScreenChoices::OnCreated() {
    const auto listen = [this](const auto& row) {
        for (const char* path : row) {
            FindToggle(*this, path).onValueChanged += {this, [this](bool on) {
                                                           if (on) PostSettings();
                                                       }};
        }
    };
    Owner().Find("Close")->GetComponent<engine::ui::Button>()->onClick +=
        {this, [this] { Owner().SetActive(false); }};
    listen(Views);
    listen(Sounds);
    listen(Sizes);
}

void ScreenChoices::ShowSettings() {
    const auto chosen = std::make_shared<ScreenSettings>();
    engine::MessageBus::Get().Post(ScreenSettings::Asked, chosen);
    SelectToggle(*this, Views, chosen->view);
    SelectToggle(*this, Sounds, chosen->sound);
    SelectToggle(*this, Sizes, chosen->size);
    const bool hasSizes = chosen->view == ScreenSettings::View::SINGLE;
    engine::ui::CanvasGroup& sizes = *Owner().Find("Size")->GetComponent<engine::ui::CanvasGroup>();
    sizes.SetInteractable(hasSizes);
    sizes.SetAlpha(hasSizes ? 1 : 0.35f);
}

void ScreenChoices::PostSettings() {
    const ScreenSettings settings{SelectedValue<ScreenSettings::View>(*this, Views),
                                  SelectedValue<ScreenSettings::Sound>(*this, Sounds),
                                  SelectedValue<ScreenSettings::Size>(*this, Sizes)};
    engine::MessageBus::Get().Post(ScreenSettings::Chosen, std::make_shared<ScreenSettings>(settings));
    ShowSettings();
}

}  // namespace Hotfix
