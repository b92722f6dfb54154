#include "engine/ui/CopyBuffer.h"

namespace engine::ui {

namespace {

std::string g_text;
std::function<std::string()> g_get;
std::function<void(const std::string&)> g_set;

}  // namespace

std::string CopyBuffer::Get() { return g_get ? g_get() : g_text; }

void CopyBuffer::Set(const std::string& text) {
    g_text = text;
    if (g_set) g_set(text);
}

void CopyBuffer::SetSystem(std::function<std::string()> get, std::function<void(const std::string&)> set) {
    g_get = std::move(get);
    g_set = std::move(set);
}

}  // namespace engine::ui
