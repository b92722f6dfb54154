#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/venue/seats/Seats.h"

namespace CodeBook {

/// From where somebody is seen. The first four belong to the default book, the others to the concert book.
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

/// The height from which a group of people is seen.
BOOST_DEFINE_ENUM_CLASS(OrientationAngle, LookUp, Horizontal, LookDown)

/// The parameters of a book, as its file has them.
struct CodeBookData {
    std::string codebookname;
    int32_t bookID = 0;
    /// Of one block of the sheet: the views, and the actions.
    int32_t rows = 8, cols = 4;
    int32_t defaultCol = 0, defaultRow = 0;
    /// Blocks: one for each picture of a cycle.
    int32_t rowsLarge = 5, colsLarge = 16;
    /// Taken from a turn flag to get the view's row.
    int32_t camerashift = 4;
    /// For each action the picture from which a walk repeats.
    std::vector<int32_t> stackAtionPtr;
    /// For each state three pictures, and how far the person has come by then: for one cycle, and for
    /// several.
    std::vector<int32_t> animatorPoint0, animatorPoint1;
    std::vector<float> progress0, progress1;
};
BOOST_DESCRIBE_STRUCT(CodeBookData, (),
                      (codebookname, bookID, rows, cols, defaultCol, defaultRow, rowsLarge, colsLarge,
                       camerashift, stackAtionPtr, animatorPoint0, animatorPoint1, progress0, progress1))

struct CodeHeader {
    int32_t rows = 0, cols = 0, defaultRow = 0, defaultCol = 0, rowsLarge = 0, colsLarge = 0;
};

/// Knows how the sheets with pictures of people are laid out: from what somebody does, and from where that is
/// seen, to the picture that shows it. Main thread only.
class CodeBook {
public:
    static constexpr auto bookNameConcert = "bookName_concert";
    static constexpr auto bookNameDefault = "bookName_default";
    static constexpr int32_t bookIDDefault = 0, bookIDConcert = 1;

    /// Where a picture is really stored; below 0 for one that isn't.
    struct HashIdx {
        int32_t rowIdx = -1, colIdx = -1;
    };
    using Index = std::vector<HashIdx>;

    /// Made on first use, of "params/codebookDefault". Throws when that is missing or damaged.
    static CodeBook& instance();
    /// Of a book's text. Throws a JsonError.
    explicit CodeBook(const std::string& datastring);

    /// Throws a JsonError, and keeps the old data then.
    void SetDataFromString(const std::string& datastring);
    /// Also chooses the book that all other operations follow.
    CodeHeader getHeader();

    /// The index of a compressed sheet, which is read once. Throws for a damaged one, after a log line.
    std::shared_ptr<const Index> AddCompressedImg(const std::string& imgPath, int32_t& rowsCount,
                                                  int32_t& colsCount);
    /// None for a picture that the index doesn't name.
    const HashIdx* FindIndex(int32_t colIdx, int32_t rowIdx, const Index& index) const;
    /// Throws instead, after a log line.
    HashIdx GetIndex(int32_t colIdx, int32_t rowIdx, const Index& index) const;

    /// `sin` and `cos` lead from the camera to the person; `dot` and `cro` tell how the seat is turned to the
    /// player.
    TURNFLAG CacTurnFlag(float sin, float cos, float dot, const engine::Vector3& cro, float dis = 0) const;
    void getAction(int32_t stateS, int32_t stateT, int32_t& actioni, int32_t& camerai, TURNFLAG f) const;

    /// How far a move has come, 0 to 1, that takes `stack` + 1 cycles of which `stacki` are over.
    float PoseAnimator(int32_t progi, int32_t state, int32_t textureLength, int32_t stack,
                       int32_t stacki) const;
    int32_t GetStackActionPtr(int32_t action) const;
    void SetTargetPos(int32_t action, animatorStatus& status, PositionInfo& pos) const;

    /// How far the crowd is seen, as its manager says.
    float viewDistance = 20;
    float GetCosValueByViewDis(float deg, float dis) const;

private:
    struct Sheet {
        int32_t rows = 0, columns = 0;
        std::shared_ptr<const Index> index;
    };
    Sheet ReadSheet(const std::string& imgPath);
    float ConcertProgress(int32_t progi, int32_t state, bool several) const;

    CodeBookData codebookdata;
    int32_t bookID = bookIDConcert;
    std::map<std::string, Sheet> m_sheets;
    mutable bool m_toldOfGap = false;
};

}  // namespace CodeBook
