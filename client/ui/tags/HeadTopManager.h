#pragma once

#include "engine/base/OrderedMap.h"
#include "engine/render/Camera.h"

namespace Telvo::Zuzi::QEL::UI {

class NameTag;

/// What hangs above a head: names, marks of friends, or an effect that ends by itself.
BOOST_DEFINE_ENUM_CLASS(HeadTopShowType, Name, Effect, Firend)

/// Where a tag belongs.
struct NameInfos {
    /// What it follows, and from where it's seen there.
    engine::Ref<engine::Transform> worldPosition;
    engine::Vector3 offset;
    /// Metres from the camera beyond which it's hidden.
    float distance = 0;
    /// Fits its size to the distance; tags of others may have none.
    engine::Ref<NameTag> content;
};

/// Names, marks of friends and short effects above the people of a space.
///
///     UIManager::Instance()->HeadTop()->Show(&anchor, &tag, HeadTopShowType::Name);
///
/// The tag's object stays its maker's: Close() forgets it, and who made it destroys it. Each frame, once the
/// cameras stand, every tag goes to its anchor and faces the camera, or is hidden while nobody can see it.
/// Names that lie behind nearer ones or before the user's own figure fade, and so do those of people whom the
/// camera sees through. The UI root has the manager; it survives scene loads.
class HeadTopManager : public engine::Component {
public:
    using SceneObject = engine::SceneObject;
    using Transform = engine::Transform;

    /// For the names that come from now on: metres, and their objects' scale.
    float maxShowDistance = 22;
    engine::Vector3 maxShowScale = engine::Vector3::One();
    /// From the camera to the anchor measured last.
    float CaculateDistance = 0;
    /// Whom the tags face. Found anew when none is set or it's switched off: the third-person camera, else
    /// the main one.
    engine::Ref<engine::Camera> PlayerThird;
    engine::OrderedMap<engine::Ref<SceneObject>, NameInfos> NameDic;
    /// Effects that Close() and CloseAll() hide.
    std::vector<engine::Ref<SceneObject>> EffectLis;
    /// "Namecanvas" below the own object, and "NameRoot" below that, which all tags but effects hang under.
    engine::Ref<SceneObject> CanvasObj, NameRoot;

    void SetInitValue(float MaxShowDistance, engine::Vector3 MaxDistanceScale);
    /// A name or a mark that is there already stays as it is. An effect comes from the PoolManager and goes
    /// back there after 5 seconds.
    void Show(Transform* WorldPosition, SceneObject* go, HeadTopShowType type);
    /// Hides an effect. Forgets a name, or a mark closed as one, and leaves the object as it is.
    void Close(SceneObject* go, HeadTopShowType type);
    void CloseAll();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(HeadTopManager, (engine::Component), (maxShowDistance, maxShowScale, PlayerThird),
                         (), ())

private:
    bool Register(Transform& anchor, SceneObject& go, engine::Vector3 offset, float distance);
    void ShowEffect(Transform& anchor, SceneObject& go);
    engine::Camera* Eye();
    void PlaceTags();

    /// The tags of this frame's pass, and those of them whose anchors were destroyed.
    std::vector<engine::Ref<SceneObject>> m_pass, desgame;
};

}  // namespace Telvo::Zuzi::QEL::UI
