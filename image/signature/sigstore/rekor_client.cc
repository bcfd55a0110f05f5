#include "image/signature/sigstore/rekor_client.h"

#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "image/signature/sigstore/rekor.h"
#include "image/signature/sigstore/service.h"

namespace signature::sigstore {

namespace {

constexpr int kRetries = 3;
constexpr std::string_view kEntries = "/api/v1/log/entries";

struct Verification {
  json::Bytes signedEntryTimestamp;
  static constexpr auto JsonFields() {
    return std::tuple(Field("signedEntryTimestamp", &Verification::signedEntryTimestamp));
  }
};
struct LogEntry {
  json::Raw body;
  std::optional<int64_t> integratedTime, logIndex;
  std::optional<std::string> logID;
  std::optional<Verification> verification;
  static constexpr auto JsonFields() {
    return std::tuple(Field("body", &LogEntry::body), Field("integratedTime", &LogEntry::integratedTime),
                      Field("logIndex", &LogEntry::logIndex), Field("logID", &LogEntry::logID),
                      Field("verification", &LogEntry::verification));
  }
};

Result<UntrustedRekorSET> rekorEntryToSET(const json::Raw& text) {
  const auto entry = TRY(json::Decode<LogEntry>(text.text));
  if (!entry.verification || !entry.integratedTime || !entry.logIndex || !entry.logID) {
    return Errorf("invalid Rekor entry (missing data): {}", text.text);
  }
  const auto body = json::Decode<std::string>(entry.body.text);
  if (!body || entry.body.IsNull()) {
    return Errorf("unexpected Rekor entry body type: {}", entry.body.Empty() ? "null" : entry.body.text);
  }
  UntrustedRekorPayload payload;
  payload.Body = TRY(FromBase64(*body), "error parsing Rekor entry body");
  payload.IntegratedTime = *entry.integratedTime;
  payload.LogIndex = *entry.logIndex;
  payload.LogID = *entry.logID;
  return UntrustedRekorSET{json::Raw(json::Encode(payload)), entry.verification->signedEntryTimestamp};
}

// Whether another attempt may end better.
bool mayPass(const Result<Answer>& answer) {
  if (!answer) return http::FailureOf(answer.error()) != http::Failure::kNone;
  return answer->status == 429 || (answer->status >= 500 && answer->status != 501);
}

}  // namespace

Result<Answer> RekorClient::request(const Context& ctx, const std::string& method, const Url& url,
                                    const std::string& body) const {
  http::Request request{.method = method, .url = url, .headers = {{"Accept", "application/json"}}};
  if (!body.empty()) {
    request.headers.Add("Content-Type", "application/json");
    request.text = body;
  }
  const std::vector<logging::Field> fields{{"method", method}, {"url", url.Redacted()}};
  for (int attempt = 0;; ++attempt) {
    if (logging::Enabled(logging::Level::kDebug)) {
      logging::Write(logging::Level::kDebug, attempt == 0 ? "performing request" : "retrying request",
                     fields);
    }
    auto answer = Ask(ctx, request);
    if (attempt == kRetries || !mayPass(answer)) return answer;
    TRY(ctx.Sleep(pause_ * (1 << attempt)));
  }
}

// The log's answer: the entries by their identifiers.
Result<std::string> RekorClient::uploadEntry(const Context& ctx, const std::string& entry) const {
  LogDebug("Calling Rekor's CreateLogEntry");
  const Answer created =
      TRY(request(ctx, "POST", Below(rekor_, kEntries), entry), "Error uploading a log entry");
  if (created.status == 201) return created.body;
  const std::string location = created.headers.Get("Location");
  const std::string id = location.substr(location.rfind('/') + 1);  // all of it without a slash
  if (created.status != 409 || id.empty()) {
    return Errorf("Error uploading a log entry: {}", Wrap(Unexpected(created)));
  }

  LogDebug("CreateLogEntry reported a conflict, location = {}", location);
  LogDebug("Calling Rekor's NewGetLogEntryByUUIDParamsWithContext");
  const Url url = Below(rekor_, std::string(kEntries) + "/" + UrlEscape(UrlUnescape(id).value_or(id)));
  const Answer existing =
      TRY(request(ctx, "GET", url, ""), "Error re-loading previously-created log entry with UUID {}", id);
  if (existing.status == 200) return existing.body;
  return Errorf("Error re-loading previously-created log entry with UUID {}: {}", id,
                Wrap(Unexpected(existing)));
}

Result<std::string> RekorClient::Upload(const Context& ctx, std::string_view key_or_certificate_pem,
                                        std::string_view signature, std::string_view payload) const {
  const std::string answer =
      TRY(uploadEntry(ctx, MakeHashedrekord(key_or_certificate_pem, signature, payload)));
  const auto entries =
      TRY((json::Decode<std::map<std::string, json::Raw>>(answer)), "Error uploading a log entry");
  if (entries.size() != 1) return Errorf("expected 1 Rekor entry, got {}", entries.size());
  return json::Encode(TRY(rekorEntryToSET(entries.begin()->second)));
}

}  // namespace signature::sigstore
