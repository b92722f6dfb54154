#include "content/generators/theatre/Spectators.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <memory>

#include "client/venue/skinning/GPUAnimationData.h"
#include "content/generators/Materials.h"
#include "content/generators/SceneObjects.h"
#include "content/generators/Studio.h"
#include "content/generators/figure/Clips.h"
#include "content/generators/shape/AmbientOcclusion.h"
#include "content/generators/shape/Parallel.h"
#include "content/generators/shape/Patches.h"
#include "content/generators/shape/Solids.h"
#include "content/generators/shape/TriangleVisibility.h"
#include "engine/device/Files.h"
#include "engine/render/Pixels.h"

namespace content {

using engine::JsonData;
using outside::looks::Person;

namespace {

/// Number of vertices in the mesh of a distant spectator. The mesh of a near one has about 6000: all vertices
/// that people can ever see. The renderer leaves out details that are too small on the screen.
constexpr size_t FarVertexCount = 400;
/// Index of the mesh for each level of detail. The levels are for distances up to 10, 20 and 30 m, and
/// beyond.
constexpr int Levels[] = {0, 0, 1, 1};
/// The bones of spectators, who have fewer bones than other people. What a missing bone would move follows
/// its nearest parent in this list.
constexpr const char* Bones[] = {"hips",
                                 "spine",
                                 "chest",
                                 "neck",
                                 "head",
                                 "left_upper_arm",
                                 "right_upper_arm",
                                 "left_lower_arm",
                                 "right_lower_arm",
                                 "left_hand",
                                 "right_hand",
                                 "left_upper_leg",
                                 "right_upper_leg",
                                 "left_lower_leg",
                                 "right_lower_leg",
                                 "left_foot",
                                 "right_foot",
                                 "skirt_front",
                                 "skirt_back"};
constexpr size_t BoneCount = std::size(Bones), HipsBone = 0, HeadBone = 4;

/// A clip for spectators. Every `step`-th pose of the clip becomes a frame of the animation.
struct ShownClip {
    const char* clip;
    size_t step;
};
constexpr ShownClip Clips[] = {{"idle", 3}, {"sit_down_2", 2}, {"clap", 1}, {"walk", 1}};
constexpr int PosesPerSecond = 30;

constexpr const char* AnimationsKey = "mobile/Crowd/Crowd.animset";
/// SeatsPool leans seated figures back by this angle, in radians, and places them a metre above the floor.
/// MeshTemplate() compensates for both.
constexpr float Leaning = 20 / engine::RadiansToDegrees;

constexpr float SeatHeight = 0.45f;
/// z of the hips' joint, relative to the middle of the chair.
constexpr float HipsZ = -0.06f;

/// The skeleton and the clips of one kind of body.
struct Movements {
    BodyMeasures measures;
    Skeleton skeleton{measures};
    std::vector<Clip> clips = MakeClips(measures, skeleton);

    const Clip& Find(std::string_view name) const { return *std::ranges::find(clips, name, &Clip::name); }
};

/// Returns a variant of a sitting pose. Depending on `number`, the hands are on the thighs, in the lap, or
/// crossed in front of the chest.
Rig::State VarySittingPose(const Movements& movements, const Rig::State& pose, int number) {
    Rig rig(movements.measures, movements.skeleton);
    rig.Pose(pose);
    const Vector3 hips = rig.JointPosition("hips"), chest = rig.JointPosition("chest");
    for (const float side : {-1.0f, 1.0f}) {
        // 1 for the hand that lies on the other one, 0 for the lower hand.
        const float upperHand = (1 + side) / 2;
        switch (number % 3) {
            case 0:  // on the thighs, as in `pose`
                break;
            case 1:  // in the lap
                rig.MoveHand(side, hips + Vector3{0.085f * side, 0.115f + 0.022f * upperHand, 0.185f},
                             /*elbow=*/{0.8f * side, -0.6f, -0.5f});
                rig.RotateHand(side, /*fingers=*/{-0.9f, -0.12f, 0.42f}, /*back=*/{0.05f, 1, 0.25f});
                break;
            case 2:  // crossed in front of the chest
                rig.MoveHand(
                    side,
                    chest + Vector3{-0.055f * side, -0.035f + 0.035f * upperHand, 0.15f + 0.03f * upperHand},
                    /*elbow=*/{0.9f * side, -0.7f, 0.15f});
                rig.RotateHand(side, /*fingers=*/{-1, 0.22f, -0.12f}, /*back=*/{-0.1f, 0.1f, 1});
                break;
        }
    }
    return rig.Pose();
}

struct Joint {
    Vector3 position;
    Quaternion rotation;
};
/// The joints of all bones in `Bones`.
using Joints = std::array<Joint, BoneCount>;

/// Returns the number of the limb that a bone belongs to: 1 and 2 for the arms, 3 and 4 for the legs, 0 for
/// the rest of the body.
int LimbOf(std::string_view bone) {
    const bool isLeft = bone.starts_with("left"), isRight = bone.starts_with("right");
    if (!isLeft && !isRight) return 0;
    const bool isLeg = bone.ends_with("leg") || bone.ends_with("foot");
    return 1 + isRight + 2 * isLeg;
}

/// A spectator: the mesh of a seated person, and the matrices with which bones move this mesh.
class Spectator {
public:
    Spectator(const Studio& studio, const Movements& movements, Person person, int number)
        : m_studio(studio), m_movements(movements), m_person(std::move(person)), m_number(number) {
        const Clip& sitting = movements.Find("sit_down_2");
        const Rig::State restingPose = VarySittingPose(movements, sitting.poses[StartPose(sitting)], number);
        const Studio::BoneMatrices matrices = studio.PoseBones(m_person, movements.skeleton, restingPose);
        m_restingJoints = JointsAt(restingPose);
        const std::vector<MeshPart> parts = studio.MakeMeshes(m_person, matrices);
        MergeParts(parts);
        RemoveHiddenTriangles(parts.front().surface.VertexCount());
        ProtectFaceDetail();
        MoveOntoChair();
        BakeAmbientOcclusion({&m_mesh}, /*reach=*/0.35f, /*onGround=*/false, /*rays=*/48);
    }

    /// Returns two meshes: one with all details, and a simplified one for viewing from afar.
    std::vector<Surface> LodMeshes() const {
        PatchHints hints;
        for (const BoneWeights& vertexWeights : m_mesh.weights) {
            const std::string_view bone = Bones[vertexWeights.bones[0]];
            // Hands that lie on the legs mustn't merge with them.
            hints.limbs.push_back(LimbOf(bone));
            // Heads keep more detail, since people recognise each other by them.
            hints.fineness.push_back(bone == "head" ? 1.5f : 1.0f);
        }
        return {m_mesh, SimplifyByPatches(m_mesh, FarVertexCount, hints)};
    }

    /// Returns a matrix for each bone, which moves the mesh from its resting pose to a pose of the clip.
    /// `poseIndex` counts from the pose at which this person begins the clip.
    std::vector<Matrix> FrameMatrices(const Clip& clip, size_t poseIndex) const {
        const size_t loopLength = clip.poses.size() - 1;
        const size_t indexInClip = clip.loops ? (poseIndex + StartPose(clip)) % loopLength : poseIndex;
        const Rig::State& basePose = clip.poses[indexInClip];
        const bool isSitting = clip.name == "sit_down_2";
        const Joints joints =
            JointsAt(isSitting ? VarySittingPose(m_movements, basePose, m_number) : basePose);

        std::vector<Matrix> bones;
        for (size_t i = 0; i < BoneCount; ++i) {
            const Quaternion rotation = joints[i].rotation * m_restingJoints[i].rotation.Inverse();
            const Vector3 restingPosition = m_restingJoints[i].position + m_toChair,
                          position = joints[i].position + m_toChair;
            bones.push_back(Matrix::Compose(position - rotation * restingPosition, rotation, Vector3::One()));
        }
        return bones;
    }

private:
    /// Returns the index of the pose at which this person begins a clip. It differs from person to person, so
    /// that they don't move in unison.
    size_t StartPose(const Clip& clip) const {
        return (clip.poses.size() - 1) * static_cast<size_t>(m_number * 7 % SpectatorCount) / SpectatorCount;
    }

    /// Returns the positions and rotations of the joints in a pose, relative to the whole figure.
    Joints JointsAt(const Rig::State& pose) const {
        const Studio::BoneMatrices matrices = m_studio.PoseBones(m_person, m_movements.skeleton, pose);
        const std::vector<Bone>& bones = m_movements.skeleton.bones;
        Joints joints;
        for (size_t i = 0; i < BoneCount; ++i) {
            // Combine the rotations of the bone and all its parents.
            Quaternion rotation;
            for (int bone = m_movements.skeleton.Find(Bones[i]); bone >= 0;
                 bone = bones[static_cast<size_t>(bone)].parent)
                rotation = pose.turns[static_cast<size_t>(bone)] * rotation;
            joints[i] = {matrices.find(Bones[i])->second.Position(), rotation};
        }
        return joints;
    }

    /// Joins all parts of the person, with everything worn, to one surface. It has the final colours, and
    /// uses only the bones in `Bones`.
    void MergeParts(const std::vector<MeshPart>& parts) {
        const std::vector<uint16_t> followedBones = FollowedBones();
        for (const MeshPart& part : parts) {
            Surface surface = part.surface;
            const Colour tint = ColourOf(part.material);
            for (Colour& colour : surface.colours)
                colour = {colour.r * tint.r, colour.g * tint.g, colour.b * tint.b, colour.a};
            for (BoneWeights& vertexWeights : surface.weights) {
                std::map<uint16_t, float> weightsByBone;
                for (size_t i = 0; i < vertexWeights.bones.size(); ++i) {
                    if (vertexWeights.weights[i] > 0)
                        weightsByBone[followedBones[vertexWeights.bones[i]]] += vertexWeights.weights[i];
                }
                vertexWeights = BoneWeights::Strongest(weightsByBone, /*most=*/2);
            }
            surface.coordinates.clear();  // the material of spectators has no texture
            m_mesh.Append(surface);
        }
    }

    /// Returns for each vertex how visible it is from all around while the person performs the clips. 0 means
    /// that it's always hidden.
    std::vector<float> VertexVisibility() const {
        std::vector<std::vector<Vector3>> poses{m_mesh.positions};
        for (const ShownClip& shownClip : Clips) {
            // Use the pose after an eighth of each clip. In "clap", the hands are farthest apart there.
            const std::vector<Rig::State>& clipPoses = m_movements.Find(shownClip.clip).poses;
            const Studio::BoneMatrices matrices =
                m_studio.PoseBones(m_person, m_movements.skeleton, clipPoses[clipPoses.size() / 8]);
            std::vector<Vector3>& positions = poses.emplace_back();
            for (const MeshPart& part : m_studio.MakeMeshes(m_person, matrices))
                positions.insert(positions.end(), part.surface.positions.begin(),
                                 part.surface.positions.end());
        }

        // A vertex is as visible as the most visible triangle around it.
        const std::vector<float> byTriangle = TriangleVisibility(poses, m_mesh.triangles);
        std::vector<float> byVertex(m_mesh.VertexCount());
        for (size_t i = 0; i < m_mesh.triangles.size(); ++i) {
            float& highest = byVertex[m_mesh.triangles[i]];
            highest = std::max(highest, byTriangle[i / 3]);
        }
        return byVertex;
    }

    /// Removes triangles that clothes or hair always cover, except those of the scalp. `faceVertices`: number
    /// of vertices of the face, which are the first ones of the mesh.
    void RemoveHiddenTriangles(size_t faceVertices) {
        const std::vector<float> visibility = VertexVisibility();
        const Scalp scalp = FitScalp(faceVertices, visibility);
        std::vector<uint32_t> visibleCorners;
        for (size_t first = 0; first < m_mesh.triangles.size(); first += 3) {
            const uint32_t* corners = &m_mesh.triangles[first];
            // Check the corners instead of the triangle. TriangleVisibility() may miss a tiny triangle, but
            // not all triangles around it.
            const auto isKept = [&](uint32_t i) { return visibility[i] > 0 || scalp.contains[i]; };
            if (std::all_of(corners, corners + 3, isKept))
                visibleCorners.insert(visibleCorners.end(), corners, corners + 3);
        }
        m_mesh = m_mesh.ExtractTriangles(visibleCorners);
        FillHead(scalp.colour);
    }

    /// The skin below the hair. `contains`: for each vertex of the mesh, whether it belongs to the scalp.
    /// `colour`: colour of the hair above the scalp's highest vertex.
    struct Scalp {
        std::vector<bool> contains;
        Colour colour;
    };

    /// Finds the scalp, gives it the hair's colour, and moves it close below the visible hair, since coarse
    /// hair has gaps. `faceVertices`: number of vertices of the face, which are the first ones of the mesh.
    /// `visibility`: the result of VertexVisibility().
    Scalp FitScalp(size_t faceVertices, const std::vector<float>& visibility) {
        // If a vertex of the scalp is less visible than this, it only shows through gaps between locks, and
        // counts as covered.
        constexpr float SlitVisibility = 0.03f;
        const Vector3 head = HeadCentre();
        Scalp scalp{.contains = std::vector<bool>(visibility.size()), .colour = m_mesh.colours.front()};
        std::vector<Vector3> shifts(faceVertices);
        float highest = 0;
        for (size_t i = 0; i < faceVertices; ++i) {
            const Vector3 fromHead = m_mesh.positions[i] - head;
            const bool isCovered = visibility[i] < SlitVisibility;
            const bool isAboveNeck = fromHead.y > -0.15f;
            const bool facesOutwards = Dot(fromHead, m_mesh.normals[i]) > 0.5f * fromHead.Length();
            const bool isScalp = isCovered && isAboveNeck && facesOutwards;
            if (!isScalp) continue;
            scalp.contains[i] = true;

            // Find the nearest visible vertex outside the face, which belongs to the hair, and take over its
            // colour.
            float smallestSquare = std::numeric_limits<float>::max();
            Vector3 toHair;
            for (size_t hair = faceVertices; hair < visibility.size(); ++hair) {
                const Vector3 toCandidate = m_mesh.positions[hair] - m_mesh.positions[i];
                if (toCandidate.SquaredLength() >= smallestSquare || visibility[hair] < SlitVisibility)
                    continue;
                smallestSquare = toCandidate.SquaredLength();
                toHair = toCandidate;
                m_mesh.colours[i] = m_mesh.colours[hair];
            }
            if (fromHead.y > highest) {
                highest = fromHead.y;
                scalp.colour = m_mesh.colours[i];
            }

            // Move the vertex outwards by this part of the way to the hair.
            constexpr float HairShare = 0.8f;
            shifts[i] =
                fromHead.Normalised() * (HairShare * std::max(0.0f, Dot(toHair, fromHead.Normalised())));
        }
        for (size_t i = 0; i < faceVertices; ++i) m_mesh.positions[i] = m_mesh.positions[i] + shifts[i];
        return scalp;
    }

    /// Fills the head, so that people don't see the stage through gaps in coarse hair.
    void FillHead(Colour colour) {
        constexpr Vector3 HalfSize{0.074f, 0.088f, 0.086f};
        Surface filling = Lathe({{0, -1}, {0.68f, -0.6f}, {0.88f, 0.5f}, {0, 1}}, /*sides=*/7);
        filling.Transform(Matrix::Compose(HeadCentre() - Vector3{0, 0.012f, 0.014f}, {}, HalfSize));
        filling.coordinates.clear();
        filling.ComputeNormals(/*creaseDegrees=*/180).Paint(colour);
        filling.weights.assign(filling.VertexCount(), BoneWeights::Strongest({{HeadBone, 1.0f}}, /*most=*/2));
        m_mesh.Append(filling);
    }

    /// Keeps the client from simplifying details of the face, such as the eyes. It avoids merging vertices
    /// with different texture coordinates, so give the face such coordinates, although it has no texture.
    void ProtectFaceDetail() {
        // The larger the coordinates, the more detail remains.
        constexpr float DetailFactor = 40;
        const Vector3 head = HeadCentre();
        for (const Vector3 position : m_mesh.positions) {
            const Vector3 fromHead = position - head;
            const bool isFace = fromHead.z > 0.04f && fromHead.y > -0.13f && fromHead.y < 0.06f;
            m_mesh.coordinates.push_back(isFace ? Vector2{fromHead.x, fromHead.y} * DetailFactor : Vector2{});
        }
    }

    /// Returns the middle of the head before the person has been moved onto the chair.
    Vector3 HeadCentre() const { return m_restingJoints[HeadBone].position + Vector3{0, 0.1f, 0}; }

    /// Returns, for each bone of the body, the index in `Bones` of the bone that it follows.
    std::vector<uint16_t> FollowedBones() const {
        const auto& bodyBones = m_studio.BonesOf(m_person);
        std::vector<uint16_t> followed;
        for (const auto& bone : bodyBones) {
            const auto inBones =
                std::ranges::find(Bones, bone.name, [](const char* n) { return std::string(n); });
            if (inBones != std::end(Bones))
                followed.push_back(static_cast<uint16_t>(inBones - Bones));
            else if (bone.parent < 0)
                followed.push_back(HipsBone);
            else
                followed.push_back(followed[static_cast<size_t>(bone.parent)]);
        }
        return followed;
    }

    /// Moves the person onto a chair whose middle is at the origin.
    void MoveOntoChair() {
        // Put the lowest vertex of the hips on the seat.
        float lowestOfHips = 1e9f;
        for (size_t i = 0; i < m_mesh.VertexCount(); ++i) {
            const uint16_t strongestBone = m_mesh.weights[i].bones[0];
            if (strongestBone == HipsBone) lowestOfHips = std::min(lowestOfHips, m_mesh.positions[i].y);
        }
        m_toChair = {0, SeatHeight - lowestOfHips, HipsZ - m_restingJoints[HipsBone].position.z};
        m_mesh.Move(m_toChair);

        // Stretch or shorten the lower legs, so that the feet are on the floor.
        constexpr float AnkleHeight = 0.12f, KneeHeight = 0.42f;
        const auto byHeight = [](Vector3 a, Vector3 b) { return a.y < b.y; };
        const float lowestFoot = std::ranges::min_element(m_mesh.positions, byHeight)->y;
        for (Vector3& position : m_mesh.positions)
            position.y -=
                lowestFoot * std::clamp((KneeHeight - position.y) / (KneeHeight - AnkleHeight), 0.0f, 1.0f);
    }

    const Studio& m_studio;
    const Movements& m_movements;
    const Person m_person;
    /// Number of this spectator, from 0. Poses depend on it.
    const int m_number;
    /// The joints in the pose in which the mesh was made.
    Joints m_restingJoints;
    /// The whole person, with everything worn.
    Surface m_mesh;
    /// The way from the pose's position onto the chair.
    Vector3 m_toChair;
};

/// Returns the clips in the order of their frames in the animation texture. `movements`: the movements of any
/// person, since the clips are equally long for everybody.
std::vector<ECS_GPUAniamtionClip_Data> ClipTable(const Movements& movements) {
    std::vector<ECS_GPUAniamtionClip_Data> table;
    int32_t frameCount = 0;
    for (const ShownClip& shownClip : Clips) {
        const Clip& clip = movements.Find(shownClip.clip);
        ECS_GPUAniamtionClip_Data& entry = table.emplace_back();
        entry.clipName = clip.name;
        entry.clipNameHash = GPUAnimationHash(clip.name);
        entry.clipIndex = static_cast<int32_t>(table.size()) - 1;
        entry.startFrame = frameCount;
        // The last pose of a loop equals the first one, so it gets no frame.
        entry.totalFrame = static_cast<int32_t>((clip.poses.size() - 1) / shownClip.step);
        entry.fps = PosesPerSecond / static_cast<int32_t>(shownClip.step);
        frameCount += entry.totalFrame;
    }
    return table;
}

/// Adds a matrix as three texels, one for each of its upper rows. `halves`: the texture's content, with four
/// half floats for each texel.
void AddTexels(std::vector<uint16_t>& halves, const Matrix& matrix) {
    for (size_t row = 0; row < 3; ++row) {
        for (size_t column = 0; column < 4; ++column)
            halves.push_back(engine::ToHalf(matrix.m[column * 4 + row]));
    }
}

/// Returns the content of the file "Crowd.animset". For each frame of each clip, it contains the matrices of
/// all people's bones, in three texels per bone. `movements`: each person's movements. `table`: see
/// ClipTable().
std::string EncodeFrames(const std::vector<std::unique_ptr<Spectator>>& spectators,
                         const std::vector<const Movements*>& movements,
                         const std::vector<ECS_GPUAniamtionClip_Data>& table) {
    ECS_GPUAnimation_Data animationSet;
    animationSet.animationName = "Crowd";
    animationSet.animationNameHash = GPUAnimationHash(animationSet.animationName);
    animationSet.boneLength = static_cast<int32_t>(spectators.size() * BoneCount);
    std::vector<uint16_t> halves;
    for (const auto& clip : table) {
        const size_t posesPerFrame = Clips[clip.clipIndex].step;
        for (size_t frame = 0; frame < static_cast<size_t>(clip.totalFrame); ++frame) {
            for (size_t i = 0; i < spectators.size(); ++i) {
                const Clip& ownClip = movements[i]->Find(clip.clipName);
                for (const Matrix& bone : spectators[i]->FrameMatrices(ownClip, frame * posesPerFrame))
                    AddTexels(halves, bone);
            }
        }
    }

    // The client searches the clips by the hashes of their names, so they must be sorted by these.
    animationSet.clips = table;
    std::ranges::sort(animationSet.clips, {}, &ECS_GPUAniamtionClip_Data::clipNameHash);
    for (const char* bone : Bones) animationSet.transformPath.emplace_back(bone);
    // The texture is a square, so its last rows may be empty.
    constexpr size_t HalvesPerTexel = 4;
    animationSet.textureSize =
        static_cast<int32_t>(std::ceil(std::sqrt(static_cast<double>(halves.size()) / HalvesPerTexel)));
    halves.resize(static_cast<size_t>(animationSet.textureSize) *
                  static_cast<size_t>(animationSet.textureSize) * HalvesPerTexel);
    animationSet.textureAsset.assign(reinterpret_cast<const char*>(halves.data()),
                                     halves.size() * sizeof(uint16_t));
    return animationSet.ToFile();
}

/// Adds a component that plays clips by their indices. SeatsPool uses those of the sprite sheets for distant
/// people: 0 to 3 for sitting, and 4 for clapping.
void AddAnimationPlayer(JsonData& object, const std::vector<ECS_GPUAniamtionClip_Data>& table) {
    JsonData& player = AddComponent(object, "AniMapPlayer");
    for (const char* name : {"sit_down_2", "sit_down_2", "sit_down_2", "sit_down_2", "clap"}) {
        const auto& entry = *std::ranges::find(table, name, &ECS_GPUAniamtionClip_Data::clipName);
        JsonData clip;
        clip["name"] = name;
        clip["length"] = static_cast<float>(entry.totalFrame) / static_cast<float>(entry.fps);
        clip["frameStart"] = entry.startFrame;
        clip["frameEnd"] = entry.startFrame + entry.totalFrame;
        player["clips"].Add(std::move(clip));
    }
    // Let this player start no clip by itself. Until a script starts one, the ECS_GPUAnimator animates the
    // figure.
    player["defaultAnimationIdx"] = -1;
}

/// Returns the template for the visible part of a person. The template from SpectatorTemplate() refers to it.
/// `models`: the beginning of the keys of both models, to which "0.glb" or "1.glb" is added.
JsonData MeshTemplate(const std::string& name, const std::string& models,
                      const std::vector<ECS_GPUAniamtionClip_Data>& table) {
    // SeatsPool leans seated people back and raises them by a metre. Lean this part forward and lower it by
    // the same amounts, so that the person sits upright on the chair.
    JsonData part = MakeObject(name, {0, -std::cos(Leaning), -std::sin(Leaning)},
                               {Leaning * engine::RadiansToDegrees, 0, 0});
    JsonData& renderer = AddComponent(part, "engine.MeshRenderer");
    renderer["mesh"] = AssetReference(models + "0.glb");
    renderer["sharedMaterials"].Add(AssetReference("Materials/Spectators.mat"));
    renderer["castShadows"] = false;
    // A full theatre shows very many people. To save triangles, allow larger errors (in pixels) than usual in
    // the distance.
    renderer["tolerance"] = 3.25;
    JsonData& skin = AddComponent(part, "ECS_GPUSkinMesh");
    for (const int level : Levels) skin["Lods"].Add(AssetReference(models + std::to_string(level) + ".glb"));
    AddAnimationPlayer(part, table);
    return part;
}

/// Returns the template of a person. `meshTemplate`: key of the template from MeshTemplate().
JsonData SpectatorTemplate(const std::string& name, const std::string& meshTemplate) {
    JsonData person = MakeObject(name);
    AddComponent(person, "ECS_GPUAnimator", "animator")["animationData"] = AssetReference(AnimationsKey);
    AddComponent(person, "ECS_GPUAvatar", "avatar")["Animator"] = ObjectReference("animator");
    JsonData& binder = AddComponent(person, "GPUAvatarBinder");
    binder["animator"] = ObjectReference("animator");
    binder["avatar"] = ObjectReference("avatar");
    binder["lists"].Add(AssetReference(meshTemplate));
    return person;
}

/// Writes the models and templates of a spectator. `index`: index of the spectator; the names of the files
/// count from 1. `table`: see ClipTable().
void WriteSpectatorFiles(const std::string& assets, const Spectator& spectator, size_t index,
                         const std::vector<ECS_GPUAniamtionClip_Data>& table) {
    const std::string name = "Spectator_" + std::to_string(index + 1);
    int level = 0;
    for (Surface& surface : spectator.LodMeshes()) {
        // In the animation texture, the bones of this spectator follow those of all previous ones.
        for (BoneWeights& vertexWeights : surface.weights) {
            for (uint16_t& bone : vertexWeights.bones) bone = static_cast<uint16_t>(bone + index * BoneCount);
        }
        GltfFile file;
        file.AddNode(name, /*parent=*/-1, /*position=*/{},
                     file.AddMesh(name, {{"Spectators", std::move(surface), /*positionOffsets=*/{},
                                          /*normalOffsets=*/{}}}));
        file.Save(assets + "/Models/Crowd/" + name + "_" + std::to_string(level) + ".glb");
        ++level;
    }

    const std::string meshTemplate = "mobile/Crowd/Parts/" + name + ".prefab";
    engine::files::Write(assets + "/" + meshTemplate,
                         MeshTemplate(name, "Models/Crowd/" + name + "_", table).Write());
    engine::files::Write(assets + "/mobile/Crowd/" + name + ".prefab",
                         SpectatorTemplate(name, meshTemplate).Write());
}

}  // namespace

/// Writes the figures of spectators: their models and templates, and one file with all animations.
void WriteSpectators(const std::string& assets, outside::looks::LookGenerator& generator) {
    const Studio studio(assets);
    const Movements men{MaleMeasures()}, women{FemaleMeasures()};
    std::vector<Person> people;
    std::vector<const Movements*> movements;
    for (int i = 0; i < SpectatorCount; ++i) {
        const bool isWoman = i % 2 == 1;
        people.push_back(generator.MakePerson(static_cast<uint64_t>(i / 2), isWoman));
        movements.push_back(isWoman ? &women : &men);
        // Remove bags, since people would sit on them.
        std::erase_if(people.back().items,
                      [](const Person::Item& item) { return item.part == outside::looks::Bag; });
    }
    const std::vector<ECS_GPUAniamtionClip_Data> table = ClipTable(men);
    std::vector<std::unique_ptr<Spectator>> spectators(SpectatorCount);
    ParallelFor(SpectatorCount, [&](int i) {
        const auto index = static_cast<size_t>(i);
        spectators[index] = std::make_unique<Spectator>(studio, *movements[index], people[index], i);
        WriteSpectatorFiles(assets, *spectators[index], index, table);
    });
    engine::files::Write(assets + "/" + AnimationsKey, EncodeFrames(spectators, movements, table));
}

}  // namespace content
