#include "content/generators/BoneIndex.h"

#include <map>

#include "content/generators/figure/Skeleton.h"
#include "engine/base/JsonData.h"
#include "engine/device/Files.h"

namespace content {

namespace {

using Index = std::map<int, std::map<std::string, int>>;

/// Objects as MS-NRBF lays them down: a header, then each object with its number, those that it names after
/// it, and an end.
class Binary {
public:
    explicit Binary(const Index& index) {
        Byte(0);
        for (const int part : {1, -1, 1, 0}) Int(part);
        const std::string inner = MapOf("System.String", "System.Int32");
        Map(1, "System.Int32", inner, static_cast<int>(index.size()), 2);
        Pairs(2, "System.Int32", inner, static_cast<int>(index.size()));
        int number = 100;
        bool first = true;
        for (const auto& [model, bones] : index) {
            Pair(first, 10, number++, "System.Int32", inner);
            Int(model);
            Reference(1000 * model);
            first = false;
        }
        for (const auto& [model, bones] : index) Bones(1000 * model, bones);
        Byte(11);
    }
    const std::string& Bytes() const { return m_bytes; }

private:
    static std::string MapOf(const std::string& key, const std::string& value) {
        return "System.Collections.Generic.Dictionary`2[[" + key + "],[" + value + "]]";
    }
    static std::string PairOf(const std::string& key, const std::string& value) {
        return "System.Collections.Generic.KeyValuePair`2[[" + key + "],[" + value + "]]";
    }

    void Byte(int value) { m_bytes += static_cast<char>(value); }
    void Int(int value) {
        for (int shift = 0; shift < 32; shift += 8) Byte(value >> shift & 0xFF);
    }
    void Text(const std::string& text) {
        size_t length = text.size();
        for (; length >= 0x80; length >>= 7) Byte(static_cast<int>(length & 0x7F) | 0x80);
        Byte(static_cast<int>(length));
        m_bytes += text;
    }
    void Reference(int id) {
        Byte(9);
        Int(id);
    }

    /// A map with its comparer, which is left out, and its pairs in an array.
    void Map(int id, const std::string& key, const std::string& value, int count, int pairs) {
        Byte(4);
        Int(id);
        Text(MapOf(key, value));
        Int(4);
        for (const char* member : {"Version", "Comparer", "HashSize", "KeyValuePairs"}) Text(member);
        for (const int kind : {0, 2, 0, 3}) Byte(kind);
        Byte(8);
        Byte(8);
        Text(PairOf(key, value) + "[]");
        Int(count);
        Byte(10);
        Int(count);
        Reference(pairs);
    }
    void Pairs(int id, const std::string& key, const std::string& value, int count) {
        Byte(7);
        Int(id);
        Byte(0);
        Int(1);
        Int(count);
        Byte(3);
        Text(PairOf(key, value));
    }
    /// The first of its kind tells what the others are.
    void Pair(bool first, int kind, int id, const std::string& key, const std::string& value) {
        Byte(first ? 4 : 1);
        Int(first ? kind : id);
        if (!first) {
            Int(kind);
            return;
        }
        Text(PairOf(key, value));
        Int(2);
        Text("key");
        Text("value");
        const bool isNumber = key == "System.Int32";
        Byte(isNumber ? 0 : 1);
        Byte(value == "System.Int32" ? 0 : 3);
        if (isNumber) Byte(8);
        if (value == "System.Int32")
            Byte(8);
        else
            Text(value);
    }
    void Bones(int id, const std::map<std::string, int>& bones) {
        const int count = static_cast<int>(bones.size());
        Map(id, "System.String", "System.Int32", count, id + 1);
        Pairs(id + 1, "System.String", "System.Int32", count);
        int number = id + 3;
        bool first = true;
        for (const auto& [name, place] : bones) {
            Pair(first, id + 2, number++, "System.String", "System.Int32");
            Byte(6);
            Int(number++);
            Text(name);
            Int(place);
            first = false;
        }
    }

    std::string m_bytes;
};

}  // namespace

void WriteBoneIndex(const std::string& folder) {
    Index index;
    engine::JsonData models;
    const std::pair<int, Build> figures[] = {{100, MaleBuild()}, {101, FemaleBuild()}};
    for (const auto& [model, build] : figures) {
        const Skeleton skeleton(build);
        engine::JsonData& list = models[std::to_string(model)] = engine::JsonData::Array();
        for (size_t i = 0; i < skeleton.bones.size(); ++i) {
            const Bone& bone = skeleton.bones[i];
            index[model][bone.name] = static_cast<int>(i);
            engine::JsonData& entry = list.Add(engine::JsonData::Object());
            entry["name"] = bone.name;
            entry["mtype"] = 0;
            for (const int value : {static_cast<int>(i), bone.parent}) entry["values"].Add(value);
        }
    }
    engine::files::Write(folder + "/BoneIndex.json", models.Write());
    engine::files::Write(folder + "/BoneIndex.bytes", Binary(index).Bytes());
}

}  // namespace content
