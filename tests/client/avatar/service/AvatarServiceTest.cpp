#include <gmock/gmock.h>

#include "client/avatar/Assembly.h"
#include "client/avatar/service/IAvatarService.h"
#include "client/avatar/service/ICustomizeAvatarService.h"

namespace Telvo::Zuzi::QEL::Avatar {

using Config::Define::Avatar::AnimationType;
using Config::Define::Avatar::AvatarAnimationState;

/// Notes the animations that it should play, and always reports the code 7.
class Player : public Protocol::IAvatarAnim {
public:
    std::vector<std::string> played;
    std::string current;

    std::string CurAnimationName() const override { return current; }
    void SetCurAnimationName(const std::string& name) override { current = name; }
    void PlayAnim(const std::string& name, const std::function<void(int32_t)>& callback) override {
        played.push_back(name);
        callback(7);
    }
};

TEST(AvatarService, AnimationIsPlayedByPlayerOfItsType) {
    APPFramework::ServiceManager::RegisterServiceByAssembly(AvatarServices());
    EXPECT_TRUE(APPFramework::ServiceManager::Get<CustomizeAvatar::Protocol::ICustomizeAvatarService>());
    const auto service = APPFramework::ServiceManager::Get<Protocol::IAvatarService>();
    const auto cpu = std::make_shared<Player>(), gpu = std::make_shared<Player>();
    AvatarAnimData data;
    data.InitAnimation(cpu, gpu, AnimationType::GPU_ANIMATION);
    std::vector<int32_t> codes;
    const auto play = [&](AvatarAnimationState state, AnimationType type) {
        data.SetAnimData(state, type);
        service->PlayAnimation(data, [&](int32_t code) { codes.push_back(code); });
    };

    play(AvatarAnimationState::SIT_IDLE, AnimationType::CPU_ANIMATION);
    play(AvatarAnimationState::MICRO_IDLE, AnimationType::GPU_ANIMATION);
    // Neither call plays an animation: AnimationType::DEFAULT stands for no player, and STATE_NUM has no
    // animation name.
    play(AvatarAnimationState::WALK, AnimationType::DEFAULT);
    play(AvatarAnimationState::STATE_NUM, AnimationType::CPU_ANIMATION);

    EXPECT_THAT(cpu->played, testing::ElementsAre("sit_down_2"));
    EXPECT_EQ(cpu->current, "sit_down_2");
    EXPECT_THAT(gpu->played, testing::ElementsAre("idle2"));
    EXPECT_THAT(codes, testing::ElementsAre(7, 7));
    APPFramework::ServiceManager::ClearService();
}

}  // namespace Telvo::Zuzi::QEL::Avatar
