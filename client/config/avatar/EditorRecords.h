#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/base/Vector.h"

// What the avatar editor shows: tabs, and under each of them sliders and palettes, and variants to pick.

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

BOOST_DEFINE_ENUM_CLASS(EditorType, Bodytype, Hair, FacialFeatures, Makeup, Preview)
BOOST_DEFINE_ENUM_CLASS(TabLevel, FirstLevel, SecondLevel, ThirdLevel, FourchLevel)
BOOST_DEFINE_ENUM_CLASS(ItemType, Slider, Palette, Null)
BOOST_DEFINE_ENUM_CLASS(SectionType, Overall, Single, Model)

// Topics by which the editor's windows talk.
BOOST_DEFINE_ENUM_CLASS(LeveEventMsg, TwoKeySeleted, FourSeleted, ThreeSeleted, PoseSeleted)
BOOST_DEFINE_ENUM_CLASS(SectionSelectMsg, Select, IsSelect, SelectSlider)
BOOST_DEFINE_ENUM_CLASS(CustomizationAvatarMsg, UpdateDataMsg_Section, UpdateDataMsg_Item, UpdateDataMsg_All,
                        UpdateDataMsg_Revert, PoseMsg_Select, MODMsg_UnDo, MODMsg_ReDo, MODMsg_OpenDoUI,
                        MODMsg_CloseDoUI, CreateMsg_ReturnToSeleteModel, CreateMsg_Finish, Body_Select,
                        Head_Select, Template_Item_Selected, ModelReset, CreateAvatarBegin, CreateAvatarEnd,
                        TieHairOn, TieHairOff)

/// Where the camera stands while a part is edited.
struct CameraData {
    float scale = 0;
    engine::Vector3 position;
    /// A bone to frame.
    std::string bones;
    float view = 0;
    engine::Vector3 rotation;
};

/// What tabs and sections have in common. Clones share the cameras.
struct CommonData {
    using Camera = std::shared_ptr<CameraData>;

    /// In front of a screen, and in a headset.
    Camera camera, vrCamera;

    virtual ~CommonData() = default;

    void SetCamera(Camera forScreen, Camera forHeadset) {
        camera = std::move(forScreen);
        vrCamera = std::move(forHeadset);
    }
    const Camera& GetCamera(bool isVR = false) const { return isVR ? vrCamera : camera; }
    // Of the screen's camera.
    bool HasCameraScaleData() const { return camera && camera->scale != 0; }
    bool HasCameraPosData() const { return camera && camera->position != engine::Vector3(); }
    bool HasCameraBonesData() const;

    /// Not selected. None when it is no T.
    template <typename T>
    std::shared_ptr<T> Clone() const {
        return std::dynamic_pointer_cast<T>(MakeClone());
    }

protected:
    virtual std::shared_ptr<CommonData> MakeClone() const;
};

struct TabData : CommonData {
    TabLevel level{};
    /// The tab's key.
    std::string group;
    std::string name, icon;
    bool isSelected = false;

protected:
    std::shared_ptr<CommonData> MakeClone() const override;
};

/// A variant to pick, or a model. The first of a list stands for the whole.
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

/// A slider or a palette. `current` holds a number or a colour.
struct ItemData {
    using Texts = std::shared_ptr<std::vector<std::string>>;

    std::string group;
    ItemType type{};
    std::string name, current;
    int32_t rangeMin = 0, rangeMax = 0;
    std::string infoMin, infoMax;
    /// The values to choose from, beginning with the loaded one; clones share them.
    Texts sections;
    Texts materials;
    int32_t modelDataID = 0;
    /// As it was loaded.
    std::string dataCurrent;
    int32_t paletteon = 0;

    /// The same value and, when both have some, the same materials in any order. A "#" is overlooked in this
    /// one's value only, so the two sides matter.
    bool Equals(const ItemData& other) const;
    bool IsShow() const { return current != "0"; }
    void AddSections();
    void RemoveSections(size_t index);
    std::shared_ptr<ItemData> Clone() const;
};

struct PoseData {
    std::string name, icon, animation;
    bool isSelected = false;
};

/// What an update of the editor brings, by group.
struct MsgData {
    template <typename T>
    using Lists = std::shared_ptr<std::map<std::string, std::vector<std::shared_ptr<T>>>>;

    Lists<ItemData> items;
    Lists<SectionData> sections;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
