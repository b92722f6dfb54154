#pragma once

#include <deque>

#include "client/voice/chat/IAIChatService.h"
#include "client/voice/lips/VoiceExpression.h"
#include "client/voice/lips/WebSocketOfVTA.h"
#include "engine/scene/AwaitableCallback.h"

namespace Hotfix {

/// Speaks sentences one after the other. If there is a face, it moves its lips; otherwise, only a voice is
/// heard. Fetches the sound of the next sentences while one is being spoken.
class Speaker : public engine::Component {
public:
    using Face = LOM::Moxel::VoiceExpression;

    /// Sets the face that speaks the next sentences, or null to use only a voice. If this replaces a face
    /// that is still active, calls Stop() first.
    void SetFace(Face* face);
    /// Adds a sentence to the queue. After a failure, ignores all sentences until Stop() is called.
    void Say(std::string sentence);
    /// Stops speaking at once and closes the mouth. Drops all sentences, even if their sound arrives later.
    void Stop();
    bool IsBusy() const { return m_speakTask.Running(); }
    /// Raised if the sound for a sentence can't be fetched or takes too long.
    engine::Event<> OnFailed;

    BOOST_DESCRIBE_CLASS(Speaker, (engine::Component), (), (), ())

private:
    using Sentence = LOM::Moxel::WebSocketOfVTA::Sentence;
    /// The sound of a sentence, either with lip movements (`lipSync`) or without (`voice`). Both are null if
    /// the request failed.
    struct Sound {
        Sentence lipSync;
        engine::Asset<engine::AudioClip> voice;
    };

    engine::Task<> FetchSounds();
    engine::Task<> PlaySounds();
    engine::Task<Sound> FetchLipSync(std::string sentence);
    engine::Task<Sound> FetchVoice(std::string sentence);

    /// Connection to the lip-sync service. Opened for the first sentence, and then kept open.
    std::shared_ptr<LOM::Moxel::WebSocketOfVTA> m_lipSyncService;
    std::shared_ptr<Telvo::Zuzi::QEL::AIChat::Protocol::ITtsSession> m_voiceSession;
    /// Called with the sound that FetchVoice() is waiting for; an empty text means an error.
    engine::AwaitableCallback<std::string> m_onVoice;

    /// Returns whether there is a face that can speak. The face may disappear while it's speaking.
    bool HasFace() const { return m_face && m_face->ActiveAndEnabled(); }

    engine::Ref<Face> m_face;
    engine::Ref<engine::AudioSource> m_source;
    /// The sentences whose sound hasn't been requested yet.
    std::deque<std::string> m_texts;
    /// The sound of the next sentences.
    std::deque<Sound> m_sounds;
    engine::TaskHandle m_fetchTask, m_speakTask;
    /// `m_hasFailed`: no sound could be fetched, so sentences are ignored until Stop(). `m_hasLipSyncFailed`:
    /// the lip-sync service has failed, so sentences are spoken without a face until Stop().
    bool m_hasFailed = false, m_hasLipSyncFailed = false;
};

/// Reads a growing text aloud: speaks each sentence as soon as it's complete.
class SpokenText {
public:
    explicit SpokenText(Speaker& speaker) : m_speaker(&speaker) {}

    /// Speaks the sentences that have been completed since the last call. `text` is the whole text so far;
    /// `complete` means that it won't grow any more.
    void Update(std::string_view text, bool complete = false);

private:
    const engine::Ref<Speaker> m_speaker;
    /// Number of bytes of the text that have already been passed on to the speaker.
    size_t m_bytesRead = 0;
};

}  // namespace Hotfix
