#pragma once

#include <string>

#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL {

/// What differs from one deployment of the client to the next, beside the environment table. It comes from
/// the JSON file that the setting "deployment" names; what the file leaves out keeps the values below.
///
/// The file holds a secret, so only its owner may read it, and nothing here may reach the log.
struct Deployment {
    /// The pair that signs requests.
    std::string accessKey, secretKey;
    /// The client's own at the account service: 32 hexadecimal digits.
    std::string accountKey;
    /// The client's own at the collector of usage reports: six digits.
    std::string analyticsKey;
    /// The client's own at the SDK that counts starts and crashes: ten hexadecimal digits.
    std::string statisticsKey;
    /// The client's own at the speech service: eight digits.
    std::string voiceAppId;
    /// The dialogue service's name for us, "S" and five digits, and the assistant's skill: three digits.
    std::string unitServiceId, smartChatSkillId;
    /// Where sentences are spoken with a face, as "host:port", and the client's own id and key there.
    std::string lipSyncHost, lipSyncAppId, lipSyncAppKey;
    /// What signs requests to the makers of avatars, from a photo and from a sentence: 32 hexadecimal digits
    /// each.
    std::string photoSalt, sentenceSalt;
    /// Development servers of the same makers, for clients that are given no other address.
    std::string photoTestServer, styleTestServer, sentenceTestServer, velaTestServer, tarnTestServer;
    /// A service that answers with the caller's public address as plain text.
    std::string addressEcho;

    /// The name under which the cloud-control service is called; its address is the environment's.
    std::string cloudControlHost = "localhost";
    /// The service speaks plain text unless it was set up otherwise.
    bool cloudControlSecure = false;

    /// The pages that open a shared space.
    std::string shareDomain, testShareDomain;

    /// Where the product's own pages are: the terms, the privacy policy.
    std::string webHost = "https://ostrel.example";
    /// Where users get help; stands in error texts.
    std::string supportMailbox = "support@ostrel.example";

    /// Reads the file anew. One that is missing or damaged is logged and counts as empty.
    static Deployment Read();
};
BOOST_DESCRIBE_STRUCT(Deployment, (),
                      (accessKey, secretKey, accountKey, analyticsKey, statisticsKey, voiceAppId,
                       unitServiceId, smartChatSkillId, lipSyncHost, lipSyncAppId, lipSyncAppKey, photoSalt,
                       sentenceSalt, photoTestServer, styleTestServer, sentenceTestServer, velaTestServer,
                       tarnTestServer, addressEcho, cloudControlHost, cloudControlSecure, shareDomain,
                       testShareDomain, webHost, supportMailbox))

}  // namespace Telvo::Zuzi::QEL
