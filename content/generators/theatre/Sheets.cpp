#include "content/generators/theatre/Sheets.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

#include "client/venue/pool/Atlas.h"
#include "content/generators/shape/Parallel.h"
#include "content/generators/shape/Surface.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/render/Pixels.h"

namespace content {

namespace {

/// The rings of cameras with which the scene "Spectators" takes pictures of figures, in the order in which
/// the scene lists them. Cameras are beside, below or above the figures. Chairs are only visible in the first
/// two rings.
enum CameraRing { BesideWithChair, BelowWithChair, BelowRing, AboveRing };
/// Indices of the figures in the ring BesideWithChair, for BillboardPool. The sheets of each figure get a
/// folder of their own: "atlas1", "atlas2" and so on.
constexpr int AtlasFigures[] = {1, 6, 7, 8, 12, 14};
/// Number of figures in the ring BelowWithChair, for RenderParticles.
constexpr int TriangleFigureCount = 20;
/// `BesideViews`: number of cameras in the ring BesideWithChair. `FrontView`: in each of the other rings,
/// index of the camera that sees people from the front.
constexpr int BesideViews = 8, FrontView = 3;
/// Field of view of all cameras, in degrees.
constexpr float FieldOfView = 12.555f;

/// A colour with premultiplied alpha.
struct PremultipliedColour {
    float r = 0, g = 0, b = 0, a = 0;

    PremultipliedColour& operator+=(const PremultipliedColour& o) {
        return *this = {r + o.r, g + o.g, b + o.b, a + o.a};
    }
    PremultipliedColour operator*(float s) const { return {r * s, g * s, b * s, a * s}; }
};

/// A picture of a figure. Positions in it are in metres from the figure's foot, to the right and upwards.
class Photo {
public:
    Photo(const std::string& file, Vector3 cameraPosition)
        : m_picture(engine::DecodePicture(engine::files::Read(file))) {
        // The camera looks at the origin, where the figure's foot is.
        const float distance = cameraPosition.Length();
        m_pixelsPerMetre = static_cast<float>(m_picture.width) /
                           (2 * distance * std::tan(FieldOfView / 2 / engine::RadiansToDegrees));
        // The more the camera looks from above or below, the shorter an upright metre looks.
        m_verticalScale = std::hypot(cameraPosition.x, cameraPosition.z) / distance;
    }

    /// Returns the colour at a position, or transparency beside the picture.
    PremultipliedColour ColourAt(Vector2 position) const {
        const auto toPixel = [&](float metres, int size) {
            return static_cast<int>(std::floor(metres * m_pixelsPerMetre + static_cast<float>(size) / 2));
        };
        const int x = toPixel(position.x, m_picture.width),
                  y = toPixel(position.y * m_verticalScale, m_picture.height);
        const bool isOutside = x < 0 || y < 0 || x >= m_picture.width || y >= m_picture.height;
        if (isOutside) return {};
        const std::byte* bytes = &m_picture.pixels[static_cast<size_t>(y * m_picture.width + x) * 4];
        const auto channel = [&](size_t i) { return static_cast<float>(bytes[i]) / 255; };
        return PremultipliedColour{channel(0), channel(1), channel(2), 1} * channel(3);
    }

    /// Returns the edges of the visible part in metres: left, bottom, right, top.
    std::array<float, 4> Edges() const {
        std::array<float, 4> edges{1e9f, 1e9f, -1e9f, -1e9f};
        for (int y = 0; y < m_picture.height; ++y) {
            for (int x = 0; x < m_picture.width; ++x) {
                const std::byte alpha =
                    m_picture.pixels[static_cast<size_t>(y * m_picture.width + x) * 4 + 3];
                const bool isTransparent = alpha == std::byte{};
                if (isTransparent) continue;
                const float right = static_cast<float>(x - m_picture.width / 2) / m_pixelsPerMetre,
                            up = static_cast<float>(y - m_picture.height / 2) / m_pixelsPerMetre /
                                 m_verticalScale;
                edges = {std::min(edges[0], right), std::min(edges[1], up), std::max(edges[2], right),
                         std::max(edges[3], up)};
            }
        }
        return edges;
    }

private:
    /// The first row is at the bottom.
    engine::DecodedPicture m_picture;
    float m_pixelsPerMetre;
    /// The visible height of an upright metre, from 0 to 1.
    float m_verticalScale;
};

/// The pictures of one figure, taken by one camera. Auto3to2 has saved them, with two tables that describe
/// them.
class Album {
public:
    /// `pictures`: folder with the pictures of all figures. `view`: index of the camera in its ring.
    Album(const std::string& pictures, CameraRing ring, int figure, int view) {
        const std::string folder = engine::Format("{0}/{1}/{2}/", pictures, static_cast<int>(ring), figure);
        // "views.txt" has a line for each camera: its index, then its position, then its rotation.
        const std::string line =
            engine::Split(engine::files::Read(folder + "views.txt"), "\n").at(static_cast<size_t>(view));
        const std::vector<std::string> cells = engine::Split(line, ",");
        const auto number = [&](size_t i) {
            return static_cast<float>(engine::ParseFloat(cells.at(i)).value());
        };
        m_cameraPosition = {number(1), number(2), number(3)};
        m_folder = folder + std::to_string(view) + "/";

        // "anims.txt" has a line for each clip, which begins with its name and the number of its first
        // picture.
        for (const std::string& clip :
             engine::Split(engine::Trim(engine::files::Read(folder + "anims.txt")), "\n")) {
            const std::vector<std::string> parts = engine::Split(clip, ",");
            m_firstPictures[parts.at(0)] = static_cast<int>(engine::ParseFloat(parts.at(1)).value());
        }
    }

    Photo Open(const std::string& clip, int frame) const {
        return {m_folder + clip + "_" + std::to_string(m_firstPictures.at(clip) + frame) + ".png",
                m_cameraPosition};
    }
    Vector3 CameraPosition() const { return m_cameraPosition; }

private:
    std::string m_folder;
    Vector3 m_cameraPosition;
    /// For each clip, the number of its first picture.
    std::map<std::string, int> m_firstPictures;
};

/// The clips in the photos.
constexpr auto Sitting = "sit_down_2", Clapping = "clap", Walking = "walk", EmptyChair = "empty_red";

/// A picture that is put together from photos.
class PictureSheet {
public:
    PictureSheet(int width, int height)
        : m_width(width), m_height(height), m_pixels(static_cast<size_t>(width * height)) {}

    /// Draws a part of a photo into a rectangle of the sheet. `left` and `top` count from the sheet's upper
    /// left corner. `positionAt` maps a point of the rectangle to a position in the photo, or to std::nullopt
    /// to leave the point transparent. `u` runs to the right and `v` upwards, from 0 to 1.
    void Paint(const Photo& photo, int left, int top, int width, int height,
               const std::function<std::optional<Vector2>(float u, float v)>& positionAt) {
        // Each pixel is the average of `SamplesPerSide` times `SamplesPerSide` samples.
        constexpr int SamplesPerSide = 4;
        // Returns where a sample is in the rectangle, from 0 to 1.
        const auto samplePosition = [](int pixel, int sample, int size) {
            return (static_cast<float>(pixel) + (static_cast<float>(sample) + 0.5f) / SamplesPerSide) /
                   static_cast<float>(size);
        };
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                PremultipliedColour sum;
                for (int i = 0; i < SamplesPerSide * SamplesPerSide; ++i) {
                    const std::optional<Vector2> position =
                        positionAt(samplePosition(x, i % SamplesPerSide, width),
                                   1 - samplePosition(y, i / SamplesPerSide, height));
                    if (position) sum += photo.ColourAt(*position);
                }
                At(left + x, top + y) = sum * (1.0f / (SamplesPerSide * SamplesPerSide));
            }
        }
    }

    /// Writes the sheet as a PNG file.
    void Save(const std::string& file) {
        std::vector<std::byte> bytes;
        const std::vector<PremultipliedColour> dilated = DilatedPixels();
        // EncodePngPicture() expects the rows from bottom to top.
        for (int y = m_height - 1; y >= 0; --y) {
            for (int x = 0; x < m_width; ++x) {
                // Take the alpha from the sheet itself: beyond the people's edges, only the colours continue.
                const float alpha = At(x, y).a;
                const PremultipliedColour& colour = dilated[static_cast<size_t>(y * m_width + x)];
                // The file's colours aren't premultiplied.
                const float inverseAlpha = colour.a > 0 ? 1 / colour.a : 0;
                // Round the colours to fewer steps. Nobody sees the difference, and the file is only half as
                // large.
                for (const float channel : {colour.r, colour.g, colour.b})
                    bytes.push_back(
                        static_cast<std::byte>(std::min(std::lround(channel * inverseAlpha * 63) * 4, 255l)));
                // Make nearly opaque pixels opaque, and nearly transparent ones transparent.
                bytes.push_back(static_cast<std::byte>(
                    std::lround(std::clamp(alpha * 1.06f - 0.03f, 0.0f, 1.0f) * 51) * 5));
            }
        }
        engine::files::Write(file, engine::EncodePngPicture(m_width, m_height, bytes.data()));
    }

private:
    PremultipliedColour& At(int x, int y) { return m_pixels[static_cast<size_t>(y * m_width + x)]; }

    /// Returns a copy of the pixels in which the people's colours continue two pixels beyond their edges,
    /// because texture filters also read the pixels there.
    std::vector<PremultipliedColour> DilatedPixels() const {
        std::vector<PremultipliedColour> dilated = m_pixels;
        // Each round adds one pixel.
        for (int round = 0; round < 2; ++round) {
            const std::vector<PremultipliedColour> before = dilated;
            for (int y = 1; y + 1 < m_height; ++y) {
                for (int x = 1; x + 1 < m_width; ++x) {
                    const int index = y * m_width + x;
                    const bool hasColour = before[static_cast<size_t>(index)].a > 0;
                    if (hasColour) continue;
                    // The sum has the neighbours' average colour, since Save() divides it by its alpha.
                    for (const int neighbour : {index - 1, index + 1, index - m_width, index + m_width})
                        dilated[static_cast<size_t>(index)] += before[static_cast<size_t>(neighbour)];
                }
            }
        }
        return dilated;
    }

    int m_width, m_height;
    std::vector<PremultipliedColour> m_pixels;
};

/// Returns the edges of a rectangle around the visible parts of all photos, in metres: left, bottom, right,
/// top.
std::array<float, 4> EdgesAround(const std::vector<Photo>& photos) {
    std::array<float, 4> all{1e9f, 1e9f, -1e9f, -1e9f};
    for (const Photo& photo : photos) {
        const std::array<float, 4> edges = photo.Edges();
        all = {std::min(all[0], edges[0]), std::min(all[1], edges[1]), std::max(all[2], edges[2]),
               std::max(all[3], edges[3])};
    }
    return all;
}

/// Layout of the sheets for BillboardPool. `BillboardSize`: width and height of a cell before it is cropped,
/// in pixels. It shows 4.4 m.
constexpr int BillboardSize = 212, BillboardColumns = 4, SittingCells = 9, ClappingCells = 3;
constexpr float BillboardPixelsPerMetre = BillboardSize / 4.4f, BillboardMiddle = BillboardSize / 2.0f;

/// Returns the description of a sheet for BillboardPool. `photos`: the pictures in the sheet's cells.
/// `cameraPosition`: position from which they were taken.
Atlas DescribeBillboardSheet(const std::string& name, const std::vector<Photo>& photos,
                             Vector3 cameraPosition) {
    Atlas atlas;
    atlas.atlas = name;
    atlas.size = BillboardSize;
    atlas.nCol = BillboardColumns;

    // All cells are cropped to `rect`: the person in all photos, with a margin of 2 pixels. Pixels count from
    // the top, but photos measure upwards, so heights are negated.
    const auto toPixel = [](float metresFromMiddle, int margin) {
        return static_cast<int32_t>(
                   std::lround(BillboardMiddle + metresFromMiddle * BillboardPixelsPerMetre)) +
               margin;
    };
    const auto [leftmost, lowest, rightmost, highest] = EdgesAround(photos);
    atlas.rect = {toPixel(leftmost, -2), toPixel(-highest, -2), toPixel(rightmost, 2), toPixel(-lowest, 2)};

    // BillboardPool only needs the direction of the camera, so whole metres are precise enough.
    atlas.position = {static_cast<int32_t>(std::lround(cameraPosition.x)),
                      static_cast<int32_t>(std::lround(cameraPosition.y)),
                      static_cast<int32_t>(std::lround(cameraPosition.z))};
    // For each animation: its name, its first and last cell, what happens at the end (0: it repeats), and its
    // duration in seconds. SeatsPool plays the first four at random, so that neighbours don't move in unison.
    atlas.animations = {{"sit", 0, SittingCells - 1, 0, 6},
                        {"sit_long", 0, SittingCells - 1, 0, 9},
                        {"sit_still", 0, 0, 0, 1},
                        {"sit_short", 0, SittingCells / 2, 0, 5},
                        {"clap", SittingCells, SittingCells + ClappingCells - 1, 0, 0.5f}};
    return atlas;
}

/// Writes a sprite sheet for BillboardPool, and a file that describes the sheet. It shows one person, from
/// one side, who sits and claps. `person`: index in AtlasFigures. `view`: index of the camera.
void WriteBillboardSheet(const std::string& pictures, const std::string& resources, int person, int view) {
    const Album album(pictures, BesideWithChair, AtlasFigures[person], view);
    std::vector<Photo> photos;
    // Use every second picture of the clip for sitting.
    for (int i = 0; i < SittingCells; ++i) photos.push_back(album.Open(Sitting, i * 2));
    for (int i = 0; i < ClappingCells; ++i) photos.push_back(album.Open(Clapping, i));
    const Atlas atlas = DescribeBillboardSheet(engine::Format("spectator{0}_{1}", person + 1, view), photos,
                                               album.CameraPosition());

    const int32_t left = atlas.rect[0], top = atlas.rect[1], width = atlas.rect[2] - left,
                  height = atlas.rect[3] - top;
    // BillboardPool expects cells that are 2 pixels wider and higher than `rect`. It shows a whole cell on a
    // quad as large as `rect`, so `positionAt` spreads `rect` over the whole cell.
    const int cellWidth = width + 2, cellHeight = height + 2,
              rows = (SittingCells + ClappingCells + BillboardColumns - 1) / BillboardColumns;
    const auto positionAt = [&](float u, float v) -> std::optional<Vector2> {
        const float x = static_cast<float>(left) + u * static_cast<float>(width),
                    y = static_cast<float>(top) + (1 - v) * static_cast<float>(height);
        return Vector2{(x - BillboardMiddle) / BillboardPixelsPerMetre,
                       (BillboardMiddle - y) / BillboardPixelsPerMetre};
    };
    PictureSheet sheet(cellWidth * BillboardColumns, cellHeight * rows);
    for (int i = 0; i < SittingCells + ClappingCells; ++i) {
        sheet.Paint(photos[static_cast<size_t>(i)], i % BillboardColumns * cellWidth,
                    i / BillboardColumns * cellHeight, cellWidth, cellHeight, positionAt);
    }

    const std::string folder = engine::Format("{0}/atlas{1}/", resources, person + 1);
    sheet.Save(folder + engine::Format("side{0}.png", view));
    engine::files::Write(folder + engine::Format("about{0}.txt", view), engine::ToJson(atlas).Write());
}

/// The cells in a row of a sheet for RenderQuads. Walking and clapping people alternate between two pictures.
enum QuadCell { WalkCell1, WalkCell2, SitCell, ClapCell1, ClapCell2, EmptyCell, QuadCellCount };

/// Returns the cell that shows people in a frame of an action. `action`: a HumanState, as a number.
QuadCell CellFor(int frame, int action) {
    // People who come walk until the frame `SatDown`. Those who leave walk from `GettingUp` to `Gone`. The
    // frames are those of `animatorPoint0` in "codebookDefault.json", which moves the people.
    constexpr int SatDown = 29, GettingUp = 20, Gone = 63;
    // Number of frames for which each of the two pictures is shown.
    constexpr int WalkFrames = 8, ClapFrames = 6;
    const QuadCell walk = frame / WalkFrames % 2 == 1 ? WalkCell2 : WalkCell1;
    switch (action) {
        case 0:  // they come
            return frame < SatDown ? walk : SitCell;
        case 1:  // they sit
            return SitCell;
        case 2:  // they clap
            return frame / ClapFrames % 2 == 1 ? ClapCell2 : ClapCell1;
        default:  // they leave
            if (frame < GettingUp) return SitCell;
            return frame < Gone ? walk : EmptyCell;
    }
}

/// Returns the index of a sheet for RenderQuads, which tells where the sheet has the picture for each moment.
///
/// RenderQuads looks for pictures in a full sheet: a block for each frame and, in each block, a column for
/// each action. The saved sheet is smaller, since it contains each picture only once. So the index has a line
/// for each cell of the full sheet: its row and column there, then the row and column in the saved sheet.
std::string QuadSheetIndex() {
    // `Rows`: number of rows in each block, and in the saved sheet. `BlocksPerRow`: number of blocks beside
    // each other in the full sheet.
    constexpr int Frames = 80, BlocksPerRow = 16, Actions = 4, Rows = 8;
    // The first line contains the size of the saved sheet.
    std::string index = engine::Format("{0},{1}\n", Rows, static_cast<int>(QuadCellCount));
    for (int frame = 0; frame < Frames; ++frame) {
        for (int row = 0; row < Rows; ++row) {
            for (int action = 0; action < Actions; ++action) {
                const int fullRow = frame / BlocksPerRow * Rows + row,
                          fullColumn = frame % BlocksPerRow * Actions + action;
                index += engine::Format("{0},{1},{2},{3}\n", fullRow, fullColumn, row,
                                        static_cast<int>(CellFor(frame, action)));
            }
        }
    }
    return index;
}

/// Writes a sprite sheet for RenderQuads, with its index. The sheet shows people in all actions of the
/// audience: they come, sit, clap and leave.
///
/// RenderQuads expects the same person in all rows, seen from a different side in each. But people on the
/// stands are only seen from the front, so each row shows a different person instead.
void WriteQuadSheet(const std::string& pictures, const std::string& resources, const std::string& name,
                    CameraRing ring, const std::array<int, 8>& figures) {
    // Size of a person's quad, in metres.
    constexpr float QuadWidth = 1, QuadHeight = 1.8f;
    constexpr int CellWidth = 48, CellHeight = 86;
    PictureSheet sheet(CellWidth * QuadCellCount, CellHeight * static_cast<int>(figures.size()));
    for (size_t row = 0; row < figures.size(); ++row) {
        const Album album(pictures, ring, figures[row], FrontView);
        const auto addCell = [&](QuadCell cell, const char* clip, int frame) {
            sheet.Paint(album.Open(clip, frame), cell * CellWidth, static_cast<int>(row) * CellHeight,
                        CellWidth, CellHeight, [&](float u, float v) -> std::optional<Vector2> {
                            return Vector2{(u - 0.5f) * QuadWidth, v * QuadHeight};
                        });
        };
        addCell(WalkCell1, Walking, 0);
        addCell(WalkCell2, Walking, 1);
        addCell(SitCell, Sitting, 0);
        addCell(ClapCell1, Clapping, 0);
        addCell(ClapCell2, Clapping, 1);
    }
    sheet.Save(resources + "/compress/" + name + ".png");

    engine::files::Write(resources + "/compress/" + name + "_t.txt", QuadSheetIndex());
}

/// Writes the sprite sheets for RenderParticles, which draws each person on a single triangle. This triangle
/// stands on a corner. It shows the lower left half of a cell, whose lower left corner is at the bottom.
void WriteTriangleSheets(const std::string& pictures, const std::string& resources) {
    // `CellsPerSide`: number of cells in each row and column of a quarter. `CellSize`: width of a cell, in
    // pixels. `QuarterSize`: width of a quarter, in pixels.
    constexpr int CellsPerSide = 16, CellSize = 32, QuarterSize = CellsPerSide * CellSize;
    // Dimensions of the triangle that shows a person, in metres. It is too narrow for legs at its lower
    // corner, so the feet are `FeetHeight` above that corner.
    constexpr float TriangleHeight = 1.75f, TriangleHalfWidth = 0.43f, FeetHeight = 0.25f;
    constexpr int Poses = 6;
    std::vector<std::vector<Photo>> people(TriangleFigureCount);
    for (int figure = 0; figure < TriangleFigureCount; ++figure) {
        const Album album(pictures, BelowWithChair, figure, FrontView);
        for (int pose = 0; pose < Poses; ++pose)
            people[static_cast<size_t>(figure)].push_back(album.Open(Sitting, pose));
    }
    const Photo emptyChair = Album(pictures, BelowWithChair, 0, FrontView).Open(EmptyChair, 0);

    // `combined` has four quarters. RenderParticles uses the upper left one, which shows empty chairs, and
    // the lower left one, which shows people. HelloParticle uses `peopleOnly`, which has no other quarters.
    PictureSheet combined(2 * QuarterSize, 2 * QuarterSize), peopleOnly(QuarterSize, QuarterSize);
    for (int i = 0; i < CellsPerSide * CellsPerSide; ++i) {
        const int x = i % CellsPerSide * CellSize, y = i / CellsPerSide * CellSize;
        // To let neighbours look different, begin each row with another figure, change the pose after every
        // 7 cells, and mirror every second series of figures.
        const auto figure = static_cast<size_t>((i + i / CellsPerSide * 5) % TriangleFigureCount);
        const auto pose = static_cast<size_t>(i / 7 % Poses);
        const float mirroring = i / TriangleFigureCount % 2 == 0 ? 1 : -1;
        const auto positionAt = [&](float u, float v) -> std::optional<Vector2> {
            // u + v is 0 at the triangle's lower corner, and 1 along its upper edge.
            const bool isAboveTriangle = u + v > 1.02f;
            if (isAboveTriangle) return std::nullopt;
            return Vector2{TriangleHalfWidth * (u - v) * mirroring, TriangleHeight * (u + v) - FeetHeight};
        };
        const Photo& person = people[figure][pose];
        peopleOnly.Paint(person, x, y, CellSize, CellSize, positionAt);
        combined.Paint(person, x, QuarterSize + y, CellSize, CellSize, positionAt);
        combined.Paint(emptyChair, x, y, CellSize, CellSize, positionAt);
    }
    combined.Save(resources + "/colorSeatSpriteSheet2.png");
    peopleOnly.Save(resources + "/colorSeatSpriteSheet.png");
}

}  // namespace

/// Writes all sprite sheets of distant spectators, with text files that describe the sheets.
void WriteSheets(const std::string& pictures, const std::string& resources) {
    struct QuadSheet {
        const char* name;
        CameraRing ring;
        std::array<int, 8> figures;
    };
    // RenderQuads has three kinds of people, with the numbers 8, 6 and 7. For each kind, it expects a sheet B
    // that shows people from above, and a sheet A for all other directions. Figures with even indices are
    // men, the others women.
    constexpr QuadSheet QuadSheets[] = {{"result8A_compress", BelowRing, {0, 2, 4, 6, 8, 10, 12, 14}},
                                        {"result6A_compress", BelowRing, {1, 3, 5, 7, 9, 11, 13, 15}},
                                        {"result7A_compress", BelowRing, {17, 16, 19, 18, 5, 8, 11, 2}},
                                        {"result8B_compress", AboveRing, {0, 2, 4, 6, 0, 2, 4, 6}},
                                        {"result6B_compress", AboveRing, {1, 3, 5, 7, 1, 3, 5, 7}},
                                        {"result7B_compress", AboveRing, {7, 0, 5, 2, 3, 4, 1, 6}}};

    // Write the sheets on several threads. Both triangle sheets are one job, any other sheet is its own job.
    constexpr int BillboardJobs = static_cast<int>(std::size(AtlasFigures)) * BesideViews;
    constexpr int TriangleJobs = 1, QuadJobs = static_cast<int>(std::size(QuadSheets));
    ParallelFor(BillboardJobs + TriangleJobs + QuadJobs, [&](int job) {
        if (job < BillboardJobs) {
            WriteBillboardSheet(pictures, resources, job / BesideViews, job % BesideViews);
        } else if (job < BillboardJobs + TriangleJobs) {
            WriteTriangleSheets(pictures, resources);
        } else {
            const QuadSheet& sheet = QuadSheets[job - BillboardJobs - TriangleJobs];
            WriteQuadSheet(pictures, resources, sheet.name, sheet.ring, sheet.figures);
        }
    });
}

}  // namespace content
