#include "outside/server/File.h"
#include "outside/server/State.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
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

/// Runs the server's program with a temporary state folder.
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

    /// Starts the server in the background, and returns the address that it has printed.
    std::string Start(const std::string& more = "", const std::string& before = "") {
        std::string command =
            before + "'" SERVER_PROGRAM "' --daemon --linger 0.3 --state '" + folder.string() + "'" + more;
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

    static void Kill(pid_t process, std::chrono::milliseconds after) {
        std::this_thread::sleep_for(after);
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }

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

TEST_F(Program, AKilledServerComesBackWithItsPortsAndKeys) {
    for (int i = 0; i < 20; ++i)
        Kill(Spawn(), std::chrono::milliseconds(i));  // in the middle of its first start
    pid_t first = Spawn();
    std::string address = Start();
    std::string stored = ReadFile(folder / "server.json");
    Kill(first, 0ms);
    EXPECT_EQ(Start(), address);
    EXPECT_EQ(ReadFile(folder / "server.json"), stored);
    struct stat facts {};
    stat((folder / "server.json").c_str(), &facts);
    EXPECT_EQ(facts.st_mode & 0777, 0600u);

    // If no files can be written, a server that has run before starts all the same, since it has nothing to
    // write. A new server can't start, and leaves no partial files behind.
    const std::string full = "trap '' XFSZ; ulimit -f 0; ";
    AwaitEnd();
    EXPECT_EQ(Start("", full), address);
    const std::filesystem::path other = folder / "other";
    EXPECT_NE(
        std::system((full + "'" SERVER_PROGRAM "' --state '" + other.string() + "' 2>/dev/null").c_str()), 0);
    for (const auto& file : std::filesystem::directory_iterator(other))
        EXPECT_THAT(file.path().string(), Not(HasSubstr(".new")));
}

TEST_F(Program, TakesANewPortFromAnotherBuildsServerAndKeepsItsKeys) {
    ServerOptions mine = State(folder).Load();
    LocalServer other;
    AddRoutes(other);
    other.Start();
    mine.port = other.Options().port;
    mine.accessKey = "the key that stays";
    mine.authority = other.Options().authority;
    State(folder).Save(mine);

    std::string address = Start();
    EXPECT_NE(address + "/", other.Url("/"));
    EXPECT_THAT(Fetch(address + "/control/health").body, HasSubstr("the key that stays"));
}

TEST_F(Program, ServesContentLogsNoSecretAndEndsAfterItsLastClient) {
    std::filesystem::create_directories(folder / "content");
    std::ofstream(folder / "content/lamp.json") << "a lamp";
    std::ofstream(folder / "server.json") << "{ damaged";
    {
        Client client;
        std::string address = Start(" --content '" + (folder / "content").string() + "'");
        EXPECT_EQ(client.Fetch(address + "/content/lamp.json?token=hush").body, "a lamp");
        client.Fetch(address + "/meta/task/hush", {.headers = {"X-Control-Key: hush"}, .body = "hush"});
        std::this_thread::sleep_for(400ms);
        EXPECT_EQ(client.Fetch(address + "/content/lamp.json").newConnections, 0)
            << "it left its client alone";
    }
    // The server waits for a client that is still running, even if it has no connection at the moment.
    int client = open((folder / "clients.lock").c_str(), O_RDWR | O_CREAT, 0600);
    flock(client, LOCK_SH);
    std::this_thread::sleep_for(1s);
    EXPECT_THAT(ReadFile(folder / "server.log"), Not(HasSubstr("stops")));
    close(client);
    std::string log;
    for (int i = 0; i < 1000 && log.find("stops") == std::string::npos; ++i) {
        std::this_thread::sleep_for(5ms);
        log = ReadFile(folder / "server.log");
    }
    EXPECT_THAT(log, HasSubstr("stops"));
    EXPECT_THAT(log, HasSubstr("GET /content/* 200 lamp.json"));
    for (const std::string& secret :
         {std::string("hush"), State(folder).Load().secretKey, State(folder).Load().controlKey}) {
        EXPECT_THAT(log, Not(HasSubstr(secret)));
    }
}

}  // namespace outside
