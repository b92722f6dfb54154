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
    // The file's header has 12 bytes. Then come the size and the type of the first chunk, 4 bytes each.
    char start[20];
    if (!file.read(start, sizeof start) || std::memcmp(start, "glTF", 4) != 0) return {};
    uint32_t size = 0;
    std::memcpy(&size, start + 12, sizeof size);

    constexpr uint32_t LargestSize = 16 << 20;
    if (size > LargestSize) return {};
    std::string text(size, ' ');
    if (!file.read(text.data(), size)) return {};
    return Json::parse(text, /*callback=*/nullptr, /*allow_exceptions=*/false);
}

}  // namespace

ModelFile ModelFile::Read(const std::filesystem::path& file) {
    ModelFile model;
    const Json header = ReadHeader(file);
    if (!header.is_object()) return model;
    for (const Json& material : header.value("materials", Json::array()))
        model.materials.push_back(material.value("name", ""));

    const Json nodes = header.value("nodes", Json::array());
    // Adds a node as a bone, and then all nodes below it.
    const std::function<void(size_t, int)> addNode = [&](size_t number, int parent) {
        const Json& node = nodes.at(number);
        // Change the sign of x, because the x axis of glTF files points in the opposite direction. Subtract
        // from 0, so that 0 doesn't become -0.
        const auto place = node.value("translation", Vector{});
        model.bones.push_back({node.value("name", ""), parent, {0 - place[0], place[1], place[2]}});
        const int ownIndex = static_cast<int>(model.bones.size()) - 1;
        for (const Json& child : node.value("children", Json::array())) addNode(child, ownIndex);
    };
    constexpr int NoParent = -1;
    for (const Json& scene : header.value("scenes", Json::array())) {
        for (const Json& root : scene.value("nodes", Json::array())) addNode(root, NoParent);
    }
    return model;
}

}  // namespace outside::looks
