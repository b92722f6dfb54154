#include "outside/logic/scripts/people/TownGuide.h"

#include <algorithm>
#include <cmath>

#include "client/facade/GlobalData.h"
#include "client/facade/NetworkAvatar.h"
#include "client/facade/NetworkPlayer.h"
#include "client/facade/events/Events.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Label.h"

namespace Square {

using engine::JsonData;
using engine::Quaternion;
using engine::Vector3;
using Telvo::VR::Vask::GlobalData;
using Telvo::VR::Vask::Global::Event::TeleportEventListener;

namespace {

double Now() { return engine::Application::Get().clock.Time(); }

Vector3 PositionOf(const JsonData& json) {
    const auto at = [&](size_t axis) { return static_cast<float>(json.At(axis).AsDouble()); };
    return {at(0), at(1), at(2)};
}

}  // namespace

void TownGuide::OnCreated() {
    m_words = Owner().Find("Words");
    m_self = GetComponent<NetworkObject>();
    m_self->OnApplyTransform = {this, [this](Vector3 position, Quaternion rotation) {
                                    m_goal = {position, rotation.EulerAngles().y};
                                }};
    // Only then does the hook count.
    m_self->InitNewNetworkObject();
    m_self->OnReceiveVarPool +=
        {this, [this](const auto& variables, uint64_t) {
             engine::Guarded("What the town's guide is told", [&] { Learn(variables); });
         }};
    GetComponent<TeleportEventListener>()->onTriggerClick +=
        {this, [this](TeleportEventListener::GazeType) { Answer(); }};
    engine::ui::OnBeforeCanvases() += {this, &TownGuide::PlaceWords};
}

void TownGuide::Learn(const NetworkObject::CoreObject::VarPoolRecord& variables) {
    if (const auto* walk = std::get_if<std::string>(&variables->GetVar("usr.guide.walk"))) {
        const auto json = JsonData::Parse(*walk);
        std::vector<Place> places;
        for (const JsonData& place : json.Elements())
            places.push_back(
                {PositionOf(place.At("position")), static_cast<float>(place.At("turn").AsDouble())});
        m_places = std::move(places);
    }
    if (const auto* tips = std::get_if<std::string>(&variables->GetVar("usr.guide.tips"))) {
        const auto json = JsonData::Parse(*tips);
        std::vector<std::string> texts;
        for (const JsonData& text : json.Elements()) texts.push_back(text.AsText());
        m_tips = std::move(texts);
    }
}

void TownGuide::OnFrame() {
    Walk();
    if (m_self->Twin()->IsOwner()) GoOn();
    if (m_words->Active() && Now() > m_speaksUntil) m_words->SetActive(false);
}

// --- His way

/// On to the place after the nearest one: whoever leads him from now on needs to know no more.
void TownGuide::GoOn() {
    constexpr double Rest = 7;
    if (m_walks) m_restsUntil = std::max(m_restsUntil, Now() + Rest);
    if (m_places.empty() || Now() < m_restsUntil) return;
    const auto nearest = std::ranges::min_element(m_places, {}, [this](const Place& place) {
        return engine::Distance(place.position, m_goal.position);
    });
    m_restsUntil = Now() + Rest;
    const Place& next = m_places[static_cast<size_t>(nearest - m_places.begin() + 1) % m_places.size()];
    m_self->SetPositionAndRotation(next.position, Quaternion::Euler({0, next.turn, 0}), true);
}

void TownGuide::Walk() {
    /// Metres a second: his pace, and the one that the clip was made for.
    constexpr float Pace = 1.3f, ClipPace = 2;
    constexpr float DegreesPerSecond = 260, Farthest = 30;
    const float seconds = engine::Application::Get().clock.FrameTime();
    const Vector3 way = m_goal.position - Transform().Position();
    const float rest = way.Length(), step = Pace * seconds;
    m_walks = rest > step && rest < Farthest;
    Transform().SetPosition(m_walks ? Transform().Position() + way * (step / rest) : m_goal.position);

    const float heading = m_walks ? std::atan2(way.x, way.z) * engine::RadiansToDegrees : m_goal.turn,
                now = Transform().Euler().y, turn = std::remainder(heading - now, 360.0f),
                most = DegreesPerSecond * seconds;
    Transform().SetEuler({0, now + std::clamp(turn, -most, most), 0});

    // He is dressed a moment after he has come.
    if (!m_body) m_body = Owner().GetComponentBelow<engine::Animator>();
    if (!m_body || m_steps == m_walks) return;
    m_steps = m_walks;
    m_body->speed = m_walks ? Pace / ClipPace : 1;
    m_body->CrossFade(m_walks ? "walk" : "idle", 0.25f);
}

// --- His words

void TownGuide::Answer() {
    /// Seconds: for a look, and for each character.
    constexpr double Look = 2.5, Reads = 0.14;
    if (m_tips.empty()) return;
    const std::string& text = m_tips[m_nextTip++ % m_tips.size()];
    m_words->GetComponentBelow<engine::ui::Label>(true)->SetText(text);
    m_words->SetActive(true);
    m_speaksUntil = Now() + Look + Reads * static_cast<double>(engine::ToCodePoints(text).size());
    m_restsUntil = m_speaksUntil;
    if (m_self->Twin()->IsOwner()) return Attend();
    m_self->SetOwner([self = engine::Ref(this)](auto code, const auto&) {
        if (self && code == decltype(code){}) self->Attend();
    });
}

void TownGuide::Attend() {
    const auto& me = GlobalData::Instance().Me;
    const Vector3 here = Transform().Position(),
                  way = me && me->Avatar ? me->Avatar->Transform().Position() - here : Transform().Forward();
    m_self->SetPositionAndRotation(here, Quaternion::LookRotation({way.x, 0, way.z}), true);
}

/// Over his name, and as large on the screen; but before all that stands between him and the user, and not
/// beyond the picture's sides.
void TownGuide::PlaceWords() {
    constexpr float Head = 1.95f, NameHeight = 62, HalfWidth = 350, Lines = 720, FontSize = 32, Front = 1.5f;
    /// Of the text, in lines of the screen: near, where he is four metres away, and far.
    constexpr float Largest = 22, Smallest = 17, Near = 4;
    const auto camera = engine::Camera::Main();
    if (!camera || !m_words->Active()) return;
    const engine::Transform& eye = camera->Transform();
    const engine::Matrix lens = camera->Projection();
    Vector3 place = eye.PointToLocal(Transform().Position() + Vector3{0, Head, 0});
    const float depth = std::max(place.z, 0.1f), front = std::min(depth, Front),
                pixels = std::clamp(Largest * Near / depth, Smallest, Largest),
                size = pixels / FontSize * 2 * front / (Lines * lens.m[5]),
                side = std::max(front / lens.m[0] - HalfWidth * size, 0.0f);
    place = place * (front / depth);
    place.x = std::clamp(place.x, -side, side);
    place.y += NameHeight * size;
    m_words->Transform().SetPositionAndRotation(eye.PointToWorld(place), eye.Rotation());
    m_words->Transform().SetLocalScale(Vector3::One() * size);
}

}  // namespace Square
