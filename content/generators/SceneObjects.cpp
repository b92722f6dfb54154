#include "content/generators/SceneObjects.h"

#include <cmath>

namespace content {

using engine::JsonData;

// Rounds to three decimals.
JsonData ToJson(Vector3 v) {
    JsonData list = JsonData::Array();
    for (const float part : {v.x, v.y, v.z}) list.Add(std::round(part * 1000) / 1000.0);
    return list;
}

JsonData ToJson(Colour colour) {
    JsonData list = JsonData::Array();
    for (const float part : {colour.r, colour.g, colour.b, colour.a}) list.Add(part);
    return list;
}

JsonData ToJson(const PlaceAndTurn& place) {
    JsonData entry;
    entry["position"] = ToJson(place.position);
    entry["turn"] = place.turn;
    return entry;
}

JsonData AssetReference(const std::string& key) {
    JsonData asset;
    asset["asset"] = key;
    return asset;
}

JsonData ObjectReference(const std::string& id) {
    JsonData reference;
    reference["ref"] = id;
    return reference;
}

JsonData MakeObject(const std::string& name, Vector3 position, Vector3 euler) {
    JsonData object;
    object["name"] = name;
    if (position.SquaredLength() > 0) object["position"] = ToJson(position);
    if (euler.SquaredLength() > 0) object["euler"] = ToJson(euler);
    return object;
}

// Returns the fields of the new component, to be filled by the caller.
JsonData& AddComponent(JsonData& object, const std::string& type, const std::string& id) {
    JsonData component;
    if (!id.empty()) component["id"] = id;
    component["type"] = type;
    component["fields"] = JsonData::Object();
    JsonData& added = object["components"].Add(std::move(component));
    return added["fields"];
}

void AddCollider(JsonData& object, const PropCollider& propCollider) {
    // In the order of PropCollider::Shape.
    constexpr const char* Types[] = {"engine.BoxCollider", "engine.SphereCollider", "engine.CapsuleCollider"};
    JsonData& collider = AddComponent(object, Types[static_cast<size_t>(propCollider.shape)]);
    collider["center"] = ToJson(propCollider.middle);
    if (propCollider.shape == PropCollider::Shape::Box) {
        collider["size"] = ToJson(propCollider.size);
        return;
    }

    const float radius = propCollider.size.x / 2;
    collider["radius"] = radius;
    // Add the capsule's round ends, which extend beyond the pillar: the collider's height includes them.
    if (propCollider.shape == PropCollider::Shape::Pillar)
        collider["height"] = propCollider.size.y + 2 * radius;
}

JsonData LampObject(const LampLight& lamp) {
    JsonData object = MakeObject("Lamp", lamp.position);
    JsonData& light = AddComponent(object, "engine.Light");
    light["kind"] = "Point";
    light["colour"] = ToJson(lamp.colour);
    light["intensity"] = lamp.intensity;
    light["range"] = lamp.range;
    light["shadows"] = false;
    return object;
}

JsonData SoundObject(const PlacedSound& sound) {
    JsonData object = MakeObject(sound.name, sound.position);
    const std::string id = std::string("Sound of ") + sound.name;
    object["id"] = id;  // for the reference below

    JsonData& source = AddComponent(object, "engine.AudioSource");
    source["clip"] = AssetReference(std::string("Sounds/Places/") + sound.name + ".wav");
    source["loop"] = source["playOnEnable"] = true;
    source["nearDistance"] = sound.near;
    source["radius"] = sound.radius;
    source["volume"] = sound.volume;

    // Makes the sound follow the user's volume settings.
    JsonData& definition = AddComponent(object, "Telvo.VR.Vask.Global.AudioDefinition");
    definition["soundType"] = sound.isMusic ? "Sound_Background" : "Sound_Effect";
    definition["originGo"] = ObjectReference(id);
    return object;
}

}  // namespace content
