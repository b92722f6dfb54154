#pragma once

#include <string>

#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL {

/// Keys and addresses that differ between deployments of the client. The addresses of the servers for
/// production, test and other environments are in EnvironmentConfig instead. Read() loads this from the JSON
/// file that the setting "deployment" names; members that the file leaves out keep the defaults below.
///
/// The file contains secrets: let only its owner read it, and never log a value from here.
struct Deployment {
    /// Key pair that signs requests to the back end, see NetUtils.
    std::string accessKey, secretKey;
    /// The client's key for the account service: 32 hexadecimal digits.
    std::string accountKey;
    /// The client's key for the server that collects usage reports: six digits.
    std::string analyticsKey;
    /// The client's key for the SDK that counts starts and crashes: ten hexadecimal digits.
    std::string statisticsKey;
    /// The client's id at the speech service: eight digits.
    std::string voiceAppId;
    /// `unitServiceId`: the client's id at the dialogue service, "S" and five digits. `smartChatSkillId`: id
    /// of the assistant's skill at that service, three digits.
    std::string unitServiceId, smartChatSkillId;
    /// For the lip-sync service, which speaks sentences and animates a face to them: its address as
    /// "host:port", the client's id there, and the client's key.
    std::string lipSyncHost, lipSyncAppId, lipSyncAppKey;
    /// Secret salts for signing requests to the services that make avatars from photos and from sentences: 32
    /// hexadecimal digits each.
    std::string photoSalt, sentenceSalt;
    /// Addresses of development servers for the services that make avatars. PhotoClients.h and
    /// SentenceClients.h use them by default.
    std::string photoTestServer, styleTestServer, sentenceTestServer, velaTestServer, tarnTestServer;
    /// Address of a service that responds with the caller's public IP address as plain text.
    std::string addressEcho;

    /// Host name of cloud control, the remote configuration service. Used for signatures and for checking the
    /// service's certificate. Its IP address is in EnvironmentConfig.
    std::string cloudControlHost = "localhost";
    /// Whether the connection to the cloud-control service uses TLS.
    bool cloudControlSecure = false;

    /// Scheme and host of the web page that opens a shared space. `testShareDomain` is for the development
    /// and test environments.
    std::string shareDomain, testShareDomain;

    /// Scheme and host of the product's web pages, such as the terms and the privacy policy.
    std::string webHost = "https://ostrel.example";
    /// Email address where users get help. Error messages contain it.
    std::string supportMailbox = "support@ostrel.example";

    /// Reads the file at every call, without a cache. Returns the default values if the setting "deployment"
    /// is empty. Also does so, and logs an error, if the file is missing or damaged.
    static Deployment Read();
};
BOOST_DESCRIBE_STRUCT(Deployment, (),
                      (accessKey, secretKey, accountKey, analyticsKey, statisticsKey, voiceAppId,
                       unitServiceId, smartChatSkillId, lipSyncHost, lipSyncAppId, lipSyncAppKey, photoSalt,
                       sentenceSalt, photoTestServer, styleTestServer, sentenceTestServer, velaTestServer,
                       tarnTestServer, addressEcho, cloudControlHost, cloudControlSecure, shareDomain,
                       testShareDomain, webHost, supportMailbox))

}  // namespace Telvo::Zuzi::QEL
