#include "Stage.h"
#include "engine/render/Compute.h"
#include "engine/render/FeatureTypes.h"
#include "engine/render/Volume.h"

using namespace engine;

class Compute : public Stage {};

TEST_F(Compute, KernelKeepsItsValuesAndAppendsToABuffer) {
    // The kernel "Find" looks at the first _Count numbers. It multiplies those above the second limit by
    // three, and appends them to _Found.
    const auto shader = Asset<ComputeShader>::Make(Shader::Parse(R"(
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
    if (int(i) < _Count && float(numbers[i]) > _Limits[1].y)
        found[atomicAdd(foundCount, 1u)] = numbers[i] * uint(_Factor);
}
)",
                                                                 "Find.shader"));
    const int kernel = shader->FindKernel("Find");
    EXPECT_EQ(kernel, 1) << "the second pass";

    const auto numbers = Asset<ComputeBuffer>::Make(6u, 4u), found = Asset<ComputeBuffer>::Make(6u, 4u, true),
               counts = Asset<ComputeBuffer>::Make(4u, 4u);
    numbers->SetData(std::vector<uint32_t>{1, 20, 3, 40, 50, 60, 70, 80});

    PropertyBlock values;
    values.SetInteger("_Count", 5);
    values.SetVectors("_Limits", std::vector<Vector4>{{}, {0, 10, 0, 0}});
    CommandBuffer commands;
    commands.SetValues(shader, values);
    commands.SetBuffer(shader, "_Numbers", numbers);
    commands.SetBuffer(shader, "_Found", found);
    commands.Dispatch(shader, kernel, 2);
    commands.Execute();
    // Run the kernel again. It keeps its values and buffers.
    shader->Dispatch(kernel, 2);

    // Of 1, 20, 3, 40 and 50, three are above 10. So the two runs have found six numbers. Their count goes to
    // the given byte of the other buffer: byte 8 is the third number.
    std::vector<uint32_t> result(4), count(4, 9);
    found->CopyCounterTo(*counts, 8);
    counts->GetData(std::span(count));
    EXPECT_EQ(count, (std::vector<uint32_t>{0, 0, 6, 0}));

    // Read only the first three numbers, which may come in any order. The fourth one stays 0.
    found->GetData(std::span(result).first(3));
    std::ranges::sort(result);
    EXPECT_EQ(result, (std::vector<uint32_t>{0, 60, 120, 150}));

    // The count can also be set.
    found->SetCounter(1);
    found->CopyCounterTo(*counts, 0);
    counts->GetData(std::span(count));
    EXPECT_EQ(count[0], 1u);
}

namespace {

/// Clears the screen to black, and draws only the objects that the filter selects.
class FilteredDraw : public RenderFeature {
public:
    struct Pass : RenderPass {
        DrawFilter filter;
        bool drew = false;
        void Configure(CommandBuffer&, const TextureDescription&) override { SetClear(Colour::Black()); }
        void Execute(DrawContext& context, const RenderingData&) override {
            drew = context.DrawRenderers(filter);
        }
    } pass;
    void AddRenderPasses(PassQueue& queue, const RenderingData&) override {
        pass.event = frameevent::AfterTransparent;
        queue.Add(pass);
    }
};

}  // namespace

TEST_F(Compute, RenderPassDrawsOnlyWhatItsFilterSelects) {
    // Red at the left, green in layer 4 at the right, and transparent blue in the middle
    MeshRenderer* left = Put(Quad(0.5f), Plain(Red), {-1, 0, 2});
    MeshRenderer* right = Put(Quad(0.5f), Plain(Green), {1, 0, 2});
    right->Owner().SetLayer(4);
    const auto glass = Plain(Blue);
    glass->SetRenderQueue(3000);
    Put(Quad(0.2f), glass, {0, 0, 2});

    // The pass clears the picture to black before it draws.
    auto settings = Asset<PipelineSettings>::Make();
    settings->features.push_back(std::make_unique<FilteredDraw>());
    FilteredDraw::Pass& pass = static_cast<FilteredDraw&>(*settings->features[0]).pass;
    PipelineSettings::SetCurrent(settings);
    const auto lookAtRow = [] { return std::string{Seen(-0.5f), Seen(0), Seen(0.5f)}; };

    struct Case {
        const char* about;
        DrawFilter filter;
        const char* seen;
    };
    const std::vector<Case> cases{
        {"everything", {}, "rbg"},
        {"only layer 4", {.layers = 1 << 4}, "kkg"},
        {"only opaque objects", {.highestQueue = 2500}, "rkg"},
        {"only shaders with a pass of this name", {.passes = {"Other"}}, "kkk"},
        {"only these objects", {.renderers = {left}}, "rkk"},
        {"two objects, in a white material",
         {.passes = {"Forward"}, .renderers = {left, right}, .material = Plain({1, 1, 1, 1})},
         "wkw"},
    };
    for (const Case& each : cases) {
        pass.filter = each.filter;
        EXPECT_EQ(lookAtRow(), each.seen) << each.about;
        EXPECT_TRUE(pass.drew) << each.about;
    }

    // There is nothing in layer 7.
    pass.filter = {.layers = 1 << 7};
    EXPECT_EQ(lookAtRow(), "kkk");
    EXPECT_FALSE(pass.drew);
}

namespace {

/// Settings for a render pass. The second member of each VolumeParameter says whether a volume overrides the
/// value.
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

    // The first volume overrides only the density, the second one both values.
    const auto high = addVolume(2, {.density = {0.5f, true}, .colour = {Green, false}});
    addVolume(1, {.density = {0.9f, true}, .colour = {Blue, true}});
    Seen();
    EXPECT_EQ(combined.density.value, 0.5f);
    EXPECT_EQ(combined.colour.value, Blue);

    high->SetEnabled(false);
    Seen();
    EXPECT_EQ(combined.density.value, 0.9f);
}
