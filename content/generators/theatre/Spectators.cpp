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

constexpr int People = 20;
/// Number of vertices in the mesh of a distant spectator. The mesh of a near one has about 6000: all vertices
/// that people can ever see. The renderer leaves out details that are too small on the screen.
constexpr size_t FarPatches = 400;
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
constexpr size_t BoneCount = std::size(Bones), HeadBone = 4;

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
constexpr float HipsBefore = -0.06f;

/// The skeleton and the clips of one kind of body.
struct Movements {
    BodyMeasures measures;
    Skeleton skeleton{measures};
    std::vector<Clip> clips = MakeClips(measures, skeleton);

    const Clip& Find(std::string_view name) const { return *std::ranges::find(clips, name, &Clip::name); }
};

/// Returns a variant of a sitting pose. Depending on `number`, the hands are on the thighs, in the lap, or
/// crossed in front of the chest.
Rig::State VarySittingPose(const Movements& moves, const Rig::State& pose, int number) {
    Rig rig(moves.measures, moves.skeleton);
    rig.Pose(pose);
    const Vector3 hips = rig.JointPosition("hips"), chest = rig.JointPosition("chest");
    for (const float side : {-1.0f, 1.0f}) {
        // 1 for the hand that lies on the other one, 0 for the lower hand.
        const float above = (1 + side) / 2;
        switch (number % 3) {
            case 0:  // on the thighs, as in `pose`
                break;
            case 1:  // in the lap
                rig.MoveHand(side, hips + Vector3{0.085f * side, 0.115f + 0.022f * above, 0.185f},
                             {0.8f * side, -0.6f, -0.5f});
                rig.RotateHand(side, {-0.9f, -0.12f, 0.42f}, {0.05f, 1, 0.25f});
                break;
            case 2:  // crossed in front of the chest
                rig.MoveHand(side,
                             chest + Vector3{-0.055f * side, -0.035f + 0.035f * above, 0.15f + 0.03f * above},
                             {0.9f * side, -0.7f, 0.15f});
                rig.RotateHand(side, {-1, 0.22f, -0.12f}, {-0.1f, 0.1f, 1});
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

/// Returns the number of the limb that a bone belongs to: an arm, a leg, or 0 for the rest of the body.
int LimbOf(std::string_view bone) {
    const bool isLeft = bone.starts_with("left"), isRight = bone.starts_with("right");
    if (!isLeft && !isRight) return 0;
    const bool isLeg = bone.ends_with("leg") || bone.ends_with("foot");
    return 1 + isRight + 2 * isLeg;
}

/// A spectator: the mesh of a seated person, and the matrices with which bones move this mesh.
class Spectator {
public:
    Spectator(const Studio& studio, const Movements& moves, Person person, int number)
        : m_studio(studio), m_moves(moves), m_person(std::move(person)), m_number(number) {
        const Clip& sitting = moves.Find("sit_down_2");
        const Rig::State pose = VarySittingPose(moves, sitting.poses[StartPose(sitting)], number);
        const Studio::BoneMatrices matrices = studio.PoseBones(m_person, moves.skeleton, pose);
        m_rest = JointsAt(pose);
        const std::vector<MeshPart> parts = studio.MakeMeshes(m_person, matrices);
        MergeParts(parts);
        RemoveHiddenTriangles(parts.front().surface.VertexCount());
        ProtectFaceDetail();
        MoveOntoChair();
        BakeAmbientOcclusion({&m_whole}, 0.35f, false, 48);
    }

    /// Returns the meshes for all levels of detail, from near to far.
    std::vector<Surface> LodMeshes() const {
        PatchHints hints;
        for (const BoneWeights& bound : m_whole.weights) {
            const std::string_view bone = Bones[bound.bones[0]];
            hints.limbs.push_back(LimbOf(bone));
            // Heads keep more detail, since people recognise each other by them.
            hints.fineness.push_back(bone == "head" ? 1.5f : 1.0f);
        }
        return {m_whole, SimplifyByPatches(m_whole, FarPatches, hints)};
    }

    /// Returns a matrix for each bone, which moves the mesh from its resting pose to a pose of the clip.
    std::vector<Matrix> FrameMatrices(const Clip& clip, size_t pose) const {
        const size_t loopLength = clip.poses.size() - 1;
        const size_t shownPose = clip.loops ? (pose + StartPose(clip)) % loopLength : pose;
        const Rig::State& basePose = clip.poses[shownPose];
        const bool isSitting = clip.name == "sit_down_2";
        const Joints now = JointsAt(isSitting ? VarySittingPose(m_moves, basePose, m_number) : basePose);

        std::vector<Matrix> bones;
        for (size_t i = 0; i < BoneCount; ++i) {
            const Quaternion rotation = now[i].rotation * m_rest[i].rotation.Inverse();
            const Vector3 from = m_rest[i].position + m_shift, to = now[i].position + m_shift;
            bones.push_back(Matrix::Compose(to - rotation * from, rotation, Vector3::One()));
        }
        return bones;
    }

private:
    /// Returns the index of the pose at which this person begins a clip. It differs from person to person, so
    /// that they don't move in unison.
    size_t StartPose(const Clip& clip) const {
        return (clip.poses.size() - 1) * static_cast<size_t>(m_number * 7 % People) / People;
    }

    /// Returns where the joints are in a pose, and how much they are turned in total.
    Joints JointsAt(const Rig::State& pose) const {
        const Studio::BoneMatrices matrices = m_studio.PoseBones(m_person, m_moves.skeleton, pose);
        const std::vector<Bone>& bones = m_moves.skeleton.bones;
        Joints joints;
        for (size_t i = 0; i < BoneCount; ++i) {
            // Add up the rotations of the bone and all its parents.
            Quaternion rotation;
            for (int bone = m_moves.skeleton.Find(Bones[i]); bone >= 0;
                 bone = bones[static_cast<size_t>(bone)].parent)
                rotation = pose.turns[static_cast<size_t>(bone)] * rotation;
            joints[i] = {matrices.find(Bones[i])->second.Position(), rotation};
        }
        return joints;
    }

    /// Joins all parts of the person, with everything worn, to one surface. It has the final colours, and
    /// uses only the bones in `Bones`.
    void MergeParts(const std::vector<MeshPart>& parts) {
        const std::vector<uint16_t> followed = FollowedBones();
        for (const MeshPart& part : parts) {
            Surface surface = part.surface;
            const Colour tint = ColourOf(part.material);
            for (Colour& colour : surface.colours)
                colour = {colour.r * tint.r, colour.g * tint.g, colour.b * tint.b, colour.a};
            for (BoneWeights& bound : surface.weights) {
                std::map<uint16_t, float> joined;
                for (size_t i = 0; i < bound.bones.size(); ++i) {
                    if (bound.weights[i] > 0) joined[followed[bound.bones[i]]] += bound.weights[i];
                }
                bound = BoneWeights::Strongest(joined, 2);
            }
            surface.coordinates.clear();
            m_whole.Append(surface);
        }
    }

    /// Returns for each vertex how visible it is from all around while the person performs the clips. 0 means
    /// that it's always hidden.
    std::vector<float> VertexVisibility() const {
        std::vector<std::vector<Vector3>> poses{m_whole.positions};
        for (const ShownClip& shown : Clips) {
            // Use the pose after an eighth of each clip. In "clap", the hands are farthest apart there.
            const std::vector<Rig::State>& all = m_moves.Find(shown.clip).poses;
            const Studio::BoneMatrices matrices =
                m_studio.PoseBones(m_person, m_moves.skeleton, all[all.size() / 8]);
            std::vector<Vector3>& places = poses.emplace_back();
            for (const MeshPart& part : m_studio.MakeMeshes(m_person, matrices))
                places.insert(places.end(), part.surface.positions.begin(), part.surface.positions.end());
        }

        // A vertex is as visible as the most visible triangle around it.
        const std::vector<float> byTriangle = TriangleVisibility(poses, m_whole.triangles);
        std::vector<float> byVertex(m_whole.VertexCount());
        for (size_t i = 0; i < m_whole.triangles.size(); ++i) {
            float& highest = byVertex[m_whole.triangles[i]];
            highest = std::max(highest, byTriangle[i / 3]);
        }
        return byVertex;
    }

    /// Removes triangles that clothes or hair always cover, except those of the scalp. `face`: number of
    /// vertices of the face, which are the first ones of the mesh.
    void RemoveHiddenTriangles(size_t face) {
        const std::vector<float> visibility = VertexVisibility();
        const Scalp scalp = FitScalp(face, visibility);
        std::vector<uint32_t> kept;
        for (size_t first = 0; first < m_whole.triangles.size(); first += 3) {
            const uint32_t* corners = &m_whole.triangles[first];
            // Check the corners instead of the triangle. TriangleVisibility() may miss a tiny triangle, but
            // not all triangles around it.
            const auto isKept = [&](uint32_t i) { return visibility[i] > 0 || scalp.contains[i]; };
            if (std::all_of(corners, corners + 3, isKept)) kept.insert(kept.end(), corners, corners + 3);
        }
        m_whole = m_whole.ExtractTriangles(kept);
        FillHead(scalp.colour);
    }

    /// The skin below the hair. `contains`: for each vertex of the mesh, whether it belongs to the scalp.
    /// `colour`: colour of the hair above the scalp's highest vertex.
    struct Scalp {
        std::vector<bool> contains;
        Colour colour;
    };

    /// Finds the scalp, gives it the hair's colour, and moves it close below the visible hair, since coarse
    /// hair has gaps. `face`: number of vertices of the face, which are the first ones of the mesh.
    /// `visibility`: the result of VertexVisibility().
    Scalp FitScalp(size_t face, const std::vector<float>& visibility) {
        // If a vertex of the scalp is less visible than this, it only shows through gaps between locks, and
        // counts as covered.
        constexpr float Slit = 0.03f;
        const Vector3 head = HeadCentre();
        Scalp scalp{std::vector<bool>(visibility.size()), m_whole.colours.front()};
        std::vector<Vector3> shifts(face);
        float highest = 0;
        for (size_t i = 0; i < face; ++i) {
            const Vector3 out = m_whole.positions[i] - head;
            const bool isScalp =
                visibility[i] < Slit && out.y > -0.15f && Dot(out, m_whole.normals[i]) > 0.5f * out.Length();
            if (!isScalp) continue;
            scalp.contains[i] = true;

            // Find the nearest visible vertex of the hair, and take over its colour.
            float nearest = std::numeric_limits<float>::max();
            Vector3 toHair;
            for (size_t hair = face; hair < visibility.size(); ++hair) {
                const Vector3 way = m_whole.positions[hair] - m_whole.positions[i];
                if (way.SquaredLength() >= nearest || visibility[hair] < Slit) continue;
                nearest = way.SquaredLength();
                toHair = way;
                m_whole.colours[i] = m_whole.colours[hair];
            }
            if (out.y > highest) {
                highest = out.y;
                scalp.colour = m_whole.colours[i];
            }

            // Move the vertex outwards by this part of the way to the hair.
            constexpr float Close = 0.8f;
            shifts[i] = out.Normalised() * (Close * std::max(0.0f, Dot(toHair, out.Normalised())));
        }
        for (size_t i = 0; i < face; ++i) m_whole.positions[i] = m_whole.positions[i] + shifts[i];
        return scalp;
    }

    /// Fills the head, so that people don't see the stage through gaps in coarse hair.
    void FillHead(Colour colour) {
        constexpr Vector3 Half{0.074f, 0.088f, 0.086f};
        Surface filling = Lathe({{0, -1}, {0.68f, -0.6f}, {0.88f, 0.5f}, {0, 1}}, 7);
        filling.Transform(Matrix::Compose(HeadCentre() - Vector3{0, 0.012f, 0.014f}, {}, Half));
        filling.coordinates.clear();
        filling.ComputeNormals(180).Paint(colour);
        filling.weights.assign(filling.VertexCount(), BoneWeights::Strongest({{HeadBone, 1.0f}}, 2));
        m_whole.Append(filling);
    }

    /// Gives the face texture coordinates, although it has no texture. The client's mesh simplification
    /// avoids shifting textures, so it then keeps details of the face, such as the eyes.
    void ProtectFaceDetail() {
        constexpr float Fineness = 40;
        const Vector3 head = HeadCentre();
        for (const Vector3 position : m_whole.positions) {
            const Vector3 out = position - head;
            const bool isFace = out.z > 0.04f && out.y > -0.13f && out.y < 0.06f;
            m_whole.coordinates.push_back(isFace ? Vector2{out.x, out.y} * Fineness : Vector2{});
        }
    }
    /// Returns the middle of the head before the person has been moved onto the chair.
    Vector3 HeadCentre() const { return m_rest[HeadBone].position + Vector3{0, 0.1f, 0}; }

    /// Returns, for each bone of the body, the index in `Bones` of the bone that it follows.
    std::vector<uint16_t> FollowedBones() const {
        const auto& body = m_studio.BonesOf(m_person);
        std::vector<uint16_t> followed;
        for (const auto& bone : body) {
            const auto kept =
                std::ranges::find(Bones, bone.name, [](const char* n) { return std::string(n); });
            if (kept != std::end(Bones))
                followed.push_back(static_cast<uint16_t>(kept - Bones));
            else if (bone.parent < 0)
                followed.push_back(0);
            else
                followed.push_back(followed[static_cast<size_t>(bone.parent)]);
        }
        return followed;
    }

    /// Moves the person onto a chair whose middle is at the origin.
    void MoveOntoChair() {
        // The lowest vertex that mainly follows the hips is on the seat.
        constexpr uint16_t Hips = 0;
        float lowest = 1e9f;
        for (size_t i = 0; i < m_whole.VertexCount(); ++i) {
            if (m_whole.weights[i].bones[0] == Hips) lowest = std::min(lowest, m_whole.positions[i].y);
        }
        m_shift = {0, SeatHeight - lowest, HipsBefore - m_rest[0].position.z};
        m_whole.Move(m_shift);
        // Stretch or shorten the lower legs, so that the feet are on the floor.
        constexpr float Ankle = 0.12f, Knee = 0.42f;
        const auto byHeight = [](Vector3 a, Vector3 b) { return a.y < b.y; };
        const float floor = std::ranges::min_element(m_whole.positions, byHeight)->y;
        for (Vector3& p : m_whole.positions)
            p.y -= floor * std::clamp((Knee - p.y) / (Knee - Ankle), 0.0f, 1.0f);
    }

    const Studio& m_studio;
    const Movements& m_moves;
    const Person m_person;
    /// Number of this spectator, from 0. Poses depend on it.
    const int m_number;
    /// The joints in the pose in which the mesh was made.
    Joints m_rest;
    /// The mesh of the whole person.
    Surface m_whole;
    /// The way from the pose's position onto the chair.
    Vector3 m_shift;
};

/// Returns the clips in the order of their frames in the animation texture. `moves`: the movements of any
/// person, since the clips are equally long for everybody.
std::vector<ECS_GPUAniamtionClip_Data> ClipTable(const Movements& moves) {
    std::vector<ECS_GPUAniamtionClip_Data> table;
    int32_t frames = 0;
    for (const ShownClip& shown : Clips) {
        const Clip& clip = moves.Find(shown.clip);
        ECS_GPUAniamtionClip_Data& data = table.emplace_back();
        data.clipName = clip.name;
        data.clipNameHash = GPUAnimationHash(clip.name);
        data.clipIndex = static_cast<int32_t>(table.size()) - 1;
        data.startFrame = frames;
        // The last pose of a loop equals the first one, so it gets no frame.
        data.totalFrame = static_cast<int32_t>((clip.poses.size() - 1) / shown.step);
        data.fps = PosesPerSecond / static_cast<int32_t>(shown.step);
        frames += data.totalFrame;
    }
    return table;
}

/// Adds a matrix as three texels, one for each of its upper rows.
void AddTexels(std::vector<uint16_t>& texels, const Matrix& matrix) {
    for (size_t row = 0; row < 3; ++row) {
        for (size_t column = 0; column < 4; ++column)
            texels.push_back(engine::ToHalf(matrix.m[column * 4 + row]));
    }
}

/// Returns the content of the file "Crowd.animset". For each frame of each clip, it contains the matrices of
/// all people's bones, in three texels per bone. `moves`: each person's movements. `table`: see ClipTable().
std::string EncodeFrames(const std::vector<std::unique_ptr<Spectator>>& people,
                         const std::vector<const Movements*>& moves,
                         const std::vector<ECS_GPUAniamtionClip_Data>& table) {
    ECS_GPUAnimation_Data set;
    set.animationName = "Crowd";
    set.animationNameHash = GPUAnimationHash(set.animationName);
    set.boneLength = static_cast<int32_t>(people.size() * BoneCount);
    std::vector<uint16_t> texels;
    for (const auto& clip : table) {
        const size_t step = Clips[clip.clipIndex].step;
        for (size_t frame = 0; frame < static_cast<size_t>(clip.totalFrame); ++frame) {
            for (size_t i = 0; i < people.size(); ++i) {
                const Clip& ownClip = moves[i]->Find(clip.clipName);
                for (const Matrix& bone : people[i]->FrameMatrices(ownClip, frame * step))
                    AddTexels(texels, bone);
            }
        }
    }

    // The client searches the clips by the hashes of their names, so they must be sorted by these.
    set.clips = table;
    std::ranges::sort(set.clips, {}, &ECS_GPUAniamtionClip_Data::clipNameHash);
    for (const char* bone : Bones) set.transformPath.emplace_back(bone);
    // The texture is a square, so its last rows may be empty.
    set.textureSize = static_cast<int32_t>(std::ceil(std::sqrt(static_cast<double>(texels.size()) / 4)));
    texels.resize(static_cast<size_t>(set.textureSize) * static_cast<size_t>(set.textureSize) * 4);
    set.textureAsset.assign(reinterpret_cast<const char*>(texels.data()), texels.size() * sizeof(uint16_t));
    return set.ToFile();
}

/// Adds an animation player. SeatsPool uses the same clip indices for it as for the sprite sheets of distant
/// people, so it has four clips for sitting, then one for clapping.
void AddAnimationPlayer(JsonData& object, const std::vector<ECS_GPUAniamtionClip_Data>& table) {
    JsonData& player = AddComponent(object, "AniMapPlayer");
    for (const char* name : {"sit_down_2", "sit_down_2", "sit_down_2", "sit_down_2", "clap"}) {
        const auto& data = *std::ranges::find(table, name, &ECS_GPUAniamtionClip_Data::clipName);
        JsonData clip;
        clip["name"] = name;
        clip["length"] = static_cast<float>(data.totalFrame) / static_cast<float>(data.fps);
        clip["frameStart"] = data.startFrame;
        clip["frameEnd"] = data.startFrame + data.totalFrame;
        player["clips"].Add(std::move(clip));
    }
    // Let this player start no clip by itself. Until a script starts one, the ECS_GPUAnimator animates the
    // figure.
    player["defaultAnimationIdx"] = -1;
}

/// Returns the template for the visible part of a person. The template from SpectatorTemplate() refers to it.
JsonData MeshTemplate(const std::string& name, const std::string& models,
                      const std::vector<ECS_GPUAniamtionClip_Data>& table) {
    // SeatsPool leans seated people back and raises them by a metre. Lean this part forward and lower it by
    // the same amounts, so that the person sits upright on the chair.
    JsonData part = MakeObject(name, {0, -std::cos(Leaning), -std::sin(Leaning)},
                               {Leaning * engine::RadiansToDegrees, 0, 0});
    JsonData& drawn = AddComponent(part, "engine.MeshRenderer");
    drawn["mesh"] = AssetReference(models + "0.glb");
    drawn["sharedMaterials"].Add(AssetReference("Materials/Spectators.mat"));
    drawn["castShadows"] = false;
    // A full theatre shows very many people. To save triangles, allow larger errors than usual in the
    // distance.
    drawn["tolerance"] = 3.25;
    JsonData& skin = AddComponent(part, "ECS_GPUSkinMesh");
    for (const int level : Levels) skin["Lods"].Add(AssetReference(models + std::to_string(level) + ".glb"));
    AddAnimationPlayer(part, table);
    return part;
}

JsonData SpectatorTemplate(const std::string& name, const std::string& part) {
    JsonData person = MakeObject(name);
    AddComponent(person, "ECS_GPUAnimator", "animator")["animationData"] = AssetReference(AnimationsKey);
    AddComponent(person, "ECS_GPUAvatar", "avatar")["Animator"] = ObjectReference("animator");
    JsonData& binder = AddComponent(person, "GPUAvatarBinder");
    binder["animator"] = ObjectReference("animator");
    binder["avatar"] = ObjectReference("avatar");
    binder["lists"].Add(AssetReference(part));
    return person;
}

/// Writes the models and templates of a spectator. `number`: index of the spectator. `table`: see
/// ClipTable().
void WriteSpectatorFiles(const std::string& assets, const Spectator& spectator, size_t number,
                         const std::vector<ECS_GPUAniamtionClip_Data>& table) {
    const std::string name = "Spectator_" + std::to_string(number + 1);
    int level = 0;
    for (Surface& surface : spectator.LodMeshes()) {
        // The animation texture contains the bones of all spectators.
        for (BoneWeights& bound : surface.weights) {
            for (uint16_t& bone : bound.bones) bone = static_cast<uint16_t>(bone + number * BoneCount);
        }
        GltfFile file;
        file.AddNode(name, -1, {}, file.AddMesh(name, {{"Spectators", std::move(surface), {}, {}}}));
        file.Save(assets + "/Models/Crowd/" + name + "_" + std::to_string(level) + ".glb");
        ++level;
    }

    const std::string part = "mobile/Crowd/Parts/" + name + ".prefab";
    engine::files::Write(assets + "/" + part,
                         MeshTemplate(name, "Models/Crowd/" + name + "_", table).Write());
    engine::files::Write(assets + "/mobile/Crowd/" + name + ".prefab", SpectatorTemplate(name, part).Write());
}

}  // namespace

void WriteSpectators(const std::string& assets, outside::looks::LookGenerator& generator) {
    const Studio studio(assets);
    const Movements men{MaleMeasures()}, women{FemaleMeasures()};
    std::vector<Person> looks;
    std::vector<const Movements*> moves;
    for (int i = 0; i < People; ++i) {
        const bool isWoman = i % 2 == 1;
        looks.push_back(generator.MakePerson(static_cast<uint64_t>(i / 2), isWoman));
        moves.push_back(isWoman ? &women : &men);
        // Remove bags, since people would sit on them.
        std::erase_if(looks.back().items,
                      [](const Person::Item& item) { return item.part == outside::looks::Bag; });
    }
    const std::vector<ECS_GPUAniamtionClip_Data> table = ClipTable(men);
    std::vector<std::unique_ptr<Spectator>> people(People);
    ParallelFor(People, [&](int i) {
        const auto at = static_cast<size_t>(i);
        people[at] = std::make_unique<Spectator>(studio, *moves[at], looks[at], i);
        WriteSpectatorFiles(assets, *people[at], at, table);
    });
    engine::files::Write(assets + "/" + AnimationsKey, EncodeFrames(people, moves, table));
}

}  // namespace content
