#pragma once

#include "outside/server/LiveFile.h"
#include "outside/server/avatars/Clothes.h"
#include "outside/server/avatars/Faces.h"

#include <string>
#include <vector>

namespace outside::avatars {

/// Creates or changes avatars as a sentence describes them. Knows only the words in answers/words.json, and
/// skips everything else in the sentence.
class TextToAvatar {
public:
    struct Person {
        /// The face, in the format that Faces describes.
        Json face;
        /// "female" or "male".
        std::string gender;
        /// Clothes and hair by part, such as "hair" or "top": {"asset_id":ITEM,"name":MODEL,"Stamp":COLOUR}.
        /// The colour is the number 0xRRGGBB, or 0 for the item's own colour.
        Json parts = Json::object();
    };

    TextToAvatar(const ServerOptions& options, const Faces& faces);

    /// Returns a random person of the gender that the sentence names, otherwise a woman. The same user and
    /// sentence always give the same person. Call ApplySentence() to apply the rest of the sentence.
    Person RandomPerson(const std::string& user, const std::string& sentence);
    /// Changes the person as the sentence says. Returns the words that were understood. Throws a JSON
    /// exception if `person` is damaged.
    std::vector<std::string> ApplySentence(Person& person, const std::string& sentence);

private:
    struct Word {
        std::string text, kind;
        Json meaning;
        /// Where the word begins and ends in the sentence, in bytes.
        size_t from = 0, to = 0;
        /// Whether the sentence says to leave this out: "不要眼镜" ("no glasses") or "把眼镜摘掉" ("take the
        /// glasses off").
        bool isUnwanted = false;
    };

    std::vector<Word> FindWords(const std::string& sentence);
    std::vector<Word> ResolveNegations(const std::string& sentence);
    std::string Wear(Person& person, const Json& itemIds) const;
    bool TakeOff(Person& person, const Json& itemIds) const;
    void FitClothesToGender(Person& person) const;
    void ApplyGender(Person& person, const std::vector<Word>& words) const;

    LiveFile m_words;
    const std::vector<Garment> m_clothes;
    const Faces& m_faces;
};

}  // namespace outside::avatars
