#include "client/config/avatar/AvatarShaderCfg.h"

#include <gmock/gmock.h>

#include "engine/render/RenderKinds.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace {

using namespace Telvo::Zuzi::QEL::Config::Define::Avatar;

class AvatarShaderCfgTest : public engine::test::CatalogTest {};

TEST_F(AvatarShaderCfgTest, TableIsReadyDespiteMissingShader) {
    const std::string shader =
        "@shader Test/Skin\n@pass Forward\n@vertex\nvoid main() {}\n@fragment\nvoid main() {}\n";
    Ship({{"skin.shader", "shader", "skin.shader", shader}});
    Start();
    engine::render::RegisterAssetKinds();
    constexpr bool Urp = true, Standard = false;

    const auto table = std::make_shared<AvatarShaderCfg>();
    table->ParseJson(R"([{"MaterialName":"Skin","ShaderStandard":"skin.shader","ShaderURP":"skin.shader"},
        {"MaterialName":"Hair","ShaderStandard":"skin.shader","ShaderURP":"missing.shader"}])");
    EXPECT_EQ(table->ShaderCount(), 2);  // the shaders that are still loading, each of them once
    EXPECT_FALSE(table->GetShader("Skin (Instance)", Standard));

    EXPECT_TRUE(app->RunUntil([&] { return table->IsShaderOk; }));
    EXPECT_EQ(table->ShaderCount(), 0);
    EXPECT_TRUE(table->GetShader("Skin (Instance)", Urp));
    EXPECT_TRUE(table->GetShader("Hair (Instance)", Standard));
    EXPECT_FALSE(table->GetShader("Hair (Instance)", Urp));
    // Only the name of an avatar's own copy of the material is known.
    EXPECT_FALSE(table->GetShader("Skin", Urp));
}

}  // namespace
