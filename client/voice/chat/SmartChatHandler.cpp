#include "client/voice/chat/SmartChatHandler.h"

#include <cctype>

#include "client/backend/HttpProtocol.h"
#include "client/voice/chat/HttpResponse.h"
#include "client/voice/chat/Session.h"
#include "engine/net/Url.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

using engine::JsonData;
using Protocol::SmartChatResult;
using RestApi::Protocol::HttpProtocol;

namespace {

// ---- The service's responses

struct ActionData {
    std::string say;
};
BOOST_DESCRIBE_STRUCT(ActionData, (), (say))

struct SlotValue {
    std::string normalized_word;
};
BOOST_DESCRIBE_STRUCT(SlotValue, (), (normalized_word))

struct Slot {
    std::string slot_name;
    std::vector<SlotValue> slot_values;
};
BOOST_DESCRIBE_STRUCT(Slot, (), (slot_name, slot_values))

struct Intent {
    std::string intent_name;
    std::vector<Slot> slots;
};
BOOST_DESCRIBE_STRUCT(Intent, (), (intent_name, slots))

struct ChatResponseModel {
    std::string answer, task_id;
    /// The session's id. The service sends a string or a number.
    JsonData session_id;
    std::vector<ActionData> actions;
    std::vector<Intent> intents;

    std::string Answer() const;
    std::optional<std::string> Navigation() const;
};
BOOST_DESCRIBE_STRUCT(ChatResponseModel, (), (answer, task_id, session_id, actions, intents))

struct CheckDrawTaskResponseModel {
    std::string img_url, task_status;
};
BOOST_DESCRIBE_STRUCT(CheckDrawTaskResponseModel, (), (img_url, task_status))

std::string ChatResponseModel::Answer() const {
    if (!answer.empty()) return answer;
    for (const ActionData& action : actions) {
        if (!action.say.empty()) return action.say;
    }
    return {};
}

std::optional<std::string> ChatResponseModel::Navigation() const {
    if (intents.empty() || intents.front().intent_name != "NAV") return std::nullopt;
    for (const Slot& slot : intents.front().slots) {
        if (slot.slot_name != "user_nav_target" || slot.slot_values.empty()) continue;
        JsonData target;
        target["type"] = intents.front().intent_name;
        target["destination"] = slot.slot_values.front().normalized_word;
        return target.Write();
    }
    return std::nullopt;
}

SmartChatHandler::Result ToResult(const HttpResponse<ChatResponseModel>& response) {
    if (!response.Succeeded()) return {{}, response.Error()};
    const ChatResponseModel& data = response.data;
    SmartChatResult result;
    if (!data.task_id.empty()) {
        result.ImageResult = {.Url = {}, .TaskId = data.task_id};
    } else {
        result.TextResult = {data.Answer()};
        result.SessionID = data.session_id.IsNone() ? "" : data.session_id.ToString();
        result.Intent = data.Navigation();
    }
    return {std::move(result), {}};
}

// ---- Addresses

bool IsInternalEnv() {
    return APPFramework::ServiceManager::Get<Protocol::IAIChatService>()->IsInternalEnv();
}

std::string Address(const char* path) {
    return (IsInternalEnv() ? HttpProtocol::INTERNAL_SMART_CHAT_URL() : HttpProtocol::SMART_CHAT_URL()) +
           path;
}

/// Returns whether the address belongs to one of our own servers. Only these may get the user's cookie.
bool IsOurs(const std::string& address) {
    const auto url = engine::Url::Parse(address);
    for (const std::string& base :
         {HttpProtocol::CUSTOM_BUSINESS_DOMAIN(), HttpProtocol::CUSTOM_APIGATEWAY_DOMAIN(),
          HttpProtocol::CUSTOM_CAPABILITY_DOMAIN()}) {
        const auto own = engine::Url::Parse(base);
        if (url && own && url->scheme == own->scheme && url->Authority() == own->Authority()) return true;
    }
    return false;
}

bool NeedCookies(const std::string& url) { return IsInternalEnv() && IsOurs(url); }

// ---- Answers that arrive piece by piece

/// Returns whether an event has neither data nor an error. Some services send such events to keep the
/// connection alive, or at the end of an answer.
bool IsEmpty(const std::string& event) {
    try {
        const JsonData json = JsonData::Parse(event);
        constexpr const char* Success = HttpResponse<ChatResponseModel>::Success;
        return !json.GetValue("data") && json.GetValue("error_code", Success) == Success;
    } catch (const engine::JsonError&) {
        return false;
    }
}

/// Collects an answer that arrives piece by piece. Keep this object in a std::shared_ptr: `onRecv` may cancel
/// the request while Receive() is still running.
struct StreamedAnswer {
    Protocol::ISmartChatSession::Received onRecv;
    ChatEventParser events;
    /// All text before the first event. If the response has no events, this is the whole response, for
    /// example an error in JSON.
    std::string plain;
    std::string answer;
    std::optional<HttpResponse<ChatResponseModel>> last;
    bool damaged = false;
    size_t size = 0;

    void Receive(const std::string& text) {
        constexpr size_t Largest = 4 << 20;
        Log("SmartChatHandler Chat stream message=***");
        size += text.size();
        damaged |= size > Largest;
        if (damaged) return;
        events.Add(text, [this](const std::string& json) {
            if (IsEmpty(json)) return;
            last = HttpResponse<ChatResponseModel>::Read(json);
            answer += last->data.answer;
            damaged |= last->error_code.empty();
        });
        if (!last) plain += text;
        engine::CallHook(onRecv, answer);
    }
    HttpResponse<ChatResponseModel> Finish() {
        if (!last) return HttpResponse<ChatResponseModel>::Read(plain);
        // If a part of the answer is missing, return an error. Read() makes one from an empty text.
        if (damaged || events.IsUnfinished()) return HttpResponse<ChatResponseModel>::Read("");
        last->data.answer = answer;
        return *last;
    }
};

}  // namespace

void ChatEventParser::Add(std::string_view text,
                          const std::function<void(const std::string& json)>& onEvent) {
    for (const char c : text) {
        if (m_depth == 0) {
            Search(c);
            continue;
        }
        m_event += c;
        if (m_inString) {
            if (m_escaped || c == '\\')
                m_escaped = !m_escaped;
            else
                m_inString = c != '"';
        } else if (c == '"') {
            m_inString = true;
        } else if (c == '{') {
            ++m_depth;
        } else if (c == '}' && --m_depth == 0) {
            onEvent(m_event);
        }
    }
}

void ChatEventParser::Search(char c) {
    constexpr std::string_view Mark = "data:";
    if (m_matched < Mark.size()) {
        m_matched = c == Mark[m_matched] ? m_matched + 1 : c == Mark[0];
    } else if (c == '{') {
        m_matched = 0;
        m_depth = 1;
        m_event = c;
    } else if (!std::isspace(static_cast<unsigned char>(c))) {
        m_matched = c == Mark[0];
    }
}

const std::string& SmartChatHandler::ChatUrl() {
    if (_chatUrl.empty())
        _chatUrl = _customChatUrl.empty() ? Address("/text_to_text/assemble") : _customChatUrl;
    return _chatUrl;
}

const std::string& SmartChatHandler::StreamChatUrl() {
    if (_streamChatUrl.empty()) _streamChatUrl = Address("/text_to_text/assemble/stream");
    return _streamChatUrl;
}

const std::string& SmartChatHandler::CheckDrawUrl() {
    if (_checkDrawUrl.empty()) _checkDrawUrl = Address("/text_to_img/task/info");
    return _checkDrawUrl;
}

engine::Task<SmartChatHandler::Result> SmartChatHandler::Chat(ChatRequest request,
                                                              Protocol::ISmartChatSession::Received onRecv) {
    JsonData body, extra;
    try {
        extra = JsonData::Parse(request.extra);
    } catch (const engine::JsonError&) {
    }
    body["content"] = request.content;
    body["skill_id"] = _skillId;
    body["extra"] = extra.IsNone() ? JsonData::Object() : std::move(extra);
    body["slu_tags"] = engine::ToJson(request.tags);
    Log("SmartChatHandler Chat request body=***");
    ServiceCall call{.url = onRecv ? StreamChatUrl() : ChatUrl(), .body = body.Write()};
    call.cookie = NeedCookies(call.url);

    HttpResponse<ChatResponseModel> response;
    if (onRecv) {
        const auto stream = std::make_shared<StreamedAnswer>();
        stream->onRecv = std::move(onRecv);
        call.onRecv = [stream](const std::string& text) { stream->Receive(text); };
        const ServiceAnswer end = co_await SendRequest(std::move(call));
        if (end.error.empty())
            response = stream->Finish();
        else
            response.error_msg = end.error;
    } else {
        response = co_await FetchResponse<ChatResponseModel>(std::move(call));
    }
    Log("SmartChatHandler Chat response message=***");
    co_return ToResult(response);
}

engine::Task<std::optional<SmartChatHandler::Result>> SmartChatHandler::CheckDrawTask(std::string taskId) {
    ServiceCall call{.url = CheckDrawUrl() + "?task_id=" + engine::EscapeValue(taskId), .method = "GET"};
    call.cookie = NeedCookies(call.url);
    const auto response = co_await FetchResponse<CheckDrawTaskResponseModel>(std::move(call));
    Log("SmartChatHandler CheckDrawTask response message=***");

    std::optional<Result> result;
    if (response.Succeeded() && response.data.task_status == "inProcess") co_return result;
    result.emplace();
    if (!response.Succeeded()) {
        result->Error = {.Code = {}, .Message = response.error_msg};
    } else if (response.data.task_status == "success") {
        result->Data.emplace().ImageResult = {.Url = response.data.img_url, .TaskId = std::move(taskId)};
    } else {
        result->Error = {.Code = {}, .Message = "check draw task failed"};
    }
    co_return result;
}

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
