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

/// Returns a disc that closes the collar below the neck. Users see it when they look down at their own body,
/// because their own head isn't drawn.
Surface CollarDisc(const Model& model) {
    Surface lining = Lathe({{0.084f, 0}, {0.060f, 0.012f}, {0, 0.016f}}, 12);
    lining.Transform(Matrix::Compose({0, model.measures.neck - 0.055f, -0.020f}, {}, {1, 1, 0.62f}));
    lining.Paint({0.42f, 0.42f, 0.44f, 0.4f});
    BindTo(lining, model.skeleton.Find("chest"));
    return lining;
}

/// Smooths the normals between head and chest, so that no edge shows in open collars.
void SmoothNeck(Surface& skin, const Model& model) {
    const Field whole = SmoothUnion(0.035f, {model.body.torso, model.body.neck});
    const float height = model.measures.neck;
    for (size_t i = 0; i < skin.VertexCount(); ++i) {
        const Vector3 position = skin.positions[i];
        const float share = SmoothStep(height + 0.060f, height + 0.025f, position.y);
        if (share > 0)
            skin.normals[i] = Unit(Lerp(skin.normals[i], NormalAt(whole, position, 0.004f), share));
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

/// Returns a part of the face with its first `count` expressions as blend shapes.
MeshPart WithExpressions(const Model& model, std::string material, const Surface& surface, FaceMatter matter,
                         int count) {
    const BodyMeasures& bodyMeasures = model.measures;
    MeshPart part{std::move(material), surface, {}, {}};
    const std::vector<Vector3> atRest = surface.SmoothNormals();
    part.positionOffsets.resize(count);
    part.normalOffsets.resize(count);
    for (int expression = 0; expression < count; ++expression) {
        Surface moved = surface;
        for (Vector3& position : moved.positions) {
            const Vector3 inHead = (position - bodyMeasures.headMiddle) / bodyMeasures.headScale;
            const bool lower =
                matter == FaceMatter::UpperTeeth && inHead.y < TeethLine(bodyMeasures.head, inHead.x);
            position = bodyMeasures.FromHead(ApplyExpression(
                bodyMeasures.head, expression, lower ? FaceMatter::LowerTeeth : matter, inHead));
        }
        const std::vector<Vector3> now = moved.SmoothNormals();
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            const Vector3 way = moved.positions[i] - surface.positions[i];
            // Replace invisibly small movements by 0: the import leaves out vertices that don't move.
            const bool still = way.SquaredLength() < 1e-10f;
            part.positionOffsets[expression].push_back(still ? Vector3{} : way);
            part.normalOffsets[expression].push_back(still ? Vector3{} : now[i] - atRest[i]);
        }
    }
    return part;
}

}  // namespace

FigureMaker::FigureMaker(bool male)
    : m_model(male ? MaleMeasures() : FemaleMeasures()),
      m_clips(MakeClips(m_model.measures, m_model.skeleton)) {
    const std::vector<ClothingItem> wardrobe = Wardrobe(m_model);
    std::vector<std::pair<std::string, const Garment*>> work;
    for (const ClothingItem& item : wardrobe) {
        for (const Garment& garment : item.garments) work.emplace_back(item.name, &garment);
    }
    std::vector<std::vector<Piece>> made(work.size() + 1);
    ParallelFor(static_cast<int>(work.size()) + 1, [&](int i) {
        if (i == 0)
            MakeHead();
        else
            made[i] = MakePieces(m_model, *work[i - 1].second);
    });
    for (size_t i = 0; i < work.size(); ++i) {
        auto& pieces = m_wardrobe[work[i].first];
        std::move(made[i + 1].begin(), made[i + 1].end(), std::back_inserter(pieces));
    }
}

void FigureMaker::MakeHead() {
    const BodyMeasures& bodyMeasures = m_model.measures;
    m_head = content::MakeHead(bodyMeasures.head);
    const Matrix place =
        Matrix::Compose(bodyMeasures.headMiddle, {}, Vector3::One() * bodyMeasures.headScale);
    for (Surface* surface : {&m_head.face, &m_head.lips, &m_head.skull, &m_head.eyes, &m_head.irises,
                             &m_head.lashes, &m_head.brows, &m_head.teeth})
        surface->Transform(place);
    for (Surface* surface : {&m_head.face, &m_head.lips, &m_head.skull, &m_head.lashes, &m_head.brows})
        BindHead(*surface, m_model.skeleton, bodyMeasures);
    for (Surface* surface : {&m_head.eyes, &m_head.irises}) BindEyes(*surface, m_model.skeleton);
    BindTo(m_head.teeth, m_model.skeleton.Find("whole_mouth"));
}

std::vector<MeshPart> FigureMaker::FaceParts(int count) const {
    const auto part = [&](const std::string& material, const Surface& surface, FaceMatter matter) {
        MeshPart result = WithExpressions(m_model, material, surface, matter, count);
        result.surface.coordinates.clear();
        return result;
    };
    MeshPart eyes = part("Eyes", m_head.eyes, FaceMatter::Eyeball);
    // Lashes and teeth have the same material as the eyes, so add them to the same mesh part, together with
    // their blend shapes.
    for (const MeshPart& more :
         {part("", m_head.lashes, FaceMatter::Skin), part("", m_head.teeth, FaceMatter::UpperTeeth)}) {
        eyes.surface.Append(more.surface);
        for (int i = 0; i < count; ++i) {
            eyes.positionOffsets[i].insert(eyes.positionOffsets[i].end(), more.positionOffsets[i].begin(),
                                           more.positionOffsets[i].end());
            eyes.normalOffsets[i].insert(eyes.normalOffsets[i].end(), more.normalOffsets[i].begin(),
                                         more.normalOffsets[i].end());
        }
    }
    return {part("Skin", m_head.face, FaceMatter::Skin), part("Lips", m_head.lips, FaceMatter::Skin),
            part("Brows", m_head.brows, FaceMatter::Skin), std::move(eyes),
            part("Iris", m_head.irises, FaceMatter::Eyeball)};
}

std::vector<Piece> FigureMaker::Clothes(const std::string& name) const {
    const auto found = m_wardrobe.find(name);
    return found == m_wardrobe.end() ? std::vector<Piece>() : found->second;
}

std::vector<Piece> FigureMaker::Hair(const std::string& name) const {
    const auto& styles = m_model.measures.male ? MaleHair() : FemaleHair();
    const auto style =
        std::find_if(styles.begin(), styles.end(), [&](const HairStyle& s) { return s.name == name; });
    if (style == styles.end()) return {};
    Surface hair = style->make();
    hair.Transform(
        Matrix::Compose(m_model.measures.headMiddle, {}, Vector3::One() * m_model.measures.headScale));
    BindHair(hair, m_model.skeleton, m_model.measures);
    auto [above, below] = SplitAtHat(m_model, hair);
    return {{Slot::Hair, "Hair", std::move(above)}, {Slot::LowerHair, "Hair", std::move(below)}};
}

std::vector<MeshPart> FigureMaker::BareHead() const {
    std::vector<MeshPart> parts = FaceParts(0);
    parts.push_back({"Skin", m_head.skull, {}, {}});
    return parts;
}

void FigureMaker::AddAnchors(GltfFile& file) const {
    Rig rig(m_model.measures, m_model.skeleton);
    rig.Pose(m_clips.front().poses.front());
    const Vector3 head = rig.JointPosition("head");
    file.AddNode("HeadAnchor", -1, head);
    file.AddNode("LeftHandAnchor", -1, rig.JointPosition("left_hand"));
    file.AddNode("RightHandAnchor", -1, rig.JointPosition("right_hand"));
    file.AddNode("EmojiAnchor", -1, head + Vector3{0, 0.50f, 0});
}

void FigureMaker::AddClips(GltfFile& file, const std::vector<int>& bones) const {
    for (const Clip& clip : m_clips) {
        std::vector<float> times;
        for (size_t i = 0; i < clip.poses.size(); ++i)
            times.push_back(clip.seconds * static_cast<float>(i) / static_cast<float>(clip.poses.size() - 1));
        std::vector<NodeMovement> movements;
        for (size_t bone = 0; bone < bones.size(); ++bone) {
            NodeMovement movement{bones[bone], {}, {}};
            bool moves = false;
            for (const Rig::State& pose : clip.poses) {
                movement.turns.push_back(pose.turns[bone]);
                moves |= std::fabs(pose.turns[bone].w) < 0.999999f;
                if (bone == 0) movement.positions.push_back(pose.hips);
            }
            if (moves) movements.push_back(std::move(movement));
        }
        file.AddClip(clip.name, times, movements);
    }
}

std::vector<int> FigureMaker::AddBones(GltfFile& file, int body) const {
    std::vector<int> bones;
    for (const Bone& bone : m_model.skeleton.bones) {
        const Vector3 parent = bone.parent < 0 ? Vector3{} : m_model.skeleton.bones[bone.parent].position;
        bones.push_back(
            file.AddNode(bone.name, bone.parent < 0 ? body : bones[bone.parent], bone.position - parent));
    }
    return bones;
}

void FigureMaker::AddSkinnedMesh(GltfFile& file, Slot slot, std::vector<MeshPart> parts, int body, int parent,
                                 const std::function<int(int)>& nodeOf) const {
    std::vector<Surface*> surfaces;
    for (MeshPart& part : parts) surfaces.push_back(&part.surface);
    std::vector<int> nodes;
    std::vector<Vector3> places;
    for (const int bone : RemoveUnusedBones(surfaces)) {
        nodes.push_back(nodeOf(bone));
        places.push_back(m_model.skeleton.bones[bone].position);
    }
    std::vector<std::string> expressions;
    for (size_t i = 0; i < parts.front().positionOffsets.size(); ++i)
        expressions.push_back(ExpressionName(static_cast<int>(i)));
    const int skin = file.AddSkin(nodes, places, body);
    file.AddNode(SlotName(slot), parent, {}, file.AddMesh(SlotName(slot), parts, expressions), skin);
}

GltfFile FigureMaker::MakeBody(const MaterialNames& materials) const {
    GltfFile file;
    const int body = file.AddNode("Body", -1, {});
    const std::vector<int> bones = AddBones(file, body);
    const auto nodeOf = [&](int bone) { return bones[bone]; };
    const int head = file.AddNode("HeadObject", body, {});
    file.AddNode("HairObject", body, {});

    std::vector<MeshPart> face = FaceParts(ExpressionCount);
    for (MeshPart& part : face) part.material = materials(part.material == "Skin" ? "Face" : part.material);
    AddSkinnedMesh(file, Slot::Face, std::move(face), body, head, nodeOf);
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

GltfFile FigureMaker::MakeWearable(const std::vector<Piece>& pieces, const MaterialNames& materials) const {
    GltfFile file;
    const int body = file.AddNode("Body", -1, {});
    std::map<int, int> bones;
    const auto nodeOf = [&](int bone) {
        const auto [place, isNew] = bones.try_emplace(bone);
        const Bone& known = m_model.skeleton.bones[bone];
        if (isNew) place->second = file.AddNode(known.name, body, known.position);
        return place->second;
    };
    for (int i = 0; i < SlotCount; ++i) {
        const auto slot = static_cast<Slot>(i);
        std::vector<MeshPart> parts;
        for (const Piece& piece : pieces) {
            if (piece.slot == slot) AddByMaterial(parts, materials(piece.material), piece.surface);
        }
        if (parts.empty()) continue;
        if (slot == Slot::Body) parts.front().surface.Append(CollarDisc(m_model));
        AddSkinnedMesh(file, slot, std::move(parts), body, body, nodeOf);
    }
    return file;
}

}  // namespace content
