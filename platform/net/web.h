#pragma once

// Pages and files of web servers, over http and https. Both functions wait for the whole answer:
// call them in a thread of their own.

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct WebLimits {
    double seconds = 20;     // 0: as long as the server goes on sending
    long silentSeconds = 20; // of the server, also before it has accepted the connection
    size_t bytes = 1 << 20;
    const std::atomic<bool>* isCancelled = nullptr; // looked at about once a second
};

struct WebAnswer {
    int status = 0;     // 200: all is well
    std::string header; // its lines, and an empty one
    std::string body;
    bool isWhole = false; // the server said where the body ends, and it came that far
};

// "http://server/path?query". A server that names its scheme keeps it. What no address may hold,
// such as blanks, is encoded.
std::string WebAddress(std::string_view server, std::string_view path, std::string_view query = {});

// Every byte but letters, digits and "-._~" as "%" and two digits.
std::string PercentEncode(std::string_view text);

// Follows the server to other addresses. No value: no answer within the limits.
std::optional<WebAnswer> GetWebPage(const std::string& address, const WebLimits& limits = {});

// Sends the text as it is, to port 80 unless the server names another, and gives all that comes
// back, with its header. No value: the text could not be sent.
std::optional<std::string> SendWebText(std::string_view server, std::string_view text,
                                       const WebLimits& limits = {});

// Whether nothing follows on what has come, as its header tells the length.
bool IsWholeWebReply(std::string_view reply);
