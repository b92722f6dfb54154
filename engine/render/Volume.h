#pragma once

#include "engine/base/JsonMapping.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// One value in the settings of a Volume. It's only used if `overrides` is true.
template <typename T>
struct VolumeParameter {
    T value{};
    bool overrides = false;

    BOOST_DESCRIBE_CLASS(VolumeParameter, (), (value, overrides), (), ())
};

/// The part of Volume that doesn't depend on the type of its settings.
class VolumeBase : public Component {
public:
    /// If several volumes set the same value, the one with the highest priority wins.
    float priority = 0;

    /// Combines the settings of all active volumes. Called before each camera's frame.
    static void CombineSettings();

    BOOST_DESCRIBE_CLASS(VolumeBase, (Component), (priority), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    virtual void ResetCombinedSettings() const = 0;
    virtual void ApplyOverrides() const = 0;
};

/// Lets scenes choose settings for render passes. T is a struct of VolumeParameters, with its members
/// described as in the example. A volume applies everywhere in the scene while it's active.
///
///     struct Mist { VolumeParameter<float> density{0.1f}; BOOST_DESCRIBE_CLASS(...) };
///     ComponentType::Register<Volume<Mist>>();
///     ... Volume<Mist>::CombinedSettings().density.value
template <typename T>
class Volume : public VolumeBase {
public:
    T settings;

    /// Returns the combined settings of all active volumes. Values that no volume sets have their defaults.
    /// Always returns the same object.
    static const T& CombinedSettings() { return s_combinedSettings; }

    BOOST_DESCRIBE_CLASS(Volume, (VolumeBase), (settings), (), ())

private:
    void ResetCombinedSettings() const override { s_combinedSettings = T(); }
    void ApplyOverrides() const override {
        ForEachMember<T>([&](std::string_view, auto member) {
            if ((settings.*member).overrides) (s_combinedSettings.*member).value = (settings.*member).value;
        });
    }

    inline static T s_combinedSettings;
};

}  // namespace engine
