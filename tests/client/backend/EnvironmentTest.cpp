#include "client/backend/EnvironmentManager.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using Environment::Protocol::RunVersion;
using RestApi::Protocol::HttpProtocol;

/// Fixture with the service that has the environment table. The table lists the environments, which are sets
/// of servers. At first, the client uses ONLINE_ENVIRONMENT, whose id is 7, and cloud control isn't started.
class EnvironmentTest : public BackendTest {
protected:
    /// Replaces the table that is shipped with the client, and loads it.
    void ShipAndLoad(const std::string& text) {
        engine::files::Write(root + "/config/envConfig.json", text);
        Run(environments->InitLocalConfig());
    }
    /// Returns "ID DOMAIN" for each entry of the environment table.
    Lines LoadedEntries() {
        Lines entries;
        for (const auto& entry : environments->EnvironmentConfigList())
            entries.push_back(engine::ToText(entry->id) + " " + entry->bussiness_domain);
        return entries;
    }

    std::shared_ptr<Environment::EnvironmentManager> environments =
        std::dynamic_pointer_cast<Environment::EnvironmentManager>(
            ServiceManager::Get<IEnvironmentManager>());
};

// --- The environment table

TEST_F(EnvironmentTest, LaterEntryReplacesEarlierOneWithSameId) {
    // Within one text.
    ShipAndLoad(
        R"({"envs":[{"id":7,"bussiness_domain":"a"},{"id":2,"bussiness_domain":"b"},
                        {"id":7,"bussiness_domain":"c"}]})");
    EXPECT_EQ(LoadedEntries(), (Lines{"7 c", "2 b"}));

    // In a later text.
    environments->ParseConfig(R"({"envs":[{"id":9},{"id":7,"bussiness_domain":"d"}]})");
    EXPECT_EQ(LoadedEntries(), (Lines{"7 d", "2 b", "9 "}));
}

TEST_F(EnvironmentTest, DamagedTextLeavesTableUnchanged) {
    ShipAndLoad(R"({"envs":[{"id":7,"bussiness_domain":"c"},{"id":2,"bussiness_domain":"b"}]})");
    const Lines shipped = {"7 c", "2 b"};
    EXPECT_EQ(LoadedEntries(), shipped);

    // In the last text, only the second entry is damaged: its id is a text.
    for (const char* damaged : {"", "{", "[]", R"({"envs":[{"id":7,"bussiness_domain":"x"},{"id":"2"}]})"}) {
        environments->ParseConfig(damaged);
        EXPECT_EQ(LoadedEntries(), shipped) << damaged;
    }
}

TEST_F(EnvironmentTest, LoadingShippedTableDropsAllOtherEntries) {
    ShipAndLoad(R"({"envs":[{"id":7,"bussiness_domain":"c"},{"id":2,"bussiness_domain":"b"}]})");
    const Lines shipped = {"7 c", "2 b"};
    environments->ParseConfig(R"({"envs":[{"id":9},{"id":7,"bussiness_domain":"d"}]})");

    Run(environments->InitLocalConfig());
    EXPECT_EQ(LoadedEntries(), shipped);

    // Cloud control isn't started, so it can't change the table.
    Run(environments->InitCloudConfig());
    EXPECT_EQ(LoadedEntries(), shipped);

    // The shipped table is missing.
    engine::files::Remove(root + "/config");
    Run(environments->InitLocalConfig());
    EXPECT_EQ(LoadedEntries(), Lines{});
}

// --- Addresses that the client makes from the table

TEST_F(EnvironmentTest, AddressesDependOnEnvironmentAndVersion) {
    ShipAndLoad(R"({"envs":[{"id":7,"bussiness_domain":"http://b","develop_cdn_domain_normal":"http://n",
        "develop_cdn_domain_develop":"http://d"},{"id":8,"bussiness_domain":"http://audit/"}]})");

    // The online environment with the normal version.
    EXPECT_EQ(HttpProtocol::AVATAR_QUERY(0), "http://b/ostrel/api/v2/vr/client/avatar/query?user_id=0");
    EXPECT_EQ(HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN(), "http://n");
    EXPECT_THAT(HttpProtocol::SpaceMapConfigUrl(), testing::EndsWith("?stage=online"));

    // The online environment with the developers' version.
    environments->SetVersion(RunVersion::DEVELOP);
    EXPECT_EQ(HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN(), "http://d");
    EXPECT_THAT(HttpProtocol::CUSTOM_DEVELOP_ASSETS_AK_SK_URL(), testing::EndsWith("/acquire/develop"));

    // The audit environment, whose domain ends in a slash.
    environments->SetEnvironment(Environment::Protocol::TEST_ENVIRONMENT_AUDIT);
    EXPECT_EQ(HttpProtocol::SpaceMapConfigUrl(),
              "http://audit//ostrel/api/v2/vr/client/space_map/list?stage=audit");
}

TEST_F(EnvironmentTest, UnlistedEnvironmentHasEmptyAddressesAndOneErrorAtMost) {
    ShipAndLoad(R"({"envs":[{"id":7,"bussiness_domain":"http://b"}]})");
    environments->SetEnvironment(Environment::Protocol::DEVELOP_ENVIRONMENT);
    errors.clear();

    EXPECT_EQ(HttpProtocol::SMSCODE_GET(), "");
    EXPECT_EQ(HttpProtocol::SHOP_DOMAIN(), "");
    EXPECT_EQ(HttpProtocol::AVATAR_QUERY(1), "");
    EXPECT_LE(errors.size(), 1u);
}

TEST_F(EnvironmentTest, ShareLinksOfDevelopersServersLeadToTestSite) {
    engine::files::Write(root + "/server.json",
                         R"({"shareDomain":"https://web","testShareDomain":"https://test"})");
    constexpr int32_t Development = 2, Online = 7;  // the ids that these environments have in every table

    environments->SetEnvironment(Development);
    EXPECT_EQ(HttpProtocol::SpaceShareLink(), "https://test/ostrel/app/share/vr");
    environments->SetEnvironment(Online);
    EXPECT_EQ(HttpProtocol::SpaceShareLink(), "https://web/ostrel/app/share/vr");
}

}  // namespace Telvo::Zuzi::QEL::test
