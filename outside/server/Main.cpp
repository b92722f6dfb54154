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

Starts the local server of a state folder, unless it is already running. Prints the server's address.

  --state FOLDER    folder for the server's ports and keys (server.json), log (server.log) and stored data
  --content FOLDER  folder that the server offers below /content
  --client FOLDER   folder for the files with which clients find the server (envConfig.json, channel.txt)
  --linger SECONDS  stop this long after the last connection has closed (60; 0: never)
  --residents N     number of residents who walk around the square (12)
  --queue N         number of simulated players who wait ahead of each player that enters the world (0)
  --queue-pace SECONDS  time until the next one in this queue enters (0.4)
  --account ID:TOKEN  let this account enter the world without signing in
  --daemon          run in the background, and return once the server responds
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

Arguments ParseArguments(int count, char** values) {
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

/// Starts a new log, which replaces that of the last run. Returns the function that writes a line to it.
std::function<void(const std::string&)> OpenLog(const std::filesystem::path& file) {
    std::filesystem::remove(file);
    return [stream = std::make_shared<std::ofstream>(file, std::ios::app)](const std::string& line) {
        char time[16];
        std::time_t now = std::time(nullptr);
        std::strftime(time, sizeof time, "%H:%M:%S ", std::localtime(&now));
        stream->clear();  // try again after an error: the disk may have been full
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
        options.log(std::string("can't use the previous ports, so chooses new ones: ") + error.what());
        options.port = options.securePort = 0;
        return Start(options);
    }
}

/// Runs the server until its last client has gone. `state`: the folder in which the server keeps its files.
void RunServer(const Arguments& arguments, const State& state) {
    auto log = OpenLog(state.LogFile());
    try {
        ServerOptions options = state.Load();
        if (!arguments.content.empty()) options.contentFolder = std::filesystem::absolute(arguments.content);
        options.linger = std::chrono::milliseconds(std::llround(arguments.linger * 1000));
        options.hasClients = [&state] { return state.HasClients(); };
        options.rememberedRequests = 0;
        options.residents = arguments.residents;
        options.queue = arguments.queue;
        options.queuePace = std::chrono::milliseconds(std::llround(arguments.queuePace * 1000));
        options.portraitsFile = state.PortraitsFile();
        options.rolesFile = state.RolesFile();
        options.messagesFile = state.MessagesFile();
        options.accountsFile = state.AccountsFile();
        if (const size_t colon = arguments.account.find(':'); colon != std::string::npos)
            options.accounts->Set(arguments.account.substr(0, colon), arguments.account.substr(colon + 1));
        options.log = log;
        Servers servers = Start(options);
        ServerOptions found = servers.main->Options();
        found.cloudPort = servers.cloud->Port();
        // Write these files before Save(), which lets other processes find this server: they need the files,
        // too.
        if (!arguments.client.empty()) WriteClientFiles(arguments.client, found);
        state.Save(found);
        std::cout << servers.main->Url("") << std::endl;
        servers.main->WaitForEnd();
    } catch (const std::exception& error) {
        log(error.what());
        throw;
    }
}

/// Detaches this process from the terminal and the standard streams. Otherwise a program that reads its
/// output would wait until the server ends.
void DetachFromTerminal() {
    setsid();
    int nothing = open("/dev/null", O_RDWR);
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(nothing, stream);
    close(nothing);
}

int Main(const Arguments& arguments) {
    State state(arguments.state);
    bool started = false;
    // If another process has the lock, its server may still be starting. So try again until that server
    // responds.
    for (int tries = 0;; ++tries) {
        if (tries == 500)
            std::cerr << "ostrel-server: waiting for the server that already uses this folder" << std::endl;
        // Don't wait for ever: the other server may never end. It runs as long as it has clients, and a ./run
        // that waits for this program counts as one of them (see State::HasClients()).
        if (tries == 6000)
            throw std::runtime_error(
                "the server that already uses this folder doesn't respond; if it runs in a container, stop "
                "that first");
        if (state.TakeLock()) {
            if (started)
                throw std::runtime_error("the server has stopped right after its start; see " +
                                         state.LogFile().string());
            started = true;
            bool serves = !arguments.daemon || fork() == 0;
            if (serves && arguments.daemon) DetachFromTerminal();
            if (serves) return RunServer(arguments, state), 0;
            state.DropLock();
        }
        if (std::string address = state.FindRunningServer(); !address.empty()) {
            if (!arguments.client.empty()) WriteClientFiles(arguments.client, state.Load());
            std::cout << address << std::endl;
            return 0;
        }
        std::this_thread::sleep_for(20ms);
    }
}

}  // namespace

int main(int count, char** values) {
    // Close inherited files: a server in the background would keep them open.
    close_range(3, ~0U, 0);
    // Allow as many open files as possible. Each connection needs one, and the default limit is low.
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
    Arguments arguments = ParseArguments(count, values);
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
