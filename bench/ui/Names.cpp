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

/// A square with people who walk, and who have name tags if `hasTags` is true.
class Square {
public:
    explicit Square(bool hasTags) : m_hasTags(hasTags) {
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
        // Don't measure the first frames, in which many tags are shown for the first time.
        for (int i = 0; i < 120; ++i) Frame();
    }

    /// Runs a frame and returns its CPU time in seconds. Ten times a second, a person leaves and another one
    /// enters.
    double Frame() {
        ++m_frame;
        m_camera->Transform().SetLocalEuler({0, static_cast<float>(m_frame) * 0.5f, 0});
        // Everybody walks 12 metres and starts again, each from another point of their way.
        for (size_t i = 0; i < m_people.size(); ++i) {
            const float way = static_cast<float>((m_frame + static_cast<int>(i) * 7) % 600) * 0.02f;
            m_people[i].anchor->Transform().SetPosition(m_people[i].home + Vector3{way, 2, 0});
        }
        constexpr int FramesPerLeaver = 6;
        return bench::SecondsFor([&] {
            if (m_frame % FramesPerLeaver == 0) {
                Leave(static_cast<size_t>(m_frame / FramesPerLeaver) % m_people.size());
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

    /// Returns a random name of two to four Chinese characters.
    std::string RandomName() {
        constexpr char32_t FirstCharacter = U'一';
        std::u32string name;
        for (int i = 0, count = 2 + static_cast<int>(m_random() % 3); i < count; ++i)
            name += static_cast<char32_t>(FirstCharacter + m_random() % 3000);
        return ToUtf8(name);
    }
    /// Returns one of the eight shipped portraits or, in half of all cases, a new one.
    Asset<ui::Sprite> RandomPortrait() {
        const unsigned choice = m_random() % 16;
        if (choice < 8) return m_icons->Find("head_" + std::to_string(choice + 1));
        const auto picture = Asset<Texture>::Make(128, 128);
        const std::vector<Colour> pixels(128 * 128, Colour{Random(0, 1), Random(0, 1), Random(0, 1), 1});
        picture->SetPixels(0, 0, 128, 128, pixels);
        return ui::Sprite::Of(picture);
    }

    /// Adds a person at a random place.
    void Enter() {
        Person person{SceneObject::Create("Person"), {Random(-20, 8), 0, Random(-14, 14)}};
        if (m_hasTags) {
            person.tag = Instantiate(m_tag->Root());
            const auto tag = person.tag->GetComponent<NameTag>();
            tag->Show(RandomName());
            tag->OnFirstShown += {tag.Get(), [this, tag = Ref(tag)] { tag->SetPortrait(RandomPortrait()); }};
            m_manager->Show(&person.anchor->Transform(), person.tag, HeadTopShowType::Name);
        }
        m_people.push_back(person);
    }
    /// Removes a person and their name tag.
    void Leave(size_t index) {
        const Person person = m_people[index];
        m_people.erase(m_people.begin() + static_cast<std::ptrdiff_t>(index));
        if (person.tag) {
            m_manager->Close(person.tag, HeadTopShowType::Name);
            person.tag->Destroy();
        }
        person.anchor->Destroy();
    }

    const bool m_hasTags;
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
Cost CostOf(bool hasTags) {
    Square square(hasTags);
    Cost cost;
    for (int i = 0; i < Frames; ++i) {
        const double frame = square.Frame() * 1000;
        cost.average += frame / Frames;
        cost.longest = std::max(cost.longest, frame);
    }
    return cost;
}

/// Measures what name tags above 500 people add to a frame.
const bench::Benchmark names("names", [] {
    // The cost of the same people without name tags, which doesn't count.
    const double costWithoutTags = CostOf(/*hasTags=*/false).average;
    // Other programs can only make frames longer, so take the best of three runs.
    Cost best = CostOf(/*hasTags=*/true);
    for (int i = 0; i < 2; ++i) {
        const Cost cost = CostOf(/*hasTags=*/true);
        best = {std::min(best.average, cost.average), std::min(best.longest, cost.longest)};
    }
    bench::Report("names-500-frame-ms", best.average - costWithoutTags, 2);
    bench::Report("names-500-longest-frame-ms", best.longest - costWithoutTags, 8);
});

}  // namespace
