#include <array>
#include <random>
#include <set>

#include "client/avatar/face/FigureObject.h"
#include "client/config/avatar/ControlTables.h"
#include "engine/base/JsonMapping.h"
#include "engine/device/Files.h"
#include "engine/render/Renderer.h"
#include "tests/content/ContentFixture.h"

namespace {

using namespace engine;
using namespace Telvo::Zuzi::QEL::Config::Define::Avatar;

using Expression = std::map<std::string, float>;

/// A body, with functions that shape its face and measure the result.
class FacesTest : public ContentTest, public testing::WithParamInterface<const char*> {
protected:
    FacesTest() {
        const auto load =
            Catalog::OfClient().Instantiate(std::string("Models/Avatar/") + GetParam() + ".glb");
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
        body = load->Result().Get();
        body->Walk(true, [&](SceneObject& object) {
            bones[object.Name()] = &object.Transform();
            if (object.Name() == "face_mesh") face = object.GetComponent<SkinnedMeshRenderer>().Get();
        });
        controls.ParseJson(Text("assets/cfg/CustomizationAvatarControlData.json"));
        faceBones.ParseJson(Text("assets/cfg/CustomizationAvatarFaceNodeData.json"));
    }
    static std::string Text(const std::string& file) {
        return files::Read(std::string(BUILD_FOLDER "/content/") + file);
    }

    // --- Shapes

    /// Gives the face a random shape within the editor's limits. `extreme`: sets every control to one end of
    /// its range.
    void Shape(uint32_t seed, bool extreme) {
        std::mt19937 random(seed);
        for (const auto& [name, bone] : bones) {
            if (!m_rest.contains(name)) m_rest[name] = bone->LocalPosition();
            if (!faceBones.FaceNodeSet.contains(name)) continue;
            bone->SetLocalPose(m_rest[name], {}, Vector3::One());
        }
        for (const auto& [id, control] : controls.controlData.at(1)) {
            const float any = static_cast<float>(random() % 1001) / 1000,
                        share = extreme ? std::round(any) : any;
            Move(*control, share, control->controlName[0], false);
            if (control->mirror[0] == 1)
                Move(*control, share, "right" + control->controlName[0].substr(4),
                     control->mirrortype[0] == 0);
        }
    }
    /// Sets one bone as the editor's slider does at `share`, from 0 to 1.
    void Move(const ControlItem& control, float share, const std::string& name, bool mirrored) {
        Transform& bone = *bones.at(name);
        const auto change = [&](Vector3 value, Vector3 rest, Vector3 least, Vector3 most) {
            for (float Vector3::*axis : {&Vector3::x, &Vector3::y, &Vector3::z}) {
                if (least.*axis == UnsetNumber) continue;
                const float way = Lerp(least.*axis, most.*axis, share);
                value.*axis = rest.*axis + (mirrored ? -way : way);
            }
            return value;
        };
        bone.SetLocalPosition(
            change(bone.LocalPosition(), m_rest[name], control.positionMin[0], control.positionMax[0]));
        bone.SetLocalEuler(change(bone.LocalEuler(), {}, control.rotationMin[0], control.rotationMax[0]));
        bone.SetLocalScale(change(bone.LocalScale(), {}, control.scaleMin[0], control.scaleMax[0]));
    }

    // --- Appearance

    /// Returns the positions of the face's vertices with this expression, in its present shape.
    std::vector<Vector3> Show(const Expression& expression) const {
        const Mesh& mesh = *face->Mesh();
        std::vector<Vector3> places(mesh.Vertices().begin(), mesh.Vertices().end());
        for (const auto& [name, weight] : expression) {
            for (const Mesh::ShapeMove& move : mesh.BlendShapeMoves(mesh.BlendShapeIndex(name)))
                places[move.vertex] += move.move * weight;
        }
        std::vector<Matrix> moved;
        for (size_t i = 0; i < mesh.bindPoses.size(); ++i)
            moved.push_back(face->bones[i]->WorldMatrix() * mesh.bindPoses[i]);
        for (size_t i = 0; i < places.size(); ++i) {
            const BoneInfluence& influence = mesh.BoneInfluences()[i];
            Vector3 sum;
            for (int k = 0; k < 4; ++k)
                sum += moved[influence.bones[k]].TransformPoint(places[i]) * influence.weights[k];
            places[i] = sum;
        }
        return places;
    }
    /// Returns the vertex indices of the triangles with the first material whose name ends with this text.
    std::vector<uint32_t> Triangles(std::string_view material) const {
        for (size_t i = 0; i < face->Mesh()->SubMeshCount(); ++i) {
            if (!face->SharedMaterials()[i]->name.ends_with(material)) continue;
            const auto corners = face->Mesh()->Indices(i);
            return {corners.begin(), corners.end()};
        }
        throw std::runtime_error("the face has no " + std::string(material));
    }
    /// Returns the name of the first bone that moves this vertex.
    std::string HolderOf(uint32_t vertex) const {
        return face->bones[face->Mesh()->BoneInfluences()[vertex].bones[0]]->Owner().Name();
    }
    /// Returns how many of the triangles are visible from in front of the face. Skin covers the others.
    static int CountSeen(const std::vector<Vector3>& places, const std::vector<uint32_t>& skin,
                         const std::vector<uint32_t>& triangles) {
        int seen = 0;
        for (size_t t = 0; t < triangles.size(); t += 3) {
            const Vector3 sum = places[triangles[t]] + places[triangles[t + 1]] + places[triangles[t + 2]];
            seen += !IsCovered(places, skin, sum / 3);
        }
        return seen;
    }
    static bool IsCovered(const std::vector<Vector3>& places, const std::vector<uint32_t>& skin,
                          Vector3 from) {
        for (size_t t = 0; t < skin.size(); t += 3) {
            const Vector3 a = places[skin[t]], b = places[skin[t + 1]], c = places[skin[t + 2]];
            const auto across = [](Vector3 p, Vector3 q, Vector3 r) {
                return (q.x - p.x) * (r.y - p.y) - (q.y - p.y) * (r.x - p.x);
            };
            const float area = across(a, b, c);
            if (std::fabs(area) < 1e-12f) continue;
            const float ofA = across(from, b, c) / area, ofB = across(a, from, c) / area, ofC = 1 - ofA - ofB;
            if (std::min({ofA, ofB, ofC}) < -1e-4f) continue;
            if (a.z * ofA + b.z * ofB + c.z * ofC > from.z) return true;
        }
        return false;
    }

    SceneObject* body = nullptr;
    SkinnedMeshRenderer* face = nullptr;
    std::map<std::string, Transform*> bones;
    CustomizationAvatarControlData controls;
    CustomizationAvatarFaceNodeData faceBones;

private:
    std::map<std::string, Vector3> m_rest;
};

TEST_P(FacesTest, LidsCloseAndTeethStayBehindLipsInEachShapeOfFace) {
    // Teeth and eyeballs have the same material, so tell them apart by their bones.
    std::vector<uint32_t> skin = Triangles("Face_Mat"), eyes = Triangles("Eyes"), teeth;
    const std::vector<uint32_t> lips = Triangles("Lips");
    skin.insert(skin.end(), lips.begin(), lips.end());
    for (const uint32_t corner : eyes) {
        if (HolderOf(corner) == "whole_mouth") teeth.push_back(corner);
    }
    std::erase_if(eyes, [&](uint32_t corner) { return !HolderOf(corner).ends_with("whole_eye"); });
    for (const uint32_t corner : Triangles("Iris")) eyes.push_back(corner);
    ASSERT_GT(teeth.size(), 100u);

    const Expression shut{{"eyeBlinkLeft", 1.0f}, {"eyeBlinkRight", 1.0f}},
        smiling{{"mouthSmileLeft", 1.0f}, {"mouthSmileRight", 1.0f}},
        speaking{{"jawOpen", 0.6f}, {"mouthSmileLeft", 0.5f}, {"mouthSmileRight", 0.5f}};
    // Every second shape is an extreme one.
    for (uint32_t seed = 0; seed < 24; ++seed) {
        SCOPED_TRACE(seed);
        Shape(seed, seed % 2 == 1);
        EXPECT_EQ(CountSeen(Show(shut), skin, eyes), 0);

        // Closed lips touch only at their vertices, so allow a few tiny gaps between them.
        constexpr int Slivers = 3;
        EXPECT_LE(CountSeen(Show({}), skin, teeth), Slivers);
        EXPECT_LE(CountSeen(Show(smiling), skin, teeth), Slivers);

        // While speaking, the teeth may be visible, but not further forward than the lips.
        const std::vector<Vector3> places = Show(speaking);
        int bared = 0;
        for (const uint32_t tooth : teeth) {
            float before = 0;  // how far the lips above and below the tooth reach forward
            for (const uint32_t lip : lips) {
                if (std::fabs(places[lip].x - places[tooth].x) < 0.003f)
                    before = std::max(before, places[lip].z);
            }
            bared += places[tooth].z > before;
        }
        EXPECT_EQ(bared, 0);
    }
}

TEST_P(FacesTest, FacePointsAndEditorControlsHaveTheirBones) {
    // Each bone of a face point must exist, belong to one point only, and be in the table of face bones.
    const auto nodes = FromJson<std::vector<LOM::Ivra::NodeInfoData>>(
        JsonData::Parse(Text("config/Table/Public/NodeInfo2_0.json")));
    std::set<std::string> known;
    for (size_t i = 0; i < nodes.size(); ++i) {
        EXPECT_EQ(nodes[i].m_id, static_cast<int32_t>(i + 1));
        for (const std::string& name : LOM::Ivra::BoneNames(nodes[i].m_path)) {
            EXPECT_TRUE(known.insert(name).second) << name;
            EXPECT_TRUE(bones.contains(name)) << name;
            EXPECT_TRUE(faceBones.FaceNodeSet.contains(name)) << name;
        }
    }
    // Animation clips control these bones, so the table of face bones must leave them out.
    EXPECT_FALSE(known.contains("head"));
    EXPECT_FALSE(known.contains("hips"));

    // Each bone that the editor moves must be in the table of face bones, and must move a part of the head.
    const auto isMoved = [&](const std::string& bone) {
        for (SkinnedMeshRenderer* renderer : body->GetComponentsBelow<SkinnedMeshRenderer>(true)) {
            for (const Ref<Transform>& used : renderer->bones) {
                if (used->Owner().Name() == bone) return true;
            }
        }
        return false;
    };
    for (const auto& [id, control] : controls.controlData.at(1)) {
        EXPECT_TRUE(known.contains(control->controlName[0])) << control->controlName[0];
        EXPECT_TRUE(isMoved(control->controlName[0])) << control->controlName[0];
    }
}

INSTANTIATE_TEST_SUITE_P(Both, FacesTest, testing::Values("Female", "Male"));

}  // namespace
