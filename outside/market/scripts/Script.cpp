#include "outside/market/scripts/Script.h"

#include <cmath>

#include "engine/render/Light.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Application.h"
#include "engine/script/ModuleTable.h"
#include "engine/script/ScriptModule.h"
#include "engine/ui/text/Markup.h"
#include "engine/ui/widgets/Label.h"
#include "outside/market/scripts/Cinema.h"
#include "outside/market/scripts/Mascot.h"

namespace Market {

using engine::Colour;
using engine::SceneObject;

namespace {

void TintObject(const SceneObject& object, Colour colour) {
    engine::PropertyBlock block;
    block.SetColour("_Color", colour);
    for (engine::Renderer* renderer : object.GetComponentsBelow<engine::Renderer>())
        renderer->SetPropertyBlock(block);
}

/// Returns a colour from the cycle of the stage's lights: four colours, from warm to cold. If `place` isn't a
/// whole number, blends the two nearest ones.
Colour StageColour(double place) {
    static constexpr Colour Colours[] = {
        {1.0f, 0.55f, 0.30f, 1}, {0.95f, 0.30f, 0.50f, 1}, {0.45f, 0.45f, 1.0f, 1}, {0.35f, 0.85f, 0.80f, 1}};
    const auto whole = static_cast<size_t>(place);
    const auto part = static_cast<float>(place - static_cast<double>(whole));
    return engine::Lerp(Colours[whole % 4], Colours[(whole + 1) % 4], part);
}

}  // namespace

void Script::UpdateScriptValue(const std::string& varName,
                               const Telvo::Zuzi::QEL::SCSceneLoader::SCValue& varValue,
                               const OnComplete& onComplete) {
    const auto json = std::visit(
        [](const auto& value) -> engine::JsonData {
            if constexpr (std::is_same_v<std::decay_t<decltype(value)>, std::monostate>)
                return nullptr;
            else
                return value;
        },
        varValue);
    engine::ScriptModule::TypeOf(*this)->Set(*this, varName, json);
    Show();
    if (onComplete) onComplete(0);
}

void Script::SetBoardText(const std::string& text) const {
    Owner().Find("Board")->GetComponentBelow<engine::ui::Label>()->SetText(text);
}

void Moving::OnFrame() {
    try {
        Animate();
    } catch (const std::exception& error) {
        engine::LogException(Type().Name(), error);
        SetEnabled(false);
    }
}

void Stall::Show() {
    SetBoardText(title);
    Colour colour = Colour::White();
    engine::ui::ReadHexColour(awning, colour);
    TintObject(*Owner().Find("Stripes"), colour);
    const SceneObject& wares = *Owner().Find("Goods");
    for (size_t i = 0; i < wares.ChildCount(); ++i)
        wares.Child(i).SetActive(static_cast<int32_t>(i) == goods);
}

void Sway::Animate() {
    // Add the position, so that neighbouring lanterns don't sway in step.
    const double place = engine::Now() / std::max(seconds, 0.1) + Transform().Position().z;
    for (const auto& [name, ahead] : {std::pair{"Left", 0.0}, {"Right", 0.37}}) {
        const auto hung = Owner().Find(name);
        if (!hung) continue;
        const double turn = 6.2831853 * (place + ahead);
        hung->Transform().SetLocalEuler({degrees * static_cast<float>(std::sin(turn)), 0,
                                         degrees * 0.6f * static_cast<float>(std::sin(turn * 0.71))});
    }
}

void Stage::Animate() {
    constexpr double Step = 0.1;
    if (engine::Now() < m_next) return;
    m_next = engine::Now() + Step;
    const double place = engine::Now() / std::max(seconds, 0.1);
    const SceneObject& lamps = *Owner().Find("Wood/Posts/Beam/Lamps");
    for (size_t i = 0; i < lamps.ChildCount(); ++i)
        TintObject(lamps.Child(i), StageColour(place + static_cast<double>(i)));
    Owner().Find("Light1")->GetComponent<engine::Light>()->colour = StageColour(place);
    Owner().Find("Light2")->GetComponent<engine::Light>()->colour = StageColour(place + 2);
}

}  // namespace Market

SCRIPT_MODULE("Telvo.Zuzi.QEL.SCScripts", table) {
    using namespace Telvo::Zuzi::QEL::SCSceneLoader;
    const SCComponentParamAttribute text(SCParamType::Text), number(SCParamType::RangeInt),
        film(SCParamType::Video);
    table.Add<Market::Stall>().Annotate("title", text).Annotate("awning", text).Annotate("goods", number);
    table.Add<Market::Sway>().Annotate("degrees", text).Annotate("seconds", text);
    table.Add<Market::Stage>().Annotate("title", text).Annotate("seconds", text);
    table.Add<Market::Cinema>()
        .Annotate(SCComponentClassAttribute(SCComponentType::Video))
        .Annotate("title", text)
        .Annotate("film", film);
    table.Add<Market::Mascot>();
}
