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

/// A part that the service has chosen.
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

/// Makes an avatar of a sentence, or changes the last one by another sentence. What differs between the
/// services is in SentenceClients.h, the singletons in NetworkManager_SCI.h.
///
///     client.SetContent(user, "圆脸短发");
///     co_await client.Request();
///     if (!client.Error) Show(*client.SkeletonPoint, client.Description());
///
/// The results are those of the last request that succeeded. A second request waits for the first. What
/// users write may not reach the log: its lines show "***" instead.
class SentenceToAvatar {
public:
    using WebFaceData = Ivra::WebFaceData;
    using Parts = engine::OrderedMap<std::string, PartData>;

    /// Pairs the service's ids with the client's by their position, one list for each gender.
    class SrversClientPair {
    public:
        virtual ~SrversClientPair() = default;

        virtual int32_t DefaultServersID(int32_t gender) const;
        /// That of the default when the service's id is unknown.
        virtual int32_t GetClientID(int32_t gender, int32_t serversId) const;
        /// Throws an InvalidArgumentError for an unknown id.
        virtual int32_t GetServersID(int32_t gender, int32_t clientId) const;

    protected:
        std::vector<std::vector<int32_t>> m_servers, m_client;
    };

    virtual ~SentenceToAvatar() = default;

    /// None when the last request succeeded.
    std::optional<std::string> Error;
    /// False when the last sentence was a change.
    bool IsNewRole = false;
    std::optional<std::string> Answer;
    std::optional<WebFaceData> SkeletonPoint;
    std::optional<std::string> Gender;
    /// For callers; nothing here fills them.
    engine::OrderedMap<std::string, std::vector<SlotsDescribe>> Slots;
    int32_t Shoes = 0;

    virtual const Parts& Description() const { return m_description; }
    virtual void SetDescription(Parts value) { m_description = std::move(value); }
    /// The results as the service reads them.
    std::string RealTimeData() const;

    /// A new avatar.
    void SetContent(std::string username, const std::string& content);
    /// A change to the last one.
    void SetContent(const std::string& content);
    /// Sends the last content.
    engine::Task<> Request();

protected:
    explicit SentenceToAvatar(std::string url) : m_postURL(std::move(url)) {}

    /// The form before a change adds its "json".
    virtual engine::JsonData MakeForm(const std::string& content) const = 0;
    /// Puts the form into the request.
    virtual void Pack(const engine::JsonData& form, engine::HttpCall& call) = 0;
    /// Finds the avatar in the reply and hands it to Parse().
    virtual void ParseDownload(const engine::JsonData& reply) = 0;
    /// All or nothing; throws a JsonError.
    virtual void Parse(const engine::JsonData& result);
    void Fail(std::string error);

    /// None until there was a new avatar.
    std::optional<std::string> m_currentUsername;
    engine::JsonData m_dataFormFields;

private:
    std::string m_postURL;
    Parts m_description;
    /// Its task holds it until the reply is read.
    std::weak_ptr<engine::HttpRequest> m_request;
};

}  // namespace LOM::Moxel
