/*
 * Runs the programs zfs and zpool and turns what they print into structs or errors. Zfs and the
 * three queries hand their words to run, which logs the command, starts the program and cuts its
 * output into a table; parseDataset then reads the rows that describe datasets. A failed command
 * travels up as a CommandError that keeps the program's stderr, so that FailedWith can later tell
 * one failure from another.
 */
#include "storage/drivers/zfs/commands.h"

#include "base/process.h"
#include "base/text.h"
#include "storage/stringid/stringid.h"

namespace storage::drivers::zfs {

namespace {

using Table = std::vector<std::vector<std::string>>;

// parseDataset reads these columns by position, so the order and the count of six must change
// together with it.
constexpr char kProperties[] = "name,type,compression,used,available,quota";

// Ties together the two log lines of one command.
std::string randomUuid() {
  const std::string hex = stringid::GenerateRandomID();
  return fmt::format("{}-{}-{}-{}-{}", hex.substr(0, 8), hex.substr(8, 4), hex.substr(12, 4),
                     hex.substr(16, 4), hex.substr(20, 12));
}

// The output, by lines and tabs.
Result<Table> run(const std::string& program, std::vector<std::string> words) {
  words.insert(words.begin(), program);
  // The log line has to be joined before the words are moved into the process call.
  const std::string line = Join(words, " "), id = randomUuid();
  ZfsLog(logging::Level::kDebug, "ID:{} START {}", id, line);
  const Result<ProcessOutput> output = RunProcess({}, {.program = program, .arguments = std::move(words)});
  if (!output) return Error::Of(CommandError{output.error().Message(), line, ""});
  if (!output->status) return Error::Of(CommandError{output->status.error().Message(), line, output->err});
  ZfsLog(logging::Level::kDebug, "ID:{} FINISH", id);

  Table table;
  // The line end after the last row yields an empty string, which is dropped; no output at all
  // gives an empty table.
  for (const std::string& row : Split(output->out, "\n")) {
    if (!row.empty()) table.push_back(Split(row, "\t"));
  }
  return table;
}

Result<uint64_t> parseBytes(const std::string& text) {
  // zfs prints "-" where a property does not apply, as for the quota of a snapshot.
  return text == "-" ? 0 : ParseInteger<uint64_t>(text);
}

Result<Dataset> parseDataset(const std::vector<std::string>& row) {
  if (row.size() != 6) return Errorf("unexpected output of zfs list: {}", Quote(Join(row, "\t")));
  Dataset dataset{.Name = row[0], .Type = row[1], .Compression = row[2]};
  dataset.Used = TRY(parseBytes(row[3]), "used space of {}", dataset.Name);
  dataset.Available = TRY(parseBytes(row[4]), "available space of {}", dataset.Name);
  dataset.Quota = TRY(parseBytes(row[5]), "quota of {}", dataset.Name);
  return dataset;
}

}  // namespace

std::string CommandError::Message() const {
  return fmt::format("{}: {} => {}", Cause, Quote(CommandLine), Stderr);
}

bool FailedWith(const Error& error, std::string_view reason) {
  const auto* failure = error.As<CommandError>();
  // Trimming takes off the final line end, which would keep ends_with from matching.
  return failure && TrimSpace(failure->Stderr).ends_with(reason);
}

Status Zfs(std::vector<std::string> arguments) {
  TRY(run("zfs", std::move(arguments)));
  return {};
}

Result<Dataset> GetDataset(const std::string& name) {
  const Table table = TRY(run("zfs", {"list", "-Hp", "-o", kProperties, name}));
  if (table.size() != 1) return Errorf("zfs list shows {} datasets for {}", table.size(), name);
  return parseDataset(table[0]);
}

Result<std::vector<Dataset>> Filesystems(const std::string& name) {
  const Table table = TRY(run("zfs", {"list", "-rHp", "-t", "filesystem", "-o", kProperties, name}));
  std::vector<Dataset> datasets;
  for (const auto& row : table) datasets.push_back(TRY(parseDataset(row)));
  return datasets;
}

Result<Zpool> GetZpool(const std::string& name) {
  const Table table = TRY(run("zpool", {"get", "-Hp", "name,health", name}));
  // The name is the caller's own; without a health row, Health stays empty.
  Zpool pool{.Name = name};
  for (const auto& row : table) {  // pool, property, value, source
    if (row.size() >= 3 && row[1] == "health") pool.Health = row[2];
  }
  return pool;
}

}  // namespace storage::drivers::zfs
