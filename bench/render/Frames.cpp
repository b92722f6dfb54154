#include <algorithm>
#include <chrono>

#include "bench/Benchmark.h"
#include "bench/render/DrawingScene.h"

using namespace engine;

namespace bench {

namespace {

constexpr int Rounds = 20;

/// What shaders need to know of an object: three rows of its matrix, and eight other numbers.
struct Rows {
    float numbers[20];
};

/// The least that a renderer needs for an object: its place in the world, and the data for shaders.
struct FlatObject {
    Vector3 position, scale = Vector3::One();
    Quaternion rotation;
    Rows rows;
};

/// Writes the matrix row by row, as shaders need it. `matrix.m` holds its columns one after another.
void WriteRows(const Matrix& matrix, Rows& rows) {
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 4; ++column) rows.numbers[row * 4 + column] = matrix.m[column * 4 + row];
    }
}

/// Returns the place of object `i`: they stand in layers of 5 rows with 40 objects, all in the camera's view.
Vector3 PlaceInView(int i) {
    return {static_cast<float>(i % 40 - 20) * 0.5f, static_cast<float>(i / 40 % 5 - 2),
            14 + static_cast<float>(i / 200) * 3};
}

/// Compares drawing 1,000 objects, of which a tenth moves, with the least that any renderer has to do for
/// them.
const Benchmark objects("render-objects", [] {
    constexpr size_t Count = 1000, Moving = 100;
    DrawingScene scene;
    const Asset<Mesh> box = scene.Box(0.2f);
    const auto materials = scene.Materials(50);
    std::vector<Transform*> things;
    std::vector<FlatObject> flat(Count);
    std::vector<Matrix> places(Count);
    for (size_t i = 0; i < Count; ++i) {
        const Vector3 place = PlaceInView(static_cast<int>(i));
        things.push_back(&scene.Add(box, materials[i % 50], place)->Transform());
        flat[i].position = place;
    }
    const Calls calls = scene.StubDriver();
    std::vector<Rows> shown(calls.objects);
    float angle = 0;
    Compare(
        "render-1000-objects-50-materials", 3,
        [&] {
            for (int round = 0; round < Rounds; ++round) {
                const Quaternion rotation = Quaternion::AngleAxis(angle += 1, Vector3::Up());
                for (size_t i = 0; i < Moving; ++i) things[i * (Count / Moving)]->SetLocalRotation(rotation);
                scene.Draw();
            }
        },
        [&] {
            for (int round = 0; round < Rounds; ++round) {
                const Quaternion rotation = Quaternion::AngleAxis(angle += 1, Vector3::Up());
                for (size_t i = 0; i < Count; i += Count / Moving)
                    places[i] = Matrix::Compose(flat[i].position, rotation, flat[i].scale);
                for (size_t i = 0; i < Count; ++i) WriteRows(places[i], flat[i].rows);
                // A draw call needs the data of its objects side by side in memory, so copy the data for each
                // view.
                for (size_t i = 0; i < shown.size(); ++i) shown[i] = flat[i % Count].rows;
                DoNotOptimise(shown);
                MakeCalls(calls);
            }
        });
});

/// Compares drawing 500 figures that move all their bones with the least that any renderer has to do for
/// them.
const Benchmark figures("render-figures", [] {
    // Use so many bones that they don't fit into the processor's cache.
    constexpr size_t Figures = 500, Bones = 60;
    DrawingScene scene;
    const Asset<Mesh> body = scene.Box(0.3f);
    body->SetBoneInfluences(std::vector<BoneInfluence>(8, {{0, 1, 2, 3}, {0.25f, 0.25f, 0.25f, 0.25f}}));
    body->bindPoses.resize(Bones);
    const auto materials = scene.Materials(10);
    std::vector<Transform*> figures, bones;
    std::vector<FlatObject> flat(Figures * Bones);
    for (size_t f = 0; f < Figures; ++f) {
        SceneObject* figure = SceneObject::Create("Figure");
        figure->Transform().SetPosition(PlaceInView(static_cast<int>(f * 2)));
        figures.push_back(&figure->Transform());
        const auto renderer = figure->AddComponent<SkinnedMeshRenderer>();
        renderer->SetMesh(body);
        renderer->SetSharedMaterials({materials[f % 10]});
        // Each limb is a chain of five bones.
        SceneObject* parent = figure;
        for (size_t b = 0; b < Bones; ++b) {
            parent = SceneObject::Create("Bone", b % 5 == 0 ? figure : parent);
            renderer->bones.push_back(&parent->Transform());
            bones.push_back(&parent->Transform());
        }
        renderer->SetRootBone(bones[f * Bones]);
    }
    const Calls calls = scene.StubDriver();
    std::vector<Matrix> world(flat.size());
    const Matrix pose;
    float angle = 0;
    Compare(
        "render-500-figures-60-bones", 1.5,
        [&] {
            for (int round = 0; round < Rounds / 4; ++round) {
                const Quaternion turn = Quaternion::AngleAxis(angle += 0.1f, Vector3::Up());
                // Turn the figures as if they walked. Then turn their bones, as animation clips do.
                for (Transform* figure : figures) figure->SetLocalRotation(turn);
                for (Transform* bone : bones) bone->SetLocalRotation(turn);
                scene.Draw();
            }
        },
        [&] {
            for (int round = 0; round < Rounds / 4; ++round) {
                const Quaternion turn = Quaternion::AngleAxis(angle += 0.1f, Vector3::Up());
                for (size_t i = 0; i < flat.size(); ++i) {
                    flat[i].rotation = turn;
                    const Matrix local = Matrix::Compose(flat[i].position, flat[i].rotation, flat[i].scale);
                    Matrix skin;
                    Combine(i % 5 == 0 ? pose : world[i - 1], local, world[i]);
                    Combine(world[i], pose, skin);
                    WriteRows(skin, flat[i].rows);
                }
                DoNotOptimise(flat);
                MakeCalls(calls);
            }
        });
});

/// Compares frames with and without 10,000 objects behind the camera, which should cost hardly anything.
const Benchmark hidden("render-hidden", [] {
    // Creates a scene with 1,000 objects in view, and `behind` objects behind the camera.
    const auto makeScene = [](int behind) {
        auto scene = std::make_shared<DrawingScene>();
        const Asset<Mesh> box = scene->Box(0.2f);
        const auto materials = scene->Materials(50);
        for (int i = 0; i < 1000; ++i)
            scene->Add(box, materials[static_cast<size_t>(i) % 50], PlaceInView(i));
        for (int i = 0; i < behind; ++i) {
            const Vector3 position = PlaceInView(i % 1000);
            scene->Add(box, materials[0], {position.x, position.y, -200 - static_cast<float>(i / 1000)});
        }
        scene->StubDriver();
        return scene;
    };
    double best[2] = {1e9, 1e9};
    for (int i = 0; i < 2; ++i) {
        const auto scene = makeScene(i == 0 ? 0 : 10000);
        for (int round = 0; round < 200; ++round) {
            const auto start = std::chrono::steady_clock::now();
            scene->Draw();
            const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
            best[i] = std::min(best[i], time.count());
        }
    }
    Report("render-10000-hidden-objects-beside-1000-seen", best[1] / best[0], 1.3);
});

}  // namespace

}  // namespace bench
