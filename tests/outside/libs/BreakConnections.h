#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>

#include <cstdint>

/// Breaks all connections from this process to the server on this port, as a bad network would.
inline void BreakConnections(uint16_t port) {
    for (int file = 3; file < 1024; ++file) {
        sockaddr_in peer{};
        socklen_t length = sizeof peer;
        if (getpeername(file, reinterpret_cast<sockaddr*>(&peer), &length) == 0 &&
            ntohs(peer.sin_port) == port)
            shutdown(file, SHUT_RDWR);
    }
}
