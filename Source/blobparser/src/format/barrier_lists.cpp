/*
 * Chooses between the virtual and the plain barrier lists of a reference, separately for waiting
 * and updating.
 */
#include "format/barrier_lists.h"

#include "graph_file_generated.h"

namespace nn {
namespace {

using Numbers = flatbuffers::Vector<uint32_t>;

const Numbers *preferred(const Numbers *replacement, const Numbers *list) {
    // A replacement that is present but empty still wins, so the result is then null even if the
    // other list has entries.
    const Numbers *const numbers = replacement ? replacement : list;
    return numbers && numbers->size() ? numbers : nullptr;
}

} // namespace

BarrierLists barrierLists(const bp::schema::BarrierReference *reference) {
    if (!reference)
        return {};
    return {preferred(reference->virtual_wait_barriers(), reference->wait_barriers()),
            preferred(reference->virtual_update_barriers(), reference->update_barriers())};
}

} // namespace nn
