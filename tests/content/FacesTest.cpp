#include <algorithm>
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
        body->Walk(/*withInactive=*/true, [&](SceneObject& object) {
            bones[object.Name()] = &object.Transform();
            if (object.Name() == "face_mesh") face = object.GetComponent<SkinnedMeshRenderer>().Get();
        });
        controls.ParseJson(ReadContent("assets/cfg/CustomizationAvatarControlData.json"));
        faceBones.ParseJson(ReadContent("assets/cfg/CustomizationAvatarFaceNodeData.json"));
    }
    static std::string ReadContent(const std::string& file) {
        return files::Read(std::string(BUILD_FOLDER "/content/") + file);
    }

    // --- Shapes

    /// Gives the face a random shape within the editor's limits. Odd seeds set every control to one end of
    /// its range.
    void ShapeFaceAtRandom(uint32_t seed) {
        const bool isExtreme = seed % 2 == 1;
        std::mt19937 random(seed);
        for (const auto& [name, bone] : bones) {
            if (!m_rest.contains(name)) m_rest[name] = bone->LocalPosition();
            if (!faceBones.FaceNodeSet.contains(name)) continue;
            bone->SetLocalPose(m_rest[name], {}, Vector3::One());
        }
        for (const auto& [id, control] : controls.controlData.at(FaceControls)) {
            const float any = static_cast<float>(random() % 1001) / 1000,
                        share = isExtreme ? std::round(any) : any;
            SetBone(*control, share, control->controlName[0], /*isMirrored=*/false);
            if (control->mirror[0] == 1)
                SetBone(*control, share, "right" + control->controlName[0].substr(4),
                        /*isMirrored=*/control->mirrortype[0] == 0);
        }
    }
    /// Sets one bone as the editor's slider does at `share`, from 0 to 1.
    void SetBone(const ControlItem& control, float share, const std::string& name, bool isMirrored) {
        Transform& bone = *bones.at(name);
        const auto change = [&](Vector3 value, Vector3 rest, Vector3 least, Vector3 most) {
            for (float Vector3::*axis : {&Vector3::x, &Vector3::y, &Vector3::z}) {
                if (least.*axis == UnsetNumber) continue;
                const float way = Lerp(least.*axis, most.*axis, share);
                value.*axis = rest.*axis + (isMirrored ? -way : way);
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
    std::vector<Vector3> ComputeVertices(const Expression& expression) const {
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
    /// Returns the vertex indices of the triangles with this material and bone. The arguments are the ends of
    /// their names.
    std::vector<uint32_t> FindTriangles(std::string_view material, std::string_view bone = "") const {
        for (size_t i = 0; i < face->Mesh()->SubMeshCount(); ++i) {
            if (!face->SharedMaterials()[i]->name.ends_with(material)) continue;
            std::vector<uint32_t> corners;
            for (const uint32_t corner : face->Mesh()->Indices(i))
                if (FirstBoneOf(corner).ends_with(bone)) corners.push_back(corner);
            return corners;
        }
        throw std::runtime_error("the face has no " + std::string(material));
    }
    /// Returns the name of the first bone that moves this vertex.
    std::string FirstBoneOf(uint32_t vertex) const {
        return face->bones[face->Mesh()->BoneInfluences()[vertex].bones[0]]->Owner().Name();
    }
    /// Returns how many of the triangles are visible from in front of the face. Skin covers the others.
    static int CountVisible(const std::vector<uint32_t>& triangles, const std::vector<uint32_t>& skin,
                            const std::vector<Vector3>& places) {
        int visible = 0;
        for (size_t t = 0; t < triangles.size(); t += 3) {
            const Vector3 sum = places[triangles[t]] + places[triangles[t + 1]] + places[triangles[t + 2]];
            visible += !IsCovered(places, skin, sum / 3);
        }
        return visible;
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

    /// Number of the group of editor controls that shape the face.
    static constexpr int32_t FaceControls = 1;
    SceneObject* body = nullptr;
    SkinnedMeshRenderer* face = nullptr;
    std::map<std::string, Transform*> bones;
    CustomizationAvatarControlData controls;
    CustomizationAvatarFaceNodeData faceBones;

private:
    std::map<std::string, Vector3> m_rest;
};

TEST_P(FacesTest, LidsCloseAndTeethStayBehindLipsInEachShapeOfFace) {
    // Eyeballs and teeth have the same material, but other bones.
    const std::vector<uint32_t> teeth = FindTriangles("Eyes", "whole_mouth"), lips = FindTriangles("Lips");
    std::vector<uint32_t> eyes = FindTriangles("Eyes", "whole_eye"), skin = FindTriangles("Face_Mat");
    std::ranges::copy(FindTriangles("Iris"), std::back_inserter(eyes));
    std::ranges::copy(lips, std::back_inserter(skin));
    ASSERT_GT(teeth.size(), 100u);
    const auto countVisible = [&](const std::vector<uint32_t>& triangles, const Expression& expression) {
        return CountVisible(triangles, skin, ComputeVertices(expression));
    };

    const Expression neutral{}, eyesClosed{{"eyeBlinkLeft", 1.0f}, {"eyeBlinkRight", 1.0f}},
        smiling{{"mouthSmileLeft", 1.0f}, {"mouthSmileRight", 1.0f}},
        speaking{{"jawOpen", 0.6f}, {"mouthSmileLeft", 0.5f}, {"mouthSmileRight", 0.5f}};
    for (uint32_t seed = 0; seed < 24; ++seed) {
        SCOPED_TRACE(seed);
        ShapeFaceAtRandom(seed);
        EXPECT_EQ(countVisible(eyes, eyesClosed), 0);

        // Closed lips touch only at their vertices, so a few tiny gaps are allowed.
        constexpr int TinyGaps = 3;
        EXPECT_LE(countVisible(teeth, neutral), TinyGaps);
        EXPECT_LE(countVisible(teeth, smiling), TinyGaps);

        // While speaking, teeth may be visible, but not further forward than the lips above and below them.
        const std::vector<Vector3> places = ComputeVertices(speaking);
        for (const uint32_t tooth : teeth) {
            float frontOfLips = 0;
            for (const uint32_t lip : lips) {
                const bool isAboveOrBelow = std::fabs(places[lip].x - places[tooth].x) < 0.003f;
                if (isAboveOrBelow) frontOfLips = std::max(frontOfLips, places[lip].z);
            }
            ASSERT_LE(places[tooth].z, frontOfLips);
        }
    }
}

TEST_P(FacesTest, FacePointsHaveTheirOwnBonesAndEditorMovesOnlyThese) {
    const auto points = FromJson<std::vector<LOM::Ivra::NodeInfoData>>(
        JsonData::Parse(ReadContent("config/Table/Public/NodeInfo2_0.json")));
    std::set<std::string> pointBones;
    for (size_t i = 0; i < points.size(); ++i) {
        EXPECT_EQ(points[i].m_id, static_cast<int32_t>(i + 1));
        for (const std::string& bone : LOM::Ivra::BoneNames(points[i].m_path)) {
            EXPECT_TRUE(pointBones.insert(bone).second) << bone << " belongs to two points";
            EXPECT_TRUE(bones.contains(bone)) << bone;
            EXPECT_TRUE(faceBones.FaceNodeSet.contains(bone)) << bone;
        }
    }
    // Only animation clips may move these bones.
    EXPECT_FALSE(pointBones.contains("head"));
    EXPECT_FALSE(pointBones.contains("hips"));

    std::set<std::string> meshBones;
    for (SkinnedMeshRenderer* renderer :
         body->GetComponentsBelow<SkinnedMeshRenderer>(/*withInactive=*/true)) {
        for (const Ref<Transform>& bone : renderer->bones) meshBones.insert(bone->Owner().Name());
    }
    for (const auto& [id, control] : controls.controlData.at(FaceControls)) {
        const std::string& bone = control->controlName[0];
        EXPECT_TRUE(pointBones.contains(bone)) << bone;
        EXPECT_TRUE(meshBones.contains(bone)) << bone;
    }
}

INSTANTIATE_TEST_SUITE_P(Both, FacesTest, testing::Values("Female", "Male"));

}  // namespace
