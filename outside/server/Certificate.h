#pragma once

#include <string>
#include <vector>

namespace outside {

// Every text here is PEM: a certificate, then its private key.

/// A new authority of our own, trusted by whoever names its certificate.
std::string MakeAuthority();

/// A new certificate for these hosts (names or IP addresses), signed by the authority.
std::string IssueCertificate(const std::string& authority, const std::vector<std::string>& hosts);

/// The text without the private key.
std::string PublicPart(const std::string& certificateAndKey);

/// Random bytes as lower-case hex digits.
std::string RandomKey(size_t bytes);

}  // namespace outside
