/*
 * Turns the HTTP answers of registries and token servers into typed errors. For a registry answer,
 * handleErrorResponse sorts by status, reads the body and, for 401, the challenges;
 * registryHTTPResponseToError then reduces a list to its first error and shortens some texts. The
 * typed error stays reachable behind the shortened text, and isManifestUnknownError depends on
 * that. Converting an answer consumes its body, so it can be done only once.
 */
#include "image/docker/errors.h"

#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "image/docker/challenges.h"

namespace docker {

namespace {

// CodeFor falls back to the first entry, so "UNKNOWN" must stay in front. The default messages are
// also compared with what registries send, to see whether a message adds anything to its code.
constexpr RegistryErrorCode kCodes[] = {
    {"UNKNOWN", "unknown error"},
    {"UNSUPPORTED", "The operation is unsupported."},
    {"UNAUTHORIZED", "authentication required"},
    {"DENIED", "requested access to the resource is denied"},
    {"UNAVAILABLE", "service unavailable"},
    {"TOOMANYREQUESTS", "too many requests"},
    {"DIGEST_INVALID", "provided digest did not match uploaded content"},
    {"SIZE_INVALID", "provided length did not match content length"},
    {"NAME_INVALID", "invalid repository name"},
    {"TAG_INVALID", "manifest tag did not match URI"},
    {"NAME_UNKNOWN", "repository name not known to registry"},
    {"MANIFEST_UNKNOWN", "manifest unknown"},
    {"MANIFEST_INVALID", "manifest invalid"},
    {"MANIFEST_UNVERIFIED", "manifest failed signature verification"},
    {"MANIFEST_BLOB_UNKNOWN", "blob unknown to registry"},
    {"BLOB_UNKNOWN", "blob unknown to registry"},
    {"BLOB_UPLOAD_UNKNOWN", "blob upload unknown to registry"},
    {"BLOB_UPLOAD_INVALID", "blob upload invalid"},
    {"PAGINATION_NUMBER_INVALID", "invalid number of results requested"},
};

struct ErrorEntry {
  std::string code, message;
  json::Raw detail;
  static constexpr auto JsonFields() {
    return std::tuple(Field("code", &ErrorEntry::code), Field("message", &ErrorEntry::message),
                      Field("detail", &ErrorEntry::detail));
  }
  Error ToError() const {
    // An unlisted code becomes "UNKNOWN" but keeps its message: NOT_FOUND with "no such image"
    // reads "unknown: no such image".
    const RegistryErrorCode known = CodeFor(code);
    const bool detailed = !detail.Empty() && !detail.IsNull();
    // An entry that says no more than its code becomes a bare RegistryErrorCode, printed as "name
    // unknown" without a colon. Code that looks for registry errors must therefore expect both
    // types, as RegistryErrorCodeOf does.
    if (!detailed && (message.empty() || message == known.default_message)) return Error::Of(known);
    return Error::Of(RegistryError{known, message, detailed ? detail.text : ""});
  }
};
struct ErrorBody {
  std::vector<ErrorEntry> errors;
  static constexpr auto JsonFields() { return std::tuple(Field("errors", &ErrorBody::errors)); }
};
// The other body shape, such as {"details":"slow down"}: one text and no code.
struct DetailsBody {
  std::string details;
  static constexpr auto JsonFields() { return std::tuple(Field("details", &DetailsBody::details)); }
};

Error list(std::vector<Error> errors) {
  // The copy has to be made before `errors` is moved into the list. As causes, the members can be
  // found by Error::As through the list.
  auto causes = errors;
  return Error::Of(RegistryErrorList{std::move(errors)}, std::move(causes));
}

// Tries the `details` shape first, then the `errors` list. A body that fits neither gives an
// unexpectedHTTPResponseError with its text, while a failed read gives the read error itself.
Error parseHTTPErrorResponse(int status, Reader& body) {
  std::string text(limits::kErrorBody, '\0');
  const auto read = ReadUpTo(body, text);
  if (!read) return read.error();
  const size_t size = *read;
  text.resize(size);
  const auto unexpected = [&](const Error& cause) {
    return Error::Of(unexpectedHTTPResponseError{cause, status, text});
  };
  // A full buffer does not tell whether more would follow, so a body of exactly the limit is
  // refused as well.
  if (size == static_cast<size_t>(limits::kErrorBody))
    return unexpected(Errorf("exceeded maximum allowed size of {} bytes", limits::kErrorBody));

  if (const auto details = json::Decode<DetailsBody>(text); details && !details->details.empty()) {
    // This shape carries no code, so the status supplies one: 429 with "slow down" reads
    // "toomanyrequests: slow down".
    const char* code = status == 401 ? "UNAUTHORIZED" : status == 429 ? "TOOMANYREQUESTS" : "UNKNOWN";
    return Error::Of(RegistryError{CodeFor(code), details->details, ""});
  }
  const auto parsed = json::Decode<ErrorBody>(text);
  if (!parsed) return unexpected(parsed.error());
  if (parsed->errors.empty()) return unexpected(Errorf("no error details found in HTTP response body"));
  std::vector<Error> errors;
  for (const ErrorEntry& entry : parsed->errors) errors.push_back(entry.ToError());
  return list(std::move(errors));
}

// Flattens a list, so that its errors can join another list one by one; any other error becomes a
// single member.
std::vector<Error> members(const Error& error) {
  if (const auto* list = error.As<RegistryErrorList>()) return list->errors;
  return {error};
}

Error handleErrorResponse(http::Response& response) {
  const int status = response.status;
  // Outside the 4xx range the body is left unread and only the status text is reported.
  if (status < 400 || status >= 500) return Error::Of(unexpectedHTTPStatusError{response.status_text});
  if (status != 401) return parseHTTPErrorResponse(status, *response.body);

  // The reason in a bearer challenge goes in front of the errors from the body, because the first
  // error is the one reported. With insufficient_scope the user reads that access is denied, even
  // if the body says UNAUTHORIZED. The first matching challenge returns, so the body is not read
  // again below.
  for (const challenge& c : parseAuthHeader(response.headers)) {
    const std::string reason = c.Parameter("error");
    const char* name = reason == "invalid_token"        ? "UNAUTHORIZED"
                       : reason == "insufficient_scope" ? "DENIED"
                                                        : "";
    if (c.Scheme != "bearer" || !*name) continue;
    const RegistryErrorCode code = CodeFor(name);
    std::string description = c.Parameter("error_description");
    if (description.empty()) description = code.default_message;
    std::vector<Error> errors = {Error::Of(RegistryError{code, description, ""})};
    for (Error& more : members(parseHTTPErrorResponse(status, *response.body)))
      errors.push_back(std::move(more));
    return list(std::move(errors));
  }
  const Error error = parseHTTPErrorResponse(status, *response.body);
  // A 401 whose body is empty or plain text like "denied!" still means that authentication is
  // required. The body is kept in `detail`, encoded because that field holds JSON.
  if (const auto* unexpected = error.As<unexpectedHTTPResponseError>()) {
    const RegistryErrorCode code = CodeFor("UNAUTHORIZED");
    return Error::Of(
        RegistryError{code, std::string(code.default_message), json::Encode(unexpected->response)});
  }
  return error;
}

}  // namespace

RegistryErrorCode CodeFor(std::string_view wire) {
  for (const RegistryErrorCode& code : kCodes) {
    if (code.wire == wire) return code;
  }
  return kCodes[0];
}

std::string RegistryErrorCode::Message() const { return ReplaceAll(ToLower(wire), "_", " "); }

std::string RegistryErrorList::Message() const {
  if (errors.empty()) return "<nil>";
  if (errors.size() == 1) return errors[0].Message();
  std::string text = "errors:\n";
  for (const Error& error : errors) text += error.Message() + "\n";
  return text;
}

std::string unexpectedHTTPResponseError::Message() const {
  return fmt::format("error parsing HTTP {} response body: {}: {}", status_code, parse_error,
                     Quote(response));
}

std::optional<RegistryErrorCode> RegistryErrorCodeOf(const Error& error) {
  if (const auto* full = error.As<RegistryError>()) return full->code;
  if (const auto* code = error.As<RegistryErrorCode>()) return *code;
  return {};
}

Error registryHTTPResponseToError(http::Response& response) {
  Error error = handleErrorResponse(response);
  if (const auto* list = error.As<RegistryErrorList>(); list && !list->errors.empty()) {
    // A copy, because `list` points into `error`, which is assigned below.
    const std::vector<Error> errors = list->errors;
    if (errors.size() > 1) LogDebug("Discarding non-primary errors:");
    for (size_t i = 1; i < errors.size(); ++i) LogDebug("  {}", errors[i]);
    error = errors[0];
  }
  if (const auto* unexpected = error.As<unexpectedHTTPResponseError>()) {
    std::string body = unexpected->response;
    // Only the shown text is cut to 50 bytes; the hidden error keeps the whole body and the
    // status.
    if (body.size() > 50) body = body.substr(0, 50) + "...";
    return Errorf("StatusCode: {}, {}{}", unexpected->status_code, Quote(body), Hide(error));
  }
  // A default message makes the code in front redundant: "unauthorized: authentication required"
  // becomes "authentication required".
  if (const auto* known = error.As<RegistryError>(); known && known->message == known->code.default_message)
    return Errorf("{}{}", known->message, Hide(error));
  return error;
}

Status httpResponseToError(http::Response& response, std::string_view context) {
  switch (response.status) {
    case 200:
      return {};
    case 401: {
      const Error cause = registryHTTPResponseToError(response);
      return Error::Of(ErrUnauthorizedForCredentials{cause.Message()}, {cause});
    }
    case 429:
      return ErrRegistryTooManyRequests;
    // Other 2xx statuses, such as 204, end here as errors too.
    default:
      return Errorf("{}{}invalid status code from registry {} ({})", context, context.empty() ? "" : ": ",
                    response.status, http::StatusPhrase(response.status));
  }
}

// Three signs count: the code itself, "not found" in any letter case under an unknown code, and a
// 404 whose body could not be understood. A 404 with another known code, such as NAME_UNKNOWN,
// does not count.
bool isManifestUnknownError(const Error& error) {
  const auto code = RegistryErrorCodeOf(error);
  if (code && code->wire == "MANIFEST_UNKNOWN") return true;
  // Some registries have words of their own.
  if (const auto* full = error.As<RegistryError>();
      full && full->code.wire == "UNKNOWN" && ToLower(full->message).find("not found") != std::string::npos)
    return true;
  const auto* unexpected = error.As<unexpectedHTTPResponseError>();
  return unexpected && unexpected->status_code == 404;
}

}  // namespace docker
