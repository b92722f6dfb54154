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

}  // namespace

Studio::Studio(std::string assets) : m_assets(std::move(assets)) {
    const JsonData models = JsonData::Parse(engine::files::Read(m_assets + "/ModelInfo.json"));
    for (const JsonData& model : models.Elements()) m_models[model.At("id").AsText()] = model;
    for (const bool isWoman : {false, true})
        m_bodies[isWoman] = ModelFile::Read(m_assets + "/" + BodyPath(isWoman));
}

Studio::BoneMatrices Studio::PoseBones(const Person& person, const Skeleton* skeleton,
                                       const Rig::State* pose) const {
    std::vector<Matrix> all;
    BoneMatrices named;
    for (const ModelFile::Bone& bone : BonesOf(person)) {
        const auto own = person.bones.find(bone.name);
        const Person::Bone stand =
            own == person.bones.end() ? Person::Bone{.place = bone.place} : own->second;
        Vector3 position = ToVector(stand.place);
        Quaternion rotation = Quaternion::Euler(ToVector(stand.turn));
        if (skeleton) {
            const auto known = std::ranges::find(skeleton->bones, bone.name, &Bone::name);
            if (known != skeleton->bones.end()) {
                rotation = pose->turns[static_cast<size_t>(known - skeleton->bones.begin())] * rotation;
                if (known->parent < 0) position = pose->hips;
            }
        }
        const Matrix local = Matrix::Compose(position, rotation, ToVector(stand.size));
        all.push_back(bone.parent < 0 ? local : all[static_cast<size_t>(bone.parent)] * local);
        named.try_emplace(bone.name, all.back());
    }
    return named;
}

std::vector<MeshPart> Studio::MakeMeshes(const Person& person, const BoneMatrices& matrices) const {
    std::vector<MeshPart> parts;
    // The models of jackets include the visible part of the shirt under them. Give this part the material of
    // the top that the person wears.
    std::string shirt = "Shirt";
    for (const Person::Item& item : person.items) {
        if (item.part == outside::looks::Top) shirt = "Wear_" + item.model.substr(2);
    }
    const auto add = [&](const std::string& path, auto&& shows) {
        for (GltfModel::Mesh& mesh : GltfModel::Read(m_assets + "/" + path).meshes) {
            if (!shows(mesh.name)) continue;
            for (MeshPart& part : mesh.parts) {
                if (part.material == "Shirt") part.material = shirt;
                parts.push_back(PoseAndDye(std::move(part), mesh, matrices, person));
            }
        }
    };
    // `held`: the slots (parts of the figure) that the person's items cover. The body's own meshes are hidden
    // there. The value is true if one of the items in the slot has normal priority: it then hides those of
    // low priority.
    std::map<std::string, bool> held;
    for (const Person::Item& item : person.items) {
        for (const JsonData& slot : m_models.at(item.model).At("partsList").Elements()) {
            bool& strong = held[slot.At("name").AsText()];
            strong = strong || !slot.At("lowPriority").AsBool();
        }
    }
    const std::string Slot = "NewStandard_";
    add(BodyPath(person.isWoman), [&](const std::string& mesh) { return !held.contains(Slot + mesh); });
    for (const Person::Item& item : person.items) {
        const JsonData& model = m_models.at(item.model);
        std::set<std::string> weak;
        for (const JsonData& slot : model.At("partsList").Elements()) {
            if (slot.At("lowPriority").AsBool()) weak.insert(slot.At("name").AsText());
        }
        add(model.At("addressablePath").AsText(),
            [&](const std::string& mesh) { return !weak.contains(Slot + mesh) || !held.at(Slot + mesh); });
    }
    return parts;
}

MeshPart Studio::PoseAndDye(MeshPart part, const GltfModel::Mesh& mesh, const BoneMatrices& matrices,
                            const Person& person) const {
    Surface& surface = part.surface;
    std::vector<const Matrix*> placed;
    std::vector<uint16_t> numbers;
    const std::vector<ModelFile::Bone>& body = BonesOf(person);
    for (const GltfModel::Bone& bone : mesh.bones) {
        placed.push_back(&matrices.at(bone.name));
        numbers.push_back(
            static_cast<uint16_t>(std::ranges::find(body, bone.name, &ModelFile::Bone::name) - body.begin()));
    }
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        BoneWeights& bound = surface.weights[i];
        const auto sum = [&](auto&& of) {
            Vector3 all;
            for (size_t j = 0; j < bound.bones.size(); ++j) {
                if (bound.weights[j] <= 0) continue;
                all += of(*placed[bound.bones[j]], mesh.bones[bound.bones[j]]) * bound.weights[j];
            }
            return all;
        };
        const auto turned = [&](Vector3 way) {
            return sum([&](const Matrix& m, const GltfModel::Bone&) { return m.TransformDirection(way); });
        };
        const Vector3 position = surface.positions[i];
        surface.positions[i] = sum([&](const Matrix& m, const GltfModel::Bone& bone) {
            return m.TransformPoint(position - bone.position);
        });
        surface.normals[i] = Unit(turned(surface.normals[i]));
        for (std::vector<Vector3>& moves : part.positionOffsets) {
            if (moves[i].SquaredLength() > 0) moves[i] = turned(moves[i]);
        }
        for (uint16_t& bone : bound.bones) bone = numbers[bone];
    }
    part.normalOffsets.assign(part.positionOffsets.size(), std::vector<Vector3>(surface.VertexCount()));
    const auto dye = person.colours.find(part.material);
    if (dye != person.colours.end()) {
        const unsigned long bytes = std::stoul(dye->second.substr(1), nullptr, 16);
        const auto share = [&](int shift) { return static_cast<float>(bytes >> shift & 255) / 255; };
        for (Colour& colour : surface.colours)
            colour = {colour.r * share(16), colour.g * share(8), colour.b * share(0), colour.a};
        // The vertex colours now include the person's own colour for this material. So use a white material
        // instead: a shiny one for eyes.
        part.material = part.material == "Iris" ? "Eyes" : "Smooth";
    }
    return part;
}

}  // namespace content
