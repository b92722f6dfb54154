#include "client/config/avatar/AvatarShaderCfg.h"

#include <gmock/gmock.h>

#include "engine/render/RenderKinds.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace {

using namespace Telvo::Zuzi::QEL::Config::Define::Avatar;

class AvatarShaderCfgTest : public engine::test::CatalogTest {};

TEST_F(AvatarShaderCfgTest, TableIsReadyAlsoIfOneShaderIsMissing) {
    const std::string shader =
        "@shader Test/Skin\n@pass Forward\n@vertex\nvoid main() {}\n@fragment\nvoid main() {}\n";
    Ship({{"skin.shader", "shader", "skin.shader", shader}});
    Start();
    engine::render::RegisterAssetKinds();

    // The table names "skin.shader" three times, and "nowhere.shader", which doesn't exist.
    const auto table = std::make_shared<AvatarShaderCfg>();
    table->ParseJson(R"([{"MaterialName":"Skin","ShaderStandard":"skin.shader","ShaderURP":"skin.shader"},
        {"MaterialName":"Hair","ShaderStandard":"skin.shader","ShaderURP":"nowhere.shader"}])");

    // ShaderCount() is the number of shaders that are still loading. Each is loaded once.
    EXPECT_EQ(table->ShaderCount(), 2);
    EXPECT_FALSE(table->GetShader("Skin (Instance)", /*isUrp=*/false));
    EXPECT_TRUE(app->RunUntil([&] { return table->IsShaderOk; }));
    EXPECT_EQ(table->ShaderCount(), 0);

    EXPECT_TRUE(table->GetShader("Skin (Instance)", /*isUrp=*/true));
    EXPECT_TRUE(table->GetShader("Hair (Instance)", /*isUrp=*/false));
    EXPECT_FALSE(table->GetShader("Hair (Instance)", /*isUrp=*/true));  // the missing one

    // Shaders are found only by the name of an avatar's own copy of the material.
    EXPECT_FALSE(table->GetShader("Skin", /*isUrp=*/true));
}

}  // namespace
