#pragma once

#include "client/entrance/windows/Question.h"
#include "session/social/Face.h"
#include "session/social/MessageColumn.h"
#include "session/social/VoiceMessages.h"

namespace Hotfix {

/// The page of a conversation with a player or in a channel.
class TalkPage : public engine::Component {
public:
    engine::Ref<Face> face;
    engine::Ref<engine::ui::Label> name, state;
    engine::Ref<MessageColumn> column;
    /// The object with the text field for messages: an InputField, or a VrInputField on headsets.
    engine::Ref<engine::SceneObject> field;
    /// The user holds down `microphone` to record a voice message. While it's recorded, the highlight `lit`
    /// is visible.
    engine::Ref<engine::ui::Button> microphone, send, leave;
    /// Calls the partner, who may be in another space. Hidden in channels, for friends who are offline, and
    /// while `accept` is visible.
    engine::Ref<engine::ui::Button> call;
    /// Accepts the partner's friend request; hidden if there is none.
    engine::Ref<engine::ui::Button> accept;
    engine::Ref<engine::SceneObject> lit;
    /// Replaces the text field during a ban and while a voice message is recorded, and says why.
    engine::Ref<engine::ui::Label> closed;

    /// Shows the chat with `partner`. If it's already open, only scrolls to its end.
    void Show(const Partner& partner, const std::string& partnerName);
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
    void StopAudioWhenCallBegins();
    void SaveDraft();
    void LeaveChannel();
    void BeginRecording();
    void SendRecording();
    void OnLineTapped(const std::shared_ptr<ChatLine>& line);

    std::shared_ptr<Conversation> m_conversation;
    engine::Subscription m_conversationSubscription;
    std::string m_partnerName;
    engine::Ref<VoiceRecorder> m_recorder;
    engine::Ref<VoicePlayer> m_player;
    bool m_hasMicrophone = false;
    /// Whether the user was in a call in the last frame.
    bool m_wasInCall = false;
    Telvo::Vask::Internal::UI::Question m_question;
};

}  // namespace Hotfix
