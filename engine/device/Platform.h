#pragma once

#include <boost/describe/enum.hpp>

namespace engine {

/// The kind of device that this client is for. It determines windows, controls and texts. The setting
/// "profile" selects it.
enum class BuildProfile { Phone, Desktop, Headset };
BOOST_DESCRIBE_ENUM(BuildProfile, Phone, Desktop, Headset)

/// Returns the build profile that the setting "profile" names. Throws an InvalidArgumentError for an unknown
/// name.
BuildProfile GetBuildProfile();

/// The platform on which the client runs, whatever its build profile. It determines the paths and URLs of the
/// client's files.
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
/// Makes the client behave as on another platform, for tests.
void SetHostPlatform(HostPlatform platform);

}  // namespace engine
