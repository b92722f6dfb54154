#pragma once

#include "client/ui/keyboard/input/InputMethod.h"
#include "client/ui/keyboard/input/Library.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Ui.h"
#include "tests/engine/device/OwnFolders.h"

namespace Telvo::VR::IME {

using Lines = std::vector<std::string>;

/// Fixture with the shipped dictionary. Start() creates an input method.
class InputTest : public engine::test::OwnFolders {
protected:
    InputTest() {
        engine::Settings& settings = engine::Settings::Get();
        settings.headless = true;
        settings.content = BUILD_FOLDER "/content";
        app.emplace();
        app->clock.SetManual();
        engine::ui::Start(*app);
    }
    ~InputTest() override {
        app.reset();
        Library::session_open = nullptr;
        Library::session_close = nullptr;
        Library::cmd_click_clear = nullptr;
        Library::cmd_change_mode = nullptr;
        Library::cmd_click_codes = nullptr;
        Library::cmd_click_more = nullptr;
        Library::cmd_click_cand_by_str = nullptr;
        Library::get_result = nullptr;
    }

    /// Creates the input method. Returns whether its engine has started.
    bool Start() {
        host = engine::SceneObject::Create("Input");
        host->AddComponent<InputMethod>();
        app->RunUntil([this] {
            return InputMethod::IsReady() ||
                   std::ranges::count(log, "input method engine initialization fail.") > 0;
        });
        return InputMethod::IsReady();
    }

    /// Replaces the input method's engine with a fake one. For every input, it finds these words, and reports
    /// `count` as their number. `s_engineCommands` gets the commands that it receives. `s_engineResult` is
    /// its answer as JSON.
    void UseFakeEngine(const Lines& words, int count) {
        engine::JsonData list = engine::JsonData::Array(), result;
        for (const std::string& word : words) list.Add(word);
        result["codes"] = "ni";
        result["pinyin"] = "n'i";
        result["cand_count"] = count;
        result["cands"] = list;
        s_engineResult = result.Write();
        s_engineCommands.clear();
        Library::session_open = [](const char*) { return 0; };
        Library::session_close = [] {};
        Library::cmd_click_clear = [] { s_engineCommands.push_back("clear"); };
        Library::cmd_change_mode = [](const char* mode) { s_engineCommands.push_back(mode); };
        Library::cmd_click_codes = [](const char* codes) { s_engineCommands.push_back(codes); };
        Library::cmd_click_more = [] { s_engineCommands.push_back("more"); };
        Library::cmd_click_cand_by_str = [](const char* word) { s_engineCommands.push_back(word); };
        Library::get_result = [] { return s_engineResult.c_str(); };
    }
    void UseFakeEngine(const Lines& words) { UseFakeEngine(words, static_cast<int>(words.size())); }

    /// Returns the words "w0", "w1" and so on.
    static Lines NumberedWords(int count) {
        Lines words;
        for (int i = 0; i < count; ++i) words.push_back("w" + std::to_string(i));
        return words;
    }
    /// Returns the remaining candidates, but at most 1000.
    static std::vector<std::shared_ptr<const CandidateInfo>> TakeCandidates() {
        std::vector<std::shared_ptr<const CandidateInfo>> all;
        while (all.size() < 1000) {
            const auto next = InputMethod::GetCandidate();
            if (next == CandidateInfo::NONE) break;
            all.push_back(next);
        }
        return all;
    }

    std::optional<engine::Application> app;
    engine::Ref<engine::SceneObject> host;
    inline static std::string s_engineResult;
    inline static Lines s_engineCommands;
};

}  // namespace Telvo::VR::IME
