#include "engine/ui/Clipboard.h"

namespace engine::ui {

namespace {

std::string g_text;
std::function<std::string()> g_get;
std::function<void(const std::string&)> g_set;

}  // namespace

std::string Clipboard::Get() { return g_get ? g_get() : g_text; }

void Clipboard::Set(const std::string& text) {
    g_text = text;
    if (g_set) g_set(text);
}

void Clipboard::SetSystem(std::function<std::string()> get, std::function<void(const std::string&)> set) {
    g_get = std::move(get);
    g_set = std::move(set);
}

}  // namespace engine::ui
