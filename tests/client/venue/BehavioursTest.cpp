#include <gtest/gtest.h>

#include "client/venue/behaviours/GrowVinesScript.h"
#include "client/venue/behaviours/Stands.h"
#include "engine/scene/Application.h"

using engine::SceneObject;

namespace {

/// Fixture with bare vines on an arch. They need a second to grow by 1. Of the arch's three materials, the
/// leaves and the buds can grow.
class GrowVinesTest : public testing::Test {
protected:
    enum Part { Leaves, Stone, Buds };

    GrowVinesTest() {
        app.clock.SetManual();
        SceneObject* arch = SceneObject::Create("Arch");
        arch->SetActive(false);
        mesh = arch->AddComponent<engine::MeshRenderer>();
        const engine::Asset<engine::Shader> shader;
        const auto leaves = engine::Asset<engine::Material>::Make(shader, "Leaves");
        const auto stone = engine::Asset<engine::Material>::Make(shader, "Stone");
        const auto buds = engine::Asset<engine::Material>::Make(shader, "Buds");
        leaves->SetFloat("Grow_", 0);
        buds->SetFloat("Grow_", 0);
        mesh->SetSharedMaterials({leaves, stone, buds});
        vines = arch->AddComponent<GrowVinesScript>();
        vines->growVinesMeshes = {mesh};
        vines->timeToGrow = 1;
        arch->SetActive(true);
    }
    void Wait(double seconds) {
        for (double time = 0; time < seconds; time += 0.01) app.RunFrame(0.01);
    }
    float GrowthOf(Part part) const { return mesh->OwnMaterials()[part]->FloatOrDefault("Grow_"); }

    engine::Application app;
    engine::Ref<engine::MeshRenderer> mesh;
    engine::Ref<GrowVinesScript> vines;
};

}  // namespace

TEST_F(GrowVinesTest, VinesGrowAtTheFirstSwitchAndShrinkAtTheNext) {
    Wait(1);
    EXPECT_FLOAT_EQ(GrowthOf(Leaves), 0.2f);  // the least growth

    vines->isStartGrow = true;
    Wait(0.4);
    EXPECT_GT(GrowthOf(Leaves), 0.4f);
    EXPECT_LT(GrowthOf(Leaves), 0.8f);
    Wait(1);
    EXPECT_GE(GrowthOf(Leaves), 0.97f);  // the greatest growth
    EXPECT_TRUE(vines->fullyGrown);

    vines->isStartGrow = false;
    Wait(1.5);
    EXPECT_LE(GrowthOf(Leaves), 0.2f);
    EXPECT_FALSE(vines->fullyGrown);
    EXPECT_FALSE(mesh->OwnMaterials()[Stone]->HasProperty("Grow_"));
}

TEST_F(GrowVinesTest, VinesOfFullSizeStayAsTheyAreAtTheFirstSwitch) {
    for (const Part part : {Leaves, Buds}) mesh->OwnMaterials()[part]->SetFloat("Grow_", 1);
    vines->isStartGrow = true;
    Wait(1);
    EXPECT_EQ(GrowthOf(Leaves), 1);
    EXPECT_EQ(GrowthOf(Buds), 1);
}

TEST(ChairLayer, OnlyChairsInsideBoxAreUsable) {
    engine::Application app;
    SceneObject* stand = SceneObject::Create("Stand");
    const auto box = stand->AddComponent<engine::BoxCollider>();
    box->SetBox(/*centre=*/{0, 0, 1}, /*size=*/{2, 2, 2});
    stand->Transform().SetLocalScale({2, 1, 1});  // the box now reaches from x = -2 to x = 2
    const auto chairs = stand->AddComponent<ChairLayer>();
    chairs->collider = box.Get();
    for (const float x : {-1.9f, 0.5f, 2.0f}) {
        SceneObject* row = SceneObject::Create("Row", stand);
        SceneObject::Create("Chair", row)->Transform().SetPosition({x, 0, 0.5f});
    }

    // The last chair is exactly on a face of the box. That's outside.
    EXPECT_EQ(chairs->GetAllSeats().size(), 2u);
    EXPECT_EQ(chairs->GetAllBadSeats().size(), 1u);
}
