#include "content/generators/figure/Figure.h"

#include <algorithm>
#include <cmath>

#include "content/generators/figure/Expressions.h"
#include "content/generators/figure/Hair.h"
#include "content/generators/figure/Headwear.h"
#include "content/generators/shape/Parallel.h"
#include "content/generators/shape/Solids.h"

namespace content {

namespace {

/// The parent of a root node, for GltfFile::AddNode().
constexpr int NoParent = -1;

/// Returns a disc that closes the collar below the neck. Users see it when they look down at their own body,
/// because their own head isn't drawn.
Surface CollarDisc(const Model& model) {
    Surface disc = Lathe({{0.084f, 0}, {0.060f, 0.012f}, {0, 0.016f}}, 12);
    disc.Transform(Matrix::Compose({0, model.measures.neck - 0.055f, -0.020f}, {}, {1, 1, 0.62f}));
    constexpr float Occlusion = 0.4f;  // little light from the surroundings gets into the collar
    disc.Paint({0.42f, 0.42f, 0.44f, Occlusion});
    BindTo(disc, model.skeleton.Find("chest"));
    return disc;
}

/// Smooths the normals between head and chest, so that no edge shows in open collars.
void SmoothNeck(Surface& skin, const Model& model) {
    const Field body = SmoothUnion(0.035f, {model.body.torso, model.body.neck});
    const float height = model.measures.neck;
    for (size_t i = 0; i < skin.VertexCount(); ++i) {
        const Vector3 position = skin.positions[i];
        // At the collar, the skin has the normals of the body. Further up, it keeps more and more of its own.
        const float bodyShare = SmoothStep(height + 0.060f, height + 0.025f, position.y);
        if (bodyShare > 0)
            skin.normals[i] = Unit(Lerp(skin.normals[i], NormalAt(body, position, 0.004f), bodyShare));
    }
}

/// Adds a surface to the mesh part that has this material, or as a new part if there is none.
void AddByMaterial(std::vector<MeshPart>& parts, const std::string& material, const Surface& surface) {
    const auto same = std::find_if(parts.begin(), parts.end(),
                                   [&](const MeshPart& part) { return part.material == material; });
    if (same == parts.end())
        parts.push_back({material, surface, {}, {}});
    else
        same->surface.Append(surface);
}

/// Returns a part of the face as it looks while an expression is shown at full strength.
Surface ShowExpression(const BodyMeasures& measures, Surface surface, FaceMatter matter, int expression) {
    for (Vector3& position : surface.positions) {
        const Vector3 inHead = (position - measures.headMiddle) / measures.headScale;
        // Both rows of teeth are in one mesh, whose matter is that of the upper row.
        const bool isLowerTooth =
            matter == FaceMatter::UpperTeeth && inHead.y < TeethLine(measures.head, inHead.x);
        const FaceMatter moved = isLowerTooth ? FaceMatter::LowerTeeth : matter;
        position = measures.FromHead(ApplyExpression(measures.head, expression, moved, inHead));
    }
    return surface;
}

/// Returns a part of the face with its first `count` expressions as blend shapes.
MeshPart WithExpressions(const Model& model, std::string material, const Surface& surface, FaceMatter matter,
                         int count) {
    MeshPart part{std::move(material), surface, {}, {}};
    const std::vector<Vector3> normalsAtRest = surface.SmoothNormals();
    part.positionOffsets.resize(count);
    part.normalOffsets.resize(count);
    for (int expression = 0; expression < count; ++expression) {
        const Surface moved = ShowExpression(model.measures, surface, matter, expression);
        const std::vector<Vector3> normals = moved.SmoothNormals();
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            const Vector3 offset = moved.positions[i] - surface.positions[i];
            // Replace invisibly small movements by 0: the import leaves out vertices that don't move.
            constexpr float InvisibleSquared = 1e-10f;  // the square of a hundredth of a millimetre
            const bool isStill = offset.SquaredLength() < InvisibleSquared;
            part.positionOffsets[expression].push_back(isStill ? Vector3{} : offset);
            part.normalOffsets[expression].push_back(isStill ? Vector3{} : normals[i] - normalsAtRest[i]);
        }
    }
    return part;
}

/// Adds the triangles of `more` to a mesh part, together with their blend shapes. Both have the same
/// expressions.
void AppendWithExpressions(MeshPart& part, const MeshPart& more) {
    const auto append = [](std::vector<Vector3>& to, const std::vector<Vector3>& from) {
        to.insert(to.end(), from.begin(), from.end());
    };
    part.surface.Append(more.surface);
    for (size_t i = 0; i < part.positionOffsets.size(); ++i) {
        append(part.positionOffsets[i], more.positionOffsets[i]);
        append(part.normalOffsets[i], more.normalOffsets[i]);
    }
}

}  // namespace

/// Makes the head and all clothes in advance. Clothes() then only looks them up.
FigureMaker::FigureMaker(bool male)
    : m_model(male ? MaleMeasures() : FemaleMeasures()),
      m_clips(MakeClips(m_model.measures, m_model.skeleton)) {
    const std::vector<ClothingItem> wardrobe = Wardrobe(m_model);
    std::vector<std::pair<std::string, const Garment*>> garments;  // each with the name of its item
    for (const ClothingItem& item : wardrobe) {
        for (const Garment& garment : item.garments) garments.emplace_back(item.name, &garment);
    }

    // Make the head and all garments in parallel. Task 0 is the head, the others are the garments.
    std::vector<std::vector<Piece>> pieces(garments.size());
    ParallelFor(static_cast<int>(garments.size()) + 1, [&](int task) {
        if (task == 0)
            MakeHead();
        else
            pieces[task - 1] = MakePieces(m_model, *garments[task - 1].second);
    });

    for (size_t i = 0; i < garments.size(); ++i) {
        std::vector<Piece>& itemPieces = m_wardrobe[garments[i].first];
        std::move(pieces[i].begin(), pieces[i].end(), std::back_inserter(itemPieces));
    }
}

/// Makes `m_head`: shapes it in head space, moves it onto the body, and binds it to the bones.
void FigureMaker::MakeHead() {
    const BodyMeasures& bodyMeasures = m_model.measures;
    m_head = content::MakeHead(bodyMeasures.head);

    // Move everything from head space to the figure's space.
    const Matrix toFigure =
        Matrix::Compose(bodyMeasures.headMiddle, {}, Vector3::One() * bodyMeasures.headScale);
    for (Surface* surface : {&m_head.face, &m_head.lips, &m_head.skull, &m_head.eyes, &m_head.irises,
                             &m_head.lashes, &m_head.brows, &m_head.teeth})
        surface->Transform(toFigure);

    for (Surface* surface : {&m_head.face, &m_head.lips, &m_head.skull, &m_head.lashes, &m_head.brows})
        BindHead(*surface, m_model.skeleton, bodyMeasures);
    for (Surface* surface : {&m_head.eyes, &m_head.irises}) BindEyes(*surface, m_model.skeleton);
    BindTo(m_head.teeth, m_model.skeleton.Find("whole_mouth"));
}

/// Returns the meshes of the face, with the first `count` expressions as blend shapes. Their materials are
/// placeholders, as described for MaterialNames.
std::vector<MeshPart> FigureMaker::FaceParts(int count) const {
    const auto makePart = [&](const std::string& material, const Surface& surface, FaceMatter matter) {
        MeshPart result = WithExpressions(m_model, material, surface, matter, count);
        // Surfaces can only be joined if all or none of them have texture coordinates, so remove these.
        result.surface.coordinates.clear();
        return result;
    };

    // Lashes and teeth have the same material as the eyes, so add them to the same mesh part.
    constexpr const char* SameMaterial = "";
    MeshPart eyes = makePart("Eyes", m_head.eyes, FaceMatter::Eyeball);
    AppendWithExpressions(eyes, makePart(SameMaterial, m_head.lashes, FaceMatter::Skin));
    // ShowExpression() itself finds out which of the teeth are lower ones.
    AppendWithExpressions(eyes, makePart(SameMaterial, m_head.teeth, FaceMatter::UpperTeeth));

    return {makePart("Skin", m_head.face, FaceMatter::Skin), makePart("Lips", m_head.lips, FaceMatter::Skin),
            makePart("Brows", m_head.brows, FaceMatter::Skin), std::move(eyes),
            makePart("Iris", m_head.irises, FaceMatter::Eyeball)};
}

/// Returns the pieces of an item of clothing, or an empty list if there is no such item.
std::vector<Piece> FigureMaker::Clothes(const std::string& name) const {
    const auto found = m_wardrobe.find(name);
    return found == m_wardrobe.end() ? std::vector<Piece>() : found->second;
}

/// Returns the pieces of a hair style, or an empty list if this gender has no such style.
std::vector<Piece> FigureMaker::Hair(const std::string& name) const {
    const auto& styles = m_model.measures.male ? MaleHair() : FemaleHair();
    const auto style =
        std::find_if(styles.begin(), styles.end(), [&](const HairStyle& s) { return s.name == name; });
    if (style == styles.end()) return {};

    Surface hair = style->make();
    hair.Transform(
        Matrix::Compose(m_model.measures.headMiddle, {}, Vector3::One() * m_model.measures.headScale));
    BindHair(hair, m_model.skeleton, m_model.measures);

    // Hats replace the upper part. The lower part stays visible below them.
    auto [upper, lower] = SplitAtHat(m_model, hair);
    return {{Slot::Hair, "Hair", std::move(upper)}, {Slot::LowerHair, "Hair", std::move(lower)}};
}

/// Returns the head's meshes without hair and expressions, the face first.
std::vector<MeshPart> FigureMaker::BareHead() const {
    constexpr int NoExpressions = 0;
    std::vector<MeshPart> parts = FaceParts(NoExpressions);
    parts.push_back({"Skin", m_head.skull, {}, {}});
    return parts;
}

/// Adds nodes that mark the places of head and hands, and a place above the head.
void FigureMaker::AddAnchors(GltfFile& file) const {
    // Place the anchors where the joints are at the beginning of the first clip, in which the figure stands.
    Rig rig(m_model.measures, m_model.skeleton);
    rig.Pose(m_clips.front().poses.front());
    const Vector3 head = rig.JointPosition("head");
    file.AddNode("HeadAnchor", NoParent, head);
    file.AddNode("LeftHandAnchor", NoParent, rig.JointPosition("left_hand"));
    file.AddNode("RightHandAnchor", NoParent, rig.JointPosition("right_hand"));
    file.AddNode("EmojiAnchor", NoParent, head + Vector3{0, 0.50f, 0});
}

/// Adds all animation clips. `bones`: the node of each bone of the skeleton.
void FigureMaker::AddClips(GltfFile& file, const std::vector<int>& bones) const {
    for (const Clip& clip : m_clips) {
        std::vector<float> times;
        for (size_t i = 0; i < clip.poses.size(); ++i)
            times.push_back(clip.seconds * static_cast<float>(i) / static_cast<float>(clip.poses.size() - 1));

        std::vector<NodeMovement> movements;
        for (size_t bone = 0; bone < bones.size(); ++bone) {
            NodeMovement movement{bones[bone], {}, {}};
            bool isTurned = false;  // in any of the poses
            for (const Rig::State& pose : clip.poses) {
                movement.turns.push_back(pose.turns[bone]);
                // In a quaternion without rotation, `w` is 1 or -1.
                isTurned |= std::fabs(pose.turns[bone].w) < 0.999999f;
                const bool isHips = bone == 0;
                if (isHips) movement.positions.push_back(pose.hips);
            }
            // Leave out bones that the clip never rotates.
            if (isTurned) movements.push_back(std::move(movement));
        }
        file.AddClip(clip.name, times, movements);
    }
}

/// Adds a node for each bone, below the node `body`. Returns the nodes in the order of the skeleton's bones.
std::vector<int> FigureMaker::AddBones(GltfFile& file, int body) const {
    std::vector<int> bones;
    for (const Bone& bone : m_model.skeleton.bones) {
        const bool isRoot = bone.parent < 0;
        const int parentNode = isRoot ? body : bones[bone.parent];
        const Vector3 parentPosition = isRoot ? Vector3{} : m_model.skeleton.bones[bone.parent].position;
        bones.push_back(file.AddNode(bone.name, parentNode, bone.position - parentPosition));
    }
    return bones;
}

/// Adds a mesh, and the node that shows it below the node `parent`. `body` is the root of the bones. `nodeOf`
/// returns the node of a bone of the skeleton, and may add this node first.
void FigureMaker::AddSkinnedMesh(GltfFile& file, Slot slot, std::vector<MeshPart> parts, int body, int parent,
                                 const std::function<int(int)>& nodeOf) const {
    // List only the bones that move the mesh.
    std::vector<Surface*> surfaces;
    for (MeshPart& part : parts) surfaces.push_back(&part.surface);
    std::vector<int> nodes;
    std::vector<Vector3> joints;
    for (const int bone : RemoveUnusedBones(surfaces)) {
        nodes.push_back(nodeOf(bone));
        joints.push_back(m_model.skeleton.bones[bone].position);
    }
    const int skin = file.AddSkin(nodes, joints, body);

    std::vector<std::string> expressions;
    for (size_t i = 0; i < parts.front().positionOffsets.size(); ++i)
        expressions.push_back(ExpressionName(static_cast<int>(i)));
    const int mesh = file.AddMesh(SlotName(slot), parts, expressions);

    file.AddNode(SlotName(slot), parent, {}, mesh, skin);
}

/// Makes the model of a body: bones, clips, head and hands. Clothes and hair have models of their own.
GltfFile FigureMaker::MakeBody(const MaterialNames& materials) const {
    GltfFile file;
    const int body = file.AddNode("Body", NoParent, {});
    const std::vector<int> bones = AddBones(file, body);
    const auto nodeOf = [&](int bone) { return bones[bone]; };
    // The client hides what is below these two nodes from users who look out of the figure's head.
    const int head = file.AddNode("HeadObject", body, {});
    file.AddNode("HairObject", body, {});

    // The face, with its expressions.
    std::vector<MeshPart> face = FaceParts(ExpressionCount);
    for (MeshPart& part : face) part.material = materials(part.material == "Skin" ? "Face" : part.material);
    AddSkinnedMesh(file, Slot::Face, std::move(face), body, head, nodeOf);

    // The rest of the head, and the skin that shows in open collars.
    std::vector<MeshPart> skull{{materials("Face"), m_head.skull, {}, {}}};
    for (const Piece& piece : Clothes("neckline"))
        AddByMaterial(skull, materials(piece.material), piece.surface);
    SmoothNeck(skull.front().surface, m_model);
    AddSkinnedMesh(file, Slot::Head, std::move(skull), body, head, nodeOf);

    for (const Piece& hand : Clothes("hands"))
        AddSkinnedMesh(file, hand.slot, {{materials(hand.material), hand.surface, {}, {}}}, body, body,
                       nodeOf);

    AddAnchors(file);
    AddClips(file, bones);
    return file;
}

/// Makes the model of something to wear: a mesh for each slot (part of the figure) that it covers, and the
/// bones that move the meshes, without their hierarchy.
GltfFile FigureMaker::MakeWearable(const std::vector<Piece>& pieces, const MaterialNames& materials) const {
    GltfFile file;
    const int body = file.AddNode("Body", NoParent, {});

    // Returns the node of a bone. Adds it when the first mesh needs it.
    std::map<int, int> nodes;  // by bone
    const auto nodeOf = [&](int bone) {
        const auto [entry, isNew] = nodes.try_emplace(bone);
        if (isNew) {
            const Bone& newBone = m_model.skeleton.bones[bone];
            entry->second = file.AddNode(newBone.name, body, newBone.position);
        }
        return entry->second;
    };

    for (int i = 0; i < SlotCount; ++i) {
        const auto slot = static_cast<Slot>(i);
        std::vector<MeshPart> parts;
        for (const Piece& piece : pieces) {
            if (piece.slot == slot) AddByMaterial(parts, materials(piece.material), piece.surface);
        }
        if (parts.empty()) continue;

        // Tops need a disc that closes their collar.
        if (slot == Slot::Body) parts.front().surface.Append(CollarDisc(m_model));
        AddSkinnedMesh(file, slot, std::move(parts), body, body, nodeOf);
    }
    return file;
}

}  // namespace content
