#include <filesystem>

#include "bench/Benchmark.h"
#include "outside/server/world/Messages.h"

namespace {

using outside::world::Messages;

constexpr uint64_t Ann = 1, Bob = 2;

/// The server's message store with `count` messages, in a temporary file.
struct MessageStore {
    explicit MessageStore(int count)
        : file(std::filesystem::temp_directory_path() / ("ostrel-bench-" + std::to_string(count))),
          // Remove the file first, which may be left from an earlier run.
          messages((std::filesystem::remove(file), file)) {
        for (int i = 0; i < count; ++i) SendMessage();
    }
    ~MessageStore() { std::filesystem::remove(file); }

    /// Stores a message from Ann to Bob.
    void SendMessage() {
        QELBase::Proto::ChatMessage message;
        message.set_fromroleid(Ann);
        message.set_touserroleid(Bob);
        message.set_simpletext("晚上好！一起去看露天电影吗？");
        messages.Add(std::move(message));
    }
    /// Does what the server does when Ann sends 200 messages to Bob, who has their conversation open.
    void SendAndRead() {
        for (int i = 0; i < 200; ++i) {
            SendMessage();
            bench::DoNotOptimise(messages.PrivateMessages(Bob, Ann, /*most=*/50, /*before=*/0));
            bench::DoNotOptimise(messages.TalksOf(Bob));
            bench::DoNotOptimise(messages.CountUnread(Bob));
        }
    }

    std::filesystem::path file;
    Messages messages;
};

const bench::Benchmark chat("chat", [] {
    MessageStore much(100'000), little(100);
    bench::Compare(
        "chat-with-100000-kept", 1.5, [&] { much.SendAndRead(); }, [&] { little.SendAndRead(); });
});

}  // namespace
