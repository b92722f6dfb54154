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
/// the scene lists them.
enum CameraRing { Level, BelowOnChairs, LowRing, HighRing };
/// `AtlasFigures`: indices of the figures that the cameras of the ring Level photograph. `StandFigureCount`:
/// number of figures that the cameras of the ring BelowOnChairs photograph.
constexpr int AtlasFigures[] = {1, 6, 7, 8, 12, 14}, StandFigureCount = 20;
/// `Views`: number of cameras in the ring Level. `Front`: in each of the other rings, index of the camera
/// that sees people from the front.
constexpr int Views = 8, Front = 3;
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
    Photo(const std::string& file, Vector3 camera)
        : m_picture(engine::DecodePicture(engine::files::Read(file))) {
        const float far = camera.Length();
        m_density = static_cast<float>(m_picture.width) /
                    (2 * far * std::tan(FieldOfView / 2 / engine::RadiansToDegrees));
        m_upright = std::hypot(camera.x, camera.z) / far;
    }

    /// Returns the colour at a position, or transparency beside the picture.
    PremultipliedColour ColourAt(Vector2 position) const {
        const auto pixel = [&](float metres, int size) {
            return static_cast<int>(std::floor(metres * m_density + static_cast<float>(size) / 2));
        };
        const int x = pixel(position.x, m_picture.width), y = pixel(position.y * m_upright, m_picture.height);
        const bool isOutside = x < 0 || y < 0 || x >= m_picture.width || y >= m_picture.height;
        if (isOutside) return {};
        const std::byte* bytes = &m_picture.pixels[static_cast<size_t>(y * m_picture.width + x) * 4];
        const auto part = [&](size_t i) { return static_cast<float>(bytes[i]) / 255; };
        return PremultipliedColour{part(0), part(1), part(2), 1} * part(3);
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
                const float u = static_cast<float>(x - m_picture.width / 2) / m_density,
                            v = static_cast<float>(y - m_picture.height / 2) / m_density / m_upright;
                edges = {std::min(edges[0], u), std::min(edges[1], v), std::max(edges[2], u),
                         std::max(edges[3], v)};
            }
        }
        return edges;
    }

private:
    engine::DecodedPicture m_picture;
    /// `m_density`: pixels per metre. `m_upright`: vertical foreshortening, because the camera looks from
    /// above or below: the visible height of an upright metre, from 0 to 1.
    float m_density, m_upright;
};

/// The pictures of one figure, taken by one camera.
class Album {
public:
    Album(const std::string& pictures, CameraRing ring, int figure, int view) {
        const std::string folder = engine::Format("{0}/{1}/{2}/", pictures, static_cast<int>(ring), figure);
        // Each line of the file describes a camera. Its position is in the cells 1 to 3.
        const std::string line =
            engine::Split(engine::files::Read(folder + "views.txt"), "\n").at(static_cast<size_t>(view));
        const std::vector<std::string> cells = engine::Split(line, ",");
        const auto number = [&](size_t i) {
            return static_cast<float>(engine::ParseFloat(cells.at(i)).value());
        };
        m_camera = {number(1), number(2), number(3)};
        m_folder = folder + std::to_string(view) + "/";

        // Each line of this file has a clip's name and the number of its first picture.
        for (const std::string& clip :
             engine::Split(engine::Trim(engine::files::Read(folder + "anims.txt")), "\n")) {
            const std::vector<std::string> parts = engine::Split(clip, ",");
            m_first[parts.at(0)] = static_cast<int>(engine::ParseFloat(parts.at(1)).value());
        }
    }

    Photo Open(const std::string& clip, int frame) const {
        return {m_folder + clip + "_" + std::to_string(m_first.at(clip) + frame) + ".png", m_camera};
    }
    Vector3 Camera() const { return m_camera; }

private:
    std::string m_folder;
    Vector3 m_camera;
    /// For each clip, the number of its first picture.
    std::map<std::string, int> m_first;
};

/// The clips in the photos. Nobody shows an empty chair.
constexpr auto Sitting = "sit_down_2", Clapping = "clap", Walking = "walk", Nobody = "empty_red";

/// A picture that is put together from photos.
class PictureSheet {
public:
    PictureSheet(int width, int height)
        : m_width(width), m_height(height), m_dots(static_cast<size_t>(width * height)) {}

    /// Draws a part of a photo into a rectangle of the sheet. `left` and `top` count from the sheet's upper
    /// left corner. `place` maps a point of the rectangle to a position in the photo, or to std::nullopt to
    /// leave the point transparent. `u` runs to the right and `v` upwards, from 0 to 1.
    void Paint(const Photo& photo, int left, int top, int width, int height,
               const std::function<std::optional<Vector2>(float u, float v)>& place) {
        // Each pixel is the average of `Fine` times `Fine` samples.
        constexpr int Fine = 4;
        // Returns where a sample is in the rectangle, from 0 to 1.
        const auto part = [](int pixel, int sample, int size) {
            return (static_cast<float>(pixel) + (static_cast<float>(sample) + 0.5f) / Fine) /
                   static_cast<float>(size);
        };
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                PremultipliedColour sum;
                for (int i = 0; i < Fine * Fine; ++i) {
                    const std::optional<Vector2> position =
                        place(part(x, i % Fine, width), 1 - part(y, i / Fine, height));
                    if (position) sum += photo.ColourAt(*position);
                }
                At(left + x, top + y) = sum * (1.0f / (Fine * Fine));
            }
        }
    }

    void Save(const std::string& file) {
        std::vector<std::byte> pixels;
        const std::vector<PremultipliedColour> dilated = DilatedPixels();
        for (int y = m_height - 1; y >= 0; --y) {
            for (int x = 0; x < m_width; ++x) {
                const float alpha = At(x, y).a;
                const PremultipliedColour& dot = dilated[static_cast<size_t>(y * m_width + x)];
                // The file's colours aren't premultiplied.
                const float scale = dot.a > 0 ? 1 / dot.a : 0;
                // Round the colours to fewer steps. Nobody sees the difference, and the file is only half as
                // large.
                for (const float part : {dot.r, dot.g, dot.b})
                    pixels.push_back(
                        static_cast<std::byte>(std::min(std::lround(part * scale * 63) * 4, 255l)));
                pixels.push_back(static_cast<std::byte>(
                    std::lround(std::clamp(alpha * 1.06f - 0.03f, 0.0f, 1.0f) * 51) * 5));
            }
        }
        engine::files::Write(file, engine::EncodePngPicture(m_width, m_height, pixels.data()));
    }

private:
    PremultipliedColour& At(int x, int y) { return m_dots[static_cast<size_t>(y * m_width + x)]; }

    /// Returns a copy of the pixels in which the people's colours continue a little beyond their edges,
    /// because texture filters also read the pixels there.
    std::vector<PremultipliedColour> DilatedPixels() const {
        std::vector<PremultipliedColour> dots = m_dots;
        for (int round = 0; round < 2; ++round) {
            const std::vector<PremultipliedColour> before = dots;
            for (int y = 1; y + 1 < m_height; ++y) {
                for (int x = 1; x + 1 < m_width; ++x) {
                    const int at = y * m_width + x;
                    const bool hasColour = before[static_cast<size_t>(at)].a > 0;
                    if (hasColour) continue;
                    for (const int beside : {at - 1, at + 1, at - m_width, at + m_width})
                        dots[static_cast<size_t>(at)] += before[static_cast<size_t>(beside)];
                }
            }
        }
        return dots;
    }

    int m_width, m_height;
    std::vector<PremultipliedColour> m_dots;
};

/// Returns the edges of a rectangle around the visible parts of all photos, in metres: left, bottom, right,
/// top.
std::array<float, 4> EdgesAround(const std::vector<Photo>& photos) {
    std::array<float, 4> all{1e9f, 1e9f, -1e9f, -1e9f};
    for (const Photo& photo : photos) {
        const std::array<float, 4> own = photo.Edges();
        all = {std::min(all[0], own[0]), std::min(all[1], own[1]), std::max(all[2], own[2]),
               std::max(all[3], own[3])};
    }
    return all;
}

/// Writes a sprite sheet for BillboardPool, and a file that describes the sheet. It shows one person, from
/// one side, who sits and claps.
void WriteBillboardSheet(const std::string& pictures, const std::string& resources, int group, int view) {
    // `Size`: width and height of a cell before it is cropped, in pixels. It shows 4.4 m. `Density`: pixels
    // per metre. `Middle`: x and y of the cell's middle, in pixels.
    constexpr int Size = 212;
    constexpr float Density = Size / 4.4f, Middle = Size / 2.0f;
    // `Sits`, `Claps`: numbers of cells for each clip.
    constexpr int Columns = 4, Sits = 9, Claps = 3;
    const Album album(pictures, Level, AtlasFigures[group], view);
    std::vector<Photo> photos;
    for (int i = 0; i < Sits; ++i) photos.push_back(album.Open(Sitting, i * 2));
    for (int i = 0; i < Claps; ++i) photos.push_back(album.Open(Clapping, i));

    // Converts a distance from the cell's middle to pixels from the cell's left or upper edge.
    const auto pixel = [](float metres, int margin) {
        return static_cast<int32_t>(std::lround(Middle + metres * Density)) + margin;
    };
    const auto [leftmost, lowest, rightmost, highest] = EdgesAround(photos);
    Atlas atlas;
    atlas.atlas = engine::Format("spectator{0}_{1}", group + 1, view);
    atlas.size = Size;
    atlas.nCol = Columns;
    // All cells are cropped to this part, which has a margin of 2 pixels around the person.
    atlas.rect = {pixel(leftmost, -2), pixel(-highest, -2), pixel(rightmost, 2), pixel(-lowest, 2)};
    const Vector3 from = album.Camera();
    atlas.position = {static_cast<int32_t>(std::lround(from.x)), static_cast<int32_t>(std::lround(from.y)),
                      static_cast<int32_t>(std::lround(from.z))};
    // For each animation: its name, its first and last cell, what happens at the end (0: it repeats), and its
    // duration in seconds. SeatsPool plays the first four at random, so that neighbours don't move in unison.
    atlas.animations = {{"sit", 0, Sits - 1, 0, 6},
                        {"sit_long", 0, Sits - 1, 0, 9},
                        {"sit_still", 0, 0, 0, 1},
                        {"sit_short", 0, Sits / 2, 0, 5},
                        {"clap", Sits, Sits + Claps - 1, 0, 0.5f}};

    const int32_t left = atlas.rect[0], top = atlas.rect[1], wide = atlas.rect[2] - left,
                  high = atlas.rect[3] - top;
    const int cellWidth = wide + 2, cellHeight = high + 2, rows = (Sits + Claps + Columns - 1) / Columns;
    PictureSheet sheet(cellWidth * Columns, cellHeight * rows);
    for (int i = 0; i < Sits + Claps; ++i) {
        sheet.Paint(photos[static_cast<size_t>(i)], i % Columns * cellWidth, i / Columns * cellHeight,
                    cellWidth, cellHeight, [&](float u, float v) -> std::optional<Vector2> {
                        const float x = static_cast<float>(left) + u * static_cast<float>(wide),
                                    y = static_cast<float>(top) + (1 - v) * static_cast<float>(high);
                        return Vector2{(x - Middle) / Density, (Middle - y) / Density};
                    });
    }
    const std::string folder = engine::Format("{0}/atlas{1}/", resources, group + 1);
    sheet.Save(folder + engine::Format("side{0}.png", view));
    engine::files::Write(folder + engine::Format("about{0}.txt", view), engine::ToJson(atlas).Write());
}

/// The cells in a row of a sheet for RenderQuads.
enum QuadCell { WalkCell, WalkOnCell, SitCell, ClapCell, ClapOnCell, EmptyCell, QuadCells };

/// Returns which cell shows a frame of an action. `action`: column in a block of the sheet that RenderQuads
/// expects.
QuadCell CellFor(int frame, int action) {
    // `Arrived`: frame in which people who come have sat down. `Rises`, `Left`: frames in which people who
    // leave get up and are gone.
    constexpr int Arrived = 29, Rises = 20, Left = 63;
    const QuadCell walk = frame / 8 % 2 == 1 ? WalkOnCell : WalkCell;
    switch (action) {
        case 0:  // they come
            return frame < Arrived ? walk : SitCell;
        case 1:  // they sit
            return SitCell;
        case 2:  // they clap
            return frame / 6 % 2 == 1 ? ClapOnCell : ClapCell;
        default:  // they leave
            if (frame < Rises) return SitCell;
            return frame < Left ? walk : EmptyCell;
    }
}

/// Returns the index of a sheet for RenderQuads.
///
/// RenderQuads expects a full sheet: a block for each frame and, in each block, a column for each action. The
/// saved sheet is smaller, since it contains each picture only once. The index says which of its cells to use
/// for each cell of the full sheet.
std::string QuadSheetIndex() {
    // `Across`: number of blocks beside each other in the full sheet.
    constexpr int Frames = 80, Across = 16, Actions = 4, Rows = 8;
    std::string index = engine::Format("{0},{1}\n", Rows, static_cast<int>(QuadCells));
    for (int frame = 0; frame < Frames; ++frame) {
        for (int view = 0; view < Rows; ++view) {
            for (int action = 0; action < Actions; ++action) {
                const int row = frame / Across * Rows + view, column = frame % Across * Actions + action;
                index += engine::Format("{0},{1},{2},{3}\n", row, column, view,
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
    constexpr float Wide = 1, High = 1.8f;
    constexpr int CellWidth = 48, CellHeight = 86;
    PictureSheet sheet(CellWidth * QuadCells, CellHeight * static_cast<int>(figures.size()));
    for (size_t row = 0; row < figures.size(); ++row) {
        const Album album(pictures, ring, figures[row], Front);
        const auto add = [&](QuadCell cell, const char* clip, int frame) {
            sheet.Paint(album.Open(clip, frame), cell * CellWidth, static_cast<int>(row) * CellHeight,
                        CellWidth, CellHeight, [&](float u, float v) -> std::optional<Vector2> {
                            return Vector2{(u - 0.5f) * Wide, v * High};
                        });
        };
        add(WalkCell, Walking, 0);
        add(WalkOnCell, Walking, 1);
        add(SitCell, Sitting, 0);
        add(ClapCell, Clapping, 0);
        add(ClapOnCell, Clapping, 1);
    }
    sheet.Save(resources + "/compress/" + name + ".png");

    engine::files::Write(resources + "/compress/" + name + "_t.txt", QuadSheetIndex());
}

/// Writes the sprite sheets for RenderParticles, which draws each person on a single triangle. The person is
/// in the lower left half of a cell, with the feet near the cell's lower left corner.
void WriteTriangleSheets(const std::string& pictures, const std::string& resources) {
    // `Cells`: number of cells in each row and column of a quarter. `Side`: width of a cell, in pixels.
    // `Quarter`: width of a quarter, in pixels.
    constexpr int Cells = 16, Side = 32, Quarter = Cells * Side;
    /// Dimensions of the triangle that shows a person, in metres. It is too narrow for legs at its lower
    /// corner, so the feet are `Begin` above that corner.
    constexpr float High = 1.75f, HalfWide = 0.43f, Begin = 0.25f;
    std::vector<std::vector<Photo>> people(StandFigureCount);
    for (int figure = 0; figure < StandFigureCount; ++figure) {
        const Album album(pictures, BelowOnChairs, figure, Front);
        for (int frame = 0; frame < 6; ++frame)
            people[static_cast<size_t>(figure)].push_back(album.Open(Sitting, frame));
    }
    const Photo empty = Album(pictures, BelowOnChairs, 0, Front).Open(Nobody, 0);

    // `both` has four quarters. RenderParticles uses the upper left one, which shows empty chairs, and the
    // lower left one, which shows people. `one` is a single quarter that shows the same people.
    PictureSheet both(2 * Quarter, 2 * Quarter), one(Quarter, Quarter);
    for (int i = 0; i < Cells * Cells; ++i) {
        const int x = i % Cells * Side, y = i / Cells * Side;
        // Begin each row with a different figure, and mirror every second series of figures, so that
        // neighbours look different.
        const auto figure = static_cast<size_t>((i + i / Cells * 5) % StandFigureCount);
        const float side = i / StandFigureCount % 2 == 0 ? 1 : -1;
        const auto place = [&](float u, float v) -> std::optional<Vector2> {
            const bool isOutsideTriangle = u + v > 1.02f;
            if (isOutsideTriangle) return std::nullopt;
            return Vector2{HalfWide * (u - v) * side, High * (u + v) - Begin};
        };
        const Photo& person = people[figure][static_cast<size_t>(i / 7 % 6)];
        one.Paint(person, x, y, Side, Side, place);
        both.Paint(person, x, Quarter + y, Side, Side, place);
        both.Paint(empty, x, y, Side, Side, place);
    }
    both.Save(resources + "/colorSeatSpriteSheet2.png");
    one.Save(resources + "/colorSeatSpriteSheet.png");
}

}  // namespace

void WriteSheets(const std::string& pictures, const std::string& resources) {
    struct QuadSheet {
        const char* name;
        CameraRing ring;
        std::array<int, 8> figures;
    };
    // `figures` contains indices of figures. Men have even indices, women have odd ones.
    constexpr QuadSheet QuadSheets[] = {{"result8A_compress", LowRing, {0, 2, 4, 6, 8, 10, 12, 14}},
                                        {"result6A_compress", LowRing, {1, 3, 5, 7, 9, 11, 13, 15}},
                                        {"result7A_compress", LowRing, {17, 16, 19, 18, 5, 8, 11, 2}},
                                        {"result8B_compress", HighRing, {0, 2, 4, 6, 0, 2, 4, 6}},
                                        {"result6B_compress", HighRing, {1, 3, 5, 7, 1, 3, 5, 7}},
                                        {"result7B_compress", HighRing, {7, 0, 5, 2, 3, 4, 1, 6}}};

    // Write all sheets at the same time: first those for BillboardPool, then both triangle sheets in one
    // step, then the quad sheets.
    constexpr int BillboardSheets = static_cast<int>(std::size(AtlasFigures)) * Views;
    constexpr int TriangleSteps = 1;
    ParallelFor(BillboardSheets + TriangleSteps + static_cast<int>(std::size(QuadSheets)), [&](int i) {
        if (i < BillboardSheets) {
            WriteBillboardSheet(pictures, resources, i / Views, i % Views);
        } else if (i < BillboardSheets + TriangleSteps) {
            WriteTriangleSheets(pictures, resources);
        } else {
            const QuadSheet& sheet = QuadSheets[i - BillboardSheets - TriangleSteps];
            WriteQuadSheet(pictures, resources, sheet.name, sheet.ring, sheet.figures);
        }
    });
}

}  // namespace content
