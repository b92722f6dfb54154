#include "engine/render/Shader.h"

#include <algorithm>
#include <filesystem>

#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/render/gpu/ShaderSource.h"

namespace engine {

namespace fs = std::filesystem;

namespace {

std::string ReadText(const fs::path& file) {
    if (!files::Exists(file)) throw InvalidArgumentError("there is no file " + file.filename().string());
    return files::Read(file);
}

/// Finds shaders by name or file name. Reads all shader files when the first shader is requested.
class ShaderLibrary {
public:
    static ShaderLibrary& Get() {
        static ShaderLibrary& library = *new ShaderLibrary;
        return library;
    }

    Asset<Shader> Find(std::string_view name) {
        const auto found = m_shaders.find(name);
        return found == m_shaders.end() ? nullptr : found->second;
    }
    void Add(Asset<Shader> shader) {
        m_shaders[fs::path(shader->Source().file).filename().string()] = shader;
        m_shaders[shader->Name()] = std::move(shader);
    }

private:
    ShaderLibrary() {
        const fs::path folder = ShaderFolder();
        std::error_code error;  // ignored: if the folder can't be read, no files are found
        std::vector<fs::path> files;
        for (const auto& entry : fs::recursive_directory_iterator(folder, error)) {
            if (entry.path().extension() == ".shader") files.push_back(entry.path());
        }
        // If two files define the same shader, the last one counts. Sort them, so that this is always the
        // same.
        std::ranges::sort(files);
        if (files.empty())
            LogError("There are no shaders in {0}; check the setting \"content\"", folder.string());
        for (const fs::path& file : files) {
            CatchAndLog("Shader", [&] { Add(Shader::Parse(ReadText(file), file.filename().string())); });
        }
    }

    std::map<std::string, Asset<Shader>, std::less<>> m_shaders;
};

}  // namespace

std::string ShaderFolder() {
    if (!Settings::Get().content.empty()) return Settings::Get().content + "/shaders";

    // Search for content/ beside the program and in the folders above it. That's where it is in build folders
    // and in installations.
    std::error_code error;
    fs::path folder = fs::read_symlink("/proc/self/exe", error).parent_path();
    while (!fs::exists(folder / "content/shaders", error)) {
        // At the root folder, give up and use the working directory.
        const bool isRoot = !folder.has_relative_path();
        if (isRoot) return "content/shaders";
        folder = folder.parent_path();
    }
    return folder / "content/shaders";
}

Asset<Shader> Shader::Parse(std::string_view text, const std::string& file) {
    const auto readIncluded = [](const std::string& name) {
        return ReadText(fs::path(ShaderFolder()) / name);
    };
    return Asset<Shader>::Make(ParseShader(text, file, readIncluded));
}

Asset<Shader> Shader::Find(std::string_view name) { return ShaderLibrary::Get().Find(name); }
void Shader::Add(Asset<Shader> shader) { ShaderLibrary::Get().Add(std::move(shader)); }

Shader::Shader(std::unique_ptr<ShaderSource> source) : m_source(std::move(source)) {}
Shader::~Shader() = default;

const std::string& Shader::Name() const { return m_source->name; }
int Shader::RenderQueue() const { return m_source->queue; }
std::string Shader::Tag(std::string_view tag) const {
    const auto found = m_source->tags.find(tag);
    return found == m_source->tags.end() ? "" : found->second;
}
bool Shader::Supported() const { return !m_source->failed; }
int Shader::PassCount() const { return static_cast<int>(m_source->passes.size()); }
int Shader::FindPass(std::string_view pass) const {
    const auto found = std::ranges::find(m_source->passes, pass, &ShaderPass::name);
    return found == m_source->passes.end() ? -1 : static_cast<int>(found - m_source->passes.begin());
}
PropertyName Shader::MainTextureName() const { return m_source->mainTexture; }
const ShaderValues& Shader::Defaults() const { return m_source->defaults; }

void JsonForm<Asset<Shader>>::Read(const JsonData& json, Asset<Shader>& shader, const JsonReadOptions&) {
    const Asset<Shader> found = Shader::Find(json.AsText());
    if (!found) throw JsonError("there is no shader " + json.AsText());
    shader = found;
}

}  // namespace engine
