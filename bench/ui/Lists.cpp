#include "bench/Benchmark.h"
#include "client/ui/list/DynamicInfinityListRenderer.h"
#include "engine/base/Settings.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"

namespace {

using namespace engine;
using namespace Telvo::Zuzi::QEL::UI;

/// A line of the list.
class FriendItem : public DynamicInfinityItem {
public:
    void OnRenderer() override {
        Owner().GetComponentBelow<ui::Label>()->SetText("第 " + std::to_string(*GetData<int>()) + " 位朋友");
    }
};

/// A list of friends with a picture and a name in each line. Its viewport shows ten lines.
struct FriendList {
    explicit FriendList(int count) {
        // The viewport, and the template of a line.
        SceneObject* canvas = SceneObject::Create("Canvas", nullptr, /*rectangle=*/true);
        canvas->AddComponent<ui::Canvas>();
        SceneObject* view = SceneObject::Create("View", canvas, /*rectangle=*/true);
        view->AddComponent<ui::Clip>();
        RectangleTransform::Of(*view)->SetSize({600, 1000});
        SceneObject* item = SceneObject::Create("Item", view, /*rectangle=*/true);
        item->SetActive(false);
        item->AddComponent<FriendItem>();
        SceneObject::Create("Picture", item, /*rectangle=*/true)->AddComponent<ui::Image>();
        SceneObject::Create("Name", item, /*rectangle=*/true)->AddComponent<ui::Label>();

        // The list, which moves in the viewport.
        SceneObject* holder = SceneObject::Create("Content", view, /*rectangle=*/true);
        content = RectangleTransform::Of(*holder);
        content->SetSize({600, 1000});
        view->AddComponent<ui::ScrollView>()->SetContent(content);
        const auto list = holder->AddComponent<DynamicInfinityListRenderer>();
        list->RenderGO = item;
        list->CellSize = {600, 100};
        list->InitRendererList({}, {}, {});
        Application::Get().RunUntil([=] { return list->HasInited(); });

        const auto friends = std::make_shared<DataList<int>>();
        for (int i = 0; i < count; ++i) friends->entries.push_back(i);
        list->SetDataProvider(friends);
    }

    /// Scrolls for 300 frames, by a third of a line in each. Turns round at both ends of the list.
    void Scroll() {
        for (int i = 0; i < 300; ++i) {
            const float end = content->Size().y - 1000, next = content->AnchoredPosition().y + step;
            if (next < 0 || next > end) step = -step;
            content->SetAnchoredPosition({0, std::clamp(next, 0.0f, end)});
            Application::Get().RunFrame();
        }
    }

    RectangleTransform* content;
    /// Distance to scroll in the next frame, in canvas units. Negative towards the beginning of the list.
    float step = 33;
};

/// Compares scrolling a list of 10,000 friends with scrolling one of 100. Both should take about as long.
const bench::Benchmark lists("list-of-10000", [] {
    Settings::Get().headless = true;
    Application app;
    app.clock.SetManual();
    ui::Start(app);
    FriendList many(10'000), few(100);
    bench::Compare(
        "list-of-10000", 1.5, [&] { many.Scroll(); }, [&] { few.Scroll(); });
});

}  // namespace
