#pragma once

#include <string>

#include "content/generators/plaza/Prop.h"
#include "engine/base/JsonData.h"

namespace content {

// Scenes and templates as data, for those who make them; their form is the engine's.

/// In millimetres, or hundredths of a degree: enough, and the file stays readable.
engine::JsonData ToJson(Vector3 v);
engine::JsonData ToJson(Colour colour);
engine::JsonData ToJson(const StandPlace& place);
/// What names a file of the content.
engine::JsonData Asset(const std::string& key);
/// What names an object or a component of the same file.
engine::JsonData Reference(const std::string& id);

engine::JsonData Object(const std::string& name, Vector3 position = {}, Vector3 euler = {});
/// The fields of the new component, good until the next one is added.
engine::JsonData& AddComponent(engine::JsonData& object, const std::string& type, const std::string& id = "");
void AddCollider(engine::JsonData& object, const Solid& solid);
/// A light without a shadow.
engine::JsonData Lamp(const LampLight& lamp);

/// Goes on and on at its place, under the user's volume for the music or for all else.
struct PlacedSound {
    /// One of "Sounds/Places"; the object's name, too.
    const char* name;
    Vector3 place;
    /// Metres up to which it is at its loudest, and to its own edge.
    float near, radius;
    float volume;
    bool isMusic = false;
};
engine::JsonData Sounding(const PlacedSound& sound);

}  // namespace content
