#pragma once

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/threads.h"

// Stands in for a server on the internet: gives out files by path, and fails the way a test wants it to.
class FileServer {
public:
    FileServer() {
        socket_ = base::Fd(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        ::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address);
        ::listen(socket_.get(), 16);
        socklen_t size = sizeof address;
        ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&address), &size);
        host = fmt::format("http://127.0.0.1:{}", ntohs(address.sin_port));
        thread_ = std::move(*base::spawn("file-server", [this] { serve(); }));
    }
    ~FileServer() {
        ::shutdown(socket_.get(), SHUT_RDWR);
        thread_.join();
    }

    // Unknown paths answer 404.
    void put(const std::string& path, const std::string& body) {
        std::lock_guard lock(mutex_);
        files_[path] = answer(200, body);
    }
    // Raw answers that come before what put gave, one for each request.
    void once(const std::string& path, const std::string& raw) {
        std::lock_guard lock(mutex_);
        once_[path].push_back(raw);
    }
    // Answers whatever nothing was put for.
    void otherwise(std::function<std::string(const std::string& request)> handler) {
        std::lock_guard lock(mutex_);
        otherwise_ = std::move(handler);
    }
    // From now on answers go out line by line, and this hears of each line that has gone.
    void after_each_line(std::function<void(std::string_view)> listener) {
        std::lock_guard lock(mutex_);
        after_line_ = std::move(listener);
    }
    static std::string answer(int status, const std::string& body, const std::string& headers = "") {
        return fmt::format("HTTP/1.1 {} X\r\nContent-Length: {}\r\n{}\r\n{}", status, body.size(), headers,
                           body);
    }
    std::vector<std::string> requests() {  // paths since the last call
        std::vector<std::string> paths = whole_requests();
        for (std::string& request : paths) request = path_of(request);
        return paths;
    }
    std::vector<std::string> whole_requests() {  // the same with headers and bodies
        std::lock_guard lock(mutex_);
        return std::exchange(requests_, {});
    }

    std::string host;
    std::atomic<int> looks = 0;  // requests that ask only for the headers

private:
    void serve() {
        for (;;) {
            base::Fd client(::accept(socket_.get(), nullptr, nullptr));
            if (!client) return;
            std::string request;
            char buffer[4096];
            while (!is_whole(request)) {
                ssize_t count = ::read(client.get(), buffer, sizeof buffer);
                if (count <= 0) break;
                request.append(buffer, static_cast<size_t>(count));
            }
            std::string text = answer_to(request);
            const auto after_line = [&] {
                std::lock_guard lock(mutex_);
                return after_line_;
            }();
            for (size_t sent = 0; sent < text.size();) {
                const size_t line = after_line ? text.find('\n', sent) - sent + 1 : std::string::npos;
                ssize_t count = ::send(client.get(), text.data() + sent, std::min(line, text.size() - sent),
                                       MSG_NOSIGNAL);
                if (count <= 0) break;
                if (after_line) after_line(std::string_view(text).substr(sent, static_cast<size_t>(count)));
                sent += static_cast<size_t>(count);
            }
        }
    }
    static std::string path_of(const std::string& request) {
        size_t start = request.find(' ') + 1;
        return request.substr(start, request.find(' ', start) - start);
    }
    static bool is_whole(const std::string& request) {
        constexpr std::string_view kLength = "\r\nContent-Length: ";
        size_t headers = request.find("\r\n\r\n"), length = request.find(kLength);
        if (headers == std::string::npos) return false;
        return length > headers ||
               request.size() >= headers + 4 + std::stoul(request.substr(length + kLength.size()));
    }
    std::string answer_to(const std::string& request) {
        std::string path = path_of(request);
        std::lock_guard lock(mutex_);
        if (request.starts_with("HEAD ")) {
            ++looks;
            return files_.contains(path) ? files_[path] : answer(404, "");
        }
        requests_.push_back(request);
        if (auto& queue = once_[path]; !queue.empty()) {
            std::string raw = queue.front();
            queue.pop_front();
            return raw;
        }
        if (files_.contains(path)) return files_[path];
        return otherwise_ ? otherwise_(request) : answer(404, "");
    }

    base::Fd socket_;
    base::Thread thread_;
    std::mutex mutex_;
    std::map<std::string, std::string> files_;
    std::map<std::string, std::deque<std::string>> once_;
    std::vector<std::string> requests_;
    std::function<void(std::string_view)> after_line_;
    std::function<std::string(const std::string&)> otherwise_;
};
