#pragma once

#include <filesystem>
#include <string>

namespace outside {

/// Publishes the folder `source` as a content package from which clients update. Copies its files to
/// `target`, and writes the version list there at the end, so that the list never names missing files. If
/// `version` is empty, the package gets the next version number, or stays as it is if no file has changed.
///
/// Files that end in ".bundle", and files that the folder's "catalog.json" lists, are published as bundles
/// with a checksum in the name: "lamp.glb" becomes "lamp_<32 digits>.bundle", also in the published catalog.
/// A bundle never changes, so clients can continue a broken download. Bundles of older versions stay in
/// `target`, because clients may still need them. Files whose names begin with a dot aren't published.
void Publish(const std::filesystem::path& source, const std::filesystem::path& target,
             const std::string& version = {});

}  // namespace outside
