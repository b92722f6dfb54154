#include "client/world/replica/ProtobufTransUtils.h"
#include "tests/client/world/replica/ReplicaTest.h"

using namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils;
using namespace Telvo::Zuzi::QEL::World::Protocol::Defines;

class VariablesTest : public ReplicaTest {
protected:
    template <typename Message>
    static GameObject::MsgVarAny Pack(GameObject::EnumVarType kind, const Message& message) {
        GameObject::MsgVarAny any;
        any.set_etype(kind);
        any.set_byval(message.SerializeAsString());
        return any;
    }
    static GameObject::MsgVarAny Number(int64_t value) {
        GameObject::MsgVarNumber number;
        number.set_i64val(value);
        return Pack(GameObject::Number, number);
    }
    static GameObject::MsgVarAny Flag(bool value) {
        GameObject::MsgVarBoolean flag;
        flag.set_bval(value);
        return Pack(GameObject::Boolean, flag);
    }
    static GameObject::MsgVarAny Float(double value) {
        GameObject::MsgVarFloat number;
        number.set_fval(value);
        return Pack(GameObject::Float, number);
    }
    static GameObject::MsgVarAny Words(const Text& value) {
        GameObject::MsgVarString text;
        text.set_strval(value);
        return Pack(GameObject::String, text);
    }
    static GameObject::MsgVarAny Pair(const GameObject::MsgVarAny& key, const GameObject::MsgVarAny& value) {
        GameObject::MsgVarPair pair;
        *pair.mutable_anykey() = key;
        *pair.mutable_anyval() = value;
        return Pack(GameObject::Pair, pair);
    }
};

TEST_F(VariablesTest, VariablesAreWrittenAsJson) {
    GameObject::MsgVarPool pool;
    const auto add = [&](const Text& name, const GameObject::MsgVarAny& value) {
        *(*pool.mutable_mapallvars())[name].mutable_anyvar() = value;
    };
    const auto json = [&] {
        const auto variables = ToVarPool(pool);
        return VarsToJson(variables->AllVars, variables->DelVars);
    };
    EXPECT_EQ(json(), R"({"AllVars":{},"DelVars":[]})");

    // Tables and vectors are left out.
    add("n", Number(5));
    add("a", Words("x"));
    add("t", Pack(GameObject::Table, GameObject::MsgVarTable()));
    add("v", Pack(GameObject::Vector3, GameObject::MsgVarVector3()));
    pool.add_arrdelvars("d");
    EXPECT_EQ(json(), R"({"AllVars":{"a":"x","n":5},"DelVars":["d"]})");

    // A byte that isn't UTF-8 is replaced in a text. A damaged number is left out.
    add("f", Float(5));
    add("b", Flag(true));
    add("a", Words("\xff欧"));
    GameObject::MsgVarAny damaged = Number(1);
    damaged.set_byval("\xff");
    add("n", damaged);
    EXPECT_EQ(json(), R"({"AllVars":{"a":"�欧","b":true,"f":5.0},"DelVars":["d"]})");
}

TEST_F(VariablesTest, TableFindsEntriesByNumberFlagOrText) {
    GameObject::MsgVarTable message;
    const auto add = [&](const GameObject::MsgVarAny& key, int64_t value) {
        auto& entry = *message.add_arrallvar();
        *entry.mutable_anykey() = key;
        *entry.mutable_anyval() = Number(value);
    };
    // A pair can't be a key, so entries with this one are left out, like the empty entry.
    const GameObject::MsgVarAny noKey = Pair(Number(1), Number(2));
    add(Number(7), 1);
    add(Flag(true), 2);
    add(Flag(false), 3);
    add(Float(1.5), 4);
    add(Float(2.5), 5);
    add(Words("k"), 6);
    add(Words("k"), 7);
    add(noKey, 8);
    message.add_arrallvar();
    for (const auto& key : {Number(7), noKey, Float(1.5)}) *message.add_arrdelvarkeys() = key;

    const auto table = ToTable(message);

    // The second value of "k" has replaced the first one.
    const std::pair<VarKey, int64_t> entries[] = {{7, 1},    {true, 2}, {false, 3},
                                                  {1.5f, 4}, {2.5f, 5}, {"k", 7}};
    for (const auto& [key, value] : entries) EXPECT_EQ(table->GetVar(key), VarValue(value)) << value;
    EXPECT_EQ(table->GetVar(8), VarValue());
    EXPECT_EQ(table->NumberVars.Count() + table->BooleanVars.Count() + table->FloatVars.Count() +
                  table->StringVars.Count(),
              6u);
    EXPECT_EQ(table->DeletedVarKeys, (std::vector<VarKey>{7, 1.5f}));
}

TEST_F(VariablesTest, ValuesNestAHundredLevelsDeep) {
    const auto depth = [](VarValue value) {
        int levels = 0;
        while (const auto* pair = std::get_if<std::shared_ptr<VarPair>>(&value)) {
            value = VarValue((*pair)->Value);
            ++levels;
        }
        return std::pair(levels, value);
    };
    GameObject::MsgVarAny value = Number(5);
    for (int i = 0; i < 100; ++i) value = Pair(Number(i), value);
    EXPECT_EQ(depth(ToObject(value)), std::pair(100, VarValue(5)));
    for (int i = 0; i < 1'000; ++i) value = Pair(GameObject::MsgVarAny(), value);
    EXPECT_EQ(depth(ToObject(value)), std::pair(100, VarValue()));
}
