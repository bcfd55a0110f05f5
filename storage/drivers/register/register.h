// The list of graph drivers. It stands apart from them so that nobody else needs to know them all.
#pragma once

namespace storage::drivers {

// Adds every driver to the table of drivers, and their helpers to the re-execution table. Called by main,
// once, before reexec::Init. The drivers also need chrootarchive::RegisterEntries.
void RegisterAll();

}  // namespace storage::drivers
