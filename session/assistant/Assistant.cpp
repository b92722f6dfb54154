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
    if (std::ranges::any_of(text, [](char c) { return c >= '\xE4' && c <= '\xE9'; })) return false;
    if (std::ranges::any_of(text, [](unsigned char c) { return std::isalpha(c) != 0; })) return true;
    return std::nullopt;
}

/// Returns whether the user is in a theatre. The assistant's key and wake word don't work there, because the
/// assistant is a guide to the square.
bool IsSeated() { return static_cast<bool>(engine::Scenes::Get().FindFirst<SeatsPool>()); }

bool IsInCall() { return RtcClient::IsInstanceValid() && RtcClient::Instance()->IsInCall(); }

}  // namespace

void Assistant::OnCreated() {
    m_speaker = Owner().AddComponent<Speaker>();
    m_speechInput = Owner().AddComponent<SpeechInput>();
    m_speaker->OnFailed += {this, [this] { AddBuiltInLine("nollo_voiceless"); }};
    m_speechInput->OnHeard += {this, [this](const std::string& text) {
                                   if (m_panel) SetTextIn(*m_panel->Find("Card/Row/Field"), text);
                               }};
    m_speechInput->OnFailed += {this, [this] {
                                    UpdateTalkButton();
                                    AddBuiltInLine("nollo_silent");
                                }};
    m_speechInput->OnDone += {this, [this](const std::string& text) {
                                  UpdateTalkButton();
                                  if (text.empty()) return AddBuiltInLine("nollo_not_heard");
                                  if (m_panel) SetTextIn(*m_panel->Find("Card/Row/Field"), "");
                                  Ask(text);
                              }};
    engine::MessageBus& bus = engine::MessageBus::Get();
    // For StartNolloVoiceCheck, show only a tip instead of opening the panel. The guide for new users posts
    // this topic when it has introduced the assistant, but also when the user closes it early.
    bus.Subscribe(GuideMessages::StartNolloVoiceCheck, {this, [] { UI::Utils::ShowTips("nollo_is_here"); }},
                  true);
    bus.Subscribe(GuideMessages::OpenVoiceCheckWindow, {this, &Assistant::Open}, true);
    bus.Subscribe(Loading::LoadingMessages::OnLoadingPanelEnd,
                  {this,
                   [this](bool stands) {
                       m_isInSpace = stands;
                       if (stands) ListenForWakeWord(IsWakeWordEnabled());
                   }},
                  true);
    bus.Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                  {this,
                   [this](const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
                       if (event->type == MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed)
                           m_isInSpace = false;
                   }},
                  true);
}

void Assistant::OnFrame() {
    if (!m_isInSpace) return;
    if (m_open && m_panel) ConnectCharacter();
    if (m_scrolls > 0 && m_panel) {
        --m_scrolls;
        m_panel->Find("Card/Talk")->GetComponent<engine::ui::ScrollView>()->SetVerticalPosition(0);
    }
    AnnounceCharacter();
    // Stop speaking during a call, because the other player would hear the assistant. Also stop while the
    // application is paused, because the user can't hear her. Her answers can still be read.
    if (m_speaker->IsBusy() && (IsInCall() || engine::Application::Get().Paused())) m_speaker->Stop();
    if (!App::IsPC()) return;
    const engine::Input& keys = engine::Input::Get();
    // Ignore the assistant's key while a window is shown, because the window would cover the panel.
    if (keys.KeyWentDown(engine::ui::KeyCode('u')) && !engine::ui::EventSystem::IsTyping() &&
        !UIManager::Instance()->HasShowingWindow<UI::BaseUI>() && !IsSeated()) {
        Open();
        OnTalkButton(true);
    }
    if (keys.KeyWentUp(engine::ui::KeyCode('u')) && m_speechInput->IsListening()) OnTalkButton(false);
}

/// Searches for the assistant's character once a second, because its object is replaced when it changes
/// clothes. Posts the object for scripts of the space, and opens the panel when the user taps it.
void Assistant::AnnounceCharacter() {
    constexpr double Interval = 1;
    if (engine::Now() - m_looked < Interval) return;
    m_looked = engine::Now();
    const auto character = AssistantCharacter::Find();
    if (!character) return;
    engine::MessageBus::Get().Post(AssistantMessages::AssistantIsHere, &character->Owner());
    if (character == m_announced) return;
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
    if (std::exchange(m_hears, hears) == hears) return;
    const auto wakeup = ServiceManager::Get<Wakeup::Protocol::IWakeupService>();
    AudioRecordManager& microphone = *AudioRecordManager::Instance();
    if (!hears) {
        microphone.StopRecord(RecordSourceType::RecordTypeWakeup);
        return wakeup->Stop();
    }
    if (!std::exchange(m_knowsName, true)) {
        wakeup->Init(MetaEntrance::MetaLogic::Instance->VoiceAppId());
        wakeup->EnableExternalAudioRecord(true);
        // This callback runs on the recogniser's thread, but scenes can only be used on the main thread.
        wakeup->OnWakeupSuccess() = [](const std::string&) {
            engine::MainThreadQueue::Get().Queue([] {
                const auto assistant = engine::Scenes::Get().FindFirst<Assistant>();
                if (assistant && assistant->m_isInSpace && !IsSeated()) assistant->Open();
            });
        };
        microphone.Subscribe(Rtc::RecordDataType::RecordTypeWakeup,
                             {this, [wakeup](std::span<const uint8_t> frame) { wakeup->WritePcm(frame); }});
    }
    wakeup->Start("");
    microphone.StartRecord(RecordSourceType::RecordTypeWakeup);
}

void Assistant::OnDestroyed() {
    Close();
    ListenForWakeWord(false);
    if (m_knowsName) ServiceManager::Get<Wakeup::Protocol::IWakeupService>()->Release();
}

// ---- The panel

void Assistant::Open() {
    if (std::exchange(m_open, true)) return;
    m_greeted = false;
    // While this recording runs, players nearby can't hear the user. It ends when the panel is closed.
    AudioRecordManager::Instance()->StartRecord(RecordSourceType::RecordTypeAssistantUI);
    if (m_panel) {
        UIManager::Instance()->Open(m_panel.Get());
        return Greet();
    }
    UIManager::Instance()->OpenPanel("UI/AssistantPanel.prefab",
                                     {this, [this](engine::Maybe<UI::BaseUI> panel) {
                                          if (panel) return OnPanelLoaded(panel->Owner());
                                          if (m_open) UI::Utils::ShowTips("nollo_silent");
                                          Close();
                                      }});
}

void Assistant::Close() {
    if (!std::exchange(m_open, false)) return;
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
    const auto press = [&](const char* button, void (Assistant::*action)()) {
        panel.Find(button)->GetComponent<engine::ui::Button>()->onClick += {this, action};
    };
    press("Card/Close", &Assistant::Close);
    press("Card/Row/Send", &Assistant::SendText);
    if (const auto field = panel.Find("Card/Row/Field")->GetComponent<engine::ui::InputField>())
        field->onSubmit += {this, [this](const std::string&) { SendText(); }};
    const auto talk = panel.Find("Card/Row/Talk")->GetComponent<engine::ui::PressTrigger>();
    talk->onDown += {this, [this](engine::ui::PointerData&) { OnTalkButton(true); }};
    talk->onUp += {this, [this](engine::ui::PointerData&) { OnTalkButton(false); }};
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
    if (m_panel->Find("Card/Talk/List")->ChildCount() == 0) AddBuiltInLine("nollo_greets");
    // Don't say the greeting aloud while the microphone is listening, or it would be recorded.
    if (!m_speechInput->IsListening()) SpeakGreeting();
}

void Assistant::SpeakGreeting() {
    m_greeted = true;
    SpokenText(*m_speaker).Update(BuiltInText("nollo_greets"), true);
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
    if (character) m_met = engine::Now();
    if (!character && m_isInSpace && engine::Now() - m_met < Moment) return;
    if (character != m_character) {
        if (!character) m_speaker->Stop();
        if (m_character) m_character->RenderFaceTo(nullptr);
        m_character = character;
        const auto picture = m_panel ? m_panel->Find("Card/Face") : nullptr;
        if (character && picture) {
            constexpr int Size = 256;
            if (!m_closeUp) m_closeUp = engine::Asset<engine::RenderTexture>::Make(Size, Size);
            character->RenderFaceTo(m_closeUp);
            picture->GetComponent<engine::ui::RawImage>()->SetPicture(m_closeUp);
        }
        if (picture) picture->SetActive(bool(character));
    }
    m_speaker->SetFace(character ? character->Face().Get() : nullptr);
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

void Assistant::OnTalkButton(bool begins) {
    // Presses that are shorter than this many seconds count as a tap, not as a question.
    constexpr double Shortest = 0.3;
    if (begins) m_pressed = engine::Now();
    if (!begins && m_speechInput->IsListening() && engine::Now() - m_pressed < Shortest) {
        m_speechInput->Cancel();
        if (m_panel && !m_greeted)
            SpeakGreeting();
        else
            AddBuiltInLine("nollo_hold_to_talk");
    } else if (!begins) {
        m_speechInput->End();
    } else if (!AudioRecordManager::HasMicrophone()) {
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
    m_lastNews = engine::Now();
    m_timeout = AnswerTimeout;
    m_chat = ServiceManager::Get<IAIChatService>()->NewSmartChatSession();
    std::optional<AIResult<Result>> result;
    const auto take = [&result](const AIResult<Result>& all) { result = all; };
    m_chat->OnResult() += {this, take};
    m_chat->SetSkillId(MetaEntrance::MetaLogic::Instance->SmartChatSkillID());
    m_chat->Start();
    engine::JsonData where;
    where["space"] = MetaCore::GlobalData::Instance().GetCurSpaceId();
    m_chat->TextChat(question, {}, where.Write(),
                     {spoken, [this, line, reading = spoken.get()](const std::string& soFar) {
                          m_lastNews = engine::Now();
                          // An empty text means that an answer or a picture is still being made, which may
                          // take long.
                          m_timeout = soFar.empty() ? PictureTimeout : AnswerTimeout;
                          if (soFar.empty()) return;
                          SetLine(line, soFar);
                          reading->Update(soFar);
                      }});
    while (!result && engine::Now() - m_lastNews < m_timeout) co_await engine::NextFrame();
    if (const auto chat = std::exchange(m_chat, nullptr)) chat->Stop();
    if (!result || !result->Data) {
        SetLine(line, BuiltInText("nollo_silent"));
        co_return;
    }
    if (result->Data->ImageResult) {
        m_showing =
            StartTask(ShowPicture(result->Data->ImageResult->Url, line, BuiltInText("nollo_has_drawn")));
        co_return;
    }
    std::string text = result->Data->TextResult ? result->Data->TextResult->Answer : "";
    if (text.empty()) text = BuiltInText("nollo_cannot_answer");
    SetLine(line, text);
    spoken->Update(text, true);
    if (result->Data->Intent) PointAtDestination(*result->Data->Intent);
}

/// Makes the assistant's character point at the place that an answer is about. `intent` is JSON whose
/// "destination" is a position in this space, such as "0 1.5 3". Other destinations are ignored.
void Assistant::PointAtDestination(const std::string& intent) {
    const std::string place = engine::JsonData::Parse(intent).GetValue("destination", "");
    const std::vector<std::string> numbers = engine::Split(place, " ");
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

engine::Task<> Assistant::ShowPicture(std::string address, Line line, std::string text) {
    const engine::AwaitableCallback<int32_t, LocalCacheTools::Picture> loaded;
    LocalCacheTools::LoadTexture2D(
        address,
        {this, [loaded](int32_t code, const LocalCacheTools::Picture& picture) { loaded(code, picture); }});
    const auto got = co_await loaded.WithTimeout(AnswerTimeout);
    if (!got || !std::get<1>(*got)) {
        SetLine(line, BuiltInText("nollo_silent"));
        co_return;
    }
    SetLine(line, text);
    SpokenText(*m_speaker).Update(text, true);
    const Line drawn = AddLine("Picture", "");
    const auto image = drawn->GetComponentBelow<engine::ui::RawImage>();
    const LocalCacheTools::Picture& picture = std::get<1>(*got);
    image->SetPicture(picture);
    // All pictures have the same width. Adapt the height to the proportions of this one.
    const float ratio = static_cast<float>(picture->Height()) / static_cast<float>(picture->Width());
    const float height = image->Rectangle().Size().x * ratio;
    image->Rectangle().SetHeight(height);
    drawn->GetComponent<engine::ui::LayoutElement>()->SetPreferredHeight(height);
}

}  // namespace Hotfix
