#pragma once

#include <string_view>

#include "outside/server/speech/Samples.h"

namespace outside::speech {

/// What clients call the one male voice; any other number is the female one.
constexpr int Man = 106;

/// How a sentence is said. The numbers go from 0 to 15, and 5 is usual.
struct Manner {
    bool woman = true;
    int speed = 5, pitch = 5, volume = 5;
};

/// A spoken sentence, and which sound begins when. What the sounds are called depends on the language.
struct Speech {
    struct Sound {
        double start;
        std::string name;
    };

    bool chinese = false;
    Samples samples;
    std::vector<Sound> sounds;

    double Length() const { return static_cast<double>(samples.size()) / Rate; }
};

/// The one thread that speaks (see LocalServer::Work).
constexpr char Speaking[] = "speaking";

/// Whether one of the characters is among the common Chinese ones, U+4000 to U+9FFF.
bool IsChinese(std::string_view text);

/// Says a Chinese text in Chinese, any other in English. What can't be said gives no sound.
/// Throws std::runtime_error when there is no voice. It takes a while, and only one thread may speak.
Speech Say(const std::string& text, const Manner& manner = {});

}  // namespace outside::speech
