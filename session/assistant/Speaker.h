#pragma once

#include <deque>

#include "client/voice/chat/IAIChatService.h"
#include "client/voice/lips/VoiceExpression.h"
#include "client/voice/lips/WebSocketOfVTA.h"
#include "engine/scene/Answer.h"

namespace Hotfix {

/// Says sentences one after the other, while the next one is already being made: through somebody's face, or
/// as a voice alone.
class Speaker : public engine::Component {
public:
    using Face = LOM::Moxel::VoiceExpression;

    /// Whose face speaks from the next sentence on; none for the voice alone.
    void SetFace(Face* face);
    /// After a failure nothing is said until Stop().
    void Say(std::string sentence);
    /// At once, with a closed mouth. What comes late is dropped.
    void Stop();
    bool IsBusy() const { return m_speaking.Running(); }
    /// The service gave no sound for a sentence in time.
    engine::Event<> OnFailed;

    BOOST_DESCRIBE_CLASS(Speaker, (engine::Component), (), (), ())

private:
    using Sentence = LOM::Moxel::WebSocketOfVTA::Sentence;
    /// One of the two, or none when it failed.
    struct Sound {
        Sentence face;
        engine::Asset<engine::AudioClip> voice;
    };

    engine::Task<> Fetch();
    engine::Task<> Speak();
    engine::Task<Sound> MakeWithFace(std::string sentence);
    engine::Task<Sound> MakeVoice(std::string sentence);

    /// Its line is opened with the first sentence, and kept.
    std::shared_ptr<LOM::Moxel::WebSocketOfVTA> m_lips;
    std::shared_ptr<Telvo::Zuzi::QEL::AIChat::Protocol::ITtsSession> m_voice;
    engine::Answer<std::string> m_sound;

    /// It may have been taken away in the middle of a word.
    bool HasFace() const { return m_face && m_face->ActiveAndEnabled(); }

    engine::Ref<Face> m_face;
    engine::Ref<engine::AudioSource> m_source;
    std::deque<std::string> m_texts;
    std::deque<Sound> m_ready;
    engine::TaskHandle m_fetching, m_speaking;
    /// Without lips that move, the rest is said by the voice alone.
    bool m_failed = false, m_lipsFailed = false;
};

/// Has a text spoken that may still grow: each sentence once it's complete.
class Reading {
public:
    explicit Reading(Speaker& speaker) : m_speaker(&speaker) {}

    /// `complete`: nothing comes after it.
    void Follow(std::string_view text, bool complete = false);

private:
    const engine::Ref<Speaker> m_speaker;
    /// How much of the text has been handed on, in bytes.
    size_t m_read = 0;
};

}  // namespace Hotfix
