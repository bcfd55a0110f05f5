#include "image/docker/lookaside.h"

#include <unistd.h>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "image/docker/media_type.h"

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

}  // namespace

Result<Url> lookasideStorageURL(const Url& base, const digest::Digest& manifest, int index) {
  TRY(manifest.Validate());
  Url url = base;
  url.path =
      fmt::format("{}@{}={}/signature-{}", base.path, manifest.Algorithm(), manifest.Encoded(), index + 1);
  return url;
}

Result<std::optional<Signature>> getOneSignature(const Context& ctx, dockerClient& client, const Url& url) {
  if (url.scheme == "file") return getFromFile(TRY(UrlUnescape(url.path)));
  if (url.scheme == "http" || url.scheme == "https") return getFromWeb(ctx, client, url);
  return Errorf("Unsupported scheme when reading signature from {}", url.Redacted());
}

Status putOneSignature(const Url& url, const Signature& signature) {
  if (url.scheme != "file") return notWritable(url, "writing");
  const std::string path = TRY(UrlUnescape(url.path));
  LogDebug("Writing to {}", path);
  TRY(MkdirAll(path::Dir(path), 0755));
  return AtomicWriteFile(path, signature::Blob(signature), 0644);
}

Status deleteSignaturesFrom(const Url& base, const digest::Digest& manifest, int index) {
  for (;; ++index) {
    const Url url = TRY(lookasideStorageURL(base, manifest, index));
    if (url.scheme != "file") return notWritable(url, "deleting");
    const std::string path = TRY(UrlUnescape(url.path));
    LogDebug("Deleting {}", path);
    if (unlink(path.c_str()) == 0) continue;
    if (errno == ENOENT) return {};
    return MakeSystemError(errno, "remove", path);
  }
}

}  // namespace docker
