#include "content/generators/Studio.h"

#include <algorithm>
#include <set>

#include "engine/device/Files.h"

namespace content {

using engine::JsonData;
using outside::looks::ModelFile;
using outside::looks::Person;

namespace {

std::string BodyOf(bool isWoman) {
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
        m_bodies[isWoman] = ModelFile::Read(m_assets + "/" + BodyOf(isWoman));
}

Studio::Stand Studio::Pose(const Person& person, const Skeleton* skeleton, const Rig::State* pose) const {
    std::vector<Matrix> all;
    Stand named;
    for (const ModelFile::Bone& bone : BonesOf(person)) {
        const auto own = person.bones.find(bone.name);
        const Person::Bone stand =
            own == person.bones.end() ? Person::Bone{.place = bone.place} : own->second;
        Vector3 place = ToVector(stand.place);
        Quaternion turn = Quaternion::Euler(ToVector(stand.turn));
        if (skeleton) {
            const auto known = std::ranges::find(skeleton->bones, bone.name, &Bone::name);
            if (known != skeleton->bones.end()) {
                turn = pose->turns[static_cast<size_t>(known - skeleton->bones.begin())] * turn;
                if (known->parent < 0) place = pose->hips;
            }
        }
        const Matrix local = Matrix::Place(place, turn, ToVector(stand.size));
        all.push_back(bone.parent < 0 ? local : all[static_cast<size_t>(bone.parent)] * local);
        named.try_emplace(bone.name, all.back());
    }
    return named;
}

std::vector<MeshPart> Studio::Dress(const Person& person, const Stand& stand) const {
    std::vector<MeshPart> parts;
    // What shows of it below a jacket.
    std::string shirt = "Shirt";
    for (const Person::Item& item : person.items) {
        if (item.part == outside::looks::Top) shirt = "Wear_" + item.model.substr(2);
    }
    const auto add = [&](const std::string& path, auto&& shows) {
        for (GltfModel::Mesh& mesh : GltfModel::Read(m_assets + "/" + path).meshes) {
            if (!shows(mesh.name)) continue;
            for (MeshPart& part : mesh.parts) {
                if (part.material == "Shirt") part.material = shirt;
                parts.push_back(Shape(std::move(part), mesh, stand, person));
            }
        }
    };
    // Each slot is held by what is worn on top; skin shows where there is nothing.
    std::map<std::string, bool> held;
    for (const Person::Item& item : person.items) {
        for (const JsonData& slot : m_models.at(item.model).At("partsList").Elements()) {
            bool& strong = held[slot.At("name").AsText()];
            strong = strong || !slot.At("lowPriority").AsBool();
        }
    }
    const std::string Slot = "NewStandard_";
    add(BodyOf(person.isWoman), [&](const std::string& mesh) { return !held.contains(Slot + mesh); });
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

MeshPart Studio::Shape(MeshPart part, const GltfModel::Mesh& mesh, const Stand& stand,
                       const Person& person) const {
    Surface& surface = part.surface;
    std::vector<const Matrix*> placed;
    std::vector<uint16_t> numbers;
    const std::vector<ModelFile::Bone>& body = BonesOf(person);
    for (const GltfModel::Bone& bone : mesh.bones) {
        placed.push_back(&stand.at(bone.name));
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
            return sum([&](const Matrix& m, const GltfModel::Bone&) { return m.Direction(way); });
        };
        const Vector3 place = surface.positions[i];
        surface.positions[i] =
            sum([&](const Matrix& m, const GltfModel::Bone& bone) { return m.Point(place - bone.place); });
        surface.normals[i] = Unit(turned(surface.normals[i]));
        for (std::vector<Vector3>& moves : part.moves) {
            if (moves[i].SquaredLength() > 0) moves[i] = turned(moves[i]);
        }
        for (uint16_t& bone : bound.bones) bone = numbers[bone];
    }
    part.normalMoves.assign(part.moves.size(), std::vector<Vector3>(surface.VertexCount()));
    const auto dye = person.colours.find(part.material);
    if (dye != person.colours.end()) {
        const unsigned long bytes = std::stoul(dye->second.substr(1), nullptr, 16);
        const auto share = [&](int shift) { return static_cast<float>(bytes >> shift & 255) / 255; };
        for (Colour& colour : surface.colours)
            colour = {colour.r * share(16), colour.g * share(8), colour.b * share(0), colour.a};
        // Both are white; eyes shine.
        part.material = part.material == "Iris" ? "Eyes" : "Smooth";
    }
    return part;
}

}  // namespace content
