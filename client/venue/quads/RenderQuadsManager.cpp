#include "client/venue/quads/RenderQuadsManager.h"

#include <algorithm>
#include <cmath>

#include "client/venue/FrameBudget.h"
#include "client/venue/quads/RenderQuads.h"
#include "engine/assets/AssetKinds.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/input/Input.h"
#include "engine/scene/Background.h"
#include "engine/scene/Scenes.h"

using engine::Vector3;

namespace {
engine::Ref<RenderQuadsManager> g_instance;
}

engine::Maybe<RenderQuadsManager> RenderQuadsManager::instance() { return g_instance.Get(); }

void RenderQuadsManager::OnStarted() {
    g_instance = this;
    const auto camera = engine::Scenes::Get().Find("Camera");
    m_mainCamera = camera ? camera->GetComponent<engine::Camera>() : nullptr;
    if (!m_mainCamera)
        return engine::LogError("{0} can't find the camera, an object named \"Camera\"", Owner().Name());
    m_playerTrans = &camera->Transform();
    bs = camera->GetComponent<BrightnessSaturationAndContrast>();
    if (!bs) {
        bs = camera->AddComponent<BrightnessSaturationAndContrast>();
        bs->briSatConShader = engine::Shader::Find("BrightnessSaturationAndContrast");
    }
    SetBs();
    Init();
}

void RenderQuadsManager::OnEnabled() {
    // Start the setup task again if deactivating this object has stopped it. Networked objects are inactive
    // until the server has sent their data.
    if (m_mainCamera && !ifInited) Init(m_seats);
}

void RenderQuadsManager::OnDestroyed() {
    if (g_instance == this) g_instance = nullptr;
}

void RenderQuadsManager::Init(const std::string& seatdatastring) {
    m_setup.Stop();
    ifInited = false;
    m_seats = seatdatastring;
    InitRenderQuads();
    m_setup = StartTask(ReadSeats(seatdatastring));
}

engine::Task<> RenderQuadsManager::ReadSeats(std::string seatdatastring) {
    engine::Asset<engine::TextFile> file;
    if (seatdatastring.empty()) {
        const auto list = engine::Resources::LoadAsync<engine::TextFile>("params/seatlist");
        co_await list;
        file = list->Result();
        if (!file || file->Text().empty())
            engine::LogError("Can't load the list of seats, so the stands stay empty: {0}", list->Error());
    }
    if (!seatdatastring.empty() || (file && !file->Text().empty())) {
        const auto read = engine::RunInBackground([file, text = std::move(seatdatastring)] {
            RegionMapProcessor::RegionMapProcessor regions;
            regions.SetSeatFromString(file ? file->Text() : text);
            return regions;
        });
        if (auto regions = co_await read; regions.inited) regionproc = std::move(regions);
    }
    co_await DistributeSeats();
    ifInited = working = true;
}

bool RenderQuadsManager::Filled() const {
    return ifInited && std::ranges::all_of(renderQuadLst, [](const Group& group) {
               return std::ranges::all_of(group.quads,
                                          [](const auto& quads) { return !quads || quads->Filled(); });
           });
}

void RenderQuadsManager::InitRenderQuads() {
    renderQuadLst.clear();
    for (RenderQuads* quads : engine::Scenes::Get().FindAll<RenderQuads>()) {
        const auto group =
            std::find_if(renderQuadLst.begin(), renderQuadLst.end(),
                         [&](const Group& candidate) { return candidate.orientation == quads->orientation; });
        if (group == renderQuadLst.end())
            renderQuadLst.push_back({quads->orientation, {engine::Ref<RenderQuads>(quads)}});
        else
            group->quads.emplace_back(quads);
    }
    std::sort(renderQuadLst.begin(), renderQuadLst.end(),
              [](const Group& a, const Group& b) { return a.orientation > b.orientation; });
}

engine::Task<> RenderQuadsManager::DistributeSeats() {
    if (renderQuadLst.empty()) co_return;
    const size_t slots = renderQuadLst.front().quads.size(), share = regionproc.seats.size() / slots;
    // Copy the order of the seats, since scripts may replace the seats while this task waits.
    const std::vector<int32_t> deck = regionproc.ShuffledSeats();
    for (size_t slot = 0; slot < slots; ++slot) {
        const size_t begin = slot * share, end = slot + 1 == slots ? deck.size() : begin + share;
        for (const Group& group : renderQuadLst) {
            if (slot >= group.quads.size()) {
                engine::LogError(
                    "Some spectators aren't shown: there are too few RenderQuads for the view direction {0}",
                    static_cast<int>(group.orientation));
                continue;
            }
            while (FrameBudget::IsUsedUp()) co_await engine::NextFrame();
            if (!group.quads[slot]) continue;
            RenderQuads& quads = *group.quads[slot];
            std::vector<int32_t> kept;
            std::copy_if(deck.begin() + static_cast<ptrdiff_t>(begin),
                         deck.begin() + static_cast<ptrdiff_t>(end), std::back_inserter(kept),
                         [&](int32_t seat) { return IfAddSeat(quads, seat); });
            quads.actualPeopleNum = static_cast<int32_t>(kept.size());
            quads.StartLoad(*this);
            for (size_t i = 0; i < kept.size(); ++i) quads.SetSeat(kept[i], static_cast<int32_t>(i));
            quads.Init();
        }
    }
}

bool RenderQuadsManager::IfAddSeat(const RenderQuads& quads, int32_t seatID) const {
    using CodeBook::OrientationAngle;
    if (static_cast<size_t>(seatID) >= regionproc.seats.size()) return false;
    const float above = regionproc.seats[static_cast<size_t>(seatID)].pos.y - PlayerPos().y;
    const auto seen = std::abs(above) <= 5 ? OrientationAngle::Horizontal
                      : above > 5          ? OrientationAngle::LookUp
                                           : OrientationAngle::LookDown;
    return quads.orientation == seen;
}

void RenderQuadsManager::SetDataFromString(const std::string& text) {
    engine::CatchAndLog("Can't read the code book",
                        [&] { CodeBook::CodeBook::instance().SetDataFromString(text); });
}

void RenderQuadsManager::SetBs() {
    if (bs) bs->Set(brightness, saturation, contrast);
}

void RenderQuadsManager::UpdateViewDis() {
    const float distance = PlayerPos().Length();
    ViewDis = distance <= 22 ? 0 : distance <= 30 ? 28 : distance <= 36 ? 20 : 10;
    CodeBook::CodeBook::instance().viewDistance = ViewDis;
}

Vector3 RenderQuadsManager::CameraPos() const {
    return m_mainCamera ? m_mainCamera->Transform().Position() : Vector3();
}

void RenderQuadsManager::SetCameraPos(Vector3 position) {
    if (m_mainCamera) m_mainCamera->Transform().SetPosition(position);
}

Vector3 RenderQuadsManager::PlayerPos() const {
    return m_playerTrans ? m_playerTrans->Position() : Vector3();
}

void RenderQuadsManager::OnFixedStep() {
    if (!working || !ifInited) return;
    for (const Group& group : renderQuadLst) {
        for (const auto& quads : group.quads) {
            if (quads) quads->OnFixedUpdate();
        }
    }
}

// --- For development

void RenderQuadsManager::OnFrame() {
    if (takesTestKey && engine::Input::Get().KeyWentDown(engine::ui::KeyCode::Space)) StartFeedTestData();
}

void RenderQuadsManager::StartFeedTestData() {
    m_feeder.Stop();
    m_feeder = StartTask(RepeatTestProduction());
}

engine::Task<> RenderQuadsManager::TestProduction() {
    if (!ifInited && !m_setup.Running()) Init();
    co_await m_setup;
    FeedTestData();
}

engine::Task<> RenderQuadsManager::RepeatTestProduction() {
    for (;;) {
        co_await TestProduction();
        co_await engine::Seconds(8);
    }
}

void RenderQuadsManager::FeedTestData() {
    std::vector<int32_t> heatmap(static_cast<size_t>(std::max(regionproc.length, 90)),
                                 test0 % 2 == 0 ? 40 : 45);
    heatmap[60] = test0 % 2 == 0 ? 25 : 20;
    regionproc.receiveHeatmap(heatmap, std::vector<int32_t>(heatmap.size()));
    ++test0;
}
