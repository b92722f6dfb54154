#include "outside/server/speech/Mouth.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

namespace outside::speech {

namespace {

/// The shape of a mouth, as blend-shape weights. The tables below have a letter for each shape.
struct Mouth {
    float jaw, funnel, pucker, stretch, press, roll;
};

/// Returns the shape for a letter. The weights are in the order jaw, funnel, pucker, stretch, press, roll.
constexpr Mouth MouthOf(char letter) {
    switch (letter) {
        case 'A':  // as in "far"
            return {0.62f, 0, 0, 0.06f, 0, 0};
        case 'E':  // as in "say" and "uh"
            return {0.34f, 0, 0, 0.16f, 0, 0};
        case 'I':  // as in "see"
            return {0.15f, 0, 0, 0.42f, 0, 0};
        case 'O':  // as in "for"
            return {0.40f, 0.55f, 0.20f, 0, 0, 0};
        case 'U':  // as in "too" and "we"
            return {0.14f, 0.20f, 0.80f, 0, 0, 0};
        case 'M':  // closed lips
            return {0, 0, 0, 0, 0.45f, 0.15f};
        case 'F':  // teeth on the lower lip
            return {0.08f, 0, 0, 0.05f, 0, 0.75f};
        case 'S':  // as in "she"
            return {0.12f, 0.45f, 0.15f, 0, 0, 0};
        case 'T':  // tongue behind the teeth
            return {0.14f, 0, 0, 0.12f, 0, 0};
        default:  // silence
            return {};
    }
}

/// The mouth shapes for each phoneme, in order. Phonemes that are made further back in the mouth aren't
/// listed: they have no shape of their own, so the mouth just moves on to the next shape.
using Table = std::unordered_map<std::string_view, std::string_view>;

const Table Chinese = {
    {"p", "M"},     {"ph", "M"},  {"m", "M"},   {"f", "F"},   {"t", "T"},     {"th", "T"},  {"n", "T"},
    {"l", "T"},     {"ts", "T"},  {"tsh", "T"}, {"s", "T"},   {"i[", "T"},    {"ts.", "S"}, {"ts.h", "S"},
    {"s.", "S"},    {"z.", "S"},  {"i.", "S"},  {"tS;", "I"}, {"tS;h", "I"},  {"S;", "I"},  {"j", "I"},
    {"i", "I"},     {"iA", "IA"}, {"iE", "IE"}, {"io", "IO"}, {"iou", "IOU"}, {"a", "A"},   {"A", "A"},
    {"ai", "AI"},   {"Au", "AU"}, {"ei", "EI"}, {"@", "E"},   {"o-", "E"},    {"@r", "ES"}, {"o", "O"},
    {"ou", "OU"},   {"ong", "O"}, {"w", "U"},   {"u", "U"},   {"ua", "UA"},   {"uo", "UO"}, {"uai", "UAI"},
    {"uei", "UEI"}, {"u@", "UE"}, {"y", "U"},   {"y&", "UE"}, {"y@", "UE"},   {"yE", "UE"}, {"yi", "UI"},
    {"yu", "U"},    {"_:", "-"},  {"_", "-"}};

const Table English = {
    {"aa", "A"}, {"ae", "A"}, {"ah", "E"}, {"ao", "O"}, {"aw", "AU"}, {"ax", "E"},  {"ay", "AI"}, {"b", "M"},
    {"ch", "S"}, {"d", "T"},  {"dh", "T"}, {"eh", "E"}, {"er", "ES"}, {"ey", "EI"}, {"f", "F"},   {"ih", "I"},
    {"iy", "I"}, {"jh", "S"}, {"l", "T"},  {"m", "M"},  {"n", "T"},   {"ow", "OU"}, {"oy", "OI"}, {"p", "M"},
    {"r", "S"},  {"s", "T"},  {"sh", "S"}, {"t", "T"},  {"th", "T"},  {"uh", "U"},  {"uw", "U"},  {"v", "F"},
    {"w", "U"},  {"y", "I"},  {"z", "T"},  {"zh", "S"}, {"pau", "-"}};

/// A shape of the mouth, and the time in seconds at which it's reached.
struct Keyframe {
    double time;
    char letter;
};

/// Returns the shapes that the mouth takes during a speech, in order. The first and the last one are closed.
std::vector<Keyframe> MouthKeyframes(const Speech& speech) {
    // Longest time in seconds that the mouth takes to move into a shape, or out of it. During a longer sound,
    // the mouth holds the shape in between.
    constexpr double LongestMove = 0.07;
    const Table& table = speech.chinese ? Chinese : English;
    std::vector<Keyframe> keys{{0, '-'}};
    for (size_t i = 0; i < speech.phonemes.size(); ++i) {
        const auto entry = table.find(speech.phonemes[i].name);
        if (entry == table.end()) continue;
        const std::string_view shapes = entry->second;
        const bool isLast = i + 1 == speech.phonemes.size();
        const double start = speech.phonemes[i].start;
        const double end = isLast ? speech.Duration() : speech.phonemes[i + 1].start;
        const double shapeTime = (end - start) / static_cast<double>(shapes.size());
        // Skip short pauses: people don't close their mouths between two words.
        const bool isShortPause = shapes == "-" && shapeTime < 2 * LongestMove;
        if (isShortPause) continue;

        for (size_t k = 0; k < shapes.size(); ++k) {
            const double shapeStart = start + shapeTime * static_cast<double>(k);
            const double move = std::min(shapeTime / 2, LongestMove);
            keys.push_back({shapeStart + move, shapes[k]});
            // Hold the shape until the mouth moves on.
            if (shapeTime > 2 * LongestMove) keys.push_back({shapeStart + shapeTime - move, shapes[k]});
        }
    }
    keys.push_back({speech.Duration(), '-'});
    return keys;
}

void SetWeights(const Mouth& mouth, Face& face) {
    face.weights = {mouth.jaw,     mouth.funnel, mouth.pucker, mouth.stretch,
                    mouth.stretch, mouth.press,  mouth.press,  mouth.roll};
}

/// Returns a shape between `a` (at `part` 0) and `b` (at 1). The mouth starts and stops moving softly.
Mouth Blend(const Mouth& a, const Mouth& b, float part) {
    const float softPart = part * part * (3 - 2 * part);
    const auto mix = [softPart](float from, float to) { return from + (to - from) * softPart; };
    return {mix(a.jaw, b.jaw),         mix(a.funnel, b.funnel), mix(a.pucker, b.pucker),
            mix(a.stretch, b.stretch), mix(a.press, b.press),   mix(a.roll, b.roll)};
}

/// Adds a blink every few seconds, but none near the end, so that the last face has open eyes.
void AddBlinks(std::vector<Face>& faces) {
    // How far the eyes are closed in each frame of a blink.
    constexpr float Lids[] = {0.6f, 1, 0.9f, 0.4f};
    // Frames until the first blink, and frames from each blink to the next.
    constexpr size_t First = 30, Pauses[] = {82, 64, 97, 71};
    size_t blinks = 0;
    size_t start = First;
    while (start + 2 * std::size(Lids) < faces.size()) {
        for (size_t i = 0; i < std::size(Lids); ++i) {
            // The last two weights are those of the eyelids.
            auto& weights = faces[start + i].weights;
            weights[weights.size() - 2] = Lids[i];
            weights[weights.size() - 1] = Lids[i];
        }
        start += Pauses[blinks % std::size(Pauses)];
        ++blinks;
    }
}

}  // namespace

std::vector<Face> FaceAnimation(const Speech& speech) {
    const std::vector<Keyframe> keys = MouthKeyframes(speech);
    const auto frameCount = static_cast<size_t>(std::ceil(speech.Duration() / FrameTime));
    std::vector<Face> faces(std::max<size_t>(frameCount, 1));

    // Leave the last face as it is, with a closed mouth.
    size_t next = 1;
    for (size_t i = 0; i + 1 < faces.size(); ++i) {
        // Find the keyframes before and after the middle of this frame, and blend them.
        const double start = static_cast<double>(i) * FrameTime, middle = start + FrameTime / 2;
        while (next + 1 < keys.size() && keys[next].time < middle) ++next;
        const Keyframe &before = keys[next - 1], &after = keys[next];
        // Both keyframes may have the same time, so avoid a division by 0.
        const double timeBetween = std::max(after.time - before.time, 1e-6);
        const double part = (middle - before.time) / timeBetween;
        Mouth mouth = Blend(MouthOf(before.letter), MouthOf(after.letter),
                            static_cast<float>(std::clamp(part, 0.0, 1.0)));

        // Lips may meet for less time than a frame takes. Show them closed for the whole frame, or nobody
        // would see it.
        for (const Keyframe& key : {before, after}) {
            const bool isInFrame = key.time >= start && key.time < start + FrameTime;
            const bool areLipsClosed = key.letter == 'M';
            if (areLipsClosed && isInFrame) mouth = MouthOf('M');
        }
        SetWeights(mouth, faces[i]);
    }
    AddBlinks(faces);
    return faces;
}

}  // namespace outside::speech
