#include "client/avatar/Assembly.h"
#include "client/framework/ServiceManager.h"
#include "engine/device/Files.h"
#include "session/fitting/Draft.h"
#include "tests/content/ContentFixture.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::Config::Define::Avatar;
using engine::JsonData;
using Telvo::Zuzi::QEL::Avatar::Protocol::AvatarClothingPropsManager;

/// The fitting room without its window, with the shipped body and the editor's shipped tables.
class LookTest : public ContentTest {
protected:
    LookTest() {
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
            Telvo::Zuzi::QEL::Avatar::AvatarServices());
        controls.ParseJson(engine::files::Read(Tables + "CustomizationAvatarControlData.json"));
        face.ParseJson(engine::files::Read(Tables + "CustomizationAvatarFaceNodeData.json"));
        const auto load = engine::Catalog::Internal().LoadAsset<engine::Template>("Models/Avatar/Female.glb");
        load->Wait();
        app.StepUntil([&] { return load->Done(); });
        body.model = load->Result();
        body.staticId = AvatarDefine::AVATAR_STANDARD_FEMALE_ID;
        AvatarBoneIniData::GetIniBoneData(body.staticId, body.model->Root().Transform());
        draft = MakeDraft();
    }
    ~LookTest() override {
        draft = nullptr;
        Telvo::APPFramework::ServiceManager::ClearService();
    }

    std::unique_ptr<Draft> MakeDraft() const {
        return std::make_unique<Draft>(body, face.FaceNodeSet, Limits(controls));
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
    std::unique_ptr<Draft> draft;
};

TEST_F(LookTest, EverySliderShapesBothSidesAndReadsBackAsItWasPut) {
    Mould& shape = draft->shape;
    EXPECT_EQ(shape.Write(), AtRest);
    for (const auto& [group, list] : controls.controlData) {
        for (const auto& [id, control] : list) {
            SCOPED_TRACE(id);
            for (const float share : {0.1f, 0.8f}) {
                shape.Set(*control, share);
                EXPECT_NEAR(shape.ShareOf(*control), share, 0.01f);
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
    Mould& shape = draft->shape;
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
    Mould& shape = draft->shape;
    const std::string bone = ControlOf(ControlItem::CONTROL_HEAD).controlName[0];
    const Mould::FaceNodes nodes{{1, bone}};
    LOM::Ivra::BonePointData points{{"elsewhere"}, {{{1, 1, 1}, {}, {}}}};
    EXPECT_FALSE(shape.Knows(points, nodes));

    // Kilometres away, and inside out.
    points = {{bone}, {{{0, 1000, 0}, {}, {-5, -5, -5}}}};
    ASSERT_TRUE(shape.Knows(points, nodes));
    shape.TakeFace(points, nodes);
    const Mould::Face kept = shape.WriteFace(nodes);
    EXPECT_LT(kept.m_faceNodeDatas[0][0].y, 0.05);
    EXPECT_GT(kept.m_faceNodeDatas[0][2].x, -0.6);
    const std::string text = shape.Write();
    shape.TakeFace(kept, nodes);
    EXPECT_EQ(shape.Write(), text);
}

TEST_F(LookTest, ASavedLookIsTheOneThatOpensNextTime) {
    auto& items = AvatarClothingPropsManager::Instance().staticIDInfoDict;
    const auto before = std::exchange(items, {{7, {7, "f_tee", "m_tee", 102}}, {8, {8, "", "m_quiff", 30}}});
    draft = MakeDraft();
    EXPECT_FALSE(draft->PutOn(8)) << "there is none for women";
    EXPECT_TRUE(draft->PutOn(7));
    draft->colours["Wear_tee"] = {1, 0.5f, 0, 1};
    EXPECT_TRUE(draft->ColourOn({"Trim", "Wear_tee"})) << "one that is dyed is enough";
    draft->shape.Set(ControlOf(ControlItem::CONTROL_HEAD), 0.9f);
    const Look saved = draft->Write();

    const std::unique_ptr<Draft> next = MakeDraft();
    next->Read(saved);
    EXPECT_TRUE(next->Wears(7));
    EXPECT_EQ(ToHex(next->colours.at("Wear_tee")), "#FF8000");
    EXPECT_EQ(next->Write(), saved);
    // Older looks have it, and it would dye the soles of all other shoes.
    draft->colours["Trim"] = {1, 0, 0, 1};
    next->Read(draft->Write());
    EXPECT_EQ(next->Write(), saved);

    items.Clear();
    const std::unique_ptr<Draft> unlisted = MakeDraft();
    unlisted->Read(saved);
    EXPECT_EQ(unlisted->Write(), saved) << "what the list of items lacks is kept";
    items = before;
}

}  // namespace Hotfix
