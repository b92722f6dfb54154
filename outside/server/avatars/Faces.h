#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "outside/looks/Controls.h"
#include "outside/server/Json.h"

namespace outside::avatars {

/// Makes faces in the form in which clients take them: for each point of a face how far it is moved, turned
/// and scaled. All stay within what the client's own editor allows.
///
///     {"m_id":1,"m_type":"face","m_name":["chin"],"m_faceNodeDatas":[[{x,y,z},{x,y,z},{x,y,z}]]}
class Faces {
public:
    /// Reads the editor's limits from the client's content.
    explicit Faces(const std::filesystem::path& content);

    /// Always the same one for the same seed.
    Json Make(const std::string& seed) const;
    /// `control` is such as "chin position y" or, for all directions at once, "left_eye scale". `share` goes
    /// from 0, the lower limit, to 1. Throws a JSON exception for a damaged face.
    void Shape(Json& face, const std::string& control, double share) const;

private:
    static void Apply(Json& face, const looks::Control& control, double share);

    std::vector<looks::Control> m_controls;
};

}  // namespace outside::avatars
