#include "session/fitting/SelfPortrait.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/backend/RestRecords.h"
#include "client/config/avatar/AvatarDefine.h"
#include "client/core/Utils.h"
#include "client/core/session/NetworkManager.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/JsonMapping.h"
#include "engine/render/Pixels.h"
#include "engine/render/SmallPicture.h"
#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/Background.h"
#include "session/fitting/Studio.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using Config::Define::Avatar::AvatarDefine;
using MetaCore::NetworkManager;
using MetaCore::Utils;

namespace {

/// Width and height of the portrait in pixels. It's drawn at `DrawnSide` and then scaled down to `Side`, so
/// that its edges are smooth.
constexpr int Side = 256, DrawnSide = 2 * Side;

/// Each player has one of these colours, so that portraits side by side are easy to tell apart.
constexpr engine::Colour BackgroundColours[] = {
    {0.62f, 0.80f, 0.93f, 1}, {0.97f, 0.84f, 0.58f, 1}, {0.70f, 0.84f, 0.72f, 1}, {0.83f, 0.76f, 0.93f, 1}};

uint64_t OwnPlayerId() { return NetworkManager::InitRole()->Id; }

/// Points the camera at the figure's face, which looks a little to the side.
void ArrangePortrait(Figure& figure, engine::Camera& camera) {
    // `EyesAboveBone`: height of the eyes above the head's bone. `Distance`: from the camera to the figure.
    // Both in metres.
    constexpr float EyesAboveBone = 0.08f, Distance = 0.88f, DegreesAside = 12;
    figure.Transform().SetLocalEuler({0, DegreesAside, 0});
    camera.Transform().SetLocalPosition({0, figure.HeadHeight() + EyesAboveBone, Distance});
    camera.fieldOfView = 28;
    camera.background = BackgroundColours[OwnPlayerId() % std::size(BackgroundColours)];
}

}  // namespace

void SelfPortrait::OnCreated() {
    m_figure = GetComponent<Figure>();
    m_figure->OnDressed += {this, &SelfPortrait::RenewIfOutdated};
}

/// Takes a new portrait if the current one doesn't show what the figure wears.
void SelfPortrait::RenewIfOutdated() {
    // Don't take the portrait before the server's list of items has arrived: until then, the figure wears the
    // default clothes instead of its own.
    if (!m_figure->IsDressed() || !Wardrobe::HasItemList()) return;

    // The address of a portrait ends with a hash of the look that it shows.
    const Look& worn = m_figure->CurrentLook();
    const std::string lookHash =
        "#" + Utils::MD5(engine::ToText(m_figure->StaticId()) + " " + worn.equipment + " " + worn.surfaceEx);

    // If a portrait is being taken right now, it may show an earlier look. Cancel it.
    m_renewal.Stop();
    RemoveStudio();
    const bool isUpToDate = NetworkManager::InitRole()->HeadIcon.ends_with(lookHash);
    if (!isUpToDate) m_renewal = StartTask(Renew(lookHash));
}

/// Removes the studio, with the figure that stands there.
void SelfPortrait::RemoveStudio() {
    if (m_studio) m_studio->Destroy();
}

/// Takes a new portrait and uploads it. `lookHash` is added to its address, so that RenewIfOutdated() can
/// tell which look it shows.
engine::Task<> SelfPortrait::Renew(std::string lookHash) {
    // Wait a moment: right after the user has arrived in a space or saved a look, other work is more urgent.
    co_await engine::Seconds(1);
    const uint64_t playerId = OwnPlayerId();
    std::string png = co_await TakePicture();
    RemoveStudio();
    // Another user may have signed in meanwhile.
    if (png.empty() || OwnPlayerId() != playerId) co_return;

    const std::string address = co_await UploadPicture(std::move(png));
    if (!address.empty()) Utils::SetAvartarHeadIcon(address + lookHash, /*callback=*/nullptr);
}

/// Takes the picture. Returns it as a PNG, or an empty string if that isn't possible.
engine::Task<std::string> SelfPortrait::TakePicture() {
    const auto target = engine::Asset<engine::RenderTexture>::Make(DrawnSide, DrawnSide);
    // Without OpenGL, no portrait can be drawn.
    if (target->Native() == 0) co_return "";

    // The studio of the fitting room's Mirror has the number 0.
    const Studio studio = Studio::Build(/*number=*/1);
    m_studio = studio.set;
    // The camera draws only once, when everything is ready. A SmallPicture has no shadows.
    studio.camera->SetEnabled(false);
    studio.camera->Owner().AddComponent<engine::SmallPicture>();

    // Dress a second figure like the player's own.
    const engine::Ref<Figure> figure =
        engine::SceneObject::Create("Figure", studio.set.Get())->AddComponent<Figure>();
    figure->woman = m_figure->StaticId() == AvatarDefine::AVATAR_STANDARD_FEMALE_ID;
    figure->equipment = m_figure->CurrentLook().equipment;
    figure->surfaceEx = m_figure->CurrentLook().surfaceEx;
    constexpr double TimeoutSeconds = 30;
    const bool isDressed =
        co_await engine::UntilOrTimeout(TimeoutSeconds, [figure] { return figure->IsDressed(); });
    if (!isDressed) co_return "";
    figure->UseFullDetail();

    // Stop the animation at its beginning, where the figure looks straight ahead.
    figure->Animator()->speed = 0;
    figure->Animator()->Play("idle");
    // Wait until the figure has taken this pose: poses are only applied after all tasks of a frame.
    co_await engine::NextFrame();
    co_await engine::NextFrame();

    ArrangePortrait(*figure, *studio.camera);
    studio.camera->target = target;
    studio.camera->Render();
    // Scale the picture down and compress it on another thread.
    const auto drawn = engine::RenderTexture::Read(target);
    const auto work = engine::RunInBackground([drawn] {
        const engine::DecodedPicture picture =
            engine::Shrink({DrawnSide, DrawnSide, {drawn->Bytes().begin(), drawn->Bytes().end()}}, Side);
        return engine::EncodePngPicture(picture.width, picture.height, picture.pixels.data());
    });
    co_return co_await work;
}

/// Uploads the picture. Returns its address, or an empty string if the server doesn't accept it.
engine::Task<std::string> SelfPortrait::UploadPicture(std::string png) {
    using namespace RestApi::Protocol;
    std::string address;
    const auto onResponse = [&address](int64_t, const engine::HttpHeaders&, const std::string& body) {
        engine::CatchAndLog("Response to the upload of a portrait", [&] {
            const auto answer = engine::FromJson<UserMaterialUploadResponse>(engine::JsonData::Parse(body));
            if (answer.code == 0 && answer.data) address = answer.data->thumb_img_url;
        });
    };
    const auto onError = [](int64_t status, const std::string& error) {
        engine::LogWarning("Can't upload the user's new portrait: {0} {1}", status, error);
    };

    constexpr int TimeoutSeconds = 30;
    constexpr bool WithAccount = true;
    engine::Task<> request = RestApiManager::_http(HttpProtocol::MATERIAL_UPLOAD_PHOTO_URL(), "POST",
                                                   std::move(png), {{"Content-Type", "image/png"}},
                                                   onResponse, onError, TimeoutSeconds, WithAccount);
    co_await std::move(request);
    co_return address;
}

}  // namespace Hotfix
