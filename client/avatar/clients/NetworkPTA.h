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

/// Sends a user's photo to a service that answers with the points of the avatar's face. The clients of the
/// single services, in PhotoClients.h, differ in the body and its signature.
///
///     co_await client.GenerateFaceByPath(png);
///     if (!client.Error) Use(*client.Result);
///
/// A second request waits for the first. No photo may reach the log: its lines show "***" instead.
class PhotoToAvatar {
public:
    virtual ~PhotoToAvatar() = default;

    /// Where requests go. May hold a token, so it stands in no log.
    std::string pathURL;
    /// The last reply.
    std::string Message;
    /// The points of the face as JSON; none until a request has succeeded.
    std::optional<std::string> Result;
    /// Why the last request failed, none when it succeeded.
    std::optional<std::string> Error;
    /// For callers; nothing here uses it.
    std::map<std::string, std::string> FaceCls;

    virtual void ParseDownload(const std::string& resultBytes);
    virtual void SetImageDataBase64(std::string pngDataBase64) = 0;
    virtual engine::Task<> GenerateFaceByBase64(std::string pngDataBase64);
    virtual engine::Task<> GenerateFaceByBytes(std::string pngDataBytes);
    virtual engine::Task<> GenerateFaceByPath(std::string pngPath);

    /// Sends the body that was prepared last, once.
    engine::Task<> GenerateFace();
    void SetImageDataBytes(std::string_view pngDataBytes);
    static std::string GetMd5FromBytes(std::string_view data);

    // --- Aids for development

    static void SaveTexture(std::string_view pngDataBytes);
    /// Gives the shipped "Table/test.json" as the result.
    engine::Task<> TestJsonData();
    engine::Task<> GenerateFace_Test() { return TestJsonData(); }
    /// With one of the application's own test pictures.
    engine::Task<> GenerateFace_Test(std::string testTextureName);

protected:
    /// "female" or "male"; throws an InvalidArgumentError for any other number.
    static std::string GenderText(GenderType gender);
    static int64_t UnixSeconds();

    /// The body of the next request.
    std::optional<std::string> m_uploadData;

private:
    engine::Task<> StartNetwork(std::string uploadData);
    void TakeReply(const engine::JsonData& reply);
    void Fail(std::string error);

    /// Its task holds it until the reply is read.
    std::weak_ptr<engine::HttpRequest> m_request;
};

template <typename T>
class NetworkPTA : public InnerClassSingleton<T>, public PhotoToAvatar {};

}  // namespace LOM::Ivra
