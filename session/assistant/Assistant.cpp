#include "session/assistant/Assistant.h"

#include <cctype>

#include "client/core/CoreEvent.h"
#include "client/core/GlobalData.h"
#include "client/core/Lang.h"
#include "client/core/Localization.h"
#include "client/core/assets/LocalCacheTools.h"
#include "client/entrance/MetaLogic.h"
#include "client/entrance/guide/GuideMessages.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/facade/AssistantMessages.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/player/rig/Player.h"
#include "client/ui/UIManager.h"
#include "client/ui/Utils.h"
#include "client/venue/pool/SeatsPool.h"
#include "client/voice/RtcClient.h"
#include "client/voice/record/AudioRecordManager.h"
#include "client/voice/wakeup/IWakeupService.h"
#include "engine/device/Preferences.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/ScrollView.h"
#include "engine/ui/widgets/Selectable.h"
#include "session/TextField.h"
#include "session/UserPreferenceKey.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using namespace AIChat::Protocol;
using BeginnerGuide::GuideMessages;
using engine::SceneObject;
using MetaCore::Lang;
using MetaCore::LocalCacheTools;
using MetaCore::Localization;
using Rtc::AudioRecordManager;
using Rtc::RecordSourceType;
using Rtc::RtcClient;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::InputSDK::Player;
using Telvo::APPFramework::Utility::App;
using Telvo::VR::Vask::AssistantMessages;
using UI::UIManager;

namespace {

/// Timeouts for the next part of an answer, in seconds. `PictureTimeout` applies while the service reports
/// that it's still working, for example on a picture.
constexpr double AnswerTimeout = 10, PictureTimeout = 60;

/// Returns the key of the current user's preference for the wake word. The value 1 means on.
std::string WakeWordKey() { return UserPreferenceKey("nollo_hears_her_name"); }

/// Returns true for English and false for Chinese. Returns std::nullopt if the text has no letters, such as
/// "1 + 1": the conversation then continues in its current language.
std::optional<bool> IsEnglish(std::string_view text) {
    // In UTF-8, each Chinese character begins with one of these bytes.
    const auto beginsChinese = [](char byte) { return byte >= '\xE4' && byte <= '\xE9'; };
    if (std::ranges::any_of(text, beginsChinese)) return false;
    const auto isLatin = [](unsigned char byte) { return std::isalpha(byte) != 0; };
    if (std::ranges::any_of(text, isLatin)) return true;
    return std::nullopt;
}

/// Returns whether the user is in a theatre. The assistant's key and wake word don't work there, because the
/// assistant is a guide to the square.
bool IsInTheatre() { return static_cast<bool>(engine::Scenes::Get().FindFirst<SeatsPool>()); }

/// Returns whether the assistant's key opens the panel at the moment. It doesn't while the user types, in a
/// theatre, and while a window is shown, which would cover the panel.
bool CanOpenByKey() {
    return !engine::ui::EventSystem::IsTyping() && !UIManager::Instance()->HasShowingWindow<UI::BaseUI>() &&
           !IsInTheatre();
}

bool IsInCall() { return RtcClient::IsInstanceValid() && RtcClient::Instance()->IsInCall(); }

}  // namespace

void Assistant::OnCreated() {
    m_speaker = Owner().AddComponent<Speaker>();
    m_speechInput = Owner().AddComponent<SpeechInput>();
    m_speaker->OnFailed += {this, [this] { AddBuiltInLine("nollo_voiceless"); }};
    ConnectSpeechInput();
    SubscribeToMessages();
}

/// Shows the recognised words in the panel's text field while the user speaks. At the end, OnQuestionHeard()
/// sends them as a question.
void Assistant::ConnectSpeechInput() {
    const auto onHeard = [this](const std::string& text) {
        if (m_panel) SetTextIn(*m_panel->Find("Card/Row/Field"), text);
    };
    const auto onFailed = [this] {
        UpdateTalkButton();
        AddBuiltInLine("nollo_silent");
    };
    m_speechInput->OnHeard += {this, onHeard};
    m_speechInput->OnFailed += {this, onFailed};
    m_speechInput->OnDone += {this, &Assistant::OnQuestionHeard};
}

/// Called when the user has finished a spoken question. `text` is empty if no speech was recognised.
void Assistant::OnQuestionHeard(const std::string& text) {
    UpdateTalkButton();
    if (text.empty()) {
        AddBuiltInLine("nollo_not_heard");
        return;
    }
    // Clear the field, which still shows the recognised words.
    if (m_panel) SetTextIn(*m_panel->Find("Card/Row/Field"), "");
    Ask(text);
}

void Assistant::SubscribeToMessages() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    // For StartNolloVoiceCheck, show only a tip instead of opening the panel. The guide for new users posts
    // this topic when it has introduced the assistant, but also when the user closes it early.
    const auto showTip = [] { UI::Utils::ShowTips("nollo_is_here"); };
    bus.Subscribe(GuideMessages::StartNolloVoiceCheck, {this, showTip}, engine::Immediately);
    bus.Subscribe(GuideMessages::OpenVoiceCheckWindow, {this, &Assistant::Open}, engine::Immediately);

    const auto onLoadingScreenClosed = [this](bool hasArrived) {
        m_isInSpace = hasArrived;
        if (hasArrived) ListenForWakeWord(IsWakeWordEnabled());
    };
    bus.Subscribe(Loading::LoadingMessages::OnLoadingPanelEnd, {this, onLoadingScreenClosed},
                  engine::Immediately);

    // When the user enters a space, a loading screen covers it until OnLoadingPanelEnd.
    const auto onCoreEvent = [this](const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
        if (event->type != MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed) return;
        m_isInSpace = false;
        // End a spoken question now. Behind the loading screen, the release of the talk button or key isn't
        // noticed, and the microphone would stay on.
        if (m_speechInput->IsListening()) OnTalkReleased();
    };
    bus.Subscribe(MetaCore::Message::Type::InternalCoreEvent, {this, onCoreEvent}, engine::Immediately);
}

void Assistant::OnFrame() {
    if (!m_isInSpace) return;
    if (m_isOpen && m_panel) ConnectCharacter();
    UpdateScrolling();
    AnnounceCharacter();

    // Stop speaking during a call, because the other player would hear the assistant. Also stop while the
    // application is paused, because the user can't hear her. Her answers can still be read.
    if (m_speaker->IsBusy() && (IsInCall() || engine::Application::Get().Paused())) m_speaker->Stop();

    if (App::IsPC()) UpdateTalkKey();
}

/// Scrolls the conversation to its end for the number of frames that ScrollToEnd() has set.
void Assistant::UpdateScrolling() {
    if (m_framesToScroll == 0 || !m_panel) return;
    --m_framesToScroll;
    constexpr float LowerEnd = 0;
    m_panel->Find("Card/Talk")->GetComponent<engine::ui::ScrollView>()->SetVerticalPosition(LowerEnd);
}

/// Handles the key that opens the panel, and that is held while the user talks.
void Assistant::UpdateTalkKey() {
    constexpr auto TalkKey = engine::ui::KeyCode('u');
    const engine::Input& keys = engine::Input::Get();
    if (keys.KeyWentDown(TalkKey) && CanOpenByKey()) {
        Open();
        OnTalkPressed();
    }
    if (keys.KeyWentUp(TalkKey) && m_speechInput->IsListening()) OnTalkReleased();
}

/// Tells scripts of the space once a second which object is the assistant's character. That object is
/// replaced when she changes clothes. Also opens the panel when the user taps the character.
void Assistant::AnnounceCharacter() {
    constexpr double Interval = 1;
    if (engine::Now() - m_characterSearchedAt < Interval) return;
    m_characterSearchedAt = engine::Now();

    const auto character = AssistantCharacter::Find();
    if (!character) return;
    engine::MessageBus::Get().Post(AssistantMessages::AssistantIsHere, &character->Owner());

    const bool isNew = character != m_announcedCharacter;
    if (!isNew) return;
    m_announcedCharacter = character;
    character->OnTapped += {this, &Assistant::Open};
}

// ---- The wake word

bool Assistant::IsWakeWordEnabled() { return engine::Preferences::Get().GetInt(WakeWordKey()) == 1; }

void Assistant::EnableWakeWord(bool on) {
    engine::Preferences::Get().SetInt(WakeWordKey(), on ? 1 : 0);
    ListenForWakeWord(on);
}

/// Starts or stops the microphone and the recognition of the wake word.
void Assistant::ListenForWakeWord(bool on) {
    if (on == m_isWakeWordOn) return;
    m_isWakeWordOn = on;

    const auto wakeup = ServiceManager::Get<Wakeup::Protocol::IWakeupService>();
    AudioRecordManager& microphone = *AudioRecordManager::Instance();
    if (on) {
        if (!m_isWakeWordReady) InitWakeWord();
        wakeup->Start(/*wakeupWordPath=*/"");
        microphone.StartRecord(RecordSourceType::RecordTypeWakeup);
    } else {
        microphone.StopRecord(RecordSourceType::RecordTypeWakeup);
        wakeup->Stop();
    }
}

/// Prepares the recognition of the wake word, but doesn't start it.
void Assistant::InitWakeWord() {
    m_isWakeWordReady = true;
    const auto wakeup = ServiceManager::Get<Wakeup::Protocol::IWakeupService>();
    wakeup->Init(MetaEntrance::MetaLogic::Instance->VoiceAppId());
    // The recogniser doesn't open the microphone itself: `onSound` passes it the sound.
    wakeup->EnableExternalAudioRecord(true);
    // Open the panel when the user says the wake word. This callback runs on the recogniser's thread, but
    // scenes can only be used on the main thread.
    wakeup->OnWakeupSuccess() = [](const std::string&) {
        engine::MainThreadQueue::Get().Queue([] {
            const auto assistant = engine::Scenes::Get().FindFirst<Assistant>();
            if (assistant && assistant->m_isInSpace && !IsInTheatre()) assistant->Open();
        });
    };
    const auto onSound = [wakeup](std::span<const uint8_t> frame) { wakeup->WritePcm(frame); };
    AudioRecordManager::Instance()->Subscribe(Rtc::RecordDataType::RecordTypeWakeup, {this, onSound});
}

void Assistant::OnDestroyed() {
    Close();
    ListenForWakeWord(false);
    if (m_isWakeWordReady) ServiceManager::Get<Wakeup::Protocol::IWakeupService>()->Release();
}

// ---- The panel

/// Opens the panel. When it's opened for the first time, it has to be loaded before.
void Assistant::Open() {
    if (m_isOpen) return;
    m_isOpen = true;
    m_hasGreeted = false;
    // Reserve the microphone until the panel is closed, so that players nearby don't hear the questions.
    AudioRecordManager::Instance()->StartRecord(RecordSourceType::RecordTypeAssistantUI);

    if (m_panel) {
        UIManager::Instance()->Open(m_panel.Get());
        Greet();
        return;
    }
    const auto onLoaded = [this](engine::Maybe<UI::BaseUI> panel) {
        if (panel) {
            OnPanelLoaded(panel->Owner());
            return;
        }
        // Report no error if the user has closed the panel while it was being loaded.
        if (m_isOpen) UI::Utils::ShowTips("nollo_silent");
        Close();
    };
    UIManager::Instance()->OpenPanel("UI/AssistantPanel.prefab", {this, onLoaded});
}

/// Closes the panel, and ends everything that it has begun.
void Assistant::Close() {
    if (!m_isOpen) return;
    m_isOpen = false;
    StopAnswer();
    m_speechInput->Cancel();
    AudioRecordManager::Instance()->StopRecord(RecordSourceType::RecordTypeAssistantUI);
    if (m_character) m_character->RenderFaceTo(nullptr);
    m_character = nullptr;

    if (!m_panel) return;
    // Finish the word that is being composed. Otherwise, its letters would be lost when the field is hidden.
    CommitComposition(*m_panel->Find("Card/Row/Field"));
    UIManager::Instance()->Close(m_panel.Get());
}

void Assistant::OnPanelLoaded(SceneObject& panel) {
    m_panel = &panel;
    const auto connect = [&](const char* button, void (Assistant::*action)()) {
        panel.Find(button)->GetComponent<engine::ui::Button>()->onClick += {this, action};
    };
    connect("Card/Close", &Assistant::Close);
    connect("Card/Row/Send", &Assistant::SendText);
    // On a real keyboard, the Enter key sends the question, too. In a headset, the field has no InputField.
    if (const auto field = panel.Find("Card/Row/Field")->GetComponent<engine::ui::InputField>())
        field->onSubmit += {this, [this](const std::string&) { SendText(); }};
    const auto talk = panel.Find("Card/Row/Talk")->GetComponent<engine::ui::PressTrigger>();
    talk->onDown += {this, [this](engine::ui::PointerData&) { OnTalkPressed(); }};
    talk->onUp += {this, [this](engine::ui::PointerData&) { OnTalkReleased(); }};

    // The user may have closed the panel while it was being loaded.
    if (m_isOpen)
        Greet();
    else
        UIManager::Instance()->Close(&panel);
}

/// Prepares the panel that the user has just opened, and greets them.
void Assistant::Greet() {
    ScrollToEnd();
    ConnectCharacter();
    UpdateTalkButton();
    TurnCharacterToUser();
    const bool isConversationEmpty = m_panel->Find("Card/Talk/List")->ChildCount() == 0;
    if (isConversationEmpty) AddBuiltInLine("nollo_greets");
    // Don't say the greeting aloud while the microphone is listening, or it would be recorded.
    if (!m_speechInput->IsListening()) SpeakGreeting();
}

void Assistant::SpeakGreeting() {
    m_hasGreeted = true;
    SpokenText(*m_speaker).Update(BuiltInText("nollo_greets"), /*complete=*/true);
}

void Assistant::TurnCharacterToUser() {
    if (m_character && Player::IsInstanceValid())
        m_character->TurnTo(Player::Instance()->Transform().Position());
}

/// Connects the panel and the speaker with the assistant's character. Called every frame while the panel
/// is open, because the character can appear, disappear or change clothes, which replaces its object.
void Assistant::ConnectCharacter() {
    // If the character disappears, wait this many seconds before stopping the answer. It may only be changing
    // clothes: a new object then replaces it after a moment, and continues the answer.
    constexpr double SecondsToReappear = 2;
    const auto character = m_isInSpace ? AssistantCharacter::Find() : nullptr;
    if (character) m_characterFoundAt = engine::Now();
    const bool mayReappear =
        !character && m_isInSpace && engine::Now() - m_characterFoundAt < SecondsToReappear;
    if (mayReappear) return;

    if (character != m_character) {
        if (!character) m_speaker->Stop();
        if (m_character) m_character->RenderFaceTo(nullptr);
        m_character = character;
        ShowFace(character);
    }
    // The face moves its lips while the speaker speaks.
    m_speaker->SetFace(character ? character->Face().Get() : nullptr);
}

/// Shows the character's face in the panel, or hides the picture if `character` is null.
void Assistant::ShowFace(engine::Maybe<AssistantCharacter> character) {
    const auto picture = m_panel ? m_panel->Find("Card/Face") : nullptr;
    if (!picture) return;
    if (character) {
        constexpr int Size = 256;
        if (!m_faceTexture) m_faceTexture = engine::Asset<engine::RenderTexture>::Make(Size, Size);
        character->RenderFaceTo(m_faceTexture);
        picture->GetComponent<engine::ui::RawImage>()->SetPicture(m_faceTexture);
    }
    picture->SetActive(static_cast<bool>(character));
}

/// Adds a line to the conversation. `kind` is "Mine" for the user's lines, "Hers" for the assistant's, or
/// "Picture".
Assistant::Line Assistant::AddLine(const char* kind, const std::string& text) {
    if (!m_panel) return {};
    SceneObject& list = *m_panel->Find("Card/Talk/List");

    // Limit the number of lines: users don't read old ones again.
    constexpr size_t MaxLines = 40, Oldest = 0;
    if (list.ChildCount() >= MaxLines) list.Child(Oldest).Destroy();

    const Line line = engine::Instantiate(*m_panel->Find("Templates/" + std::string(kind)), &list);
    line->SetActive(true);
    SetLineText(line, text);
    return line;
}

/// Replaces the text of a line in the conversation. Does nothing if the line has been removed.
void Assistant::SetLineText(const Line& line, const std::string& text) {
    if (!line) return;
    // The answer has begun to arrive in this line, so StopAnswer() must not remove it any more.
    if (line == m_unansweredLine) m_unansweredLine = nullptr;
    if (const auto label = line->GetComponentBelow<engine::ui::Label>()) label->SetText(text);
    ScrollToEnd();
}

void Assistant::ScrollToEnd() {
    // Scroll in several frames, because the list doesn't get its new height until the next layout.
    m_framesToScroll = 3;
}

/// Returns one of the assistant's built-in texts, in the language of the conversation.
std::string Assistant::BuiltInText(const char* name) const {
    const std::string key = m_inEnglish ? std::string(name) + "_english" : name;
    const std::string text = Lang::Instance().FormatString(key);
    // Lang has only a few of these texts. Don't use Localization::Get() for the others: its non-breaking
    // spaces would prevent line breaks.
    return text.empty() ? Localization::Get1(key) : text;
}

void Assistant::AddBuiltInLine(const char* key) { AddLine("Hers", BuiltInText(key)); }

// ---- Questions

void Assistant::SendText() {
    const SceneObject& field = *m_panel->Find("Card/Row/Field");
    CommitComposition(field);
    const std::string text(engine::Trim(TextIn(field)));
    if (text.empty()) return;
    SetTextIn(field, "");
    Ask(text);
}

/// Begins to listen to a question.
void Assistant::OnTalkPressed() {
    m_talkPressedAt = engine::Now();
    if (!AudioRecordManager::HasMicrophone()) {
        AddBuiltInLine("nollo_no_microphone");
    } else if (IsInCall()) {
        // Don't listen during a call, because the other player would hear the question.
        AddBuiltInLine("nollo_in_call");
    } else {
        StopAnswer();
        m_speechInput->Begin();
    }
    UpdateTalkButton();
}

/// Ends the spoken question, whose text then arrives in OnQuestionHeard().
void Assistant::OnTalkReleased() {
    // Presses that are shorter than this many seconds count as a tap, not as a question.
    constexpr double ShortestQuestion = 0.3;
    const bool isTap = m_speechInput->IsListening() && engine::Now() - m_talkPressedAt < ShortestQuestion;
    if (isTap) {
        m_speechInput->Cancel();
        // If the microphone was listening when the panel opened, the greeting hasn't been spoken yet.
        if (m_panel && !m_hasGreeted)
            SpeakGreeting();
        else
            AddBuiltInLine("nollo_hold_to_talk");
    } else {
        m_speechInput->End();
    }
    UpdateTalkButton();
}

/// Updates the talk button: lit while the microphone listens to the user, grey if there is no microphone.
void Assistant::UpdateTalkButton() {
    if (!m_panel) return;
    const SceneObject& talk = *m_panel->Find("Card/Row/Talk");
    talk.Find("On")->SetActive(m_speechInput->IsListening());
    talk.GetComponent<engine::ui::Button>()->SetInteractable(!engine::Microphone::Devices().empty());
}

/// Stops the current answer, whether it's still arriving or being spoken.
void Assistant::StopAnswer() {
    if (const auto chat = std::exchange(m_chat, nullptr)) chat->Stop();
    m_answerTask.Stop();
    m_pictureTask.Stop();
    m_speaker->Stop();
    // Remove the line of an answer that hasn't begun to arrive.
    if (const Line line = std::exchange(m_unansweredLine, nullptr)) line->Destroy();
}

void Assistant::Ask(const std::string& question) {
    StopAnswer();
    m_inEnglish = IsEnglish(question).value_or(m_inEnglish);
    AddLine("Mine", question);
    m_answerTask = StartTask(RequestAnswer(question));
}

/// Sends a question, then shows and speaks the answer while it arrives. Ends when the answer is complete, or
/// when no part of it has arrived for too long.
engine::Task<> Assistant::RequestAnswer(std::string question) {
    const Line line = AddLine("Hers", "…");
    m_unansweredLine = line;
    const auto spoken = std::make_shared<SpokenText>(*m_speaker);
    m_lastProgressAt = engine::Now();
    m_timeoutSeconds = AnswerTimeout;

    m_chat = ServiceManager::Get<IAIChatService>()->NewSmartChatSession();
    // The complete answer, or an error; std::nullopt until it arrives.
    std::optional<AIResult<Result>> result;
    const auto onResult = [&result](const AIResult<Result>& complete) { result = complete; };
    m_chat->OnResult() += {this, onResult};
    m_chat->SetSkillId(MetaEntrance::MetaLogic::Instance->SmartChatSkillID());
    m_chat->Start();
    SendQuestion(question, line, spoken);

    // Wait for the complete answer. Each part that arrives starts the timeout again.
    while (!result && engine::Now() - m_lastProgressAt < m_timeoutSeconds) co_await engine::NextFrame();
    if (const auto chat = std::exchange(m_chat, nullptr)) chat->Stop();
    const bool hasAnswer = result && result->Data;
    if (hasAnswer)
        ShowAnswer(*result->Data, line, *spoken);
    else
        SetLineText(line, BuiltInText("nollo_silent"));
}

/// Sends a question. While the answer arrives, shows it in `line` and speaks it with `spoken`.
void Assistant::SendQuestion(const std::string& question, const Line& line,
                             const std::shared_ptr<SpokenText>& spoken) {
    const auto onProgress = [this, line, spokenText = spoken.get()](const std::string& answerSoFar) {
        m_lastProgressAt = engine::Now();
        // The service sends an empty text while it's still working, for example on a picture. Wait longer.
        m_timeoutSeconds = answerSoFar.empty() ? PictureTimeout : AnswerTimeout;
        if (answerSoFar.empty()) return;
        SetLineText(line, answerSoFar);
        spokenText->Update(answerSoFar);
    };
    engine::JsonData context;
    context["space"] = MetaCore::GlobalData::Instance().GetCurSpaceId();
    // `spoken` owns the callback: when RequestAnswer() ends and destroys it, the callback isn't called any
    // more.
    m_chat->TextChat(question, /*tags=*/{}, context.Write(), {spoken, onProgress});
}

/// Shows a complete answer in `line`, and speaks the part of it that `spoken` hasn't read yet.
void Assistant::ShowAnswer(const Result& answer, const Line& line, SpokenText& spoken) {
    if (answer.ImageResult) {
        m_pictureTask = StartTask(ShowPicture(answer.ImageResult->Url, line, BuiltInText("nollo_has_drawn")));
        return;
    }

    std::string text = answer.TextResult ? answer.TextResult->Answer : "";
    if (text.empty()) text = BuiltInText("nollo_cannot_answer");
    SetLineText(line, text);
    spoken.Update(text, /*complete=*/true);
    if (answer.Intent) PointAtDestination(*answer.Intent);
}

/// Makes the assistant's character point at the place that an answer is about. `intent` is JSON whose
/// "destination" is a position in this space, such as "0 1.5 3". Other destinations are ignored.
void Assistant::PointAtDestination(const std::string& intent) {
    const std::string destination = engine::JsonData::Parse(intent).GetValue("destination", "");
    const std::vector<std::string> numbers = engine::Split(destination, " ");
    if (!m_character || numbers.size() != 3) return;
    const auto number = [&](size_t i) { return engine::ParseFloat(numbers[i]).value_or(0); };
    m_character->PointAt({number(0), number(1), number(2)});
    m_turnBackTask = StartTask(TurnBackLater());
}

/// Makes the character look at the user again when they have seen where it points.
engine::Task<> Assistant::TurnBackLater() {
    constexpr double PointingSeconds = 5;
    co_await engine::Seconds(PointingSeconds);
    TurnCharacterToUser();
}

/// Loads the picture that an answer consists of, and adds it to the conversation. `text` introduces it, in
/// the line above.
engine::Task<> Assistant::ShowPicture(std::string url, Line line, std::string text) {
    const engine::AwaitableCallback<int32_t, LocalCacheTools::Picture> loaded;
    const auto onLoaded = [loaded](int32_t code, const LocalCacheTools::Picture& picture) {
        loaded(code, picture);
    };
    LocalCacheTools::LoadTexture2D(url, {this, onLoaded});
    const auto result = co_await loaded.WithTimeout(AnswerTimeout);
    const LocalCacheTools::Picture picture = result ? std::get<1>(*result) : nullptr;
    if (!picture) {
        SetLineText(line, BuiltInText("nollo_silent"));
        co_return;
    }

    SetLineText(line, text);
    SpokenText(*m_speaker).Update(text, /*complete=*/true);
    const Line pictureLine = AddLine("Picture", "");
    const auto image = pictureLine->GetComponentBelow<engine::ui::RawImage>();
    image->SetPicture(picture);
    // All pictures have the same width. Adapt the height to the proportions of this one.
    const float ratio = static_cast<float>(picture->Height()) / static_cast<float>(picture->Width());
    const float height = image->Rectangle().Size().x * ratio;
    image->Rectangle().SetHeight(height);
    pictureLine->GetComponent<engine::ui::LayoutElement>()->SetPreferredHeight(height);
}

}  // namespace Hotfix
