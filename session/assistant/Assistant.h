#pragma once

#include "session/assistant/Hostess.h"
#include "session/assistant/Listener.h"
#include "session/assistant/Speaker.h"

namespace Hotfix {

/// Talks with 诺洛: in a panel at the side, by keyboard or voice. She answers aloud, where she stands in the
/// space, or as a voice alone.
class Assistant : public engine::Component {
public:
    void Open();
    void Close();
    bool IsOpen() const { return m_open; }
    /// A new question interrupts the answer to the last one.
    void Ask(const std::string& question);

    /// Whether "诺洛诺洛" opens the panel. Only after this user has agreed; survives a restart.
    static bool HearsHerName();
    void HearHerName(bool hears);

    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Assistant, (engine::Component), (), (), ())

private:
    using Result = Telvo::Zuzi::QEL::AIChat::Protocol::SmartChatResult;
    /// Of the talk.
    using Line = engine::Ref<engine::SceneObject>;

    void ListenForName(bool hears);
    void Wire(engine::SceneObject& panel);
    void Greet();
    void SayHello();
    void LookAtUser();
    engine::Task<> LookBack();
    void SendText();
    void Talk(bool begins);
    engine::Task<> Answer(std::string question);
    engine::Task<> ShowPicture(std::string address, Line line, std::string text);
    void Point(const std::string& intent);
    void Interrupt();
    /// She may have changed clothes, or come and gone.
    void MeetHostess();

    Line AddLine(const char* kind, const std::string& text);
    void SetLine(const Line& line, const std::string& text);
    /// One of her own, in the language of the talk.
    std::string TextOf(const char* name) const;
    void Tell(const char* key);
    void ShowNewest();
    /// Lit while somebody is listened to, grey without a microphone.
    void ShowTalkButton();
    void LookForHostess();

    engine::Ref<engine::SceneObject> m_panel;
    engine::Ref<Speaker> m_speaker;
    engine::Ref<Listener> m_listener;
    engine::Ref<Hostess> m_hostess, m_tappable;
    engine::Asset<engine::RenderTexture> m_closeUp;
    std::shared_ptr<Telvo::Zuzi::QEL::AIChat::Protocol::ISmartChatSession> m_chat;
    /// Her last line while it says nothing yet.
    Line m_unanswered;
    double m_lastNews = 0, m_patience = 0;
    /// When the talk button or key went down.
    double m_pressed = 0;
    /// When somebody looked for her, and when the panel last had her.
    double m_looked = 0, m_met = -1e9;
    /// Frames for which the talk's end is still to be brought into view.
    int m_scrolls = 0;
    bool m_hears = false, m_knowsName = false;
    bool m_open = false, m_stands = false, m_greeted = false;
    /// So was the last question that had a language.
    bool m_inEnglish = false;
    engine::TaskHandle m_answering, m_showing, m_pointing;
};

}  // namespace Hotfix
