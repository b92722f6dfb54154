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
    bool IsOpen() const { return m_open; }
    /// Sends a question to the assistant. Interrupts the answer to the previous question.
    void Ask(const std::string& question);

    /// Returns whether the current user has turned on the wake word "诺洛诺洛", which opens the assistant's
    /// panel. The setting survives a restart.
    static bool IsWakeWordEnabled();
    void EnableWakeWord(bool hears);

    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Assistant, (engine::Component), (), (), ())

private:
    using Result = Telvo::Zuzi::QEL::AIChat::Protocol::SmartChatResult;
    /// The object that shows one line of the conversation.
    using Line = engine::Ref<engine::SceneObject>;

    /// Connects the panel with the speech recognition.
    void ConnectSpeechInput();
    void SubscribeToMessages();
    void OnQuestionHeard(const std::string& text);
    /// Keeps the conversation at its end while `m_scrolls` says so.
    void UpdateScrolling();
    /// Handles the key that opens the panel, and that is held while the user talks.
    void UpdateTalkKey();
    void ListenForWakeWord(bool hears);
    /// Prepares the recognition of the wake word, but doesn't start it.
    void InitWakeWord();
    void OnPanelLoaded(engine::SceneObject& panel);
    void Greet();
    void SpeakGreeting();
    void LookAtUser();
    engine::Task<> TurnBackLater();
    void SendText();
    /// Begins to listen to a question.
    void OnTalkPressed();
    void OnTalkReleased();
    engine::Task<> RequestAnswer(std::string question);
    /// Shows a complete answer in `line`, and speaks the part of it that `spoken` hasn't read yet.
    void ShowAnswer(const Result& answer, const Line& line, SpokenText& spoken);
    engine::Task<> ShowPicture(std::string address, Line line, std::string text);
    void PointAtDestination(const std::string& intent);
    void StopAnswer();
    /// Connects the panel and the speaker with the assistant's character. Called every frame while the panel
    /// is open, because the character can appear, disappear or change clothes, which replaces its object.
    void ConnectCharacter();
    /// Shows the character's face in the panel, or hides the picture if `character` is null.
    void ShowFace(engine::Maybe<AssistantCharacter> character);

    /// Adds a line to the conversation. `kind` is "Mine" for the user's lines, "Hers" for the assistant's, or
    /// "Picture".
    Line AddLine(const char* kind, const std::string& text);
    void SetLine(const Line& line, const std::string& text);
    /// Returns one of the assistant's built-in texts, in the language of the conversation.
    std::string BuiltInText(const char* name) const;
    void AddBuiltInLine(const char* key);
    void ScrollToEnd();
    /// Updates the talk button: lit while the microphone listens to the user, grey if there is no microphone.
    void UpdateTalkButton();
    void AnnounceCharacter();

    engine::Ref<engine::SceneObject> m_panel;
    engine::Ref<Speaker> m_speaker;
    engine::Ref<SpeechInput> m_speechInput;
    /// `m_character`: the character that speaks the answers. `m_announced`: the character that
    /// AnnounceCharacter() found last.
    engine::Ref<AssistantCharacter> m_character, m_announced;
    /// The picture of the character's face in the panel.
    engine::Asset<engine::RenderTexture> m_closeUp;
    std::shared_ptr<Telvo::Zuzi::QEL::AIChat::Protocol::ISmartChatSession> m_chat;
    /// The line for the next answer while it still shows only "…"; otherwise null.
    Line m_unanswered;
    /// `m_lastProgress`: when the last part of the current answer arrived, in seconds of game time.
    /// `m_timeout`: how many seconds later the next part has to arrive.
    double m_lastProgress = 0, m_timeout = 0;
    /// Time at which the talk button or key was pressed, in seconds of game time.
    double m_talkPressedAt = 0;
    /// `m_searchedAt`: when the assistant's character was last searched for. `m_foundAt`: when it was last
    /// found while the panel was open. Both in seconds of game time.
    double m_searchedAt = 0, m_foundAt = -1e9;
    /// Number of frames in which the conversation still has to be scrolled to its end.
    int m_scrolls = 0;
    /// `m_hearsWakeWord`: whether the microphone listens for the wake word. `m_isWakeWordReady`: whether
    /// InitWakeWord() was called.
    bool m_hearsWakeWord = false, m_isWakeWordReady = false;
    /// `m_isInSpace`: whether a space is shown, and not a loading screen. `m_greeted`: whether the greeting
    /// has been spoken since the panel was opened.
    bool m_open = false, m_isInSpace = false, m_greeted = false;
    /// Whether the last question was in English. Questions without letters don't change this.
    bool m_inEnglish = false;
    engine::TaskHandle m_answering, m_showing, m_pointing;
};

}  // namespace Hotfix
