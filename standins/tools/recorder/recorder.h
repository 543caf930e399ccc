// Tool libraries that do no work: they note what they are asked and answer as a test says. A test hands its
// recorder to each library it has loaded, and keeps them loaded, since their notes go with them.
#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace recorder {

struct Call {
    std::string tool = {};
    std::string entry = {};
    std::vector<std::string> arguments = {};
    std::vector<std::string> inputs = {};
    // Of the linker alone.
    std::vector<std::string> group = {};
    bool hasGroup = false;
    std::string script = {};
};

struct Answer {
    bool isSuccess = true;
    std::string output;
};

struct Recorder {
    // Several threads may be answered at once.
    Answer note(const Call &call) {
        {
            std::lock_guard guard(lock);
            calls.push_back(call);
        }
        return answer ? answer(call) : Answer();
    }

    std::mutex lock;
    std::vector<Call> calls;
    std::function<Answer(const Call &)> answer;
};

// What each library exports as "setRecorder". Without a recorder every call fails.
using SetRecorder = void(Recorder *recorder);

} // namespace recorder
