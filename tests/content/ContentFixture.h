#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/facade/Assembly.h"
#include "client/player/laser/EventSystemGUIProvider.h"
#include "client/scene/Assembly.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/media/VideoPlayer.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Theme.h"
#include "engine/ui/Ui.h"
#include "session/boards/Boards.h"
#include "session/boards/SpaceSign.h"
#include "session/figure/Figure.h"
#include "session/figure/Townsman.h"
#include "session/talk/ShowScreen.h"

/// An application with the shipped content. Every warning or error in the log fails the test.
class ContentTest : public testing::Test {
protected:
    ContentTest() {
        engine::Settings::Get().content = BUILD_FOLDER "/content";
        engine::Settings::Get().headless = true;
        app.clock.SetManual();
        m_sink = engine::Logger::Shared().SetSink([](engine::Severity severity, std::string_view line) {
            if (severity != engine::Severity::Log) ADD_FAILURE() << line;
        });
        engine::assets::Start(app);
        engine::audio::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        engine::render::RegisterRenderTypes();
        engine::ui::RegisterUiTypes();
        engine::ui::Theme::Current().Load();
        Telvo::Zuzi::QEL::SCSceneLoader::RegisterSceneTypes();
        engine::ComponentType::Register<Hotfix::Figure>();
        engine::ComponentType::Register<Hotfix::ShowScreen>();
        engine::ComponentType::Register<Hotfix::Townsman>();
        engine::ComponentType::Register<Hotfix::NewsBoard>();
        engine::ComponentType::Register<Hotfix::ShopSign>();
        engine::ComponentType::Register<Hotfix::SpaceSign>();
        engine::ComponentType::Register<engine::WebPage>();
        engine::ComponentType::Register<engine::VideoPlayer>();
        Telvo::VR::Vask::RegisterFacadeTypes();
        engine::ComponentType::Register<Telvo::VR::AddEventSystemGUI>();
    }
    ~ContentTest() override {
        engine::audio::Stop();
        engine::Logger::Shared().SetSink(m_sink);
    }

    /// Returns the root of a template. Unlike its instances, it isn't animated.
    engine::SceneObject& Load(const std::string& key) {
        const auto load = engine::Catalog::OfClient().LoadAsset<engine::Template>(key);
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
        m_kept.push_back(load->Result());
        return m_kept.back()->Root();
    }

    engine::Application app;

private:
    std::vector<engine::Asset<engine::Template>> m_kept;
    engine::Logger::Sink m_sink;
};
