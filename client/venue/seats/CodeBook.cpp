#include "client/venue/seats/CodeBook.h"

#include <algorithm>
#include <array>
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
/// Cosines of 202.5, 247.5, 292.5 and 337.5 degrees: the limits between the directions of the concert code
/// book.
constexpr float Cos202 = -0.9238795f, Cos247 = -0.38268358f, Cos292 = 0.3826836f, Cos337 = 0.92387956f;

std::string ResourceText(const std::string& path) {
    const auto file = engine::Resources::Load<engine::TextFile>(path);
    if (!file) throw std::runtime_error("The text " + path + " is missing");
    return std::string(file->Text());
}

/// For the default code book: returns how much of a step a person has covered at a frame of the animation
/// cycle, from 0 to 1. In the first frames, the person doesn't move yet. `action`: direction of the step, see
/// SetTargetPos().
float DefaultProgress(int32_t frame, int32_t action) {
    const auto current = static_cast<float>(frame);
    switch (action) {
        case 0:
            if (frame < 6) return 0;
            if (frame > 72) return 1;
            return (current - 5) / 68;
        case 2:
            if (frame < 26) return 0;
            if (frame > 75) return 1;
            return (current - 25) / 50;
        case 1:
        case 3:
            if (frame < 13) return 0;
            // This is 1 at frame 79, the last one of the cycle.
            return (current - 12) / 67;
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

/// Returns the direction from which a person is seen, for the default code book. `sin` and `cos`: sine and
/// cosine of the horizontal direction from the camera to the person.
TURNFLAG DefaultTurnFlag(float sin, float cos) {
    if (cos < 0 && std::abs(sin) < Sin45) return TURNFLAG::TURNAROUND;
    if (sin < -Sin45) return TURNFLAG::TURNRIGHT;
    if (sin > Sin45) return TURNFLAG::TURNLEFT;
    return TURNFLAG::STAY;
}

/// Returns the direction from which a person is seen, for the concert code book. `dot`: cosine of the angle
/// between the direction from the player to the seat, and the direction in which the seat faces. It's -1 if
/// the person faces the player, and 1 if the player is behind them. `isLeft`: chooses between the directions
/// on the left and on the right.
TURNFLAG ConcertTurnFlag(float dot, bool isLeft) {
    // Each direction covers 45 degrees.
    if (std::isnan(dot) || dot <= Cos202) return TURNFLAG::Up;
    if (dot >= Cos337) return TURNFLAG::Down;
    if (dot < Cos247) return isLeft ? TURNFLAG::LeftUp : TURNFLAG::RightUp;
    if (dot < Cos292) return isLeft ? TURNFLAG::Left : TURNFLAG::Right;
    return isLeft ? TURNFLAG::LeftDown : TURNFLAG::RightDown;
}

/// The first four actions of the default code book are steps in the four directions, and form a circle.
/// Returns by how many places to move on in that circle for a person who is seen from `direction`.
int32_t ActionShift(TURNFLAG direction) {
    // Add a full circle to each result, so that the sum in getAction() isn't negative.
    constexpr int32_t FullCircle = 4;
    switch (direction) {
        case TURNFLAG::TURNLEFT:
            return FullCircle + 3;
        case TURNFLAG::TURNRIGHT:
            return FullCircle + 1;
        case TURNFLAG::TURNAROUND:
            return FullCircle + 2;
        default:
            return FullCircle;
    }
}

/// Reads a line of the index of a compressed sprite sheet: up to four numbers, separated by commas. Texts
/// that aren't numbers count as 0. Throws an exception if there are fewer than `minCount`.
std::array<int32_t, 4> ReadIndexLine(std::string_view line, size_t minCount) {
    std::array<int32_t, 4> numbers{};
    size_t count = 0;
    ForEachPart(line, ',', [&](std::string_view number) {
        if (count < numbers.size()) numbers[count] = engine::ParseInteger<int32_t>(number).value_or(0);
        ++count;
    });
    if (count < minCount) throw std::out_of_range("the line \"" + std::string(line) + "\" is too short");
    return numbers;
}

}  // namespace

CodeBook& CodeBook::instance() {
    static CodeBook book(ResourceText("params/codebookDefault"));
    return book;
}

CodeBook::CodeBook(const std::string& json) { SetDataFromString(json); }

void CodeBook::SetDataFromString(const std::string& json) {
    auto data = engine::FromJson<CodeBookData>(engine::JsonData::Parse(json));
    // These names decide about the ID, whatever ID the text contains.
    if (data.codebookname == bookNameConcert) data.bookID = bookIDConcert;
    if (data.codebookname == bookNameDefault) data.bookID = bookIDDefault;
    codebookdata = std::move(data);
}

/// In spite of its name, also switches the other functions to the current kind of code book.
CodeHeader CodeBook::getHeader() {
    const CodeBookData& data = codebookdata;
    bookID = data.bookID;
    if (bookID != bookIDConcert) return {};
    return {.rows = data.rows,
            .cols = data.cols,
            .defaultRow = data.defaultRow,
            .defaultCol = data.defaultCol,
            .rowsLarge = data.rowsLarge,
            .colsLarge = data.colsLarge};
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

/// Reads the index of a compressed sprite sheet. Its first line contains the rows and columns of that sheet.
/// Each other line tells where a picture is stored: row and column in the full sheet, then row and column in
/// the compressed one.
CodeBook::Sheet CodeBook::ReadSheet(const std::string& imgPath) {
    const CodeHeader header = getHeader();
    const int64_t columns = int64_t{header.cols} * header.colsLarge;
    const int64_t rows = int64_t{header.rows} * header.rowsLarge;
    constexpr int64_t MostCells = 1 << 20;
    if (columns < 0 || rows < 0 || columns > MostCells || rows > MostCells || columns * rows > MostCells)
        throw std::out_of_range("the code book has too many images");
    const auto index = std::make_shared<Index>(static_cast<size_t>(columns * rows));

    const std::string text = ResourceText(imgPath);
    std::string_view lines = engine::Trim(text);
    const auto sheetSize = ReadIndexLine(TakePart(lines, '\n'), /*minCount=*/2);
    while (!lines.empty()) {
        const std::string_view line = TakePart(lines, '\n');
        const auto [row, column, sheetRow, sheetColumn] = ReadIndexLine(line, /*minCount=*/4);
        const bool isKnownImage = row >= 0 && column >= 0 && row < rows && column < columns;
        if (!isKnownImage)
            throw std::out_of_range("the line \"" + std::string(line) +
                                    "\" refers to an image that the code book doesn't have");
        (*index)[static_cast<size_t>(column + columns * row)] = {.rowIdx = sheetRow, .colIdx = sheetColumn};
    }
    return {.rows = sheetSize[0], .columns = sheetSize[1], .index = index};
}

const CodeBook::HashIdx* CodeBook::FindIndex(int32_t colIdx, int32_t rowIdx, const Index& index) const {
    // `index` has an entry for each picture of the full sheet, row by row.
    const int64_t columns = int64_t{codebookdata.cols} * codebookdata.colsLarge;
    const int64_t picture = colIdx + rowIdx * columns;
    if (picture < 0 || picture >= static_cast<int64_t>(index.size())) return nullptr;

    const HashIdx& cell = index[static_cast<size_t>(picture)];
    const bool isInSheet = cell.rowIdx >= 0 && cell.colIdx >= 0;
    return isInSheet ? &cell : nullptr;
}

CodeBook::HashIdx CodeBook::GetIndex(int32_t colIdx, int32_t rowIdx, const Index& index) const {
    if (const HashIdx* found = FindIndex(colIdx, rowIdx, index)) return *found;
    engine::LogError("The sprite sheet has no image at row {0}", rowIdx);
    engine::LogError("The missing image is in column {0}", colIdx);
    throw std::out_of_range(engine::Format("There is no image at row {0}, column {1}", rowIdx, colIdx));
}

TURNFLAG CodeBook::CacTurnFlag(float sin, float cos, float dot, const engine::Vector3& cross, float) const {
    if (bookID == bookIDDefault) return DefaultTurnFlag(sin, cos);
    if (bookID == bookIDConcert) return ConcertTurnFlag(dot, /*isLeft=*/cross.y > 0);
    return TURNFLAG::Up;
}

void CodeBook::getAction(int32_t status, int32_t state, int32_t& column, int32_t& row,
                         TURNFLAG direction) const {
    if (bookID == bookIDConcert) {
        // Each block has a column for each state, and a row for each direction. `camerashift` is the TURNFLAG
        // of row 0.
        column = state;
        row = static_cast<int32_t>(direction) - codebookdata.camerashift;
    } else if (bookID == bookIDDefault) {
        row = status;
        // The first four columns show steps in the four directions. Which of them fits depends on the
        // direction from which the person is seen: ActionShift() moves on from one to another. The other
        // columns fit all directions.
        constexpr int32_t Steps = 4;
        const bool dependsOnDirection = state < Steps;
        column = dependsOnDirection ? (status - state + ActionShift(direction)) % Steps : state;
    }
}

/// For the concert code book: returns how much of their way a walking person has covered in the current cycle
/// of the animation, from 0 to 1. Returns 1 if the code book has no keyframes for the state.
float CodeBook::ConcertProgress(int32_t frame, int32_t state, bool hasSeveralCycles) const {
    // Walks of several cycles have their own keyframes.
    const auto& allFrames = hasSeveralCycles ? codebookdata.animatorPoint1 : codebookdata.animatorPoint0;
    const auto& allProgress = hasSeveralCycles ? codebookdata.progress1 : codebookdata.progress0;

    // Each state has three keyframes.
    const auto firstKey = static_cast<size_t>(state) * 3;
    const bool hasKeys = std::min(allFrames.size(), allProgress.size()) >= firstKey + 3;
    if (!hasKeys) {
        if (!m_loggedMissingState) {
            m_loggedMissingState = true;
            engine::LogError("The code book has no movement for the state {0}", state);
        }
        return 1;
    }

    const int32_t* keys = &allFrames[firstKey];
    const float* progress = &allProgress[firstKey];
    if (frame <= keys[0]) return Interpolate(frame, 0, keys[0], 0, progress[0]);
    if (frame <= keys[1]) return Interpolate(frame, keys[0], keys[1], progress[0], progress[1]);
    return Interpolate(frame, keys[1], keys[2], progress[1], progress[2]);
}

/// Doesn't pose anything, in spite of its name: only calculates how far a person has walked.
float CodeBook::PoseAnimator(int32_t frame, int32_t action, int32_t /*cycleLength*/, int32_t repetitions,
                             int32_t finishedCycles) const {
    const bool hasStarted = frame >= 0;
    if (!hasStarted) return 0;

    float progressInCycle = 0;
    switch (bookID) {
        case bookIDDefault:
            progressInCycle = DefaultProgress(frame, action);
            break;
        case bookIDConcert:
            // In the concert code book, a person's action is their HumanState.
            if (action >= 0)
                progressInCycle = ConcertProgress(frame, action, /*hasSeveralCycles=*/repetitions >= 1);
            break;
        default:
            return 0;
    }
    return (static_cast<float>(finishedCycles) + progressInCycle) / static_cast<float>(repetitions + 1);
}

/// Returns where the repeated part of a walk cycle begins.
int32_t CodeBook::GetStackActionPtr(int32_t action) const {
    const auto& firstFrames = codebookdata.stackAtionPtr;
    const bool isKnownAction = action >= 0 && static_cast<size_t>(action) < firstFrames.size();
    if (bookID != bookIDConcert || !isKnownAction) return 0;
    return firstFrames[static_cast<size_t>(action)];
}

void CodeBook::SetTargetPos(int32_t action, animatorStatus& /*status*/, PositionInfo& pose) const {
    if (bookID != bookIDDefault) return;
    // The first four actions are steps in the four directions.
    constexpr float StepInMetres = 2;
    switch (action) {
        case 0:
            pose.targetPos.z = pose.currPos.z - StepInMetres;
            break;
        case 1:
            pose.targetPos.x = pose.currPos.x + StepInMetres;
            break;
        case 2:
            pose.targetPos.z = pose.currPos.z + StepInMetres;
            break;
        case 3:
            pose.targetPos.x = pose.currPos.x - StepInMetres;
            break;
        default:
            break;
    }
}

float CodeBook::GetCosValueByViewDis(float degrees, float distance) const {
    // 1 at the viewer, 0 at `viewDistance` and beyond.
    const float closeness = viewDistance > 0 ? engine::Clamp01(1 - distance / viewDistance) : 0;
    const float angle = (270 - degrees) * closeness + degrees;
    return std::cos(angle * engine::DegreesToRadians);
}

}  // namespace CodeBook
