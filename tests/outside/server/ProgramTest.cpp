#include "outside/server/File.h"
#include "outside/server/State.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <fstream>
#include <future>
#include <thread>

namespace outside {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

/// Runs the server's program with a temporary state folder, which doesn't exist before each test. The server
/// ends when no client has been connected for 0.3 s.
class Program : public testing::Test {
protected:
    Program() { std::filesystem::remove_all(folder); }

    ~Program() {
        AwaitEnd();
        std::filesystem::remove_all(folder);
    }

    /// Waits until the server has ended. It does so by itself, because no client is connected.
    void AwaitEnd() const {
        for (int i = 0; i < 1000 && !State(folder).TakeLock(); ++i) std::this_thread::sleep_for(5ms);
    }

    /// Starts the server in the background, and returns the address that it has printed. If a server runs
    /// already, that's its address. `more`: further arguments.
    std::string Start(const std::string& more = "") {
        std::string command = isDiskFull ? NoWriting : "";
        command += "'" SERVER_PROGRAM "' --daemon --linger 0.3 --state '" + folder.string() + "'" + more;
        FILE* output = popen(command.c_str(), "r");
        char line[200] = "";
        while (fgets(line, sizeof line, output)) {
        }
        EXPECT_EQ(pclose(output), 0);
        std::string address(line);
        return address.substr(0, address.find('\n'));
    }

    /// Starts the server as a child process.
    pid_t Spawn() {
        pid_t process = fork();
        if (process == 0) {
            dup2(open("/dev/null", O_WRONLY), STDOUT_FILENO);
            execl(SERVER_PROGRAM, SERVER_PROGRAM, "--state", folder.c_str(), "--linger", "0.3", nullptr);
            _exit(127);
        }
        return process;
    }

    /// Kills a child process after this time, and waits for its end.
    static void Kill(pid_t process, std::chrono::milliseconds after) {
        std::this_thread::sleep_for(after);
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }

    /// Shell commands after which no program can write to a file, as if the disk were full.
    static constexpr const char* NoWriting = "trap '' XFSZ; ulimit -f 0; ";
    /// Whether Start() begins with NoWriting.
    bool isDiskFull = false;
    std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("ostrel-server-state-" + std::to_string(getpid()));
};

}  // namespace

TEST_F(Program, StartsAtTheSameTimeShareOneServer) {
    std::vector<std::future<std::string>> starts;
    for (int i = 0; i < 8; ++i) starts.push_back(std::async(std::launch::async, [this] { return Start(); }));
    std::string address = starts[0].get();
    EXPECT_EQ(Fetch(address + "/control/health").status, 200);
    for (size_t i = 1; i < starts.size(); ++i) EXPECT_EQ(starts[i].get(), address);
}

TEST_F(Program, KilledServerRestartsWithTheSamePortsAndKeys) {
    // Kill the server at 20 different moments of its first start. The next start must succeed.
    for (int i = 0; i < 20; ++i) Kill(Spawn(), std::chrono::milliseconds(i));
    pid_t running = Spawn();
    std::string address = Start();  // only returns the address of the running server
    std::string stored = ReadFile(folder / "server.json");

    Kill(running, 0ms);

    EXPECT_EQ(Start(), address);
    EXPECT_EQ(ReadFile(folder / "server.json"), stored);
}

TEST_F(Program, WithAFullDiskOnlyAServerThatHasRunBeforeStarts) {
    std::string address = Start();
    AwaitEnd();
    isDiskFull = true;
    EXPECT_EQ(Start(), address);

    // A new server fails, and leaves no half-written files, whose names have ".new".
    const std::filesystem::path other = folder / "other";
    const std::string command =
        NoWriting + ("'" SERVER_PROGRAM "' --state '" + other.string() + "' 2>/dev/null");
    EXPECT_NE(std::system(command.c_str()), 0);
    for (const auto& file : std::filesystem::directory_iterator(other))
        EXPECT_THAT(file.path().string(), Not(HasSubstr(".new")));
}

TEST_F(Program, ServerWhosePortIsTakenGetsANewOneAndKeepsItsKeys) {
    // Another server now uses the port of this one's last run.
    LocalServer other;
    AddRoutes(other);
    other.Start();
    ServerOptions lastRun = State(folder).Load();
    lastRun.port = other.Options().port;
    lastRun.authority = other.Options().authority;  // any authority would do
    lastRun.accessKey = "the key that stays";
    State(folder).Save(lastRun);

    std::string address = Start();

    EXPECT_NE(address + "/", other.Url("/"));
    // This path responds with the access key.
    EXPECT_THAT(Fetch(address + "/control/health").body, HasSubstr("the key that stays"));
}

TEST_F(Program, StartsInSpiteOfADamagedStateFileAndHidesSecrets) {
    std::filesystem::create_directories(folder / "content");
    std::ofstream(folder / "content/lamp.json") << "a lamp";
    std::ofstream(folder / "server.json") << "{ damaged";
    std::string address = Start(" --content '" + (folder / "content").string() + "'");

    // "hush" stands for a secret: in the query, in the path, in a header and in the body.
    EXPECT_EQ(Fetch(address + "/content/lamp.json?token=hush").body, "a lamp");
    Fetch(address + "/meta/task/hush", {.headers = {"X-Control-Key: hush"}, .body = "hush"});
    AwaitEnd();

    const std::string log = ReadFile(folder / "server.log");
    EXPECT_THAT(log, HasSubstr("GET /content/* 200 lamp.json"));
    for (const std::string& secret :
         {std::string("hush"), State(folder).Load().secretKey, State(folder).Load().controlKey}) {
        EXPECT_THAT(log, Not(HasSubstr(secret)));
    }

    // The server has made new keys. Only the owner can read the file with them.
    EXPECT_EQ(std::filesystem::status(folder / "server.json").permissions(), std::filesystem::perms(0600));
}

TEST_F(Program, EndsAfterItsLastClient) {
    // An open connection keeps the server running. Without one, it would end after 0.3 s.
    std::string address = Start();
    auto connected = std::make_optional<Client>();
    connected->Fetch(address + "/control/health");
    std::this_thread::sleep_for(400ms);
    EXPECT_EQ(connected->Fetch(address + "/control/health").newConnections, 0);

    // So does a running client without a connection. It holds a lock on this file.
    int lock = open((folder / "clients.lock").c_str(), O_RDWR | O_CREAT, 0600);
    flock(lock, LOCK_SH);
    connected.reset();
    std::this_thread::sleep_for(1s);
    EXPECT_THAT(ReadFile(folder / "server.log"), Not(HasSubstr("stops")));

    // The client ends.
    close(lock);
    AwaitEnd();
    EXPECT_THAT(ReadFile(folder / "server.log"), HasSubstr("stops"));
}

}  // namespace outside
