#include "session/people/TownGuide.h"

#include <algorithm>
#include <cmath>

#include "client/facade/GlobalData.h"
#include "client/facade/NetworkAvatar.h"
#include "client/facade/NetworkPlayer.h"
#include "engine/base/Text.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Label.h"
#include "session/figure/Figure.h"

namespace Square {

using engine::JsonData;
using engine::Quaternion;
using engine::Vector3;
using Telvo::VR::Vask::GlobalData;

namespace {

using Variables = Telvo::VR::Vask::NetworkObject::CoreObject::VarPoolRecord;

float NumberOf(const JsonData& json) {
    constexpr double Largest = 1e5;
    const double number = json.AsDouble();
    if (!(std::abs(number) <= Largest)) throw engine::JsonError("a number is out of bounds");
    return static_cast<float>(number);
}

Vector3 PositionOf(const JsonData& json) {
    return {NumberOf(json.At(0)), NumberOf(json.At(1)), NumberOf(json.At(2))};
}

std::string ReadSaying(const JsonData& json) {
    /// Characters that can be read in a quarter of a minute, and don't cover the picture.
    constexpr size_t Longest = 88;
    std::u32string text = engine::ToCodePoints(json.AsText());
    std::ranges::replace(text, U'\n', U' ');
    if (text.size() > Longest) text.replace(Longest - 1, text.npos, U"…");
    return engine::ToUtf8(text);
}

/// Takes over what a variable lists, if it's there. Damaged entries are left out.
template <typename Entry>
void Learn(const Variables& variables, const char* name, std::vector<Entry>& entries,
           Entry (*read)(const JsonData&)) {
    const auto* text = std::get_if<std::string>(&variables->GetVar(name));
    if (!text) return;
    engine::Guarded(name, [&] {
        const auto json = JsonData::Parse(*text);
        entries.clear();
        for (const JsonData& entry : json.Elements())
            engine::Guarded(name, [&] { entries.push_back(read(entry)); });
    });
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
    m_self->OnReceiveVarPool += {this, [this](const Variables& variables, uint64_t) {
                                     Learn(variables, "usr.guide.walk", m_places, &ReadPlace);
                                     Learn(variables, "usr.guide.tips", m_tips, &ReadSaying);
                                 }};
    Hotfix::MakeTappable(Owner()).onTap += {this, &TownGuide::Answer};
    engine::ui::OnBeforeCanvases() += {this, &TownGuide::PlaceWords};
}

TownGuide::Place TownGuide::ReadPlace(const JsonData& json) {
    return {PositionOf(json.At("position")), NumberOf(json.At("turn"))};
}

void TownGuide::OnFrame() {
    Walk();
    if (m_self->Twin()->IsOwner()) GoOn();
    if (m_words->Active() && engine::Now() > m_speaksUntil) m_words->SetActive(false);
}

// --- His way

/// On to the place after the nearest one: whoever leads him from now on needs to know no more.
void TownGuide::GoOn() {
    constexpr double Rest = 7;
    if (m_walks) m_restsUntil = std::max(m_restsUntil, engine::Now() + Rest);
    if (m_places.empty() || engine::Now() < m_restsUntil) return;
    const auto nearest = std::ranges::min_element(m_places, {}, [this](const Place& place) {
        return engine::Distance(place.position, m_goal.position);
    });
    m_restsUntil = engine::Now() + Rest;
    const Place& next = m_places[static_cast<size_t>(nearest - m_places.begin() + 1) % m_places.size()];
    m_self->SetPositionAndRotation(next.position, Quaternion::Euler({0, next.turn, 0}), true);
}

void TownGuide::Walk() {
    /// Metres a second: his pace, and the one that the clip was made for.
    constexpr float Pace = 1.3f, ClipPace = 2;
    constexpr float DegreesPerSecond = 260, Farthest = 30;
    const float seconds = engine::FrameTime();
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
    m_speaksUntil = engine::Now() + Look + Reads * static_cast<double>(engine::ToCodePoints(text).size());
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
    m_self->SetPositionAndRotation(here, Quaternion::LookRotation(way.Level()), true);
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
