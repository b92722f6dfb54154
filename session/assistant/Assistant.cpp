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
#include "session/OwnKey.h"
#include "session/TextField.h"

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

/// Seconds without news of an answer after which nobody waits for it. A picture takes longer.
constexpr double Patience = 10, PatienceForPictures = 60;

/// Set while the present user lets the microphone listen for her name.
std::string HearsKey() { return OwnKey("nollo_hears_her_name"); }

/// None without Latin or Chinese letters: numbers and signs go on in the language of the talk.
std::optional<bool> IsEnglish(std::string_view text) {
    if (std::ranges::any_of(text, [](char c) { return c >= '\xE4' && c <= '\xE9'; })) return false;
    if (std::ranges::any_of(text, [](unsigned char c) { return std::isalpha(c) != 0; })) return true;
    return std::nullopt;
}

/// Who sits in a theatre has no use for the square's guide.
bool IsSeated() { return static_cast<bool>(engine::Scenes::Get().FindFirst<SeatsPool>()); }

bool IsInCall() { return RtcClient::IsInstanceValid() && RtcClient::Instance()->IsInCall(); }

}  // namespace

void Assistant::OnCreated() {
    m_speaker = Owner().AddComponent<Speaker>();
    m_listener = Owner().AddComponent<Listener>();
    m_speaker->OnFailed += {this, [this] { Tell("nollo_voiceless"); }};
    m_listener->OnHeard += {this, [this](const std::string& text) {
                                if (m_panel) SetTextIn(*m_panel->Find("Card/Row/Field"), text);
                            }};
    m_listener->OnFailed += {this, [this] {
                                 ShowTalkButton();
                                 Tell("nollo_silent");
                             }};
    m_listener->OnDone += {this, [this](const std::string& text) {
                               ShowTalkButton();
                               if (text.empty()) return Tell("nollo_not_heard");
                               if (m_panel) SetTextIn(*m_panel->Find("Card/Row/Field"), "");
                               Ask(text);
                           }};
    engine::MessageBus& bus = engine::MessageBus::Get();
    // Also posted by a guide that is merely closed: that is no wish to talk now.
    bus.Subscribe(GuideMessages::StartNolloVoiceCheck, {this, [] { UI::Utils::ShowTips("nollo_is_here"); }},
                  true);
    bus.Subscribe(GuideMessages::OpenVoiceCheckWindow, {this, &Assistant::Open}, true);
    bus.Subscribe(Loading::LoadingMessages::OnLoadingPanelEnd,
                  {this,
                   [this](bool stands) {
                       m_stands = stands;
                       if (stands) ListenForName(HearsHerName());
                   }},
                  true);
    bus.Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                  {this,
                   [this](const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
                       if (event->type == MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed)
                           m_stands = false;
                   }},
                  true);
}

void Assistant::OnFrame() {
    if (!m_stands) return;
    if (m_open && m_panel) MeetHostess();
    if (m_scrolls > 0 && m_panel) {
        --m_scrolls;
        m_panel->Find("Card/Talk")->GetComponent<engine::ui::ScrollView>()->SetVerticalPosition(0);
    }
    LookForHostess();
    // Who is called would hear her, and whoever is elsewhere hears nothing. Her answers are there to read.
    if (m_speaker->IsBusy() && (IsInCall() || engine::Application::Get().Paused())) m_speaker->Stop();
    if (!App::IsPC()) return;
    const engine::Input& keys = engine::Input::Get();
    // Windows cover her panel.
    if (keys.KeyWentDown(engine::ui::KeyCode('u')) && !engine::ui::EventSystem::IsTyping() &&
        !UIManager::Instance()->HasShowingWindow<UI::BaseUI>() && !IsSeated()) {
        Open();
        Talk(true);
    }
    if (keys.KeyWentUp(engine::ui::KeyCode('u')) && m_listener->IsListening()) Talk(false);
}

/// She may have changed clothes since.
void Assistant::LookForHostess() {
    constexpr double Interval = 1;
    if (engine::Now() - m_looked < Interval) return;
    m_looked = engine::Now();
    const auto hostess = Hostess::Find();
    if (!hostess) return;
    engine::MessageBus::Get().Post(AssistantMessages::AssistantIsHere, &hostess->Owner());
    if (hostess == m_tappable) return;
    m_tappable = hostess;
    hostess->OnTapped += {this, &Assistant::Open};
}

// ---- Her name

bool Assistant::HearsHerName() { return engine::Preferences::Get().GetInt(HearsKey()) == 1; }

void Assistant::HearHerName(bool hears) {
    engine::Preferences::Get().SetInt(HearsKey(), hears ? 1 : 0);
    ListenForName(hears);
}

void Assistant::ListenForName(bool hears) {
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
        // It comes on the recogniser's thread, where nothing of a scene may be touched.
        wakeup->OnWakeupSuccess() = [](const std::string&) {
            engine::MainThreadQueue::Get().Queue([] {
                const auto assistant = engine::Scenes::Get().FindFirst<Assistant>();
                if (assistant && assistant->m_stands && !IsSeated()) assistant->Open();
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
    ListenForName(false);
    if (m_knowsName) ServiceManager::Get<Wakeup::Protocol::IWakeupService>()->Release();
}

// ---- The panel

void Assistant::Open() {
    if (std::exchange(m_open, true)) return;
    m_greeted = false;
    // Meanwhile the people around don't hear the user.
    AudioRecordManager::Instance()->StartRecord(RecordSourceType::RecordTypeAssistantUI);
    if (m_panel) {
        UIManager::Instance()->Open(m_panel.Get());
        return Greet();
    }
    UIManager::Instance()->OpenPanel("UI/AssistantPanel.prefab",
                                     {this, [this](engine::Maybe<UI::BaseUI> panel) {
                                          if (panel) return Wire(panel->Owner());
                                          if (m_open) UI::Utils::ShowTips("nollo_silent");
                                          Close();
                                      }});
}

void Assistant::Close() {
    if (!std::exchange(m_open, false)) return;
    Interrupt();
    m_listener->Drop();
    AudioRecordManager::Instance()->StopRecord(RecordSourceType::RecordTypeAssistantUI);
    if (m_hostess) m_hostess->ShowFace(nullptr);
    m_hostess = nullptr;
    if (!m_panel) return;
    FinishWord(*m_panel->Find("Card/Row/Field"));
    UIManager::Instance()->Close(m_panel.Get());
}

void Assistant::Wire(SceneObject& panel) {
    m_panel = &panel;
    const auto press = [&](const char* button, void (Assistant::*action)()) {
        panel.Find(button)->GetComponent<engine::ui::Button>()->onClick += {this, action};
    };
    press("Card/Close", &Assistant::Close);
    press("Card/Row/Send", &Assistant::SendText);
    if (const auto field = panel.Find("Card/Row/Field")->GetComponent<engine::ui::InputField>())
        field->onSubmit += {this, [this](const std::string&) { SendText(); }};
    const auto talk = panel.Find("Card/Row/Talk")->GetComponent<engine::ui::PressTrigger>();
    talk->onDown += {this, [this](engine::ui::PointerData&) { Talk(true); }};
    talk->onUp += {this, [this](engine::ui::PointerData&) { Talk(false); }};
    if (m_open)
        Greet();
    else
        UIManager::Instance()->Close(&panel);
}

void Assistant::Greet() {
    ShowNewest();
    MeetHostess();
    ShowTalkButton();
    LookAtUser();
    if (m_panel->Find("Card/Talk/List")->ChildCount() == 0) Tell("nollo_greets");
    // She would hear herself.
    if (!m_listener->IsListening()) SayHello();
}

void Assistant::SayHello() {
    m_greeted = true;
    Reading(*m_speaker).Follow(TextOf("nollo_greets"), true);
}

void Assistant::LookAtUser() {
    if (m_hostess && Player::IsInstanceValid()) m_hostess->TurnTo(Player::Instance()->Transform().Position());
}

void Assistant::MeetHostess() {
    // In other clothes she is another object, which takes a moment to come, and goes on with what she says.
    constexpr double Moment = 2;
    const auto hostess = m_stands ? Hostess::Find() : nullptr;
    if (hostess) m_met = engine::Now();
    if (!hostess && m_stands && engine::Now() - m_met < Moment) return;
    if (hostess != m_hostess) {
        if (!hostess) m_speaker->Stop();
        if (m_hostess) m_hostess->ShowFace(nullptr);
        m_hostess = hostess;
        const auto picture = m_panel ? m_panel->Find("Card/Face") : nullptr;
        if (hostess && picture) {
            constexpr int Size = 256;
            if (!m_closeUp) m_closeUp = engine::Asset<engine::RenderTexture>::Make(Size, Size);
            hostess->ShowFace(m_closeUp);
            picture->GetComponent<engine::ui::RawImage>()->SetPicture(m_closeUp);
        }
        if (picture) picture->SetActive(bool(hostess));
    }
    m_speaker->SetFace(hostess ? hostess->Face().Get() : nullptr);
}

Assistant::Line Assistant::AddLine(const char* kind, const std::string& text) {
    if (!m_panel) return {};
    SceneObject& list = *m_panel->Find("Card/Talk/List");
    // Nobody reads what was said an hour ago.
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
    ShowNewest();
}

void Assistant::ShowNewest() {
    // The list grows with the next layout only.
    m_scrolls = 3;
}

std::string Assistant::TextOf(const char* name) const {
    const std::string key = m_inEnglish ? std::string(name) + "_english" : name;
    const std::string text = Lang::Instance().FormatString(key);
    // Sentences have to break somewhere.
    return text.empty() ? Localization::Get1(key) : text;
}

void Assistant::Tell(const char* key) { AddLine("Hers", TextOf(key)); }

// ---- Questions

void Assistant::SendText() {
    const SceneObject& field = *m_panel->Find("Card/Row/Field");
    FinishWord(field);
    const std::string text(engine::Trim(TextIn(field)));
    if (text.empty()) return;
    SetTextIn(field, "");
    Ask(text);
}

void Assistant::Talk(bool begins) {
    // Nobody says anything in less.
    constexpr double Shortest = 0.3;
    if (begins) m_pressed = engine::Now();
    if (!begins && m_listener->IsListening() && engine::Now() - m_pressed < Shortest) {
        m_listener->Drop();
        if (m_panel && !m_greeted)
            SayHello();
        else
            Tell("nollo_hold_to_talk");
    } else if (!begins) {
        m_listener->End();
    } else if (!AudioRecordManager::HasMicrophone()) {
        Tell("nollo_no_microphone");
    } else if (IsInCall()) {
        // Who is called hears all that is said.
        Tell("nollo_in_call");
    } else {
        Interrupt();
        m_listener->Begin();
    }
    ShowTalkButton();
}

void Assistant::ShowTalkButton() {
    if (!m_panel) return;
    const SceneObject& talk = *m_panel->Find("Card/Row/Talk");
    talk.Find("On")->SetActive(m_listener->IsListening());
    talk.GetComponent<engine::ui::Button>()->SetInteractable(!engine::Microphone::Devices().empty());
}

void Assistant::Interrupt() {
    if (const auto chat = std::exchange(m_chat, nullptr)) chat->Stop();
    m_answering.Stop();
    m_showing.Stop();
    m_speaker->Stop();
    if (const Line line = std::exchange(m_unanswered, nullptr)) line->Destroy();
}

void Assistant::Ask(const std::string& question) {
    Interrupt();
    m_inEnglish = IsEnglish(question).value_or(m_inEnglish);
    AddLine("Mine", question);
    m_answering = StartTask(Answer(question));
}

engine::Task<> Assistant::Answer(std::string question) {
    const Line line = AddLine("Hers", "…");
    m_unanswered = line;
    const auto reading = std::make_shared<Reading>(*m_speaker);
    m_lastNews = engine::Now();
    m_patience = Patience;
    m_chat = ServiceManager::Get<IAIChatService>()->NewSmartChatSession();
    std::optional<AIResult<Result>> result;
    const auto take = [&result](const AIResult<Result>& all) { result = all; };
    m_chat->OnResult() += {this, take};
    m_chat->SetSkillId(MetaEntrance::MetaLogic::Instance->SmartChatSkillID());
    m_chat->Start();
    engine::JsonData where;
    where["space"] = MetaCore::GlobalData::Instance().GetCurSpaceId();
    m_chat->TextChat(question, {}, where.Write(),
                     {reading, [this, line, reading = reading.get()](const std::string& soFar) {
                          m_lastNews = engine::Now();
                          // She draws, or is about to speak.
                          m_patience = soFar.empty() ? PatienceForPictures : Patience;
                          if (soFar.empty()) return;
                          SetLine(line, soFar);
                          reading->Follow(soFar);
                      }});
    while (!result && engine::Now() - m_lastNews < m_patience) co_await engine::NextFrame();
    if (const auto chat = std::exchange(m_chat, nullptr)) chat->Stop();
    if (!result || !result->Data) {
        SetLine(line, TextOf("nollo_silent"));
        co_return;
    }
    if (result->Data->ImageResult) {
        m_showing = StartTask(ShowPicture(result->Data->ImageResult->Url, line, TextOf("nollo_has_drawn")));
        co_return;
    }
    std::string text = result->Data->TextResult ? result->Data->TextResult->Answer : "";
    if (text.empty()) text = TextOf("nollo_cannot_answer");
    SetLine(line, text);
    reading->Follow(text, true);
    if (result->Data->Intent) Point(*result->Data->Intent);
}

/// "0 1.5 3" is a place of this space.
void Assistant::Point(const std::string& intent) {
    const std::string place = engine::JsonData::Parse(intent).GetValue("destination", "");
    const std::vector<std::string> numbers = engine::Split(place, " ");
    if (!m_hostess || numbers.size() != 3) return;
    const auto number = [&](size_t i) { return engine::ParseFloat(numbers[i]).value_or(0); };
    m_hostess->PointAt({number(0), number(1), number(2)});
    m_pointing = StartTask(LookBack());
}

engine::Task<> Assistant::LookBack() {
    constexpr double LongEnough = 5;
    co_await engine::Seconds(LongEnough);
    LookAtUser();
}

engine::Task<> Assistant::ShowPicture(std::string address, Line line, std::string text) {
    const engine::Answer<int32_t, LocalCacheTools::Picture> loaded;
    LocalCacheTools::LoadTexture2D(
        address,
        {this, [loaded](int32_t code, const LocalCacheTools::Picture& picture) { loaded(code, picture); }});
    const auto got = co_await loaded.Within(Patience);
    if (!got || !std::get<1>(*got)) {
        SetLine(line, TextOf("nollo_silent"));
        co_return;
    }
    SetLine(line, text);
    Reading(*m_speaker).Follow(text, true);
    const Line drawn = AddLine("Picture", "");
    const auto image = drawn->GetComponentBelow<engine::ui::RawImage>();
    const LocalCacheTools::Picture& picture = std::get<1>(*got);
    image->SetPicture(picture);
    // As wide as all of them, and as high as it then is.
    const float ratio = static_cast<float>(picture->Height()) / static_cast<float>(picture->Width());
    const float height = image->Rectangle().Size().x * ratio;
    image->Rectangle().SetHeight(height);
    drawn->GetComponent<engine::ui::LayoutElement>()->SetPreferredHeight(height);
}

}  // namespace Hotfix
