#pragma once

#include "client/facade/tools/BorderWarp.h"
#include "engine/media/VideoPlayer.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"

// For scenes with which developers prepare and look at things. What they write lies below the client's
// persistent data, in the folder "Tools".

inline namespace OwnSymbols {

/// Brings a picture into another shape and back, and keeps all three as files: "source", "testpng" and
/// "testpng2".
class ProcessPic : public engine::Component {
public:
    engine::Asset<engine::Texture> sourceTex;
    /// The new size, and that of the middle, which keeps its scale; in pixels.
    int32_t w2 = 1920, h2 = 1080, x0 = 1280, y0 = 720;

    void Save1();
    static bool SaveTextureToPNG(const engine::Asset<engine::Texture>& tex, const std::string& path,
                                 const std::string& pngName);
    /// One whose pixels can be read: shipped pictures live on the graphics card only.
    static engine::Asset<engine::Texture> DeCompress(const engine::Asset<engine::Texture>& source);

    void OnStarted() override {
        if (sourceTex) Save1();
    }

    BOOST_DESCRIBE_CLASS(ProcessPic, (engine::Component), (sourceTex, w2, h2, x0, y0, Save1), (), ())
};

/// Writes the pictures of the film beside it to files, each through a material, and misses none.
class ProcessVideo : public engine::Component {
public:
    /// Empty takes "畸变帧" below the folder for such things.
    std::string ExportPNGPath;
    engine::Asset<engine::Material> mt;
    /// As ProcessPic has them; the middle counts for Save1() alone.
    int32_t w2 = 2048, h2 = 1024, x0 = 1600, y0 = 900;
    /// The first picture that counts.
    int32_t startFrameIdx = 0;
    /// What the player opens; an empty one leaves that to others.
    std::string film;
    engine::Ref<engine::VideoPlayer> vp;
    /// Pictures written.
    int32_t framesValue = 0;

    void OnNewFrame(int frameIdx);
    /// Writes a picture as it looks through the material.
    void SaveGradient(const engine::Asset<engine::Texture>& source, int frameIdx) const;
    /// Writes it with its borders stretched or squeezed.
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

/// Flies: W, S, A, D and the arrows move it along the world's axes, the mouse turns it with its right button
/// held.
class MovingCameraTargetAudience : public engine::Component {
public:
    engine::Ref<engine::SceneObject> movingCamera_go;
    /// Degrees up and around.
    float rx = 0, ry = 0;

    engine::Maybe<engine::Camera> movingCamera() const {
        return movingCamera_go ? movingCamera_go->GetComponent<engine::Camera>() : nullptr;
    }

    /// Goes on from how the camera looks.
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(MovingCameraTargetAudience, (engine::Component), (movingCamera_go), (), ())
};

/// Makes a sky of points from a catalogue of stars, and gives it to the renderer of its object. Adds their
/// number to the file "testdladla.txt".
class RenderHIPStars : public engine::Component {
public:
    engine::Asset<engine::Mesh> mesh;
    int32_t numPoints = 0;

    /// Throws an InvalidArgumentError for a line that can't be read.
    void CreateMesh();
    /// A thousand grey points, to try a material.
    void CreateMesh0();
    /// From its brightness and its colour, as astronomers measure them.
    static engine::Colour GetStarColor(float V, float b_v);
    /// Tilts by so many degrees around the x axis.
    static engine::Vector3 Planet2Observer(float x, float y, float z, float angle);

    void OnStarted() override { CreateMesh(); }

    BOOST_DESCRIBE_CLASS(RenderHIPStars, (engine::Component), (CreateMesh0), (), ())
};

}  // namespace OwnSymbols
