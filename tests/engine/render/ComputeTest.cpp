#include "Stage.h"
#include "engine/render/Compute.h"
#include "engine/render/FeatureTypes.h"
#include "engine/render/Volume.h"

using namespace engine;

class Compute : public Stage {};

namespace {

/// Its second kernel, "Find", appends numbers to `_Found`.
constexpr const char* FindShader = R"(
@shader Test/Find
@value _Factor float 3
@pass Other
@compute
layout(local_size_x = 1) in;
void main() {}
@pass Find
@compute
layout(local_size_x = 4) in;
layout(std430, binding = 2) readonly buffer _Numbers { uint numbers[]; };
layout(std430, binding = 0) writeonly buffer _Found { uint found[]; };
layout(std430, binding = 1) buffer _FoundCounter { uint foundCount; };
uniform int _Count;
uniform float _Factor;
uniform vec4 _Limits[2];
void main() {
    uint i = gl_GlobalInvocationID.x;
    float limit = _Limits[1].y;
    if (int(i) < _Count && float(numbers[i]) > limit)
        found[atomicAdd(foundCount, 1u)] = numbers[i] * uint(_Factor);
}
)";

}  // namespace

TEST_F(Compute, KernelKeepsItsValuesAndAppendsToABufferThatCounts) {
    // Of the first `_Count` numbers, "Find" appends those above the limit to `_Found`, multiplied by three.
    const auto shader = Asset<ComputeShader>::Make(Shader::Parse(FindShader, "Find.shader"));
    const int kernel = shader->FindKernel("Find");
    EXPECT_EQ(kernel, 1) << "the second pass";

    const auto numbers = Asset<ComputeBuffer>::Make(/*count=*/6u, sizeof(uint32_t)),
               found = Asset<ComputeBuffer>::Make(/*count=*/6u, sizeof(uint32_t), /*appends=*/true),
               target = Asset<ComputeBuffer>::Make(/*count=*/4u, sizeof(uint32_t));
    numbers->SetData(std::vector<uint32_t>{1, 20, 3, 40, 50, 60, 70, 80});  // the last two don't fit
    PropertyBlock values;
    values.SetInteger("_Count", 5);
    values.SetVectors("_Limits", std::vector<Vector4>{{}, {0, /*limit=*/10, 0, 0}});
    CommandBuffer commands;
    commands.SetValues(shader, values);
    commands.SetBuffer(shader, "_Numbers", numbers);
    commands.SetBuffer(shader, "_Found", found);
    constexpr int Groups = 2;  // each looks at four numbers
    commands.Dispatch(shader, kernel, Groups);
    commands.Execute();

    // Run the kernel again. It has found 20, 40 and 50 twice then.
    shader->Dispatch(kernel, Groups);
    std::vector<uint32_t> result(4);
    found->GetData(std::span(result).first(3));
    EXPECT_THAT(result, testing::UnorderedElementsAre(60u, 120u, 150u, 0u)) << "only three were read";

    // The count can be copied to a place in another buffer, and it can be changed.
    found->CopyCounterTo(*target, /*offset=*/2 * sizeof(uint32_t));
    target->GetData(std::span(result));
    EXPECT_THAT(result, testing::ElementsAre(0u, 0u, 6u, 0u));
    found->SetCounter(1);
    found->CopyCounterTo(*target, /*offset=*/0);
    target->GetData(std::span(result));
    EXPECT_THAT(result, testing::ElementsAre(1u, 0u, 6u, 0u));
}

namespace {

/// Clears the screen to black, and draws only the objects that the filter selects.
class FilteredDraw : public RenderFeature {
public:
    struct Pass : RenderPass {
        DrawFilter filter;
        bool foundObjects = false;
        void Configure(CommandBuffer&, const TextureDescription&) override { SetClear(Colour::Black()); }
        void Execute(DrawContext& context, const RenderingData&) override {
            foundObjects = context.DrawRenderers(filter);
        }
    } pass;
    void AddRenderPasses(PassQueue& queue, const RenderingData&) override {
        pass.event = frameevent::AfterTransparent;
        queue.Add(pass);
    }
};

}  // namespace

TEST_F(Compute, RenderPassDrawsOnlyWhatItsFilterSelects) {
    MeshRenderer* left = Put(Quad(0.5f), Plain(Red), {-1, 0, 2});
    MeshRenderer* right = Put(Quad(0.5f), Plain(Green), {1, 0, 2});
    right->Owner().SetLayer(4);
    const auto blue = Plain(Blue);
    blue->SetRenderQueue(3000);  // for transparent objects
    Put(Quad(0.2f), blue, {0, 0, 2});

    // The pass clears the picture to black before it draws.
    auto settings = Asset<PipelineSettings>::Make();
    settings->features.push_back(std::make_unique<FilteredDraw>());
    FilteredDraw::Pass& pass = static_cast<FilteredDraw&>(*settings->features[0]).pass;
    PipelineSettings::SetCurrent(settings);

    struct Case {
        const char* about;
        DrawFilter filter;
        const char* seen;
        bool foundObjects = true;
    };
    const std::vector<Case> cases{
        {"everything", {}, "red blue green"},
        {"only layer 4", {.layers = 1 << 4}, "black black green"},
        {"only opaque objects", {.highestQueue = 2500}, "red black green"},
        {"only shaders with the pass \"Other\"", {.passes = {"Other"}}, "black black black"},
        {"only the left object", {.renderers = {left}}, "red black black"},
        {"two objects, in a white material",
         {.passes = {"Forward"}, .renderers = {left, right}, .material = Plain(Colour::White())},
         "white black white"},
        {"only layer 7, which is empty", {.layers = 1 << 7}, "black black black", false},
    };
    for (const Case& each : cases) {
        pass.filter = each.filter;
        EXPECT_EQ(DrawnColours({{-0.5f, 0}, {0, 0}, {0.5f, 0}}), each.seen) << each.about;
        EXPECT_EQ(pass.foundObjects, each.foundObjects) << each.about;
    }
}

namespace {

/// Settings for a render pass
struct Mist {
    VolumeParameter<float> density{0.1f};
    VolumeParameter<Colour> colour{Red};
    BOOST_DESCRIBE_CLASS(Mist, (), (density, colour), (), ())
};

}  // namespace

TEST_F(Compute, VolumeWithTheHighestPriorityDecidesEachValueThatItOverrides) {
    ComponentType::Register<Volume<Mist>>();
    const Mist& combined = Volume<Mist>::CombinedSettings();
    const auto addVolume = [](float priority, Mist settings) {
        const auto volume = SceneObject::Create("Volume")->AddComponent<Volume<Mist>>();
        volume->priority = priority;
        volume->settings = settings;
        return volume;
    };

    const auto strong = addVolume(/*priority=*/2, {.density = {.value = 0.5f, .overrides = true},
                                                   .colour = {.value = Green, .overrides = false}});
    addVolume(/*priority=*/1,
              {.density = {.value = 0.9f, .overrides = true}, .colour = {.value = Blue, .overrides = true}});
    DrawScene();
    EXPECT_EQ(combined.density.value, 0.5f);
    EXPECT_EQ(combined.colour.value, Blue);

    strong->SetEnabled(false);
    DrawScene();
    EXPECT_EQ(combined.density.value, 0.9f);
}
