#include "content/generators/figure/Figure.h"

#include <algorithm>
#include <cmath>

#include "content/generators/figure/Expressions.h"
#include "content/generators/figure/Hair.h"
#include "content/generators/shape/Parallel.h"
#include "content/generators/shape/Solids.h"

namespace content {

namespace {

std::string MaterialOf(const Person& person, const std::string& role) {
    if (role == "Skin") return "Skin" + person.skin;
    if (role == "Hair") return "Hair" + person.hairColour;
    if (role == "Top") return "Cloth" + person.topColour;
    if (role == "Bottom") return "Cloth" + person.bottomColour;
    if (role == "Shoes") return "Shoe" + person.shoeColour;
    return role;
}

/// How much a place above the collar moves with the neck, not with the head.
float OnNeck(Vector3 inHead) {
    return Step(-0.075f, -0.125f, inHead.y + 0.6f * std::max(inHead.z + 0.01f, 0.0f));
}

/// Face, skull and neck by one rule, so that no gap opens where they meet. The bones of the face are for
/// those who shape it: each moves the skin around it, head and neck carry the rest.
void BindHead(Surface& surface, const Model& model) {
    struct Influence {
        const char* bone;
        float reach, strength;
    };
    constexpr Influence Influences[] = {{"left_eye", 0.030f, 0.9f},
                                        {"right_eye", 0.030f, 0.9f},
                                        {"left_brow", 0.026f, 0.8f},
                                        {"right_brow", 0.026f, 0.8f},
                                        {"left_cheek", 0.036f, 0.7f},
                                        {"right_cheek", 0.036f, 0.7f},
                                        {"nose", 0.024f, 0.9f},
                                        {"mouth", 0.032f, 0.9f},
                                        {"chin", 0.036f, 0.8f},
                                        {"left_jaw_corner", 0.040f, 0.7f},
                                        {"right_jaw_corner", 0.040f, 0.7f},
                                        {"left_ear", 0.036f, 0.9f},
                                        {"right_ear", 0.036f, 0.9f}};
    const Skeleton& skeleton = model.skeleton;
    const Build& build = model.build;
    const auto head = static_cast<uint16_t>(skeleton.Find("head")),
               neck = static_cast<uint16_t>(skeleton.Find("neck"));
    surface.weights.clear();
    for (const Vector3& place : surface.positions) {
        std::vector<std::pair<float, uint16_t>> found;
        for (const Influence& influence : Influences) {
            const int bone = skeleton.Find(influence.bone);
            const float weight = influence.strength * Bump(Distance(place, skeleton.bones[bone].place),
                                                           influence.reach * build.headScale);
            if (weight > 0) found.emplace_back(-weight, static_cast<uint16_t>(bone));
        }
        std::sort(found.begin(), found.end());
        found.resize(2);
        const float low = OnNeck((place - build.headMiddle) / build.headScale);
        const float sum = std::max(-found[0].first - found[1].first, 1.0f);
        BoneWeights bound{{found[0].second, found[1].second, head, neck}, {}};
        for (int i = 0; i < 2; ++i) bound.weights[i] = -found[i].first / sum * (1 - low);
        bound.weights[2] = std::max(1 - low - bound.weights[0] - bound.weights[1], 0.0f);
        bound.weights[3] = low;
        surface.weights.push_back(bound);
    }
}

void BindEyes(Surface& eyes, const Skeleton& skeleton) {
    eyes.weights.clear();
    for (const Vector3& place : eyes.positions) {
        BoneWeights bound;
        bound.bones[0] = static_cast<uint16_t>(skeleton.Find(place.x < 0 ? "left_eye" : "right_eye"));
        eyes.weights.push_back(bound);
    }
}

/// Closes the collar below the neck, for those who look down at their own body and don't see their head.
Surface Lining(const Model& model) {
    Surface lining = Lathe({{0.084f, 0}, {0.060f, 0.012f}, {0, 0.016f}}, 12);
    lining.Transform(Matrix::Place({0, model.build.neck - 0.055f, -0.020f}, {}, {1, 1, 0.62f}));
    lining.Paint({0.42f, 0.42f, 0.44f, 0.4f});
    BindTo(lining, model.skeleton.Find("chest"));
    return lining;
}

/// Triangles of the same material share a part.
void AddTo(std::vector<MeshPart>& parts, const std::string& material, const Surface& surface) {
    const auto same = std::find_if(parts.begin(), parts.end(),
                                   [&](const MeshPart& part) { return part.material == material; });
    if (same == parts.end())
        parts.push_back({material, surface, {}, {}});
    else
        same->surface.Append(surface);
}

/// A part of the face with its first `count` expressions, as movements of its vertices.
MeshPart WithExpressions(const Model& model, std::string material, const Surface& surface, FaceMatter matter,
                         int count) {
    const Build& build = model.build;
    MeshPart part{std::move(material), surface, {}, {}};
    const std::vector<Vector3> atRest = surface.SmoothNormals();
    part.moves.resize(count);
    part.normalMoves.resize(count);
    for (int expression = 0; expression < count; ++expression) {
        Surface moved = surface;
        for (Vector3& place : moved.positions) {
            const Vector3 inHead = (place - build.headMiddle) / build.headScale;
            const bool lower = matter == FaceMatter::UpperTeeth && inHead.y < -build.head.mouth - 0.0025f;
            place = build.InHead(
                Expression(build.head, expression, lower ? FaceMatter::LowerTeeth : matter, inHead));
        }
        const std::vector<Vector3> now = moved.SmoothNormals();
        for (size_t i = 0; i < surface.VertexCount(); ++i) {
            const Vector3 way = moved.positions[i] - surface.positions[i];
            // Nothing that is too small to see; the import leaves such vertices alone.
            const bool still = way.SquaredLength() < 1e-10f;
            part.moves[expression].push_back(still ? Vector3{} : way);
            part.normalMoves[expression].push_back(still ? Vector3{} : now[i] - atRest[i]);
        }
    }
    return part;
}

}  // namespace

FigureMaker::FigureMaker(bool male, std::vector<Wear> (*wardrobeOf)(const Model&))
    : m_model(male ? MaleBuild() : FemaleBuild()), m_clips(MakeClips(m_model.build, m_model.skeleton)) {
    const std::vector<Wear> wardrobe = wardrobeOf(m_model);
    std::vector<std::pair<std::string, const Garment*>> work;
    for (const Wear& wear : wardrobe) {
        for (const Garment& garment : wear.garments) work.emplace_back(wear.name, &garment);
    }
    std::vector<std::vector<Piece>> made(work.size() + 1);
    Parallel(static_cast<int>(work.size()) + 1, [&](int i) {
        if (i == 0)
            MakeHead();
        else
            made[i] = Tailor(m_model, *work[i - 1].second);
    });
    for (size_t i = 0; i < work.size(); ++i) {
        auto& pieces = m_wardrobe[work[i].first];
        std::move(made[i + 1].begin(), made[i + 1].end(), std::back_inserter(pieces));
    }
}

void FigureMaker::MakeHead() {
    const Build& build = m_model.build;
    m_head = content::MakeHead(build.head);
    const Matrix place = Matrix::Place(build.headMiddle, {}, Vector3::One() * build.headScale);
    for (Surface* surface :
         {&m_head.face, &m_head.skull, &m_head.eyes, &m_head.lashes, &m_head.brows, &m_head.teeth}) {
        surface->Transform(place);
    }
    for (Surface* surface : {&m_head.face, &m_head.skull, &m_head.lashes, &m_head.brows})
        BindHead(*surface, m_model);
    BindEyes(m_head.eyes, m_model.skeleton);
    BindTo(m_head.teeth, m_model.skeleton.Find("head"));
}

std::vector<MeshPart> FigureMaker::FaceParts(const Person& person) const {
    const int count = person.guest ? 0 : ExpressionCount;
    const auto part = [&](const std::string& material, const Surface& surface, FaceMatter matter) {
        MeshPart result = WithExpressions(m_model, material, surface, matter, count);
        result.surface.coordinates.clear();
        return result;
    };
    MeshPart eyes = part("Eyes", m_head.eyes, FaceMatter::Eyeball);
    // Lashes and teeth share the eyes' material, each with its own movements.
    for (const MeshPart& more :
         {part("", m_head.lashes, FaceMatter::Skin), part("", m_head.teeth, FaceMatter::UpperTeeth)}) {
        eyes.surface.Append(more.surface);
        for (int i = 0; i < count; ++i) {
            eyes.moves[i].insert(eyes.moves[i].end(), more.moves[i].begin(), more.moves[i].end());
            eyes.normalMoves[i].insert(eyes.normalMoves[i].end(), more.normalMoves[i].begin(),
                                       more.normalMoves[i].end());
        }
    }
    return {part(MaterialOf(person, "Skin"), m_head.face, FaceMatter::Skin),
            part(MaterialOf(person, "Hair"), m_head.brows, FaceMatter::Skin), std::move(eyes)};
}

std::vector<Piece> FigureMaker::Clothes(const std::string& name) const {
    const auto found = m_wardrobe.find(name);
    return found == m_wardrobe.end() ? std::vector<Piece>() : found->second;
}

std::vector<Piece> FigureMaker::Hair(const std::string& name) const {
    const auto& styles = m_model.build.male ? MaleHair() : FemaleHair();
    const auto style =
        std::find_if(styles.begin(), styles.end(), [&](const HairStyle& s) { return s.name == name; });
    if (style == styles.end()) return {};
    Surface hair = style->make();
    hair.Transform(Matrix::Place(m_model.build.headMiddle, {}, Vector3::One() * m_model.build.headScale));
    BindTo(hair, m_model.skeleton.Find("head"));
    return {{Slot::Hair, "Hair", std::move(hair)}};
}

std::vector<MeshPart> FigureMaker::PartsOf(const Person& person, Slot slot) const {
    if (slot == Slot::Face) return FaceParts(person);
    if (slot == Slot::Head) return {{MaterialOf(person, "Skin"), m_head.skull, {}, {}}};
    if (slot == Slot::Hair) {
        return {{MaterialOf(person, "Hair"), std::move(Hair(person.hair).front().surface), {}, {}}};
    }
    std::vector<MeshPart> parts;
    for (const std::string& wear :
         {person.top, person.bottom, std::string("sneakers"), std::string("hands")}) {
        for (const Piece& piece : m_wardrobe.at(wear)) {
            if (piece.slot != slot) continue;
            AddTo(parts, MaterialOf(person, piece.material), piece.surface);
        }
    }
    if (slot == Slot::Body && !person.guest) parts.front().surface.Append(Lining(m_model));
    return parts;
}

void FigureMaker::AddAnchors(GltfFile& file) const {
    Rig rig(m_model.build, m_model.skeleton);
    rig.Pose(m_clips.front().poses.front());
    const Vector3 head = rig.Place("head");
    file.AddNode("HeadAnchor", -1, head);
    file.AddNode("LeftHandAnchor", -1, rig.Place("left_hand"));
    file.AddNode("RightHandAnchor", -1, rig.Place("right_hand"));
    file.AddNode("EmojiAnchor", -1, head + Vector3{0, 0.50f, 0});
}

void FigureMaker::AddClips(const Person& person, GltfFile& file, const std::vector<int>& bones) const {
    // Loops begin elsewhere for each person, or a crowd would look around as one; but all of a person's in
    // the same phase, so that a walk can become a run within a step.
    size_t seed = 0;
    for (const char letter : person.name) seed = seed * 31 + static_cast<unsigned char>(letter);
    for (const Clip& clip : m_clips) {
        if (person.guest && clip.name != "sit_down_2") continue;
        const size_t last = clip.poses.size() - 1, first = clip.loops ? seed % 101 * last / 101 : 0;
        const auto poseAt = [&](size_t i) -> const Rig::State& {
            return clip.poses[clip.loops ? (first + i) % last : i];
        };
        std::vector<float> times;
        for (size_t i = 0; i <= last; ++i)
            times.push_back(clip.seconds * static_cast<float>(i) / static_cast<float>(last));
        std::vector<NodeMovement> movements;
        for (size_t bone = 0; bone < bones.size(); ++bone) {
            NodeMovement movement{bones[bone], {}, {}};
            bool moves = false;
            for (size_t i = 0; i <= last; ++i) {
                movement.turns.push_back(poseAt(i).turns[bone]);
                moves |= std::fabs(poseAt(i).turns[bone].w) < 0.999999f;
                if (bone == 0) movement.positions.push_back(poseAt(i).hips);
            }
            if (moves) movements.push_back(std::move(movement));
        }
        file.AddClip(clip.name, times, movements);
    }
}

std::vector<MeshPart> FigureMaker::Bust(const Person& person) const {
    std::vector<MeshPart> bust;
    for (const Slot slot : {Slot::Face, Slot::Head, Slot::Hair, Slot::Body, Slot::UpperArm}) {
        std::vector<MeshPart> parts = PartsOf(person, slot);
        std::move(parts.begin(), parts.end(), std::back_inserter(bust));
    }
    return bust;
}

std::vector<int> FigureMaker::AddBones(GltfFile& file, int body) const {
    std::vector<int> bones;
    for (const Bone& bone : m_model.skeleton.bones) {
        const Vector3 parent = bone.parent < 0 ? Vector3{} : m_model.skeleton.bones[bone.parent].place;
        bones.push_back(
            file.AddNode(bone.name, bone.parent < 0 ? body : bones[bone.parent], bone.place - parent));
    }
    return bones;
}

GltfFile FigureMaker::Make(const Person& person) const {
    GltfFile file;
    const int body = file.AddNode("Body", -1, {});
    const std::vector<int> bones = AddBones(file, body);
    std::vector<Vector3> places;
    for (const Bone& bone : m_model.skeleton.bones) places.push_back(bone.place);
    const int skin = file.AddSkin(bones, places, body);
    const int head = file.AddNode("HeadObject", body, {}), hair = file.AddNode("HairObject", body, {});
    std::vector<std::string> expressions;
    for (int i = 0; i < ExpressionCount && !person.guest; ++i) expressions.push_back(ExpressionName(i));
    for (int i = 0; i < SlotCount; ++i) {
        const auto slot = static_cast<Slot>(i);
        const std::vector<MeshPart> parts = PartsOf(person, slot);
        if (parts.empty()) continue;
        const int mesh = file.AddMesh(SlotName(slot), parts,
                                      slot == Slot::Face ? expressions : std::vector<std::string>{});
        const int parent = slot == Slot::Hair ? hair : slot == Slot::Face || slot == Slot::Head ? head : body;
        file.AddNode(SlotName(slot), parent, {}, mesh, skin);
    }
    AddAnchors(file);
    AddClips(person, file, bones);
    return file;
}

void FigureMaker::AddFitted(GltfFile& file, Slot slot, std::vector<MeshPart> parts, int body, int parent,
                            const std::function<int(int)>& nodeOf) const {
    std::vector<Surface*> surfaces;
    for (MeshPart& part : parts) surfaces.push_back(&part.surface);
    std::vector<int> nodes;
    std::vector<Vector3> places;
    for (const int bone : KeepBones(surfaces)) {
        nodes.push_back(nodeOf(bone));
        places.push_back(m_model.skeleton.bones[bone].place);
    }
    std::vector<std::string> expressions;
    for (size_t i = 0; i < parts.front().moves.size(); ++i)
        expressions.push_back(ExpressionName(static_cast<int>(i)));
    const int skin = file.AddSkin(nodes, places, body);
    file.AddNode(SlotName(slot), parent, {}, file.AddMesh(SlotName(slot), parts, expressions), skin);
}

GltfFile FigureMaker::MakeBody(const Naming& materials) const {
    GltfFile file;
    const int body = file.AddNode("Body", -1, {});
    const std::vector<int> bones = AddBones(file, body);
    const auto nodeOf = [&](int bone) { return bones[bone]; };
    const int head = file.AddNode("HeadObject", body, {});
    file.AddNode("HairObject", body, {});

    std::vector<MeshPart> face = FaceParts({});
    for (MeshPart& part : face) part.material = materials(part.material == "Skin" ? "Face" : part.material);
    AddFitted(file, Slot::Face, std::move(face), body, head, nodeOf);
    std::vector<MeshPart> skull{{materials("Face"), m_head.skull, {}, {}}};
    for (const Piece& piece : Clothes("neckline")) AddTo(skull, materials(piece.material), piece.surface);
    AddFitted(file, Slot::Head, std::move(skull), body, head, nodeOf);
    for (const Piece& hand : Clothes("hands"))
        AddFitted(file, hand.slot, {{materials(hand.material), hand.surface, {}, {}}}, body, body, nodeOf);
    AddAnchors(file);
    AddClips({}, file, bones);
    return file;
}

GltfFile FigureMaker::MakeWear(const std::vector<Piece>& pieces, const Naming& materials) const {
    GltfFile file;
    const int body = file.AddNode("Body", -1, {});
    std::map<int, int> bones;
    const auto nodeOf = [&](int bone) {
        const auto [place, isNew] = bones.try_emplace(bone);
        const Bone& known = m_model.skeleton.bones[bone];
        if (isNew) place->second = file.AddNode(known.name, body, known.place);
        return place->second;
    };
    for (int i = 0; i < AllSlotsCount; ++i) {
        const auto slot = static_cast<Slot>(i);
        std::vector<MeshPart> parts;
        for (const Piece& piece : pieces) {
            if (piece.slot == slot) AddTo(parts, materials(piece.material), piece.surface);
        }
        if (parts.empty()) continue;
        if (slot == Slot::Body) parts.front().surface.Append(Lining(m_model));
        AddFitted(file, slot, std::move(parts), body, body, nodeOf);
    }
    return file;
}

}  // namespace content
