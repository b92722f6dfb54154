#include "content/generators/Studio.h"

#include <algorithm>
#include <set>

#include "engine/device/Files.h"

namespace content {

using engine::JsonData;
using outside::looks::ModelFile;
using outside::looks::Person;

namespace {

std::string BodyPath(bool isWoman) {
    return std::string("Models/Avatar/") + (isWoman ? "Female" : "Male") + ".glb";
}

Vector3 ToVector(const outside::looks::Vector& v) {
    return {static_cast<float>(v[0]), static_cast<float>(v[1]), static_cast<float>(v[2])};
}

/// Returns the material of the top that the person wears. The models of jackets include the visible part of
/// the shirt under them, which should look like that top.
std::string ShirtMaterial(const Person& person) {
    std::string material = "Shirt";
    for (const Person::Item& item : person.items) {
        const bool isTop = item.part == outside::looks::Top;
        if (isTop) material = "Wear_" + item.model.substr(2);  // without "f_" or "m_"
    }
    return material;
}

/// Returns where a vertex is in a pose: the weighted average of the positions to which its bones move it.
/// `bound`: the vertex's bones and their weights; `bones`: the mesh's bones at rest; `matrices`: the same
/// bones in the pose.
Vector3 MovePosition(Vector3 position, const BoneWeights& bound, const std::vector<GltfModel::Bone>& bones,
                     const std::vector<const Matrix*>& matrices) {
    Vector3 moved;
    for (size_t i = 0; i < bound.bones.size(); ++i) {
        if (bound.weights[i] <= 0) continue;
        const uint16_t bone = bound.bones[i];
        moved += matrices[bone]->TransformPoint(position - bones[bone].position) * bound.weights[i];
    }
    return moved;
}

/// Returns a vertex's normal, or its offset in a blend shape, as the vertex's bones rotate it in a pose.
/// `matrices`: the mesh's bones in the pose.
Vector3 TurnDirection(Vector3 direction, const BoneWeights& bound,
                      const std::vector<const Matrix*>& matrices) {
    Vector3 turned;
    for (size_t i = 0; i < bound.bones.size(); ++i) {
        if (bound.weights[i] <= 0) continue;
        turned += matrices[bound.bones[i]]->TransformDirection(direction) * bound.weights[i];
    }
    return turned;
}

/// Moves the vertices and blend shapes of a mesh from the pose at rest to the pose `matrices`.
void PoseVertices(MeshPart& part, const std::vector<GltfModel::Bone>& bones,
                  const Studio::BoneMatrices& matrices) {
    std::vector<const Matrix*> placed;
    for (const GltfModel::Bone& bone : bones) placed.push_back(&matrices.at(bone.name));

    Surface& surface = part.surface;
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        const BoneWeights& bound = surface.weights[i];
        surface.positions[i] = MovePosition(surface.positions[i], bound, bones, placed);
        surface.normals[i] = Unit(TurnDirection(surface.normals[i], bound, placed));
        for (std::vector<Vector3>& offsets : part.positionOffsets) {
            const bool isMoved = offsets[i].SquaredLength() > 0;
            if (isMoved) offsets[i] = TurnDirection(offsets[i], bound, placed);
        }
    }

    // The blend shapes leave the normals as they are, so all offsets are 0.
    part.normalOffsets.assign(part.positionOffsets.size(), std::vector<Vector3>(surface.VertexCount()));
}

/// Replaces the numbers of the mesh's bones in the vertex weights by those of the body's bones.
void RenumberBones(Surface& surface, const std::vector<GltfModel::Bone>& bones,
                   const std::vector<ModelFile::Bone>& body) {
    std::vector<uint16_t> numbers;
    for (const GltfModel::Bone& bone : bones) {
        const auto known = std::ranges::find(body, bone.name, &ModelFile::Bone::name);
        numbers.push_back(static_cast<uint16_t>(known - body.begin()));
    }
    for (BoneWeights& bound : surface.weights) {
        for (uint16_t& bone : bound.bones) bone = numbers[bone];
    }
}

/// Paints a mesh in the person's own colour for its material, if there is one.
void Dye(MeshPart& part, const Person& person) {
    const auto dye = person.colours.find(part.material);
    if (dye == person.colours.end()) return;

    const unsigned long bytes = std::stoul(dye->second.substr(1), nullptr, 16);  // without "#"
    const auto channel = [&](int shift) { return static_cast<float>(bytes >> shift & 255) / 255; };
    for (Colour& colour : part.surface.colours)
        colour = {colour.r * channel(16), colour.g * channel(8), colour.b * channel(0), colour.a};

    // The vertex colours now include the person's own colour for this material. So use a white material
    // instead: a shiny one for eyes.
    part.material = part.material == "Iris" ? "Eyes" : "Smooth";
}

}  // namespace

Studio::Studio(std::string assets) : m_assets(std::move(assets)) {
    const JsonData models = JsonData::Parse(engine::files::Read(m_assets + "/ModelInfo.json"));
    for (const JsonData& model : models.Elements()) m_models[model.At("id").AsText()] = model;
    for (const bool isWoman : {false, true})
        m_bodies[isWoman] = ModelFile::Read(m_assets + "/" + BodyPath(isWoman));
}

// Returns the bones' matrices in `pose`, or at rest if `skeleton` and `pose` are null.
Studio::BoneMatrices Studio::PoseBones(const Person& person, const Skeleton* skeleton,
                                       const Rig::State* pose) const {
    std::vector<Matrix> all;  // in the order of the model's bones
    BoneMatrices named;
    for (const ModelFile::Bone& bone : BonesOf(person)) {
        // At rest, the bone is as in the model, unless the person has proportions of their own.
        const auto own = person.bones.find(bone.name);
        const bool hasOwn = own != person.bones.end();
        const Person::Bone resting = hasOwn ? own->second : Person::Bone{.place = bone.place};
        Vector3 position = ToVector(resting.place);
        Quaternion rotation = Quaternion::Euler(ToVector(resting.turn));

        // A pose rotates the bones further. It moves only the hips, which have no parent.
        const bool hasPose = skeleton != nullptr;
        if (hasPose) {
            const auto posed = std::ranges::find(skeleton->bones, bone.name, &Bone::name);
            if (posed != skeleton->bones.end()) {
                rotation = pose->turns[static_cast<size_t>(posed - skeleton->bones.begin())] * rotation;
                if (posed->parent < 0) position = pose->hips;
            }
        }

        const Matrix local = Matrix::Compose(position, rotation, ToVector(resting.size));
        all.push_back(bone.parent < 0 ? local : all[static_cast<size_t>(bone.parent)] * local);
        named.try_emplace(bone.name, all.back());
    }
    return named;
}

// Returns the slots (parts of the figure) that the person's items cover, and for each of them whether an item
// with normal priority is there.
std::map<std::string, bool> Studio::CoveredSlots(const Person& person) const {
    std::map<std::string, bool> covered;
    for (const Person::Item& item : person.items) {
        for (const JsonData& slot : m_models.at(item.model).At("partsList").Elements()) {
            bool& hasNormalPriority = covered[slot.At("name").AsText()];
            hasNormalPriority = hasNormalPriority || !slot.At("lowPriority").AsBool();
        }
    }
    return covered;
}

// Returns the meshes of the person's body and items that no other item hides.
std::vector<GltfModel::Mesh> Studio::VisibleMeshes(const Person& person) const {
    const std::string SlotPrefix = "NewStandard_";
    const std::map<std::string, bool> covered = CoveredSlots(person);
    std::vector<GltfModel::Mesh> visible;

    // The body shows only where no item covers it.
    for (GltfModel::Mesh& mesh : GltfModel::Read(m_assets + "/" + BodyPath(person.isWoman)).meshes) {
        const bool isCovered = covered.contains(SlotPrefix + mesh.name);
        if (!isCovered) visible.push_back(std::move(mesh));
    }

    // An item with low priority is hidden in the slots that an item with normal priority also takes, such as
    // a shirt under a jacket.
    for (const Person::Item& item : person.items) {
        const JsonData& model = m_models.at(item.model);
        std::set<std::string> lowPriority;
        for (const JsonData& slot : model.At("partsList").Elements()) {
            if (slot.At("lowPriority").AsBool()) lowPriority.insert(slot.At("name").AsText());
        }
        const std::string path = m_assets + "/" + model.At("addressablePath").AsText();
        for (GltfModel::Mesh& mesh : GltfModel::Read(path).meshes) {
            const std::string slot = SlotPrefix + mesh.name;
            const bool isHidden = lowPriority.contains(slot) && covered.at(slot);
            if (!isHidden) visible.push_back(std::move(mesh));
        }
    }
    return visible;
}

std::vector<MeshPart> Studio::MakeMeshes(const Person& person, const BoneMatrices& matrices) const {
    const std::string shirt = ShirtMaterial(person);
    std::vector<MeshPart> parts;
    for (GltfModel::Mesh& mesh : VisibleMeshes(person)) {
        for (MeshPart& part : mesh.parts) {
            if (part.material == "Shirt") part.material = shirt;
            PoseVertices(part, mesh.bones, matrices);
            RenumberBones(part.surface, mesh.bones, BonesOf(person));
            Dye(part, person);
            parts.push_back(std::move(part));
        }
    }
    return parts;
}

}  // namespace content
