#include <algorithm>

#include "engine/device/Files.h"
#include "engine/render/Renderer.h"
#include "tests/content/ContentFixture.h"

namespace {

using namespace engine;

/// An image of a head in its rest pose, seen from far away. Each pixel has the kind of surface that is
/// visible there.
class View {
public:
    /// `BackOfHair`: the client doesn't draw it, so the user sees a hole in the hair there.
    enum Matter : char { Nothing, Skin, Hair, BackOfHair, Counted };

    View(float turn, float up) : m_turn(Quaternion::Euler({up, turn, 0}).Inverse()) {}

    void Draw(SceneObject& model, Vector3 middle, Matter matter) {
        for (SkinnedMeshRenderer* renderer :
             model.GetComponentsBelow<SkinnedMeshRenderer>(/*withInactive=*/true)) {
            const Mesh& mesh = *renderer->Mesh();
            std::vector<Vector3> seen;
            for (const Vector3 position : mesh.Vertices())
                seen.push_back(m_turn * (position - middle) / Dot + Vector3(Side, Side, 0) * 0.5f);
            for (size_t part = 0; part < mesh.SubMeshCount(); ++part) {
                const std::span<const uint32_t> corners = mesh.Indices(part);
                for (size_t i = 0; i < corners.size(); i += 3)
                    Fill(seen[corners[i]], seen[corners[i + 1]], seen[corners[i + 2]], matter);
            }
        }
    }

    /// Returns how much of this surface is in small spots that are surrounded by hair, in square millimetres.
    /// Each surface can be measured once.
    float MeasureSpots(Matter of) {
        float sum = 0;
        for (int start = 0; start < Side * Side; ++start) {
            if (m_dots[start].matter != of) continue;
            std::vector<int> piece{start};
            m_dots[start].matter = Counted;
            int hair = 0, other = 0;
            for (size_t i = 0; i < piece.size(); ++i) {
                for (const int step : {1, -1, Side, -Side}) {
                    const int next = piece[i] + step;
                    if (next < 0 || next >= Side * Side) continue;
                    Matter& matter = m_dots[next].matter;
                    hair += matter == Hair, other += matter == Nothing;
                    if (matter != of) continue;
                    matter = Counted;
                    piece.push_back(next);
                }
            }
            if (piece.size() < 300 && hair > 4 * other) sum += piece.size() * Dot * Dot * 1e6f;
        }
        return sum;
    }

private:
    static constexpr float Dot = 0.002f;
    static constexpr int Side = 200;

    void Fill(Vector3 a, Vector3 b, Vector3 c, Matter matter) {
        const auto across = [](Vector3 p, Vector3 q, Vector3 r) {
            return (q.x - p.x) * (r.y - p.y) - (q.y - p.y) * (r.x - p.x);
        };
        const float area = across(a, b, c);
        const bool isBack = area >= 0;
        if (isBack != (matter == BackOfHair) || area == 0) return;
        const auto limit = [](float place) { return std::clamp(static_cast<int>(place), 0, Side - 1); };
        for (int y = limit(std::min({a.y, b.y, c.y})); y <= limit(std::max({a.y, b.y, c.y})); ++y) {
            for (int x = limit(std::min({a.x, b.x, c.x})); x <= limit(std::max({a.x, b.x, c.x})); ++x) {
                const Vector3 dot(x + 0.5f, y + 0.5f, 0);
                const float ofA = across(dot, b, c) / area, ofB = across(a, dot, c) / area,
                            ofC = 1 - ofA - ofB;
                const float away = a.z * ofA + b.z * ofB + c.z * ofC;
                Seen& seen = m_dots[y * Side + x];
                const bool hides = isBack ? seen.matter == Nothing : away < seen.away;
                if (std::min({ofA, ofB, ofC}) >= 0 && hides) seen = {away, matter};
            }
        }
    }

    struct Seen {
        float away = 1e9f;
        Matter matter = Nothing;
    };
    Quaternion m_turn;
    std::vector<Seen> m_dots = std::vector<Seen>(Side * Side);
};

using HairTest = ContentTest;

TEST_F(HairTest, HairHasNoSmallHolesThatShowSkinOrSky) {
    int hairstyles = 0;
    const JsonData models = JsonData::Parse(files::Read(BUILD_FOLDER "/content/assets/ModelInfo.json"));
    for (const JsonData& model : models.Elements()) {
        constexpr int HairPart = 30;
        if (model.At("equipPart").AsInt() != HairPart) continue;
        ++hairstyles;
        const std::string id = model.At("id").AsText();
        SceneObject& body =
            Load(id.starts_with("m_") ? "Models/Avatar/Male.glb" : "Models/Avatar/Female.glb");
        SceneObject& hair = Load(model.At("addressablePath").AsText());
        const Vector3 middle = body.Find("HeadAnchor")->Transform().Position();

        // Look at the head from all sides, level and from above. The spots are measured in square
        // millimetres.
        float spotsOfSkin = 0, holes = 0;
        int views = 0, viewsForHoles = 0;
        for (int turn = 0; turn < 360; turn += 30) {
            for (const float up : {0.0f, 25.0f}) {
                View view(static_cast<float>(turn), up);
                view.Draw(body, middle, View::Skin);
                view.Draw(hair, middle, View::Hair);
                view.Draw(hair, middle, View::BackOfHair);
                spotsOfSkin += view.MeasureSpots(View::Skin);
                ++views;
                // Holes above the face are allowed, because strands may stand off the forehead.
                const bool showsFace = turn > 90 && turn < 270;
                if (showsFace) continue;
                holes += view.MeasureSpots(View::BackOfHair);
                ++viewsForHoles;
            }
        }
        EXPECT_LT(spotsOfSkin / static_cast<float>(views), 20) << id;
        // From about 17 on, users see bright slits.
        EXPECT_LT(holes / static_cast<float>(viewsForHoles), 15) << id;
    }
    EXPECT_EQ(hairstyles, 16);
}

}  // namespace
