#include "session/talk/VoiceSettings.h"

#include "client/ui/UIManager.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "session/assistant/Assistant.h"
#include "session/talk/Volumes.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::Rtc::RtcClient;
using Telvo::Zuzi::QEL::Rtc::RtcManager;
using Telvo::Zuzi::QEL::UI::UIManager;

namespace {

/// Calls `save` with the slider's value each time the user lets go of it. Saving preferences at each step of
/// a drag would take too long.
void SubscribeToRelease(engine::ui::Slider& slider, std::function<void(float)> save) {
    slider.Owner().GetOrAddComponent<engine::ui::PressTrigger>()->onUp = {
        &slider, [&slider, save = std::move(save)](engine::ui::PointerData&) { save(slider.Value()); }};
}

}  // namespace

void VoiceSettings::Open() { UIManager::Instance()->OpenWindow("UI/VoiceSettings.prefab"); }

void VoiceSettings::Close() { UIManager::Instance()->Close(&Owner()); }

void VoiceSettings::OnEnabled() {
    // This runs each time the window opens. The handlers replace those of the last time.
    ConnectSpaceSounds();
    ConnectVoices();
    ConnectWakeWord();
}

/// Connects the sliders for the volumes of music and other sounds.
void VoiceSettings::ConnectSpaceSounds() {
    music->SetValueWithoutNotify(Volumes::Music());
    effects->SetValueWithoutNotify(Volumes::Effects());

    const engine::Ref<Volumes> volumes = engine::Scenes::Get().FindFirst<Volumes>().Get();
    music->onValueChanged = {this, [volumes](float value) { volumes->SetMusic(value); }};
    effects->onValueChanged = {this, [volumes](float value) { volumes->SetEffects(value); }};
    for (const auto& slider : {music, effects})
        SubscribeToRelease(*slider, [volumes](float) { volumes->Save(); });
}

/// Connects the sliders for the volume of voices, and for the distance up to which they are heard.
void VoiceSettings::ConnectVoices() {
    // `voiceVolume` is negative if the user has never chosen a volume for voices. Players nearby are then
    // heard with `nearVolume`, so show that.
    const auto manager = RtcManager::Instance();
    const int32_t shownVolume = manager->voiceVolume < 0 ? manager->nearVolume : manager->voiceVolume;
    volume->SetValueWithoutNotify(static_cast<float>(shownVolume));
    range->SetValueWithoutNotify(RtcClient::Instance()->GetVoiceRange());

    // While the user drags the slider, only change the volume; SetVoiceVolume() also saves it.
    volume->onValueChanged = {
        this, [](float value) { RtcManager::Instance()->voiceVolume = static_cast<int32_t>(value); }};
    SubscribeToRelease(
        *volume, [](float value) { RtcClient::Instance()->SetVoiceVolume(static_cast<int32_t>(value)); });
    SubscribeToRelease(*range, [](float value) { RtcClient::Instance()->SetVoiceRange(value); });
}

/// Connects the toggle `name`, with which the user chooses whether the assistant appears when they say her
/// name.
void VoiceSettings::ConnectWakeWord() {
    name->SetIsOnWithoutNotify(Assistant::IsWakeWordEnabled());
    const auto onToggled = [](bool on) {
        if (const auto assistant = engine::Scenes::Get().FindFirst<Assistant>())
            assistant->EnableWakeWord(on);
    };
    name->onValueChanged = {this, onToggled};
}

}  // namespace Hotfix
