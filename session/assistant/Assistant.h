#pragma once

#include "session/assistant/AssistantCharacter.h"
#include "session/assistant/Speaker.h"
#include "session/assistant/SpeechInput.h"

namespace Hotfix {

/// The user's conversation with the assistant 诺洛 (Nollo), by keyboard or voice, in a panel at the side of
/// the screen.
///
/// The assistant answers in writing and aloud. If her character stands in the space, the character speaks;
/// otherwise only her voice is heard.
class Assistant : public engine::Component {
public:
    void Open();
    void Close();
    bool IsOpen() const { return m_isOpen; }
    /// Sends a question to the assistant. Interrupts the answer to the previous question.
    void Ask(const std::string& question);

    /// Returns whether the current user has turned on the wake word "诺洛诺洛", which opens the assistant's
    /// panel. The setting survives a restart.
    static bool IsWakeWordEnabled();
    void EnableWakeWord(bool on);

    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Assistant, (engine::Component), (), (), ())

private:
    using Result = Telvo::Zuzi::QEL::AIChat::Protocol::SmartChatResult;
    /// The object that shows one line of the conversation.
    using Line = engine::Ref<engine::SceneObject>;

    void ConnectSpeechInput();
    void SubscribeToMessages();
    void OnQuestionHeard(const std::string& text);
    void UpdateScrolling();
    void UpdateTalkKey();
    void ListenForWakeWord(bool on);
    void InitWakeWord();
    void OnPanelLoaded(engine::SceneObject& panel);
    void Greet();
    void SpeakGreeting();
    void TurnCharacterToUser();
    engine::Task<> TurnBackLater();
    void SendText();
    void OnTalkPressed();
    void OnTalkReleased();
    engine::Task<> RequestAnswer(std::string question);
    void SendQuestion(const std::string& question, const Line& line,
                      const std::shared_ptr<SpokenText>& spoken);
    void ShowAnswer(const Result& answer, const Line& line, SpokenText& spoken);
    engine::Task<> ShowPicture(std::string url, Line line, std::string text);
    void PointAtDestination(const std::string& intent);
    void StopAnswer();
    void ConnectCharacter();
    void ShowFace(engine::Maybe<AssistantCharacter> character);

    Line AddLine(const char* kind, const std::string& text);
    void SetLineText(const Line& line, const std::string& text);
    std::string BuiltInText(const char* name) const;
    void AddBuiltInLine(const char* key);
    void ScrollToEnd();
    void UpdateTalkButton();
    void AnnounceCharacter();

    engine::Ref<engine::SceneObject> m_panel;
    engine::Ref<Speaker> m_speaker;
    engine::Ref<SpeechInput> m_speechInput;
    /// `m_character`: the character that speaks the answers. `m_announcedCharacter`: the character that
    /// AnnounceCharacter() found last.
    engine::Ref<AssistantCharacter> m_character, m_announcedCharacter;
    /// The texture that shows the character's face in the panel.
    engine::Asset<engine::RenderTexture> m_faceTexture;
    std::shared_ptr<Telvo::Zuzi::QEL::AIChat::Protocol::ISmartChatSession> m_chat;
    /// The line for the next answer while it still shows only "…"; otherwise null.
    Line m_unansweredLine;
    /// `m_lastProgressAt`: when the last part of the current answer arrived, in seconds of game time.
    /// `m_timeoutSeconds`: how many seconds later the next part has to arrive.
    double m_lastProgressAt = 0, m_timeoutSeconds = 0;
    /// Time at which the talk button or key was pressed, in seconds of game time.
    double m_talkPressedAt = 0;
    /// `m_characterSearchedAt`: when the assistant's character was last searched for. `m_characterFoundAt`:
    /// when it was last found while the panel was open. Both in seconds of game time.
    double m_characterSearchedAt = 0, m_characterFoundAt = -1e9;
    /// Number of frames in which the conversation still has to be scrolled to its end.
    int m_framesToScroll = 0;
    /// `m_isWakeWordOn`: whether the microphone listens for the wake word. `m_isWakeWordReady`: whether
    /// InitWakeWord() was called.
    bool m_isWakeWordOn = false, m_isWakeWordReady = false;
    /// `m_isInSpace`: whether a space is shown, and not a loading screen. `m_hasGreeted`: whether the
    /// greeting has been spoken since the panel was opened.
    bool m_isOpen = false, m_isInSpace = false, m_hasGreeted = false;
    /// Whether the last question was in English. Questions without letters don't change this.
    bool m_inEnglish = false;
    engine::TaskHandle m_answerTask, m_pictureTask, m_turnBackTask;
};

}  // namespace Hotfix
