// Manifest lists.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "image/copy/scripted_testing.h"
#include "image/directory/directory.h"
#include "image/docker/errors.h"
#include "image/manifest/list.h"
#include "image/manifest/oci_index.h"
#include "image/manifest/schema2_list.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace copy {
namespace {

using manifest::kOciIndexType;
using manifest::kOciManifestType;
using manifest::kSchema2ListType;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

// The type is guessed from the text itself, so a caller can pass on what Copy returned without
// knowing which list format was written.
std::unique_ptr<manifest::List> listOf(const std::string& text) {
  return manifest::ListFromBlob(text, manifest::GuessMIMEType(text)).value();
}

// A list of one image for each architecture, formatted as no program of ours writes it.
struct ListPlace {
  // Each image goes into the place under its own digest and the list under the empty key, where
  // Copy finds it as the top-level manifest. Entry i of the list, digests[i] and architectures[i]
  // belong together, and the tests rely on that order.
  explicit ListPlace(const std::vector<std::string>& architectures = {"amd64", "arm64"},
                     const std::vector<TestLayer>& more_layers = {}) {
    std::vector<manifest::Descriptor> descriptors;
    for (size_t i = 0; i < architectures.size(); ++i) {
      // The number in the text makes the first layer differ from image to image, so two images of
      // one architecture still get different digests. IntoADirectoryThatHoldsItAlready computes
      // the layer digests again from this same text.
      std::vector<TestLayer> layers = {{fmt::format("layer {}", i)}};
      layers.insert(layers.end(), more_layers.begin(), more_layers.end());
      const auto image = OciImage(layers, architectures[i]);
      digests.push_back(digest::FromBytes(image.manifest));
      place->Add(image, digests.back().String());
      descriptors.push_back(
          {.MediaType = kOciManifestType,
           .Digest = digests.back(),
           .Size = static_cast<int64_t>(image.manifest.size()),
           .Platform = manifest::Platform{.Architecture = architectures[i], .OS = "linux"}});
    }
    // With the added newline the text differs from its own serialized form. A copy that serialized
    // an unchanged list again, instead of passing on the original bytes, would therefore return
    // another text and another digest.
    text = manifest::OCI1IndexFromComponents(descriptors, {}).Serialize() + "\n";
    place->manifests[""] = {text, kOciIndexType};
  }
  // This initializer runs before the constructor's body, although it stands below it, so the body
  // can already fill the place.
  std::shared_ptr<Place> place = std::make_shared<Place>();
  std::vector<digest::Digest> digests;
  std::string text;
};

constexpr auto kAll = ImageListSelection::kAllImages;

// Without an ImageListSelection, Copy picks the one image that suits the source context and writes
// no list.
TEST(CopyList, OneImageForThePlatform) {
  ListPlace from;
  auto to = std::make_shared<Place>();
  Options options;
  options.SourceCtx.ArchitectureChoice = "arm64";
  options.SourceCtx.OSChoice = "linux";
  // arm64 is the second of the default architectures, hence digests[1]. The chosen image is then
  // stored under the empty key, as the destination's only manifest.
  EXPECT_EQ(Copy(from.place, to, options).value(), from.place->manifests[from.digests[1].String()].Manifest);
  EXPECT_EQ(to->manifests.size(), 1u);
  EXPECT_TRUE(to->manifests.contains(""));

  // A name with the digest of the list is no reason to refuse its image.
  to->name =
      reference::WithDigest(reference::ParseNormalizedNamed("h.io/x").value(), digest::FromBytes(from.text))
          .value();
  EXPECT_EQ(OutcomeOf(Copy(from.place, to, options)), "success");

  options.SourceCtx.ArchitectureChoice = "s390x";
  EXPECT_THAT(
      OutcomeOf(Copy(from.place, to, options)),
      StartsWith("choosing an image from manifest list scripted:place: no image found in image index"));
}

TEST(CopyList, UnchangedToTheLetter) {
  // Other programs do not mark zstd images as ours does.
  ListPlace from({"amd64", "arm64"}, {{zstdLayer(), manifest::kOciLayerZstdType}});
  // The signature is a reason not to modify the list, so copyMultipleImages clears
  // UpdateCompressionAlgorithms in its edits. If it kept them, the zstd images would get a mark in
  // the list, the updated list would no longer serialize like the original, and writeList would
  // return an error.
  from.place->signatures[""] = {SimpleSigning{"of the list"}};
  const struct {
    Options options;
    // How many images must arrive. The list itself is stored beside them, so with one chosen image
    // the destination ends up with 1 + 1 = 2 manifests.
    size_t images;
    std::string report;
  } cases[] = {
      {{.ImageListSelection = kAll}, 2, "Copying 2 images generated from 2 images in list\n"},
      {{.ImageListSelection = ImageListSelection::kCopySpecificImages, .Instances = {from.digests[1]}},
       1,
       "Copying 1 images generated from 2 images in list\nCopying image " + from.digests[1].String() +
           " (1/1)\n"},
      {{.ImageListSelection = ImageListSelection::kCopySpecificImages},
       0,
       "Copying 0 images generated from 2 images in list\nWriting manifest list to image destination\n"
       "Storing list signatures\n"},
  };
  for (const auto& c : cases) {
    auto to = std::make_shared<Place>();
    StringWriter report;
    Options options = c.options;
    options.ReportWriter = &report;
    // The list keeps its entries for images that were not chosen. It is written byte for byte even
    // when one or none of the images it names was copied.
    EXPECT_EQ(Copy(from.place, to, options).value(), from.text);
    EXPECT_EQ(to->manifests[""].Manifest, from.text);
    EXPECT_EQ(to->manifests.size(), 1 + c.images);
    EXPECT_EQ(to->signatures[""], from.place->signatures[""]);
    EXPECT_THAT(report.text, HasSubstr(c.report));
  }

  // A list can be long, and its copy ends with its context even where no image is copied.
  Cancelable ended;
  // The last case chooses no instance, so the loop over the copies, which checks the context
  // before each image, has no turn. The context is also checked for each instance of the list,
  // chosen or not, while the details are gathered.
  ended.Cancel();
  auto to = std::make_shared<Place>();
  EXPECT_THAT(OutcomeOf(Copy(from.place, to, cases[2].options, ended.Get())), HasSubstr("context canceled"));
  EXPECT_TRUE(to->manifests.empty());
}

// A directory gives up its old image when the first part of the new one arrives. What was found there before
// and left out of the copy would be missing.
TEST(CopyList, IntoADirectoryThatHoldsItAlready) {
  const Scratch scratch;
  ListPlace from;
  AcceptAnything policy;
  Options options{.ImageListSelection = kAll, .OptimizeDestinationImageAlreadyExists = true};
  options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
  const auto to = directory::NewReference(scratch.Path("image")).value();
  // The first round fills the directory and the second meets the same image there. Both have to
  // succeed, and the checks below look at what the second round left behind.
  for (int i = 0; i < 2; ++i)
    ASSERT_EQ(OutcomeOf(Image({}, policy, *to, *At(from.place), options)), "success");
  const auto written = to->NewImageSource({}, {}).value();
  for (size_t i = 0; i < 2; ++i) {
    EXPECT_TRUE(written->GetManifest({}, from.digests[i]));
    const BlobInfo layer{.Digest = digest::FromBytes(fmt::format("layer {}", i))};
    EXPECT_TRUE(written->GetBlob({}, layer, SharedNoCache()));
  }
}

// Registries may refuse to write a tag twice. But only what is written gets signatures.
TEST(CopyList, WhatIsThereIsNotPushedAgain) {
  TestSigner alice("alice");
  const struct {
    // The second and third cases change the list on its way, by compressing layers or by
    // converting it to the Docker type. What the destination holds must therefore be compared with
    // the list as it would be written, not with the source's text.
    ImageDestination::Properties properties;
    std::vector<Signature> signatures;
    std::vector<signature::Signer*> signers;
    // Part of the second copy's outcome. The parentheses come from writeList, which reports each
    // attempt as the type followed by the error in parentheses.
    std::string second;
  } cases[] = {
      {{}, {}, {}, "success"},
      {{.DesiredLayerCompression = LayerCompression::kCompress}, {}, {}, "success"},  // as it was changed
      {{.SupportedManifestMIMETypes = {manifest::kSchema2Type, kSchema2ListType}}, {}, {}, "success"},
      {{}, {SimpleSigning{"s"}}, {}, "(the tag is there)"},
      {{}, {}, {&alice}, "(the tag is there)"},
  };
  for (const auto& c : cases) {
    ListPlace from;
    from.place->signatures[""] = c.signatures;
    auto to = std::make_shared<Place>();
    to->properties = c.properties;
    to->name = reference::ParseNormalizedNamed("h.io/x:1").value();
    const Options options{
        .Signers = c.signers, .ImageListSelection = kAll, .OptimizeDestinationImageAlreadyExists = true};
    const auto first = Copy(from.place, to, options);
    ASSERT_EQ(OutcomeOf(first), "success");
    // Set only after the first copy, so that one can write its list. From here on single images
    // are still taken but lists are refused, and the second copy succeeds only if it does not push
    // the list. With signatures or signers the destination is not asked for its list, so the push
    // is tried and fails.
    to->put_manifest = [](std::string_view m) -> Status {
      if (manifest::MIMETypeIsMultiImage(manifest::GuessMIMEType(m))) return Errorf("the tag is there");
      return {};
    };
    const auto second = Copy(from.place, to, options);
    EXPECT_THAT(OutcomeOf(second), HasSubstr(c.second)) << "case " << &c - cases;
    // A failed second copy falls back to the first result, so this line tells something only where
    // the second succeeded: a skipped list is returned with the same text as a written one.
    EXPECT_EQ(second.value_or(*first), *first);
  }
}

// Images, and their signatures, go under the digest that they have at the destination.
TEST(CopyList, NamesTheImagesAsWritten) {
  ListPlace from;
  auto to = std::make_shared<Place>();
  // Compression gives each image a new manifest and so a new digest and size, which the list has
  // to take over.
  to->properties.DesiredLayerCompression = LayerCompression::kCompress;
  const std::string written = Copy(from.place, to, {.ImageListSelection = kAll}).value();
  const auto list = listOf(written);
  for (size_t i = 0; i < 2; ++i) {
    const digest::Digest instance = list->Instances()[i];
    EXPECT_NE(instance, from.digests[i]);
    // The manifest is looked up under the digest that the written list names. Hashing it again
    // proves that the list, the key and the bytes agree.
    const std::string& manifest = to->manifests[instance.String()].Manifest;
    EXPECT_EQ(digest::FromBytes(manifest), instance);
    EXPECT_EQ(LayersOf(manifest)[0].MediaType, manifest::kOciLayerGzipType);
    EXPECT_EQ(list->Instance(instance)->Size, static_cast<int64_t>(manifest.size()));
  }
  EXPECT_EQ(to->manifests.size(), 3u);

  // The list is now signed, but compression still changes the digests in it. The type stays the
  // OCI index, yet the text would differ from the original, and writeList refuses that with the
  // same message as a conversion.
  from.place->signatures[""] = {SimpleSigning{"s"}};
  EXPECT_EQ(
      OutcomeOf(Copy(from.place, to, {.ImageListSelection = kAll})),
      "Manifest list must be converted to type \"application/vnd.oci.image.index.v1+json\" to be written to "
      "destination, but we cannot modify it: \"Would invalidate signatures\"");
  // Assigning whole properties also drops the compression asked for above. What forces a change
  // now is that the destination takes no OCI index, and this is known from the conversion plan
  // before the first image.
  to->properties = {.SupportedManifestMIMETypes = {kOciManifestType, kSchema2ListType}};
  // Forgets the calls of the earlier copies, so that the count below covers only the next one.
  from.place->calls.clear();
  EXPECT_THAT(OutcomeOf(Copy(from.place, to, {.ImageListSelection = kAll})),
              AllOf(HasSubstr("must be converted to type \"" + std::string(kSchema2ListType)),
                    HasSubstr("Would invalidate signatures")));
  EXPECT_EQ(from.place->Calls(""), 0u);  // before anything was copied
}

TEST(CopyList, AddsMissingCompressions) {
  // The copies come in this order: image 0, its zstd clone, image 1, image 2, its zstd clone. That
  // makes five, with the clones as numbers 2 and 5. Image 1 gets no clone because the one of image
  // 0 has already entered zstd for amd64.
  ListPlace from({"amd64", "amd64", "arm64"});
  auto to = std::make_shared<Place>();
  to->properties.DesiredLayerCompression = LayerCompression::kCompress;
  StringWriter report;
  Options options{.ReportWriter = &report, .ImageListSelection = kAll};
  options.EnsureCompressionVariantsExist = {{&compression::Zstd, 3}, {&compression::Gzip, {}}};
  const auto list = listOf(Copy(from.place, to, options).value());
  // Both architectures had gzip; zstd is added once for each.
  EXPECT_THAT(report.text, AllOf(HasSubstr("Copying 5 images generated from 3 images in list\n"),
                                 HasSubstr("Replicating image " + from.digests[0].String() + " (2/5)\n"),
                                 HasSubstr("Replicating image " + from.digests[2].String() + " (5/5)\n")));
  std::string got;
  for (const digest::Digest& instance : list->Instances()) {
    const auto details = list->Instance(instance).value();
    // The names come from the entry in the list, while the "z" comes from the layer type in the
    // stored manifest, so the string shows whether the two agree.
    got += details.ReadOnly.Platform->Architecture + "/" +
           Join(details.ReadOnly.CompressionAlgorithmNames, ",") +
           (LayersOf(to->manifests[instance.String()].Manifest)[0].MediaType == manifest::kOciLayerZstdType
                ? "z "
                : " ");
  }
  // Copies and clones were made in turn, but an added entry stands behind the updated ones in the
  // written list.
  EXPECT_EQ(got, "amd64/gzip amd64/gzip arm64/gzip amd64/zstdz arm64/zstdz ");

  // The compression variants are still set, and prepareInstanceCopies refuses them together with
  // chosen images before it looks at any instance.
  options.ImageListSelection = ImageListSelection::kCopySpecificImages;
  EXPECT_EQ(OutcomeOf(Copy(from.place, to, options)),
            "preparing instances for copy: EnsureCompressionVariantsExist is not implemented for "
            "CopySpecificImages");
}

TEST(CopyList, OtherFormatsAfterARefusalOnly) {
  ListPlace from;
  const std::string oci = kOciIndexType, docker = kSchema2ListType;
  const struct {
    std::vector<std::string> supported;
    std::string forced;
    std::function<Status(std::string_view)> put;
    // The type of the written list if the copy succeeds, otherwise the whole error message.
    std::string result;
  } cases[] = {
      {{}, "", nullptr, oci},
      {{}, kOciManifestType, nullptr, oci},
      {{}, manifest::kSchema2Type, nullptr, docker},
      {{manifest::kSchema2Type},
       "",
       nullptr,
       "copying multiple images: destination transport \"scripted\" does not support copying multiple images "
       "as a group"},
      {{},
       "",
       [&](std::string_view m) -> Status {
         // Only the OCI index is turned down, with an error that could be about the format, so
         // writeList goes on to the next candidate and the Docker list is written.
         if (manifest::GuessMIMEType(m) == oci) return Errorf("no index here");
         return {};
       },
       docker},
      {{},
       "",
       [&](std::string_view m) -> Status {
         // Both list types are turned down while the images still pass. The error then names the
         // attempts in the order they were made.
         if (manifest::MIMETypeIsMultiImage(manifest::GuessMIMEType(m))) return Errorf("no lists here");
         return {};
       },
       "Uploading manifest list failed, attempted the following formats: " + oci + "(no lists here), " +
           docker + "(no lists here)"},
  };
  for (const auto& c : cases) {
    auto to = std::make_shared<Place>();
    to->properties.SupportedManifestMIMETypes = c.supported;
    to->put_manifest = c.put;
    const auto copied = Copy(from.place, to, {.ForceManifestMIMEType = c.forced, .ImageListSelection = kAll});
    EXPECT_EQ(copied ? manifest::GuessMIMEType(*copied) : OutcomeOf(copied), c.result);
  }
}

// Another format would hide the trouble, and the list would arrive with another digest.
TEST(CopyList, TroubleIsNoRefusal) {
  ListPlace from;
  const Error troubles[] = {
      ErrDeadlineExceeded,
      docker::ErrRegistryTooManyRequests,
      Error::Of(docker::unexpectedHTTPStatusError{"503 Service Unavailable"}),
      Error::Of(docker::RegistryError{docker::CodeFor("TOOMANYREQUESTS"), "later", ""}),
      Error::Of(docker::RegistryError{docker::CodeFor("MANIFEST_BLOB_UNKNOWN"), "not yet", ""}),
      Error::Of(docker::RegistryError{docker::CodeFor("BLOB_UNKNOWN"), "not yet", ""}),
      Error::Of(docker::RegistryError{docker::CodeFor("UNAUTHORIZED"), "who are you?", ""}),
      Error::Of(docker::RegistryError{docker::CodeFor("DENIED"), "over quota", ""}),
      Errorf("StatusCode: 429{}",
             Hide(Error::Of(docker::unexpectedHTTPResponseError{Errorf("x"), 429, ""})))};
  for (const Error& trouble : troubles) {
    auto to = std::make_shared<Place>();
    // The Docker list would be accepted. If writeList went on to another format after one of these
    // errors, the copy would succeed and the expectation below would fail.
    to->put_manifest = [&](std::string_view m) -> Status {
      // The trouble sits beneath another message, as a transport might report it, so it has to be
      // recognized through the wrapping and not by the outermost error.
      if (manifest::GuessMIMEType(m) == kOciIndexType) return Errorf("uploading: {}", Wrap(trouble));
      return {};
    };
    EXPECT_EQ(OutcomeOf(Copy(from.place, to, {.ImageListSelection = kAll})),
              "writing manifest list: uploading: " + trouble.Message());
  }
}

TEST(CopyList, TellsWhichImageFailed) {
  ListPlace from;
  // The list still names the second image, but its manifest is gone. The first image is copied
  // before the failure, and numbers in messages start at 1, hence 2/2.
  from.place->manifests.erase(from.digests[1].String());
  EXPECT_THAT(OutcomeOf(Copy(from.place, std::make_shared<Place>(), {.ImageListSelection = kAll})),
              StartsWith("copying image 2/2 from manifest list: determining manifest MIME type for"));
}

}  // namespace
}  // namespace copy
