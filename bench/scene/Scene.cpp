#include <algorithm>
#include <coroutine>
#include <memory>
#include <random>

#include "bench/Benchmark.h"
#include "engine/scene/Application.h"

namespace {

using namespace engine;

// --- Frame callbacks

/// The baseline for components: an object with a virtual function.
struct Plain {
    virtual ~Plain() = default;
    virtual void OnFrame() { ++count; }
    int count = 0;
};

class Counter : public Component {
public:
    void OnFrame() override { ++count; }
    int count = 0;
};
/// A component that has nothing to do.
class Idle : public Component {};

/// Compares the frame callbacks of 100,000 components with plain virtual calls.
const bench::Benchmark frames("frames", [] {
    constexpr int Count = 100'000;
    Application app;
    app.clock.SetManual();
    std::vector<std::unique_ptr<Plain>> plain;
    for (int i = 0; i < Count; ++i) {
        SceneObject* object = SceneObject::Create("object");
        object->AddComponent<Counter>();
        object->AddComponent<Idle>();
        plain.push_back(std::make_unique<Plain>());
    }
    app.RunFrame();
    bench::Compare(
        "component-frames", 3,
        [&] {
            for (int i = 0; i < 10; ++i) app.RunFrame();
        },
        [&] {
            for (int i = 0; i < 10; ++i) {
                for (const auto& one : plain) one->OnFrame();
            }
        });
});

// --- Tasks

/// A task that counts the frames for which it runs.
Task<> CountFrames(int* count) {
    for (;;) {
        ++*count;
        co_await NextFrame();
    }
}

/// The baseline for tasks: a coroutine without a scheduler.
struct Bare {
    struct promise_type {
        Bare get_return_object() { return {std::coroutine_handle<promise_type>::from_promise(*this)}; }
        std::suspend_always initial_suspend() noexcept { return {}; }
        std::suspend_always final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() {}
    };
    std::coroutine_handle<promise_type> handle;
};
/// The same as CountFrames(), but as a plain coroutine.
Bare CountBare(int* count) {
    for (;;) {
        ++*count;
        co_await std::suspend_always();
    }
}

/// Compares resuming 10,000 tasks with resuming plain coroutines.
const bench::Benchmark tasks("tasks", [] {
    constexpr int Count = 10'000;
    Application app;
    app.clock.SetManual();
    const auto host = SceneObject::Create("host")->AddComponent<Idle>();
    int count = 0;
    std::vector<Bare> bare;
    for (int i = 0; i < Count; ++i) {
        host->StartTask(CountFrames(&count));
        bare.push_back(CountBare(&count));
    }
    bench::Compare(
        "task-frames", 4,
        [&] {
            for (int i = 0; i < 20; ++i) app.tasks.Update();
        },
        [&] {
            for (int i = 0; i < 20; ++i) {
                for (const Bare& one : bare) one.handle.resume();
            }
        });
    for (const Bare& one : bare) one.handle.destroy();
});

// --- Bus

/// Compares posting a message to 10 handlers with calling them directly.
const bench::Benchmark bus("bus", [] {
    Application app;
    int count = 0;
    std::vector<std::function<void(const Message&)>> plain;
    for (int i = 0; i < 10; ++i) {
        const auto handler = [&count](const Message&) { ++count; };
        app.bus.Subscribe("NewCoreEvent", handler, engine::Immediately);
        plain.emplace_back(handler);
    }
    const std::string topic = "NewCoreEvent", filter;
    const Payload payload = 5;
    bench::Compare(
        "bus-post", 20,
        [&] {
            for (int i = 0; i < 20'000; ++i) app.bus.Post("NewCoreEvent", payload);
        },
        [&] {
            const Message message{topic, payload, filter};
            for (int i = 0; i < 20'000; ++i) {
                for (const auto& handler : plain) handler(message);
            }
            bench::DoNotOptimise(count);
        });
});

// --- Transforms

/// Fragments the memory: creates objects, and destroys them in random order. Objects that are created
/// afterwards are scattered in memory.
void FragmentMemory(size_t count) {
    std::vector<SceneObject*> objects(count);
    for (SceneObject*& object : objects) object = SceneObject::Create("guest");
    std::ranges::shuffle(objects, std::mt19937(1));
    for (SceneObject* object : objects) object->Destroy();
    Application::Get().RunFrame();
}

/// Compares moving chains of objects, and computing their matrices, with the same work on a plain list.
const bench::Benchmark transforms("transforms", [] {
    constexpr int Chains = 20'000, Length = 5;
    Application app;
    app.clock.SetManual();
    FragmentMemory(Chains * Length);
    std::vector<Transform*> moved;
    // The baseline for transforms: values side by side in a list, where each parent stands before its child.
    struct Flat {
        Vector3 position;
        Quaternion rotation;
        Vector3 scale = Vector3::One();
        Matrix world;
    };
    std::vector<Flat> flat;
    for (int i = 0; i < Chains; ++i) {
        SceneObject* parent = nullptr;
        for (int k = 0; k < Length; ++k) {
            parent = SceneObject::Create("link", parent);
            moved.push_back(&parent->Transform());
            flat.emplace_back();
        }
    }
    float step = 0;
    bench::Compare(
        "transforms", 2,
        [&] {
            step += 0.1f;
            for (Transform* transform : moved) transform->SetLocalPosition({step, 0, 0});
            for (const Transform* transform : moved) bench::DoNotOptimise(transform->WorldMatrix());
        },
        [&] {
            step += 0.1f;
            for (Flat& one : flat) one.position = {step, 0, 0};
            for (size_t i = 0; i < flat.size(); ++i) {
                const Matrix local = Matrix::Compose(flat[i].position, flat[i].rotation, flat[i].scale);
                const bool hasParent = i % Length != 0;
                if (hasParent)
                    Combine(flat[i - 1].world, local, flat[i].world);
                else
                    flat[i].world = local;
            }
            bench::DoNotOptimise(flat.back().world);
        });
});

// --- Children

/// Adds children to one parent, moves them one by one to another parent, and destroys them. Always takes the
/// first child next.
void AddMoveDestroy(int count) {
    SceneObject* first = SceneObject::Create("first");
    SceneObject* second = SceneObject::Create("second");
    for (int i = 0; i < count; ++i) SceneObject::Create("child", first);
    while (first->ChildCount() > 0) first->Child(0).SetParent(second);
    while (second->ChildCount() > 0) second->Child(0).Destroy();
    first->Destroy();
    second->Destroy();
    Application::Get().RunFrame();
}

/// Compares lists of 2,000 children with lists of 500. The time should grow with the number of children, not
/// with its square.
const bench::Benchmark children("children", [] {
    Application app;
    app.clock.SetManual();
    bench::Compare(
        "children-2000-by-500", 4.5,
        [] {
            for (int i = 0; i < 4; ++i) AddMoveDestroy(2000);
        },
        [] {
            for (int i = 0; i < 4; ++i) AddMoveDestroy(500);
        });
});

}  // namespace
