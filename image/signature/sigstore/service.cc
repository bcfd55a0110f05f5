#include "image/signature/sigstore/service.h"

#include "base/json.h"
#include "base/text.h"
#include "image/types/version.h"

namespace signature::sigstore {

namespace {

constexpr std::chrono::minutes kPatience{1};  // for one answer, unless the caller has less

// Fulcio and Rekor say "message", OpenID providers the other two.
struct Complaint {
  std::string message, error, error_description;
  static constexpr auto JsonFields() {
    return std::tuple(Field("message", &Complaint::message), Field("error", &Complaint::error),
                      Field("error_description", &Complaint::error_description));
  }
};

}  // namespace

Result<Answer> Ask(const Context& ctx, http::Request request, int64_t limit) {
  request.headers.Set("User-Agent", std::string(kDefaultUserAgent));
  http::Client client;
  http::Response response = TRY(client.Send(ctx.WithTimeout(kPatience), std::move(request)));
  std::string body =
      TRY(ReadAtMost(*response.body, limit), "reading the answer of {}", response.url.Redacted());
  return Answer{response.status, response.status_text, response.headers, std::move(body)};
}

Error Unexpected(const Answer& answer) {
  std::string text = answer.status_text;
  if (const auto complaint = json::Decode<Complaint>(answer.body)) {
    for (const std::string& part : {complaint->message, complaint->error, complaint->error_description}) {
      if (!part.empty()) text += ": " + part;
    }
  }
  return Error(std::move(text));
}

Url Below(Url base, std::string_view path) {
  while (base.path.ends_with('/')) base.path.pop_back();
  base.path += path;
  return base;
}

}  // namespace signature::sigstore
