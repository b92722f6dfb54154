#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/config/avatar/FigureRecords.h"
#include "engine/base/JsonData.h"
#include "engine/base/OrderedMap.h"
#include "engine/net/Http.h"
#include "engine/scene/Task.h"

namespace engine {
class HttpRequest;
}

namespace LOM::Moxel {

/// The item that the service has chosen for one part of the avatar, such as the hair.
struct PartData {
    int32_t asset_id = 0;
    std::string name;
    int32_t Stamp = 0;
};
BOOST_DESCRIBE_STRUCT(PartData, (), (asset_id, name, Stamp))

struct SlotsDescribe {
    std::string raw_word, normalized_word;
    bool vaild = false;
    int32_t loc = 0;
};
BOOST_DESCRIBE_STRUCT(SlotsDescribe, (), (raw_word, normalized_word, vaild, loc))

/// Base class for clients of services that make an avatar from a sentence, or change the last avatar with
/// another sentence. SentenceClients.h has a client for each service, and NetworkManager_SCI.h makes
/// singletons of these clients.
///
///     client.SetContent(user, "圆脸短发");
///     co_await client.Request();
///     if (!client.Error) Show(*client.SkeletonPoint, client.Description());
///
/// The members with the results keep their values until another request succeeds. If a request is running,
/// the next one waits for it. Never log what users write: log "***" in its place.
class SentenceToAvatar {
public:
    using WebFaceData = Ivra::WebFaceData;
    using Parts = engine::OrderedMap<std::string, PartData>;

    /// The service and the client have different ids for the same item, such as a hairstyle. This class
    /// converts them. Derived classes fill `m_servers` with the service's ids and `m_client` with the
    /// client's, in one list for each gender. Ids with the same index belong together.
    class SrversClientPair {
    public:
        virtual ~SrversClientPair() = default;

        /// Returns the service's id of the default item, which is the same for both genders.
        virtual int32_t DefaultServersID(int32_t gender) const;
        /// Returns the client's id of the item that has the id `serversId` in the service. If there is no
        /// such item, returns the client's id of the default item, DefaultServersID().
        virtual int32_t GetClientID(int32_t gender, int32_t serversId) const;
        /// Returns the service's id of the item that has the id `clientId` in the client. Throws an
        /// InvalidArgumentError if there is none.
        virtual int32_t GetServersID(int32_t gender, int32_t clientId) const;

    protected:
        std::vector<std::vector<int32_t>> m_servers, m_client;
    };

    virtual ~SentenceToAvatar() = default;

    /// Reason why the last request failed; std::nullopt if it succeeded.
    std::optional<std::string> Error;
    /// True if the last sentence asks for a new avatar, false if it changes the existing avatar.
    bool IsNewRole = false;
    std::optional<std::string> Answer;
    std::optional<WebFaceData> SkeletonPoint;
    std::optional<std::string> Gender;
    /// Callers may store their own data in `Slots` and `Shoes`. This class doesn't use these members.
    engine::OrderedMap<std::string, std::vector<SlotsDescribe>> Slots;
    int32_t Shoes = 0;

    virtual const Parts& Description() const { return m_description; }
    virtual void SetDescription(Parts value) { m_description = std::move(value); }
    /// Returns the last avatar's face, gender and parts as JSON. Requests that change this avatar contain
    /// this JSON, so that the service knows what to change.
    std::string RealTimeData() const;

    /// Prepares a request for a new avatar. `content`: the user's sentence that describes it.
    void SetContent(std::string username, const std::string& content);
    /// Prepares a request that changes the last generated avatar. `content`: the user's sentence that
    /// describes the change.
    void SetContent(const std::string& content);
    /// Sends the request that SetContent() prepared last, and ends when its results or its error are stored.
    engine::Task<> Request();

protected:
    /// Logged in place of the user's sentence, and of responses, which may repeat it.
    static constexpr const char* Hidden = "***";

    explicit SentenceToAvatar(std::string url) : m_postURL(std::move(url)) {}

    /// Returns the request's fields for the sentence `content`. If the request changes an avatar,
    /// SetContent() adds RealTimeData() as the field "json".
    virtual engine::JsonData MakeForm(const std::string& content) const = 0;
    /// Writes the fields in `form` into the body of the request `call`.
    virtual void SetRequestBody(const engine::JsonData& form, engine::HttpCall& call) = 0;
    /// Finds the avatar in the response and passes it to Parse().
    virtual void ParseDownload(const engine::JsonData& reply) = 0;
    /// Stores the results that `result` contains. If any of them is invalid, throws a JsonError and keeps all
    /// old results.
    virtual void Parse(const engine::JsonData& result);
    void SetError(std::string error);

    /// Name of the user for whom the last new avatar was requested; std::nullopt before the first request.
    std::optional<std::string> m_currentUsername;
    engine::JsonData m_dataFormFields;

private:
    void ReadAnswer(const engine::HttpAnswer& answer);

    std::string m_postURL;
    Parts m_description;
    /// The running request. Expires when its response has been read, so that the next request can start.
    std::weak_ptr<engine::HttpRequest> m_request;
};

}  // namespace LOM::Moxel
