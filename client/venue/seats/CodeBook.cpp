#include "client/venue/seats/CodeBook.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "client/venue/ForEachPart.h"
#include "engine/assets/AssetKinds.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"

namespace CodeBook {

namespace {

constexpr float Sin45 = 0.70710677f;
constexpr float Cos202 = -0.9238795f, Cos247 = -0.38268358f, Cos292 = 0.3826836f, Cos337 = 0.92387956f;

std::string ResourceText(const std::string& path) {
    const auto file = engine::Resources::Load<engine::TextFile>(path);
    if (!file) throw std::runtime_error("The text " + path + " is missing");
    return std::string(file->Text());
}

/// Returns how much of their way a walking person has covered, from 0 to 1, if the default code book is in
/// use. Its walk is defined here, while the concert code book contains its own (see ConcertProgress()).
float DefaultProgress(int32_t progi, int32_t state) {
    const auto frame = static_cast<float>(progi);
    switch (static_cast<HumanState>(state)) {
        case HumanState::Enter:
            return progi < 6 ? 0 : progi > 72 ? 1 : (frame - 5) / 68;
        case HumanState::Applaud:
            return progi < 26 ? 0 : progi > 75 ? 1 : (frame - 25) / 50;
        case HumanState::Sitting:
        case HumanState::GoOut:
            return progi < 13 ? 0 : (frame - 12) / 67;
        default:
            return 0;
    }
}

/// Interpolates between the value `from` at frame `begin` and the value `to` at frame `end`. Returns `to` if
/// both frames are the same.
float Interpolate(int32_t frame, int32_t begin, int32_t end, float from, float to) {
    if (end <= begin) return to;
    return from + (to - from) * static_cast<float>(frame - begin) / static_cast<float>(end - begin);
}

}  // namespace

CodeBook& CodeBook::instance() {
    static CodeBook book(ResourceText("params/codebookDefault"));
    return book;
}

CodeBook::CodeBook(const std::string& datastring) { SetDataFromString(datastring); }

void CodeBook::SetDataFromString(const std::string& datastring) {
    auto data = engine::FromJson<CodeBookData>(engine::JsonData::Parse(datastring));
    if (data.codebookname == bookNameConcert) data.bookID = bookIDConcert;
    if (data.codebookname == bookNameDefault) data.bookID = bookIDDefault;
    codebookdata = std::move(data);
}

CodeHeader CodeBook::getHeader() {
    const CodeBookData& data = codebookdata;
    bookID = data.bookID;
    if (bookID != bookIDConcert) return {};
    return {data.rows, data.cols, data.defaultRow, data.defaultCol, data.rowsLarge, data.colsLarge};
}

std::shared_ptr<const CodeBook::Index> CodeBook::AddCompressedImg(const std::string& imgPath,
                                                                  int32_t& rowsCount, int32_t& colsCount) {
    auto known = m_sheets.find(imgPath);
    if (known == m_sheets.end()) {
        try {
            known = m_sheets.emplace(imgPath, ReadSheet(imgPath)).first;
        } catch (const std::exception& error) {
            engine::LogError("Can't read the index {0} of a sprite sheet: {1}", imgPath, error.what());
            throw;
        }
    }
    rowsCount = known->second.rows;
    colsCount = known->second.columns;
    return known->second.index;
}

CodeBook::Sheet CodeBook::ReadSheet(const std::string& imgPath) {
    const CodeHeader header = getHeader();
    const int64_t columns = int64_t{header.cols} * header.colsLarge;
    const int64_t rows = int64_t{header.rows} * header.rowsLarge;
    constexpr int64_t MostCells = 1 << 20;
    if (columns < 0 || rows < 0 || columns > MostCells || rows > MostCells || columns * rows > MostCells)
        throw std::out_of_range("the code book has too many images");
    const auto index = std::make_shared<Index>(static_cast<size_t>(columns * rows));

    Sheet sheet;
    bool first = true;
    const std::string text = ResourceText(imgPath);
    ForEachPart(engine::Trim(text), '\n', [&](std::string_view line) {
        int32_t cells[4] = {};
        size_t count = 0;
        ForEachPart(line, ',', [&](std::string_view cell) {
            if (count < std::size(cells)) cells[count++] = engine::ParseInteger<int32_t>(cell).value_or(0);
        });
        if (count < (first ? 2 : 4))
            throw std::out_of_range("the line \"" + std::string(line) + "\" is too short");
        if (std::exchange(first, false)) {
            sheet.rows = cells[0];
            sheet.columns = cells[1];
            return;
        }
        if (cells[0] < 0 || cells[1] < 0 || cells[0] >= rows || cells[1] >= columns)
            throw std::out_of_range("the line \"" + std::string(line) +
                                    "\" refers to an image that the code book doesn't have");
        (*index)[static_cast<size_t>(cells[1] + columns * cells[0])] = {cells[2], cells[3]};
    });
    sheet.index = index;
    return sheet;
}

const CodeBook::HashIdx* CodeBook::FindIndex(int32_t colIdx, int32_t rowIdx, const Index& index) const {
    const int64_t at = colIdx + int64_t{rowIdx} * codebookdata.cols * codebookdata.colsLarge;
    if (at < 0 || at >= static_cast<int64_t>(index.size())) return nullptr;
    const HashIdx& found = index[static_cast<size_t>(at)];
    return found.rowIdx >= 0 && found.colIdx >= 0 ? &found : nullptr;
}

CodeBook::HashIdx CodeBook::GetIndex(int32_t colIdx, int32_t rowIdx, const Index& index) const {
    if (const HashIdx* found = FindIndex(colIdx, rowIdx, index)) return *found;
    engine::LogError("The sprite sheet has no image at row {0}", rowIdx);
    engine::LogError("The missing image is in column {0}", colIdx);
    throw std::out_of_range(engine::Format("There is no image at row {0}, column {1}", rowIdx, colIdx));
}

TURNFLAG CodeBook::CacTurnFlag(float sin, float cos, float dot, const engine::Vector3& cro, float) const {
    if (bookID == bookIDDefault) {
        if (cos < 0 && std::abs(sin) < Sin45) return TURNFLAG::TURNAROUND;
        if (sin < -Sin45) return TURNFLAG::TURNRIGHT;
        return sin > Sin45 ? TURNFLAG::TURNLEFT : TURNFLAG::STAY;
    }
    if (bookID != bookIDConcert || std::isnan(dot) || dot <= Cos202) return TURNFLAG::Up;
    const bool left = cro.y > 0;
    if (dot >= Cos337) return TURNFLAG::Down;
    if (dot < Cos247) return left ? TURNFLAG::LeftUp : TURNFLAG::RightUp;
    if (dot < Cos292) return left ? TURNFLAG::Left : TURNFLAG::Right;
    return left ? TURNFLAG::LeftDown : TURNFLAG::RightDown;
}

void CodeBook::getAction(int32_t stateS, int32_t stateT, int32_t& actioni, int32_t& camerai,
                         TURNFLAG f) const {
    if (bookID == bookIDConcert) {
        actioni = stateT;
        camerai = static_cast<int32_t>(f) - codebookdata.camerashift;
    } else if (bookID == bookIDDefault) {
        const int32_t turn = f == TURNFLAG::TURNLEFT     ? 7
                             : f == TURNFLAG::TURNRIGHT  ? 5
                             : f == TURNFLAG::TURNAROUND ? 6
                                                         : 4;
        camerai = stateS;
        actioni = stateT <= 3 ? (stateS - stateT + turn) % 4 : stateT;
    }
}

float CodeBook::ConcertProgress(int32_t progi, int32_t state, bool several) const {
    const auto& frames = several ? codebookdata.animatorPoint1 : codebookdata.animatorPoint0;
    const auto& reached = several ? codebookdata.progress1 : codebookdata.progress0;
    const auto at = static_cast<size_t>(state) * 3;
    if (std::min(frames.size(), reached.size()) < at + 3) {
        if (!std::exchange(m_loggedMissingState, true))
            engine::LogError("The code book has no movement for the state {0}", state);
        return 1;
    }
    const int32_t* f = &frames[at];
    const float* p = &reached[at];
    if (progi <= f[0]) return Interpolate(progi, 0, f[0], 0, p[0]);
    if (progi <= f[1]) return Interpolate(progi, f[0], f[1], p[0], p[1]);
    return Interpolate(progi, f[1], f[2], p[1], p[2]);
}

float CodeBook::PoseAnimator(int32_t progi, int32_t state, int32_t, int32_t stack, int32_t stacki) const {
    if (progi < 0 || (bookID != bookIDConcert && bookID != bookIDDefault)) return 0;
    float reached = 0;
    if (bookID == bookIDDefault)
        reached = DefaultProgress(progi, state);
    else if (state >= 0)
        reached = ConcertProgress(progi, state, stack >= 1);
    return (static_cast<float>(stacki) + reached) / static_cast<float>(stack + 1);
}

int32_t CodeBook::GetStackActionPtr(int32_t action) const {
    const auto& pointers = codebookdata.stackAtionPtr;
    const bool known = action >= 0 && static_cast<size_t>(action) < pointers.size();
    return bookID == bookIDConcert && known ? pointers[static_cast<size_t>(action)] : 0;
}

void CodeBook::SetTargetPos(int32_t action, animatorStatus&, PositionInfo& pos) const {
    if (bookID != bookIDDefault) return;
    switch (action) {
        case 0:
            pos.targetPos.z = pos.currPos.z - 2;
            break;
        case 1:
            pos.targetPos.x = pos.currPos.x + 2;
            break;
        case 2:
            pos.targetPos.z = pos.currPos.z + 2;
            break;
        case 3:
            pos.targetPos.x = pos.currPos.x - 2;
            break;
        default:
            break;
    }
}

float CodeBook::GetCosValueByViewDis(float deg, float dis) const {
    const float near = viewDistance > 0 ? engine::Clamp01(1 - dis / viewDistance) : 0;
    return std::cos(((270 - deg) * near + deg) * engine::DegreesToRadians);
}

}  // namespace CodeBook
