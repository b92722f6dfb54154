#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>

#include <cstdint>

/// Cuts this process's own connections to a server, as a bad network would.
inline void BreakLines(uint16_t port) {
    for (int file = 3; file < 1024; ++file) {
        sockaddr_in peer{};
        socklen_t length = sizeof peer;
        if (getpeername(file, reinterpret_cast<sockaddr*>(&peer), &length) == 0 &&
            ntohs(peer.sin_port) == port)
            shutdown(file, SHUT_RDWR);
    }
}
