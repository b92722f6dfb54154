#pragma once

#include "client/facade/tools/BorderWarp.h"
#include "engine/media/VideoPlayer.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"

// Components for scenes in which developers prepare and inspect content. They write their files to the folder
// "Tools" in the client's persistent data.

inline namespace OwnSymbols {

/// Tests WarpBorders(): resizes an image, and converts the result back to the original size. Writes the
/// original to the file "source", the resized image to "testpng" and the restored one to "testpng2".
class ProcessPic : public engine::Component {
public:
    engine::Asset<engine::Texture> sourceTex;
    /// `w2`, `h2`: the new size. `x0`, `y0`: size of the middle, which keeps its scale. All in pixels.
    int32_t w2 = 1920, h2 = 1080, x0 = 1280, y0 = 720;

    void Save1();
    static bool SaveTextureToPNG(const engine::Asset<engine::Texture>& tex, const std::string& path,
                                 const std::string& pngName);
    /// Returns the image as a texture with readable pixels. Shipped textures exist only on the graphics card.
    static engine::Asset<engine::Texture> DeCompress(const engine::Asset<engine::Texture>& source);

    void OnStarted() override {
        if (sourceTex) Save1();
    }

    BOOST_DESCRIBE_CLASS(ProcessPic, (engine::Component), (sourceTex, w2, h2, x0, y0, Save1), (), ())
};

/// Writes each frame of the VideoPlayer on its object to a PNG file, from `startFrameIdx` on. Draws the
/// frames with the material `mt`.
class ProcessVideo : public engine::Component {
public:
    /// Folder for the written files. If it's empty, they go to the folder "畸变帧" (distorted frames) in
    /// "Tools".
    std::string ExportPNGPath;
    engine::Asset<engine::Material> mt;
    /// `w2`, `h2`: size of the written images. `x0`, `y0`: size of the middle that keeps its scale, only used
    /// by Save1(). All in pixels.
    int32_t w2 = 2048, h2 = 1024, x0 = 1600, y0 = 900;
    /// Number of the first frame to write.
    int32_t startFrameIdx = 0;
    /// Film that the video player `vp` opens at the start. If it's empty, another component has to open one.
    std::string film;
    engine::Ref<engine::VideoPlayer> vp;
    /// Number of frames written so far.
    int32_t framesValue = 0;

    void OnNewFrame(int frameIdx);
    /// Draws a video frame with the material `mt`, and writes the result to a file.
    void SaveGradient(const engine::Asset<engine::Texture>& source, int frameIdx) const;
    /// Resizes a video frame to `w2` x `h2` pixels, and writes the result to a file. Only the borders of the
    /// image are stretched or squeezed.
    void Save1(const engine::Asset<engine::Texture>& sourceTex, int frameIdx) const;
    static bool SaveRenderTextureToPNG(const engine::Asset<engine::RenderTexture>& rt,
                                       const std::string& path, const std::string& pngName);
    static bool SaveTextureToPNG(const engine::Asset<engine::Texture>& tex, const std::string& path,
                                 const std::string& pngName);
    static engine::Asset<engine::Texture> DeCompress(const engine::Asset<engine::Texture>& source) {
        return ProcessPic::DeCompress(source);
    }

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(ProcessVideo, (engine::Component),
                         (ExportPNGPath, mt, w2, h2, x0, y0, startFrameIdx, film), (), ())

private:
    void Save(const engine::Texture& picture, int frameIdx) const;
};

/// A free camera. W, S, A, D and the up and down arrows move it along the world's axes. The mouse turns it
/// while the right button is held.
class MovingCameraTargetAudience : public engine::Component {
public:
    engine::Ref<engine::SceneObject> movingCamera_go;
    /// Rotation of the camera around the x axis and the y axis, in degrees.
    float rx = 0, ry = 0;

    engine::Maybe<engine::Camera> movingCamera() const {
        return movingCamera_go ? movingCamera_go->GetComponent<engine::Camera>() : nullptr;
    }

    /// Reads the camera's rotation into `rx` and `ry`, so that the mouse turns the camera from there.
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(MovingCameraTargetAudience, (engine::Component), (movingCamera_go), (), ())
};

/// Creates a mesh of points from a catalogue of stars, and shows it with the renderer on its object. Appends
/// the number of stars to the file "testdladla.txt".
class RenderHIPStars : public engine::Component {
public:
    engine::Asset<engine::Mesh> mesh;
    int32_t numPoints = 0;

    /// Creates a mesh with a point for each star in the shipped catalogue. Throws an InvalidArgumentError if
    /// a line of the catalogue can't be read.
    void CreateMesh();
    /// Creates a mesh with a thousand grey points, to try out a material.
    void CreateMesh0();
    /// Returns the colour for a star with this apparent magnitude and this colour index B-V.
    static engine::Colour GetStarColor(float magnitude, float colourIndex);
    /// Rotates a point around the x axis by `angle` degrees.
    static engine::Vector3 Planet2Observer(float x, float y, float z, float angle);

    void OnStarted() override { CreateMesh(); }

    BOOST_DESCRIBE_CLASS(RenderHIPStars, (engine::Component), (CreateMesh0), (), ())
};

}  // namespace OwnSymbols
