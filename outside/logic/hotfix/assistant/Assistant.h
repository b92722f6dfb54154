#pragma once

#include "outside/logic/hotfix/assistant/Hostess.h"
#include "outside/logic/hotfix/assistant/Listener.h"
#include "outside/logic/hotfix/assistant/Speaker.h"

namespace Hotfix {

/// Talks with 诺洛: in a panel at the side, by keyboard or voice. She answers aloud, where she stands in the
/// space, or as a voice alone.
class Assistant : public engine::Component {
public:
    void Open();
    void Close();
    /// A new question interrupts the answer to the last one.
    void Ask(const std::string& question);

    /// Whether "诺洛诺洛" opens the panel. Only after the user has agreed; survives a restart.
    static bool HearsHerName();
    void HearHerName(bool hears);

    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Assistant, (engine::Component), (), (), ())

private:
    using Result = Telvo::Zuzi::QEL::AIChat::Protocol::SmartChatResult;

    void Wire(engine::SceneObject& panel);
    void Greet();
    void SendText();
    void Talk(bool begins);
    engine::Task<> Answer(std::string question);
    /// Has those sentences spoken that are complete and new.
    void SpeakOn(const std::string& answer, bool complete);
    engine::Task<> ShowPicture(std::string address);
    void Point(const std::string& intent);
    void Interrupt();
    /// She may have changed clothes, or come and gone.
    void MeetHostess();

    /// A line of the talk; the text of her last one grows.
    void AddLine(const char* kind, const std::string& text);
    void SetLine(const std::string& text);
    void Tell(const char* key);
    void LookForHostess();

    engine::Ref<engine::SceneObject> m_panel, m_line;
    engine::Ref<Speaker> m_speaker;
    engine::Ref<Listener> m_listener;
    engine::Ref<Hostess> m_hostess, m_tappable;
    engine::Asset<engine::RenderTexture> m_closeUp;
    std::shared_ptr<Telvo::Zuzi::QEL::AIChat::Protocol::ISmartChatSession> m_chat;
    /// How much of the answer has been handed to the speaker, in bytes.
    size_t m_spoken = 0;
    double m_lastNews = 0;
    double m_looked = 0;
    /// Frames for which the talk's end is still to be brought into view.
    int m_scrolls = 0;
    bool m_hears = false, m_knowsName = false;
    bool m_open = false, m_stands = false;
    engine::TaskHandle m_answering, m_showing;
};

}  // namespace Hotfix
