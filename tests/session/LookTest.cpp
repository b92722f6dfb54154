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
    const ControlItem& ControlOf(ControlItem::ControlType type) const {
        return *controls.controlData.at(type).begin()->second;
    }
    static JsonData BonesIn(const std::string& text) {
        return JsonData::Parse(text.substr(0, text.find('#')));
    }

    const std::string Tables = BUILD_FOLDER "/content/assets/cfg/";
    const std::string AtRest = "{}#0#";
    CustomizationAvatarControlData controls;
    CustomizationAvatarFaceNodeData face;
    Wardrobe::Body body;
    std::unique_ptr<LookDraft> draft;
};

TEST_F(LookTest, EverySliderShapesBothSidesAndReadsBackAsItWasPut) {
    BodyShape& shape = draft->shape;
    EXPECT_EQ(shape.Write(), AtRest);
    for (const auto& [group, list] : controls.controlData) {
        for (const auto& [id, control] : list) {
            SCOPED_TRACE(id);
            for (const float share : {0.1f, 0.8f}) {
                shape.Set(*control, share);
                EXPECT_NEAR(shape.ValueOf(*control), share, 0.01f);
                const std::string text = shape.Write();
                EXPECT_EQ(BonesIn(text).Count(), control->mirror[0] == 1 ? 2 : 1) << text;
                shape.Read(text);
                EXPECT_EQ(shape.Write(), text);
            }
            shape.Set(*control, 0.5f);
            EXPECT_EQ(shape.Write(), AtRest);
        }
    }
}

TEST_F(LookTest, FaceAndBodyAreResetEachByItself) {
    BodyShape& shape = draft->shape;
    shape.Set(ControlOf(ControlItem::CONTROL_BODY), 1);
    const std::string onlyBody = shape.Write();
    EXPECT_GT(std::stof(onlyBody.substr(onlyBody.find('#') + 1)), 0.01f)
        << "longer legs still end on the ground";
    shape.Set(ControlOf(ControlItem::CONTROL_HEAD), 1);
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

TEST_F(LookTest, AGeneratedFaceStaysWithinTheControls) {
    BodyShape& shape = draft->shape;
    const std::string bone = ControlOf(ControlItem::CONTROL_HEAD).controlName[0];
    const BodyShape::FaceNodes nodes{{1, bone}};
    LOM::Ivra::BonePointData points{{"elsewhere"}, {{{1, 1, 1}, {}, {}}}};
    EXPECT_FALSE(shape.CanApplyFace(points, nodes));

    // Move the bone a kilometre away, and turn it inside out.
    points = {{bone}, {{{0, 1000, 0}, {}, {-5, -5, -5}}}};
    ASSERT_TRUE(shape.CanApplyFace(points, nodes));
    shape.ApplyFace(points, nodes);
    const BodyShape::Face kept = shape.WriteFace(nodes);
    EXPECT_LT(kept.m_faceNodeDatas[0][0].y, 0.05);
    EXPECT_GT(kept.m_faceNodeDatas[0][2].x, -0.6);
    const std::string text = shape.Write();
    shape.ApplyFace(kept, nodes);
    EXPECT_EQ(shape.Write(), text);
}

TEST_F(LookTest, ASavedLookIsTheOneThatOpensNextTime) {
    auto& items = AvatarClothingPropsManager::Instance().staticIDInfoDict;
    const auto before = std::exchange(items, {{7, {7, "f_tee", "m_tee", 102}}, {8, {8, "", "m_quiff", 30}}});
    draft = MakeDraft();
    EXPECT_FALSE(draft->PutOn(8)) << "there is none for women";
    EXPECT_TRUE(draft->PutOn(7));
    draft->colours["Wear_tee"] = {1, 0.5f, 0, 1};
    EXPECT_TRUE(draft->ChosenColour({"Trim", "Wear_tee"})) << "one that is dyed is enough";
    draft->shape.Set(ControlOf(ControlItem::CONTROL_HEAD), 0.9f);
    const Look saved = draft->ToLook();

    const std::unique_ptr<LookDraft> next = MakeDraft();
    next->SetLook(saved);
    EXPECT_TRUE(next->IsWearing(7));
    EXPECT_EQ(ToHex(next->colours.at("Wear_tee")), "#FF8000");
    EXPECT_EQ(next->ToLook(), saved);
    // Older looks contain the colour "Trim". It must be ignored, or it would dye the soles of all shoes.
    draft->colours["Trim"] = {1, 0, 0, 1};
    next->SetLook(draft->ToLook());
    EXPECT_EQ(next->ToLook(), saved);

    items.Clear();
    const std::unique_ptr<LookDraft> unlisted = MakeDraft();
    unlisted->SetLook(saved);
    EXPECT_EQ(unlisted->ToLook(), saved) << "what the list of items lacks is kept";
    items = before;
}

}  // namespace Hotfix
