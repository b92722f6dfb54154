#include "client/world/replica/ProtobufTransUtils.h"
#include "tests/client/world/replica/ReplicaTest.h"

using namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils;
using namespace Telvo::Zuzi::QEL::World::Protocol::Defines;

/// Fixture for variables, which the server sends as packed values of different types.
class VariablesTest : public ReplicaTest {
protected:
    // The next functions pack a value as the server does.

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
    const auto toJson = [&] {
        const auto variables = ToVarPool(pool);
        return VarsToJson(variables->AllVars, variables->DelVars);
    };
    EXPECT_EQ(toJson(), R"({"AllVars":{},"DelVars":[]})");

    add("flag", Flag(true));
    add("float", Float(5));
    add("number", Number(5));
    // The byte 0xFF isn't UTF-8, so it's replaced.
    add("text", Words("\xff欧"));
    pool.add_arrdelvars("gone");
    constexpr auto Json =
        R"({"AllVars":{"flag":true,"float":5.0,"number":5,"text":"�欧"},"DelVars":["gone"]})";
    EXPECT_EQ(toJson(), Json);

    // Tables, vectors and damaged values are left out.
    add("table", Pack(GameObject::Table, GameObject::MsgVarTable()));
    add("vector", Pack(GameObject::Vector3, GameObject::MsgVarVector3()));
    GameObject::MsgVarAny damaged = Number(1);
    damaged.set_byval("\xff");
    add("damaged", damaged);
    EXPECT_EQ(toJson(), Json);
}

TEST_F(VariablesTest, TableFindsEntriesByKeyOfAnySimpleType) {
    GameObject::MsgVarTable message;
    const auto add = [&](const GameObject::MsgVarAny& key, const Text& value) {
        auto& entry = *message.add_arrallvar();
        *entry.mutable_anykey() = key;
        *entry.mutable_anyval() = Words(value);
    };
    add(Number(7), "seven");
    add(Flag(true), "yes");
    add(Flag(false), "no");
    add(Float(1.5), "one and a half");
    add(Float(2.5), "two and a half");
    add(Words("key"), "replaced");
    add(Words("key"), "text");
    // A pair can't be a key, so this entry is left out, and so is one without a key.
    const GameObject::MsgVarAny pair = Pair(Number(1), Number(2));
    add(pair, "pair");
    message.add_arrallvar();
    for (const auto& deleted : {Number(7), pair, Float(1.5)}) *message.add_arrdelvarkeys() = deleted;

    const auto table = ToTable(message);
    EXPECT_EQ(table->GetVar(7), VarValue("seven"));
    EXPECT_EQ(table->GetVar(true), VarValue("yes"));
    EXPECT_EQ(table->GetVar(false), VarValue("no"));
    EXPECT_EQ(table->GetVar(1.5f), VarValue("one and a half"));
    EXPECT_EQ(table->GetVar(2.5f), VarValue("two and a half"));
    EXPECT_EQ(table->GetVar("key"), VarValue("text"));
    EXPECT_EQ(table->GetVar(100), VarValue()) << "there's no such entry";
    EXPECT_EQ(table->NumberVars.Count() + table->BooleanVars.Count() + table->FloatVars.Count() +
                  table->StringVars.Count(),
              6u);
    EXPECT_EQ(table->DeletedVarKeys, (std::vector<VarKey>{7, 1.5f}));
}

TEST_F(VariablesTest, NestedPairsAreReadUpToHundredLevels) {
    // Returns a 5 inside this many pairs.
    const auto nest = [](int levels) {
        GameObject::MsgVarAny value = Number(5);
        for (int i = 0; i < levels; ++i) value = Pair(Number(i), value);
        return value;
    };
    // Returns the number of pairs inside each other, and the value of the innermost one.
    const auto findInnermost = [](VarValue value) {
        int levels = 0;
        while (const auto* pair = std::get_if<std::shared_ptr<VarPair>>(&value)) {
            value = VarValue((*pair)->Value);
            ++levels;
        }
        return std::pair(levels, value);
    };
    const VarValue nothing;
    EXPECT_EQ(findInnermost(ToObject(nest(100))), std::pair(100, VarValue(5)));
    EXPECT_EQ(findInnermost(ToObject(nest(1'100))), std::pair(100, nothing));
}
