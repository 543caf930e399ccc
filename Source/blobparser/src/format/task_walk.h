// Ways through the blob's task lists. For code that reads the schema.
#pragma once

#include "graph_file_generated.h"

namespace nn {

template <typename Visit>
void forEachTask(const bp::schema::GraphFile &root, Visit visit) {
    if (root.task_lists())
        for (const auto *list : *root.task_lists())
            if (list->content())
                for (const auto *task : *list->content())
                    visit(*task);
}

// The barrier that a barrier-configuration task declares; null for other tasks.
inline const bp::schema::Barrier *configuredBarrier(const bp::schema::Task &task) {
    const auto *controller = task.task_as_controller();
    const auto *configuration = controller ? controller->task_as_barrier_configuration() : nullptr;
    return configuration ? configuration->barrier() : nullptr;
}

} // namespace nn
