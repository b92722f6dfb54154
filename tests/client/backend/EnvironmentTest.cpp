#include "client/backend/EnvironmentManager.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using Environment::Protocol::RunVersion;
using RestApi::Protocol::HttpProtocol;

class EnvironmentTest : public BackendTest {
protected:
    void Ship(const std::string& text) {
        engine::files::Write(root + "/config/envConfig.json", text);
        Run(environments->InitLocalConfig());
    }
    /// Returns "ID DOMAIN" for each entry of the environment table, which lists the sets of servers.
    Lines Table() {
        Lines table;
        for (const auto& entry : environments->EnvironmentConfigList())
            table.push_back(engine::ToText(entry->id) + " " + entry->bussiness_domain);
        return table;
    }

    std::shared_ptr<Environment::EnvironmentManager> environments =
        std::dynamic_pointer_cast<Environment::EnvironmentManager>(
            ServiceManager::Get<IEnvironmentManager>());
};

TEST_F(EnvironmentTest, LaterEntriesReplaceAndDamageChangesNothing) {
    Ship(
        R"({"envs":[{"id":7,"bussiness_domain":"a"},{"id":2,"bussiness_domain":"b"},
                        {"id":7,"bussiness_domain":"c"}]})");
    const Lines shipped = {"7 c", "2 b"};
    EXPECT_EQ(Table(), shipped);
    for (const char* damaged : {"", "{", "[]", R"({"envs":[{"id":7,"bussiness_domain":"x"},{"id":"2"}]})"}) {
        environments->ParseConfig(damaged);
        EXPECT_EQ(Table(), shipped) << damaged;
    }
    environments->ParseConfig(R"({"envs":[{"id":9},{"id":7,"bussiness_domain":"d"}]})");
    EXPECT_EQ(Table(), (Lines{"7 d", "2 b", "9 "}));
    Run(environments->InitLocalConfig());
    EXPECT_EQ(Table(), shipped) << "only the shipped table is left";
    Run(environments->InitCloudConfig());
    EXPECT_EQ(Table(), shipped) << "cloud control isn't started";
    engine::files::Remove(root + "/config");
    Run(environments->InitLocalConfig());
    EXPECT_EQ(Table(), Lines{});
}

TEST_F(EnvironmentTest, AddressesFollowEnvironmentAndFlavour) {
    Ship(R"({"envs":[{"id":7,"bussiness_domain":"http://b","develop_cdn_domain_normal":"http://n",
        "develop_cdn_domain_develop":"http://d"},{"id":8,"bussiness_domain":"http://audit/"}]})");
    EXPECT_EQ(HttpProtocol::AVATAR_QUERY(0), "http://b/ostrel/api/v2/vr/client/avatar/query?user_id=0");
    EXPECT_EQ(HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN(), "http://n");
    EXPECT_THAT(HttpProtocol::SpaceMapConfigUrl(), testing::EndsWith("?stage=online"));
    environments->SetVersion(RunVersion::DEVELOP);
    EXPECT_EQ(HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN(), "http://d");
    EXPECT_THAT(HttpProtocol::CUSTOM_DEVELOP_ASSETS_AK_SK_URL(), testing::EndsWith("/acquire/develop"));
    environments->SetEnvironment(8);
    EXPECT_EQ(HttpProtocol::SpaceMapConfigUrl(),
              "http://audit//ostrel/api/v2/vr/client/space_map/list?stage=audit");

    environments->SetEnvironment(2);
    errors.clear();
    EXPECT_EQ(HttpProtocol::SMSCODE_GET() + HttpProtocol::SHOP_DOMAIN() + HttpProtocol::AVATAR_QUERY(1), "");
    EXPECT_LE(errors.size(), 1u) << "one line is enough";
    engine::files::Write(root + "/server.json",
                         R"({"shareDomain":"https://web","testShareDomain":"https://test"})");
    EXPECT_EQ(HttpProtocol::SpaceShareLink(), "https://test/ostrel/app/share/vr");
    environments->SetEnvironment(7);
    EXPECT_EQ(HttpProtocol::SpaceShareLink(), "https://web/ostrel/app/share/vr");
}

}  // namespace Telvo::Zuzi::QEL::test
