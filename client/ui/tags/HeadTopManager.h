#pragma once

#include "engine/base/OrderedMap.h"
#include "engine/render/Camera.h"

namespace Telvo::Zuzi::QEL::UI {

class NameTag;
struct CameraView;
struct ScreenArea;

/// The kinds of tags above heads: names, effects that end by themselves, and tags that mark friends.
BOOST_DEFINE_ENUM_CLASS(HeadTopShowType, Name, Effect, Firend)

/// Where a tag is shown, and up to which distance.
struct NameInfos {
    /// `worldPosition`: the anchor that the tag follows. `offset`: the tag's distance from the anchor, in
    /// metres: x to the right as seen by the camera, y upwards.
    engine::Ref<engine::Transform> worldPosition;
    engine::Vector3 offset;
    /// The tag is hidden if its anchor is farther than this from the camera, in metres.
    float distance = 0;
    /// Adapts the tag's size to the distance. Null if the tag's object has no NameTag.
    engine::Ref<NameTag> nameTag;
};

/// Shows names, marks of friends and short effects above the heads of people in a space.
///
///     UIManager::Instance()->HeadTop()->Show(&anchor, &tag, HeadTopShowType::Name);
///
/// The manager doesn't own the tags: Close() only forgets a tag, and the code that created its object has to
/// destroy it. Every frame, after the cameras have moved, each tag is placed at its anchor and turned to the
/// camera, or hidden if it's out of view or too far away.
///
/// A name fades out while it's behind a nearer name or in front of the local player's figure. It also fades
/// out while the person is drawn transparent because they block the camera's view. UIManager creates the
/// manager, which survives scene loads.
class HeadTopManager : public engine::Component {
public:
    using SceneObject = engine::SceneObject;
    using Transform = engine::Transform;

    /// Settings for names. Changes only affect names that are shown afterwards. `maxShowDistance`: distance
    /// up to which a name is visible, in metres. `maxShowScale`: scale of the name's object.
    float maxShowDistance = 22;
    engine::Vector3 maxShowScale = engine::Vector3::One();
    /// Distance from the camera to the person whose tag was updated last, in metres.
    float CaculateDistance = 0;
    /// The camera that the tags face. If it's null or disabled, the manager replaces it by the third-person
    /// camera or, if that is disabled, by the main camera.
    engine::Ref<engine::Camera> PlayerThird;
    engine::OrderedMap<engine::Ref<SceneObject>, NameInfos> NameDic;
    /// Effects that CloseAll() hides. Only other code adds effects to this list: Show() doesn't.
    std::vector<engine::Ref<SceneObject>> EffectLis;
    /// `CanvasObj`: the child object "Namecanvas". `NameRoot`: its child "NameRoot", the parent of all tags
    /// except effects.
    engine::Ref<SceneObject> CanvasObj, NameRoot;

    void SetInitValue(float MaxShowDistance, engine::Vector3 MaxDistanceScale);
    /// Shows the tag `go` above `WorldPosition`. Does nothing if the tag is a name or a mark that is already
    /// shown. An effect must come from the PoolManager, and returns there after 5 seconds.
    void Show(Transform* WorldPosition, SceneObject* go, HeadTopShowType type);
    /// With the type Effect, hides `go`. With the type Name, stops placing the tag, but doesn't hide it:
    /// that's up to the caller, who owns the tag. Close marks of friends with the type Name, too: the type
    /// Firend has no effect here.
    void Close(SceneObject* go, HeadTopShowType type);
    void CloseAll();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(HeadTopManager, (engine::Component), (maxShowDistance, maxShowScale, PlayerThird),
                         (), ())

private:
    bool Register(Transform& anchor, SceneObject& tag, engine::Vector3 offset, float maxDistance);
    void ShowEffect(Transform& anchor, SceneObject& effect);
    engine::Camera* UpdateCamera();
    void PlaceTags();
    void PlaceTag(const engine::Ref<SceneObject>& tag, const CameraView& view,
                  std::vector<ScreenArea>& names);

    /// Buffers of PlaceTags(). `m_tagsToPlace`: all tags. `m_destroyedTags`: tags that have been destroyed,
    /// or whose anchors have.
    std::vector<engine::Ref<SceneObject>> m_tagsToPlace, m_destroyedTags;
};

}  // namespace Telvo::Zuzi::QEL::UI
