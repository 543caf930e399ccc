// Makes one image of several.
#pragma once

#include "support/records.h"

namespace bp {

// Joins images into one whose networks run one after another, with a chain of barriers between them.
__bp_result_t merge_inferences(const merge_item_t *items, uint64_t count, const merge_output_t &output);

} // namespace bp
