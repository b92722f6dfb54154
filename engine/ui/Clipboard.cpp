#include "engine/ui/Clipboard.h"

namespace engine::ui {

namespace {

/// The last text that was set in this process. Only used without the system's clipboard.
std::string g_ownText;
/// Read and write the system's clipboard; empty without a window.
std::function<std::string()> g_readSystem;
std::function<void(const std::string&)> g_writeSystem;

}  // namespace

std::string Clipboard::Get() { return g_readSystem ? g_readSystem() : g_ownText; }

void Clipboard::Set(const std::string& text) {
    g_ownText = text;
    if (g_writeSystem) g_writeSystem(text);
}

void Clipboard::SetSystem(std::function<std::string()> get, std::function<void(const std::string&)> set) {
    g_readSystem = std::move(get);
    g_writeSystem = std::move(set);
}

}  // namespace engine::ui
