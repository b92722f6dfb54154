#include "client/ui/keyboard/input/PinyinIMProvider.h"

#include "client/framework/PathUtils.h"
#include "client/ui/keyboard/input/Library.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::VR::IME {

using engine::JsonData;

namespace {

constexpr const char* DictionaryFiles[] = {"cz5down.bin", "en5.bin", "fanti3.bin", "iec3dict.bin",
                                           "py3transprob.bin"};

int32_t Length(const std::string& text) { return static_cast<int32_t>(engine::ToCodePoints(text).size()); }

std::string ReadText(const JsonData& result, std::string_view key) {
    const JsonData* value = result.GetValue(key);
    return value ? value->ToString() : "";
}

/// Returns the number `key` of the result, which can also be written as text; 0 if there is none.
int32_t ReadNumber(const JsonData& result, std::string_view key) {
    const JsonData* value = result.GetValue(key);
    if (!value) return 0;
    if (value->IsString()) return engine::ParseInteger<int32_t>(value->AsText()).value_or(0);
    // Limit the number, so that it fits into an int32_t. There are never this many words.
    return value->IsNumber() ? static_cast<int32_t>(std::clamp(value->AsDouble(), 0.0, 1e6)) : 0;
}

/// Stores a file of the shipped dictionary at `copyPath`. If the shipped file couldn't be read, the copy of
/// an earlier start stays; without such a copy, throws an exception.
void UpdateCopy(const std::string& copyPath, const std::string& name, const engine::HttpAnswer& shipped) {
    const bool exists = engine::files::Exists(copyPath);
    if (shipped.Succeeded()) {
        // Write the file only if it has changed. That way, an existing copy can be used even if the disk is
        // full.
        const bool isUpToDate = exists && engine::files::Read(copyPath) == shipped.body;
        if (!isUpToDate) engine::files::Write(copyPath, shipped.body);
    } else if (exists) {
        engine::LogWarning("[PinyinIMProvider] {0} can't be read, the copy of an earlier start stays", name);
    } else {
        throw std::runtime_error(name + " can't be read: " + shipped.error);
    }
}

}  // namespace

// --- Start and end

void PinyinIMProvider::Initialize(std::function<void()> OnSuccess, std::function<void()> OnFail,
                                  engine::Component& monoObject) {
    _onSuccess = std::move(OnSuccess);
    _onFail = std::move(OnFail);
    _monoContext = &monoObject;
    monoObject.StartTask(Start(APPFramework::Utility::PathUtils::GetPersistentDataPath(DICT_FOLDER_NAME)));
}

/// Copies the dictionary to `folder`, and starts the pinyin engine with it. Reports whether that has
/// succeeded.
engine::Task<> PinyinIMProvider::Start(std::string folder) {
    bool success = false;
    try {
        co_await CopyDictionary(folder);
        constexpr int32_t Opened = 0;
        success = Library::session_open(folder.c_str()) == Opened;
    } catch (const std::exception& error) {
        engine::LogException("[PinyinIMProvider]", error);
    }
    engine::LogInfo("[PinyinIMProvider] InitPinyinIme toPath:{0} success:{1}", folder, success);
    if (success) {
        _onSuccess();
    } else {
        engine::LogError("[PinyinIMProvider] InitPinyinIme Failed path: {0}", folder);
        _onFail();
    }
}

/// Copies the shipped dictionary to `folder`, where the pinyin engine can read it. Throws if a file can't be
/// read and `folder` has no copy of it from an earlier start.
engine::Task<> PinyinIMProvider::CopyDictionary(std::string folder) {
    engine::files::CreateFolder(folder);
    for (const std::string name : DictionaryFiles) {
        const std::string shippedFile = std::string(DICT_FOLDER_NAME) + "/" + name;
        // On some platforms, the location of a shipped file is a URL. HttpRequest reads URLs and paths.
        const auto request = engine::HttpRequest::Send(
            {.url = APPFramework::Utility::PathUtils::GetStreamingFilePath(shippedFile)});
        co_await request;
        UpdateCopy(folder + "/" + name, name, request->Answer());
    }
}

void PinyinIMProvider::ShutDown() {
    if (_monoContext) _monoContext->StopAllTasks();
    Library::session_close();
}

// --- Pages

/// Returns the first page of words for the letters in `input`.
std::shared_ptr<const Page> PinyinIMProvider::Convert(const std::string& input) {
    if (Length(input) > MAX_INPUT_LEGNTH) {
        engine::LogError("input length out of range.");
        return Page::EMPTY;
    }
    _currentInput = input;

    Library::cmd_click_clear();
    constexpr const char* PinyinOnFullKeyboard = "py26";
    Library::cmd_change_mode(PinyinOnFullKeyboard);
    // Pass all letters, not only the new ones: cmd_click_clear() has removed the earlier letters.
    Library::cmd_click_codes(input.c_str());
    // Ask for all matching words. Otherwise, the result contains only the first ones.
    Library::cmd_click_more();

    ReadResult();
    // A chosen word replaces all letters of the result.
    Page::CandidateList candidates =
        ReadCandidates(s_result.FirstPageSize(), s_result.pinyin, Length(s_result.letters));
    const auto size = static_cast<int32_t>(candidates.size());
    return Page::Builder()
        .PageSize(size)
        .HasNextPage(s_result.HasSecondPage())
        .Input(_currentInput)
        .Candidates(std::move(candidates))
        .Build();
}

/// Returns the next page of the latest result; Page::EMPTY if there is none.
std::shared_ptr<const Page> PinyinIMProvider::PageDown() {
    ++s_page;
    const auto wordCount = static_cast<int32_t>(s_result.words.Count());
    const int32_t start = s_page * PAGE_SIZE;
    const int32_t count = std::min(wordCount - start, PAGE_SIZE);
    engine::LogInfo("[PinyinIMProvider] PageDown page:{0} count:{1}", s_page, count);
    if (count <= 0) return Page::EMPTY;

    // The keyboard only shows the pinyin of the first word, so the words on this page need none.
    return Page::Builder()
        .PageSize(count)
        .HasPrevPage(true)
        .HasNextPage(start + PAGE_SIZE < wordCount)
        .PageNumber(s_page)
        .Candidates(ReadCandidates(count, /*pinyin=*/"", /*matchLength=*/Length(s_result.letters)))
        .Build();
}

std::shared_ptr<const Page> PinyinIMProvider::HandleSelection(const std::string& compositionString,
                                                              int32_t pageNumber,
                                                              int32_t selectedIndexInPage) {
    return compositionString.empty() ? Predict(pageNumber, selectedIndexInPage) : Convert(compositionString);
}

/// Returns words that may follow the chosen one; Page::EMPTY if there are none.
std::shared_ptr<const Page> PinyinIMProvider::Predict(int32_t pageNumber, int32_t selectedIndexInPage) {
    const int64_t index = int64_t{pageNumber} * PAGE_SIZE + selectedIndexInPage;
    const bool exists = index >= 0 && index < static_cast<int64_t>(s_result.words.Count());
    if (!exists) return Page::EMPTY;

    const std::string chosenWord = s_result.words.At(index).ToString();
    // Tell the engine which word was chosen. Its next result contains the words that may follow.
    Library::cmd_click_cand_by_str(chosenWord.c_str());

    ReadResult();
    const int32_t count = s_result.FirstPageSize();
    if (count <= 0) return Page::EMPTY;
    // The words don't stand for typed letters, so they replace none.
    return Page::Builder()
        .PageSize(count)
        .HasNextPage(s_result.HasSecondPage())
        .Candidates(ReadCandidates(count, /*pinyin=*/"", /*matchLength=*/0))
        .Build();
}

// --- The latest result

PinyinIMProvider::Result PinyinIMProvider::s_result;

/// Replaces `s_result` by the pinyin engine's new result, and returns to the first page.
void PinyinIMProvider::ReadResult() {
    s_result = {};
    s_page = 0;

    const char* text = Library::get_result();
    const bool isEmpty = !text || !*text;
    if (isEmpty) return;

    try {
        const JsonData result = JsonData::Parse(text);
        s_result.letters = ReadText(result, "codes");
        s_result.pinyin = ReadText(result, "pinyin");
        s_result.count = ReadNumber(result, "cand_count");
        const JsonData* list = result.GetValue("cands");
        if (list && list->IsArray()) s_result.words = *list;
    } catch (const engine::JsonError&) {
        // Don't log the text of the error, since it would contain what the user has typed.
        engine::LogError("[PinyinIMProvider] The engine's result isn't a JSON object");
    }
    engine::LogInfo("[PinyinIMProvider] input:*** count:{0} result:***", s_result.count);
}

/// Returns the first `count` words of the current page. Each of them replaces `matchLength` typed letters.
Page::CandidateList PinyinIMProvider::ReadCandidates(int32_t count, const std::string& pinyin,
                                                     int32_t matchLength) {
    const auto& words = s_result.words.Elements();
    Page::CandidateList candidates;
    for (int32_t i = 0; i < count; ++i) {
        const size_t index = s_page * PAGE_SIZE + i;
        CandidateInfo::Builder candidate;
        candidate.Pinyin(pinyin).PageNumber(s_page).IndexInPage(i);
        // The pinyin engine may count more words than it lists. The missing ones become candidates without
        // text, so that the page has `count` candidates.
        if (index < words.size()) candidate.Word(words[index].ToString()).MatchLength(matchLength);
        candidates.push_back(candidate.Build());
    }
    return candidates;
}

}  // namespace Telvo::VR::IME
