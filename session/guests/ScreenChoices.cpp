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
constexpr std::array Resolutions{"Size/High", "Size/Medium", "Size/Low"};

Toggle& FindToggle(const ScreenChoices& panel, const char* path) {
    return *panel.Owner().Find(path)->GetComponent<Toggle>();
}

/// Returns the value of the row's selected button; if none is selected, that of the first one.
template <typename Value>
Value SelectedValue(const ScreenChoices& panel, const auto& row) {
    const auto isOn = [&](const char* path) { return FindToggle(panel, path).IsOn(); };
    const auto selected = std::ranges::find_if(row, isOn);
    const auto index = selected == row.end() ? 0 : selected - row.begin();
    return static_cast<Value>(index);
}

/// Selects the button with the index `chosen`. Sets all buttons of the row, because the toggle group doesn't
/// do that for buttons that were hidden.
void SelectToggle(const ScreenChoices& panel, const auto& row, auto chosen) {
    for (size_t i = 0; i < row.size(); ++i)
        FindToggle(panel, row[i]).SetIsOnWithoutNotify(i == static_cast<size_t>(chosen));
}

}  // namespace

void ScreenChoices::OnCreated() {
    const auto onClose = [this] { Owner().SetActive(false); };
    Owner().Find("Close")->GetComponent<engine::ui::Button>()->onClick += {this, onClose};

    const auto onToggled = [this](bool isOn) {
        // A choice also switches another button off. Post the settings only once.
        if (isOn) PostSettings();
    };
    const auto listenToRow = [&](const auto& row) {
        for (const char* path : row) FindToggle(*this, path).onValueChanged += {this, onToggled};
    };
    listenToRow(Views);
    listenToRow(Sounds);
    listenToRow(Resolutions);
}

/// Selects the buttons that belong to the screen's current settings.
void ScreenChoices::ShowSettings() {
    // The screen writes its current settings into `settings` before Post() returns.
    const auto settings = std::make_shared<ScreenSettings>();
    engine::MessageBus::Get().Post(ScreenSettings::Asked, settings);
    SelectToggle(*this, Views, settings->view);
    SelectToggle(*this, Sounds, settings->sound);
    SelectToggle(*this, Resolutions, settings->size);

    // The view of the whole hall exists in only one resolution, so there's nothing to choose.
    const bool hasResolutions = settings->view == ScreenSettings::View::SINGLE;
    engine::ui::CanvasGroup& resolutionRow = *Owner().Find("Size")->GetComponent<engine::ui::CanvasGroup>();
    resolutionRow.SetInteractable(hasResolutions);
    constexpr float DisabledAlpha = 0.35f;
    resolutionRow.SetAlpha(hasResolutions ? 1 : DisabledAlpha);
}

/// Sends the settings that the selected buttons stand for to the screen.
void ScreenChoices::PostSettings() {
    const ScreenSettings settings{SelectedValue<ScreenSettings::View>(*this, Views),
                                  SelectedValue<ScreenSettings::Sound>(*this, Sounds),
                                  SelectedValue<ScreenSettings::Size>(*this, Resolutions)};
    engine::MessageBus::Get().Post(ScreenSettings::Chosen, std::make_shared<ScreenSettings>(settings));
    // If the user has chosen another view, the row with the resolutions may have to be enabled or disabled.
    ShowSettings();
}

}  // namespace Hotfix
