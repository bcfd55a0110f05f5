#include "image/docker/lookaside.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/budget.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "image/docker/media_type.h"
#include "image/signature/simple_signing.h"

namespace docker {

namespace {

Error notWritable(const Url& url, std::string_view doing) {
  if (url.scheme == "http" || url.scheme == "https") {
    return Errorf(
        "Writing directly to a {} lookaside {} is not supported. Configure a lookaside-staging: location",
        url.scheme, url.Redacted());
  }
  return Errorf("Unsupported scheme when {} signature {} {}", doing, doing == "writing" ? "to" : "from",
                url.Redacted());
}

Result<std::optional<Signature>> getFromFile(const std::string& path) {
  LogDebug("Reading {}", path);
  const auto text = ReadFile(path, limits::kManifest);
  if (!text) {
    if (IsNotExist(text.error())) return std::nullopt;
    return text.error();
  }
  return TRY(signature::FromBlob(*text), "parsing signature {}", Quote(path));
}

Result<std::optional<Signature>> getFromWeb(const Context& ctx, dockerClient& client, const Url& url) {
  const std::string shown = url.Redacted();
  LogDebug("GET {}", shown);
  const http::Response response = TRY(client.httpClient().Send(ctx, {.url = url}));
  if (response.status == 404) {
    LogDebug("... got status 404, as expected = end of signatures");
    return std::nullopt;
  }
  if (response.status != 200) {
    return Errorf("reading signature from {}: status {} ({})", shown, response.status,
                  http::StatusPhrase(response.status));
  }
  const std::string type = response.headers.Get("Content-Type");
  if (simplifyContentType(type) == "text/html")
    LogWarning("Signature {} has Content-Type {}, unexpected for a signature", Quote(shown), Quote(type));
  const std::string text = TRY(ReadAtMost(*response.body, limits::kManifest));
  return TRY(signature::FromBlob(text), "parsing signature {}", shown);
}

// What an image was signed as, as far as a signature tells. Files that are no signatures have no names.
struct Claim {
  std::string repository, name;
  std::string all;  // with digest and key
};

Claim claimOf(const std::string& text) {
  const Claim none{.repository = "", .name = "", .all = text};
  const auto signature = signature::FromBlob(text);
  const auto* simple = signature ? std::get_if<SimpleSigning>(&*signature) : nullptr;
  if (!simple) return none;
  const auto told = signature::GetUntrustedSignatureInformationWithoutVerifying(simple->untrusted_signature);
  if (!told) return none;
  const auto name = reference::ParseNormalizedNamed(told->UntrustedDockerReference);
  if (!name) return none;
  return {.repository = name->Name(),
          .name = name->String(),
          .all = fmt::format("{} {} {}", name->String(), told->UntrustedDockerManifestDigest,
                             told->UntrustedShortKeyIdentifier)};
}

bool contains(const std::vector<std::string>& texts, const std::string& text) {
  return std::ranges::find(texts, text) != texts.end();
}

std::string nameOf(size_t index) { return fmt::format("signature-{}", index + 1); }

// Where the signatures of the manifest are, if they can be written.
Result<std::string> folderOf(const Url& base, const digest::Digest& manifest, std::string_view doing) {
  const Url first = TRY(lookasideStorageURL(base, manifest, 0));
  if (first.scheme != "file") return notWritable(first, doing);
  return path::Dir(TRY(UrlUnescape(first.path)));
}

// The files of a folder, as far as readers get. One that is too large is no signature, and empty here.
Result<std::vector<std::string>> readFiles(const std::string& folder) {
  std::vector<std::string> files;
  Budget budget(limits::kSignatures);
  while (true) {
    const std::string path = path::Join(folder, nameOf(files.size()));
    const auto text = ReadFile(path, limits::kManifest);
    if (!text && IsNotExist(text.error())) return files;
    if (!text && text.error().Errno() != 0) return text.error();
    files.push_back(text.value_or(""));
    TRY(budget.Take(std::ssize(files.back())), "reading signature {}", path);
  }
}

// ---- Changing a folder ----
//
// Files only get and lose numbers, each in one step, and none is written again. A new signature takes the
// number of one that it replaces, or the next free one. Where one goes without a successor, the last one gets
// its number, since readers stop at a gap. So an interruption loses none that stays, and leaves none twice.

// A new signature, in a file that lacks nothing but its number.
struct NewSignature {
  std::string text;
  Claim claim;
  TemporaryFile file;
};

// Writes those of `texts` that are neither present nor written yet.
Status writeMissing(const Context& ctx, const std::string& folder, const std::vector<std::string>& texts,
                    const std::vector<std::string>& present, std::vector<NewSignature>& written) {
  for (const std::string& text : texts) {
    TRY(ctx.Check());
    if (contains(present, text)) continue;
    if (std::ranges::find(written, text, &NewSignature::text) != written.end()) continue;
    TemporaryFile file = TRY(TemporaryFile::New(folder, ".tmp-signature-"));
    TRY(WriteAll(file.Descriptor(), text, file.Path()));
    if (fdatasync(file.Descriptor()) != 0 || fchmod(file.Descriptor(), 0644) != 0)
      return MakeSystemError(errno, "write", file.Path());
    TRY(file.TakeDescriptor().Close());
    written.push_back({text, claimOf(text), std::move(file)});
  }
  return {};
}

// A signature that goes when the new ones come.
struct Replaced {
  size_t index;
  std::string name;
};

bool isPutSince(const Time& start, const std::string& path) {
  struct stat info;  // a file's status changes when it gets its number
  return stat(path.c_str(), &info) == 0 &&
         start < Time::FromUnix(info.st_ctim.tv_sec, static_cast<int32_t>(info.st_ctim.tv_nsec));
}

// `texts` are the new ones with those that a copy in place brings along. Of these, and of what others have
// put since it began, only what was signed anew goes.
std::vector<Replaced> findReplaced(const std::string& folder, const std::vector<std::string>& present,
                                   const std::vector<std::string>& texts,
                                   const std::vector<NewSignature>& added, const Time& start) {
  std::vector<Replaced> replaced;
  for (size_t i = 0; i < present.size(); ++i) {
    const Claim claim = claimOf(present[i]);
    const bool kept = contains(texts, present[i]) || isPutSince(start, path::Join(folder, nameOf(i)));
    const bool again = std::ranges::any_of(added, [&](const NewSignature& one) {
      return kept ? one.claim.all == claim.all : one.claim.name == claim.name;
    });
    // Two who bring the same one along, without the lock, leave it twice.
    const bool twice = std::find(present.begin(), present.begin() + i, present[i]) != present.begin() + i;
    if (again || twice || (!kept && claim.name.empty())) replaced.push_back({i, claim.name});
  }
  return replaced;
}

Status moveFile(const std::string& from, const std::string& to) {
  LogDebug("Writing to {}", to);
  if (rename(from.c_str(), to.c_str()) != 0) return MakeSystemError(errno, "rename", from + " " + to);
  return {};
}

// No two files get the same number, even if nobody could have the lock.
Status appendFile(const std::string& folder, const std::string& file) {
  for (size_t i = 0; i + 1 < kMostSignatures; ++i) {
    const std::string path = path::Join(folder, nameOf(i));
    if (link(file.c_str(), path.c_str()) == 0) {
      LogDebug("Writing to {}", path);
      return {};
    }
    if (!Exists(path)) return moveFile(file, path);  // some file systems have no links
  }
  return Errorf("{} has more signatures than can be read", folder);
}

Status removeFile(const std::string& folder, size_t index) {
  const std::string path = path::Join(folder, nameOf(index));
  LogDebug("Deleting {}", path);
  size_t last = index;
  while (Exists(path::Join(folder, nameOf(last + 1)))) ++last;
  if (last != index) return moveFile(path::Join(folder, nameOf(last)), path);
  if (unlink(path.c_str()) != 0 && errno != ENOENT) return MakeSystemError(errno, "remove", path);
  return {};
}

// Where it can, a new signature replaces one for the same name, so that no name is without one meanwhile.
Status placeFiles(const std::string& folder, const std::vector<Replaced>& replaced,
                  std::vector<NewSignature> added) {
  std::vector<size_t> left;
  for (const auto& [index, name] : replaced) {
    const auto next = std::ranges::find(added, name, [](const auto& one) { return one.claim.name; });
    if (next == added.end()) {
      left.push_back(index);
      continue;
    }
    TRY(moveFile(next->file.Path(), path::Join(folder, nameOf(index))));
    added.erase(next);
  }
  for (; !left.empty(); left.pop_back()) TRY(removeFile(folder, left.back()));
  for (const NewSignature& one : added) TRY(appendFile(folder, one.file.Path()));
  return {};
}

}  // namespace

Result<Url> lookasideStorageURL(const Url& base, const digest::Digest& manifest, int index) {
  TRY(manifest.Validate());
  Url url = base;
  url.path = fmt::format("{}@{}={}/{}", base.path, manifest.Algorithm(), manifest.Encoded(), nameOf(index));
  return url;
}

Result<std::optional<Signature>> getOneSignature(const Context& ctx, dockerClient& client, const Url& url) {
  if (url.scheme == "file") return getFromFile(TRY(UrlUnescape(url.path)));
  if (url.scheme == "http" || url.scheme == "https") return getFromWeb(ctx, client, url);
  return Errorf("Unsupported scheme when reading signature from {}", url.Redacted());
}

Status putSignaturesToLookaside(const Context& ctx, const Url& base, const digest::Digest& manifest,
                                const std::vector<Signature>& signatures, const Time& start) {
  const std::string folder = TRY(folderOf(base, manifest, "writing"));
  TRY(MkdirAll(folder, 0755));
  std::vector<std::string> texts;
  for (const Signature& signature : signatures) texts.push_back(signature::Blob(signature));
  // A disk can take seconds for a file, and nobody waits long for the lock. So the files are written first,
  // and under the lock they only get their numbers.
  std::vector<NewSignature> added;
  TRY(writeMissing(ctx, folder, texts, TRY(readFiles(folder)), added));
  const Fd lock = LockDirectory(ctx, folder);
  const std::vector<std::string> present = TRY(readFiles(folder));
  TRY(writeMissing(ctx, folder, texts, present, added));  // some may have gone meanwhile

  const std::vector<Replaced> replaced = findReplaced(folder, present, texts, added, start);
  const size_t count = present.size() - replaced.size() + added.size();
  int64_t size = 0;
  for (const std::string& text : present) size += std::ssize(text);
  for (const Replaced& one : replaced) size -= std::ssize(present[one.index]);
  for (const NewSignature& one : added) size += std::ssize(one.text);
  if (count >= kMostSignatures || size > limits::kSignatures) {
    return Errorf("{} would have {} signatures, which are too many or too large to be read", folder, count);
  }
  return placeFiles(folder, replaced, std::move(added));
}

Status deleteSignaturesFromLookaside(const Context& ctx, const Url& base, const digest::Digest& manifest,
                                     const std::string& repository) {
  const std::string folder = TRY(folderOf(base, manifest, "deleting"));
  const Fd lock = LockDirectory(ctx, folder);
  const std::vector<std::string> present = TRY(readFiles(folder));
  for (size_t i = present.size(); i-- > 0;) {
    const Claim claim = claimOf(present[i]);
    if (claim.name.empty() || claim.repository == repository) TRY(removeFile(folder, i));
  }
  return {};
}

}  // namespace docker
