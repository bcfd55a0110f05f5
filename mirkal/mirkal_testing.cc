/*
 * Exports a function with C linkage that forwards to mirkal::RegisterEntries.
 */
#include "mirkal/setup.h"

extern "C" void RegisterTestEntries() { mirkal::RegisterEntries(); }
