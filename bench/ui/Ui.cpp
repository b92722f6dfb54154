#include "engine/ui/Ui.h"

#include "bench/Ratio.h"
#include "engine/base/Settings.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/ScrollView.h"

namespace {

using namespace engine;
using namespace engine::ui;

constexpr float LineHeight = 50;

/// An application with a list of `count` rows with a label each, and a viewport that shows a part of it.
struct List {
    explicit List(int count) {
        Settings::Get().headless = true;
        app.clock.SetManual();
        ui::Start(app);
        SceneObject* canvas = SceneObject::Create("Canvas", nullptr, true);
        canvas->AddComponent<Canvas>();
        SceneObject* view = SceneObject::Create("View", canvas, true);
        view->AddComponent<Clip>();
        RectangleTransform::Of(*view)->SetSize({600, 600});
        SceneObject* holder = SceneObject::Create("Content", view, true);
        content = RectangleTransform::Of(*holder);
        content->SetSize({600, LineHeight * static_cast<float>(count)});
        holder->AddComponent<VerticalLayout>();
        for (int i = 0; i < count; ++i) {
            SceneObject* row = SceneObject::Create("Row", holder, true);
            row->AddComponent<LayoutElement>()->SetMinHeight(LineHeight);
            SceneObject* line = SceneObject::Create("Line", row, true);
            RectangleTransform::Of(*line)->SetSize({600, LineHeight});
            labels.push_back(line->AddComponent<Label>());
            labels.back()->SetText("第 " + std::to_string(i) + " 位朋友 waits at the lake");
        }
        for (int i = 0; i < 3; ++i) app.Step();
    }

    Application app;
    RectangleTransform* content;
    std::vector<Label*> labels;
};

const bench::Benchmark scrolling("ui-scroll", [] {
    List list(1000);
    const uint64_t shaped = TextLayout::ShapeCount(), laidOut = Layout::RunCount();
    for (int i = 0; i < 200; ++i) {
        list.content->SetAnchoredPosition({0, static_cast<float>(i) * 40});
        list.app.Step();
    }
    bench::Report("ui-scroll-texts-shaped", static_cast<double>(TextLayout::ShapeCount() - shaped), 0);
    bench::Report("ui-scroll-layouts", static_cast<double>(Layout::RunCount() - laidOut), 0);
    const uint64_t built = CanvasDrawing::BuildCount();
    for (int i = 0; i < 200; ++i) list.app.Step();
    bench::Report("ui-idle-canvas-rebuilds", static_cast<double>(CanvasDrawing::BuildCount() - built), 0);
});

/// A whole frame in which one label of many changes, beside laying out its text alone.
const bench::Benchmark changing("ui-one-label", [] {
    constexpr int Changes = 500;
    const auto text = [](int i) { return "还剩 " + std::to_string(i) + " 秒 left"; };
    List list(10'000);
    TextLayout alone;
    const TextSettings settings = list.labels[5]->Settings({600, LineHeight});
    bench::Compare(
        "ui-one-label-of-10000", 4,
        [&] {
            for (int i = 0; i < Changes; ++i) {
                list.labels[5]->SetText(text(i));
                list.app.Step();
            }
        },
        [&] {
            for (int i = 0; i < Changes; ++i) {
                alone.Populate(text(i), settings);
                bench::Keep(alone.Size());
            }
        });
});

}  // namespace
