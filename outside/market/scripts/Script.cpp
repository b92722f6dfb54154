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
    const auto index = static_cast<size_t>(place);
    const auto share = static_cast<float>(place - static_cast<double>(index));
    return engine::Lerp(Colours[index % 4], Colours[(index + 1) % 4], share);
}

}  // namespace

// Stores a parameter in the member with the same name, and shows the result.
void Script::UpdateScriptValue(const std::string& varName,
                               const Telvo::Zuzi::QEL::SCSceneLoader::SCValue& varValue,
                               const OnComplete& onComplete) {
    // `varValue` is a variant: a text, a number or nothing, which becomes null.
    const auto toJson = [](const auto& value) -> engine::JsonData {
        if constexpr (std::is_same_v<std::decay_t<decltype(value)>, std::monostate>)
            return nullptr;
        else
            return value;
    };
    const engine::JsonData json = std::visit(toJson, varValue);
    engine::ScriptModule::TypeOf(*this)->Set(*this, varName, json);
    Show();
    constexpr int Success = 0;
    if (onComplete) onComplete(Success);
}

void Script::SetBoardText(const std::string& text) const {
    Owner().Find("Board")->GetComponentBelow<engine::ui::Label>()->SetText(text);
}

void Moving::OnFrame() {
    try {
        Animate();
    } catch (const std::exception& error) {
        // Disable only this script. The others go on.
        engine::LogException(Type().Name(), error);
        SetEnabled(false);
    }
}

void Stall::Show() {
    SetBoardText(title);

    // If `awning` isn't a valid colour, the stripes are white.
    Colour colour = Colour::White();
    engine::ui::ReadHexColour(awning, colour);
    TintObject(*Owner().Find("Stripes"), colour);

    // Each child has one kind of goods. Show only the chosen one.
    const SceneObject& wares = *Owner().Find("Goods");
    for (size_t i = 0; i < wares.ChildCount(); ++i)
        wares.Child(i).SetActive(static_cast<int32_t>(i) == goods);
}

void Sway::Animate() {
    // How often the parts have swung so far. Add the position, so that neighbouring lanterns don't sway in
    // step.
    const double swings = engine::Now() / std::max(seconds, 0.1) + Transform().Position().z;
    // The right part is ahead of the left one by this share of a swing.
    constexpr double RightAhead = 0.37;
    for (const auto& [name, ahead] : {std::pair{"Left", 0.0}, {"Right", RightAhead}}) {
        const auto part = Owner().Find(name);
        if (!part) continue;
        constexpr double FullCircle = 6.2831853;  // in radians
        const double angle = FullCircle * (swings + ahead);
        // About the z axis, the part swings less far and more slowly.
        part->Transform().SetLocalEuler({degrees * static_cast<float>(std::sin(angle)), 0,
                                         degrees * 0.6f * static_cast<float>(std::sin(angle * 0.71))});
    }
}

void Stage::Animate() {
    // Seconds between two changes of the colours.
    constexpr double Interval = 0.1;
    if (engine::Now() < m_nextChange) return;
    m_nextChange = engine::Now() + Interval;

    // Position in the cycle of colours. Each lamp is one colour ahead of the one before.
    const double place = engine::Now() / std::max(seconds, 0.1);
    const SceneObject& lamps = *Owner().Find("Wood/Posts/Beam/Lamps");
    for (size_t i = 0; i < lamps.ChildCount(); ++i)
        TintObject(lamps.Child(i), StageColour(place + static_cast<double>(i)));
    // The second light is two colours ahead of the first.
    Owner().Find("Light1")->GetComponent<engine::Light>()->colour = StageColour(place);
    Owner().Find("Light2")->GetComponent<engine::Light>()->colour = StageColour(place + 2);
}

}  // namespace Market

SCRIPT_MODULE("Telvo.Zuzi.QEL.SCScripts", table) {
    using namespace Telvo::Zuzi::QEL::SCSceneLoader;
    // Each attribute makes a member a parameter, and tells scene editors how to show it.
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
