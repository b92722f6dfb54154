#include <gtest/gtest.h>

#include "client/venue/behaviours/GrowVinesScript.h"
#include "client/venue/behaviours/Stands.h"
#include "engine/scene/Application.h"

using engine::SceneObject;

TEST(GrowVinesScript, BareVinesGrowAndGrownOnesShrinkAtEachSwitch) {
    // An arch with leaves, stone and buds. The vines need a second to grow by 1.
    engine::Application app;
    app.clock.SetManual();
    SceneObject* arch = SceneObject::Create("Arch");
    arch->SetActive(false);
    const auto mesh = arch->AddComponent<engine::MeshRenderer>();
    const auto leaves = engine::Asset<engine::Material>::Make(engine::Asset<engine::Shader>(), "Leaves");
    leaves->SetFloat("Grow_", 0);
    const auto buds = engine::Asset<engine::Material>::Make(engine::Asset<engine::Shader>(), "Buds");
    buds->SetFloat("Grow_", 0);
    mesh->SetSharedMaterials(
        {leaves, engine::Asset<engine::Material>::Make(leaves->Shader(), "Stone"), buds});
    constexpr size_t Leaves = 0, Stone = 1, Buds = 2;
    const auto vines = arch->AddComponent<GrowVinesScript>();
    vines->growVinesMeshes = {mesh.Get()};
    vines->timeToGrow = 1;
    arch->SetActive(true);
    // Lets some time pass, and returns the growth of the leaves.
    const auto waitAndReadGrowth = [&](double seconds) {
        for (double time = 0; time < seconds; time += 0.01) app.RunFrame(0.01);
        return mesh->OwnMaterial()->FloatOrDefault("Grow_");
    };
    EXPECT_FLOAT_EQ(waitAndReadGrowth(1), 0.2f);  // GrowVinesScript::minGrow

    vines->isStartGrow = true;
    const float halfGrown = waitAndReadGrowth(0.4);
    EXPECT_GT(halfGrown, 0.4f);
    EXPECT_LT(halfGrown, 0.8f);
    EXPECT_GE(waitAndReadGrowth(1), 0.97f);  // GrowVinesScript::maxGrow
    EXPECT_TRUE(vines->fullyGrown);

    vines->isStartGrow = false;
    EXPECT_LE(waitAndReadGrowth(1.5), 0.2f);
    EXPECT_FALSE(vines->fullyGrown);
    EXPECT_FALSE(mesh->OwnMaterials()[Stone]->HasProperty("Grow_"));

    // Vines that have their full size already stay as they are. The leaves are done at once, so the vines
    // count as grown. That mustn't let the buds shrink.
    for (const size_t vine : {Leaves, Buds}) mesh->OwnMaterials()[vine]->SetFloat("Grow_", 1);
    vines->isStartGrow = true;
    EXPECT_EQ(waitAndReadGrowth(1), 1);
    EXPECT_EQ(mesh->OwnMaterials()[Buds]->FloatOrDefault("Grow_"), 1);
}

TEST(ChairLayer, OnlyChairsInsideBoxAreUsable) {
    engine::Application app;
    SceneObject* stand = SceneObject::Create("Stand");
    const auto box = stand->AddComponent<engine::BoxCollider>();
    box->SetBox({0, 0, 1}, {2, 2, 2});            // centre and size
    stand->Transform().SetLocalScale({2, 1, 1});  // now x reaches from -2 to 2
    const auto chairs = stand->AddComponent<ChairLayer>();
    chairs->collider = box.Get();
    // The second chair is exactly on a face of the box, which is outside.
    for (const float x : {-1.9f, 2.0f, 0.5f})
        SceneObject::Create("Chair", SceneObject::Create("Row", stand))
            ->Transform()
            .SetPosition({x, 0, 0.5f});
    EXPECT_EQ(chairs->GetAllSeats().size(), 2u);
    EXPECT_EQ(chairs->GetAllBadSeats().size(), 1u);
}
