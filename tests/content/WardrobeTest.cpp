#include <set>

#include "client/config/avatar/ModelInfo.h"
#include "engine/device/Files.h"
#include "engine/render/Renderer.h"
#include "tests/content/ContentFixture.h"

namespace {

using namespace engine;
using Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarPartType;
using Telvo::Zuzi::QEL::Config::Define::Avatar::ModelInfoSave;

class WardrobeTest : public ContentTest {
protected:
    WardrobeTest() {
        for (const JsonData& row : Rows("ModelInfo.json")) {
            ModelInfoSave model = ModelInfoSave::Parse(row);
            models[model.id] = std::move(model);
        }
    }
    static std::vector<JsonData> Rows(const std::string& key) {
        return JsonData::Parse(files::Read(BUILD_FOLDER "/content/assets/" + key)).Elements();
    }
    /// As it was made: nothing moves it.
    SceneObject& Load(const std::string& key) {
        const auto load = Catalog::Internal().LoadAsset<Template>(key);
        load->Wait();
        app.StepUntil([&] { return load->Done(); });
        m_kept.push_back(load->Result());
        return m_kept.back()->Root();
    }
    static std::map<std::string, Vector3> PlacesIn(SceneObject& figure) {
        std::map<std::string, Vector3> places;
        figure.Walk(true,
                    [&](SceneObject& object) { places[object.Name()] = object.Transform().Position(); });
        return places;
    }

    std::map<std::string, ModelInfoSave> models;

private:
    std::vector<Asset<Template>> m_kept;
};

TEST_F(WardrobeTest, EveryItemToWearHasAModel) {
    int found = 0;
    const std::vector<JsonData> tables = Rows("cfg/ClothingPropsModelsZData.json");
    for (const JsonData& item : tables.front().Elements()) {
        for (const char* gender : {"resModel1", "resModel2"}) {
            const std::string id = item.At(gender).AsText();
            if (id.empty()) continue;
            ++found;
            ASSERT_TRUE(models.contains(id)) << id;
            EXPECT_EQ(models[id].equipPart, item.At("equipType").AsInt()) << id;
        }
    }
    EXPECT_GT(found, 30);
}

TEST_F(WardrobeTest, BodiesHaveAllThatIsNeverTakenOff) {
    for (const char* key : {"Models/Avatar/Female.glb", "Models/Avatar/Male.glb"}) {
        SceneObject& body = Load(key);
        std::map<std::string, size_t> expressions;
        for (SkinnedMeshRenderer* renderer : body.GetComponentsBelow<SkinnedMeshRenderer>(true))
            expressions[renderer->Owner().Name()] = renderer->Mesh()->BlendShapeCount();
        const std::map<std::string, size_t> expected{
            {"face_mesh", 51}, {"head_mesh", 0}, {"left_hand_mesh", 0}, {"right_hand_mesh", 0}};
        EXPECT_EQ(expressions, expected) << key;
        EXPECT_EQ(body.GetComponent<Animator>()->states.size(), 8) << key;
        for (const char* place :
             {"Body/HeadObject/face_mesh", "Body/HairObject", "HeadAnchor", "EmojiAnchor"})
            EXPECT_TRUE(body.Find(place)) << key << ": " << place;
    }
}

TEST_F(WardrobeTest, ModelsHangOnTheBonesOfTheirBodyAndFillTheSlotsThatTheyName) {
    const std::map<std::string, Vector3> bodies[] = {PlacesIn(Load("Models/Avatar/Female.glb")),
                                                     PlacesIn(Load("Models/Avatar/Male.glb"))};
    for (const auto& [id, model] : models) {
        const std::map<std::string, Vector3>& body = bodies[id.starts_with("m_")];
        std::set<std::string> named, filled;
        for (const auto& part : model.partsList) {
            EXPECT_EQ(part.name, ToString(AvatarPartType{std::stoi(part.id)})) << id;
            named.insert(part.name);
        }
        for (SkinnedMeshRenderer* renderer :
             Load(model.addressablePath).GetComponentsBelow<SkinnedMeshRenderer>(true)) {
            filled.insert("NewStandard_" + renderer->Owner().Name());
            std::set<int> used;
            for (const BoneInfluence& influence : renderer->Mesh()->BoneInfluences()) {
                for (int i = 0; i < 4; ++i) {
                    if (influence.weights[i] > 0) used.insert(influence.bones[i]);
                }
            }
            EXPECT_EQ(used.size(), renderer->bones.size()) << id << " has bones that move nothing";
            for (const Ref<Transform>& bone : renderer->bones) {
                const auto same = body.find(bone->Owner().Name());
                ASSERT_NE(same, body.end()) << id << ": " << bone->Owner().Name();
                EXPECT_LT(Distance(same->second, bone->Position()), 1e-5f) << id << ": " << same->first;
            }
        }
        // What a coat hides at the hips is named, too.
        if (id.ends_with("_coat")) filled.insert("NewStandard_hips_mesh");
        EXPECT_EQ(named, filled) << id;
    }
}

}  // namespace
