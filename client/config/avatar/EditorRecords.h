#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/base/Vector.h"

// Content of the avatar editor. The editor shows tabs. Each tab has items (sliders and palettes) and sections
// (variants to choose from).

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

BOOST_DEFINE_ENUM_CLASS(EditorType, Bodytype, Hair, FacialFeatures, Makeup, Preview)
BOOST_DEFINE_ENUM_CLASS(TabLevel, FirstLevel, SecondLevel, ThirdLevel, FourchLevel)
BOOST_DEFINE_ENUM_CLASS(ItemType, Slider, Palette, Null)
BOOST_DEFINE_ENUM_CLASS(SectionType, Overall, Single, Model)

// Message bus topics that the editor's windows send each other.
BOOST_DEFINE_ENUM_CLASS(LeveEventMsg, TwoKeySeleted, FourSeleted, ThreeSeleted, PoseSeleted)
BOOST_DEFINE_ENUM_CLASS(SectionSelectMsg, Select, IsSelect, SelectSlider)
BOOST_DEFINE_ENUM_CLASS(CustomizationAvatarMsg, UpdateDataMsg_Section, UpdateDataMsg_Item, UpdateDataMsg_All,
                        UpdateDataMsg_Revert, PoseMsg_Select, MODMsg_UnDo, MODMsg_ReDo, MODMsg_OpenDoUI,
                        MODMsg_CloseDoUI, CreateMsg_ReturnToSeleteModel, CreateMsg_Finish, Body_Select,
                        Head_Select, Template_Item_Selected, ModelReset, CreateAvatarBegin, CreateAvatarEnd,
                        TieHairOn, TieHairOff)

/// How the camera looks at the avatar while a part is edited.
struct CameraData {
    float scale = 0;
    engine::Vector3 position;
    /// Name of the bone at which the camera looks.
    std::string bones;
    /// Number from the table, or -1 if there is none. The client itself doesn't use it.
    float view = 0;
    engine::Vector3 rotation;
};

/// Base class of tabs and sections. Clones share the cameras.
struct CommonData {
    using Camera = std::shared_ptr<CameraData>;

    /// `camera` is for screens, `vrCamera` for headsets.
    Camera camera, vrCamera;

    virtual ~CommonData() = default;

    void SetCamera(Camera forScreen, Camera forHeadset) {
        camera = std::move(forScreen);
        vrCamera = std::move(forHeadset);
    }
    const Camera& GetCamera(bool isVR = false) const { return isVR ? vrCamera : camera; }
    // The next three functions return whether `camera` has a scale, a position or a bone to look at. They
    // ignore `vrCamera`.
    bool HasCameraScaleData() const { return camera && camera->scale != 0; }
    bool HasCameraPosData() const { return camera && camera->position != engine::Vector3(); }
    bool HasCameraBonesData() const;

    /// Returns a copy that isn't selected, or null if this object isn't a T. The copy of a section has no
    /// `materialPath`.
    template <typename T>
    std::shared_ptr<T> Clone() const {
        return std::dynamic_pointer_cast<T>(MakeClone());
    }

protected:
    virtual std::shared_ptr<CommonData> MakeClone() const;
};

struct TabData : CommonData {
    TabLevel level{};
    /// The tab's key. CustomizationAvatarEditorData stores the tab's items and sections under this key.
    std::string group;
    std::string name, icon;
    bool isSelected = false;

protected:
    std::shared_ptr<CommonData> MakeClone() const override;
};

/// A choice in a tab of the avatar editor: a variant of a part, or a model. The first section in each list
/// stands for the whole part. The table doesn't contain that section; ParseJson() adds it.
struct SectionData : CommonData {
    TabLevel tabLevel{};
    std::string group;
    SectionType type{};
    int32_t index = 0;
    std::string icon, modelPath, masterName;
    bool isSelected = false, isPush = true, isBack = false;
    std::string materialPath;

protected:
    std::shared_ptr<CommonData> MakeClone() const override;
};

/// A slider or a palette. Its value is in `current`: a number or a colour.
struct ItemData {
    using Texts = std::shared_ptr<std::vector<std::string>>;

    std::string group;
    ItemType type{};
    std::string name, current;
    int32_t rangeMin = 0, rangeMax = 0;
    std::string infoMin, infoMax;
    /// Values to choose from, beginning with the one that was loaded. Clones share the list.
    Texts sections;
    Texts materials;
    int32_t modelDataID = 0;
    /// The value of `current` that was loaded.
    std::string dataCurrent;
    /// Number from the table. The client itself doesn't use it.
    int32_t paletteon = 0;

    /// Returns true if both items have the same value and, if both have materials, the same materials in any
    /// order. Ignores a "#" in this item's value, but not in the other's, so a.Equals(b) can differ from
    /// b.Equals(a).
    bool Equals(const ItemData& other) const;
    bool IsShow() const { return current != "0"; }
    /// Adds the current value to `sections`, the values from which the user can choose.
    void AddSections();
    /// Removes a value from `sections`. Throws a std::out_of_range if there is none with that index.
    void RemoveSections(size_t index);
    /// Returns a copy without `infoMin`, `infoMax`, `materials` and `paletteon`.
    std::shared_ptr<ItemData> Clone() const;
};

struct PoseData {
    std::string name, icon, animation;
    bool isSelected = false;
};

/// Payload of the editor's update messages: items and sections, by group.
struct MsgData {
    template <typename T>
    using Lists = std::shared_ptr<std::map<std::string, std::vector<std::shared_ptr<T>>>>;

    Lists<ItemData> items;
    Lists<SectionData> sections;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
