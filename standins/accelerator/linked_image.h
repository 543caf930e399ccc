// Loads what the shader compiler gives, as the driver's loader would.
#pragma once

#include "standins/accelerator/image.h"

#include <memory>

namespace accelerator {

// A kernel as the shader compiler gives it: its addresses are fixed, so only one can be loaded at a time.
struct LinkedImage {
    std::unique_ptr<platform::LowMemory> pages;
    Image image;
};

// file: the ELF image. rootTableSize: of the root table in the kernel's payload, in bytes. Throws
// std::runtime_error if it isn't an image, std::bad_alloc if its addresses are taken.
LinkedImage loadLinkedImage(const std::string &file, uint32_t rootTableSize);

} // namespace accelerator
