#pragma once

#include <string>

#include "content/generators/plaza/Prop.h"
#include "engine/base/JsonData.h"

namespace content {

// These functions create the JSON of scenes and templates. content/README.md describes the format.

/// Converts a vector to JSON, rounded to three decimals. That's exact enough for metres and degrees, and
/// keeps the files readable.
engine::JsonData ToJson(Vector3 v);
engine::JsonData ToJson(Colour colour);
engine::JsonData ToJson(const PlaceAndTurn& place);
/// Returns a reference to an asset, {"asset": key}.
engine::JsonData AssetReference(const std::string& key);
/// Returns a reference to an object or a component in the same file, {"ref": id}.
engine::JsonData ObjectReference(const std::string& id);

engine::JsonData MakeObject(const std::string& name, Vector3 position = {}, Vector3 euler = {});
/// Adds a component to `object` and returns a reference to its fields, which is valid until the next
/// component is added.
engine::JsonData& AddComponent(engine::JsonData& object, const std::string& type, const std::string& id = "");
void AddCollider(engine::JsonData& object, const PropCollider& propCollider);
/// Returns an object with a point light that casts no shadows.
engine::JsonData LampObject(const LampLight& lamp);

/// A sound that plays in a loop at its place. The user can set one volume for music and one for all other
/// sounds; `isMusic` decides which of them applies.
struct PlacedSound {
    /// Name of the file in "Sounds/Places", without its suffix. The object gets the same name.
    const char* name;
    Vector3 position;
    /// `near`: distance in metres up to which the sound has its full volume; `radius`: radius of the source
    /// itself, in metres.
    float near, radius;
    float volume;
    bool isMusic = false;
};
engine::JsonData SoundObject(const PlacedSound& sound);

}  // namespace content
