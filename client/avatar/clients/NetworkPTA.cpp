#include "client/avatar/clients/NetworkPTA.h"

#include <cmath>

#include "client/framework/PathUtils.h"
#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Platform.h"
#include "engine/net/HttpRequest.h"
#include "engine/scene/Application.h"

namespace LOM::Ivra {

using engine::JsonData;
using Telvo::APPFramework::Utility::PathUtils;

namespace {

constexpr const char* NoResult = "result is empty, ERROR.";

/// Returns the path under which a photo is saved now. The file is named after the time.
std::string PathForPhoto() {
    const engine::HostPlatform platform = engine::GetHostPlatform();
    const bool isEditor =
        platform == engine::HostPlatform::WindowsEditor || platform == engine::HostPlatform::MacEditor;
    const std::string folder =
        isEditor ? engine::folders::Content() + "/Editor/Texture/" : engine::folders::Persistent() + "/";

    const std::tm now = engine::Application::Get().clock.LocalTime();
    char name[64];
    std::strftime(name, sizeof name, "%Y-%m-%d-%H-%M-%S.png", &now);
    return folder + name;
}

}  // namespace

std::string PhotoToAvatar::GenderText(GenderType gender) {
    if (gender == GenderType::Female) return "female";
    if (gender == GenderType::Male) return "male";
    throw engine::InvalidArgumentError("Photos aren't supported for the gender " + engine::ToText(gender));
}

int64_t PhotoToAvatar::UnixSeconds() {
    return std::llrint(static_cast<double>(engine::Application::Get().clock.UtcMilliseconds()) / 1000);
}

std::string PhotoToAvatar::GetMd5FromBytes(std::string_view data) { return engine::ToHex(engine::Md5(data)); }

void PhotoToAvatar::SetError(std::string error) {
    engine::LogError("{0}", error);
    Error = std::move(error);
}

void PhotoToAvatar::SetImageDataBytes(std::string_view pngDataBytes) {
    SetImageDataBase64(engine::ToBase64(pngDataBytes));
}

engine::Task<> PhotoToAvatar::GenerateFaceByBase64(std::string pngDataBase64) {
    SetImageDataBase64(std::move(pngDataBase64));
    co_await GenerateFace();
}

engine::Task<> PhotoToAvatar::GenerateFaceByBytes(std::string pngDataBytes) {
    SetImageDataBytes(pngDataBytes);
    co_await GenerateFace();
}

engine::Task<> PhotoToAvatar::GenerateFaceByPath(std::string pngPath) {
    // Discard an older photo, so that it isn't sent if this one can't be read. Without a photo,
    // GenerateFace() reports an error.
    m_uploadData.reset();
    engine::CatchAndLog("Can't read the photo", [&] { SetImageDataBytes(engine::files::Read(pngPath)); });
    co_await GenerateFace();
}

engine::Task<> PhotoToAvatar::GenerateFace() {
    // Take the prepared body first: while this task waits for the running request, another caller may replace
    // `m_uploadData`.
    std::optional<std::string> body = std::exchange(m_uploadData, std::nullopt);
    while (!m_request.expired()) co_await engine::NextFrame();

    Result.reset();
    if (body)
        co_await StartNetwork(std::move(*body));
    else
        SetError("uploadData为空！");
}

engine::Task<> PhotoToAvatar::StartNetwork(std::string uploadData) {
    Error.reset();
    const auto request = engine::HttpRequest::Send({.method = "POST",
                                                    .url = pathURL,
                                                    .headers = {{"Content-Type", "application/json"}},
                                                    .body = std::move(uploadData),
                                                    .timeout = std::chrono::seconds(60)});
    // GenerateFace() doesn't send the next photo before this request has ended.
    m_request = request;
    co_await request;
    if (request->Answer().Succeeded())
        ParseDownload(request->Answer().body);
    else
        SetError(request->Answer().error);
}

void PhotoToAvatar::ParseDownload(const std::string& resultBytes) {
    // The service may send backslashes between the values, where JSON doesn't allow them.
    Message = engine::Trim(engine::ReplaceAll(engine::RepairUtf8(resultBytes), "\\", " "));
    engine::LogInfo("{0}", Message);
    try {
        ParseReply(JsonData::Parse(Message));
    } catch (const engine::JsonError& error) {
        SetError(engine::Format("Can't parse the response: {0}", error.what()));
    }
}

// Stores the face from the service's response in `Result`, or the reason for a failure in `Error`.
void PhotoToAvatar::ParseReply(const JsonData& reply) {
    const std::string code = reply.At("err_no").ToString();
    const auto errorNumber = engine::ParseInteger<int32_t>(code);
    if (!errorNumber) throw engine::JsonError("err_no: expected a number");
    if (*errorNumber != 0) return SetError(code);

    const JsonData* result = reply.GetValue("result");
    const JsonData* points = result && result->IsObject() ? result->GetValue("skeleton_point") : nullptr;
    const bool hasNoPoints = !points || *points == JsonData("");
    if (hasNoPoints) return SetError(NoResult);

    Result = points->Write();
    engine::LogInfo("{0}", *Result);
}

// A development tool that saves a photo as a file.
void PhotoToAvatar::SaveTexture(std::string_view pngDataBytes) {
    const std::string path = PathForPhoto();
    // Other users of the device must not see the photo.
    constexpr unsigned OnlyForOwner = 0600;
    engine::files::Write(path, pngDataBytes, OnlyForOwner);
    // In spite of its log level, this isn't an error.
    engine::LogError("保存图片：{0}", path);
}

engine::Task<> PhotoToAvatar::TestJsonData() {
    const auto request =
        engine::HttpRequest::Send({.url = PathUtils::GetStreamingFilePath("Table/test.json")});
    co_await request;
    if (request->Answer().Succeeded())
        Result = request->Answer().body;
    else
        engine::LogError("{0}", request->Answer().error);
}

engine::Task<> PhotoToAvatar::GenerateFace_Test(std::string testTextureName) {
    return GenerateFaceByPath(engine::folders::Content() + "/MinimalIvra/TestTexture/" + testTextureName);
}

}  // namespace LOM::Ivra
