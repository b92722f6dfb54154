#include "client/facade/sound/AudioTTS.h"

namespace Telvo::VR::Vask::Global {

/// Adds `impl`, the client's own AudioTTS, which plays the voice prompts. Gives it this component's settings.
void AudioTTS::OnCreated() {
    impl = Owner().AddComponent<Core>();
    impl->PlayOnAwake = PlayOnAwake;
    impl->Loop = Loop;
    impl->TTSKey = TTSKey;
    impl->OnTTSStringComplete = OnTTSStringComplete;
    impl->OnTTSError = OnTTSError;
    impl->OnPlayEnd = OnPlayEnd;
    // AddComponent() has already run the OnCreated() of `impl`, before `Loop` and `PlayOnAwake` were set. So
    // apply these two fields here.
    if (const auto source = impl->GetAudioSource()) source->loop = Loop;
    if (PlayOnAwake) impl->Play();
}

void AudioTTS::Play() {
    if (impl) impl->Play();
}
void AudioTTS::Play(const std::string& tts) {
    if (impl) impl->Play(tts);
}
void AudioTTS::Stop() {
    if (impl) impl->Stop();
}

}  // namespace Telvo::VR::Vask::Global
