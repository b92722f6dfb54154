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
        // Takes the next argument, which is the value of the option `name`.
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
        else {
            // For unknown options, main() prints the help, as it does if there is no state folder.
            arguments.state.clear();
            return arguments;
        }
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

/// Starts the servers on the ports of `options`, or on new ones if these are taken.
Servers StartServers(ServerOptions options) {
    try {
        Servers servers{std::make_unique<LocalServer>(options)};
        AddRoutes(*servers.main);
        servers.cloud = std::make_unique<CloudControl>(*servers.main, options.cloudPort);
        servers.main->Start();
        PushConfigurations(*servers.main, *servers.cloud);
        return servers;
    } catch (const std::exception& error) {
        const bool hasPreviousPorts = options.port != 0;
        if (!hasPreviousPorts) throw;

        options.log(std::string("can't use the previous ports, so chooses new ones: ") + error.what());
        // CloudControl replaces its port by itself if that is taken.
        options.port = options.securePort = 0;
        return StartServers(options);
    }
}

std::chrono::milliseconds ToMilliseconds(double seconds) {
    return std::chrono::milliseconds(std::llround(seconds * 1000));
}

/// Returns the server's options: ports and keys of its last run, and what the arguments say. `state` must
/// live as long as the server.
ServerOptions MakeOptions(const Arguments& arguments, const State& state) {
    ServerOptions options = state.Load();
    if (!arguments.content.empty()) options.contentFolder = std::filesystem::absolute(arguments.content);
    options.linger = ToMilliseconds(arguments.linger);
    options.hasClients = [&state] { return state.HasClients(); };
    options.rememberedRequests = 0;  // only tests look at them
    options.residents = arguments.residents;
    options.queue = arguments.queue;
    options.queuePace = ToMilliseconds(arguments.queuePace);

    options.portraitsFile = state.PortraitsFile();
    options.rolesFile = state.RolesFile();
    options.messagesFile = state.MessagesFile();
    options.accountsFile = state.AccountsFile();

    // The account is given as "ID:TOKEN". It may enter the world without signing in.
    const size_t colon = arguments.account.find(':');
    const bool hasAccount = colon != std::string::npos;
    if (hasAccount)
        options.accounts->Set(arguments.account.substr(0, colon), arguments.account.substr(colon + 1));
    return options;
}

/// Runs the server until its last client has gone. `state`: the folder in which the server keeps its files.
void RunServer(const Arguments& arguments, const State& state) {
    auto log = OpenLog(state.LogFile());
    try {
        ServerOptions options = MakeOptions(arguments, state);
        options.log = log;
        Servers servers = StartServers(options);

        // The options now have the ports and keys that the server has chosen.
        ServerOptions finalOptions = servers.main->Options();
        finalOptions.cloudPort = servers.cloud->Port();
        // Write these files before Save(), which lets other processes find this server: they need the files,
        // too.
        if (!arguments.client.empty()) WriteClientFiles(arguments.client, finalOptions);
        state.Save(finalOptions);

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

/// Starts the server, or finds the one that is already running for the same folder. Returns the program's
/// exit code.
int StartOrFindServer(const Arguments& arguments) {
    constexpr auto PauseBetweenTries = 20ms;
    constexpr int TriesBeforeMessage = 10s / PauseBetweenTries, TriesBeforeError = 2min / PauseBetweenTries;
    State state(arguments.state);
    bool hasStartedServer = false;
    // If another process has the lock, its server may still be starting. So try again until that server
    // responds.
    for (int tries = 0;; ++tries) {
        if (tries == TriesBeforeMessage)
            std::cerr << "ostrel-server: waiting for the server that already uses this folder" << std::endl;
        // Give up at some point: the other server may never end. It runs as long as it has clients, and the
        // ./run that has started this program already counts as one (see State::HasClients()).
        if (tries == TriesBeforeError)
            throw std::runtime_error(
                "the server that already uses this folder doesn't respond; if it runs in a container, stop "
                "that first");

        if (state.TakeLock()) {
            // The server would hold the lock if it was still running.
            if (hasStartedServer)
                throw std::runtime_error("the server has stopped right after its start; see " +
                                         state.LogFile().string());
            hasStartedServer = true;

            // In the background, the server runs in a child process, where fork() returns 0. Otherwise, it
            // runs in this process.
            const pid_t child = arguments.daemon ? fork() : 0;
            const bool isServerProcess = child == 0;
            if (isServerProcess) {
                if (arguments.daemon) DetachFromTerminal();
                RunServer(arguments, state);
                return 0;
            }

            // The child process still has the lock.
            state.DropLock();
        }

        const std::string address = state.FindRunningServer();
        if (!address.empty()) {
            if (!arguments.client.empty()) WriteClientFiles(arguments.client, state.Load());
            std::cout << address << std::endl;
            return 0;
        }
        std::this_thread::sleep_for(PauseBetweenTries);
    }
}

}  // namespace

int main(int count, char** values) {
    // Close inherited files: a server in the background would keep them open.
    constexpr unsigned FirstAfterStandardStreams = 3, Last = ~0U;
    close_range(FirstAfterStandardStreams, Last, /*flags=*/0);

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
        return StartOrFindServer(arguments);
    } catch (const std::exception& error) {
        std::cerr << "ostrel-server: " << error.what() << std::endl;
        return 1;
    }
}
