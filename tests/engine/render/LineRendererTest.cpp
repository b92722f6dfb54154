#include "engine/render/LineRenderer.h"

#include <gtest/gtest.h>

#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/scene/Application.h"

namespace engine {

TEST(LineRenderer, LineIsABandThatFacesTheCameraFromEverySide) {
    Application app;
    app.clock.SetManual();
    render::RegisterRenderTypes();
    SceneObject* eye = SceneObject::Create("Eye");
    eye->SetTag("MainCamera");
    eye->AddComponent<Camera>();

    SceneObject* object = SceneObject::Create("Line");
    object->Transform().SetPositionAndRotation({3, 4, 5}, Quaternion::Euler({10, 20, 30}));
    const auto line = object->AddComponent<LineRenderer>();
    line->startWidth = 0.2f;
    line->endWidth = 0.4f;
    line->endColour = {1, 0, 0, 0};
    line->SetPoints({{0, 0, 5}, {1, 0, 5}, {2, 0, 5}});

    for (const Vector3 eyePosition : {Vector3{1, 0, 0}, {1, 9, 5}, {1, 0, 9}}) {
        eye->Transform().SetPosition(eyePosition);
        app.RunFrame(/*seconds=*/0.02);

        // Each of the three points has a vertex on both edges of the band.
        const Mesh& band = *line->Mesh();
        ASSERT_EQ(band.VertexCount(), 6u);
        std::vector<Vector3> vertices;
        for (const Vector3 vertex : band.Vertices())
            vertices.push_back(object->Transform().PointToWorld(vertex));
        EXPECT_NEAR(Distance(vertices[2], vertices[3]), 0.3f, 1e-4f) << "the width in the middle";
        EXPECT_EQ(band.Colours()[4], line->endColour);

        // The front of every triangle faces the camera.
        const auto corners = band.Indices();
        for (size_t i = 0; i < corners.size(); i += 3) {
            const Vector3 a = vertices[corners[i]], b = vertices[corners[i + 1]],
                          c = vertices[corners[i + 2]];
            EXPECT_GT(Dot(Cross(b - a, c - a), eyePosition - a), 0);
        }
    }

    line->SetPoints({});
    app.RunFrame(/*seconds=*/0.02);
    EXPECT_EQ(line->Mesh()->VertexCount(), 0u);
}

}  // namespace engine
