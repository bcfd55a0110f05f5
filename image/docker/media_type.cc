/*
 * Parses a Content-Type value from left to right: the type up to the first semicolon, then
 * name=value pairs. The helpers shorten the view they are given by what they have read, so each
 * step goes on where the last one stopped.
 */
#include "image/docker/media_type.h"

#include "base/text.h"
#include "image/docker/token.h"

namespace docker {

namespace {

Result<std::string> takeValue(std::string_view& text) {
  if (!text.starts_with('"')) {
    const std::string_view token = takeToken(text);
    if (token.empty()) return ErrInvalidMediaParameter;
    return std::string(token);
  }
  std::string value;
  for (size_t i = 1; i < text.size(); ++i) {
    if (text[i] == '"') {
      text.remove_prefix(i + 1);
      return value;
    }
    // A backslash stands for the character after it, so an escaped quote does not end the value:
    // "a\"b" gives a"b.
    if (text[i] == '\\' && i + 1 < text.size()) ++i;
    value += text[i];
  }
  return ErrInvalidMediaParameter;
}

}  // namespace

Result<mediaType> parseMediaType(std::string_view value) {
  const CutResult cut = Cut(value, ";");
  mediaType media;
  media.type = ToLower(TrimSpace(cut.before));
  std::string_view type = media.type;
  if (type.empty()) return Errorf("mime: no media type");
  // Only the view is consumed; media.type keeps the whole text for the result.
  takeToken(type);
  if (type.starts_with('/')) {
    type.remove_prefix(1);
    if (takeToken(type).empty()) return Errorf("mime: expected token after slash");
  }
  if (!type.empty()) return Errorf("mime: unexpected content after media type");

  std::string_view rest = cut.after;
  while (!(rest = TrimSpace(rest)).empty()) {
    const std::string name = ToLower(takeToken(rest));
    rest = TrimSpace(rest);
    if (name.empty() || !rest.starts_with('=')) return ErrInvalidMediaParameter;
    rest = TrimSpace(rest.substr(1));
    if (!media.parameters.emplace(name, TRY(takeValue(rest))).second)
      return Errorf("mime: duplicate parameter name");
    rest = TrimSpace(rest);
    if (!rest.empty() && !rest.starts_with(';')) return ErrInvalidMediaParameter;
    // A semicolon at the very end is allowed: after "a/b; c=d;" nothing is left and the loop ends.
    if (!rest.empty()) rest.remove_prefix(1);
  }
  return media;
}

std::string simplifyContentType(std::string_view value) {
  const auto media = parseMediaType(value);
  return media ? media->type : "";
}

}  // namespace docker
