// What process hands to its callers: buffers that live until freeResults, whichever thread made them.
#pragma once

#include <string>

// The stored bytes; null if there are none.
const char *storeResultBuffer(std::string bytes);
void clearResultBuffers();
