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

/// Calls `keep` with the slider's value when the user lets go of it. Saving preferences at each step of a
/// drag would take too long.
void SubscribeToRelease(engine::ui::Slider& slider, std::function<void(float)> keep) {
    slider.Owner().GetOrAddComponent<engine::ui::PressTrigger>()->onUp = {
        &slider, [&slider, keep = std::move(keep)](engine::ui::PointerData&) { keep(slider.Value()); }};
}

}  // namespace

void VoiceSettings::Open() { UIManager::Instance()->OpenWindow("UI/VoiceSettings.prefab"); }

void VoiceSettings::Close() { UIManager::Instance()->Close(&Owner()); }

void VoiceSettings::OnEnabled() {
    music->SetValueWithoutNotify(Volumes::Music());
    effects->SetValueWithoutNotify(Volumes::Effects());
    const engine::Ref<Volumes> volumes = engine::Scenes::Get().FindFirst<Volumes>().Get();
    music->onValueChanged = {this, [volumes](float value) { volumes->SetMusic(value); }};
    effects->onValueChanged = {this, [volumes](float value) { volumes->SetEffects(value); }};
    for (const auto& slider : {music, effects})
        SubscribeToRelease(*slider, [volumes](float) { volumes->Save(); });
    const auto manager = RtcManager::Instance();
    // `voiceVolume` is negative if the user has never chosen a volume for voices. Players nearby are then
    // heard with `nearVolume`, so show that.
    volume->SetValueWithoutNotify(
        static_cast<float>(manager->voiceVolume < 0 ? manager->nearVolume : manager->voiceVolume));
    range->SetValueWithoutNotify(RtcClient::Instance()->GetVoiceRange());
    volume->onValueChanged = {
        this, [](float value) { RtcManager::Instance()->voiceVolume = static_cast<int32_t>(value); }};
    name->SetIsOnWithoutNotify(Assistant::IsWakeWordEnabled());
    name->onValueChanged = {this, [](bool on) {
                                if (const auto assistant = engine::Scenes::Get().FindFirst<Assistant>())
                                    assistant->EnableWakeWord(on);
                            }};
    SubscribeToRelease(
        *volume, [](float value) { RtcClient::Instance()->SetVoiceVolume(static_cast<int32_t>(value)); });
    SubscribeToRelease(*range, [](float value) { RtcClient::Instance()->SetVoiceRange(value); });
}

}  // namespace Hotfix
