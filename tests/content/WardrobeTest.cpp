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

/// The shipped table of clothing models, `models`, by id, and the bodies "Female" and "Male".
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
    SceneObject& LoadBody(std::string_view body) {
        return Load("Models/Avatar/" + std::string(body) + ".glb");
    }
    /// Returns the clothes for this body that are worn on these parts.
    std::vector<const ModelInfoSave*> FindClothes(std::string_view body, std::set<int> parts) const {
        std::vector<const ModelInfoSave*> found;
        for (const auto& [id, model] : models) {
            const bool isForMen = id.starts_with("m_"), isForBody = isForMen == (body == "Male");
            if (isForBody && parts.contains(model.equipPart)) found.push_back(&model);
        }
        return found;
    }
    /// Returns the matrix of each bone, by name.
    static std::map<std::string, Matrix> BonesOf(const SceneObject& body) {
        std::map<std::string, Matrix> bones;
        body.Walk(/*withInactive=*/true,
                  [&](SceneObject& object) { bones[object.Name()] = object.Transform().WorldMatrix(); });
        return bones;
    }

    /// Values of ModelInfoSave::equipPart.
    static constexpr int Hair = 30, Top = 102, Coat = 103, Bottom = 104;
    std::map<std::string, ModelInfoSave> models;
};

enum class ClothSide { Front, Back };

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
    /// within `most` metres. Looks only for triangles that show this side.
    float FindDistance(ClothSide side, Vector3 from, Vector3 way, float most) const {
        float nearest = -1;
        for (const Triangle& triangle : triangles) {
            const float reach = triangle.radius + most, facing = Dot(triangle.normal, way);
            if ((triangle.middle - from).SquaredLength() > reach * reach) continue;
            if (side == ClothSide::Front ? facing > -0.05f : facing < 0.05f) continue;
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
    for (SkinnedMeshRenderer* renderer :
         model.GetComponentsBelow<SkinnedMeshRenderer>(/*withInactive=*/true)) {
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

/// Returns the vertices of the inner item that the outer one covers. Leaves out the two centimetres above the
/// outer one's hem, because a raised thigh may lift it.
std::vector<size_t> FindCovered(const Cloth& inner, const Cloth& outer) {
    constexpr Vector3 ToHem{0, -0.02f, 0};
    std::vector<size_t> covered;
    for (size_t i = 0; i < inner.places.size(); ++i) {
        const auto isCovered = [&](Vector3 position) {
            return outer.FindDistance(ClothSide::Back, position, inner.normals[i], 0.05f) >= 0;
        };
        if (isCovered(inner.places[i]) && isCovered(inner.places[i] + ToHem)) covered.push_back(i);
    }
    return covered;
}

/// Returns how many of these vertices of the inner item stick out of the outer one: its front is behind them,
/// and nothing is before them.
int CountOutside(const std::vector<size_t>& vertices, const Cloth& inner, const Cloth& outer) {
    int outside = 0;
    for (const size_t vertex : vertices) {
        const Vector3 position = inner.places[vertex], normal = inner.normals[vertex];
        outside += outer.FindDistance(ClothSide::Front, position, normal * -1, 0.03f) > 0.005f &&
                   outer.FindDistance(ClothSide::Back, position, normal, 0.08f) < 0;
    }
    return outside;
}

TEST_F(WardrobeTest, TrousersStayUnderTopsAndCoatsInEachPose) {
    for (const char* name : {"Female", "Male"}) {
        SceneObject* body = Instantiate(LoadBody(name));
        const auto pose = [&](const char* animation, float progress, Vector3 sizeOfHips) {
            body->GetComponent<Animator>()->Play(animation, progress);
            app.RunFrame(0);
            body->Walk(/*withInactive=*/true, [&](SceneObject& bone) {
                if (bone.Name() == "hips") bone.Transform().SetLocalScale(sizeOfHips);
            });
            return BonesOf(*body);
        };
        const auto standing = pose("idle", 0, {1, 1, 1});
        const std::map<std::string, Matrix> movements[] = {pose("run", 0.3f, {1, 1, 1}),
                                                           pose("run", 0.8f, {1.15f, 1.06f, 1}),
                                                           pose("sit_down_2", 0, {0.92f, 0.94f, 1})};

        const auto trousers = FindClothes(name, {Bottom}), outerClothes = FindClothes(name, {Top, Coat});
        EXPECT_GE(trousers.size() * outerClothes.size(), 40u);
        for (const ModelInfoSave* outer : outerClothes) {
            // The parts of the trousers that aren't drawn under this item.
            std::set<std::string> hidden;
            for (const auto& part : outer->partsList) {
                if (!part.lowPriority) hidden.insert(part.name);
            }
            const Cloth outerStanding = PutOn(Load(outer->addressablePath), standing, {});
            std::vector<Cloth> outerMoving;
            for (const auto& bones : movements)
                outerMoving.push_back(PutOn(Load(outer->addressablePath), bones, {}));
            for (const ModelInfoSave* inner : trousers) {
                SCOPED_TRACE(inner->id + " under " + outer->id);
                SceneObject& innerModel = Load(inner->addressablePath);
                const auto covered = FindCovered(PutOn(innerModel, standing, hidden), outerStanding);
                EXPECT_GT(covered.size(), 10u);
                for (size_t i = 0; i < outerMoving.size(); ++i) {
                    const Cloth innerMoving = PutOn(innerModel, movements[i], hidden);
                    EXPECT_EQ(CountOutside(covered, innerMoving, outerMoving[i]), 0) << "in movement " << i;
                }
            }
        }
        body->Destroy();
    }
}

TEST_F(WardrobeTest, LiningsAreInvisibleFromBehind) {
    for (const char* name : {"Female", "Male"}) {
        const auto bones = BonesOf(LoadBody(name));
        const float collar = bones.at("neck").TransformPoint({}).y - 0.03f;
        for (const ModelInfoSave* model : FindClothes(name, {Top, Coat})) {
            const Cloth cloth = PutOn(Load(model->addressablePath), bones, {});
            // Look from behind at the collar and below it, in steps of 4 mm. The lining is the side of the
            // cloth that normally can't be seen.
            int visibleLining = 0;
            for (float y = collar; y > collar - 0.15f; y -= 0.004f) {
                for (float x = -0.06f; x < 0.06f; x += 0.004f) {
                    const Vector3 eye{x, y, -0.3f}, ahead{0, 0, 1};
                    const float outside = cloth.FindDistance(ClothSide::Front, eye, ahead, 0.3f),
                                lining = cloth.FindDistance(ClothSide::Back, eye, ahead, 0.3f);
                    visibleLining += lining >= 0 && (outside < 0 || lining < outside);
                }
            }
            EXPECT_EQ(visibleLining, 0) << model->id;
        }
    }
}

TEST_F(WardrobeTest, BodiesHaveTheirMeshesAnimationsAndAnchors) {
    for (const char* name : {"Female", "Male"}) {
        SCOPED_TRACE(name);
        SceneObject& body = LoadBody(name);
        std::map<std::string, size_t> expressionsOfMeshes;
        for (SkinnedMeshRenderer* renderer :
             body.GetComponentsBelow<SkinnedMeshRenderer>(/*withInactive=*/true))
            expressionsOfMeshes[renderer->Owner().Name()] = renderer->Mesh()->BlendShapeCount();
        const std::map<std::string, size_t> expected{
            {"face_mesh", 51}, {"head_mesh", 0}, {"left_hand_mesh", 0}, {"right_hand_mesh", 0}};
        EXPECT_EQ(expressionsOfMeshes, expected);

        const auto& animations = body.GetComponent<Animator>()->states;
        EXPECT_EQ(animations.size(), 11u);
        for (const char* place :
             {"Body/HeadObject/face_mesh", "Body/HairObject", "HeadAnchor", "EmojiAnchor"})
            EXPECT_TRUE(body.Find(place)) << place;
    }
}

TEST_F(WardrobeTest, ClothesFitBonesOfBodyAndListPartsThatTheyCover) {
    const auto woman = BonesOf(LoadBody("Female")), man = BonesOf(LoadBody("Male"));
    for (const auto& [id, model] : models) {
        SCOPED_TRACE(id);
        const auto& body = id.starts_with("m_") ? man : woman;
        const auto meshes =
            Load(model.addressablePath).GetComponentsBelow<SkinnedMeshRenderer>(/*withInactive=*/true);

        // Each bone of a mesh must move something, and must be where the body has it.
        for (const SkinnedMeshRenderer* mesh : meshes) {
            std::set<int> movingBones;
            for (const BoneInfluence& influence : mesh->Mesh()->BoneInfluences()) {
                for (int i = 0; i < 4; ++i) {
                    if (influence.weights[i] > 0) movingBones.insert(influence.bones[i]);
                }
            }
            EXPECT_EQ(movingBones.size(), mesh->bones.size());
            for (const Ref<Transform>& bone : mesh->bones) {
                const std::string& name = bone->Owner().Name();
                ASSERT_TRUE(body.contains(name)) << name;
                EXPECT_LT(Distance(body.at(name).TransformPoint({}), bone->Position()), 1e-5f) << name;
            }
        }

        std::set<std::string> listedParts, partsWithMesh;
        for (const auto& part : model.partsList) {
            EXPECT_EQ(part.name, ToString(AvatarPartType{std::stoi(part.id)}));
            listedParts.insert(part.name);
        }
        for (const SkinnedMeshRenderer* mesh : meshes)
            partsWithMesh.insert("NewStandard_" + mesh->Owner().Name());
        // Only hairstyles have lower hair. They don't list it, because nothing covers it.
        EXPECT_EQ(partsWithMesh.erase("NewStandard_lower_hair_mesh"), model.equipPart == Hair);
        // Coats cover the hips without a mesh there.
        if (id.ends_with("_coat")) partsWithMesh.insert("NewStandard_hips_mesh");
        EXPECT_EQ(listedParts, partsWithMesh);
    }
}

}  // namespace
