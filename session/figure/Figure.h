#pragma once

#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/AvatarData.h"
#include "engine/base/Event.h"
#include "engine/render/animation/Animator.h"
#include "session/boards/Tap.h"
#include "session/figure/Wardrobe.h"

namespace Hotfix {

/// Lets the user tap a character. Returns the component that reports the taps. The character doesn't block
/// other players, and fades if it blocks the camera's view.
Tap& MakeTappable(engine::SceneObject& somebody);

/// The look of a character, as two texts that the server stores.
struct Look {
    /// The outfit. If empty, the character wears the default clothes.
    std::string equipment;
    /// Three pieces with a "#" between them: the shape of body and face, the height of the root bone, and the
    /// colours of materials.
    std::string surfaceEx;

    bool operator==(const Look&) const = default;
};

using Colours = std::map<std::string, engine::Colour>;
/// Returns the colours in a look's `surfaceEx`, by material. Skips invalid ones. Can run on any thread.
Colours ColoursOf(const std::string& surfaceEx);

/// Shows a character. Its body is a child of this object, with bones and three meshes: one for the face, one
/// for everything on the head, and one for the rest.
///
/// There are two ways to use this component. Scene files set the fields below, which are read when the
/// component starts. Code can instead call CreateBody() and then Wear(). The character is invisible until its
/// first look is complete, and keeps each look until the next one has been loaded.
class Figure : public engine::Component, public Telvo::Zuzi::QEL::Avatar::Protocol::IAvatarAnim {
public:
    // --- Set in scene files

    bool woman = false;
    std::string equipment, surfaceEx;
    /// The animation that plays first.
    std::string clip = "idle";

    /// Creates the body as a child of this object. The body has no meshes until the first look is complete.
    void CreateBody(std::shared_ptr<const Wardrobe::Body> body);
    void Wear(Look look);
    const Look& CurrentLook() const { return m_look; }
    bool IsDressed() const { return m_outfit != nullptr; }
    /// Raised each time the character has put on a look.
    engine::Event<> OnDressed;

    /// Blends into another animation, which then continues until the next one is started.
    void StartAnimation(const std::string& name);
    // The next two functions return null if there is no body yet.
    engine::Maybe<engine::Animator> Animator() const { return m_animator.Get(); }
    engine::Maybe<engine::SceneObject> Body() const { return m_body.Get(); }
    /// Returns the bones by name, for code that reads or moves them directly.
    const Telvo::Zuzi::QEL::Avatar::AvatarBodyFaceData& Bones() const { return m_bones; }
    int32_t StaticId() const { return m_bodyModel ? m_bodyModel->staticId : 0; }
    /// Resets the body and gives it the shape in `text`, which has the format of Look::surfaceEx. Don't pass
    /// texts of other players: unlike Wear(), this function accepts texts of any length.
    void SetShape(const std::string& text);
    /// Replaces the colours of the current look, until another look is put on. Clothes that are still being
    /// loaded get these colours, too.
    void SetColours(const Colours& colours);
    /// Draws the figure in full detail, for cameras that come closer than players do: with all triangles at
    /// any distance, and with the inside of hair and collars. This takes longer to draw. The body must
    /// already exist.
    void UseFullDetail();
    /// Returns the height of the head's bone above the ground in metres, for the body's current shape.
    /// Animations don't change it.
    float HeadHeight() const { return m_headHeight; }

    void OnStarted() override;
    void OnEnabled() override;

    // --- For IAvatarService. PlayAnim() calls `callback` before it returns: with 1, or with -1 if there is
    // no body

    std::string CurAnimationName() const override { return m_animationName; }
    void SetCurAnimationName(const std::string& name) override { m_animationName = name; }
    void PlayAnim(const std::string& name, const std::function<void(int32_t)>& callback) override;

    BOOST_DESCRIBE_CLASS(Figure, (engine::Component), (woman, equipment, surfaceEx, clip), (), ())

private:
    using BodyFace = std::optional<Telvo::Zuzi::QEL::Avatar::AvatarBodyFaceMaker::BodyFace>;
    static BodyFace ReadShape(const std::string& surfaceEx);

    /// Returns whether the body still has to be created from the fields that scene files set.
    bool IsWaitingForBody() const { return m_usesFields && !m_bodyModel; }
    engine::Task<> CreateFromFields();
    engine::Task<> Dress();
    void PutOnOutfit(const BodyFace& shape, const Colours& colours);
    template <typename Action>
    void Reshape(Action&& moveBones);
    void MeasureHead();
    void ApplyColours(const Colours& colours);
    void ColourPart(const char* part, const Wardrobe::FigureMesh& figureMesh, const Colours& colours);
    void SetPartMesh(const char* part, const Wardrobe::FigureMesh& figureMesh);

    /// What `m_body` was made from; null until there is a body.
    std::shared_ptr<const Wardrobe::Body> m_bodyModel;
    /// The meshes that the body wears; null until the first look is complete.
    std::shared_ptr<const Wardrobe::OutfitMeshes> m_outfit;
    engine::Ref<engine::SceneObject> m_body;
    engine::Ref<engine::Animator> m_animator;
    Telvo::Zuzi::QEL::Avatar::AvatarBodyFaceData m_bones;
    Telvo::Zuzi::QEL::Avatar::AvatarAnimData m_animationData;
    /// The animation that was started last; empty before the first one.
    std::string m_animationName;
    Look m_look;
    /// The colours from SetColours(), which replace those of `m_look`.
    std::optional<Colours> m_colourOverride;
    float m_headHeight = 0;
    /// `m_needsDressing`: whether the body doesn't wear `m_look` yet, or wears default clothes instead.
    /// `m_usesFields`: whether this component creates the body itself, from the fields in scene files.
    bool m_needsDressing = false, m_usesFields = false;
    engine::TaskHandle m_dressing;
};

}  // namespace Hotfix
