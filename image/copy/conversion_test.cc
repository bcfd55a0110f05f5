/*
 * Checks which formats the two conversion functions choose, using tables whose rows hold the
 * inputs and the expected outcome as text. Media types are written as letters: typesOf turns a
 * row's letters into the lists that the functions take, and letters turns the plan back into text.
 * Both go through kLetters, so a new type needs an entry there. Rows that expect a failure hold
 * the whole error message, so its wording is tested too.
 */
#include "image/copy/conversion.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "image/compression/algorithm.h"
#include "image/manifest/manifest.h"

namespace copy {
namespace {

using manifest::kOciIndexType;
using manifest::kOciManifestType;
using manifest::kSchema1Type;
using manifest::kSchema2ListType;
using manifest::kSchema2Type;
using manifest::kSignedSchema1Type;

// The plan in short: types by letter, the preferred one first, '!' behind it when it needs a conversion.
constexpr std::pair<const char*, char> kLetters[] = {{kOciManifestType, 'o'},   {kSchema2Type, '2'},
                                                     {kSignedSchema1Type, 's'}, {kSchema1Type, '1'},
                                                     {kSchema2ListType, 'L'},   {kOciIndexType, 'I'}};
// Keeps the order of the input, because the order of the candidates is part of what is tested. A
// type without an entry in kLetters adds nothing.
std::string letters(const std::vector<std::string>& types) {
  std::string text;
  for (const auto& type : types) {
    for (const auto& [name, letter] : kLetters) {
      if (type == name) text += letter;
    }
  }
  return text;
}
// The reverse of letters: "2o" gives the schema 2 type, then the OCI manifest type. An empty text
// gives an empty list, which stands for a destination that takes every type.
std::vector<std::string> typesOf(std::string_view text) {
  std::vector<std::string> types;
  for (const char c : text) {
    for (const auto& [name, letter] : kLetters) {
      if (c == letter) types.push_back(name);
    }
  }
  return types;
}

TEST(Conversion, OfOneImage) {
  const auto *gzip = &compression::Gzip, *zstd = &compression::Zstd;
  const compression::Algorithm* none = nullptr;
  // The source is a full media type, supported and forced are letters, and plan is either letters
  // or an error message. Schema 2 going to a destination that takes "s1" expects "s!1": s is
  // preferred and needs a conversion, 1 is left to try after it.
  const struct {
    const char *source, *supported, *forced;
    const compression::Algorithm* compression;
    bool encryption;
    const char *reason, *plan;
  } cases[] = {
      {kOciManifestType, "o2s", "", none, false, "", "o2s"},
      {kSchema1Type, "", "", none, false, "", "12so"},
      {kOciManifestType, "2o", "", none, true, "", "o"},
      {kSchema2Type, "o", "", none, false, "", "o!"},
      {kSchema2Type, "s1", "", none, false, "", "s!1"},
      {"application/json", "", "", none, false, "", "s2o1"},
      {kSchema2Type, "s", "o", none, false, "", "o!"},
      {kSchema2Type, "o2", "", zstd, false, "", "o!"},
      {kSchema2Type, "2s", "", gzip, false, "", "2s"},
      // A manifest that may not change keeps its format, whatever the destination says.
      {kSchema2Type, "", "", none, true, "signed", "2"},
      {kSchema2Type, "o", "o", none, false, "signed", "2"},
      {kSchema2Type, "2s", "", zstd, false, "",
       "compression using zstd required but the destination only supports MIME types "
       "[application/vnd.docker.distribution.manifest.v2+json, "
       "application/vnd.docker.distribution.manifest.v1+prettyjws], none of which support it"},
      {kSchema2Type, "2", "", none, true, "",
       "encryption required but the destination only supports MIME types "
       "[application/vnd.docker.distribution.manifest.v2+json], none of which support encryption"},
      {kSchema2Type, "2", "", zstd, true, "",
       "compression using zstd, and encryption, required but the destination only supports MIME types "
       "[application/vnd.docker.distribution.manifest.v2+json], none of which support both"},
      {kSchema2Type, "o", "2", none, true, "",
       "encryption required together with format application/vnd.docker.distribution.manifest.v2+json, which "
       "does not support encryption"},
      {kSchema2Type, "o", "2", zstd, false, "",
       "compression using zstd required together with format "
       "application/vnd.docker.distribution.manifest.v2+json, which does not support it"},
      {kSchema2Type, "o", "2", zstd, true, "",
       "compression using zstd, and encryption, required together with format "
       "application/vnd.docker.distribution.manifest.v2+json, which does not support both"},
      {kSchema2Type, "", "", &compression::Xz, false, "",
       "compression using Xz required, but none of the known manifest formats support it"},
  };
  for (const auto& c : cases) {
    // Only the first letter counts; without one the field stays empty and no format is forced.
    const auto forced = typesOf(c.forced);
    const auto plan = determineManifestConversion({.srcMIMEType = c.source,
                                                   .destSupportedManifestMIMETypes = typesOf(c.supported),
                                                   .forceManifestMIMEType = forced.empty() ? "" : forced[0],
                                                   .requestedCompressionFormat = c.compression,
                                                   .requiresOCIEncryption = c.encryption,
                                                   .cannotModifyManifestReason = c.reason});
    // An error has no plan to spell out, so the rest is skipped. A row that expects letters fails
    // here too if an error comes instead.
    if (!plan) {
      EXPECT_EQ(plan.error().Message(), c.plan);
      continue;
    }
    // The '!' can stand only behind the first letter, since the plan's one conversion flag is
    // about the preferred type.
    EXPECT_EQ(letters({plan->preferredMIMEType}) + (plan->preferredMIMETypeNeedsConversion ? "!" : "") +
                  letters(plan->otherMIMETypeCandidates),
              c.plan)
        << c.source << " to " << c.supported;
  }
}

TEST(Conversion, OfLists) {
  const struct {
    const char *current, *supported, *forced, *plan;
  } cases[] = {
      {kOciIndexType, "", "", "IL"},
      {kSchema2ListType, "oI2", "", "I"},
      {kSchema2ListType, "o2LI", "", "LI"},
      {kOciIndexType, "LI", kSchema2ListType, "L"},
      {kOciIndexType, "o2", "",
       "destination does not support any supported manifest list types "
       "([application/vnd.docker.distribution.manifest.list.v2+json "
       "application/vnd.oci.image.index.v1+json])"},
  };
  for (const auto& c : cases) {
    const auto plan = determineListConversion(c.current, typesOf(c.supported), c.forced);
    const std::string got =
        plan ? letters({plan->selectedListMIMEType}) + letters(plan->otherManifestMIMETypeCandidates)
             : plan.error().Message();
    EXPECT_EQ(got, c.plan);
  }
}

}  // namespace
}  // namespace copy
