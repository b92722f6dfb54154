#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "bench/Benchmark.h"
#include "client/ui/Assembly.h"
#include "client/ui/keyboard/VRKeyboard.h"
#include "client/ui/keyboard/editing/VrInputField.h"
#include "client/ui/keyboard/input/InputMethod.h"
#include "engine/assets/Content.h"
#include "engine/assets/Resources.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Ui.h"

// Measures the time from typing a letter on the headset's keyboard until the Chinese words to choose from are
// shown. This includes a whole frame, without drawing.

namespace {

using namespace engine;
using namespace Telvo::VR::IME;

/// A user who types on the headset's keyboard into a text field.
class Typist {
public:
    Typist() {
        char pattern[] = "/tmp/ostrel-bench-XXXXXX";
        m_folder = mkdtemp(pattern);
        Settings::Get().data = m_folder + "/data";
        Settings::Get().headless = true;
        Logger::Shared().SetEnabled(false);
        app.clock.SetManual();
        assets::Start(app);
        ui::Start(app);
        Telvo::Zuzi::QEL::UI::RegisterUiTypes();
        const auto camera = SceneObject::Create("Camera")->AddComponent<Camera>();
        camera->Owner().SetTag("MainCamera");
        const Template field(JsonData::Parse(R"({"name":"Field","components":[
            {"type":"engine.RectangleTransform"},
            {"type":"Telvo.VR.IME.VrInputField","fields":{"_textComponent":{"ref":"text"}}}],
            "children":[{"name":"Text","components":[
                {"type":"engine.RectangleTransform"},{"type":"engine.ui.Label","id":"text"}]}]})"),
                             "Field");
        Instantiate(Resources::Load<Template>("mobile/UI/Keyboard")->Root());
        constexpr int MaxFrames = 1000;
        if (!app.RunUntil([] { return InputMethod::IsReady(); }, MaxFrames))
            throw std::runtime_error("The pinyin engine isn't ready");
        app.RunFrame();
        SceneObject& canvas = *SceneObject::Create("Canvas", nullptr, /*rectangle=*/true);
        canvas.AddComponent<ui::Canvas>();
        Instantiate(field.Root(), &canvas)->GetComponent<VrInputField>()->ActivateInputField();
        app.RunFrame();
    }

    ~Typist() {
        Settings::Get().data.clear();
        Logger::Shared().SetEnabled(true);
        files::Remove(m_folder);
    }

    /// Types the letters, and returns the CPU time of each in seconds.
    std::vector<double> Type(const std::string& letters) {
        std::vector<double> times;
        for (const char letter : letters) {
            times.push_back(bench::SecondsFor([&] {
                Keyboard::VRKeyboard::Instance->ProcessKeyDown(ui::KeyCode::None, letter, /*modifiers=*/0);
                app.RunFrame();
            }));
        }
        Keyboard::VRKeyboard::Instance->ClearInput();
        app.RunFrame();
        return times;
    }

private:
    std::string m_folder;
    Application app;
};

/// Returns the texts to type: sentences, repetitions of one letter, and rows of initials, which have the most
/// possible readings.
std::vector<std::string> Texts() {
    std::vector<std::string> texts = {
        "women", "nihao", "womenqubeijingchifan", "jintiantianqihen", "xiexienimen", "shijieheping"};
    for (char letter = 'a'; letter <= 'z'; ++letter)
        texts.emplace_back(InputMethod::MAX_INPUT_LENGTH, letter);
    std::minstd_rand random(1);
    constexpr std::string_view Initials = "bpmfdtnlgkhjqxzcsryw";
    for (int i = 0; i < 100; ++i) {
        std::string& text = texts.emplace_back();
        while (text.size() < InputMethod::MAX_INPUT_LENGTH) text += Initials[random() % Initials.size()];
    }
    return texts;
}

/// Measures the slowest letter that a user can type on the headset's keyboard.
const bench::Benchmark pinyin("pinyin", [] {
    constexpr double HalfFrame = 0.5 / 60;
    constexpr int Rounds = 3;
    Typist typist;
    double slowest = 0;
    for (const std::string& text : Texts()) {
        // Take the best time of each letter, since other programs can slow a round down.
        std::vector<double> best = typist.Type(text);
        for (int round = 1; round < Rounds; ++round)
            std::ranges::transform(best, typist.Type(text), best.begin(), std::ranges::min);
        slowest = std::max(slowest, std::ranges::max(best));
    }
    bench::Report("pinyin-letter-half-frames", slowest / HalfFrame, 1);
});

}  // namespace
