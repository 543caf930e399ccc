// An option or a knob that a test sets is as before when the setting goes.
#pragma once

#include <utility>

template <typename T>
class Setting {
public:
    Setting(T &option, T value) : option_(option), before_(std::exchange(option, std::move(value))) {}
    Setting(const Setting &) = delete;
    Setting &operator=(const Setting &) = delete;
    ~Setting() { option_ = std::move(before_); }

private:
    T &option_;
    T before_;
};
