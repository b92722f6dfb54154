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

/// A state of an Animator, such as "walk", and the clip that it plays.
struct AnimatorState {
    std::string name;
    Asset<AnimationClip> clip;
    float speed = 1;
    /// Name of the state that follows after a clip that doesn't loop. If empty, the last pose stays.
    std::string next;
};
BOOST_DESCRIBE_STRUCT(AnimatorState, (), (name, clip, speed, next))

/// Plays animation clips on its own object and those below it. Each clip belongs to a named state.
///
/// Current() returns a new state at once, even while the pose is still being blended into it. In each frame,
/// all tasks and tweens run first, then the calls that clips make, then the poses are applied.
///
///     animator->CrossFade("walk", 0.2f);
///     if (animator->Current().Is("walk")) ...
class Animator : public Component {
public:
    struct Info {
        std::string name;
        int32_t hash = 0;
        /// Length of the clip in seconds, when played at the speed of its state.
        float length = 0;
        /// How many times the clip has played: 1.5 is halfway through the second time.
        float progress = 0;

        bool Is(std::string_view state) const { return name == state; }
    };

    std::vector<AnimatorState> states;
    /// Speed factor for all states, multiplied by their own.
    float speed = 1;

    /// Returns the hash of a state name, which is the same in every process.
    static int32_t Hash(std::string_view name);

    /// Starts a state without a blend, at `progress` (0 to 1) of its clip. An unknown state is logged and
    /// changes nothing.
    void Play(std::string_view state, float progress = 0) { Enter(state, 0, progress); }
    /// Starts a state and blends from the current pose into it, which takes `seconds`.
    void CrossFade(std::string_view state, float seconds, float progress = 0) {
        Enter(state, seconds, progress);
    }

    /// Returns an empty Info if the animator has no states.
    Info Current() const;
    /// Returns an empty string if no clip plays.
    std::string ClipName() const;

    void SetParameter(const std::string& name, float value) { m_parameters[name] = value; }
    /// Returns 0 if the parameter was never set.
    float Parameter(const std::string& name) const;

    BOOST_DESCRIBE_CLASS(Animator, (Component), (states, speed, PlayState), (), ())

    /// Calls Play(). Scene files and clips can call this function by its name.
    void PlayState(const std::string& state) { Play(state); }

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    friend struct AnimatorList;

    struct Playback {
        /// Index in `states`; -1 before the first state.
        int state = -1;
        /// For how many seconds the state's clip has played, at the speed of the state.
        double time = 0;
    };

    void Enter(std::string_view state, float seconds, float progress);
    /// Returns null if there is no such state.
    const AnimatorState* StateOf(const Playback& playback) const;
    void Advance(float seconds);
    bool RunDueCalls(Asset<AnimationClip> clip, double before);
    void CallOperation(const ClipData::Call& call);

    Playback m_current, m_previous;
    /// `m_blend`: weight of the current state, from 0 to 1. `m_blendSeconds`: duration of the whole blend.
    float m_blend = 1, m_blendSeconds = 0;
    AnimationPose m_pose;
    std::unordered_map<std::string, float> m_parameters;
};

namespace animation {

/// Registers the Animator component and the asset kinds for textures, shaders, materials, models and
/// animations. From now on, animators play.
void Start(Application& application);

}  // namespace animation

}  // namespace engine
