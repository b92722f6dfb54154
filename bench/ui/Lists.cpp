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

class FriendItem : public DynamicInfinityItem {
public:
    void OnRenderer() override {
        Owner().GetComponentBelow<ui::Label>()->SetText("第 " + std::to_string(*GetData<int>()) + " 位朋友");
    }
};

/// A list of friends with a picture and a name in each line. Its viewport shows ten lines.
struct FriendList {
    explicit FriendList(int count) {
        SceneObject* canvas = SceneObject::Create("Canvas", nullptr, true);
        canvas->AddComponent<ui::Canvas>();
        SceneObject* view = SceneObject::Create("View", canvas, true);
        view->AddComponent<ui::Clip>();
        RectangleTransform::Of(*view)->SetSize({600, 1000});
        SceneObject* item = SceneObject::Create("Item", view, true);
        item->SetActive(false);
        item->AddComponent<FriendItem>();
        SceneObject::Create("Picture", item, true)->AddComponent<ui::Image>();
        SceneObject::Create("Name", item, true)->AddComponent<ui::Label>();

        SceneObject* holder = SceneObject::Create("Content", view, true);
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
            const float end = content->Size().y - 1000, next = content->AnchoredPosition().y + way;
            if (next < 0 || next > end) way = -way;
            content->SetAnchoredPosition({0, std::clamp(next, 0.0f, end)});
            Application::Get().RunFrame();
        }
    }

    RectangleTransform* content;
    float way = 33;
};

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
