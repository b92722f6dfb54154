#pragma once

#include <filesystem>
#include <string>

namespace outside {

/// Makes a content package of a folder, for clients to update from: copies its files to `target` and writes
/// the version list there, last, so that it never names what isn't there yet. Without a version it gets the
/// one after the last, or, when nothing has changed since, writes nothing.
///
/// Files that end in ".bundle", and those that the folder's "catalog.json" lists, become bundles with their
/// checksum in their name: "lamp.glb" is published as "lamp_<32 digits>.bundle", and the catalog follows.
/// Such a file never changes, so clients can go on with a broken download. What older versions need stays in
/// `target`. Files whose name begins with a dot stay out.
void Publish(const std::filesystem::path& source, const std::filesystem::path& target,
             const std::string& version = {});

}  // namespace outside
