#include "outside/looks/Models.h"

#include <cstdint>
#include <cstring>
#include <fstream>
#include <functional>
#include <nlohmann/json.hpp>

namespace outside::looks {

namespace {

using Json = nlohmann::ordered_json;

/// Returns the first chunk of a binary glTF file, which is JSON. The meshes are in later chunks.
Json ReadHeader(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    char start[20];
    uint32_t size = 0;
    constexpr uint32_t Most = 16 << 20;
    if (!file.read(start, sizeof start) || std::memcmp(start, "glTF", 4) != 0) return {};
    std::memcpy(&size, start + 12, sizeof size);
    if (size > Most) return {};
    std::string text(size, ' ');
    if (!file.read(text.data(), size)) return {};
    return Json::parse(text, nullptr, false);
}

}  // namespace

ModelFile ModelFile::Read(const std::filesystem::path& file) {
    ModelFile model;
    const Json header = ReadHeader(file);
    if (!header.is_object()) return model;
    for (const Json& material : header.value("materials", Json::array()))
        model.materials.push_back(material.value("name", ""));

    const Json nodes = header.value("nodes", Json::array());
    const std::function<void(size_t, int)> add = [&](size_t number, int parent) {
        const Json& node = nodes.at(number);
        // Negate x, because the x axis of glTF files points in the opposite direction.
        const auto place = node.value("translation", Vector{});
        model.bones.push_back({node.value("name", ""), parent, {0 - place[0], place[1], place[2]}});
        const int own = static_cast<int>(model.bones.size()) - 1;
        for (const Json& child : node.value("children", Json::array())) add(child, own);
    };
    for (const Json& scene : header.value("scenes", Json::array())) {
        for (const Json& root : scene.value("nodes", Json::array())) add(root, -1);
    }
    return model;
}

}  // namespace outside::looks
