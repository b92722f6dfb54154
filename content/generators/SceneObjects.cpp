#include "content/generators/SceneObjects.h"

#include <cmath>

namespace content {

using engine::JsonData;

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

JsonData ToJson(const StandPlace& place) {
    JsonData entry;
    entry["position"] = ToJson(place.position);
    entry["turn"] = place.turn;
    return entry;
}

JsonData Asset(const std::string& key) {
    JsonData asset;
    asset["asset"] = key;
    return asset;
}

JsonData Reference(const std::string& id) {
    JsonData reference;
    reference["ref"] = id;
    return reference;
}

JsonData Object(const std::string& name, Vector3 position, Vector3 euler) {
    JsonData object;
    object["name"] = name;
    if (position.SquaredLength() > 0) object["position"] = ToJson(position);
    if (euler.SquaredLength() > 0) object["euler"] = ToJson(euler);
    return object;
}

JsonData& AddComponent(JsonData& object, const std::string& type, const std::string& id) {
    JsonData component;
    if (!id.empty()) component["id"] = id;
    component["type"] = type;
    component["fields"] = JsonData::Object();
    object["components"].Add(std::move(component));
    return object["components"][object["components"].Count() - 1]["fields"];
}

void AddCollider(JsonData& object, const Solid& solid) {
    constexpr const char* Types[] = {"engine.BoxCollider", "engine.SphereCollider", "engine.CapsuleCollider"};
    JsonData& collider = AddComponent(object, Types[static_cast<size_t>(solid.shape)]);
    collider["center"] = ToJson(solid.middle);
    if (solid.shape == Solid::Shape::Box) {
        collider["size"] = ToJson(solid.size);
        return;
    }
    const float radius = solid.size.x / 2;
    collider["radius"] = radius;
    // Its round ends lie beyond the pillar.
    if (solid.shape == Solid::Shape::Pillar) collider["height"] = solid.size.y + 2 * radius;
}

JsonData Lamp(const LampLight& lamp) {
    JsonData object = Object("Lamp", lamp.place);
    JsonData& light = AddComponent(object, "engine.Light");
    light["kind"] = "Point";
    light["colour"] = ToJson(lamp.colour);
    light["intensity"] = lamp.intensity;
    light["range"] = lamp.range;
    light["shadows"] = false;
    return object;
}

JsonData Sounding(const PlacedSound& sound) {
    JsonData object = Object(sound.name, sound.place);
    const std::string id = std::string("Sound of ") + sound.name;
    object["id"] = id;
    JsonData& source = AddComponent(object, "engine.AudioSource");
    source["clip"] = Asset(std::string("Sounds/Places/") + sound.name + ".wav");
    source["loop"] = source["playOnEnable"] = true;
    source["nearDistance"] = sound.near;
    source["radius"] = sound.radius;
    source["volume"] = sound.volume;
    JsonData& definition = AddComponent(object, "Telvo.VR.Vask.Global.AudioDefinition");
    definition["soundType"] = sound.isMusic ? "Sound_Background" : "Sound_Effect";
    definition["originGo"] = Reference(id);
    return object;
}

}  // namespace content
