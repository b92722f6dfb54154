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
    constexpr std::string_view SentenceEnds[] = {"。", "！", "？", "\n", ". ", "! ", "? "};
    size_t nearest = text.npos;
    for (const std::string_view end : SentenceEnds) {
        const size_t found = text.find(end);
        if (found != text.npos) nearest = std::min(nearest, found + end.size());
    }
    const bool isComplete = nearest != text.npos;
    return isComplete ? nearest : 0;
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
    while (m_bytesRead < text.size()) {
        const std::string_view rest = text.substr(m_bytesRead);

        // Skip marks that are left over between two sentences, as in "?!".
        const size_t markLength = LeadingMarkLength(rest);
        if (markLength > 0) {
            m_bytesRead += markLength;
            continue;
        }

        size_t length = SentenceEnd(rest);
        const bool isUnfinished = length == 0;
        if (isUnfinished && !complete) return;
        if (isUnfinished) length = rest.size();
        const std::string_view sentence = engine::Trim(rest.substr(0, length));
        m_bytesRead += length;
        if (!sentence.empty()) m_speaker->Say(std::string(sentence));
    }
}

void Speaker::SetFace(Face* face) {
    if (HasFace() && m_face != face) Stop();
    m_face = face;
}

void Speaker::Say(std::string sentence) {
    if (m_hasFailed) return;
    m_texts.push_back(std::move(sentence));
    if (!m_fetchTask.Running()) m_fetchTask = StartTask(FetchSounds());
    if (!m_speakTask.Running()) m_speakTask = StartTask(PlaySounds());
}

void Speaker::Stop() {
    m_hasFailed = m_hasLipSyncFailed = false;
    m_texts.clear();
    m_sounds.clear();
    m_fetchTask.Stop();
    m_speakTask.Stop();

    // Without any data, the face becomes silent and closes its mouth.
    if (HasFace()) m_face->SetBlendShapeValues(std::make_shared<const BlendShapesData>());
    if (m_source) m_source->Stop();
    if (m_voiceSession) m_voiceSession->CancelTts();
}

/// Fetches the sound of all sentences in `m_texts`, one after the other, and adds it to `m_sounds`. Ends
/// early if a sentence has no sound at all.
engine::Task<> Speaker::FetchSounds() {
    while (!m_texts.empty()) {
        std::string text = std::move(m_texts.front());
        m_texts.pop_front();

        Sound sound;
        if (m_face && !m_hasLipSyncFailed) {
            sound = co_await FetchLipSync(text);
            m_hasLipSyncFailed = !sound.lipSync;
        }
        // Without a face, or if the lip-sync service has failed, fetch only a voice.
        if (!sound.lipSync) sound = co_await FetchVoice(std::move(text));

        const bool hasFailed = !sound.lipSync && !sound.voice;
        if (hasFailed) {
            m_texts.clear();
            m_hasFailed = true;
            OnFailed.Raise();
            co_return;
        }
        m_sounds.push_back(std::move(sound));
    }
}

/// Returns the sound of a sentence with lip movements, or an empty Sound if that fails.
engine::Task<Speaker::Sound> Speaker::FetchLipSync(std::string sentence) {
    if (!m_lipSyncService) m_lipSyncService = std::make_shared<WebSocketOfVTA>(Deployment::Read());
    const auto response =
        co_await m_lipSyncService->Send(sentence, GenderType::Female).WithTimeout(SoundTimeout);
    // The connection may be dead without an error. Drop it, so that the next sentence opens a new one.
    if (!response) m_lipSyncService->Abort();
    co_return Sound{.lipSync = response.value_or(nullptr), .voice = nullptr};
}

/// Returns the sound of a sentence without lip movements, or an empty Sound if that fails.
engine::Task<Speaker::Sound> Speaker::FetchVoice(std::string sentence) {
    if (!m_voiceSession) {
        m_voiceSession = Telvo::APPFramework::ServiceManager::Get<IAIChatService>()->NewTtsSession();
        const auto onResult = [this](const AIResult<TtsResult>& result) {
            m_onVoice(result.Data ? result.Data->Data : std::string());
        };
        m_voiceSession->OnResult() += {this, onResult};
        m_voiceSession->Start();
    }

    // Each sentence needs a new callback, because a callback only accepts one result.
    m_onVoice = {};
    constexpr int32_t Speed = 5, Pitch = 5, Volume = 5;
    m_voiceSession->Tts(sentence, TtsPronouncer::Voice0, Speed, Pitch, Volume, TtsFormat::PCM_16K,
                        /*streaming=*/false);
    const std::string pcm = (co_await m_onVoice.WithTimeout(SoundTimeout)).value_or("");
    if (pcm.empty()) {
        m_voiceSession->CancelTts();
        co_return Sound();
    }

    constexpr int32_t Channels = 1, SampleRate = 16000;
    co_return Sound{.lipSync = nullptr,
                    .voice = AudioClipConvert::ToAudioClipPCM(pcm, "Answer", Channels, SampleRate)};
}

/// Plays the sounds in `m_sounds`, one after the other. Ends when no more are being fetched.
engine::Task<> Speaker::PlaySounds() {
    while (m_fetchTask.Running() || !m_sounds.empty()) {
        if (m_sounds.empty()) {
            co_await engine::NextFrame();
            continue;
        }
        const Sound sound = std::move(m_sounds.front());
        m_sounds.pop_front();

        const bool speaksWithFace = sound.lipSync && HasFace();
        if (speaksWithFace) {
            const engine::Ref<Face> face = m_face;
            face->SetBlendShapeValues(sound.lipSync);  // starts to speak the sentence
            while (face && face->Speaking()) co_await engine::NextFrame();
            // If the face has disappeared in the middle of the sentence, repeat the sentence with the face
            // that replaces it. If there is none, only the voice is heard.
            const bool hasDisappeared = !face || !face->ActiveAndEnabled();
            if (hasDisappeared) m_sounds.push_front(sound);
        } else {
            if (!m_source) m_source = Owner().AddComponent<engine::AudioSource>();
            m_source->spatial = false;
            // The sound may have lip movements for a face that doesn't exist any more. Play only its voice
            // then.
            m_source->SetClip(sound.lipSync ? sound.lipSync->AudioClipMV : sound.voice);
            m_source->Play();
            while (m_source->IsPlaying()) co_await engine::NextFrame();
        }
    }
}

}  // namespace Hotfix
