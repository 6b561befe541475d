#pragma once

// Dialogs that follow each other, written as one function. It runs up to its first co_await and
// returns to its caller; the rest runs when the user has answered.
//
//   DialogFlow Erase(EditorProgram& program, std::string name) {
//       if (co_await AskQuestion("Attention", "Erase it?", "Erase")) { ... }
//   }
//
// Take arguments by value, save for what lives as long as the program, and don't make a lambda a
// DialogFlow: its captures are gone at the first co_await.

#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

struct DialogFlow {
    struct promise_type {
        DialogFlow get_return_object() { return {}; }
        std::suspend_never initial_suspend() { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { std::terminate(); }
    };
};

// Lets a flow wait for anything that answers by calling a function, once. When that function is
// dropped instead, as at the program's end, the flow ends where it waits.
template <typename Answer>
class [[nodiscard]] Awaited {
public:
    using Start = std::function<void(std::function<void(Answer)> answered)>;
    explicit Awaited(Start start) : start(std::move(start)) {}

    bool await_ready() const { return false; }

    void await_suspend(std::coroutine_handle<> flow) {
        const auto waiting = std::make_shared<Waiting>(flow);
        // An answer that comes at once may end the flow, and this record with it.
        const Start begin = std::move(start);
        begin([this, waiting](Answer given) {
            answer = std::move(given);
            std::exchange(waiting->flow, nullptr).resume();
        });
    }

    Answer await_resume() { return std::move(*answer); }

private:
    struct Waiting {
        explicit Waiting(std::coroutine_handle<> flow) : flow(flow) {}
        Waiting(const Waiting&) = delete;
        ~Waiting() {
            if (flow) {
                flow.destroy();
            }
        }
        std::coroutine_handle<> flow;
    };

    Start start;
    std::optional<Answer> answer;
};

// True for the first button. Return answers the second, so that it loses no work, unless the first
// one is what is usually meant. An empty text asks nothing and is true, so a list of questions,
// joined by &&, shows those that apply.
Awaited<bool> AskQuestion(std::string title, std::string text, std::string yes = "Ok",
                          std::string no = "Forget", bool isUsual = false);
