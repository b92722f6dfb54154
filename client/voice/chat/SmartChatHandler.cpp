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

/// Returns the answer's text. Some skills only have it in one of their actions.
std::string ChatResponseModel::Answer() const {
    if (!answer.empty()) return answer;
    for (const ActionData& action : actions) {
        if (!action.say.empty()) return action.say;
    }
    return {};
}

/// Returns the place to which the user wants to be guided, as JSON for SmartChatResult::Intent. Returns
/// std::nullopt if the user hasn't asked for the way.
std::optional<std::string> ChatResponseModel::Navigation() const {
    const bool wantsGuide = !intents.empty() && intents.front().intent_name == "NAV";
    if (!wantsGuide) return std::nullopt;

    for (const Slot& slot : intents.front().slots) {
        const bool hasDestination = slot.slot_name == "user_nav_target" && !slot.slot_values.empty();
        if (!hasDestination) continue;
        JsonData target;
        target["type"] = intents.front().intent_name;
        target["destination"] = slot.slot_values.front().normalized_word;
        return target.Write();
    }
    return std::nullopt;
}

/// Converts the service's response to the result that the session reports.
SmartChatHandler::Result ToResult(const HttpResponse<ChatResponseModel>& response) {
    if (!response.Succeeded()) return {.Data = {}, .Error = response.Error()};

    const ChatResponseModel& data = response.data;
    SmartChatResult result;
    // For an image, the response only has the id of the task that makes it. CheckDrawTask() gets the URL
    // later.
    const bool isImage = !data.task_id.empty();
    if (isImage) {
        result.ImageResult = {.Url = {}, .TaskId = data.task_id};
    } else {
        result.TextResult = {data.Answer()};
        result.SessionID = data.session_id.IsNone() ? "" : data.session_id.ToString();
        result.Intent = data.Navigation();
    }
    return {.Data = std::move(result), .Error = {}};
}

// ---- Addresses

bool IsInternalEnv() {
    return APPFramework::ServiceManager::Get<Protocol::IAIChatService>()->IsInternalEnv();
}

std::string Address(const char* path) {
    const std::string server =
        IsInternalEnv() ? HttpProtocol::INTERNAL_SMART_CHAT_URL() : HttpProtocol::SMART_CHAT_URL();
    return server + path;
}

/// Returns whether the address belongs to one of our own servers. Only these may get the user's cookie.
bool IsOurs(const std::string& address) {
    const auto url = engine::Url::Parse(address);
    if (!url) return false;
    for (const std::string& base :
         {HttpProtocol::CUSTOM_BUSINESS_DOMAIN(), HttpProtocol::CUSTOM_APIGATEWAY_DOMAIN(),
          HttpProtocol::CUSTOM_CAPABILITY_DOMAIN()}) {
        const auto ownUrl = engine::Url::Parse(base);
        const bool isSameServer =
            ownUrl && url->scheme == ownUrl->scheme && url->Authority() == ownUrl->Authority();
        if (isSameServer) return true;
    }
    return false;
}

bool NeedCookies(const std::string& url) { return IsInternalEnv() && IsOurs(url); }

// ---- Answers that arrive piece by piece

/// Returns whether an event has neither data nor an error. Some services send such events to keep the
/// connection alive, or at the end of an answer.
bool IsEmptyEvent(const std::string& event) {
    try {
        const JsonData json = JsonData::Parse(event);
        constexpr const char* Success = HttpResponse<ChatResponseModel>::Success;
        const bool hasData = json.GetValue("data") != nullptr;
        return !hasData && json.GetValue("error_code", Success) == Success;
    } catch (const engine::JsonError&) {
        return false;
    }
}

/// Collects an answer that arrives piece by piece. Keep this object in a std::shared_ptr: `onRecv` may cancel
/// the request while Receive() is still running.
struct StreamedAnswer {
    /// The caller's callback, which gets the answer so far.
    Protocol::ISmartChatSession::Received onRecv;
    ChatEventParser events;
    /// All text before the first event. If the response has no events, this is the whole response, for
    /// example an error in JSON.
    std::string textBeforeEvents;
    /// The pieces of the answer from all events so far.
    std::string answer;
    /// The latest event. Empty until the first one arrives.
    std::optional<HttpResponse<ChatResponseModel>> lastEvent;
    /// Whether the response is too long, or contains an event that can't be parsed.
    bool isDamaged = false;
    /// Length of the response so far, in bytes.
    size_t receivedBytes = 0;

    /// Adds the next piece of the response, and passes the answer so far to `onRecv`.
    void Receive(const std::string& text) {
        constexpr size_t LargestAnswer = 4 << 20;
        Log("SmartChatHandler Chat stream message=***");
        receivedBytes += text.size();
        if (receivedBytes > LargestAnswer) isDamaged = true;
        // Finish() returns an error for a damaged answer, so ignore the rest.
        if (isDamaged) return;

        events.Add(text, [this](const std::string& json) { AddEvent(json); });
        // A response without events, such as an error, is a single JSON text. Finish() parses it.
        if (!lastEvent) textBeforeEvents += text;
        engine::CallHook(onRecv, answer);
    }

    /// Adds the piece of the answer that an event contains.
    void AddEvent(const std::string& json) {
        if (IsEmptyEvent(json)) return;
        lastEvent = HttpResponse<ChatResponseModel>::Read(json);
        answer += lastEvent->data.answer;
        // Read() returns an error without a code if it can't parse the text.
        const bool isUnreadable = lastEvent->error_code.empty();
        if (isUnreadable) isDamaged = true;
    }

    /// Returns the last event with the whole answer.
    HttpResponse<ChatResponseModel> Finish() {
        if (!lastEvent) return HttpResponse<ChatResponseModel>::Read(textBeforeEvents);
        // If a part of the answer is missing, return an error. Read() makes one from an empty text.
        if (isDamaged || events.IsUnfinished()) return HttpResponse<ChatResponseModel>::Read("");
        lastEvent->data.answer = answer;
        return *lastEvent;
    }
};

// ---- Requests

/// Parses the additional data of a question. Returns an empty object if there is none, or if it isn't JSON.
JsonData ReadExtra(const std::string& text) {
    JsonData extra;
    try {
        extra = JsonData::Parse(text);
    } catch (const engine::JsonError&) {
        return JsonData::Object();
    }
    const bool isNull = extra.IsNone();
    if (isNull) return JsonData::Object();
    return extra;
}

/// Sends a question whose answer arrives piece by piece, and calls `onRecv` with the text so far each time.
/// Returns the whole answer.
engine::Task<HttpResponse<ChatResponseModel>> FetchStreamed(ServiceCall call,
                                                            Protocol::ISmartChatSession::Received onRecv) {
    const auto stream = std::make_shared<StreamedAnswer>();
    stream->onRecv = std::move(onRecv);
    call.onRecv = [stream](const std::string& text) { stream->Receive(text); };
    const ServiceAnswer end = co_await SendRequest(std::move(call));
    if (!end.error.empty()) co_return HttpResponse<ChatResponseModel>{.error_msg = end.error};
    co_return stream->Finish();
}

}  // namespace

void ChatEventParser::Add(std::string_view text,
                          const std::function<void(const std::string& json)>& onEvent) {
    for (const char c : text) {
        const bool isInObject = m_depth > 0;
        if (!isInObject) {
            SearchEvent(c);
            continue;
        }

        m_event += c;
        if (m_inString) {
            ReadString(c);
        } else if (c == '"') {
            m_inString = true;
        } else if (c == '{') {
            ++m_depth;
        } else if (c == '}') {
            --m_depth;
            const bool isComplete = m_depth == 0;
            if (isComplete) onEvent(m_event);
        }
    }
}

/// Reads a character inside a string. Braces have no meaning there, and a quote after a backslash doesn't end
/// the string.
void ChatEventParser::ReadString(char c) {
    if (m_escaped)
        m_escaped = false;
    else if (c == '\\')
        m_escaped = true;
    else if (c == '"')
        m_inString = false;
}

/// Looks for the next event: "data:", white space, and the opening brace of an object. `m_matched` is the
/// number of characters of "data:" that have been read.
void ChatEventParser::SearchEvent(char c) {
    constexpr std::string_view Mark = "data:";
    // If `c` doesn't fit, it may still be the beginning of the next mark.
    const size_t matchedAnew = c == Mark[0] ? 1 : 0;

    const bool hasMark = m_matched == Mark.size();
    if (!hasMark) {
        m_matched = c == Mark[m_matched] ? m_matched + 1 : matchedAnew;
    } else if (c == '{') {
        m_matched = 0;
        m_depth = 1;
        m_event = c;
    } else if (!std::isspace(static_cast<unsigned char>(c))) {
        // No object follows this mark, so look for the next one.
        m_matched = matchedAnew;
    }
}

/// Returns the URL for questions whose answer arrives as a whole. StreamChatUrl() is for all others.
const std::string& SmartChatHandler::ChatUrl() {
    if (_chatUrl.empty()) {
        const bool hasCustomUrl = !_customChatUrl.empty();
        _chatUrl = hasCustomUrl ? _customChatUrl : Address("/text_to_text/assemble");
    }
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
    JsonData body;
    body["content"] = request.content;
    body["skill_id"] = _skillId;
    body["extra"] = ReadExtra(request.extra);
    body["slu_tags"] = engine::ToJson(request.tags);
    Log("SmartChatHandler Chat request body=***");

    const bool isStreamed = static_cast<bool>(onRecv);
    ServiceCall call{.url = isStreamed ? StreamChatUrl() : ChatUrl(), .body = body.Write()};
    call.cookie = NeedCookies(call.url);

    HttpResponse<ChatResponseModel> response;
    if (isStreamed)
        response = co_await FetchStreamed(std::move(call), std::move(onRecv));
    else
        response = co_await FetchResponse<ChatResponseModel>(std::move(call));
    Log("SmartChatHandler Chat response message=***");
    co_return ToResult(response);
}

engine::Task<std::optional<SmartChatHandler::Result>> SmartChatHandler::CheckDrawTask(std::string taskId) {
    ServiceCall call{.url = CheckDrawUrl() + "?task_id=" + engine::EscapeValue(taskId), .method = "GET"};
    call.cookie = NeedCookies(call.url);
    const auto response = co_await FetchResponse<CheckDrawTaskResponseModel>(std::move(call));
    Log("SmartChatHandler CheckDrawTask response message=***");

    const std::string& status = response.data.task_status;
    const bool isInProgress = response.Succeeded() && status == "inProcess";
    if (isInProgress) co_return std::nullopt;

    Result result;
    if (!response.Succeeded()) {
        result.Error = {.Code = {}, .Message = response.error_msg};
    } else if (status == "success") {
        result.Data.emplace().ImageResult = {.Url = response.data.img_url, .TaskId = std::move(taskId)};
    } else {
        result.Error = {.Code = {}, .Message = "check draw task failed"};
    }
    co_return result;
}

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
