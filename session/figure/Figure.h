#pragma once

#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/AvatarData.h"
#include "engine/base/Event.h"
#include "engine/render/animation/Animator.h"
#include "session/boards/Tap.h"
#include "session/figure/Wardrobe.h"

namespace Hotfix {

/// Gives somebody what fingers and pointers can touch. Nobody runs into it, and whoever stands before the
/// camera fades.
Tap& MakeTappable(engine::SceneObject& somebody);

/// What a person looks like, as the world's records tell it.
struct Look {
    /// An outfit; empty for a body's first clothes.
    std::string equipment;
    /// The shapes of body and face, and colours by material, with "#" between the three.
    std::string surfaceEx;

    bool operator==(const Look&) const = default;
};

using Colours = std::map<std::string, engine::Colour>;
/// By material, from the third piece of a look's surface text; damaged ones are left out. On any thread.
Colours ColoursOf(const std::string& surfaceEx);

/// A person's body, put together from a look: below its object hang the bones and three meshes, for the face,
/// for what is on the head, and for the rest.
///
/// Scenes may name it with a look and a clip; others call Embody() first. Nothing is seen before the first
/// look is complete, and a look stays until all of the next one is there.
class Figure : public engine::Component, public Telvo::Zuzi::QEL::Avatar::Protocol::IAvatarAnim {
public:
    // --- Set in scenes

    bool woman = false;
    std::string equipment, surfaceEx;
    /// What it does at first.
    std::string clip = "idle";

    /// Hangs the body below this object.
    void Embody(std::shared_ptr<const Wardrobe::Body> body);
    void Wear(Look look);
    const Look& Worn() const { return m_look; }
    bool IsDressed() const { return m_suit != nullptr; }
    /// After each look that was put on.
    engine::Event<> OnDressed;

    /// Goes over to a clip and stays with it.
    void Start(const std::string& name);
    /// None before Embody().
    engine::Maybe<engine::Animator> Animator() const { return m_animator.Get(); }
    engine::Maybe<engine::SceneObject> Body() const { return m_body.Get(); }
    /// Bones by name, for those who shape them themselves.
    const Telvo::Zuzi::QEL::Avatar::AvatarBodyFaceData& Bones() const { return m_bones; }
    int32_t StaticId() const { return m_made ? m_made->staticId : 0; }
    /// As a look's surface text says, from the body's own shape on. For texts of one's own.
    void Shape(const std::string& text);
    /// Counts until another look is worn, also when the clothes come only later.
    void Dye(const Colours& colours);
    /// For those who come closer than people on a square: all outlines are round, and hair and collars show
    /// their inside where they end. It takes longer to draw. After Embody().
    void ShowCloseUp();
    /// Of the head's bone above the ground, in the shape that the body has.
    float HeadHeight() const { return m_headHeight; }

    void OnStarted() override;
    void OnEnabled() override;

    // --- What the avatars' service needs. It calls back at once: 1, or -1 without a body.

    std::string CurAnimationName() const override { return m_started; }
    void SetCurAnimationName(const std::string& name) override { m_started = name; }
    void PlayAnim(const std::string& name, const std::function<void(int32_t)>& callback) override;

    BOOST_DESCRIBE_CLASS(Figure, (engine::Component), (woman, equipment, surfaceEx, clip), (), ())

private:
    using BodyFace = std::optional<Telvo::Zuzi::QEL::Avatar::AvatarBodyFaceMaker::BodyFace>;
    static BodyFace ReadShape(const std::string& surfaceEx);

    engine::Task<> MakeItself();
    engine::Task<> Dress();
    /// Has `bend` change the bones from where they rest on, as far as the editor could.
    template <typename Bend>
    void Reshape(Bend&& bend);
    void MeasureHead();
    void Paint(const Colours& colours);
    void PutOn(const char* part, const Wardrobe::Sheet& sheet);

    std::shared_ptr<const Wardrobe::Body> m_made;
    std::shared_ptr<const Wardrobe::Suit> m_suit;
    engine::Ref<engine::SceneObject> m_body;
    engine::Ref<engine::Animator> m_animator;
    Telvo::Zuzi::QEL::Avatar::AvatarBodyFaceData m_bones;
    Telvo::Zuzi::QEL::Avatar::AvatarAnimData m_clips;
    std::string m_started;
    Look m_look;
    std::optional<Colours> m_dyes;
    float m_headHeight = 0;
    bool m_waits = false, m_makesItself = false;
    engine::TaskHandle m_dressing;
};

}  // namespace Hotfix
