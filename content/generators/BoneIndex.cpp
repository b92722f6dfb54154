#include "content/generators/BoneIndex.h"

#include <map>

#include "content/generators/figure/Skeleton.h"
#include "engine/base/JsonData.h"
#include "engine/device/Files.h"

namespace content {

namespace {

using Index = std::map<int, std::map<std::string, int>>;

/// Converts a bone index (the numbers of each body's bones, by name) to the binary format MS-NRBF: a header,
/// the objects with their ids, and an end mark. Each object is written before the objects to which it refers.
class NrbfWriter {
public:
    explicit NrbfWriter(const Index& index) {
        WriteByte(0);
        for (const int part : {1, -1, 1, 0}) WriteInt(part);
        const std::string inner = MapTypeName("System.String", "System.Int32");
        WriteMap(1, "System.Int32", inner, static_cast<int>(index.size()), 2);
        WriteArrayHeader(2, "System.Int32", inner, static_cast<int>(index.size()));
        int number = 100;
        bool first = true;
        for (const auto& [model, bones] : index) {
            WritePairHeader(first, 10, number++, "System.Int32", inner);
            WriteInt(model);
            WriteReference(1000 * model);
            first = false;
        }
        for (const auto& [model, bones] : index) WriteBones(1000 * model, bones);
        WriteByte(11);
    }
    const std::string& Bytes() const { return m_bytes; }

private:
    static std::string MapTypeName(const std::string& key, const std::string& value) {
        return "System.Collections.Generic.Dictionary`2[[" + key + "],[" + value + "]]";
    }
    static std::string PairTypeName(const std::string& key, const std::string& value) {
        return "System.Collections.Generic.KeyValuePair`2[[" + key + "],[" + value + "]]";
    }

    void WriteByte(int value) { m_bytes += static_cast<char>(value); }
    void WriteInt(int value) {
        for (int shift = 0; shift < 32; shift += 8) WriteByte(value >> shift & 0xFF);
    }
    void WriteText(const std::string& text) {
        size_t length = text.size();
        for (; length >= 0x80; length >>= 7) WriteByte(static_cast<int>(length & 0x7F) | 0x80);
        WriteByte(static_cast<int>(length));
        m_bytes += text;
    }
    void WriteReference(int id) {
        WriteByte(9);
        WriteInt(id);
    }

    /// Writes a map object without its `count` pairs. These follow later, in an array with the id `pairs`.
    /// The map's comparer is null.
    void WriteMap(int id, const std::string& key, const std::string& value, int count, int pairs) {
        WriteByte(4);
        WriteInt(id);
        WriteText(MapTypeName(key, value));
        WriteInt(4);
        for (const char* member : {"Version", "Comparer", "HashSize", "KeyValuePairs"}) WriteText(member);
        for (const int kind : {0, 2, 0, 3}) WriteByte(kind);
        WriteByte(8);
        WriteByte(8);
        WriteText(PairTypeName(key, value) + "[]");
        WriteInt(count);
        WriteByte(10);
        WriteInt(count);
        WriteReference(pairs);
    }
    void WriteArrayHeader(int id, const std::string& key, const std::string& value, int count) {
        WriteByte(7);
        WriteInt(id);
        WriteByte(0);
        WriteInt(1);
        WriteInt(count);
        WriteByte(3);
        WriteText(PairTypeName(key, value));
    }
    /// Writes the header of a key-value pair in a map; the caller then writes key and value. The map's first
    /// pair has the id `kind`, and its header describes the type of all pairs. The other pairs have the id
    /// `id`, and refer to the first one for their type.
    void WritePairHeader(bool first, int kind, int id, const std::string& key, const std::string& value) {
        WriteByte(first ? 4 : 1);
        WriteInt(first ? kind : id);
        if (!first) {
            WriteInt(kind);
            return;
        }
        WriteText(PairTypeName(key, value));
        WriteInt(2);
        WriteText("key");
        WriteText("value");
        const bool isNumber = key == "System.Int32";
        WriteByte(isNumber ? 0 : 1);
        WriteByte(value == "System.Int32" ? 0 : 3);
        if (isNumber) WriteByte(8);
        if (value == "System.Int32")
            WriteByte(8);
        else
            WriteText(value);
    }
    void WriteBones(int id, const std::map<std::string, int>& bones) {
        const int count = static_cast<int>(bones.size());
        WriteMap(id, "System.String", "System.Int32", count, id + 1);
        WriteArrayHeader(id + 1, "System.String", "System.Int32", count);
        int number = id + 3;
        bool first = true;
        for (const auto& [name, place] : bones) {
            WritePairHeader(first, id + 2, number++, "System.String", "System.Int32");
            WriteByte(6);
            WriteInt(number++);
            WriteText(name);
            WriteInt(place);
            first = false;
        }
    }

    std::string m_bytes;
};

}  // namespace

void WriteBoneIndex(const std::string& folder) {
    Index index;
    engine::JsonData models;
    const std::pair<int, BodyMeasures> figures[] = {{100, MaleMeasures()}, {101, FemaleMeasures()}};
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
    engine::files::Write(folder + "/BoneIndex.bytes", NrbfWriter(index).Bytes());
}

}  // namespace content
