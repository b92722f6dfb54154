#include <filesystem>

#include "bench/Ratio.h"
#include "outside/server/world/Messages.h"

namespace {

using outside::world::Messages;

constexpr uint64_t Ann = 1, Bob = 2;

/// A file of its own for what was said.
struct Kept {
    explicit Kept(int count)
        : file(std::filesystem::temp_directory_path() / ("ostrel-bench-" + std::to_string(count))),
          messages((std::filesystem::remove(file), file)) {
        for (int i = 0; i < count; ++i) Say();
    }
    ~Kept() { std::filesystem::remove(file); }

    void Say() {
        QELBase::Proto::ChatMessage message;
        message.set_fromroleid(Ann);
        message.set_touserroleid(Bob);
        message.set_simpletext("晚上好！一起去看露天电影吗？");
        messages.Add(std::move(message));
    }
    /// What the server does when Ann writes and Bob has the talk open.
    void Talk() {
        for (int i = 0; i < 200; ++i) {
            Say();
            bench::Keep(messages.Between(Bob, Ann, 50, 0));
            bench::Keep(messages.TalksOf(Bob));
            bench::Keep(messages.CountUnread(Bob));
        }
    }

    std::filesystem::path file;
    Messages messages;
};

const bench::Benchmark chat("chat", [] {
    Kept much(100'000), little(100);
    bench::Compare(
        "chat-with-100000-kept", 1.5, [&] { much.Talk(); }, [&] { little.Talk(); });
});

}  // namespace
