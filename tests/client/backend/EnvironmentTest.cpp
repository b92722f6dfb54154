#include "client/backend/EnvironmentManager.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using Environment::Protocol::RunVersion;
using RestApi::Protocol::HttpProtocol;

/// Fixture with the service that has the environment table. The table lists the environments, which are sets
/// of servers. Cloud control, which can change the table, isn't started.
class EnvironmentTest : public BackendTest {
protected:
    /// Replaces the table that is shipped with the client, and loads it.
    void LoadShippedTable(const std::string& text) {
        engine::files::Write(root + "/config/envConfig.json", text);
        Run(environments->InitLocalConfig());
    }
    /// Returns a line like "7 http://domain" for each environment in the table.
    Lines IdsAndDomains() {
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
    LoadShippedTable(R"({"envs":[{"id":7,"bussiness_domain":"old"},
                                 {"id":2,"bussiness_domain":"other"},
                                 {"id":7,"bussiness_domain":"new"}]})");
    EXPECT_EQ(IdsAndDomains(), (Lines{"7 new", "2 other"}));

    environments->ParseConfig(
        R"({"envs":[{"id":9,"bussiness_domain":"added"},{"id":7,"bussiness_domain":"newest"}]})");
    EXPECT_EQ(IdsAndDomains(), (Lines{"7 newest", "2 other", "9 added"}));
}

TEST_F(EnvironmentTest, DamagedTextLeavesTableUnchanged) {
    LoadShippedTable(R"({"envs":[{"id":7,"bussiness_domain":"shipped"}]})");
    const char* const secondEntryIsDamaged =
        R"({"envs":[{"id":7,"bussiness_domain":"new"},{"id":"no number"}]})";
    for (const char* damaged : {"", "{", "[]", secondEntryIsDamaged}) {
        environments->ParseConfig(damaged);
        EXPECT_EQ(IdsAndDomains(), Lines{"7 shipped"}) << damaged;
    }
}

TEST_F(EnvironmentTest, LoadingShippedTableDropsOtherEntries) {
    LoadShippedTable(R"({"envs":[{"id":7,"bussiness_domain":"shipped"}]})");
    environments->ParseConfig(R"({"envs":[{"id":7,"bussiness_domain":"new"},{"id":9}]})");
    Run(environments->InitLocalConfig());
    EXPECT_EQ(IdsAndDomains(), Lines{"7 shipped"});

    Run(environments->InitCloudConfig());  // changes nothing, because cloud control isn't started
    EXPECT_EQ(IdsAndDomains(), Lines{"7 shipped"});

    // Without its file, the shipped table is empty.
    engine::files::Remove(root + "/config");
    Run(environments->InitLocalConfig());
    EXPECT_EQ(IdsAndDomains(), Lines{});
}

// --- Addresses

TEST_F(EnvironmentTest, AddressesDependOnEnvironmentAndVersion) {
    constexpr int32_t Online = 7, Audit = 8;
    LoadShippedTable(R"({"envs":[{"id":7,"bussiness_domain":"http://online",
                                  "develop_cdn_domain_normal":"http://users",
                                  "develop_cdn_domain_develop":"http://developers"},
                                 {"id":8,"bussiness_domain":"http://audit/"}]})");
    environments->SetEnvironment(Online);
    EXPECT_EQ(HttpProtocol::AVATAR_QUERY(0), "http://online/ostrel/api/v2/vr/client/avatar/query?user_id=0");
    EXPECT_EQ(HttpProtocol::SpaceMapConfigUrl(),
              "http://online/ostrel/api/v2/vr/client/space_map/list?stage=online");
    EXPECT_EQ(HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN(), "http://users");

    environments->SetVersion(RunVersion::DEVELOP);
    EXPECT_EQ(HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN(), "http://developers");
    EXPECT_THAT(HttpProtocol::CUSTOM_DEVELOP_ASSETS_AK_SK_URL(), testing::EndsWith("/acquire/develop"));

    // The slash at the end of this domain stays.
    environments->SetEnvironment(Audit);
    EXPECT_EQ(HttpProtocol::SpaceMapConfigUrl(),
              "http://audit//ostrel/api/v2/vr/client/space_map/list?stage=audit");
}

TEST_F(EnvironmentTest, EnvironmentOutsideTableHasNoAddresses) {
    LoadShippedTable(R"({"envs":[{"id":7,"bussiness_domain":"http://a"}]})");
    environments->SetEnvironment(2);
    errors.clear();
    EXPECT_EQ(HttpProtocol::SMSCODE_GET(), "");
    EXPECT_EQ(HttpProtocol::SHOP_DOMAIN(), "");
    EXPECT_EQ(HttpProtocol::AVATAR_QUERY(5), "");
    // The process logs this error only once, perhaps already in an earlier test.
    EXPECT_LE(errors.size(), 1u);
}

TEST_F(EnvironmentTest, ShareLinksOfDevelopmentEnvironmentLeadToTestSite) {
    engine::files::Write(root + "/server.json",
                         R"({"shareDomain":"https://web","testShareDomain":"https://test"})");
    constexpr int32_t Development = 2, Online = 7;
    environments->SetEnvironment(Development);
    EXPECT_EQ(HttpProtocol::SpaceShareLink(), "https://test/ostrel/app/share/vr");
    environments->SetEnvironment(Online);
    EXPECT_EQ(HttpProtocol::SpaceShareLink(), "https://web/ostrel/app/share/vr");
}

}  // namespace Telvo::Zuzi::QEL::test
