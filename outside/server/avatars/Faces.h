#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "outside/looks/Controls.h"
#include "outside/server/Json.h"

namespace outside::avatars {

/// Creates faces in the client's JSON format, which lists bones of the face. For each bone, it says how far
/// the bone is moved, rotated and scaled. All values stay within the limits of the client's avatar editor.
///
///     {"m_id":1,"m_type":"face","m_name":["chin"],"m_faceNodeDatas":[[{x,y,z},{x,y,z},{x,y,z}]]}
class Faces {
public:
    /// Reads the avatar editor's limits from the client's content.
    explicit Faces(const std::filesystem::path& content);

    /// Returns a random face. The same seed always gives the same face.
    Json RandomFace(const std::string& seed) const;
    /// Sets one property of `face`. `control` is its name, such as "chin position y", or "left_whole_eye
    /// scale" for all axes at once. `share` is the new value: 0 is the lower limit, 1 the upper one. Throws a
    /// JSON exception if `face` is damaged.
    void SetControl(Json& face, const std::string& control, double share) const;

private:
    static void ApplyControl(Json& face, const looks::Control& control, double share);

    std::vector<looks::Control> m_controls;
};

}  // namespace outside::avatars
