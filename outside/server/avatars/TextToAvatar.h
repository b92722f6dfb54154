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
    /// Returns the known words in a sentence, without those that express wishes, such as "不要" ("don't
    /// want"). Instead, sets `isUnwanted` for the words to which such a wish refers.
    std::vector<Word> ResolveNegations(const std::string& sentence);
    /// Makes the person wear the first item in `itemIds`, a list of item ids, that exists for the person's
    /// gender. Changes nothing if the person already wears an item from the list. Returns the item's part,
    /// such as "top", or an empty string if there is no such item.
    std::string Wear(Person& person, const Json& itemIds) const;
    /// Takes off what the person wears on one part, such as the hat. `things`: ids of items for this part.
    /// Returns false if everybody must wear something there.
    bool TakeOff(Person& person, const Json& things) const;
    void FitClothesToGender(Person& person) const;
    /// Changes the person's gender if one of the words names it, and replaces clothes that don't exist for
    /// that gender.
    void ApplyGender(Person& person, const std::vector<Word>& words) const;

    LiveFile m_words;
    const std::vector<Garment> m_clothes;
    const Faces& m_faces;
};

}  // namespace outside::avatars
