#include "session/people/TownGuide.h"

#include <algorithm>
#include <cmath>

#include "client/facade/GlobalData.h"
#include "client/facade/NetworkAvatar.h"
#include "client/facade/NetworkPlayer.h"
#include "client/facade/Records.h"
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
using Telvo::VR::Vask::NetworkErrorCode;

namespace {

using Variables = Telvo::VR::Vask::NetworkObject::CoreObject::VarPoolRecord;

/// The guide's walking speed, in metres per second.
constexpr float Pace = 1.3f;

float ReadNumber(const JsonData& json) {
    constexpr double Largest = 1e5;
    const double number = json.AsDouble();
    const bool isInRange = std::abs(number) <= Largest;
    if (!isInRange) throw engine::JsonError("a number is out of range");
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

    const auto onMoved = [this](Vector3 position, Quaternion rotation) {
        m_goal = {position, rotation.EulerAngles().y};
    };
    m_self->OnApplyTransform = {this, onMoved};
    // Call this again after setting OnApplyTransform, or that hook has no effect.
    m_self->InitNewNetworkObject();

    const auto onVariables = [this](const Variables& variables, uint64_t /*time*/) {
        ReadList(variables, "usr.guide.walk", m_places, &ReadPlace);
        ReadList(variables, "usr.guide.tips", m_tips, &ReadTip);
    };
    m_self->OnReceiveVarPool += {this, onVariables};

    Hotfix::MakeTappable(Owner()).onTap += {this, &TownGuide::ShowNextTip};
    engine::ui::OnBeforeCanvases() += {this, &TownGuide::PlaceSpeechText};
}

TownGuide::Place TownGuide::ReadPlace(const JsonData& json) {
    return {ReadPosition(json.At("position")), ReadNumber(json.At("turn"))};
}

void TownGuide::OnFrame() {
    Walk();
    // Only one client chooses his way, so that all users see him at the same place.
    if (m_self->Twin()->IsOwner()) GoToNextPlace();
    if (m_words->Active() && engine::Now() > m_speaksUntil) m_words->SetActive(false);
}

// --- Walking

/// When the guide has rested, sends him to the next place: in `m_places`, the one after the place that is
/// nearest to him. So a client that takes over the guide doesn't have to know where he has been.
void TownGuide::GoToNextPlace() {
    constexpr double RestSeconds = 7;
    // His rest begins when he arrives. So while he still walks, put off its end.
    if (m_walks) m_restsUntil = std::max(m_restsUntil, engine::Now() + RestSeconds);
    if (m_places.empty() || engine::Now() < m_restsUntil) return;

    const auto distanceToGuide = [this](const Place& place) {
        return engine::Distance(place.position, m_goal.position);
    };
    const auto nearest = std::ranges::min_element(m_places, {}, distanceToGuide);
    const auto nextIndex = static_cast<size_t>(nearest - m_places.begin() + 1) % m_places.size();
    const Place& next = m_places[nextIndex];
    m_restsUntil = engine::Now() + RestSeconds;
    // This only sets `m_goal`, here and on the other clients. Walk() then moves him there.
    m_self->SetPositionAndRotation(next.position, Quaternion::Euler({0, next.turn, 0}), /*isSync=*/true);
}

void TownGuide::Walk() {
    constexpr float DegreesPerSecond = 260;
    // If the goal is farther away than this, in metres, the guide appears there at once.
    constexpr float Farthest = 30;
    const float seconds = engine::FrameTime();

    const Vector3 way = m_goal.position - Transform().Position();
    const float distance = way.Length();
    const float step = Pace * seconds;
    m_walks = distance > step && distance < Farthest;
    Transform().SetPosition(m_walks ? Transform().Position() + way * (step / distance) : m_goal.position);

    // While he walks, he looks ahead. Turn him the shorter way round.
    const float wantedHeading = m_walks ? std::atan2(way.x, way.z) * engine::RadiansToDegrees : m_goal.turn;
    const float heading = Transform().Euler().y;
    const float turn = std::remainder(wantedHeading - heading, 360.0f);
    const float largestTurn = DegreesPerSecond * seconds;
    Transform().SetEuler({0, heading + std::clamp(turn, -largestTurn, largestTurn), 0});

    ShowWalkingAnimation();
}

void TownGuide::ShowWalkingAnimation() {
    // The guide's body is created a moment later than his object.
    if (!m_body) m_body = Owner().GetComponentBelow<engine::Animator>();
    if (!m_body || m_showsWalk == m_walks) return;
    m_showsWalk = m_walks;

    // The walking speed for which the animation was made, in metres per second.
    constexpr float ClipPace = 2;
    constexpr float BlendSeconds = 0.25f;
    m_body->speed = m_walks ? Pace / ClipPace : 1;
    m_body->CrossFade(m_walks ? "walk" : "idle", BlendSeconds);
}

// --- Speaking

void TownGuide::ShowNextTip() {
    if (m_tips.empty()) return;
    const std::string& text = m_tips[m_nextTip % m_tips.size()];
    ++m_nextTip;
    m_words->GetComponentBelow<engine::ui::Label>(/*withInactive=*/true)->SetText(text);
    m_words->SetActive(true);

    // Show the words for as long as the user needs to notice and read them. The guide stays there meanwhile.
    constexpr double SecondsToNotice = 2.5, SecondsPerCharacter = 0.14;
    const auto length = static_cast<double>(engine::ToCodePoints(text).size());
    m_speaksUntil = engine::Now() + SecondsToNotice + SecondsPerCharacter * length;
    m_restsUntil = m_speaksUntil;

    // Only the client that owns the guide can move him.
    if (m_self->Twin()->IsOwner()) {
        FaceUser();
        return;
    }
    const auto onResponse = [self = engine::Ref(this)](NetworkErrorCode code, const auto&) {
        if (self && code == NetworkErrorCode::Success) self->FaceUser();
    };
    m_self->SetOwner(onResponse);
}

void TownGuide::FaceUser() {
    const auto& me = GlobalData::Instance().Me;
    const Vector3 position = Transform().Position();
    const bool hasAvatar = me && me->Avatar;
    const Vector3 direction =
        hasAvatar ? me->Avatar->Transform().Position() - position : Transform().Forward();
    m_self->SetPositionAndRotation(position, Quaternion::LookRotation(direction.Horizontal()),
                                   /*isSync=*/true);
}

/// Places the guide's words above his name, in a similar size, and keeps them within the left and right edges
/// of the screen. Objects between him and the user don't hide the words.
void TownGuide::PlaceSpeechText() {
    const auto camera = engine::Camera::Main();
    if (!camera || !m_words->Active()) return;
    const engine::Transform& eye = camera->Transform();
    const engine::Matrix projection = camera->Projection();

    // The position of his head, relative to the camera.
    constexpr float HeadHeight = 1.95f;
    Vector3 position = eye.PointToLocal(Transform().Position() + Vector3{0, HeadHeight, 0});
    const float depth = std::max(position.z, 0.1f);
    // Place the words on the line between the camera and his head, at most this far from the camera. So
    // hardly anything can be in front of them.
    constexpr float FarthestWords = 1.5f;
    const float wordsDepth = std::min(depth, FarthestWords);

    // Font size on a screen that is 720 pixels high: `Largest` if the guide is up to `Near` metres away. If
    // he is farther away, the text gets smaller, down to `Smallest`.
    constexpr float Largest = 22, Smallest = 17, Near = 4, ScreenHeight = 720;
    const float fontPixels = std::clamp(Largest * Near / depth, Smallest, Largest);
    // The scale with which the label's font has this size on the screen. At the depth d, the view is
    // 2 * d / projection.m[5] metres high, and 2 * d / projection.m[0] metres wide.
    constexpr float LabelFontSize = 32;
    const float scale = fontPixels / LabelFontSize * 2 * wordsDepth / (ScreenHeight * projection.m[5]);

    // Sizes in the label's own units: half its width, and the height of the name below it.
    constexpr float HalfWidth = 350, NameHeight = 62;
    const float farthestSide = std::max(wordsDepth / projection.m[0] - HalfWidth * scale, 0.0f);
    position = position * (wordsDepth / depth);
    position.x = std::clamp(position.x, -farthestSide, farthestSide);
    position.y += NameHeight * scale;

    m_words->Transform().SetPositionAndRotation(eye.PointToWorld(position), eye.Rotation());
    m_words->Transform().SetLocalScale(Vector3::One() * scale);
}

}  // namespace Square
