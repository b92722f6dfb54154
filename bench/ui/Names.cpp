#include <algorithm>
#include <random>
#include <vector>

#include "bench/Benchmark.h"
#include "client/core/Assembly.h"
#include "client/ui/Assembly.h"
#include "client/ui/tags/HeadTopManager.h"
#include "client/ui/tags/NameTag.h"
#include "engine/assets/Catalog.h"
#include "engine/assets/Content.h"
#include "engine/base/Settings.h"
#include "engine/base/Text.h"
#include "engine/render/Texture.h"
#include "engine/scene/Application.h"
#include "engine/ui/SpriteAtlas.h"
#include "engine/ui/Ui.h"

// Measures what name tags with portraits cost, above 500 people who walk, enter and leave while the camera
// turns. Nothing is drawn.

namespace {

using namespace engine;
using namespace Telvo::Zuzi::QEL::UI;

constexpr int People = 500, Frames = 1200;

class Square {
public:
    explicit Square(bool named) : m_named(named) {
        Settings::Get().headless = true;
        app.clock.SetManual();
        assets::Start(app);
        ui::Start(app);
        Telvo::Zuzi::QEL::MetaCore::RegisterCoreTypes();
        RegisterUiTypes();
        m_camera = SceneObject::Create("Camera")->AddComponent<Camera>();
        m_camera->Owner().SetTag("MainCamera");
        m_manager =
            Instantiate(Load<Template>("mobile/UI/HeadTop.prefab")->Root())->GetComponent<HeadTopManager>();
        m_tag = Load<Template>("mobile/UI/NameTag.prefab");
        m_icons = Load<ui::SpriteAtlas>("HeadIcons.spriteatlas");
        for (int i = 0; i < People; ++i) Enter();
        for (int i = 0; i < 120; ++i) Frame();
    }

    /// Runs a frame and returns its CPU time in seconds. Ten times a second, a person leaves and another one
    /// enters.
    double Frame() {
        ++m_frame;
        m_camera->Transform().SetLocalEuler({0, static_cast<float>(m_frame) * 0.5f, 0});
        for (size_t i = 0; i < m_people.size(); ++i) {
            const float way = static_cast<float>((m_frame + static_cast<int>(i) * 7) % 600) * 0.02f;
            m_people[i].anchor->Transform().SetPosition(m_people[i].home + Vector3{way, 2, 0});
        }
        return bench::SecondsFor([&] {
            if (m_frame % 6 == 0) {
                Leave(static_cast<size_t>(m_frame / 6) % m_people.size());
                Enter();
            }
            app.RunFrame(1.0 / 60);
        });
    }

private:
    struct Person {
        SceneObject* anchor;
        Vector3 home;
        SceneObject* tag = nullptr;
    };

    template <typename T>
    static Asset<T> Load(const char* key) {
        const auto load = Catalog::OfClient().LoadAsset<T>(key);
        load->Wait();
        return load->Result();
    }
    float Random(float from, float to) { return std::uniform_real_distribution(from, to)(m_random); }

    std::string Name() {
        std::u32string name;
        for (int i = 0, count = 2 + static_cast<int>(m_random() % 3); i < count; ++i)
            name += static_cast<char32_t>(0x4E00 + m_random() % 3000);
        return ToUtf8(name);
    }
    /// Returns one of the shipped portraits, or a new one that only this person has.
    Asset<ui::Sprite> Portrait() {
        const unsigned choice = m_random() % 16;
        if (choice < 8) return m_icons->Find("head_" + std::to_string(choice + 1));
        const auto picture = Asset<Texture>::Make(128, 128);
        const std::vector<Colour> pixels(128 * 128, Colour{Random(0, 1), Random(0, 1), Random(0, 1), 1});
        picture->SetPixels(0, 0, 128, 128, pixels);
        return ui::Sprite::Of(picture);
    }

    void Enter() {
        Person person{SceneObject::Create("Person"), {Random(-20, 8), 0, Random(-14, 14)}};
        if (m_named) {
            person.tag = Instantiate(m_tag->Root());
            const auto tag = person.tag->GetComponent<NameTag>();
            tag->Show(Name());
            tag->OnFirstShown += {tag.Get(), [this, tag = Ref(tag)] { tag->SetPortrait(Portrait()); }};
            m_manager->Show(&person.anchor->Transform(), person.tag, HeadTopShowType::Name);
        }
        m_people.push_back(person);
    }
    void Leave(size_t index) {
        const Person person = m_people[index];
        m_people.erase(m_people.begin() + static_cast<std::ptrdiff_t>(index));
        if (person.tag) {
            m_manager->Close(person.tag, HeadTopShowType::Name);
            person.tag->Destroy();
        }
        person.anchor->Destroy();
    }

    const bool m_named;
    Application app;
    std::mt19937 m_random{7};
    Ref<Camera> m_camera;
    Ref<HeadTopManager> m_manager;
    Asset<Template> m_tag;
    Asset<ui::SpriteAtlas> m_icons;
    std::vector<Person> m_people;
    int m_frame = 0;
};

struct Cost {
    double average = 0, longest = 0;
};

/// Returns the average and the longest CPU time of a frame in milliseconds, for people with or without name
/// tags.
Cost CostOf(bool named) {
    Square square(named);
    Cost cost;
    for (int i = 0; i < Frames; ++i) {
        const double frame = square.Frame() * 1000;
        cost.average += frame / Frames;
        cost.longest = std::max(cost.longest, frame);
    }
    return cost;
}

const bench::Benchmark names("names", [] {
    const double others = CostOf(false).average;
    // Other programs can only make frames longer, so take the best of three runs.
    Cost best = CostOf(true);
    for (int i = 0; i < 2; ++i) {
        const Cost one = CostOf(true);
        best = {std::min(best.average, one.average), std::min(best.longest, one.longest)};
    }
    bench::Report("names-500-frame-ms", best.average - others, 2);
    bench::Report("names-500-longest-frame-ms", best.longest - others, 8);
});

}  // namespace
