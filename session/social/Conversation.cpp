#include "session/social/Conversation.h"

#include <algorithm>
#include <cmath>

#include "client/core/session/NetworkManager.h"
#include "client/framework/ServiceManager.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/ui/Utils.h"
#include "client/world/protocol/IWorldService.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/audio/AudioClip.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "session/social/Plain.h"
#include "session/social/Talks.h"

namespace Hotfix {

using Records::MessageContentType;
using Telvo::APPFramework::ServiceManager;
using Telvo::Zuzi::QEL::MetaCore::NetworkManager;
using Telvo::Zuzi::QEL::World::Protocol::IMessageService;
using Telvo::Zuzi::QEL::World::Protocol::IWorldService;

namespace {

constexpr int Rate = 16'000;

/// In the order in which they were said. Own lines without an id come after the others of their moment.
bool IsBefore(const Line& one, const Line& other) {
    return std::pair(one.time, one.id - 1) < std::pair(other.time, other.id - 1);
}

bool Precedes(const std::shared_ptr<Line>& one, const std::shared_ptr<Line>& other) {
    return IsBefore(*one, *other);
}

auto PlaceOf(Conversation::Lines& run, const Line& line) {
    return std::ranges::lower_bound(run, line, IsBefore,
                                    [](const auto& each) -> const Line& { return *each; });
}

}  // namespace

std::shared_ptr<IMessageService> MessageService() { return ServiceManager::Get<IMessageService>(); }

std::shared_ptr<Line> Line::From(const Records::ChatMessageInfo& message) {
    const auto me = ServiceManager::Get<IWorldService>()->GetCurrentPlayer();
    const bool isVoice = message.ContentType == MessageContentType::Voic;
    constexpr size_t LongestName = 64;
    const std::string& text = message.SimpleText.empty() ? message.RichText : message.SimpleText;
    return std::make_shared<Line>(Line{
        .id = message.Id,
        .time = message.Timestamp,
        .from = message.FromRoleId,
        .name =
            OneLine(message.FromRoleName.empty() ? message.FromCustom : message.FromRoleName, LongestName),
        .isOwn = me && me->Id == message.FromRoleId,
        .text = isVoice ? "" : OneLine(text, Conversation::Longest),
        .voice = isVoice ? message.SimpleText : "",
        .seconds = isVoice ? engine::ParseFloat(message.RichText).value_or(0) : 0});
}

/// A voice message on this device. Goes when it's sent or given up.
class Conversation::Recording {
public:
    explicit Recording(std::span<const int16_t> samples) : path(NextPath()) {
        std::vector<float> values(samples.size());
        std::ranges::transform(samples, values.begin(), [](int16_t sample) { return sample / 32768.0f; });
        engine::AudioClip clip("Voice message", samples.size(), 1, Rate);
        clip.Write(0, values);
        // Nobody else on this device listens to it.
        constexpr unsigned OwnerOnly = 0600;
        engine::files::Write(path, clip.ToWav(), OwnerOnly);
    }
    Recording(const Recording&) = delete;
    Recording& operator=(const Recording&) = delete;
    ~Recording() {
        engine::Guarded("Voice message", [this] { engine::files::Remove(path); });
    }

    const std::string path;

private:
    /// Files that a crash has left are written over.
    static std::string NextPath() {
        static int count = 0;
        return engine::folders::Cache() + "/voice-messages/" + engine::ToText(++count) + ".wav";
    }
};

Conversation::Conversation(Partner partner, Talks& talks) : partner(std::move(partner)), m_talks(&talks) {}

// ---- What the world tells

void Conversation::Fetch(size_t count, uint64_t before, std::function<void(const Lines&)> take) {
    m_isFetching = true;
    const auto answer = [this, take = std::move(take)](
                            int32_t status, const std::shared_ptr<Records::ChatMessageList>& list) {
        m_isFetching = false;
        if (status == 0 && list) {
            Lines page;
            if (list->Messages)
                for (const auto& message : *list->Messages) page.push_back(Line::From(*message));
            take(page);
            onChanged.Raise();
        }
        if (std::exchange(m_isStale, false)) FetchNewest();
    };
    const auto size = static_cast<int32_t>(count);
    const auto anchor = static_cast<int64_t>(before);
    if (partner.IsChannel())
        MessageService()->GetChannelHistoryMessage(partner.channel, size, anchor,
                                                   {shared_from_this(), answer});
    else
        MessageService()->GetC2CHistoryMessage(partner.role, size, anchor, {shared_from_this(), answer});
}

void Conversation::FetchNewest() {
    if (m_isFetching) {
        m_isStale = true;
        return;
    }
    Lines sent;
    for (const Own& own : m_own)
        if (own.line->state == Line::State::Said) sent.push_back(own.line);
    Fetch(Page, 0, [this, sent](const Lines& page) { TakeNewest(page, sent); });
}

/// `sent` had been taken by the world before it was asked.
void Conversation::TakeNewest(const Lines& page, const Lines& sent) {
    if (m_sure && !page.empty() && IsBefore(*m_sure, *page.front())) {
        m_lines.clear();
        m_beginsHere = false;
    }
    m_sure = nullptr;
    for (const auto& line : page) Put(line);
    // The world has changed their words.
    for (const auto& line : sent)
        if (line->id == 0) Drop(line);
    ShowOwn();
    DropOldest();
    if (!page.empty() && m_talks) m_talks->Hear(partner, page.back());
}

void Conversation::Put(std::shared_ptr<Line> told) {
    const bool isLater = !EndsNow() && !m_lines.empty() && IsBefore(*m_lines.back(), *told);
    Lines& run = isLater ? m_newer : m_lines;
    const auto place = PlaceOf(run, *told);
    if (place != run.end() && !IsBefore(*told, **place)) return;
    if (isLater && m_isCut && place == run.end()) return;
    if (const auto own = told->isOwn ? FindOwn(*told) : nullptr) {
        Drop(own);
        // What was sent later is said later.
        const uint64_t delay = std::max(told->time, own->time) - own->time;
        for (const auto& [line, recording] : m_own)
            if (line->time > own->time) line->time += delay;
        for (Lines* each : {&m_lines, &m_newer}) std::ranges::sort(*each, Precedes);
        // Whoever shows it knows it by its object.
        *own = *told;
        told = own;
    }
    run.insert(PlaceOf(run, *told), told);
    constexpr size_t Kept = 1000;
    m_isCut |= m_newer.size() > Kept;
}

std::shared_ptr<Line> Conversation::FindOwn(const Line& told) const {
    // The server's clock is known that well.
    constexpr uint64_t Slack = 1000;
    std::shared_ptr<Line> found;
    for (const auto& [line, recording] : m_own) {
        // The world has a name of its own for a recording.
        const bool isSame = recording ? !told.voice.empty() && std::ceil(line->seconds) == told.seconds
                                      : line->text == told.text && line->voice == told.voice;
        if (line->state >= Line::State::Refused || !isSame || line->time > told.time + Slack) continue;
        // When the line breaks, what has arrived counts as failed, too. The last one is nearest in time.
        if (line->state != Line::State::Failed) return line;
        found = line;
    }
    return found;
}

void Conversation::ShowOwn() {
    for (const auto& [line, recording] : m_own) {
        const auto place = PlaceOf(m_lines, *line);
        if (place == m_lines.end() || *place != line) m_lines.insert(place, line);
    }
}

void Conversation::Drop(const std::shared_ptr<Line>& line) {
    std::erase_if(m_own, [&](const Own& own) { return own.line == line; });
    std::erase(m_lines, line);
    std::erase(m_newer, line);
}

void Conversation::DropOldest() {
    while (m_lines.size() > Most) {
        Drop(std::shared_ptr(m_lines.front()));
        m_beginsHere = false;
    }
}

std::shared_ptr<Line> Conversation::LastTold() const {
    const auto last =
        std::find_if(m_lines.rbegin(), m_lines.rend(), [](const auto& line) { return line->id != 0; });
    return last == m_lines.rend() ? nullptr : *last;
}

void Conversation::Add(const std::shared_ptr<Line>& line) {
    const bool isSeen = EndsNow();
    Put(line);
    DropOldest();
    if (isSeen) onChanged.Raise();
}

void Conversation::CatchUp() {
    if (!m_sure) m_sure = LastTold();
    m_newer.clear();
    m_isCut = false;
    ShowOwn();
    FetchNewest();
}

void Conversation::Resume() {
    if (EndsNow())
        CatchUp();
    else
        m_isCut = true;
}

// ---- Reading

void Conversation::LoadOlder() {
    if (m_isFetching || m_beginsHere) return;
    const auto first = std::ranges::find_if(m_lines, [](const auto& line) { return line->id != 0; });
    if (first == m_lines.end()) return FetchNewest();
    // Others of that very moment may still be missing.
    const uint64_t time = (*first)->time;
    const auto known = std::ranges::count_if(m_lines, [=](const auto& line) { return line->time == time; });
    Fetch(Page + static_cast<size_t>(known), time + 1, [this](const Lines& page) {
        const size_t before = m_lines.size();
        for (const auto& line : page) Put(line);
        m_beginsHere = m_lines.size() == before;
        while (m_lines.size() > Most) {
            m_newer.push_front(m_lines.back());
            m_lines.pop_back();
        }
    });
}

void Conversation::LoadNewer() {
    if (m_isFetching || EndsNow()) return;
    if (m_newer.empty()) return CatchUp();
    const auto end = m_newer.begin() + static_cast<ptrdiff_t>(std::min(Page, m_newer.size()));
    m_lines.insert(m_lines.end(), m_newer.begin(), end);
    m_newer.erase(m_newer.begin(), end);
    DropOldest();
    onChanged.Raise();
}

void Conversation::MarkRead() {
    const auto last = LastTold();
    if (last && !partner.IsChannel() && m_talks) m_talks->MarkRead(partner.role, last->time);
}

// ---- Writing

void Conversation::Send(const std::string& text) {
    const std::string said = OneLine(text, Longest);
    if (!said.empty()) Begin({std::make_shared<Line>(Line{.isOwn = true, .text = said}), nullptr});
}

void Conversation::SendVoice(std::span<const int16_t> samples) {
    constexpr size_t Shortest = Rate / 2, LongestVoice = 60 * Rate;
    if (samples.size() < Shortest || partner.IsChannel()) return;
    samples = samples.first(std::min(samples.size(), LongestVoice));
    std::shared_ptr<Recording> recording;
    if (!engine::Guarded("Voice message", [&] { recording = std::make_shared<Recording>(samples); }))
        return Telvo::Zuzi::QEL::UI::Utils::ShowTips("friend_fails");
    const float seconds = static_cast<float>(samples.size()) / Rate;
    Begin({std::make_shared<Line>(Line{.isOwn = true, .voice = recording->path, .seconds = seconds}),
           recording});
}

void Conversation::SendAgain(const std::shared_ptr<Line>& line) {
    const auto found = std::ranges::find(m_own, line, &Own::line);
    if (found == m_own.end() || line->state != Line::State::Failed) return;
    const Own own = *found;
    Drop(line);
    Begin(own);
}

void Conversation::Begin(Own own) {
    if (!EndsNow()) CatchUp();
    const std::shared_ptr<Line> line = own.line;
    const uint64_t last = m_lines.empty() ? 0 : m_lines.back()->time;
    line->time = std::max(NetworkManager::Instance()->GetTimeStamp(), last + 1);
    line->state = Line::State::OnTheWay;
    m_own.push_back(own);
    m_lines.push_back(line);
    DropOldest();
    const auto answer = [this, line](int32_t status,
                                     const std::shared_ptr<Records::SendChatMessageResponse>& response) {
        OnAnswer(line, status, response.get());
    };
    if (partner.IsChannel())
        MessageService()->SendChannelTextMessage(partner.channel, line->text, {shared_from_this(), answer});
    else if (own.recording)
        MessageService()->SendC2CVoiceMessage(partner.role, own.recording->path,
                                              static_cast<int32_t>(std::ceil(line->seconds)),
                                              {shared_from_this(), answer});
    else
        MessageService()->SendC2CTextMessage(partner.role, line->text, {shared_from_this(), answer});
    onChanged.Raise();
}

void Conversation::OnAnswer(const std::shared_ptr<Line>& line, int32_t status,
                            const Records::SendChatMessageResponse* answer) {
    const auto own = std::ranges::find(m_own, line, &Own::line);
    // The world was faster, or the user has gone.
    if (own == m_own.end()) return;
    using enum Line::State;
    line->state = status == QELBase::Proto::MessageUserAlreadyNoSpeaking ? Banned
                  : status != 0 || !answer                               ? Failed
                  : answer->IsSensitive                                  ? Refused
                                                                         : Said;
    if (line->state != Failed) own->recording = nullptr;
    if (line->state == Said) {
        if (!answer->VoiceUrl.empty()) line->voice = answer->VoiceUrl;
        // Private messages come back to their sender as history only.
        if (!partner.IsChannel()) FetchNewest();
    }
    onChanged.Raise();
}

}  // namespace Hotfix
