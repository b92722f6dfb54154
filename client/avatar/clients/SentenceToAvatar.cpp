#include "client/avatar/clients/SentenceToAvatar.h"

#include <algorithm>

#include "engine/base/Errors.h"
#include "engine/base/JsonMapping.h"
#include "engine/base/Log.h"
#include "engine/net/HttpRequest.h"

namespace LOM::Moxel {

using engine::JsonData;

namespace {

std::optional<size_t> Position(const std::vector<int32_t>& ids, int32_t id) {
    const auto found = std::find(ids.begin(), ids.end(), id);
    if (found == ids.end()) return std::nullopt;
    return found - ids.begin();
}

/// The id that stands at the position of another one.
int32_t Partner(const std::vector<int32_t>& ids, std::optional<size_t> position) {
    if (position && *position < ids.size()) return ids[*position];
    engine::LogError("客户端中没有该索引ID！理论不会触发该逻辑！");
    throw engine::InvalidArgumentError("The id has no partner");
}

}  // namespace

int32_t SentenceToAvatar::SrversClientPair::DefaultServersID(int32_t) const { return 1024; }

int32_t SentenceToAvatar::SrversClientPair::GetClientID(int32_t gender, int32_t serversId) const {
    const std::vector<int32_t>& ids = m_servers.at(gender);
    const auto position = Position(ids, serversId);
    return Partner(m_client.at(gender), position ? position : Position(ids, DefaultServersID(gender)));
}

int32_t SentenceToAvatar::SrversClientPair::GetServersID(int32_t gender, int32_t clientId) const {
    return Partner(m_servers.at(gender), Position(m_client.at(gender), clientId));
}

std::string SentenceToAvatar::RealTimeData() const {
    JsonData points = JsonData::Array();
    points.Add(engine::ToJson(SkeletonPoint));
    JsonData data;
    data["skeleton_point"] = points.Write();
    data["gender"] = engine::ToJson(Gender);
    data["description"] = engine::ToJson(Description()).Write();
    return data.Write();
}

void SentenceToAvatar::SetContent(std::string username, const std::string& content) {
    IsNewRole = true;
    m_currentUsername = std::move(username);
    engine::LogInfo("***");
    m_dataFormFields = MakeForm(content);
}

void SentenceToAvatar::SetContent(const std::string& content) {
    IsNewRole = false;
    engine::LogInfo("***");
    m_dataFormFields = MakeForm(content);
    m_dataFormFields["json"] = RealTimeData();
}

engine::Task<> SentenceToAvatar::Request() {
    // Whoever comes while this one waits writes a form of their own.
    const JsonData form = m_dataFormFields;
    while (!m_request.expired()) co_await engine::NextFrame();
    Error.reset();
    engine::HttpCall call{.method = "POST", .url = m_postURL, .timeout = std::chrono::seconds(60)};
    engine::LogInfo("一句话服务器上传数据：***");
    Pack(form, call);
    const auto request = engine::HttpRequest::Send(std::move(call));
    m_request = request;
    co_await request;
    if (!request->Answer().Succeeded()) {
        Fail(request->Answer().error);
        co_return;
    }
    // The reply may repeat the sentence.
    engine::LogInfo("语言生成形象请求的结果：***");
    try {
        ParseDownload(JsonData::Parse(request->Answer().body));
    } catch (const engine::JsonError&) {
        Fail("The reply can't be read.");
    }
}

void SentenceToAvatar::Parse(const JsonData& result) {
    const JsonData& json = result.At("json");
    const auto inner = [&](const char* key) { return JsonData::Parse(json.At(key).AsText()); };
    std::string answer = result.At("answer").AsText(), gender = json.At("gender").AsText();
    auto point = engine::FromJson<WebFaceData>(inner("skeleton_point").At(0));
    auto description = engine::FromJson<Parts>(inner("description"));

    Answer = std::move(answer);
    SkeletonPoint = std::move(point);
    Gender = std::move(gender);
    SetDescription(std::move(description));
}

void SentenceToAvatar::Fail(std::string error) {
    engine::LogWarning("{0}", error);
    Error = std::move(error);
}

}  // namespace LOM::Moxel
