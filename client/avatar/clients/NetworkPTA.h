#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "client/avatar/kit/Singletons.h"
#include "client/config/avatar/FigureRecords.h"
#include "engine/scene/Task.h"

namespace engine {
class HttpRequest;
class JsonData;
}  // namespace engine

namespace LOM::Ivra {

/// Base class for clients of services that turn a user's photo into the face of an avatar. The derived
/// classes in PhotoClients.h differ in the request body and its signature.
///
///     co_await client.GenerateFaceByPath(png);
///     if (!client.Error) Use(*client.Result);
///
/// If a request is running, the next one waits for it. Never log a photo: log "***" in its place.
class PhotoToAvatar {
public:
    virtual ~PhotoToAvatar() = default;

    /// Address of the service. Never log it, since it may contain a token.
    std::string pathURL;
    /// Text of the last response.
    std::string Message;
    /// The generated face as JSON: an array of WebFaceData. std::nullopt unless the last request succeeded.
    std::optional<std::string> Result;
    /// Reason why the last request failed; std::nullopt if it succeeded.
    std::optional<std::string> Error;
    /// Callers may store their own data here. This class doesn't use it.
    std::map<std::string, std::string> FaceCls;

    virtual void ParseDownload(const std::string& resultBytes);
    virtual void SetImageDataBase64(std::string pngDataBase64) = 0;
    virtual engine::Task<> GenerateFaceByBase64(std::string pngDataBase64);
    virtual engine::Task<> GenerateFaceByBytes(std::string pngDataBytes);
    virtual engine::Task<> GenerateFaceByPath(std::string pngPath);

    /// Sends the photo that SetImageDataBase64() or SetImageDataBytes() prepared last, and ends when `Result`
    /// or `Error` is set. If that photo has already been sent, sends nothing and sets `Error`.
    engine::Task<> GenerateFace();
    void SetImageDataBytes(std::string_view pngDataBytes);
    static std::string GetMd5FromBytes(std::string_view data);

    // --- For development

    static void SaveTexture(std::string_view pngDataBytes);
    /// Stands in for GenerateFace() during development: stores the content of the shipped file
    /// "Table/test.json" in `Result`.
    engine::Task<> TestJsonData();
    engine::Task<> GenerateFace_Test() { return TestJsonData(); }
    /// Sends a test photo. `testTextureName`: its file name in the application's folder of test photos.
    engine::Task<> GenerateFace_Test(std::string testTextureName);

protected:
    /// Returns "female" or "male". Throws an InvalidArgumentError for any other value.
    static std::string GenderText(GenderType gender);
    static int64_t UnixSeconds();

    /// Body of the next request; std::nullopt if no photo is waiting to be sent.
    std::optional<std::string> m_uploadData;

private:
    engine::Task<> StartNetwork(std::string uploadData);
    void ParseReply(const engine::JsonData& reply);
    void SetError(std::string error);

    /// The running request. Expires when its response has been read, so that the next request can start.
    std::weak_ptr<engine::HttpRequest> m_request;
};

template <typename T>
class NetworkPTA : public InnerClassSingleton<T>, public PhotoToAvatar {};

}  // namespace LOM::Ivra
