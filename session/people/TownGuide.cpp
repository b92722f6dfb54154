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

float ReadNumber(const JsonData& json) {
    constexpr double Largest = 1e5;
    const double number = json.AsDouble();
    if (!(std::abs(number) <= Largest)) throw engine::JsonError("a number is out of range");
    return static_cast<float>(number);
}

Vector3 ReadPosition(const JsonData& json) {
    return {ReadNumber(json.At(0)), ReadNumber(json.At(1)), ReadNumber(json.At(2))};
}

std::string ReadTip(const JsonData& json) {
    // Maximum length of a sentence, in characters. The user can read that much within 15 seconds, and it
    // doesn't cover too much of the view.
    constexpr size_t Longest = 88;
    std::u32string text = engine::ToCodePoints(json.AsText());
    std::ranges::replace(text, U'\n', U' ');
    if (text.size() > Longest) text.replace(Longest - 1, text.npos, U"…");
    return engine::ToUtf8(text);
}

/// Replaces `entries` with the list in the variable `name`, which is JSON. `read` converts each entry. Skips
/// damaged entries. Changes nothing if the variable doesn't exist or isn't valid JSON.
template <typename Entry>
void ReadList(const Variables& variables, const char* name, std::vector<Entry>& entries,
              Entry (*read)(const JsonData&)) {
    const auto* text = std::get_if<std::string>(&variables->GetVar(name));
    if (!text) return;
    engine::CatchAndLog(name, [&] {
        const auto json = JsonData::Parse(*text);
        entries.clear();
        for (const JsonData& entry : json.Elements())
            engine::CatchAndLog(name, [&] { entries.push_back(read(entry)); });
    });
}

}  // namespace

void TownGuide::OnCreated() {
    m_words = Owner().Find("Words");
    m_self = GetComponent<NetworkObject>();
    m_self->OnApplyTransform = {this, [this](Vector3 position, Quaternion rotation) {
                                    m_goal = {position, rotation.EulerAngles().y};
                                }};
    // Call this again after setting OnApplyTransform, or that hook has no effect.
    m_self->InitNewNetworkObject();
    m_self->OnReceiveVarPool += {this, [this](const Variables& variables, uint64_t) {
                                     ReadList(variables, "usr.guide.walk", m_places, &ReadPlace);
                                     ReadList(variables, "usr.guide.tips", m_tips, &ReadTip);
                                 }};
    Hotfix::MakeTappable(Owner()).onTap += {this, &TownGuide::ShowNextTip};
    engine::ui::OnBeforeCanvases() += {this, &TownGuide::PlaceSpeechText};
}

TownGuide::Place TownGuide::ReadPlace(const JsonData& json) {
    return {ReadPosition(json.At("position")), ReadNumber(json.At("turn"))};
}

void TownGuide::OnFrame() {
    Walk();
    if (m_self->Twin()->IsOwner()) GoToNextPlace();
    if (m_words->Active() && engine::Now() > m_speaksUntil) m_words->SetActive(false);
}

// --- Walking

/// When the guide has rested, sends him to the next place: in `m_places`, the one after the place that is
/// nearest to him. So a client that takes over the guide doesn't have to know where he has been.
void TownGuide::GoToNextPlace() {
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
    // Speeds in metres per second. `Pace`: the guide's walking speed. `ClipPace`: the speed for which the
    // animation was made.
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

    // The guide's body is created a moment later than his object.
    if (!m_body) m_body = Owner().GetComponentBelow<engine::Animator>();
    if (!m_body || m_showsWalk == m_walks) return;
    m_showsWalk = m_walks;
    m_body->speed = m_walks ? Pace / ClipPace : 1;
    m_body->CrossFade(m_walks ? "walk" : "idle", 0.25f);
}

// --- Speaking

void TownGuide::ShowNextTip() {
    // How long the guide's words are visible, in seconds: `Look` plus `Reads` for each character.
    constexpr double Look = 2.5, Reads = 0.14;
    if (m_tips.empty()) return;
    const std::string& text = m_tips[m_nextTip++ % m_tips.size()];
    m_words->GetComponentBelow<engine::ui::Label>(true)->SetText(text);
    m_words->SetActive(true);
    m_speaksUntil = engine::Now() + Look + Reads * static_cast<double>(engine::ToCodePoints(text).size());
    m_restsUntil = m_speaksUntil;
    if (m_self->Twin()->IsOwner()) return FaceUser();
    m_self->SetOwner([self = engine::Ref(this)](auto code, const auto&) {
        if (self && code == decltype(code){}) self->FaceUser();
    });
}

void TownGuide::FaceUser() {
    const auto& me = GlobalData::Instance().Me;
    const Vector3 here = Transform().Position(),
                  way = me && me->Avatar ? me->Avatar->Transform().Position() - here : Transform().Forward();
    m_self->SetPositionAndRotation(here, Quaternion::LookRotation(way.Horizontal()), true);
}

/// Places the guide's words above his name, in a similar size, and keeps them within the left and right edges
/// of the screen. Objects between him and the user don't hide the words.
void TownGuide::PlaceSpeechText() {
    constexpr float Head = 1.95f, NameHeight = 62, HalfWidth = 350, Lines = 720, FontSize = 32, Front = 1.5f;
    // Font size on a screen that is 720 pixels high: `Largest` if the guide is up to `Near` metres away. If
    // he is farther away, the text gets smaller, down to `Smallest`.
    constexpr float Largest = 22, Smallest = 17, Near = 4;
    const auto camera = engine::Camera::Main();
    if (!camera || !m_words->Active()) return;
    const engine::Transform& eye = camera->Transform();
    const engine::Matrix lens = camera->Projection();
    Vector3 position = eye.PointToLocal(Transform().Position() + Vector3{0, Head, 0});
    const float depth = std::max(position.z, 0.1f), front = std::min(depth, Front),
                pixels = std::clamp(Largest * Near / depth, Smallest, Largest),
                size = pixels / FontSize * 2 * front / (Lines * lens.m[5]),
                side = std::max(front / lens.m[0] - HalfWidth * size, 0.0f);
    position = position * (front / depth);
    position.x = std::clamp(position.x, -side, side);
    position.y += NameHeight * size;
    m_words->Transform().SetPositionAndRotation(eye.PointToWorld(position), eye.Rotation());
    m_words->Transform().SetLocalScale(Vector3::One() * size);
}

}  // namespace Square
