#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/render/animation/AnimationPose.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Application;

/// Something that a figure can be doing: a clip under a name.
struct AnimatorState {
    std::string name;
    Asset<AnimationClip> clip;
    float speed = 1;
    /// What follows when a clip that doesn't loop has ended; empty stays on its last pose.
    std::string next;
};
BOOST_DESCRIBE_STRUCT(AnimatorState, (), (name, clip, speed, next))

/// Plays the states of a figure or a panel on its own object and those below it.
///
/// The new state counts as current at once, while the poses still blend. Poses are set after the tasks and
/// tweens of a frame, and the clips' calls come right before.
///
///     animator->CrossFade("walk", 0.2f);
///     if (animator->Current().Is("walk")) ...
class Animator : public Component {
public:
    struct Info {
        std::string name;
        int32_t hash = 0;
        /// Seconds, at the state's own speed.
        float length = 0;
        /// Rounds played: 1.5 is half through the second.
        float progress = 0;

        bool Is(std::string_view state) const { return name == state; }
    };

    std::vector<AnimatorState> states;
    /// Of everything it plays.
    float speed = 1;

    /// Numbers that stand for state names, the same in every process.
    static int32_t Hash(std::string_view name);

    /// From `progress` of its length. An unknown state is logged and changes nothing.
    void Play(std::string_view state, float progress = 0) { Enter(state, 0, progress); }
    /// Blends from what is shown within so many seconds.
    void CrossFade(std::string_view state, float seconds, float progress = 0) {
        Enter(state, seconds, progress);
    }

    /// Empty without states.
    Info Current() const;
    /// Empty when nothing plays.
    std::string ClipName() const;

    void SetParameter(const std::string& name, float value) { m_parameters[name] = value; }
    /// 0 when it was never set.
    float Parameter(const std::string& name) const;

    BOOST_DESCRIBE_CLASS(Animator, (Component), (states, speed, PlayState), (), ())

    /// Play, for calls from scene data.
    void PlayState(const std::string& state) { Play(state); }

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    friend struct Animations;

    struct Playing {
        int state = -1;
        double time = 0;
    };

    void Enter(std::string_view state, float seconds, float progress);
    const AnimatorState* StateOf(const Playing& playing) const;
    void Advance(float seconds);
    /// False when something else plays by now.
    bool MakeCalls(Asset<AnimationClip> clip, double before);
    void CallBeside(const ClipData::Call& call);

    Playing m_current, m_former;
    /// The share of the current one, and how long it takes to get there.
    float m_blend = 1, m_blendSeconds = 0;
    AnimationPose m_pose;
    std::unordered_map<std::string, float> m_parameters;
};

namespace animation {

/// Makes animators and models known to scene data, and moves all animators from now on.
void Start(Application& application);

}  // namespace animation

}  // namespace engine
