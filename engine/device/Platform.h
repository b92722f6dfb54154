#pragma once

#include <boost/describe/enum.hpp>

namespace engine {

/// What the build is made for: it decides on windows, controls and texts. The setting "profile".
enum class BuildProfile { Phone, Desktop, Headset };
BOOST_DESCRIBE_ENUM(BuildProfile, Phone, Desktop, Headset)

/// Throws an InvalidArgumentError when the setting names no profile.
BuildProfile GetBuildProfile();

/// What the client really runs on: it decides how files are addressed. Independent of the profile.
enum class HostPlatform {
    Linux,
    WindowsPlayer,
    WindowsEditor,
    MacPlayer,
    MacEditor,
    IosPlayer,
    AndroidPlayer
};
BOOST_DESCRIBE_ENUM(HostPlatform, Linux, WindowsPlayer, WindowsEditor, MacPlayer, MacEditor, IosPlayer,
                    AndroidPlayer)

HostPlatform GetHostPlatform();
/// For tests of what other platforms would do.
void SetHostPlatform(HostPlatform platform);

}  // namespace engine
