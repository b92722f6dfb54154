#include "client/avatar/Assembly.h"
#include "client/framework/ServiceManager.h"
#include "engine/device/Files.h"
#include "session/fitting/LookDraft.h"
#include "tests/content/ContentFixture.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::Config::Define::Avatar;
using engine::JsonData;
using Telvo::Zuzi::QEL::Avatar::Protocol::AvatarClothingPropsManager;

/// Fixture with a LookDraft: the look that a user edits in the fitting room, here without the room's window.
/// Uses the woman's body and the tables of controls for body and face that are shipped with the client.
class LookTest : public ContentTest {
protected:
    LookTest() {
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
            Telvo::Zuzi::QEL::Avatar::AvatarServices());
        controls.ParseJson(engine::files::Read(Tables + "CustomizationAvatarControlData.json"));
        face.ParseJson(engine::files::Read(Tables + "CustomizationAvatarFaceNodeData.json"));
        const auto load = engine::Catalog::OfClient().LoadAsset<engine::Template>("Models/Avatar/Female.glb");
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
        body.model = load->Result();
        body.staticId = AvatarDefine::AVATAR_STANDARD_FEMALE_ID;
        AvatarBoneIniData::GetIniBoneData(body.staticId, body.model->Root().Transform());
        draft = MakeDraft();
    }
    ~LookTest() override {
        draft = nullptr;
        Telvo::APPFramework::ServiceManager::ClearService();
    }

    std::unique_ptr<LookDraft> MakeDraft() const {
        return std::make_unique<LookDraft>(body, face.FaceNodeSet, ShapeLimits(controls));
    }
    /// Returns the first slider for the body or for the head.
    const ControlItem& FirstControl(ControlItem::ControlType type) const {
        return *controls.controlData.at(type).begin()->second;
    }
    /// Returns the changed bones in the text of a shape. Such a text has these bones as JSON, and then the
    /// height in metres by which the whole body is raised: "{…}#0.02#".
    static JsonData BonesIn(const std::string& text) {
        return JsonData::Parse(text.substr(0, text.find('#')));
    }

    const std::string Tables = BUILD_FOLDER "/content/assets/cfg/";
    /// The text of an unchanged shape.
    const std::string AtRest = "{}#0#";
    CustomizationAvatarControlData controls;
    CustomizationAvatarFaceNodeData face;
    Wardrobe::Body body;
    std::unique_ptr<LookDraft> draft;
};

TEST_F(LookTest, EverySliderPositionIsSavedAndRead) {
    BodyShape& shape = draft->shape;
    EXPECT_EQ(shape.Write(), AtRest);
    for (const auto& [group, sliders] : controls.controlData) {
        for (const auto& [id, slider] : sliders) {
            SCOPED_TRACE(id);
            for (const float position : {0.1f, 0.8f}) {
                shape.Set(*slider, position);
                EXPECT_NEAR(shape.ValueOf(*slider), position, 0.01f);

                const std::string text = shape.Write();
                const bool isForBothSides = slider->mirror[0] == 1;
                EXPECT_EQ(BonesIn(text).Count(), isForBothSides ? 2 : 1) << text;

                shape.Read(text);
                EXPECT_EQ(shape.Write(), text);
            }

            constexpr float Middle = 0.5f;
            shape.Set(*slider, Middle);
            EXPECT_EQ(shape.Write(), AtRest);
        }
    }
}

TEST_F(LookTest, TallerBodyIsRaisedToStandOnGround) {
    // The first slider for the body makes hips and legs taller.
    draft->shape.Set(FirstControl(ControlItem::CONTROL_BODY), 1);

    const std::string text = draft->shape.Write();
    const float metresRaised = std::stof(text.substr(text.find('#') + 1));
    EXPECT_GT(metresRaised, 0.01f);
}

TEST_F(LookTest, FaceAndBodyAreResetSeparately) {
    BodyShape& shape = draft->shape;
    shape.Set(FirstControl(ControlItem::CONTROL_BODY), 1);
    const std::string onlyBody = shape.Write();
    shape.Set(FirstControl(ControlItem::CONTROL_HEAD), 1);
    const std::string both = shape.Write();
    EXPECT_NE(both, onlyBody);

    shape.Reset(ControlItem::CONTROL_HEAD);
    EXPECT_EQ(shape.Write(), onlyBody);

    shape.Read(both);
    shape.Reset(ControlItem::CONTROL_BODY);
    EXPECT_NE(shape.Write(), AtRest);
    shape.Reset(ControlItem::CONTROL_HEAD);
    EXPECT_EQ(shape.Write(), AtRest);
}

TEST_F(LookTest, GeneratedFaceIsLimitedLikeSliders) {
    BodyShape& shape = draft->shape;
    const std::string bone = FirstControl(ControlItem::CONTROL_HEAD).controlName[0];
    const BodyShape::FaceNodes nodes{{1, bone}};
    // Generated faces have the position, the rotation and the scale of each bone.
    const LOM::Ivra::BonePointData unknownFace{{"elsewhere"}, {{{1, 1, 1}, {}, {}}}};
    EXPECT_FALSE(shape.CanApplyFace(unknownFace, nodes));

    // This one would move the bone a kilometre away, and turn it inside out.
    const LOM::Ivra::BonePointData extremeFace{{bone}, {{{0, 1000, 0}, {}, {-5, -5, -5}}}};
    ASSERT_TRUE(shape.CanApplyFace(extremeFace, nodes));
    shape.ApplyFace(extremeFace, nodes);
    const BodyShape::Face limitedFace = shape.WriteFace(nodes);
    const auto& differences = limitedFace.m_faceNodeDatas[0];
    const auto &position = differences[0], &scale = differences[2];
    EXPECT_LT(position.y, 0.05);
    EXPECT_GT(scale.x, -0.6);

    const std::string text = shape.Write();
    shape.ApplyFace(limitedFace, nodes);
    EXPECT_EQ(shape.Write(), text) << "the limited face must be within the limits";
}

TEST_F(LookTest, SavedLookIsRestored) {
    // An item has an id, a model for women, one for men, and a part of the body. The draft is a woman.
    constexpr int Top = 7, HairForMen = 8;
    auto& items = AvatarClothingPropsManager::Instance().staticIDInfoDict;
    const auto itemsBefore = std::exchange(
        items, {{Top, {Top, "f_tee", "m_tee", 102}}, {HairForMen, {HairForMen, "", "m_quiff", 30}}});
    draft = MakeDraft();
    EXPECT_FALSE(draft->PutOn(HairForMen));
    EXPECT_TRUE(draft->PutOn(Top));

    constexpr engine::Colour Orange{1, 0.5f, 0, 1}, Red{1, 0, 0, 1};
    draft->colours["Wear_tee"] = Orange;
    EXPECT_TRUE(draft->ChosenColour({"Trim", "Wear_tee"})) << "one of the materials is dyed";
    draft->shape.Set(FirstControl(ControlItem::CONTROL_HEAD), 0.9f);
    const Look saved = draft->ToLook();

    const std::unique_ptr<LookDraft> opened = MakeDraft();
    opened->SetLook(saved);
    EXPECT_TRUE(opened->IsWearing(Top));
    EXPECT_EQ(ToHex(opened->colours.at("Wear_tee")), "#FF8000");
    EXPECT_EQ(opened->ToLook(), saved);

    // Older looks contain the colour "Trim". It's ignored, because it would dye the soles of all shoes.
    draft->colours["Trim"] = Red;
    opened->SetLook(draft->ToLook());
    EXPECT_EQ(opened->ToLook(), saved);

    // Worn items are kept even if the list of items lacks them.
    items.Clear();
    const std::unique_ptr<LookDraft> openedWithoutItems = MakeDraft();
    openedWithoutItems->SetLook(saved);
    EXPECT_EQ(openedWithoutItems->ToLook(), saved);
    items = itemsBefore;
}

}  // namespace Hotfix
