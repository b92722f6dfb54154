#pragma once

#include "engine/base/JsonMapping.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// A value of volume settings. Only those whose flag is on take part.
template <typename T>
struct VolumeParameter {
    T value{};
    bool overrides = false;

    BOOST_DESCRIBE_CLASS(VolumeParameter, (), (value, overrides), (), ())
};

/// The untyped half of Volume.
class VolumeBase : public Component {
public:
    /// Higher ones have the last word.
    float priority = 0;

    /// Mixes the settings of all active volumes anew. Before each camera's frame.
    static void MixAll();

    BOOST_DESCRIBE_CLASS(VolumeBase, (Component), (priority), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    virtual void Forget() const = 0;
    virtual void Mix() const = 0;
};

/// Settings for passes that scenes decide on: a described record T of VolumeParameters. Counts everywhere, as
/// long as it is active.
///
///     struct Mist { VolumeParameter<float> density{0.1f}; BOOST_DESCRIBE_CLASS(...) };
///     ComponentType::Register<Volume<Mist>>();
///     ... Volume<Mist>::Mixed().density.value
template <typename T>
class Volume : public VolumeBase {
public:
    T settings;

    /// What all volumes say together, else the defaults. Always the same object.
    static const T& Mixed() { return s_mixed; }

    BOOST_DESCRIBE_CLASS(Volume, (VolumeBase), (settings), (), ())

private:
    void Forget() const override { s_mixed = T(); }
    void Mix() const override {
        ForEachMember<T>([&](std::string_view, auto member) {
            if ((settings.*member).overrides) (s_mixed.*member).value = (settings.*member).value;
        });
    }

    inline static T s_mixed;
};

}  // namespace engine
