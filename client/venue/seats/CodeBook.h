#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/venue/seats/Seats.h"

namespace CodeBook {

/// Direction from which a person in a crowd is seen. A code book describes the sprite sheets for crowds. The
/// default code book uses only the first four values, the concert code book only the others.
enum class TURNFLAG : int32_t {
    TURNLEFT = 0,
    TURNRIGHT,
    TURNAROUND,
    STAY,
    Up,
    LeftUp,
    Left,
    LeftDown,
    Down,
    RightDown,
    Right,
    RightUp,
};

/// Whether the player looks up, straight ahead or down at a group of people.
BOOST_DEFINE_ENUM_CLASS(OrientationAngle, LookUp, Horizontal, LookDown)

/// Data of a CodeBook, as stored in its file.
struct CodeBookData {
    std::string codebookname;
    int32_t bookID = 0;
    /// Rows and columns in a block of the sprite sheet. A block has a row for each direction from which
    /// people can be seen, and a column for each action.
    int32_t rows = 8, cols = 4;
    int32_t defaultCol = 0, defaultRow = 0;
    /// Rows and columns of blocks in the sprite sheet, which has a block for each frame of the animation
    /// cycle.
    int32_t rowsLarge = 5, colsLarge = 16;
    /// Number to subtract from a TURNFLAG to get the row for that direction in each block of the sprite
    /// sheet.
    int32_t camerashift = 4;
    /// For each action, the frame at which the walk cycle begins when it's repeated.
    std::vector<int32_t> stackAtionPtr;
    /// For each HumanState, three keyframes of the walk. `animatorPoint0`: their frame numbers. `progress0`:
    /// the part of the way that is covered at these frames, from 0 to 1. Both apply to walks of a single
    /// cycle. For longer walks, `animatorPoint1` and `progress1` apply to each cycle.
    std::vector<int32_t> animatorPoint0, animatorPoint1;
    std::vector<float> progress0, progress1;
};
BOOST_DESCRIBE_STRUCT(CodeBookData, (),
                      (codebookname, bookID, rows, cols, defaultCol, defaultRow, rowsLarge, colsLarge,
                       camerashift, stackAtionPtr, animatorPoint0, animatorPoint1, progress0, progress1))

struct CodeHeader {
    int32_t rows = 0, cols = 0, defaultRow = 0, defaultCol = 0, rowsLarge = 0, colsLarge = 0;
};

/// Describes the layout of the sprite sheets for crowds. Finds the cell that shows a person's action from the
/// right direction. Main thread only.
class CodeBook {
public:
    static constexpr auto bookNameConcert = "bookName_concert";
    static constexpr auto bookNameDefault = "bookName_default";
    static constexpr int32_t bookIDDefault = 0, bookIDConcert = 1;

    /// Row and column of a picture in a compressed sprite sheet, which contains equal pictures only once.
    /// Negative if the sheet doesn't contain the picture.
    struct HashIdx {
        int32_t rowIdx = -1, colIdx = -1;
    };
    using Index = std::vector<HashIdx>;

    /// Returns the shared code book. The first call loads it from the resource "params/codebookDefault", and
    /// throws if that is missing or invalid.
    static CodeBook& instance();
    /// Creates a code book from JSON. Throws a JsonError if the text is invalid.
    explicit CodeBook(const std::string& json);

    /// Replaces the data. If the text is invalid, throws a JsonError and keeps the old data.
    void SetDataFromString(const std::string& json);
    /// Returns the layout of the sprite sheets, or only zeros if this isn't the concert code book. Call this
    /// after each SetDataFromString(), even if you don't need the layout: it also switches the other
    /// functions to the new kind of code book.
    CodeHeader getHeader();

    /// Returns the index of a compressed sprite sheet: the table of where each picture is stored. `imgPath`
    /// is the path of the resource with the index. Sets `rowsCount` and `colsCount` to the sheet's size in
    /// cells. Loads each index only once. If the index is invalid, logs an error and throws.
    std::shared_ptr<const Index> AddCompressedImg(const std::string& imgPath, int32_t& rowsCount,
                                                  int32_t& colsCount);
    /// Returns where a picture is stored in the compressed sheet, or null if `index` doesn't contain the
    /// picture. `colIdx` and `rowIdx`: the picture's column and row in the full sheet.
    const HashIdx* FindIndex(int32_t colIdx, int32_t rowIdx, const Index& index) const;
    /// Does the same as FindIndex(), but logs an error and throws if the index doesn't contain the picture.
    HashIdx GetIndex(int32_t colIdx, int32_t rowIdx, const Index& index) const;

    /// Returns the direction from which a person is seen. `sin` and `cos`: sine and cosine of the horizontal
    /// direction from the camera to the person. `dot` and `cross`: dot and cross product of two directions:
    /// from the player to the person's seat, and the seat's `dirToCenter`. `distance` has no effect.
    TURNFLAG CacTurnFlag(float sin, float cos, float dot, const engine::Vector3& cross,
                         float distance = 0) const;
    /// Finds the picture of a person in the sprite sheet, which has a block for each frame: sets `column` and
    /// `row` to the picture's position in each block. The column is also the person's action. `status`: their
    /// animatorStatus::status. `state`: their HumanState. `direction`: the direction from which they are
    /// seen.
    void getAction(int32_t status, int32_t state, int32_t& column, int32_t& row, TURNFLAG direction) const;

    /// Returns how much of their way a walking person has covered, from 0 to 1. The walk cycle is played
    /// once, and then repeated `repetitions` times. `finishedCycles`: how many cycles have ended. `frame`:
    /// the frame in the current cycle. `cycleLength` has no effect.
    float PoseAnimator(int32_t frame, int32_t action, int32_t cycleLength, int32_t repetitions,
                       int32_t finishedCycles) const;
    /// Returns the frame at which the walk cycle begins when it's repeated. The frames before are only played
    /// the first time.
    int32_t GetStackActionPtr(int32_t action) const;
    /// Sets the target of a step of two metres. `action` is its direction, from 0 to 3. Does nothing unless
    /// the default code book is in use. Only downloaded modules call this.
    void SetTargetPos(int32_t action, animatorStatus& status, PositionInfo& pose) const;

    /// Below this distance in metres, GetCosValueByViewDis() turns an angle towards 270 degrees: the shorter
    /// the distance, the more. Set by RenderQuadsManager::UpdateViewDis().
    float viewDistance = 20;
    /// Returns the cosine of an angle, which is turned first if `distance` is below `viewDistance`. Only
    /// downloaded modules call this.
    float GetCosValueByViewDis(float degrees, float distance) const;

private:
    struct Sheet {
        int32_t rows = 0, columns = 0;
        std::shared_ptr<const Index> index;
    };
    Sheet ReadSheet(const std::string& imgPath);
    float ConcertProgress(int32_t frame, int32_t state, bool hasSeveralCycles) const;

    CodeBookData codebookdata;
    int32_t bookID = bookIDConcert;
    std::map<std::string, Sheet> m_sheets;
    mutable bool m_loggedMissingState = false;
};

}  // namespace CodeBook
