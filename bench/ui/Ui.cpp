#include "engine/ui/Ui.h"

#include "bench/Benchmark.h"
#include "engine/base/Settings.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/ScrollView.h"

namespace {

using namespace engine;
using namespace engine::ui;

constexpr float LineHeight = 50;

/// An application with a UI, in which time passes only with RunFrame().
struct Interface {
    Interface() {
        Settings::Get().headless = true;
        app.clock.SetManual();
        ui::Start(app);
    }
    Application app;
};

/// A canvas with `count` rows in a viewport, which shows some of them. Each row has a label.
struct List {
    explicit List(int count) {
        SceneObject* canvas = SceneObject::Create("Canvas", nullptr, /*rectangle=*/true);
        canvas->AddComponent<Canvas>();
        SceneObject* view = SceneObject::Create("View", canvas, /*rectangle=*/true);
        view->AddComponent<Clip>();
        RectangleTransform::Of(*view)->SetSize({600, 600});
        SceneObject* holder = SceneObject::Create("Content", view, /*rectangle=*/true);
        content = RectangleTransform::Of(*holder);
        content->SetSize({600, LineHeight * static_cast<float>(count)});
        holder->AddComponent<VerticalLayout>();
        for (int i = 0; i < count; ++i) {
            SceneObject* row = SceneObject::Create("Row", holder, /*rectangle=*/true);
            row->AddComponent<LayoutElement>()->SetMinHeight(LineHeight);
            SceneObject* line = SceneObject::Create("Line", row, /*rectangle=*/true);
            RectangleTransform::Of(*line)->SetSize({600, LineHeight});
            labels.push_back(line->AddComponent<Label>());
            labels.back()->SetText("第 " + std::to_string(i) + " 位朋友 waits at the lake");
        }
        // Lay everything out before the measurement.
        for (int i = 0; i < 3; ++i) Application::Get().RunFrame();
    }

    /// The parent of the rows, which moves in the viewport.
    RectangleTransform* content;
    std::vector<Label*> labels;
};

/// Checks that neither scrolling nor doing nothing makes the UI compute anything again.
const bench::Benchmark scrolling("ui-scroll", [] {
    Interface ui;
    List list(1000);
    const uint64_t shapedBefore = TextLayout::ShapeCount(), laidOutBefore = Layout::ArrangeCount();
    for (int i = 0; i < 200; ++i) {
        list.content->SetAnchoredPosition({0, static_cast<float>(i) * 40});
        ui.app.RunFrame();
    }
    bench::Report("ui-scroll-texts-shaped", static_cast<double>(TextLayout::ShapeCount() - shapedBefore), 0);
    bench::Report("ui-scroll-layouts", static_cast<double>(Layout::ArrangeCount() - laidOutBefore), 0);
    const uint64_t builtBefore = CanvasDrawing::BuildCount();
    for (int i = 0; i < 200; ++i) ui.app.RunFrame();
    bench::Report("ui-idle-canvas-rebuilds", static_cast<double>(CanvasDrawing::BuildCount() - builtBefore),
                  0);
});

/// Compares 200 moving name tags, each on its own canvas, with 200 moving objects without a canvas.
const bench::Benchmark walkingNames("ui-walking-names", [] {
    Interface ui;
    const auto camera = SceneObject::Create("Camera")->AddComponent<Camera>();
    camera->Owner().SetTag("MainCamera");
    std::vector<SceneObject*> people, others;
    for (int i = 0; i < 200; ++i) {
        SceneObject* name = SceneObject::Create("Name", nullptr, /*rectangle=*/true);
        name->AddComponent<Canvas>()->SetMode(CanvasMode::World);
        name->Transform().SetLocalScale(Vector3::One() * 0.01f);
        SceneObject::Create("Plate", name, /*rectangle=*/true)->AddComponent<Image>();
        SceneObject::Create("Text", name, /*rectangle=*/true)
            ->AddComponent<Label>()
            ->SetText("朋友 " + std::to_string(i));
        people.push_back(name);
        others.push_back(SceneObject::Create("Other"));
    }
    const auto walk = [&](const std::vector<SceneObject*>& walkers) {
        for (int frame = 0; frame < 100; ++frame) {
            for (size_t i = 0; i < walkers.size(); ++i) {
                const float way = static_cast<float>(i % 20) - 10 + static_cast<float>(frame) * 0.01f;
                walkers[i]->Transform().SetPosition({way, 2, 8 + static_cast<float>(i) * 0.1f});
            }
            ui.app.RunFrame();
        }
    };
    walk(people);
    const uint64_t builtBefore = CanvasDrawing::BuildCount();
    walk(people);
    bench::Report("ui-walking-names-built", static_cast<double>(CanvasDrawing::BuildCount() - builtBefore),
                  0);
    bench::Compare(
        "ui-walking-names", 12, [&] { walk(people); }, [&] { walk(others); });
});

/// Measures showing and hiding a red dot, on top of a list and in one of its rows. With 3,000 rows, this
/// should take about as long as with 30.
const bench::Benchmark dots("ui-red-dot", [] {
    Interface ui;
    List many(3000), few(30);
    // Adds a dot to `parent`. Returns a function that shows and hides it 200 times.
    const auto addBlinkingDot = [&](SceneObject* parent) {
        SceneObject* dot = SceneObject::Create("Dot", parent, /*rectangle=*/true);
        dot->AddComponent<Image>();
        return [&ui, dot] {
            for (int i = 0; i < 400; ++i) {
                dot->SetActive(i % 2);
                ui.app.RunFrame();
            }
        };
    };
    const auto addDotOver = [&](const List& list) { return addBlinkingDot(list.content->Owner().Parent()); };
    bench::Compare("ui-red-dot-over-3000", 1.5, addDotOver(many), addDotOver(few));
    const auto addDotInRow = [&](const List& list) {
        SceneObject* row = list.labels[list.labels.size() / 2]->Owner().Parent();
        row->AddComponent<HorizontalLayout>();
        return addBlinkingDot(row);
    };
    bench::Compare("ui-red-dot-in-a-row-of-3000", 3, addDotInRow(many), addDotInRow(few));
});

/// Compares laying out 40 KB of combining marks with laying out 40 KB of letters. A user's name may consist
/// of such marks.
const bench::Benchmark marks("ui-pile-of-marks", [] {
    std::string pile, plain;
    for (int i = 0; i < 20'000; ++i) pile += "\u0301";
    for (int i = 0; i < 20'000; ++i) plain += "a ";
    TextLayout layout;
    const auto layOut = [&](const std::string& text) {
        // Forget the last result first, or the same text wouldn't be shaped again.
        layout.Populate("", {});
        layout.Populate(text, {});
        bench::DoNotOptimise(layout.Size());
    };
    bench::Compare(
        "ui-pile-of-marks", 2, [&] { layOut(pile); }, [&] { layOut(plain); });
});

/// Compares the time of a whole frame, in which one of 10,000 labels has changed, with the time to lay out
/// only that label's text.
const bench::Benchmark changing("ui-one-label", [] {
    constexpr int Changes = 500;
    const auto text = [](int i) { return "还剩 " + std::to_string(i) + " 秒 left"; };
    Interface ui;
    List list(10'000);
    TextLayout alone;
    const TextSettings settings = list.labels[5]->Settings({600, LineHeight});
    bench::Compare(
        "ui-one-label-of-10000", 4,
        [&] {
            for (int i = 0; i < Changes; ++i) {
                list.labels[5]->SetText(text(i));
                ui.app.RunFrame();
            }
        },
        [&] {
            for (int i = 0; i < Changes; ++i) {
                alone.Populate(text(i), settings);
                bench::DoNotOptimise(alone.Size());
            }
        });
});

}  // namespace
