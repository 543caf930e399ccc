// The units of the vector processor that take one instruction of a bundle each.
#pragma once

#include <array>
#include <string_view>

enum FunctionalUnit { BRU, CMU, IAU, LSU0, LSU1, PEU, SAU, VAU, FunctionalUnitCount };

inline constexpr std::array<std::string_view, FunctionalUnitCount> functionalUnitNames = {
    "BRU", "CMU", "IAU", "LSU0", "LSU1", "PEU", "SAU", "VAU"};
