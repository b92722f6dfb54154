#include <array>
#include <cmath>

#include "engine/render/Renderer.h"
#include "tests/content/ContentFixture.h"

namespace {

using namespace engine;

/// Names of the face's blend shapes, in the order of their indices. Code that animates faces uses the
/// indices.
constexpr std::array Expressions{
    "browDownLeft",      "browDownRight",      "browInnerUp",         "browOuterUpLeft",
    "browOuterUpRight",  "cheekPuff",          "cheekSquintLeft",     "cheekSquintRight",
    "eyeBlinkLeft",      "eyeBlinkRight",      "eyeLookDownLeft",     "eyeLookDownRight",
    "eyeLookInLeft",     "eyeLookInRight",     "eyeLookOutLeft",      "eyeLookOutRight",
    "eyeLookUpLeft",     "eyeLookUpRight",     "eyeSquintLeft",       "eyeSquintRight",
    "eyeWideLeft",       "eyeWideRight",       "jawForward",          "jawLeft",
    "jawOpen",           "jawRight",           "mouthClose",          "mouthDimpleLeft",
    "mouthDimpleRight",  "mouthFrownLeft",     "mouthFrownRight",     "mouthFunnel",
    "mouthLeft",         "mouthLowerDownLeft", "mouthLowerDownRight", "mouthPressLeft",
    "mouthPressRight",   "mouthPucker",        "mouthRight",          "mouthRollLower",
    "mouthRollUpper",    "mouthShrugLower",    "mouthShrugUpper",     "mouthSmileLeft",
    "mouthSmileRight",   "mouthStretchLeft",   "mouthStretchRight",   "mouthUpperUpLeft",
    "mouthUpperUpRight", "noseSneerLeft",      "noseSneerRight"};

/// A person, once with the female and once with the male body.
class PeopleTest : public ContentTest, public testing::WithParamInterface<const char*> {
protected:
    PeopleTest() {
        const auto load =
            Catalog::OfClient().Instantiate(std::string("Models/Avatar/") + GetParam() + ".glb");
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
        app.RunFrame(0);
        person = load->Result().Get();
    }

    const Mesh& MeshOf(const char* slot) const {
        for (SkinnedMeshRenderer* renderer : person->GetComponentsBelow<SkinnedMeshRenderer>()) {
            if (renderer->Owner().Name() == slot) return *renderer->Mesh();
        }
        throw std::runtime_error(std::string("no part is called ") + slot);
    }
    Transform& Bone(const std::string& name) const {
        Transform* found = nullptr;
        person->Walk(/*withInactive=*/true, [&](SceneObject& object) {
            if (object.Name() == name) found = &object.Transform();
        });
        if (!found) throw std::runtime_error("no bone is called " + name);
        return *found;
    }

    SceneObject* person = nullptr;
};

TEST_P(PeopleTest, FaceHasEachExpressionInOrderAndEachMovesIt) {
    const Mesh& face = MeshOf("face_mesh");
    ASSERT_EQ(face.BlendShapeCount(), Expressions.size());
    for (size_t i = 0; i < Expressions.size(); ++i) {
        EXPECT_EQ(face.BlendShapeName(i), Expressions[i]);
        // The vertex that moves most moves between 1.5 and 60 millimetres.
        float most = 0;
        for (const Mesh::ShapeMove& move : face.BlendShapeMoves(i)) most = std::max(most, move.move.Length());
        EXPECT_GT(most, 0.0015f) << Expressions[i];
        EXPECT_LT(most, 0.06f) << Expressions[i];
    }
}

TEST_P(PeopleTest, ExpressionsOpenNoGapBetweenFaceAndHead) {
    const Mesh& face = MeshOf("face_mesh");
    const std::span<const Vector3> places = face.Vertices(), head = MeshOf("head_mesh").Vertices();
    // Find the vertices of the face that are also in the head. No expression may move them by half a
    // millimetre.
    std::vector<bool> shared(places.size());
    for (size_t i = 0; i < places.size(); ++i) {
        shared[i] = std::any_of(head.begin(), head.end(),
                                [&](Vector3 position) { return Distance(position, places[i]) < 1e-6f; });
    }
    EXPECT_GT(std::count(shared.begin(), shared.end(), true), 20) << "the face must border on the head";
    for (size_t i = 0; i < face.BlendShapeCount(); ++i) {
        for (const Mesh::ShapeMove& move : face.BlendShapeMoves(i)) {
            const float gap = shared[move.vertex] ? move.move.Length() : 0;
            EXPECT_LT(gap, 0.0005f) << face.BlendShapeName(i);
        }
    }
}

TEST_P(PeopleTest, LeftAndRightBonesAreMirrorImages) {
    int pairs = 0;
    person->Walk(/*withInactive=*/true, [&](SceneObject& object) {
        const bool isMesh = object.GetComponent<Renderer>() != nullptr;
        const bool isLeftBone = object.Name().starts_with("left_") && !isMesh;
        if (!isLeftBone) return;
        const Transform& right = Bone("right_" + object.Name().substr(5));
        const Vector3 left = object.Transform().LocalPosition();
        EXPECT_EQ(right.LocalPosition(), Vector3(-left.x, left.y, left.z)) << object.Name();
        ++pairs;
    });
    EXPECT_GE(pairs, 25);

    // In the face, both bones of a pair also have the same parent.
    for (const char* bone : {"whole_eye", "middle_brow", "cheek_bone", "whole_ear"}) {
        EXPECT_EQ(Bone(std::string("left_") + bone).Owner().Parent(),
                  Bone(std::string("right_") + bone).Owner().Parent());
    }
}

TEST_P(PeopleTest, BoneWeightsOfEachVertexAddUpToOne) {
    for (const char* slot : {"face_mesh", "head_mesh", "left_hand_mesh", "right_hand_mesh"}) {
        const Mesh& mesh = MeshOf(slot);
        ASSERT_EQ(mesh.BoneInfluences().size(), mesh.VertexCount()) << slot;
        for (const BoneInfluence& influence : mesh.BoneInfluences()) {
            float sum = 0;
            for (int i = 0; i < 4; ++i) {
                sum += influence.weights[i];
                EXPECT_GE(influence.weights[i], 0);
                EXPECT_LT(influence.bones[i], mesh.bindPoses.size());
            }
            ASSERT_NEAR(sum, 1, 1e-3f) << slot;
        }
    }
}

TEST_P(PeopleTest, AnimationsExistAndLoopWhereExpected) {
    // Whether each animation loops, by name.
    std::map<std::string, bool> loops;
    for (const AnimatorState& state : person->GetComponent<Animator>()->states)
        loops[state.name] = state.clip->loops;
    const std::map<std::string, bool> expected{
        {"idle", true},       {"idle2", true},     {"point", false}, {"walk", true},
        {"run", true},        {"jump", false},     {"land", false},  {"sit_down_1", false},
        {"sit_down_2", true}, {"stand_up", false}, {"clap", true}};
    EXPECT_EQ(loops, expected);
}

TEST_P(PeopleTest, FeetHardlySlideWhileOnGround) {
    for (const auto& [animation, metresPerSecond] : {std::pair{"walk", 2.0f}, {"run", 5.0f}}) {
        person->GetComponent<Animator>()->Play(animation);
        app.RunFrame(0);
        // Let the person go on for two seconds.
        constexpr float Step = 1 / 120.0f;
        std::map<std::string, Vector3> last;
        float slidingDistance = 0;
        int stepsOnGround = 0;
        for (int i = 0; i < 240; ++i) {
            person->Transform().SetPosition({0, 0, metresPerSecond * Step * static_cast<float>(i + 1)});
            app.RunFrame(Step);
            for (const char* toes : {"left_toes", "right_toes"}) {
                const Vector3 now = Bone(toes).Position(), before = last[toes];
                last[toes] = now;
                constexpr float HeightOnGround = 0.023f;
                const bool staysOnGround = i > 0 && now.y <= HeightOnGround && before.y <= HeightOnGround;
                if (!staysOnGround) continue;
                slidingDistance += std::fabs(now.z - before.z);
                ++stepsOnGround;
            }
        }
        EXPECT_GT(stepsOnGround, 40) << animation;
        const float slidingSpeed = slidingDistance / (static_cast<float>(stepsOnGround) * Step);
        EXPECT_LT(slidingSpeed, 0.06f * metresPerSecond) << animation;
    }
}

INSTANTIATE_TEST_SUITE_P(Both, PeopleTest, testing::Values("Female", "Male"));

}  // namespace
