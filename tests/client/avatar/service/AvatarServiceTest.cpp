#include <gmock/gmock.h>

#include "client/avatar/Assembly.h"
#include "client/avatar/service/IAvatarService.h"
#include "client/avatar/service/ICustomizeAvatarService.h"

namespace Telvo::Zuzi::QEL::Avatar {

using APPFramework::ServiceManager;
using Config::Define::Avatar::AnimationType;
using Config::Define::Avatar::AvatarAnimationState;
using testing::ElementsAre;

/// Notes the animations that it should play, and always reports `Code`.
class Player : public Protocol::IAvatarAnim {
public:
    static constexpr int32_t Code = 7;

    std::vector<std::string> played;
    std::string current;

    std::string CurAnimationName() const override { return current; }
    void SetCurAnimationName(const std::string& name) override { current = name; }
    void PlayAnim(const std::string& name, const std::function<void(int32_t)>& callback) override {
        played.push_back(name);
        callback(Code);
    }
};

/// Fixture with the services for avatars, and with an avatar that has two animation players.
class AvatarServiceTest : public testing::Test {
protected:
    AvatarServiceTest() {
        ServiceManager::RegisterServiceByAssembly(AvatarServices());
        avatar.InitAnimation(cpuPlayer, gpuPlayer, AnimationType::DEFAULT);
    }
    ~AvatarServiceTest() override { ServiceManager::ClearService(); }

    void PlayAnimation(AvatarAnimationState state, AnimationType type) {
        avatar.SetAnimData(state, type);
        ServiceManager::Get<Protocol::IAvatarService>()->PlayAnimation(
            avatar, [this](int32_t code) { codes.push_back(code); });
    }

    const std::shared_ptr<Player> cpuPlayer = std::make_shared<Player>(),
                                  gpuPlayer = std::make_shared<Player>();
    AvatarAnimData avatar;
    /// The codes that players have reported.
    std::vector<int32_t> codes;
};

TEST_F(AvatarServiceTest, EditorServiceIsRegistered) {
    EXPECT_TRUE(ServiceManager::Get<CustomizeAvatar::Protocol::ICustomizeAvatarService>());
}

TEST_F(AvatarServiceTest, AnimationIsPlayedOnlyByPlayerOfItsType) {
    PlayAnimation(AvatarAnimationState::SIT_IDLE, AnimationType::CPU_ANIMATION);
    EXPECT_THAT(cpuPlayer->played, ElementsAre("sit_down_2"));
    EXPECT_EQ(cpuPlayer->current, "sit_down_2");
    EXPECT_THAT(gpuPlayer->played, ElementsAre());

    PlayAnimation(AvatarAnimationState::MICRO_IDLE, AnimationType::GPU_ANIMATION);
    PlayAnimation(AvatarAnimationState::WALK, AnimationType::DEFAULT);             // no player
    PlayAnimation(AvatarAnimationState::STATE_NUM, AnimationType::CPU_ANIMATION);  // no animation
    EXPECT_THAT(gpuPlayer->played, ElementsAre("idle2"));
    EXPECT_THAT(cpuPlayer->played, ElementsAre("sit_down_2"));
    EXPECT_THAT(codes, ElementsAre(Player::Code, Player::Code));
}

}  // namespace Telvo::Zuzi::QEL::Avatar
