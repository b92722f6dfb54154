#include <chrono>
#include <thread>

#include "bench/Benchmark.h"
#include "client/core/Assembly.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/Assembly.h"
#include "client/world/protocol/IWorldService.h"
#include "engine/assets/Content.h"
#include "engine/device/Folders.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "outside/looks/LookGenerator.h"
#include "session/guests/Avatars.h"
#include "tests/client/world/FakeLibrary.h"
#include "tests/session/FigureTables.h"

// Measures what a crowd of people costs, from parsing the world server's messages to posing their bodies.
// Nothing is drawn.

namespace {

using namespace Telvo::Zuzi::QEL;
using MetaCore::NetworkManager;
using Telvo::APPFramework::ServiceManager;

/// Half the duration of a frame, in milliseconds.
constexpr double HalfFrame = 1000.0 / 60 / 2;

/// People with different looks in a space. A fake library sends the world server's messages about them.
class Crowd {
public:
    explicit Crowd(int people) : m_people(people) {
        engine::Logger::Shared().SetFilter(engine::Severity::Error);
        app.clock.SetManual();
        engine::assets::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        engine::render::RegisterRenderTypes();
        MetaCore::RegisterCoreTypes();
        LoadFigureTables(app);
        ServiceManager::RegisterServiceByAssembly(World::WorldServices());
        world = ServiceManager::Get<World::Protocol::IWorldService>();
        world->Init();
        engine::SceneObject* client = engine::SceneObject::Create("Client");
        const auto session = client->AddComponent<NetworkManager>();
        // As in the session module, Avatars creates the bodies.
        session->onCustomInstantiatePlayerAvatar = {client->AddComponent<Hotfix::Avatars>(),
                                                    &Hotfix::Avatars::Make};
        session->SetCurrentState(NetworkManager::State::EnterSpace);
        app.RunFrame();
        outside::looks::LookGenerator looks({engine::folders::Content() + "/assets"});
        // Women and men take turns.
        for (int i = 0; i < people; ++i) Enter(i, looks.MakePerson(static_cast<uint64_t>(i / 2), i % 2 == 1));
        while (CountDressed() < static_cast<size_t>(people)) {
            longestFrame = std::max(longestFrame, bench::SecondsFor([&] { app.RunFrame(); }) * 1000);
            // Give the threads that read models time to run.
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        // Let everybody begin to walk, which isn't measured.
        Run(1);
    }
    ~Crowd() {
        world->Uninit();
        engine::Scenes::Get().DestroyAll();
        ServiceManager::ClearService();
    }

    /// CPU time of the longest frame while the people entered and got dressed, in milliseconds.
    double longestFrame = 0;

    /// Lets all people walk for `seconds`. Each person gets a new destination twice a second. Returns the
    /// average length of a frame in milliseconds.
    double Run(double seconds) {
        constexpr int FramesPerSecond = 60;
        const auto start = std::chrono::steady_clock::now();
        const int count = static_cast<int>(seconds * FramesPerSecond);
        for (int frame = 0; frame < count; ++frame) {
            // Spread the new destinations evenly over the frames of half a second.
            constexpr int FramesPerWalk = FramesPerSecond / 2;
            for (int i = frame % FramesPerWalk; i < m_people; i += FramesPerWalk) Walk(i);
            app.RunFrame(1.0 / FramesPerSecond);
        }
        const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
        return taken.count() / count;
    }

private:
    /// Returns where person `i` is after this number of steps. They stand in rows of 40, and walk back after
    /// 10 steps.
    static engine::Vector3 Place(int i, int step) {
        return {static_cast<float>(i % 40), 0, static_cast<float>(i / 40) + static_cast<float>(step % 10)};
    }
    static void Set(QELBase::Proto::GameObject::MsgVarVector3& vector, engine::Vector3 value) {
        vector.set_x(value.x);
        vector.set_z(value.z);
    }
    /// Lets the server report that person `i` has entered.
    void Enter(int i, const outside::looks::Person& person) {
        QELBase::Proto::SCMsgNearbyUpd update;
        auto& player = *update.add_arraddorupdobjs()->mutable_msgplayer();
        player.set_clitype(1);
        player.mutable_msgchar()->set_staticid(person.isWoman ? 101 : 100);
        player.set_equipment(person.Equipment());
        player.set_strsurfaceex(person.Surface());
        auto& map = *player.mutable_msgchar()->mutable_msgmapobj();
        map.mutable_msgobject()->mutable_instanceid()->set_nid(static_cast<uint64_t>(i + 1));
        map.mutable_msgobject()->mutable_varpool();
        map.mutable_msgposdir()->mutable_msgdirection();
        Set(*map.mutable_msgposdir()->mutable_msgposition(), Place(i, 0));
        constexpr int NearbyUpdate = 16;
        library.SendWorldEvent(NearbyUpdate, update);
    }
    /// Lets the server report that person `i` walks to their next place.
    void Walk(int i) {
        QELBase::Proto::CSCliPlayerWalkReq walk;
        walk.mutable_msgplayerid()->set_nid(static_cast<uint64_t>(i + 1));
        walk.mutable_msgdir();
        Set(*walk.mutable_msgstartpos(), Place(i, m_walks / m_people));
        Set(*walk.mutable_msgendpos(), Place(i, ++m_walks / m_people + 1));
        constexpr int PlayerWalk = 26;
        library.SendWorldEvent(PlayerWalk, walk);
    }
    /// Returns how many people already wear their clothes.
    static size_t CountDressed() {
        const auto& all = MetaCore::NetworkSetting::Instance()->GetAllPlayer();
        return static_cast<size_t>(std::count_if(all.begin(), all.end(), [](const auto& player) {
            const auto figure =
                player->Avatar ? player->Avatar->template GetComponent<Hotfix::Figure>() : nullptr;
            return figure && figure->IsDressed();
        }));
    }

    const int m_people;
    /// Number of calls of Walk(), for all people together.
    int m_walks = 0;
    FakeLibrary library;
    engine::Application app;
    std::shared_ptr<World::Protocol::IWorldService> world;
};

/// Measures frames with 500 walking people, and whether the cost of each person grows with their number.
const bench::Benchmark crowd("crowd", [] {
    // Returns the average length of a frame in milliseconds. Takes the best of five seconds, because other
    // programs can make frames longer.
    const auto frameTime = [](int people) {
        Crowd square(people);
        double best = square.Run(1);
        for (int i = 0; i < 4; ++i) best = std::min(best, square.Run(1));
        return best;
    };
    bench::Report("crowd-500-half-frames", frameTime(500) / HalfFrame, 1);
    // With 1,000 people, each person may cost a few times more than with 50, whose figures fit into the
    // processor's cache. But if some code looked at all people for each person, each would cost 20 times
    // more.
    bench::Report("crowd-growth-50-to-1000", frameTime(1000) / 1000 / (frameTime(50) / 50), 5);
});

/// Measures the longest frame while 100 people with different looks enter at once.
const bench::Benchmark crowdArrival("crowd-arrival", [] {
    constexpr int Rounds = 3;
    double best = Crowd(100).longestFrame;
    for (int i = 1; i < Rounds; ++i) best = std::min(best, Crowd(100).longestFrame);
    bench::Report("crowd-arrival-longest-frame-half-frames", best / HalfFrame, 1);
});

}  // namespace
