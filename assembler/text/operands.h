// The operands of an instruction, cut out of its text.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

// An operand as written, and what it is if a glance tells: plain registers and small decimal numbers make up
// nearly all of them. Everything else is for those who know what to expect.
struct Operand {
    enum Kind : uint8_t { Other, IntegerRegister, VectorRegister, Decimal };

    std::string_view text() const { return {begin, length}; }

    const char *begin;
    uint32_t length;
    int32_t value; // of the number or the register's; nothing for others
    Kind kind;
};

// What stands between the blanks and commas.
class Operands {
public:
    static constexpr size_t Capacity = 5; // further ones, which no instruction takes, are only counted

    explicit Operands(std::string_view text);

    size_t count() const { return count_; }
    // One with an empty text if there is none.
    const Operand &operator[](size_t index) const {
        return index < count_ && index < Capacity ? operands_[index] : none;
    }
    std::span<const Operand> known() const { return {operands_.data(), std::min(count_, Capacity)}; }

private:
    static constexpr Operand none{"", 0, 0, Operand::Other};

    std::array<Operand, Capacity> operands_;
    size_t count_ = 0;
};
