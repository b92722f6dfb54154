#include "client/ui/keyboard/input/PinyinIMProvider.h"

#include <algorithm>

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

int32_t ReadNumber(const JsonData& result, std::string_view key) {
    const JsonData* value = result.GetValue(key);
    if (!value) return 0;
    if (value->IsString()) return engine::ParseInteger<int32_t>(value->AsText()).value_or(0);
    // Limit the number, so that it fits into an int32_t. There are never this many words.
    return value->IsNumber() ? static_cast<int32_t>(std::clamp(value->AsDouble(), 0.0, 1e6)) : 0;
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

engine::Task<> PinyinIMProvider::Start(std::string folder) {
    bool success = false;
    try {
        co_await CopyDictionary(folder);
        success = Library::session_open(folder.c_str()) == 0;
    } catch (const std::exception& error) {
        engine::LogException("[PinyinIMProvider]", error);
    }
    engine::LogInfo("[PinyinIMProvider] InitPinyinIme toPath:{0} success:{1}", folder, success);
    if (!success) engine::LogError("[PinyinIMProvider] InitPinyinIme Failed path: {0}", folder);
    (success ? _onSuccess : _onFail)();
}

engine::Task<> PinyinIMProvider::CopyDictionary(std::string folder) {
    engine::files::CreateFolder(folder);
    for (const std::string name : DictionaryFiles) {
        const auto request =
            engine::HttpRequest::Send({.url = APPFramework::Utility::PathUtils::GetStreamingFilePath(
                                           std::string(DICT_FOLDER_NAME) + "/" + name)});
        co_await request;
        const std::string copy = folder + "/" + name;
        const std::string& file = request->Answer().body;
        const bool exists = engine::files::Exists(copy);
        if (request->Answer().Succeeded()) {
            // Write the file only if it has changed. That way, an existing copy can be used even if the disk
            // is full.
            if (!exists || engine::files::Read(copy) != file) engine::files::Write(copy, file);
        } else if (exists) {
            engine::LogWarning("[PinyinIMProvider] {0} can't be read, the copy of an earlier start stays",
                               name);
        } else {
            throw std::runtime_error(name + " can't be read: " + request->Answer().error);
        }
    }
}

void PinyinIMProvider::ShutDown() {
    if (_monoContext) _monoContext->StopAllTasks();
    Library::session_close();
}

// --- Pages

std::shared_ptr<const Page> PinyinIMProvider::Convert(const std::string& input) {
    if (Length(input) > MAX_INPUT_LEGNTH) {
        engine::LogError("input length out of range.");
        return Page::EMPTY;
    }
    _currentInput = input;
    ForgetResult();
    Library::cmd_click_clear();
    Library::cmd_change_mode("py26");
    // Pass all letters, not only the new ones: cmd_click_clear() has removed the earlier letters.
    Library::cmd_click_codes(input.c_str());
    Library::cmd_click_more();
    const Summary summary = ReadResult();
    Page::CandidateList candidates = ReadCandidates(summary.count, summary.pinyin, Length(codes));
    const auto size = static_cast<int32_t>(candidates.size());
    return Page::Builder()
        .PageSize(size)
        .HasNextPage(summary.hasNextPage && size == PAGE_SIZE)
        .Input(_currentInput)
        .Candidates(std::move(candidates))
        .Build();
}

std::shared_ptr<const Page> PinyinIMProvider::PageDown() {
    ++current_page;
    const auto all = static_cast<int32_t>(cands.Count()), start = current_page * PAGE_SIZE;
    const int32_t count = std::min(all - start, PAGE_SIZE);
    engine::LogInfo("[PinyinIMProvider] PageDown page:{0} count:{1}", current_page, count);
    if (count <= 0) return Page::EMPTY;
    return Page::Builder()
        .PageSize(count)
        .HasPrevPage(true)
        .HasNextPage(start + PAGE_SIZE < all)
        .PageNumber(current_page)
        .Candidates(ReadCandidates(count, "", Length(codes)))
        .Build();
}

std::shared_ptr<const Page> PinyinIMProvider::HandleSelection(const std::string& compositionString,
                                                              int32_t pageNumber,
                                                              int32_t selectedIndexInPage) {
    return compositionString.empty() ? Predict(pageNumber, selectedIndexInPage) : Convert(compositionString);
}

std::shared_ptr<const Page> PinyinIMProvider::Predict(int32_t pageNumber, int32_t selectedIndexInPage) {
    const int64_t place = int64_t{pageNumber} * PAGE_SIZE + selectedIndexInPage;
    if (place < 0 || place >= static_cast<int64_t>(cands.Count())) return Page::EMPTY;
    const std::string chosen = cands.At(place).ToString();
    ForgetResult();
    Library::cmd_click_cand_by_str(chosen.c_str());
    const Summary summary = ReadResult();
    if (summary.count <= 0) return Page::EMPTY;
    return Page::Builder()
        .PageSize(summary.count)
        .HasNextPage(summary.hasNextPage)
        .Candidates(ReadCandidates(summary.count, "", 0))
        .Build();
}

// --- The latest result

void PinyinIMProvider::ForgetResult() {
    codes.clear();
    cands = nullptr;
    current_page = 0;
}

PinyinIMProvider::Summary PinyinIMProvider::ReadResult() {
    const char* text = Library::get_result();
    Summary summary;
    if (!text || !*text) return summary;
    try {
        const JsonData result = JsonData::Parse(text);
        codes = ReadText(result, "codes");
        summary.pinyin = ReadText(result, "pinyin");
        summary.count = ReadNumber(result, "cand_count");
        const JsonData* list = result.GetValue("cands");
        if (list && list->IsArray()) cands = *list;
    } catch (const engine::JsonError&) {
        // Don't log the text of the error, since it would contain what the user has typed.
        engine::LogError("[PinyinIMProvider] The engine's result isn't a JSON object");
    }
    engine::LogInfo("[PinyinIMProvider] input:*** count:{0} result:***", summary.count);
    if (summary.count > PAGE_SIZE) {
        summary.hasNextPage = !cands.IsNone();
        summary.count = PAGE_SIZE;
    }
    return summary;
}

Page::CandidateList PinyinIMProvider::ReadCandidates(int32_t count, const std::string& pinyin,
                                                     int32_t matchLength) {
    const auto& words = cands.Elements();
    Page::CandidateList candidates;
    for (int32_t i = 0; i < count; ++i) {
        const size_t place = current_page * PAGE_SIZE + i;
        CandidateInfo::Builder candidate;
        candidate.Pinyin(pinyin).PageNumber(current_page).IndexInPage(i);
        // The pinyin engine may count more words than it lists. Leave the text of the missing ones empty.
        if (place < words.size()) candidate.Word(words[place].ToString()).MatchLength(matchLength);
        candidates.push_back(candidate.Build());
    }
    return candidates;
}

}  // namespace Telvo::VR::IME
