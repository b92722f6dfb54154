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

void Assistant::OnQuestionHeard(const std::string& text) {
    UpdateTalkButton();
    if (text.empty()) {
        AddBuiltInLine("nollo_not_heard");
        return;
    }
    if (m_panel) SetTextIn(*m_panel->Find("Card/Row/Field"), "");
    Ask(text);
}

void Assistant::SubscribeToMessages() {
    constexpr bool Immediately = true;
    engine::MessageBus& bus = engine::MessageBus::Get();
    // For StartNolloVoiceCheck, show only a tip instead of opening the panel. The guide for new users posts
    // this topic when it has introduced the assistant, but also when the user closes it early.
    const auto showTip = [] { UI::Utils::ShowTips("nollo_is_here"); };
    bus.Subscribe(GuideMessages::StartNolloVoiceCheck, {this, showTip}, Immediately);
    bus.Subscribe(GuideMessages::OpenVoiceCheckWindow, {this, &Assistant::Open}, Immediately);

    const auto onLoadingEnd = [this](bool isInSpace) {
        m_isInSpace = isInSpace;
        if (isInSpace) ListenForWakeWord(IsWakeWordEnabled());
    };
    bus.Subscribe(Loading::LoadingMessages::OnLoadingPanelEnd, {this, onLoadingEnd}, Immediately);

    // When the user enters a space, a loading screen covers it until OnLoadingPanelEnd.
    const auto onCoreEvent = [this](const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
        if (event->type != MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed) return;
        m_isInSpace = false;
        // End a spoken question now. Behind the loading screen, the release of the talk button or key isn't
        // noticed, and the microphone would stay on.
        if (m_speechInput->IsListening()) OnTalkReleased();
    };
    bus.Subscribe(MetaCore::Message::Type::InternalCoreEvent, {this, onCoreEvent}, Immediately);
}

void Assistant::OnFrame() {
    if (!m_isInSpace) return;
    if (m_open && m_panel) ConnectCharacter();
    UpdateScrolling();
    AnnounceCharacter();

    // Stop speaking during a call, because the other player would hear the assistant. Also stop while the
    // application is paused, because the user can't hear her. Her answers can still be read.
    if (m_speaker->IsBusy() && (IsInCall() || engine::Application::Get().Paused())) m_speaker->Stop();

    if (App::IsPC()) UpdateTalkKey();
}

void Assistant::UpdateScrolling() {
    if (m_scrolls == 0 || !m_panel) return;
    --m_scrolls;
    m_panel->Find("Card/Talk")->GetComponent<engine::ui::ScrollView>()->SetVerticalPosition(0);
}

void Assistant::UpdateTalkKey() {
    constexpr auto TalkKey = engine::ui::KeyCode('u');
    const engine::Input& keys = engine::Input::Get();
    if (keys.KeyWentDown(TalkKey) && CanOpenByKey()) {
        Open();
        OnTalkPressed();
    }
    if (keys.KeyWentUp(TalkKey) && m_speechInput->IsListening()) OnTalkReleased();
}

/// Searches for the assistant's character once a second, because its object is replaced when it changes
/// clothes. Posts the object for scripts of the space, and opens the panel when the user taps it.
void Assistant::AnnounceCharacter() {
    constexpr double Interval = 1;
    if (engine::Now() - m_searchedAt < Interval) return;
    m_searchedAt = engine::Now();

    const auto character = AssistantCharacter::Find();
    if (!character) return;
    engine::MessageBus::Get().Post(AssistantMessages::AssistantIsHere, &character->Owner());

    const bool isNew = character != m_announced;
    if (!isNew) return;
    m_announced = character;
    character->OnTapped += {this, &Assistant::Open};
}

// ---- The wake word

bool Assistant::IsWakeWordEnabled() { return engine::Preferences::Get().GetInt(WakeWordKey()) == 1; }

void Assistant::EnableWakeWord(bool hears) {
    engine::Preferences::Get().SetInt(WakeWordKey(), hears ? 1 : 0);
    ListenForWakeWord(hears);
}

void Assistant::ListenForWakeWord(bool hears) {
    if (hears == m_hearsWakeWord) return;
    m_hearsWakeWord = hears;

    const auto wakeup = ServiceManager::Get<Wakeup::Protocol::IWakeupService>();
    AudioRecordManager& microphone = *AudioRecordManager::Instance();
    if (hears) {
        if (!m_isWakeWordReady) InitWakeWord();
        wakeup->Start("");
        microphone.StartRecord(RecordSourceType::RecordTypeWakeup);
    } else {
        microphone.StopRecord(RecordSourceType::RecordTypeWakeup);
        wakeup->Stop();
    }
}

void Assistant::InitWakeWord() {
    m_isWakeWordReady = true;
    const auto wakeup = ServiceManager::Get<Wakeup::Protocol::IWakeupService>();
    wakeup->Init(MetaEntrance::MetaLogic::Instance->VoiceAppId());
    wakeup->EnableExternalAudioRecord(true);
    // This callback runs on the recogniser's thread, but scenes can only be used on the main thread.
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

void Assistant::Open() {
    if (m_open) return;
    m_open = true;
    m_greeted = false;
    // While this recording runs, players nearby can't hear the user. It ends when the panel is closed.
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
        // The user may have closed the panel while it was being loaded.
        if (m_open) UI::Utils::ShowTips("nollo_silent");
        Close();
    };
    UIManager::Instance()->OpenPanel("UI/AssistantPanel.prefab", {this, onLoaded});
}

void Assistant::Close() {
    if (!m_open) return;
    m_open = false;
    StopAnswer();
    m_speechInput->Cancel();
    AudioRecordManager::Instance()->StopRecord(RecordSourceType::RecordTypeAssistantUI);
    if (m_character) m_character->RenderFaceTo(nullptr);
    m_character = nullptr;

    if (!m_panel) return;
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
    // Only the field for real keyboards has an InputField, whose Enter key sends the question.
    if (const auto field = panel.Find("Card/Row/Field")->GetComponent<engine::ui::InputField>())
        field->onSubmit += {this, [this](const std::string&) { SendText(); }};
    const auto talk = panel.Find("Card/Row/Talk")->GetComponent<engine::ui::PressTrigger>();
    talk->onDown += {this, [this](engine::ui::PointerData&) { OnTalkPressed(); }};
    talk->onUp += {this, [this](engine::ui::PointerData&) { OnTalkReleased(); }};

    // The user may have closed the panel while it was being loaded.
    if (m_open)
        Greet();
    else
        UIManager::Instance()->Close(&panel);
}

void Assistant::Greet() {
    ScrollToEnd();
    ConnectCharacter();
    UpdateTalkButton();
    LookAtUser();
    const bool isConversationEmpty = m_panel->Find("Card/Talk/List")->ChildCount() == 0;
    if (isConversationEmpty) AddBuiltInLine("nollo_greets");
    // Don't say the greeting aloud while the microphone is listening, or it would be recorded.
    if (!m_speechInput->IsListening()) SpeakGreeting();
}

void Assistant::SpeakGreeting() {
    m_greeted = true;
    SpokenText(*m_speaker).Update(BuiltInText("nollo_greets"), /*complete=*/true);
}

void Assistant::LookAtUser() {
    if (m_character && Player::IsInstanceValid())
        m_character->TurnTo(Player::Instance()->Transform().Position());
}

void Assistant::ConnectCharacter() {
    // If the character disappears, wait this many seconds before stopping the answer. It may only be changing
    // clothes: a new object then replaces it after a moment, and continues the answer.
    constexpr double Moment = 2;
    const auto character = m_isInSpace ? AssistantCharacter::Find() : nullptr;
    if (character) m_foundAt = engine::Now();
    const bool mayReappear = !character && m_isInSpace && engine::Now() - m_foundAt < Moment;
    if (mayReappear) return;

    if (character != m_character) {
        if (!character) m_speaker->Stop();
        if (m_character) m_character->RenderFaceTo(nullptr);
        m_character = character;
        ShowFace(character);
    }
    m_speaker->SetFace(character ? character->Face().Get() : nullptr);
}

void Assistant::ShowFace(engine::Maybe<AssistantCharacter> character) {
    const auto picture = m_panel ? m_panel->Find("Card/Face") : nullptr;
    if (!picture) return;
    if (character) {
        constexpr int Size = 256;
        if (!m_closeUp) m_closeUp = engine::Asset<engine::RenderTexture>::Make(Size, Size);
        character->RenderFaceTo(m_closeUp);
        picture->GetComponent<engine::ui::RawImage>()->SetPicture(m_closeUp);
    }
    picture->SetActive(static_cast<bool>(character));
}

Assistant::Line Assistant::AddLine(const char* kind, const std::string& text) {
    if (!m_panel) return {};
    SceneObject& list = *m_panel->Find("Card/Talk/List");

    // Limit the number of lines: users don't read old ones again.
    constexpr size_t Most = 40;
    if (list.ChildCount() >= Most) list.Child(0).Destroy();

    const Line line = engine::Instantiate(*m_panel->Find("Templates/" + std::string(kind)), &list);
    line->SetActive(true);
    SetLine(line, text);
    return line;
}

void Assistant::SetLine(const Line& line, const std::string& text) {
    if (!line) return;
    // The line no longer shows only "…".
    if (line == m_unanswered) m_unanswered = nullptr;
    if (const auto label = line->GetComponentBelow<engine::ui::Label>()) label->SetText(text);
    ScrollToEnd();
}

void Assistant::ScrollToEnd() {
    // Scroll in several frames, because the list doesn't get its new height until the next layout.
    m_scrolls = 3;
}

std::string Assistant::BuiltInText(const char* name) const {
    const std::string key = m_inEnglish ? std::string(name) + "_english" : name;
    const std::string text = Lang::Instance().FormatString(key);
    // Don't use Localization::Get(): its non-breaking spaces would prevent line breaks.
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

void Assistant::OnTalkReleased() {
    // Presses that are shorter than this many seconds count as a tap, not as a question.
    constexpr double Shortest = 0.3;
    const bool isTap = m_speechInput->IsListening() && engine::Now() - m_talkPressedAt < Shortest;
    if (isTap) {
        m_speechInput->Cancel();
        // The greeting is still due if the microphone was listening when the panel appeared.
        if (m_panel && !m_greeted)
            SpeakGreeting();
        else
            AddBuiltInLine("nollo_hold_to_talk");
    } else {
        m_speechInput->End();
    }
    UpdateTalkButton();
}

void Assistant::UpdateTalkButton() {
    if (!m_panel) return;
    const SceneObject& talk = *m_panel->Find("Card/Row/Talk");
    talk.Find("On")->SetActive(m_speechInput->IsListening());
    talk.GetComponent<engine::ui::Button>()->SetInteractable(!engine::Microphone::Devices().empty());
}

void Assistant::StopAnswer() {
    if (const auto chat = std::exchange(m_chat, nullptr)) chat->Stop();
    m_answering.Stop();
    m_showing.Stop();
    m_speaker->Stop();
    // Remove the line of an answer that hasn't begun to arrive.
    if (const Line line = std::exchange(m_unanswered, nullptr)) line->Destroy();
}

void Assistant::Ask(const std::string& question) {
    StopAnswer();
    m_inEnglish = IsEnglish(question).value_or(m_inEnglish);
    AddLine("Mine", question);
    m_answering = StartTask(RequestAnswer(question));
}

engine::Task<> Assistant::RequestAnswer(std::string question) {
    const Line line = AddLine("Hers", "…");
    m_unanswered = line;
    const auto spoken = std::make_shared<SpokenText>(*m_speaker);
    m_lastProgress = engine::Now();
    m_timeout = AnswerTimeout;

    m_chat = ServiceManager::Get<IAIChatService>()->NewSmartChatSession();
    std::optional<AIResult<Result>> result;
    const auto onResult = [&result](const AIResult<Result>& complete) { result = complete; };
    m_chat->OnResult() += {this, onResult};
    m_chat->SetSkillId(MetaEntrance::MetaLogic::Instance->SmartChatSkillID());
    m_chat->Start();

    // Show and speak the answer while it arrives.
    const auto onProgress = [this, line, spokenText = spoken.get()](const std::string& soFar) {
        m_lastProgress = engine::Now();
        // An empty text means that an answer or a picture is still being made, which may take long.
        m_timeout = soFar.empty() ? PictureTimeout : AnswerTimeout;
        if (soFar.empty()) return;
        SetLine(line, soFar);
        spokenText->Update(soFar);
    };
    engine::JsonData context;
    context["space"] = MetaCore::GlobalData::Instance().GetCurSpaceId();
    // `spoken` owns the callback, which isn't called any more when this task has ended.
    m_chat->TextChat(question, /*tags=*/{}, context.Write(), {spoken, onProgress});

    // Wait for the complete answer. Each part that arrives starts the timeout again.
    while (!result && engine::Now() - m_lastProgress < m_timeout) co_await engine::NextFrame();
    if (const auto chat = std::exchange(m_chat, nullptr)) chat->Stop();
    const bool hasAnswer = result && result->Data;
    if (hasAnswer)
        ShowAnswer(*result->Data, line, *spoken);
    else
        SetLine(line, BuiltInText("nollo_silent"));
}

void Assistant::ShowAnswer(const Result& answer, const Line& line, SpokenText& spoken) {
    if (answer.ImageResult) {
        m_showing = StartTask(ShowPicture(answer.ImageResult->Url, line, BuiltInText("nollo_has_drawn")));
        return;
    }

    std::string text = answer.TextResult ? answer.TextResult->Answer : "";
    if (text.empty()) text = BuiltInText("nollo_cannot_answer");
    SetLine(line, text);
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
    m_pointing = StartTask(TurnBackLater());
}

engine::Task<> Assistant::TurnBackLater() {
    constexpr double LongEnough = 5;
    co_await engine::Seconds(LongEnough);
    LookAtUser();
}

/// Loads the picture that an answer consists of, and adds it to the conversation. `text` introduces it, in
/// the line above.
engine::Task<> Assistant::ShowPicture(std::string address, Line line, std::string text) {
    const engine::AwaitableCallback<int32_t, LocalCacheTools::Picture> loaded;
    const auto onLoaded = [loaded](int32_t code, const LocalCacheTools::Picture& picture) {
        loaded(code, picture);
    };
    LocalCacheTools::LoadTexture2D(address, {this, onLoaded});
    const auto result = co_await loaded.WithTimeout(AnswerTimeout);
    const LocalCacheTools::Picture picture = result ? std::get<1>(*result) : nullptr;
    if (!picture) {
        SetLine(line, BuiltInText("nollo_silent"));
        co_return;
    }

    SetLine(line, text);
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
