#include "session/assistant/Speaker.h"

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

/// Timeout for the sound of a sentence, in seconds.
constexpr double SoundTimeout = 10;

/// Returns the length of the text's first sentence in bytes, or 0 if the sentence isn't complete yet.
size_t SentenceEnd(std::string_view text) {
    constexpr std::string_view Ends[] = {"。", "！", "？", "\n", ". ", "! ", "? "};
    size_t first = text.size() + 1;
    for (const std::string_view end : Ends) {
        const size_t found = text.find(end);
        if (found != text.npos) first = std::min(first, found + end.size());
    }
    return first > text.size() ? 0 : first;
}

/// Returns the length in bytes of the punctuation mark or space at the beginning of the text, or 0 if the
/// text begins with something else.
size_t LeadingMarkLength(std::string_view text) {
    for (const std::string_view mark :
         {"。", "！", "？", "…", "，", "”", "）", ".", "!", "?", ",", "\"", ")", "\n", " "}) {
        if (text.starts_with(mark)) return mark.size();
    }
    return 0;
}

}  // namespace

void SpokenText::Update(std::string_view text, bool complete) {
    while (m_read < text.size()) {
        const std::string_view rest = text.substr(m_read);
        if (const size_t mark = LeadingMarkLength(rest)) {
            // Skip marks that are left over between two sentences, as in "?!".
            m_read += mark;
            continue;
        }
        size_t end = SentenceEnd(rest);
        if (end == 0 && !complete) return;
        if (end == 0) end = rest.size();
        const std::string_view sentence = engine::Trim(rest.substr(0, end));
        m_read += end;
        if (!sentence.empty()) m_speaker->Say(std::string(sentence));
    }
}

void Speaker::SetFace(Face* face) {
    if (HasFace() && m_face != face) Stop();
    m_face = face;
}

void Speaker::Say(std::string sentence) {
    if (m_failed) return;
    m_texts.push_back(std::move(sentence));
    if (!m_fetching.Running()) m_fetching = StartTask(FetchSounds());
    if (!m_speaking.Running()) m_speaking = StartTask(PlaySounds());
}

void Speaker::Stop() {
    m_failed = m_lipsFailed = false;
    m_texts.clear();
    m_ready.clear();
    m_fetching.Stop();
    m_speaking.Stop();
    if (HasFace()) m_face->SetBlendShapeValues(std::make_shared<const BlendShapesData>());
    if (m_source) m_source->Stop();
    if (m_voice) m_voice->CancelTts();
}

engine::Task<> Speaker::FetchSounds() {
    while (!m_texts.empty()) {
        std::string text = std::move(m_texts.front());
        m_texts.pop_front();
        Sound sound;
        if (m_face && !m_lipsFailed) {
            sound = co_await FetchLipSync(text);
            m_lipsFailed = !sound.face;
        }
        if (!sound.face) sound = co_await FetchVoice(std::move(text));
        if (!sound.face && !sound.voice) {
            m_texts.clear();
            m_failed = true;
            OnFailed.Raise();
            co_return;
        }
        m_ready.push_back(std::move(sound));
    }
}

engine::Task<Speaker::Sound> Speaker::FetchLipSync(std::string sentence) {
    if (!m_lips) m_lips = std::make_shared<WebSocketOfVTA>(Deployment::Read());
    const auto got = co_await m_lips->Send(sentence, GenderType::Female).WithTimeout(SoundTimeout);
    // The connection may be dead without an error. Drop it, so that the next sentence opens a new one.
    if (!got) m_lips->Abort();
    co_return Sound{got.value_or(nullptr), nullptr};
}

engine::Task<Speaker::Sound> Speaker::FetchVoice(std::string sentence) {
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
    const std::string pcm = (co_await m_sound.WithTimeout(SoundTimeout)).value_or("");
    if (pcm.empty()) {
        m_voice->CancelTts();
        co_return Sound();
    }
    co_return Sound{nullptr, AudioClipConvert::ToAudioClipPCM(pcm, "Answer", 1, Rate)};
}

engine::Task<> Speaker::PlaySounds() {
    while (m_fetching.Running() || !m_ready.empty()) {
        if (m_ready.empty()) {
            co_await engine::NextFrame();
            continue;
        }
        const Sound sound = std::move(m_ready.front());
        m_ready.pop_front();
        if (sound.face && HasFace()) {
            const engine::Ref<Face> face = m_face;
            face->SetBlendShapeValues(sound.face);
            while (face && face->Speaking()) co_await engine::NextFrame();
            // If the face has disappeared in the middle of the sentence, repeat the sentence with the face
            // that replaces it. If there is none, only the voice is heard.
            if (!face || !face->ActiveAndEnabled()) m_ready.push_front(sound);
        } else {
            if (!m_source) m_source = Owner().AddComponent<engine::AudioSource>();
            m_source->spatial = false;
            m_source->SetClip(sound.face ? sound.face->AudioClipMV : sound.voice);
            m_source->Play();
            while (m_source->IsPlaying()) co_await engine::NextFrame();
        }
    }
}

}  // namespace Hotfix
