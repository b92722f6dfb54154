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
#include "engine/scene/Answer.h"
#include "engine/scene/Background.h"
#include "session/fitting/Studio.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using Config::Define::Avatar::AvatarDefine;
using MetaCore::NetworkManager;
using MetaCore::Utils;

namespace {

/// Of the picture that is sent, in pixels. It's drawn larger, so that its edges are smooth.
constexpr int Side = 256, DrawnSide = 2 * Side;

/// What is behind people, so that those who stand together differ.
constexpr engine::Colour Grounds[] = {
    {0.62f, 0.80f, 0.93f, 1}, {0.97f, 0.84f, 0.58f, 1}, {0.70f, 0.84f, 0.72f, 1}, {0.83f, 0.76f, 0.93f, 1}};

uint64_t OwnRole() { return NetworkManager::InitRole()->Id; }

}  // namespace

void SelfPortrait::OnCreated() {
    m_figure = GetComponent<Figure>();
    m_figure->OnDressed += {this, &SelfPortrait::Check};
}

void SelfPortrait::Check() {
    // Before the own clothes are known it wears others.
    if (!m_figure->IsDressed() || !Wardrobe::KnowsItems()) return;
    const Look& worn = m_figure->Worn();
    const std::string look =
        "#" + Utils::MD5(engine::ToText(m_figure->StaticId()) + " " + worn.equipment + " " + worn.surfaceEx);
    m_work.Stop();
    Clear();
    if (!NetworkManager::InitRole()->HeadIcon.ends_with(look)) m_work = StartTask(Renew(look));
}

void SelfPortrait::Clear() {
    if (m_studio) m_studio->Destroy();
}

engine::Task<> SelfPortrait::Renew(std::string look) {
    // Whoever has just arrived or saved waits for other things.
    co_await engine::Seconds(1);
    const uint64_t role = OwnRole();
    std::string png = co_await Take();
    Clear();
    // Somebody else may have signed in meanwhile.
    if (png.empty() || OwnRole() != role) co_return;
    const std::string address = co_await Send(std::move(png));
    if (!address.empty()) Utils::SetAvartarHeadIcon(address + look, nullptr);
}

engine::Task<std::string> SelfPortrait::Take() {
    const auto target = engine::Asset<engine::RenderTexture>::Make(DrawnSide, DrawnSide);
    // Without a graphics card there are no pictures.
    if (target->Native() == 0) co_return "";
    const Studio studio = Studio::Build(1);
    m_studio = studio.set;
    studio.camera->SetEnabled(false);
    studio.camera->Owner().AddComponent<engine::SmallPicture>();
    const engine::Ref<Figure> figure =
        engine::SceneObject::Create("Figure", studio.set.Get())->AddComponent<Figure>();
    figure->woman = m_figure->StaticId() == AvatarDefine::AVATAR_STANDARD_FEMALE_ID;
    figure->equipment = m_figure->Worn().equipment;
    figure->surfaceEx = m_figure->Worn().surfaceEx;
    constexpr double Patience = 30;
    if (!co_await engine::Within(Patience, [figure] { return figure->IsDressed(); })) co_return "";
    figure->ShowCloseUp();
    // Looking ahead, as the clip begins.
    figure->Animator()->speed = 0;
    figure->Animator()->Play("idle");
    co_await engine::NextFrame();
    co_await engine::NextFrame();

    constexpr float Eyes = 0.08f, Distance = 0.88f, Turn = 12;
    figure->Transform().SetLocalEuler({0, Turn, 0});
    studio.camera->Transform().SetLocalPosition({0, figure->HeadHeight() + Eyes, Distance});
    studio.camera->fieldOfView = 28;
    studio.camera->background = Grounds[OwnRole() % std::size(Grounds)];
    studio.camera->target = target;
    studio.camera->Render();
    const auto drawn = engine::RenderTexture::Read(target);
    const auto work = engine::Background([drawn] {
        const engine::DecodedPicture picture =
            engine::Shrink({DrawnSide, DrawnSide, {drawn->Bytes().begin(), drawn->Bytes().end()}}, Side);
        return engine::EncodePngPicture(picture.width, picture.height, picture.pixels.data());
    });
    co_return co_await work;
}

engine::Task<std::string> SelfPortrait::Send(std::string png) {
    using namespace RestApi::Protocol;
    std::string address;
    const auto taken = [&address](int64_t, const engine::HttpHeaders&, const std::string& body) {
        engine::Guarded("The answer to a portrait", [&] {
            const auto answer = engine::FromJson<UserMaterialUploadResponse>(engine::JsonData::Parse(body));
            if (answer.code == 0 && answer.data) address = answer.data->thumb_img_url;
        });
    };
    const auto failed = [](int64_t status, const std::string& error) {
        engine::LogWarning("No new portrait: {0} {1}", status, error);
    };
    constexpr int Limit = 30;
    engine::Task<> request =
        RestApiManager::_http(HttpProtocol::MATERIAL_UPLOAD_PHOTO_URL(), "POST", std::move(png),
                              {{"Content-Type", "image/png"}}, taken, failed, Limit, true);
    co_await std::move(request);
    co_return address;
}

}  // namespace Hotfix
