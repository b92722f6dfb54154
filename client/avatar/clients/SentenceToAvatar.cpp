#include "client/avatar/clients/SentenceToAvatar.h"

#include <algorithm>

#include "engine/base/Errors.h"
#include "engine/base/JsonMapping.h"
#include "engine/base/Log.h"
#include "engine/net/HttpRequest.h"

namespace LOM::Moxel {

using engine::JsonData;

namespace {

std::optional<size_t> IndexOf(const std::vector<int32_t>& ids, int32_t id) {
    const auto found = std::find(ids.begin(), ids.end(), id);
    if (found == ids.end()) return std::nullopt;
    return found - ids.begin();
}

/// Returns the id at `position` in `ids`. The service's id and the client's id for the same thing have the
/// same position in their lists. Throws an InvalidArgumentError if `position` is std::nullopt or outside
/// `ids`.
int32_t IdAt(const std::vector<int32_t>& ids, std::optional<size_t> position) {
    if (position && *position < ids.size()) return ids[*position];
    engine::LogError("客户端中没有该索引ID！理论不会触发该逻辑！");
    throw engine::InvalidArgumentError("The id has no counterpart");
}

}  // namespace

int32_t SentenceToAvatar::SrversClientPair::DefaultServersID(int32_t /*gender*/) const { return 1024; }

int32_t SentenceToAvatar::SrversClientPair::GetClientID(int32_t gender, int32_t serversId) const {
    const std::vector<int32_t>& serverIds = m_servers.at(gender);
    std::optional<size_t> position = IndexOf(serverIds, serversId);
    // The service may have items that this client lacks. Show the default item instead.
    if (!position) position = IndexOf(serverIds, DefaultServersID(gender));
    return IdAt(m_client.at(gender), position);
}

int32_t SentenceToAvatar::SrversClientPair::GetServersID(int32_t gender, int32_t clientId) const {
    return IdAt(m_servers.at(gender), IndexOf(m_client.at(gender), clientId));
}

std::string SentenceToAvatar::RealTimeData() const {
    JsonData points = JsonData::Array();
    points.Add(engine::ToJson(SkeletonPoint));

    // The services expect the points and the description as texts that contain JSON.
    JsonData data;
    data["skeleton_point"] = points.Write();
    data["gender"] = engine::ToJson(Gender);
    data["description"] = engine::ToJson(Description()).Write();
    return data.Write();
}

void SentenceToAvatar::SetContent(std::string username, const std::string& content) {
    IsNewRole = true;
    m_currentUsername = std::move(username);
    // The sentence itself must not be logged.
    engine::LogInfo("{0}", Hidden);
    m_dataFormFields = MakeForm(content);
}

void SentenceToAvatar::SetContent(const std::string& content) {
    IsNewRole = false;
    // The sentence itself must not be logged.
    engine::LogInfo("{0}", Hidden);
    m_dataFormFields = MakeForm(content);
    m_dataFormFields["json"] = RealTimeData();
}

engine::Task<> SentenceToAvatar::Request() {
    // Copy the fields first: while this task waits for the running request, another caller may prepare the
    // next one.
    const JsonData form = m_dataFormFields;
    while (!m_request.expired()) co_await engine::NextFrame();

    Error.reset();
    engine::HttpCall call{.method = "POST", .url = m_postURL, .timeout = std::chrono::seconds(60)};
    engine::LogInfo("一句话服务器上传数据：{0}", Hidden);
    SetRequestBody(form, call);
    const auto request = engine::HttpRequest::Send(std::move(call));
    m_request = request;
    co_await request;
    ReadAnswer(request->Answer());
}

// Stores the avatar from the response, or the reason why the request failed.
void SentenceToAvatar::ReadAnswer(const engine::HttpAnswer& answer) {
    if (!answer.Succeeded()) return SetError(answer.error);

    // Don't log the response, since it may repeat the user's sentence.
    engine::LogInfo("语言生成形象请求的结果：{0}", Hidden);
    try {
        ParseDownload(JsonData::Parse(answer.body));
    } catch (const engine::JsonError&) {
        SetError("Can't parse the response");
    }
}

void SentenceToAvatar::Parse(const JsonData& result) {
    // Read everything before the first result is stored, since each value may be invalid.
    const JsonData& json = result.At("json");
    std::string answer = result.At("answer").AsText();
    std::string gender = json.At("gender").AsText();
    // These two values are texts that contain JSON.
    const JsonData faces = JsonData::Parse(json.At("skeleton_point").AsText());
    auto face = engine::FromJson<WebFaceData>(faces.At(0));
    auto description = engine::FromJson<Parts>(JsonData::Parse(json.At("description").AsText()));

    Answer = std::move(answer);
    SkeletonPoint = std::move(face);
    Gender = std::move(gender);
    SetDescription(std::move(description));
}

void SentenceToAvatar::SetError(std::string error) {
    engine::LogWarning("{0}", error);
    Error = std::move(error);
}

}  // namespace LOM::Moxel
