#include "outside/logic/hotfix/assistant/Speaker.h"

#include "client/backend/Deployment.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/record/AudioClipConvert.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using namespace AIChat::Protocol;
using LOM::Ivra::GenderType;
using LOM::Moxel::AudioClipConvert;
using LOM::Moxel::BlendShapesData;
using LOM::Moxel::WebSocketOfVTA;

namespace {

/// Seconds in which a sentence has to come.
constexpr double Patience = 10;

}  // namespace

void Speaker::SetFace(Face* face) {
    if (m_face != face) Stop();
    m_face = face;
}

void Speaker::Say(std::string sentence) {
    m_texts.push_back(std::move(sentence));
    if (!m_fetching.Running()) m_fetching = StartTask(Fetch());
    if (!m_speaking.Running()) m_speaking = StartTask(Speak());
}

void Speaker::Stop() {
    m_texts.clear();
    m_ready.clear();
    m_fetching.Stop();
    m_speaking.Stop();
    if (m_face) m_face->SetBlendShapeValues(std::make_shared<const BlendShapesData>());
    if (m_source) m_source->Stop();
    if (m_voice) m_voice->CancelTts();
}

engine::Task<> Speaker::Fetch() {
    while (!m_texts.empty()) {
        std::string text = std::move(m_texts.front());
        m_texts.pop_front();
        Sound sound;
        if (m_face)
            sound = co_await MakeWithFace(std::move(text));
        else
            sound = co_await MakeVoice(std::move(text));
        if (!sound.face && !sound.voice) {
            m_texts.clear();
            OnFailed.Raise();
            co_return;
        }
        m_ready.push_back(std::move(sound));
    }
}

engine::Task<Speaker::Sound> Speaker::MakeWithFace(std::string sentence) {
    if (!m_lips) {
        m_lips = std::make_shared<WebSocketOfVTA>(Deployment::Read());
        m_lips->LasthAction += {this, [this](const Sentence& all) { m_sentence(all); }};
    }
    m_sentence = {};
    m_lips->Send(sentence, GenderType::Female);
    const auto got = co_await m_sentence.Within(Patience);
    co_return Sound{got.value_or(nullptr), nullptr};
}

engine::Task<Speaker::Sound> Speaker::MakeVoice(std::string sentence) {
    if (!m_voice) {
        m_voice = Telvo::APPFramework::ServiceManager::Get<IAIChatService>()->NewTtsSession();
        m_voice->OnResult() += {this, [this](const AIResult<TtsResult>& result) {
                                    m_sound(result.Data ? result.Data->Data : std::string());
                                }};
        m_voice->Start();
    }
    m_sound = {};
    constexpr int32_t Middle = 5, Rate = 16000;
    m_voice->Tts(sentence, TtsPronouncer::Voice0, Middle, Middle, Middle, TtsFormat::PCM_16K, false);
    const std::string pcm = (co_await m_sound.Within(Patience)).value_or("");
    if (pcm.empty()) {
        m_voice->CancelTts();
        co_return Sound();
    }
    co_return Sound{nullptr, AudioClipConvert::ToAudioClipPCM(pcm, "Answer", 1, Rate)};
}

engine::Task<> Speaker::Speak() {
    while (m_fetching.Running() || !m_ready.empty()) {
        if (m_ready.empty()) {
            co_await engine::NextFrame();
            continue;
        }
        const Sound sound = std::move(m_ready.front());
        m_ready.pop_front();
        if (sound.face && m_face) {
            m_face->SetBlendShapeValues(sound.face);
            while (m_face && m_face->Speaking()) co_await engine::NextFrame();
        } else if (sound.voice) {
            if (!m_source) m_source = Owner().AddComponent<engine::AudioSource>();
            m_source->spatial = false;
            m_source->SetClip(sound.voice);
            m_source->Play();
            while (m_source->IsPlaying()) co_await engine::NextFrame();
        }
    }
}

}  // namespace Hotfix
