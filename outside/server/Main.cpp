#include "outside/server/ClientFiles.h"
#include "outside/server/LocalServer.h"
#include "outside/server/State.h"
#include "outside/server/cloud/CloudControl.h"
#include "outside/server/routes/Routes.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <iostream>
#include <thread>

using namespace outside;
using namespace std::chrono_literals;

namespace {

constexpr char kHelp[] =
    R"(ostrel-server --state FOLDER [--content FOLDER] [--client FOLDER] [--linger SECONDS] [--daemon]

Starts the local server, or finds the one that lives already: each state folder has one. Prints its address.

  --state FOLDER    where it keeps its ports and keys (server.json) and its log (server.log)
  --content FOLDER  what it serves below /content
  --client FOLDER   where it writes what a client needs to find it: envConfig.json, channel.txt
  --linger SECONDS  how long it stays after its last connection has closed (60; 0: for good)
  --residents N     how many people walk the square by themselves (12)
  --queue N         how many are ahead of everybody who enters the world (0)
  --queue-pace SECONDS  how long each of them takes (0.4)
  --account ID:TOKEN  lets this account enter the world without signing in
  --daemon          goes to the background and returns once the server answers
)";

struct Arguments {
    std::string state;
    std::string content;
    std::string client;
    double linger = 60;
    int residents = 12;
    uint32_t queue = 0;
    double queuePace = 0.4;
    std::string account;
    bool daemon = false;
};

Arguments Read(int count, char** values) {
    Arguments arguments;
    for (int i = 1; i < count; ++i) {
        std::string name = values[i];
        auto next = [&] { return i + 1 < count ? std::string(values[++i]) : ""; };
        if (name == "--state")
            arguments.state = next();
        else if (name == "--content")
            arguments.content = next();
        else if (name == "--client")
            arguments.client = next();
        else if (name == "--linger")
            arguments.linger = std::atof(next().c_str());
        else if (name == "--residents")
            arguments.residents = std::atoi(next().c_str());
        else if (name == "--queue")
            arguments.queue = static_cast<uint32_t>(std::max(std::atoi(next().c_str()), 0));
        else if (name == "--queue-pace")
            arguments.queuePace = std::atof(next().c_str());
        else if (name == "--account")
            arguments.account = next();
        else if (name == "--daemon")
            arguments.daemon = true;
        else
            arguments.state.clear(), i = count;
    }
    return arguments;
}

/// The log of this run; the one before is dropped.
std::function<void(const std::string&)> OpenLog(const std::filesystem::path& file) {
    std::filesystem::remove(file);
    return [stream = std::make_shared<std::ofstream>(file, std::ios::app)](const std::string& line) {
        char time[16];
        std::time_t now = std::time(nullptr);
        std::strftime(time, sizeof time, "%H:%M:%S ", std::localtime(&now));
        stream->clear();  // there may be room on the disk again
        *stream << time << line << std::endl;
    };
}

struct Servers {
    std::unique_ptr<LocalServer> main;
    std::unique_ptr<CloudControl> cloud;
};

Servers Start(ServerOptions options) {
    try {
        Servers servers{std::make_unique<LocalServer>(options)};
        AddRoutes(*servers.main);
        servers.cloud = std::make_unique<CloudControl>(*servers.main, options.cloudPort);
        servers.main->Start();
        PushConfigurations(*servers.main, *servers.cloud);
        return servers;
    } catch (const std::exception& error) {
        if (options.port == 0) throw;
        options.log(std::string("takes new ports: ") + error.what());
        options.port = options.securePort = 0;
        return Start(options);
    }
}

/// Is the server of this folder until its last client has gone.
void Serve(const Arguments& arguments, const State& state) {
    auto log = OpenLog(state.LogFile());
    try {
        ServerOptions options = state.Load();
        if (!arguments.content.empty()) options.contentFolder = std::filesystem::absolute(arguments.content);
        options.linger = std::chrono::milliseconds(std::llround(arguments.linger * 1000));
        options.hasClients = [&state] { return state.HasClients(); };
        options.remembered = 0;
        options.residents = arguments.residents;
        options.queue = arguments.queue;
        options.queuePace = std::chrono::milliseconds(std::llround(arguments.queuePace * 1000));
        options.portraits = state.PortraitsFile();
        options.roles = state.RolesFile();
        options.messages = state.MessagesFile();
        options.owners = state.OwnersFile();
        if (const size_t colon = arguments.account.find(':'); colon != std::string::npos)
            options.accounts->Set(arguments.account.substr(0, colon), arguments.account.substr(colon + 1));
        options.log = log;
        Servers servers = Start(options);
        ServerOptions found = servers.main->Options();
        found.cloudPort = servers.cloud->Port();
        // Before anybody can find this server, so that its starters find the files as well.
        if (!arguments.client.empty()) WriteClientFiles(arguments.client, found);
        state.Save(found);
        std::cout << servers.main->Url("") << std::endl;
        servers.main->Wait();
    } catch (const std::exception& error) {
        log(error.what());
        throw;
    }
}

/// Lets go of the terminal and of whoever waits for this program's output to end.
void Detach() {
    setsid();
    int nothing = open("/dev/null", O_RDWR);
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(nothing, stream);
    close(nothing);
}

int Main(const Arguments& arguments) {
    State state(arguments.state);
    bool started = false;
    // Whoever has the lock is alive, and may still read what it has kept.
    for (int tries = 0;; ++tries) {
        if (tries == 500) std::cerr << "ostrel-server: waits for the server of this folder" << std::endl;
        // Whoever waits for it counts as its client, so it would never end.
        if (tries == 6000)
            throw std::runtime_error(
                "the server of this folder can't be reached; if a container has started it, end that first");
        if (state.TakeLock()) {
            if (started)
                throw std::runtime_error("the server has ended at once, see " + state.LogFile().string());
            started = true;
            bool serves = !arguments.daemon || fork() == 0;
            if (serves && arguments.daemon) Detach();
            if (serves) return Serve(arguments, state), 0;
            state.DropLock();
        }
        if (std::string address = state.FindLiving(); !address.empty()) {
            if (!arguments.client.empty()) WriteClientFiles(arguments.client, state.Load());
            std::cout << address << std::endl;
            return 0;
        }
        std::this_thread::sleep_for(20ms);
    }
}

}  // namespace

int main(int count, char** values) {
    // A server in the background would keep open what its starter has left open.
    close_range(3, ~0U, 0);
    // Each line takes a file, and a process usually begins with few.
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
    Arguments arguments = Read(count, values);
    if (arguments.state.empty()) {
        std::cout << kHelp;
        return 2;
    }
    try {
        return Main(arguments);
    } catch (const std::exception& error) {
        std::cerr << "ostrel-server: " << error.what() << std::endl;
        return 1;
    }
}
