#include <gtest/gtest.h>

#include "client/venue/behaviours/GrowVinesScript.h"
#include "client/venue/behaviours/Stands.h"
#include "engine/scene/Application.h"

using engine::SceneObject;

TEST(GrowVinesScript, EachChangeLetsThemGrowOrShrink) {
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
    const auto vines = arch->AddComponent<GrowVinesScript>();
    vines->growVinesMeshes = {mesh.Get()};
    vines->timeToGrow = 1;
    arch->SetActive(true);
    const auto grown = [&](double seconds) {
        for (double time = 0; time < seconds; time += 0.01) app.RunFrame(0.01);
        return mesh->OwnMaterial()->FloatOrDefault("Grow_");
    };
    EXPECT_FLOAT_EQ(grown(1), 0.2f);
    vines->isStartGrow = true;
    const float half = grown(0.4);
    EXPECT_GT(half, 0.4f);
    EXPECT_LT(half, 0.8f);
    EXPECT_GE(grown(1), 0.97f);
    EXPECT_TRUE(vines->fullyGrown);
    vines->isStartGrow = false;
    EXPECT_LE(grown(1.5), 0.2f);
    EXPECT_FALSE(vines->fullyGrown);
    EXPECT_FALSE(mesh->OwnMaterials()[1]->HasProperty("Grow_"));

    for (const size_t vine : {0, 2}) mesh->OwnMaterials()[vine]->SetFloat("Grow_", 1);
    vines->isStartGrow = true;
    EXPECT_EQ(grown(1), 1);
    EXPECT_EQ(mesh->OwnMaterials()[2]->FloatOrDefault("Grow_"), 1) << "the first one was done at once";
}

TEST(ChairLayer, ABoxTellsUsableChairsFromOthers) {
    engine::Application app;
    SceneObject* stand = SceneObject::Create("Stand");
    const auto box = stand->AddComponent<engine::BoxCollider>();
    box->SetBox({0, 0, 1}, {2, 2, 2});
    stand->Transform().SetLocalScale({2, 1, 1});
    const auto chairs = stand->AddComponent<ChairLayer>();
    chairs->collider = box.Get();
    for (const float x : {-1.9f, 2.0f, 0.5f})
        SceneObject::Create("Chair", SceneObject::Create("Row", stand))
            ->Transform()
            .SetPosition({x, 0, 0.5f});
    EXPECT_EQ(chairs->GetAllSeats().size(), 2u);
    EXPECT_EQ(chairs->GetAllBadSeats().size(), 1u);
}
