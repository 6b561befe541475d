#include "platform/net/web.h"

#include <curl/curl.h>
#include <poll.h>

#include <algorithm>
#include <memory>

#include "platform/basics/text_numbers.h"
#include "platform/system/machine.h"

namespace {

constexpr char plainCharacters[] = "-._~";
constexpr long mostRedirects = 10;

struct EndRequest {
    void operator()(CURL* request) const { curl_easy_cleanup(request); }
};
using Request = std::unique_ptr<CURL, EndRequest>;

bool IsLetterOrDigit(char c) {
    return (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z');
}

void AppendEncoded(std::string& text, char c) {
    constexpr char digits[] = "0123456789ABCDEF";
    const auto value = static_cast<uint8_t>(c);
    text += {'%', digits[value >> 4], digits[value & 15]};
}

int IsStopped(void* limits, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    const std::atomic<bool>* isCancelled = static_cast<const WebLimits*>(limits)->isCancelled;
    return isCancelled != nullptr && *isCancelled ? 1 : 0;
}

Request StartRequest(const std::string& address, const WebLimits& limits) {
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    Request request(started == CURLE_OK ? curl_easy_init() : nullptr);
    if (request) {
        CURL* r = request.get();
        curl_easy_setopt(r, CURLOPT_URL, address.c_str());
        curl_easy_setopt(r, CURLOPT_PROTOCOLS_STR, "http,https");
        curl_easy_setopt(r, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
        curl_easy_setopt(r, CURLOPT_NOSIGNAL, 1L);
        curl_easy_setopt(r, CURLOPT_QUICK_EXIT, 1L); // a stop doesn't wait for a name's look-up
        curl_easy_setopt(r, CURLOPT_TIMEOUT_MS, static_cast<long>(limits.seconds * 1000));
        curl_easy_setopt(r, CURLOPT_CONNECTTIMEOUT, limits.silentSeconds);
        curl_easy_setopt(r, CURLOPT_LOW_SPEED_TIME, limits.silentSeconds);
        curl_easy_setopt(r, CURLOPT_LOW_SPEED_LIMIT, 1L); // bytes a second
        curl_easy_setopt(r, CURLOPT_NOPROGRESS, 0L);
        curl_easy_setopt(r, CURLOPT_XFERINFOFUNCTION, IsStopped);
        curl_easy_setopt(r, CURLOPT_XFERINFODATA, &limits);
    }
    return request;
}

// What the callbacks of a page fill.
struct PageInProgress {
    WebAnswer answer;
    size_t mostBytes;
    bool isChunked = false;
};

size_t TakeBody(const char* bytes, size_t, size_t count, void* page) {
    auto& [answer, mostBytes, isChunked] = *static_cast<PageInProgress*>(page);
    if (count > mostBytes - answer.body.size()) {
        return 0; // ends the transfer
    }
    answer.body.append(bytes, count);
    return count;
}

std::string LowerCase(std::string_view text) {
    std::string lower(text);
    std::ranges::transform(lower, lower.begin(),
                           [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
    return lower;
}

size_t TakeHeaderLine(const char* bytes, size_t, size_t count, void* page) {
    const std::string line = LowerCase({bytes, count});
    auto& [answer, mostBytes, isChunked] = *static_cast<PageInProgress*>(page);
    if (line.starts_with("http/")) {
        answer.header.clear(); // of an answer that only led to this one
        isChunked = line.starts_with("http/2") || line.starts_with("http/3");
    } else if (line.starts_with("transfer-encoding:")) {
        isChunked = line.find("chunked") != std::string::npos;
    }
    answer.header.append(bytes, count);
    return count;
}

// Until the connection can send or receive; false: the time is up, or the caller has given up.
bool WaitForSocket(CURL* request, short events, double end, const WebLimits& limits) {
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(request, CURLINFO_ACTIVESOCKET, &socket);
    pollfd entry = {socket, events, 0};
    while (ClockSeconds() < end && (limits.isCancelled == nullptr || !*limits.isCancelled)) {
        if (poll(&entry, 1, 100) > 0) {
            return true;
        }
    }
    return false;
}

} // namespace

std::string PercentEncode(std::string_view text) {
    std::string encoded;
    for (const char c : text) {
        if (IsLetterOrDigit(c) || std::string_view(plainCharacters).find(c) != std::string::npos) {
            encoded += c;
        } else {
            AppendEncoded(encoded, c);
        }
    }
    return encoded;
}

std::string WebAddress(std::string_view server, std::string_view path, std::string_view query) {
    std::string whole = server.find("://") == std::string::npos ? "http://" : "";
    server.remove_suffix(server.ends_with('/') ? 1 : 0);
    whole.append(server).append("/").append(path.substr(path.starts_with('/') ? 1 : 0));
    if (!query.empty()) {
        whole.append("?").append(query);
    }
    std::string address;
    for (const char c : whole) {
        if (c > ' ' && c < 127 && std::string_view("\"<>\\^`{|}").find(c) == std::string::npos) {
            address += c;
        } else {
            AppendEncoded(address, c);
        }
    }
    return address;
}

std::optional<WebAnswer> GetWebPage(const std::string& address, const WebLimits& limits) {
    const Request request = StartRequest(address, limits);
    if (!request) {
        return std::nullopt;
    }
    PageInProgress page = {.answer = {}, .mostBytes = limits.bytes};
    CURL* r = request.get();
    curl_easy_setopt(r, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(r, CURLOPT_MAXREDIRS, mostRedirects);
    curl_easy_setopt(r, CURLOPT_WRITEFUNCTION, TakeBody);
    curl_easy_setopt(r, CURLOPT_WRITEDATA, &page);
    curl_easy_setopt(r, CURLOPT_HEADERFUNCTION, TakeHeaderLine);
    curl_easy_setopt(r, CURLOPT_HEADERDATA, &page);
    if (curl_easy_perform(r) != CURLE_OK) {
        return std::nullopt;
    }
    long status = 0;
    curl_easy_getinfo(r, CURLINFO_RESPONSE_CODE, &status);
    curl_off_t length = -1;
    curl_easy_getinfo(r, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    page.answer.status = static_cast<int>(status);
    page.answer.isWhole = page.isChunked || length >= 0;
    return std::move(page.answer);
}

std::optional<std::string> SendWebText(std::string_view server, std::string_view text,
                                       const WebLimits& limits) {
    const double end = ClockSeconds() + limits.seconds;
    const Request request = StartRequest(WebAddress(server, ""), limits);
    if (!request) {
        return std::nullopt;
    }
    CURL* r = request.get();
    curl_easy_setopt(r, CURLOPT_CONNECT_ONLY, 1L);
    if (curl_easy_perform(r) != CURLE_OK) {
        return std::nullopt;
    }
    while (!text.empty()) {
        size_t sent = 0;
        const CURLcode result = curl_easy_send(r, text.data(), text.size(), &sent);
        if (result != CURLE_OK &&
            (result != CURLE_AGAIN || !WaitForSocket(r, POLLOUT, end, limits))) {
            return std::nullopt;
        }
        text.remove_prefix(sent);
    }
    std::string reply;
    char bytes[16384];
    while (reply.size() < limits.bytes && !IsWholeWebReply(reply)) {
        size_t received = 0;
        const CURLcode result = curl_easy_recv(r, bytes, sizeof bytes, &received);
        if (result == CURLE_AGAIN ? !WaitForSocket(r, POLLIN, end, limits)
                                  : result != CURLE_OK || received == 0) {
            break;
        }
        reply.append(bytes, std::min(received, limits.bytes - reply.size()));
    }
    return reply;
}

bool IsWholeWebReply(std::string_view reply) {
    const size_t headerEnd = reply.find("\r\n\r\n");
    if (headerEnd == std::string::npos) {
        return false;
    }
    constexpr std::string_view key = "\r\ncontent-length:";
    const std::string header = LowerCase(reply.substr(0, headerEnd));
    const size_t found = header.find(key);
    if (found == std::string::npos) {
        return false;
    }
    std::string_view rest = std::string_view(header).substr(found + key.size());
    rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
    const std::optional<int> length = TakeInt(rest);
    return length && *length >= 0 && reply.size() - (headerEnd + 4) >= static_cast<size_t>(*length);
}
