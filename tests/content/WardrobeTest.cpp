#include <algorithm>
#include <set>

#include "client/config/avatar/ModelInfo.h"
#include "engine/device/Files.h"
#include "engine/render/Renderer.h"
#include "tests/content/ContentFixture.h"

namespace {

using namespace engine;
using Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarPartType;
using Telvo::Zuzi::QEL::Config::Define::Avatar::ModelInfoSave;

/// The shipped table of clothing models, `models`, by id. The ids of clothes for men begin with "m_".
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
    /// Returns the position of each object in this figure, by name.
    static std::map<std::string, Vector3> PositionsIn(SceneObject& figure) {
        std::map<std::string, Vector3> places;
        figure.Walk(true,
                    [&](SceneObject& object) { places[object.Name()] = object.Transform().Position(); });
        return places;
    }

    std::map<std::string, ModelInfoSave> models;
};

/// The triangles of an item of clothing in one pose.
/// `places` and `normals` have one entry for each vertex.
struct Cloth {
    std::vector<Vector3> places, normals;
    struct Triangle {
        Vector3 corners[3], normal, middle;
        float radius;
    };
    std::vector<Triangle> triangles;

    /// Returns the distance to the nearest triangle in this direction, or a negative number if there is none
    /// within `most` metres. `front`: look for triangles that show their front, not their back.
    float Hit(Vector3 from, Vector3 way, float most, bool front) const {
        float nearest = -1;
        for (const Triangle& triangle : triangles) {
            const float reach = triangle.radius + most, facing = Dot(triangle.normal, way);
            if ((triangle.middle - from).SquaredLength() > reach * reach) continue;
            if (front ? facing > -0.05f : facing < 0.05f) continue;
            const float distance = Dot(triangle.corners[0] - from, triangle.normal) / facing;
            if (distance < 0 || distance > (nearest < 0 ? most : nearest)) continue;
            const Vector3 hit = from + way * distance;
            bool inside = true;
            for (int i = 0; i < 3; ++i) {
                const Vector3 corner = triangle.corners[i], next = triangle.corners[(i + 1) % 3];
                inside &= Dot(Cross(next - corner, hit - corner), triangle.normal) >= 0;
            }
            if (inside) nearest = distance;
        }
        return nearest;
    }
};

/// Returns the shape that an item of clothing takes on these bones. Leaves out its `hidden` parts.
Cloth PutOn(SceneObject& model, const std::map<std::string, Matrix>& bones,
            const std::set<std::string>& hidden) {
    Cloth cloth;
    for (SkinnedMeshRenderer* renderer : model.GetComponentsBelow<SkinnedMeshRenderer>(true)) {
        if (hidden.contains("NewStandard_" + renderer->Owner().Name())) continue;
        const Mesh& mesh = *renderer->Mesh();
        std::vector<Matrix> moves;
        for (size_t i = 0; i < renderer->bones.size(); ++i)
            moves.push_back(bones.at(renderer->bones[i]->Owner().Name()) * mesh.bindPoses[i]);
        const size_t first = cloth.places.size();
        for (size_t i = 0; i < mesh.VertexCount(); ++i) {
            const BoneInfluence& influence = mesh.BoneInfluences()[i];
            Vector3 position, normal;
            for (int k = 0; k < 4; ++k) {
                const Matrix& move = moves[influence.bones[k]];
                position += move.TransformPoint(mesh.Vertices()[i]) * influence.weights[k];
                normal += move.TransformDirection(mesh.Normals()[i]) * influence.weights[k];
            }
            cloth.places.push_back(position);
            cloth.normals.push_back(normal.Normalised());
        }
        for (size_t part = 0; part < mesh.SubMeshCount(); ++part) {
            const std::span<const uint32_t> corners = mesh.Indices(part);
            for (size_t i = 0; i < corners.size(); i += 3) {
                Cloth::Triangle triangle;
                for (int k = 0; k < 3; ++k) triangle.corners[k] = cloth.places[first + corners[i + k]];
                const auto& [a, b, c] = triangle.corners;
                triangle.normal = Cross(b - a, c - a).Normalised();
                triangle.middle = (a + b + c) / 3;
                triangle.radius = std::max({Distance(triangle.middle, a), Distance(triangle.middle, b),
                                            Distance(triangle.middle, c)});
                cloth.triangles.push_back(triangle);
            }
        }
    }
    return cloth;
}

/// Puts each top and coat over everything that can be worn below it. What is covered while a person stands
/// must stay covered when people move, whatever the body's shape.
TEST_F(WardrobeTest, InnerClothesStayCoveredByOuterOnesInEachPose) {
    for (const bool male : {false, true}) {
        SceneObject* body = Instantiate(Load(male ? "Models/Avatar/Male.glb" : "Models/Avatar/Female.glb"));
        // Returns the bones at this point of an animation. `hips`: scale of the hips, which makes bodies
        // slimmer or fuller.
        const auto pose = [&](const char* state, float progress, Vector3 hips) {
            body->GetComponent<Animator>()->Play(state, progress);
            app.RunFrame(0);
            std::map<std::string, Matrix> bones;
            body->Walk(true, [&](SceneObject& object) {
                if (object.Name() == "hips") object.Transform().SetLocalScale(hips);
                bones[object.Name()] = object.Transform().WorldMatrix();
            });
            return bones;
        };
        const std::map<std::string, Matrix> poses[] = {
            pose("idle", 0, Vector3::One()), pose("run", 0.3f, Vector3::One()),
            pose("run", 0.8f, {1.15f, 1.06f, 1}), pose("sit_down_2", 0, {0.92f, 0.94f, 1})};

        // The part 104 is worn below the parts 102 and 103.
        std::vector<const ModelInfoSave*> inner, outer;
        for (const auto& [id, model] : models) {
            if (id.starts_with("m_") != male) continue;
            if (model.equipPart == 104) inner.push_back(&model);
            if (model.equipPart == 102 || model.equipPart == 103) outer.push_back(&model);
        }
        EXPECT_GE(inner.size() * outer.size(), 40u);

        for (const ModelInfoSave* above : outer) {
            // The outer item hides these parts of what is worn below it.
            std::set<std::string> hidden;
            for (const auto& part : above->partsList) {
                if (!part.lowPriority) hidden.insert(part.name);
            }
            std::vector<Cloth> cover;
            for (const auto& bones : poses) cover.push_back(PutOn(Load(above->addressablePath), bones, {}));
            for (const ModelInfoSave* below : inner) {
                std::vector<size_t> covered;
                for (size_t i = 0; i < std::size(poses); ++i) {
                    const Cloth cloth = PutOn(Load(below->addressablePath), poses[i], hidden);
                    size_t outside = 0;
                    if (i == 0) {
                        // The person stands: find the vertices that are covered.
                        // A raised thigh may lift the hem. So take only vertices that are at least two
                        // centimetres above the hem.
                        const Vector3 further{0, -0.02f, 0};
                        for (size_t vertex = 0; vertex < cloth.places.size(); ++vertex) {
                            const Vector3 position = cloth.places[vertex], normal = cloth.normals[vertex];
                            if (cover[i].Hit(position, normal, 0.05f, false) >= 0 &&
                                cover[i].Hit(position + further, normal, 0.05f, false) >= 0)
                                covered.push_back(vertex);
                        }
                        EXPECT_GT(covered.size(), 10u) << below->id << " under " << above->id;
                    }
                    // A covered vertex has come out if the outer item's front is behind it, and nothing is
                    // before it.
                    for (const size_t vertex : covered) {
                        const Vector3 position = cloth.places[vertex], normal = cloth.normals[vertex];
                        outside += cover[i].Hit(position, normal * -1, 0.03f, true) > 0.005f &&
                                   cover[i].Hit(position, normal, 0.08f, false) < 0;
                    }
                    EXPECT_EQ(outside, 0u) << below->id << " under " << above->id << " in pose " << i;
                }
            }
        }
        body->Destroy();
    }
}

/// The fitting room draws both sides of clothes, so a lining that sticks out would be visible as a dark spot.
/// Check the back, because other players see it most.
TEST_F(WardrobeTest, LiningsAreInvisibleFromBehind) {
    for (const bool male : {false, true}) {
        std::map<std::string, Matrix> bones;
        Load(male ? "Models/Avatar/Male.glb" : "Models/Avatar/Female.glb")
            .Walk(true,
                  [&](SceneObject& object) { bones[object.Name()] = object.Transform().WorldMatrix(); });
        const float nape = bones.at("neck").TransformPoint({}).y - 0.03f;
        for (const auto& [id, model] : models) {
            if (id.starts_with("m_") != male || (model.equipPart != 102 && model.equipPart != 103)) continue;
            const Cloth cloth = PutOn(Load(model.addressablePath), bones, {});
            // Look at the upper back from behind, in steps of 4 mm. Count the points where the back of a
            // triangle, the lining, is nearer than any front.
            int outside = 0;
            for (float y = nape; y > nape - 0.15f; y -= 0.004f) {
                for (float x = -0.06f; x < 0.06f; x += 0.004f) {
                    const float front = cloth.Hit({x, y, -0.3f}, {0, 0, 1}, 0.3f, true),
                                back = cloth.Hit({x, y, -0.3f}, {0, 0, 1}, 0.3f, false);
                    outside += back >= 0 && (front < 0 || back < front);
                }
            }
            EXPECT_EQ(outside, 0) << id;
        }
    }
}

TEST_F(WardrobeTest, BodiesHaveTheirMeshesAnimationsAndAnchors) {
    for (const char* key : {"Models/Avatar/Female.glb", "Models/Avatar/Male.glb"}) {
        SceneObject& body = Load(key);
        // The number of expressions (blend shapes) of each mesh.
        std::map<std::string, size_t> expressions;
        for (SkinnedMeshRenderer* renderer : body.GetComponentsBelow<SkinnedMeshRenderer>(true))
            expressions[renderer->Owner().Name()] = renderer->Mesh()->BlendShapeCount();
        const std::map<std::string, size_t> expected{
            {"face_mesh", 51}, {"head_mesh", 0}, {"left_hand_mesh", 0}, {"right_hand_mesh", 0}};
        EXPECT_EQ(expressions, expected) << key;
        EXPECT_EQ(body.GetComponent<Animator>()->states.size(), 11) << key;
        for (const char* place :
             {"Body/HeadObject/face_mesh", "Body/HairObject", "HeadAnchor", "EmojiAnchor"})
            EXPECT_TRUE(body.Find(place)) << key << ": " << place;
    }
}

TEST_F(WardrobeTest, ClothesFitBonesOfBodyAndFillPartsThatTheyName) {
    const std::map<std::string, Vector3> bodies[] = {PositionsIn(Load("Models/Avatar/Female.glb")),
                                                     PositionsIn(Load("Models/Avatar/Male.glb"))};
    for (const auto& [id, model] : models) {
        const std::map<std::string, Vector3>& body = bodies[id.starts_with("m_")];
        // Names of the parts that the table lists for this model, and of those for which it has a mesh.
        std::set<std::string> named, filled;
        for (const auto& part : model.partsList) {
            EXPECT_EQ(part.name, ToString(AvatarPartType{std::stoi(part.id)})) << id;
            named.insert(part.name);
        }
        for (SkinnedMeshRenderer* renderer :
             Load(model.addressablePath).GetComponentsBelow<SkinnedMeshRenderer>(true)) {
            filled.insert("NewStandard_" + renderer->Owner().Name());

            // Each bone of the mesh must move something, and must be where the body has it.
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

        // `partsList` names the parts of the body where only one item is visible. For example, a hat hides
        // the upper hair. The lower hair isn't in the list, because nothing hides it. Only hairstyles have a
        // mesh there.
        EXPECT_EQ(filled.erase("NewStandard_lower_hair_mesh"), model.equipPart == 30) << id;
        // Coats have no mesh at the hips. Their `partsList` names the hips nevertheless, because coats hide
        // what else is worn there.
        if (id.ends_with("_coat")) filled.insert("NewStandard_hips_mesh");
        EXPECT_EQ(named, filled) << id;
    }
}

}  // namespace
