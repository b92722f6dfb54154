#pragma once

#include <mutex>
#include <string>
#include <string_view>

/// A WebSocket to the local server, over plain TCP: whole messages in both directions.
///
/// One thread may send while another receives. Every failure is an end of the line.
class Line {
public:
    /// `address`: "http://127.0.0.1:8080/path". False when nobody answers.
    bool Connect(const std::string& address);
    ~Line();
    Line() = default;
    Line(const Line&) = delete;
    Line& operator=(const Line&) = delete;

    bool Send(std::string_view text);
    /// Blocks. False at the end of the line.
    bool Receive(std::string& message);
    /// Ends both directions, also under a blocked Receive. From any thread.
    void Close();

private:
    bool SendFrame(int kind, std::string_view bytes);
    bool ReadAll(char* bytes, size_t size);

    std::mutex m_sending;
    int m_socket = -1;
};
