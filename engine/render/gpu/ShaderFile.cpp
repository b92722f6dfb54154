#include <algorithm>
#include <sstream>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/render/Texture.h"
#include "engine/render/gpu/ShaderSource.h"

namespace engine {

namespace {

/// Returns the built-in texture with this name, such as "white". Shader files use these textures as defaults.
/// "normal" is a normal map without bumps.
Asset<Texture> BuiltInTexture(const std::string& name) {
    // Created when a shader first uses them, and never freed.
    static std::map<std::string, Asset<Texture>>& textures = *new std::map<std::string, Asset<Texture>>;
    static const std::map<std::string, Colour> Colours = {{"white", {1, 1, 1, 1}},
                                                          {"black", {0, 0, 0, 1}},
                                                          {"grey", {0.5f, 0.5f, 0.5f, 1}},
                                                          {"normal", {0.5f, 0.5f, 1, 1}}};
    const auto colour = Colours.find(name);
    if (colour == Colours.end()) throw InvalidArgumentError("there is no built-in texture " + name);
    Asset<Texture>& texture = textures[name];
    if (!texture) {
        texture = Asset<Texture>::Make(1, 1);
        texture->name = name;
        // Don't filter this texture, which has a single pixel: software renderers would take the time to mix
        // it with neighbours that don't exist.
        texture->filter = TextureFilter::Point;
        texture->SetPixel(0, 0, colour->second);
    }
    return texture;
}

/// Reads a shader file; the comment on class Shader describes the format.
class ShaderReader {
public:
    using Include = std::function<std::string(const std::string&)>;

    explicit ShaderReader(const Include& include) : m_include(include) {}

    /// Reads the text of a shader file. Throws an InvalidArgumentError with file and line if a line is
    /// invalid.
    std::unique_ptr<ShaderSource> Read(std::string_view text, const std::string& file) {
        m_source->file = file;
        ReadFile(text, file);
        if (m_source->name.empty())
            throw InvalidArgumentError(file + ": the line \"@shader NAME\" is missing");

        // `m_shared` is the text before the first pass. All stages begin with it.
        for (ShaderPass& pass : m_source->passes) {
            pass.vertex = m_shared + pass.vertex;
            pass.fragment = m_shared + pass.fragment;
            // Leave the text for compute shaders empty in other passes, or they would be taken for kernels.
            const bool isKernel = !pass.compute.empty();
            if (isKernel) pass.compute = m_shared + pass.compute;
        }
        return std::move(m_source);
    }

private:
    /// Reads a shader file, or a file that it includes. Lines that begin with "@" are directives; all others
    /// are GLSL, and are added to the text of the current stage.
    void ReadFile(std::string_view text, const std::string& file) {
        constexpr size_t MostFiles = 64;  // more means that files include each other
        const size_t fileNumber = m_source->files.size();
        m_source->files.push_back(file);
        if (fileNumber > MostFiles) throw InvalidArgumentError(file + ": files include each other");

        // The shader's text is put together from pieces. A #line before each piece makes the compiler report
        // errors with the file and line where they are.
        bool needsLineDirective = true;
        int lineNumber = 0;
        for (const std::string& line : Split(text, "\n")) {
            ++lineNumber;
            if (line.starts_with("@")) {
                needsLineDirective = true;
                try {
                    ReadDirective(line);
                } catch (const std::exception& error) {
                    throw InvalidArgumentError(Format("{0}:{1}: {2}", file, lineNumber, error.what()));
                }
                continue;
            }

            std::string& section = CurrentSection();
            if (needsLineDirective) section += Format("#line {0} {1}\n", lineNumber, fileNumber);
            needsLineDirective = false;
            section += line + "\n";
        }
    }

    /// Returns the text to which the lines of GLSL are added at the moment: that of a stage in the last pass,
    /// or the one that all stages share.
    std::string& CurrentSection() {
        if (m_source->passes.empty() || m_stage == Stage::Shared) return m_shared;
        ShaderPass& pass = m_source->passes.back();
        if (m_stage == Stage::Vertex) return pass.vertex;
        if (m_stage == Stage::Fragment) return pass.fragment;
        return pass.compute;
    }

    /// Returns the words that are left on the line. `first`: a word that was read before, to be returned too;
    /// may be empty.
    static std::vector<std::string> ReadWords(const std::string& first, std::istringstream& words) {
        std::vector<std::string> all;
        if (!first.empty()) all.push_back(first);
        std::string word;
        while (words >> word) all.push_back(word);
        return all;
    }

    /// Reads a line that begins with "@". The comment on class Shader explains the directives.
    void ReadDirective(const std::string& line) {
        std::istringstream words(line.substr(1));
        std::string directive, argument;
        words >> directive >> argument;
        if (directive == "shader") {
            // The name may contain spaces, so take the rest of the line.
            m_source->name = Trim(std::string_view(line).substr(std::string_view("@shader").size()));
        } else if (directive == "queue") {
            m_source->queue = ParseNumber<int>(argument);
        } else if (directive == "tag") {
            words >> m_source->tags[argument];
        } else if (directive == "value") {
            ReadValue(argument, words);
        } else if (directive == "keywords") {
            for (const std::string& keyword : ReadWords(argument, words))
                m_source->keywords.emplace_back(keyword);
            // KeywordBits() returns a bit for each keyword, and SkinnedKeyword needs one too.
            if (m_source->keywords.size() > 30)
                throw InvalidArgumentError("a shader can have at most 30 keywords");
        } else if (directive == "include") {
            ReadFile(m_include(argument), argument);
        } else if (directive == "pass") {
            m_source->passes.emplace_back().name = argument;
            m_stage = Stage::Vertex;
        } else if (directive == "vertex" || directive == "fragment" || directive == "compute") {
            if (m_source->passes.empty())
                throw InvalidArgumentError("@vertex, @fragment and @compute must come after a @pass");
            m_stage = directive == "vertex"     ? Stage::Vertex
                      : directive == "fragment" ? Stage::Fragment
                                                : Stage::Compute;
        } else if (directive == "state") {
            if (m_source->passes.empty()) throw InvalidArgumentError("@state must come after a @pass");
            for (const std::string& state : ReadWords(argument, words))
                ReadState(m_source->passes.back(), state);
        } else {
            throw InvalidArgumentError("unknown directive @" + directive);
        }
    }

    /// Reads the rest of a @value line: the value's type and its default. Then "main" may follow, which marks
    /// the shader's main texture, or "instance" for a value that is stored with each drawn object.
    void ReadValue(const std::string& name, std::istringstream& words) {
        std::string kind;
        words >> kind;
        const std::vector<std::string> rest = ReadWords("", words);
        // A line can leave out the last numbers if nothing follows them. They're 0 then.
        const auto number = [&](size_t i) { return i < rest.size() ? ParseNumber<float>(rest[i]) : 0.0f; };

        ShaderValues& values = m_source->defaults;
        if (kind == "float") {
            values.SetFloat(name, number(0));
        } else if (kind == "integer") {
            values.SetInteger(name, static_cast<int32_t>(number(0)));
        } else if (kind == "vector" || kind == "colour") {
            values.SetVector(name, {number(0), number(1), number(2), number(3)});
        } else if (kind == "texture") {
            values.SetTexture(name, BuiltInTexture(rest.empty() ? "white" : rest[0]));
            if (std::ranges::find(rest, "main") != rest.end()) m_source->mainTexture = name;
        } else {
            throw InvalidArgumentError("unknown type of value: " + kind);
        }

        if (std::ranges::find(rest, "instance") != rest.end()) AddInstanceValue(name);
    }

    /// Adds a value to those that are stored with each drawn object, in the four numbers of
    /// InstanceData::values.
    void AddInstanceValue(PropertyName name) {
        const auto countNumbers = [](ShaderValues::Kind kind) {
            return kind == ShaderValues::Kind::Vector ? 4 : 1;
        };
        const ShaderValues::Kind kind = m_source->defaults.Find(name)->kind;

        // The value's numbers come after those of the last instance value.
        int index = 0;
        if (!m_source->instanceValues.empty()) {
            const ShaderSource::InstanceValue& last = m_source->instanceValues.back();
            index = last.index + countNumbers(last.kind);
        }
        if (kind == ShaderValues::Kind::Texture || index + countNumbers(kind) > 4)
            throw InvalidArgumentError(
                "the instance values of a shader can have at most four numbers, and can't be textures");
        m_source->instanceValues.push_back({name, kind, index});
    }

    /// Reads a word of a @state line, such as "cull=back".
    void ReadState(ShaderPass& pass, const std::string& word) {
        static const std::map<std::string, StateValue ShaderPass::*> States = {
            {"cull", &ShaderPass::cull},
            {"write", &ShaderPass::write},
            {"test", &ShaderPass::test},
            {"source", &ShaderPass::source},
            {"destination", &ShaderPass::destination}};
        static const std::map<std::string, float> Words = {{"off", 0}, {"on", 1}, {"front", 1}, {"back", 2}};

        const size_t equals = word.find('=');
        const auto state = States.find(word.substr(0, equals));
        if (equals == std::string::npos || state == States.end())
            throw InvalidArgumentError("unknown state: " + word);

        const std::string value = word.substr(equals + 1);
        StateValue& target = pass.*state->second;
        const auto known = Words.find(value);
        if (known != Words.end())
            target = {.number = known->second, .name = {}};
        else if (value.starts_with("_"))
            target = {.number = 0, .name = value};
        else
            target = {.number = ParseNumber<float>(value), .name = {}};
    }

    template <typename T>
    static T ParseNumber(const std::string& text) {
        const auto number = ParseFloat(text);
        if (!number) throw InvalidArgumentError("\"" + text + "\" isn't a number");
        return static_cast<T>(*number);
    }

    enum class Stage { Shared, Vertex, Fragment, Compute };

    const Include& m_include;
    std::unique_ptr<ShaderSource> m_source = std::make_unique<ShaderSource>();
    /// Text before the first pass, which all stages begin with.
    std::string m_shared;
    /// The stage whose text is being read.
    Stage m_stage = Stage::Shared;
};

}  // namespace

bool ShaderSource::WriteInstanceValues(const ShaderValues* block, float* numbers) const {
    size_t valuesFromBlock = 0;
    for (const InstanceValue& value : instanceValues) {
        const bool isInBlock = block && block->Has(value.name);
        if (isInBlock) ++valuesFromBlock;

        const ShaderValues& source = isInBlock ? *block : defaults;
        if (value.kind == ShaderValues::Kind::Vector) {
            // A vector takes all four numbers, so it's the only instance value.
            const Vector4 vector = source.GetVector(value.name);
            std::copy_n(&vector.x, 4, numbers);
        } else {
            numbers[value.index] = source.GetFloat(value.name);
        }
    }
    const bool hasWrittenWholeBlock = !block || valuesFromBlock == block->Entries().size();
    return hasWrittenWholeBlock;
}

std::unique_ptr<ShaderSource> ParseShader(std::string_view text, const std::string& file,
                                          const std::function<std::string(const std::string&)>& include) {
    return ShaderReader(include).Read(text, file);
}

}  // namespace engine
