#pragma once

#include <string>
#include <vector>

namespace outside {

// The functions below take and return certificates as PEM text: the certificate, then its private key.

/// Creates a certificate authority. Clients trust it only if they are given its certificate.
std::string MakeAuthority();

/// Creates a certificate for `hosts` (names or IP addresses), signed by `authority`.
std::string IssueCertificate(const std::string& authority, const std::vector<std::string>& hosts);

/// Returns the certificate without its private key.
std::string PublicPart(const std::string& certificateAndKey);

/// Returns random bytes as lower-case hexadecimal digits, two for each byte.
std::string RandomKey(size_t byteCount);

}  // namespace outside
