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
        // Ids of the outer map, of its list of pairs, and of the first pair. Each pair has the number of a
        // body and the map with its bones.
        constexpr int OuterMap = 1, OuterPairs = 2, FirstOuterPair = 10;
        const std::string bonesType = MapTypeName("System.String", "System.Int32");
        const int count = static_cast<int>(index.size());

        WriteHeader(OuterMap);
        WriteMap(OuterMap, "System.Int32", bonesType, count, OuterPairs);
        WriteArrayHeader(OuterPairs, "System.Int32", bonesType, count);
        int nextId = 100;  // for the other pairs
        bool isFirst = true;
        for (const auto& [model, bones] : index) {
            WritePairHeader(isFirst, FirstOuterPair, nextId++, "System.Int32", bonesType);
            WriteInt(model);
            WriteReference(BonesId(model));
            isFirst = false;
        }

        // The maps to which the pairs refer.
        for (const auto& [model, bones] : index) WriteBones(BonesId(model), bones);
        WriteByte(EndRecord);
    }
    const std::string& Bytes() const { return m_bytes; }

private:
    /// The numbers that the format gives to its types of records.
    enum Record {
        HeaderRecord = 0,
        ObjectOfKnownTypeRecord = 1,  // refers to an earlier object for its type
        ObjectRecord = 4,             // describes its type
        TextRecord = 6,
        ArrayRecord = 7,
        ReferenceRecord = 9,
        NullRecord = 10,
        EndRecord = 11
    };
    /// The numbers that the format gives to the types of members. After a `Primitive` follows which one it
    /// is, after a `SystemClass` the name of the class.
    enum MemberType { Primitive = 0, Text = 1, AnyObject = 2, SystemClass = 3 };
    /// The format's number for the primitive type "System.Int32".
    static constexpr int Int32 = 8;

    /// Returns the id of the map with the bones of a body.
    static int BonesId(int model) { return 1000 * model; }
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
        // The length comes first, in groups of 7 bits. The highest bit of a byte says that more bytes follow.
        size_t length = text.size();
        for (; length >= 0x80; length >>= 7) WriteByte(static_cast<int>(length & 0x7F) | 0x80);
        WriteByte(static_cast<int>(length));
        m_bytes += text;
    }
    void WriteReference(int id) {
        WriteByte(ReferenceRecord);
        WriteInt(id);
    }

    /// Writes the beginning of the file. `root`: id of the object that the file contains.
    void WriteHeader(int root) {
        constexpr int NoHeaderId = -1, MajorVersion = 1, MinorVersion = 0;
        WriteByte(HeaderRecord);
        for (const int part : {root, NoHeaderId, MajorVersion, MinorVersion}) WriteInt(part);
    }

    /// Writes a map object without its `count` pairs. These follow later, in an array with the id `pairs`.
    /// The map's comparer is null.
    void WriteMap(int id, const std::string& key, const std::string& value, int count, int pairs) {
        WriteByte(ObjectRecord);
        WriteInt(id);
        WriteText(MapTypeName(key, value));

        // The members: their number, names and types.
        WriteInt(4);
        for (const char* member : {"Version", "Comparer", "HashSize", "KeyValuePairs"}) WriteText(member);
        for (const int type : {Primitive, AnyObject, Primitive, SystemClass}) WriteByte(type);
        WriteByte(Int32);
        WriteByte(Int32);
        WriteText(PairTypeName(key, value) + "[]");

        // The members' values, in the same order.
        WriteInt(count);
        WriteByte(NullRecord);
        WriteInt(count);
        WriteReference(pairs);
    }
    void WriteArrayHeader(int id, const std::string& key, const std::string& value, int count) {
        constexpr int PlainArray = 0, Dimensions = 1;
        WriteByte(ArrayRecord);
        WriteInt(id);
        WriteByte(PlainArray);
        WriteInt(Dimensions);
        WriteInt(count);
        WriteByte(SystemClass);
        WriteText(PairTypeName(key, value));
    }
    /// Writes the header of a key-value pair in a map; the caller then writes key and value. The map's first
    /// pair has the id `firstId`, and its header describes the type of all pairs. The other pairs have the id
    /// `id`, and refer to the first one for their type.
    void WritePairHeader(bool isFirst, int firstId, int id, const std::string& key,
                         const std::string& value) {
        if (!isFirst) {
            WriteByte(ObjectOfKnownTypeRecord);
            WriteInt(id);
            WriteInt(firstId);
            return;
        }
        WriteByte(ObjectRecord);
        WriteInt(firstId);
        WriteText(PairTypeName(key, value));

        // The members: their number, names and types. Keys are numbers or texts, values numbers or maps.
        WriteInt(2);
        WriteText("key");
        WriteText("value");
        const bool isKeyNumber = key == "System.Int32", isValueNumber = value == "System.Int32";
        WriteByte(isKeyNumber ? Primitive : Text);
        WriteByte(isValueNumber ? Primitive : SystemClass);
        if (isKeyNumber) WriteByte(Int32);
        if (isValueNumber)
            WriteByte(Int32);
        else
            WriteText(value);
    }
    /// Writes the map with the bones of a body. Its array, its pairs and their keys get the ids after `id`.
    void WriteBones(int id, const std::map<std::string, int>& bones) {
        const int pairs = id + 1, firstPair = id + 2, count = static_cast<int>(bones.size());
        WriteMap(id, "System.String", "System.Int32", count, pairs);
        WriteArrayHeader(pairs, "System.String", "System.Int32", count);
        int nextId = id + 3;
        bool isFirst = true;
        for (const auto& [name, number] : bones) {
            WritePairHeader(isFirst, firstPair, nextId++, "System.String", "System.Int32");
            WriteByte(TextRecord);
            WriteInt(nextId++);
            WriteText(name);
            WriteInt(number);
            isFirst = false;
        }
    }

    std::string m_bytes;
};

}  // namespace

void WriteBoneIndex(const std::string& folder) {
    Index index;
    engine::JsonData lists;
    constexpr int Male = 100, Female = 101;  // the client's numbers for the two bodies
    const std::pair<int, BodyMeasures> bodies[] = {{Male, MaleMeasures()}, {Female, FemaleMeasures()}};
    for (const auto& [model, measures] : bodies) {
        const Skeleton skeleton(measures);
        engine::JsonData& list = lists[std::to_string(model)] = engine::JsonData::Array();
        for (size_t i = 0; i < skeleton.bones.size(); ++i) {
            const Bone& bone = skeleton.bones[i];
            const int number = static_cast<int>(i);
            index[model][bone.name] = number;

            engine::JsonData& entry = list.Add(engine::JsonData::Object());
            entry["name"] = bone.name;
            entry["mtype"] = 0;
            entry["values"].Add(number);
            entry["values"].Add(bone.parent);
        }
    }
    engine::files::Write(folder + "/BoneIndex.json", lists.Write());
    engine::files::Write(folder + "/BoneIndex.bytes", NrbfWriter(index).Bytes());
}

}  // namespace content
