#include "engine/render/model/Model.h"

#include <gmock/gmock.h>

#include <limits>
#include <random>

#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/render/Renderer.h"
#include "engine/render/Texture.h"
#include "engine/render/animation/Animator.h"
#include "engine/render/model/ModelData.h"
#include "engine/scene/Application.h"

using namespace engine;

namespace {

/// Makes the file of a small model: a triangle with two bones, "Hip" and "Knee", the blend shape "smile", a
/// texture of 3 x 2 pixels, and a clip of one second.
class SmallModel {
public:
    SmallModel() {
        const std::string picture = Texture(3, 2).EncodePng();
        const int view = Add(picture);
        const int places = Numbers("VEC3", {0, 0, 0, 1, 0, 0, 0, 1, 0});
        const int moves = Numbers("VEC3", {0, 0, 0, 0, 0, 2, 0, 0, 0});
        const int bones = Numbers("VEC4", {0, 1, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0});
        const int weights = Numbers("VEC4", {0.5f, 0.5f, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0});
        const int times = Numbers("SCALAR", {0, 1});
        const int ways = Numbers("VEC3", {0, 0, 0, 4, 0, 0});
        json["asset"]["version"] = "2.0";
        json["scenes"] = Parse(R"([{"nodes":[0]}])");
        json["nodes"] = Parse(R"([{"name":"Body","mesh":0,"skin":0,"children":[1,2]},
                                  {"name":"Hip","translation":[1,2,3]},{"name":"Knee"}])");
        json["skins"] = Parse(R"([{"joints":[1,2]}])");
        json["meshes"] = Parse(R"([{"extras":{"targetNames":["smile"]},"primitives":[{"material":0,
            "attributes":{"POSITION":#,"JOINTS_0":#,"WEIGHTS_0":#},"targets":[{"POSITION":#}]}]}])",
                               {places, bones, weights, moves});
        json["materials"] = Parse(R"([{"name":"Skin","pbrMetallicRoughness":{"baseColorFactor":[1,0,0,1],
                                       "baseColorTexture":{"index":0}}}])");
        json["textures"] = Parse(R"([{"source":0}])");
        json["images"] = Parse(R"([{"bufferView":#}])", {view});
        json["animations"] = Parse(R"([{"name":"step","samplers":[{"input":#,"output":#}],
            "channels":[{"sampler":0,"target":{"node":1,"path":"translation"}}]}])",
                                   {times, ways});
        json["buffers"] = Parse(R"([{"byteLength":#}])", {static_cast<int>(binary.size())});
    }

    std::string File() const { return File(json.Write()); }
    std::string File(std::string text) const {
        text.resize((text.size() + 3) / 4 * 4, ' ');
        const auto word = [](size_t number) {
            const auto small = static_cast<uint32_t>(number);
            return std::string(reinterpret_cast<const char*>(&small), 4);
        };
        const std::string chunks =
            word(text.size()) + "JSON" + text + word(binary.size()) + std::string("BIN\0", 4) + binary;
        return "glTF" + word(2) + word(12 + chunks.size()) + chunks;
    }

    JsonData json;
    std::string binary;

private:
    /// Parses a JSON text in which each "#" stands for the next one of `numbers`.
    static JsonData Parse(std::string text, std::initializer_list<int> numbers = {}) {
        for (const int number : numbers) text.replace(text.find('#'), 1, std::to_string(number));
        return JsonData::Parse(text);
    }

    int Add(std::string_view bytes) {
        JsonData view;
        view["buffer"] = 0;
        view["byteOffset"] = binary.size();
        view["byteLength"] = bytes.size();
        json["bufferViews"].Add(view);
        binary += bytes;
        binary.resize((binary.size() + 3) / 4 * 4);
        return static_cast<int>(json["bufferViews"].Count()) - 1;
    }
    int Numbers(const std::string& type, const std::vector<float>& numbers) {
        JsonData list;
        list["bufferView"] = Add({reinterpret_cast<const char*>(numbers.data()), numbers.size() * 4});
        list["componentType"] = 5126;
        list["count"] = numbers.size() / (type == "SCALAR" ? 1 : static_cast<size_t>(type.back() - '0'));
        list["type"] = type;
        json["accessors"].Add(list);
        return static_cast<int>(json["accessors"].Count()) - 1;
    }
};

}  // namespace

TEST(Model, BecomesObjectsWithMeshMaterialAndClip) {
    // The model is a red triangle with the bones "Hip" and "Knee", the blend shape "smile", a texture that is
    // 3 pixels wide, and a clip of one second.
    Application app;
    const Asset<Template> model = model::Build(*model::Read(SmallModel().File()), "Models/Small.glb");
    SceneObject& root = model->Root();
    EXPECT_EQ(root.Name(), "Small");
    ASSERT_EQ(root.ChildCount(), 1u);

    SceneObject& body = root.Child(0);
    EXPECT_EQ(body.Find("Hip")->Transform().LocalPosition(), Vector3(-1, 2, 3))
        << "x is reversed: the file has 1, 2, 3";

    const auto renderer = body.GetComponent<SkinnedMeshRenderer>();
    ASSERT_TRUE(renderer);
    ASSERT_EQ(renderer->bones.size(), 2u);
    EXPECT_EQ(renderer->bones[1]->Owner().Name(), "Knee");
    EXPECT_EQ(renderer->Mesh()->BlendShapeIndex("smile"), 0);

    const Asset<Material> material = renderer->SharedMaterials().at(0);
    EXPECT_EQ(material->ColourOrDefault("_Color"), (Colour{1, 0, 0, 1}));
    EXPECT_EQ(material->MainTexture()->Width(), 3);

    const auto& states = root.GetComponent<Animator>()->states;
    ASSERT_EQ(states.size(), 1u);
    EXPECT_EQ(states[0].clip->length, 1);
    EXPECT_FALSE(states[0].clip->loops);
}

TEST(Model, FileWithFaultyContentIsRefused) {
    const SmallModel whole;
    const std::string text = whole.json.Write(), end = std::to_string(whole.binary.size());
    const std::string deep = std::string(100000, '[') + std::string(100000, ']');

    const struct {
        const char* fault;
        std::string good, bad;
    } cases[] = {
        {"data starts after the end", R"("byteOffset":0,)", R"("byteOffset":)" + end + ","},
        {"data starts before the file", R"("byteOffset":0,)", R"("byteOffset":-4,)"},
        {"more numbers than data", R"("count":3)", R"("count":4000000000)"},
        {"negative count", R"("count":3)", R"("count":-1)"},
        {"missing material", R"("material":0)", R"("material":1)"},
        {"negative material", R"("material":0)", R"("material":-2)"},
        {"missing mesh", R"("mesh":0)", R"("mesh":9)"},
        {"negative skin", R"("skin":0)", R"("skin":-7)"},
        {"vertices refer to a missing bone", R"("joints":[1,2])", R"("joints":[1])"},
        {"a node is its own child", R"("children":[1,2])", R"("children":[1,2,0])"},
        {"position is too large for a float", R"("translation":[1,2,3])", R"("translation":[1,2,1e99])"},
        {"negative sampler", R"("sampler":0)", R"("sampler":-1)"},
        {"data in another file", R"([{"byteLength")", R"([{"uri":"/dev/zero","byteLength")"},
        {"lists nested too deeply", R"({"nodes":[0]})", R"({"nodes":[0],"extras":)" + deep + "}"},
    };

    for (const auto& [fault, good, bad] : cases) {
        std::string damaged = text;
        ASSERT_NE(damaged.find(good), text.npos) << good;
        damaged.replace(damaged.find(good), good.size(), bad);
        EXPECT_THROW(model::Read(whole.File(damaged)), InvalidArgumentError) << fault;
    }
}

TEST(Model, FileThatIsCutOffIsRefused) {
    const std::string file = SmallModel().File();
    for (size_t length = 0; length < file.size(); length += 1 + file.size() / 97)
        EXPECT_THROW(model::Read(file.substr(0, length)), InvalidArgumentError)
            << "cut to " << length << " bytes";
}

TEST(Model, FileWithRandomDamageIsRefusedOrCanBeBuilt) {
    const std::string file = SmallModel().File();
    Application app;
    std::mt19937 random(7);
    for (int round = 0; round < 400; ++round) {
        std::string damaged = file;
        for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = static_cast<char>(random());
        try {
            model::Build(*model::Read(damaged), "Damaged.glb");
        } catch (const InvalidArgumentError&) {
        }
    }
}
