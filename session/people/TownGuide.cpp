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

/// The guide's walking speed.
constexpr float MetresPerSecond = 1.3f;

/// Reads a coordinate or an angle. Throws a JsonError if it's too large to be right.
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

/// Returns a sentence from the server as a single line, cut to a length that the user can read.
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
    m_speechText = Owner().Find("Words");
    m_self = GetComponent<NetworkObject>();

    const auto onMoved = [this](Vector3 position, Quaternion rotation) {
        m_goal = {position, rotation.EulerAngles().y};
    };
    m_self->OnApplyTransform = {this, onMoved};
    // The NetworkObject has called this already. Call it again, because it's what makes a new hook take
    // effect.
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
    // Only one client, the guide's owner, chooses where he goes. So all users see him at the same place.
    if (m_self->Twin()->IsOwner()) GoToNextPlace();
    if (m_speechText->Active() && engine::Now() > m_speaksUntil) m_speechText->SetActive(false);
}

// --- Walking

/// When the guide has rested, sends him to the next place: in `m_places`, the one after the place that is
/// nearest to him. So a client that takes over the guide doesn't have to know where he has been.
void TownGuide::GoToNextPlace() {
    constexpr double RestSeconds = 7;
    // His rest begins when he arrives. So put off its end while he walks, unless ShowNextTip() has set a
    // later one.
    if (m_isWalking) m_restsUntil = std::max(m_restsUntil, engine::Now() + RestSeconds);
    if (m_places.empty() || engine::Now() < m_restsUntil) return;

    const auto distanceToGuide = [this](const Place& place) {
        return engine::Distance(place.position, m_goal.position);
    };
    const auto nearest = std::ranges::min_element(m_places, {}, distanceToGuide);
    const auto nextIndex = static_cast<size_t>(nearest - m_places.begin() + 1) % m_places.size();
    const Place& next = m_places[nextIndex];
    m_restsUntil = engine::Now() + RestSeconds;
    // This only sets `m_goal`, here and on the other clients. Walk() then moves him there.
    m_self->SetPositionAndRotation(next.position, Quaternion::Euler({0, next.heading, 0}), /*isSync=*/true);
}

/// Moves the guide towards `m_goal`, by the distance that he walks in one frame.
void TownGuide::Walk() {
    constexpr float DegreesPerSecond = 260;
    // If the goal is farther away than this, the guide appears there at once.
    constexpr float MaxWalkDistance = 30;
    const float seconds = engine::FrameTime();

    const Vector3 toGoal = m_goal.position - Transform().Position();
    const float distance = toGoal.Length();
    const float step = MetresPerSecond * seconds;
    m_isWalking = distance > step && distance < MaxWalkDistance;
    Transform().SetPosition(m_isWalking ? Transform().Position() + toGoal * (step / distance)
                                        : m_goal.position);

    // While he walks, he looks ahead. At the goal, he turns to the direction that belongs to it. Turn him the
    // shorter way round.
    const float wantedHeading =
        m_isWalking ? std::atan2(toGoal.x, toGoal.z) * engine::RadiansToDegrees : m_goal.heading;
    const float heading = Transform().Euler().y;
    const float turn = std::remainder(wantedHeading - heading, 360.0f);
    const float largestTurn = DegreesPerSecond * seconds;
    Transform().SetEuler({0, heading + std::clamp(turn, -largestTurn, largestTurn), 0});

    ShowWalkingAnimation();
}

/// Blends between the animations for walking and for standing when the guide begins or stops to walk.
void TownGuide::ShowWalkingAnimation() {
    // The guide's body is created a moment later than his object.
    if (!m_body) m_body = Owner().GetComponentBelow<engine::Animator>();
    if (!m_body || m_showsWalkAnimation == m_isWalking) return;
    m_showsWalkAnimation = m_isWalking;

    // The walking speed for which the animation was made.
    constexpr float ClipMetresPerSecond = 2;
    constexpr float BlendSeconds = 0.25f;
    m_body->speed = m_isWalking ? MetresPerSecond / ClipMetresPerSecond : 1;
    m_body->CrossFade(m_isWalking ? "walk" : "idle", BlendSeconds);
}

// --- Speaking

/// Called when the user taps the guide. Shows a sentence above him, and makes him stop and turn to the user.
void TownGuide::ShowNextTip() {
    if (m_tips.empty()) return;
    const std::string& text = m_tips[m_nextTip % m_tips.size()];
    ++m_nextTip;
    m_speechText->GetComponentBelow<engine::ui::Label>(/*withInactive=*/true)->SetText(text);
    m_speechText->SetActive(true);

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
    // So take the guide over first.
    const auto onResponse = [self = engine::Ref(this)](NetworkErrorCode code, const auto&) {
        if (self && code == NetworkErrorCode::Success) self->FaceUser();
    };
    m_self->SetOwner(onResponse);
}

/// Makes the guide stop and look at the user: gives him a new goal, which is where he is now.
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
    if (!camera || !m_speechText->Active()) return;
    const engine::Transform& eye = camera->Transform();
    // At a distance of 1 metre, the view is 2 / widthFactor metres wide and 2 / heightFactor metres high.
    const engine::Matrix projection = camera->Projection();
    const float widthFactor = projection.m[0], heightFactor = projection.m[5];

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
    // Metres per unit of the label, so that its font has this size on the screen. At the distance of the
    // words, a pixel is 2 * wordsDepth / (ScreenHeight * heightFactor) metres high.
    constexpr float LabelFontSize = 32;
    const float scale = fontPixels / LabelFontSize * 2 * wordsDepth / (ScreenHeight * heightFactor);

    // Sizes in the label's own units: half its width, and the height of the name below it.
    constexpr float HalfWidth = 350, NameHeight = 62;
    // How far the label's middle can be from the middle of the view.
    const float farthestSide = std::max(wordsDepth / widthFactor - HalfWidth * scale, 0.0f);
    // Move the position towards the camera, then away from the edges and above the name.
    position = position * (wordsDepth / depth);
    position.x = std::clamp(position.x, -farthestSide, farthestSide);
    position.y += NameHeight * scale;

    m_speechText->Transform().SetPositionAndRotation(eye.PointToWorld(position), eye.Rotation());
    m_speechText->Transform().SetLocalScale(Vector3::One() * scale);
}

}  // namespace Square
