#pragma once

#include "client/entrance/windows/Question.h"
#include "session/social/Face.h"
#include "session/social/MessageColumn.h"
#include "session/social/VoiceMessages.h"

namespace Hotfix {

/// A talk with somebody, or in a channel.
class TalkPage : public engine::Component {
public:
    engine::Ref<Face> face;
    engine::Ref<engine::ui::Label> name, state;
    engine::Ref<MessageColumn> column;
    /// Has a text field of either kind.
    engine::Ref<engine::SceneObject> field;
    /// Held while a voice message is spoken; `lit` is seen meanwhile.
    engine::Ref<engine::ui::Button> microphone, send, leave;
    /// For who can be reached, wherever they are.
    engine::Ref<engine::ui::Button> call;
    /// For who wants to be the user's friend.
    engine::Ref<engine::ui::Button> accept;
    engine::Ref<engine::SceneObject> lit;
    /// In the field's place while nothing can be written there, or while somebody speaks.
    engine::Ref<engine::ui::Label> closed;

    void Show(const Partner& partner, const std::string& called);
    void Send();
    void AskToLeave();
    void Call();
    void Accept();

    void OnCreated() override;
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(TalkPage, (engine::Component),
                         (face, name, state, column, field, microphone, send, leave, call, accept, lit,
                          closed, Send, AskToLeave, Call, Accept),
                         (), ())

private:
    void ShowTitle();
    void ShowInput();
    void KeepDraft();
    void LeaveChannel();
    void Speak(bool begins);
    void Tap(const std::shared_ptr<Line>& line);

    std::shared_ptr<Conversation> m_talk;
    engine::Subscription m_changes;
    std::string m_called;
    engine::Ref<VoiceRecorder> m_recorder;
    engine::Ref<VoicePlayer> m_player;
    bool m_hasMicrophone = false;
    /// In the last frame.
    bool m_isInCall = false;
    Telvo::Vask::Internal::UI::Question m_question;
};

}  // namespace Hotfix
