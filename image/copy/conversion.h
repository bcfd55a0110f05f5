// In which format an image or a list is written: what the destination takes, what encryption and compression
// need, and the source's own format first, because a manifest that stays as it is keeps its digest.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "image/types/types.h"

namespace copy {

// Strings without repeats, in the order in which they came.
class orderedSet {
 public:
  void append(const std::string& value) {
    if (std::ranges::find(list_, value) == list_.end()) list_.push_back(value);
  }
  const std::vector<std::string>& List() const { return list_; }

 private:
  std::vector<std::string> list_;  // short: formats and platforms
};

struct manifestConversionPlan {
  std::string preferredMIMEType;
  bool preferredMIMETypeNeedsConversion = false;
  std::vector<std::string> otherMIMETypeCandidates;  // to try in this order when it is refused
};

// Whether the manifest is a list.
Result<bool> isMultiImage(const Context& ctx, UnparsedImage& image);

struct manifestConversionInputs {
  std::string srcMIMEType;
  std::vector<std::string> destSupportedManifestMIMETypes;  // empty: all
  std::string forceManifestMIMEType;                        // empty: none
  const compression::Algorithm* requestedCompressionFormat = nullptr;
  bool requiresOCIEncryption = false;
  std::string cannotModifyManifestReason;  // empty: it may be changed
};
Result<manifestConversionPlan> determineManifestConversion(const manifestConversionInputs& in);

struct listConversionPlan {
  std::string selectedListMIMEType;
  std::vector<std::string> otherManifestMIMETypeCandidates;
};
Result<listConversionPlan> determineListConversion(const std::string& currentListMIMEType,
                                                   const std::vector<std::string>& destSupportedMIMETypes,
                                                   const std::string& forcedListMIMEType);

}  // namespace copy
