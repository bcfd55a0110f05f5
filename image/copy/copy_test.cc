/*
 * Runs whole image copies and checks how each ended, which manifest was written, what each side
 * was asked for and what was reported. The first test goes through real transports in a scratch
 * directory. The others mostly set up two scripted places, put a small image in the source, hook
 * the destination's answers for reuse, blobs or manifests, and repeat this for the rows of a
 * table. A place keeps its hooks and contents from one copy to the next, so a test that copies
 * again either makes new places or builds on what it has set before.
 */
#include "image/copy/copy.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

#include "base/log.h"
#include "base/text.h"
#include "image/copy/copier.h"
#include "image/copy/scripted_testing.h"
#include "image/directory/directory.h"
#include "image/docker/archive/archive.h"
#include "image/oci/archive/archive.h"
#include "image/oci/layout/layout.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace copy {
namespace {

using image_testing::Read;
using image_testing::Write;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(Copy, BetweenTransports) {
  const Scratch scratch;
  const auto image = OciImage({{plainLayer()}, {gzipLayer(), manifest::kOciLayerGzipType}});
  const auto source = directory::NewReference(scratch.Path("source")).value();
  ASSERT_TRUE(Write(*source, image));
  AcceptAnything policy;
  Options options;
  options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
  StringWriter report;
  options.ReportWriter = &report;
  const auto layout = oci::layout::NewReference(scratch.Path("layout"), "x").value();
  const auto back = directory::NewReference(scratch.Path("back")).value();
  ASSERT_EQ(OutcomeOf(Image({}, policy, *layout, *source, options)), "success");
  const std::string config = image.blobs.back().first.Digest.String();
  EXPECT_EQ(report.text, fmt::format("Getting image source signatures\n"
                                     "Copying blob {}\nCopying blob {}\nCopying config {}\n"
                                     "Writing manifest to image destination\n",
                                     image.blobs[0].first.Digest, image.blobs[1].first.Digest, config));
  options.DestinationCtx.DirForceDecompress = true;
  ASSERT_EQ(OutcomeOf(Image({}, policy, *back, *layout, options)), "success");
  EXPECT_EQ(Read(*back)->blobs[0].second, plainLayer());
  EXPECT_EQ(Read(*back)->blobs[1].second, plainLayer());

  // What the destination has is not copied again.
  options.OptimizeDestinationImageAlreadyExists = true;
  // A new context replaces the old one as a whole, which also takes back the forced decompression.
  options.DestinationCtx = {.BlobInfoCacheDir = scratch.Path()};
  report.text.clear();
  ASSERT_EQ(OutcomeOf(Image({}, policy, *layout, *layout, options)), "success");
  EXPECT_THAT(report.text, HasSubstr("Skipping: image already present at destination\n"));

  // An archive is written anew: nothing in the old one counts as present.
  const auto archive = oci::archive::NewReference(scratch.Path("archive"), "x").value();
  // The second round finds the archive of the first in place, with the option for images already
  // present still on, and must write the two layers and the configuration again.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(OutcomeOf(Image({}, policy, *archive, *source, options)), "success");
    EXPECT_EQ(Read(*archive)->blobs.size(), 3u);
  }

  // A directory holds one image, and would lose it, and what else lies there, before it was read.
  report.text.clear();
  // Leads to the source directory by a detour through back, so comparing the two paths as text
  // would not show that they are the same.
  const auto again = directory::NewReference(scratch.Path("./back/../source/")).value();
  const auto inner = directory::NewReference(scratch.Path("source/inner")).value();
  const auto layout_there = oci::layout::NewReference(scratch.Path("source/layout"), "x").value();
  const auto archive_there = docker::archive::ParseReference(scratch.Path("source/archive:x:v1")).value();
  const auto docker_image = image_testing::MakeImage(manifest::kSchema2Type, {plainLayer()});
  for (const auto& from : {inner, layout_there}) ASSERT_TRUE(Write(*from, image));
  ASSERT_TRUE(Write(*archive_there, docker_image));
  for (const auto& from : {source, inner, layout_there, archive_there}) {
    EXPECT_THAT(OutcomeOf(Image({}, policy, *again, *from, options)),
                HasSubstr("cannot be copied onto itself"));
    // The refusal comes before the first line of the report, and the read that follows shows that
    // the image is still there.
    EXPECT_EQ(report.text, "");
    EXPECT_TRUE(Read(*from));
  }
}

// Errors from closing count even if everything was written. The texts nest: the destination's
// error stands outermost, then the source's, then that of the copy itself.
TEST(Copy, ClosingIsPartOfTheCopy) {
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{"a"}}));
  to->close_destination = Errorf("D");
  const auto copied = Copy(from, to);
  EXPECT_EQ(OutcomeOf(copied), " (dest: D)");
  // The error carries the manifest, so a caller can still learn what was written although the copy
  // did not end in success. Nothing had to change here, so it equals the source's.
  EXPECT_EQ(copied.error().As<NotClosedError>()->manifest, from->manifests[""].Manifest);
  from->close_source = Errorf("S");
  EXPECT_EQ(OutcomeOf(Copy(from, to)), " (dest: D):  (src: S)");
  from->manifests.clear();
  EXPECT_EQ(OutcomeOf(Copy(from, to)),
            " (dest: D):  (src: S): determining manifest MIME type for scripted:place: no manifest ");
}

// ---- Layers that are not read, or not in full ----

TEST(Copy, ReusesWhatTheDestinationHas) {
  const std::string oci = manifest::kOciLayerType;
  const digest::Digest other = digest::FromBytes("other");
  // Each row has the layer in the source, what the destination offers for it, and the type and
  // annotations that the new manifest must then give. The offer decides the compression part of
  // the type, except for encrypted layers and where it says nothing about compression.
  const struct {
    const char* name;
    TestLayer layer;
    ReusedBlob reused;  // an empty digest: the layer's own
    std::string type;
    std::map<std::string, std::string> annotations;
  } cases[] = {
      {"itself", {"x", oci + "+gzip"}, {.Size = 1}, oci + "+gzip", {}},
      {"in another compression",
       {"x", oci + "+gzip"},
       {.Digest = other,
        .Size = 7,
        .CompressionAlgorithm = &compression::Zstd,
        .CompressionAnnotations = {{"a", "b"}}},
       oci + "+zstd",
       {{"a", "b"}}},
      {"uncompressed",
       {"x", oci + "+gzip"},
       {.Digest = other, .Size = 7, .CompressionOperation = LayerCompression::kDecompress},
       oci,
       {}},
      {"whose table of contents is in another place",
       {"x", oci + "+gzip", {{"containerd.io/snapshot/stargz/toc.digest", other.String()}, {"mine", "1"}}},
       {.Digest = other,
        .Size = 7,
        .CompressionAlgorithm = &compression::ZstdChunked,
        .CompressionAnnotations = {{"io.vantor.zstd-chunked.manifest-checksum", other.String()}}},
       oci + "+zstd",
       {{"io.vantor.zstd-chunked.manifest-checksum", other.String()}, {"mine", "1"}}},
      // The cache takes ciphertext for something uncompressed, or compressed.
      {"encrypted, taken for uncompressed",
       {"x", oci + "+gzip+encrypted"},
       {.Size = 1, .CompressionOperation = LayerCompression::kDecompress},
       oci + "+gzip+encrypted",
       {}},
      {"encrypted, taken for compressed",
       {"x", oci + "+encrypted"},
       {.Size = 1,
        .CompressionOperation = LayerCompression::kCompress,
        .CompressionAlgorithm = &compression::Gzip},
       oci + "+encrypted",
       {}},
      {"encrypted, with the table of contents of the layer inside",
       {"x", oci + "+zstd+encrypted", {{"io.vantor.zstd-chunked.manifest-checksum", other.String()}}},
       {.Size = 1},
       oci + "+zstd+encrypted",
       {{"io.vantor.zstd-chunked.manifest-checksum", other.String()}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    // The second layer is substituted in any case, so that the list of layers is written anew.
    from->Add(OciImage({c.layer, {"second", oci}}));
    const digest::Digest first = digest::FromBytes("x");
    to->reuse = [&](const BlobInfo& info, const TryReusingBlobOptions& options) -> std::optional<ReusedBlob> {
      // Ciphertext cannot be compressed in another way without the key, so a substitute is allowed
      // for the unencrypted layers only.
      EXPECT_EQ(options.CanSubstitute, !isOciEncrypted(info.MediaType));
      // In these rows each annotated layer names a table of contents, so its digest must be passed
      // on whenever there are annotations, but not for an encrypted layer, where it belongs to the
      // content inside.
      EXPECT_EQ(options.TOCDigest.Empty(), isOciEncrypted(info.MediaType) || info.Annotations.empty());
      if (info.Digest != first) {
        return ReusedBlob{.Digest = digest::FromBytes("second, compressed"),
                          .Size = 3,
                          .CompressionOperation = LayerCompression::kCompress,
                          .CompressionAlgorithm = &compression::Gzip};
      }
      ReusedBlob reused = c.reused;
      if (reused.Digest.Empty()) reused.Digest = info.Digest;
      return reused;
    };
    std::vector<std::string> events;
    const auto copied =
        Copy(from, to,
             {.Progress =
                  [&](const ProgressProperties& p) {
                    // Stored as event number and digest, so that the events of one layer can be
                    // counted below. The interval of an hour keeps periodic reports from adding to
                    // them.
                    events.push_back(fmt::format("{} {}", static_cast<int>(p.Event), p.Artifact.Digest));
                  },
              .ProgressInterval = std::chrono::hours(1)});
    ASSERT_EQ(OutcomeOf(copied), "success");
    const auto layers = LayersOf(*copied);
    EXPECT_EQ(layers[0].MediaType, c.type);
    EXPECT_EQ(layers[0].Digest, c.reused.Digest.Empty() ? first : other);
    EXPECT_EQ(layers[0].Annotations, c.annotations);
    EXPECT_EQ(layers[1].MediaType, oci + "+gzip");
    EXPECT_EQ(from->Calls("GetBlob"), 1u);  // the configuration
    // A reused layer is reported once, under the digest that it has in the source and not under
    // that of its substitute.
    EXPECT_EQ(std::ranges::count(events, "3 " + first.String()), 1);
    EXPECT_EQ(std::ranges::count(events, "0 " + first.String()), 0);
  }
}

TEST(Copy, PullsLayersInPart) {
  // The rows are a partial pull that works, one that the destination gives up, an encrypted layer,
  // and a forced format. The field whole is how often the layer is then written in full: only the
  // first row gets by without.
  const struct {
    std::string type;
    bool fails;
    unsigned whole;
    std::string format = "";
  } cases[] = {{manifest::kOciLayerZstdType, false, 0},
               {manifest::kOciLayerZstdType, true, 1},
               {manifest::kOciLayerZstdType + std::string("+encrypted"), false, 1},
               {manifest::kOciLayerZstdType, false, 1, manifest::kSchema2Type}};  // which has no type for it
  for (const auto& c : cases) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{zstdLayer(), c.type}}));
    to->put_partial = [&](BlobChunkAccessor& accessor, const BlobInfo& info) -> Result<UploadedBlob> {
      const auto streams = TRY(accessor.GetBlobAt({}, info, {{0, 30}, {60, 10}}));
      while (Reader* stream = TRY(streams->Next())) TRY(Drain(*stream));
      // Fails after data has already moved, which is the harder case: the copy must still succeed
      // by reading the whole layer.
      if (c.fails) return Errorf("not this time");
      return UploadedBlob{info.Digest, info.Size};
    };
    EXPECT_EQ(OutcomeOf(Copy(from, to, {.ForceManifestMIMEType = c.format})), "success");
    EXPECT_EQ(to->Calls("PutBlob"), c.whole) << c.type << c.format;
  }
}

TEST(Copy, ForeignLayersStayWhereTheyAre) {
  for (const bool download : {false, true}) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{"x", manifest::kOciForeignLayerType, {}, {"https://example.com/x"}}}));
    to->properties.AcceptsForeignLayerURLs = true;
    const auto copied = Copy(from, to, {.DownloadForeignLayers = download});
    EXPECT_EQ(to->Calls("PutBlob"), download ? 1u : 0u);
    // The manifest is the same in both cases. A downloaded layer keeps its digest, so the list of
    // layers is not replaced and the URLs in it stay.
    EXPECT_EQ(*copied, from->manifests[""].Manifest);
  }
}

// Else the user would take them for encrypted, or the new keys for the right ones.
TEST(Copy, ForeignLayersThatAreNotEncryptedAreNamed) {
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  const std::string type = manifest::kOciForeignLayerType;
  from->Add(OciImage({{"x", type, {}, {"https://example.com/x"}},
                      {"y", type + "+encrypted", {}, {"https://example.com/y"}}}));
  to->properties.AcceptsForeignLayerURLs = true;
  // Without a choice no layer is to be encrypted and nothing is logged. Index 0 picks the layer
  // that is only passed on by its URL, index 1 the one whose type says that it is encrypted.
  const struct {
    std::optional<std::vector<int>> encrypt;
    std::string warning;
  } cases[] = {{{}, ""}, {{{0}}, "stays unencrypted"}, {{{1}}, "is encrypted already"}};
  for (const auto& c : cases) {
    std::string log;
    std::string* const before = logging::Capture(&log);
    const auto copied = Copy(from, to, {.OciEncryptConfig = {{}}, .OciEncryptLayers = c.encrypt});
    // Restored before the checks, since log is gone after each round and must not be written to
    // later.
    logging::Capture(before);
    EXPECT_EQ(OutcomeOf(copied), "success");
    EXPECT_THAT(log, HasSubstr(c.warning));
    // The empty warning of the first row is found in any text, so there only this count shows that
    // nothing was logged. In the others it shows that the layer that was not picked stays unnamed.
    EXPECT_EQ(std::ranges::count(log, '\n'), c.warning.empty() ? 0 : 1) << log;
  }
}

TEST(Copy, TheSourceMayReplaceItsLayers) {
  auto from = std::make_shared<Place>();
  from->Add(OciImage({{gzipLayer(), manifest::kOciLayerGzipType}}));
  // The manifest lists only the gzip layer, so the source must be given the plain blob as well, or
  // the replacement could not be read.
  const digest::Digest plain = digest::FromBytes(plainLayer());
  from->blobs[plain.String()] = plainLayer();
  const BlobInfo replacement{.Digest = plain,
                             .Size = static_cast<int64_t>(plainLayer().size()),
                             .MediaType = manifest::kOciLayerType};
  from->layers_for_copy = {replacement};
  const auto copied = Copy(from, std::make_shared<Place>());
  ASSERT_EQ(OutcomeOf(copied), "success");
  EXPECT_EQ(LayersOf(*copied)[0].Digest, plain);
  EXPECT_EQ(LayersOf(*copied)[0].MediaType, manifest::kOciLayerType);
  EXPECT_EQ(OutcomeOf(Copy(from, std::make_shared<Place>(), {.PreserveDigests = true})),
            "Copying this image would require changing layer representation, which we cannot do: "
            "\"Instructed to preserve digests\"");
  from->layers_for_copy = {replacement, replacement};
  EXPECT_EQ(OutcomeOf(Copy(from, std::make_shared<Place>())),
            "the source has 2 layers to copy for the 1 layers of the manifest");
}

// ---- Formats ----

TEST(Copy, TriesOtherFormatsOnlyWhenOneWasRefused) {
  // Makes a destination that refuses the given manifest types with the error "no" and accepts the
  // rest. For a refusal on account of the type the marked error is wrapped once more, so the
  // copier must find the mark inside the chain.
  const auto refuse = [](std::vector<std::string> types, bool for_its_type) {
    return [=](std::string_view manifest) -> Status {
      if (std::ranges::find(types, manifest::GuessMIMEType(manifest)) == types.end()) return {};
      const Error error = Errorf("no");
      return for_its_type ? Errorf("registry: {}", Wrap(RejectManifestType(error))) : error;
    };
  };
  const std::string oci = manifest::kOciManifestType, docker = manifest::kSchema2Type,
                    legacy = manifest::kSignedSchema1Type;
  // Only a refusal that is due to the type leads to the next format. A plain failure ends the
  // copy, and so does the refusal for a signed source, since a signature covers the exact manifest
  // and a conversion would make it void. In the last row the third format fails before it is sent,
  // as the test image has no history to convert.
  const struct {
    std::vector<std::string> refused;
    bool for_its_type;
    bool signed_source;
    std::string result;  // the type written, or the error
  } cases[] = {
      {{}, true, false, oci},
      {{oci}, true, false, docker},
      {{oci}, false, false, "writing manifest: no"},
      {{oci}, true, true, "writing manifest: registry: no"},
      {{oci, docker},
       true,
       false,
       "Uploading manifest failed, attempted the following formats: " + oci +
           "(writing manifest: registry: no), " + docker + "(writing manifest: registry: no), " + legacy +
           "(creating an updated image manifest: Cannot convert an image with 0 history entries to " +
           legacy + ")"},
  };
  for (const auto& c : cases) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{gzipLayer(), manifest::kOciLayerGzipType}}));
    if (c.signed_source) from->signatures[""] = {SimpleSigning{"s"}};
    to->properties.SupportedManifestMIMETypes = {oci, docker, legacy};
    to->put_manifest = refuse(c.refused, c.for_its_type);
    const auto copied = Copy(from, to);
    EXPECT_EQ(copied ? manifest::GuessMIMEType(*copied) : OutcomeOf(copied), c.result);
    if (copied) {
      // A converted manifest can name another configuration than the first attempt did, and that
      // one must have been written too.
      EXPECT_NE(to->Blob(manifest::FromBlob(*copied, c.result).value()->ConfigInfo().Digest), "missing");
    }
  }
}

// What the destination has may be compressed as only another format can tell.
TEST(Copy, TriesOtherFormatsForACompression) {
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(image_testing::MakeImage(manifest::kSchema2Type, {"x"}));
  to->properties.SupportedManifestMIMETypes = {manifest::kSchema2Type, manifest::kOciManifestType};
  // Offers a zstd blob in place of the layer. The source's docker format has no type for zstd, so
  // the copy has to move to the OCI format, though no manifest was refused.
  to->reuse = [](const BlobInfo&, const TryReusingBlobOptions&) {
    return ReusedBlob{
        .Digest = digest::FromBytes("y"), .Size = 1, .CompressionAlgorithm = &compression::Zstd};
  };
  const auto copied = Copy(from, to);
  ASSERT_EQ(OutcomeOf(copied), "success");
  EXPECT_EQ(LayersOf(*copied)[0].MediaType, manifest::kOciLayerZstdType);
}

// ---- Signatures, names and the policy ----

TEST(Copy, SignsWhatItWrote) {
  TestSigner alice("alice"), bob("bob"), nobody("nobody");
  const auto name = [](const char* text) { return reference::ParseNormalizedNamed(text).value(); };
  // Signatures are compared as signer, name and digest, joined by semicolons, with D for the
  // digest. Old signatures come first and are kept unless remove is set. An identity takes the
  // place of the destination's name in what is signed, but h.io/x, without a tag, is refused. With
  // neither name nor identity there is nothing to sign for.
  const struct {
    std::vector<signature::Signer*> signers;
    std::optional<reference::Named> destination, identity;
    bool remove;
    std::string report, signatures;  // the latter is "error: …" where it fails
  } cases[] = {
      {{},
       {},
       {},
       false,
       "Getting image source signatures\nChecking if image destination supports signatures\n",
       "old"},
      {{}, {}, {}, true, "", ""},
      {{&alice}, name("h.io/x:1"), {}, true, "Creating signature: by alice\n", "alice h.io/x:1 D"},
      {{&alice, &bob},
       name("h.io/x:1"),
       name("h.io/y:2"),
       false,
       "Creating signature 1: by alice\nCreating signature 2: by bob\nStoring signatures\n",
       "old;alice h.io/y:2 D;bob h.io/y:2 D"},
      {{&alice, &nobody},
       name("h.io/x:1"),
       {},
       true,
       "Creating signature 2: by nobody\n",
       "error: creating signature 2: no key"},
      {{&nobody}, name("h.io/x:1"), {}, true, "", "error: creating signature: no key"},
      {{&alice},
       {},
       {},
       true,
       "",
       "error: Cannot determine canonical Docker reference for destination scripted:place"},
      {{&alice},
       {},
       name("h.io/x"),
       true,
       "",
       "error: Sign identity must be a fully specified reference h.io/x"},
  };
  for (const auto& c : cases) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{"x"}}));
    from->signatures[""] = {SimpleSigning{"old"}};
    to->name = c.destination;
    StringWriter report;
    const auto copied = Copy(from, to,
                             {.RemoveSignatures = c.remove,
                              .Signers = c.signers,
                              .SignIdentity = c.identity,
                              .ReportWriter = &report});
    std::string got;
    if (!copied) got = "error: " + OutcomeOf(copied);
    // After an error this must add nothing: got then starts with the error, and a signature that
    // had been stored would be appended and spoil the comparison.
    for (const Signature& signature : to->signatures[""]) {
      got += (got.empty() ? "" : ";") + std::get<SimpleSigning>(signature).untrusted_signature;
    }
    // Only the digest of the manifest that was written becomes D, so a signature made over another
    // one would not match the row.
    if (copied) got = ReplaceAll(got, digest::FromBytes(*copied).String(), "D");
    EXPECT_EQ(got, c.signatures);
    EXPECT_THAT(report.text, HasSubstr(c.report));
    EXPECT_EQ(to->committed, copied.has_value());
  }
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{"x"}}));
  from->signatures[""] = {SimpleSigning{"old"}};
  // The text is the destination's reason for taking no signatures. The source has one and it was
  // not to be removed, so the copy stops before any call is recorded.
  to->properties.NoSignatures = "never";
  EXPECT_EQ(OutcomeOf(Copy(from, to)), "Can not copy signatures to scripted:place: never");
  EXPECT_EQ(to->Calls(""), 0u);
}

TEST(Copy, ThePolicyIsAskedFirst) {
  class Refuse : public signature::PolicyContext {
    Status IsRunningImageAllowed(const Context&, UnparsedImage&) override { return Errorf("never"); }
  } policy;
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{"x"}}));
  Options options;
  const Scratch scratch;
  options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
  EXPECT_EQ(OutcomeOf(Image({}, policy, *At(to), *At(from), options)), "Source image rejected: never");
  EXPECT_EQ(from->Calls("") + to->Calls(""), 0u);
}

TEST(Copy, ADigestInTheDestinationsNameIsKept) {
  auto from = std::make_shared<Place>();
  const auto image = OciImage({{plainLayer()}});
  from->Add(image);
  const auto copy_to = [&](const digest::Digest& digest) {
    auto to = std::make_shared<Place>();
    to->name = reference::WithDigest(reference::ParseNormalizedNamed("h.io/x").value(), digest).value();
    // On its own this wish would turn the plain layer into a compressed one, and the manifest
    // would get another digest than the name promises.
    to->properties.DesiredLayerCompression = LayerCompression::kCompress;
    return Copy(from, to);
  };
  // The name has the digest of the source's manifest, so the manifest must arrive unchanged and
  // the wish for compression is passed over. A digest of something else cannot be met, and the
  // copy fails.
  EXPECT_EQ(copy_to(digest::FromBytes(image.manifest)).value(), image.manifest);
  EXPECT_EQ(OutcomeOf(copy_to(digest::FromBytes("x"))),
            "Digest of source image's manifest would not match destination reference");
}

TEST(Copy, LegacyNamesFollowTheImage) {
  const digest::Digest layer = digest::FromBytes(gzipLayer());
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->blobs[layer.String()] = gzipLayer();
  from->manifests[""] = {Schema1Manifest({layer}, "old/name"), manifest::kSignedSchema1Type};
  to->name = reference::ParseNormalizedNamed("h.io/new/name:2").value();
  // Only the path goes into the name: h.io/new/name:2 gives new/name, without host and tag. That
  // changes the manifest, which is why the same copy is refused below when digests are to be kept.
  EXPECT_THAT(Copy(from, to).value(), AllOf(HasSubstr("\"new/name\""), Not(HasSubstr("old/name"))));
  EXPECT_THAT(
      OutcomeOf(Copy(from, to, {.PreserveDigests = true})),
      StartsWith("Copying a schema1 image with an embedded Docker reference to scripted:h.io/new/name:2 "
                 "(Docker reference h.io/new/name:2) would change the manifest, which we cannot do"));
}

TEST(Copy, WarnsOfImagesThatCannotRunThere) {
  for (const bool fits : {false, true}) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage({{"x"}}, fits ? "arm64" : "riscv64"));
    to->properties.MustMatchRuntimeOS = true;
    Options options;
    // Fixes the platform to compare with, so that the result does not depend on the machine that
    // runs the test.
    options.DestinationCtx.ArchitectureChoice = "arm64";
    options.DestinationCtx.OSChoice = "linux";
    options.DestinationCtx.DockerBearerRegistryToken = Secret("hidden");
    std::string log;
    std::string* const before = logging::Capture(&log);
    const auto copied = Copy(from, to, options);
    logging::Capture(before);
    EXPECT_EQ(OutcomeOf(copied), "success");
    // The mismatch leads to a warning and not to a failure: it is logged for riscv64 only, and
    // both copies succeed.
    EXPECT_EQ(log.find("Image operating system mismatch: image uses OS") == log.npos, fits) << log;
    EXPECT_THAT(log, Not(HasSubstr("hidden")));
  }
}

TEST(Copy, RefusesOptionsThatMakeNoSense) {
  auto from = std::make_shared<Place>();
  from->Add(OciImage({{"x"}}));
  // The selection is cast past both ends of its range, since a test for large values alone would
  // let -1 through. An empty list of layers to encrypt stands for all layers, so it needs keys as
  // a filled one does.
  const struct {
    Options options;
    std::string error;
  } cases[] = {
      {{.ImageListSelection = static_cast<ImageListSelection>(3)},
       "Invalid value for options.ImageListSelection: 3"},
      {{.ImageListSelection = static_cast<ImageListSelection>(-1)},
       "Invalid value for options.ImageListSelection: -1"},
      {{.OciEncryptLayers = std::vector<int>()},
       "layers are to be encrypted, but no keys were given to encrypt them with"},
      {{.ForceCompressionFormat = true},
       "cannot use ForceCompressionFormat with undefined default compression format"},
      {{.EnsureCompressionVariantsExist = {{&compression::Zstd, {}}}},
       "EnsureCompressionVariantsExist is not implemented when not creating a multi-architecture image"},
  };
  for (const auto& c : cases) EXPECT_EQ(OutcomeOf(Copy(from, std::make_shared<Place>(), c.options)), c.error);
}

// Whoever gives a writer for the report need not expect two threads in it.
TEST(Copy, ReportsOneLineAtATime) {
  class Narrow : public Writer {
   public:
    Status Write(std::string_view data) override {
      // Tries the lock without waiting, so a second thread inside Write fails the check instead of
      // queueing up unseen.
      const std::unique_lock alone(mutex_, std::try_to_lock);
      EXPECT_TRUE(alone.owns_lock()) << data;
      return Context().Sleep(std::chrono::milliseconds(1));  // for the other layers to come
    }

   private:
    std::mutex mutex_;
  } report;
  auto from = std::make_shared<Place>();
  from->Add(OciImage({{"a"}, {"b"}, {"c"}, {"d"}, {"e"}, {"f"}}));
  EXPECT_EQ(OutcomeOf(Copy(from, std::make_shared<Place>(), {.ReportWriter = &report})), "success");
}

// A registry may fail when a layer arrives several times at once. The other layers do not wait for it.
TEST(Copy, EqualLayersFollowTheFirst) {
  auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
  from->Add(OciImage({{"same"}, {"same"}, {"same"}, {"other"}}));
  const digest::Digest same = digest::FromBytes("same");
  std::atomic<bool> there = false;
  Semaphore other(0);
  to->reuse = [&](const BlobInfo& info, const TryReusingBlobOptions&) -> std::optional<ReusedBlob> {
    if (info.Digest != same || !there) return std::nullopt;
    return ReusedBlob{.Digest = same, .Size = info.Size};
  };
  to->put = [&](const Context& ctx, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
    TRY(Drain(stream));
    // The first of the equal layers waits here for a unit that another blob's arrival releases. If
    // the last layer had to wait for it, neither could go on until the deadline of 30 seconds
    // failed the copy.
    if (info.Digest == same) TRY(other.Acquire(ctx));
    other.Release();
    if (info.Digest == same) there = true;
    return UploadedBlob{info.Digest, info.Size};
  };
  EXPECT_EQ(OutcomeOf(Copy(from, to, {}, Context().WithTimeout(std::chrono::seconds(30)))), "success");
  // Of the three equal layers one is written. The other two wait for it and then find it through
  // the reuse hook.
  EXPECT_EQ(to->Calls("PutBlob " + same.String()), 1u);
}

// How many blobs are on their way at once.
TEST(Copy, LimitsWhatRunsAtOnce) {
  std::vector<TestLayer> layers;
  for (int i = 0; i < 10; ++i) layers.push_back({fmt::format("layer {}", i)});
  // A limit of 0 leaves the default, which is six here. A source or destination that takes one
  // call at a time brings it down to one, whatever the limit says, and the caller's semaphore
  // allows as many as it has units, two here.
  const struct {
    bool source_alone, destination_alone, shared;
    unsigned limit;
    int most;
  } cases[] = {{false, false, false, 0, 6}, {false, false, false, 3, 3}, {true, false, false, 3, 1},
               {false, true, false, 0, 1},  {false, false, true, 0, 2},  {true, false, true, 0, 1}};
  for (const auto& c : cases) {
    auto from = std::make_shared<Place>(), to = std::make_shared<Place>();
    from->Add(OciImage(layers));
    from->thread_safe_get = !c.source_alone;
    to->properties.HasThreadSafePutBlob = !c.destination_alone;
    Semaphore shared(2);
    std::mutex mutex;
    std::condition_variable changed;
    int running = 0, most = 0;
    to->put = [&](const Context&, Reader& stream, const BlobInfo& info) -> Result<UploadedBlob> {
      TRY(Drain(stream));
      std::unique_lock lock(mutex);
      most = std::max(most, ++running);
      changed.notify_all();
      // Those that may run beside this one come; more than those would be seen by the last of them.
      changed.wait_for(lock, std::chrono::seconds(10), [&] { return most >= c.most; });
      --running;
      return UploadedBlob{info.Digest, info.Size};
    };
    Options options{.MaxParallelDownloads = c.limit};
    if (c.shared) options.ConcurrentBlobCopiesSemaphore = &shared;
    EXPECT_EQ(OutcomeOf(Copy(from, to, options)), "success");
    EXPECT_EQ(most, c.most);
    // Both units can be had at once only if each layer has released its own; the deadline turns a
    // lost unit into a failure.
    EXPECT_TRUE(shared.Acquire(Context().WithTimeout(std::chrono::seconds(5)), 2));  // all given back
  }

  auto from = std::make_shared<Place>();
  from->Add(OciImage(layers));
  from->thread_safe_get = false;
  // A semaphore without units lets nothing start. It must be asked even though the source already
  // limits the copy to one blob at a time, so the copy ends at the deadline.
  Semaphore taken(0);
  EXPECT_EQ(OutcomeOf(Copy(from, std::make_shared<Place>(), {.ConcurrentBlobCopiesSemaphore = &taken},
                           Context().WithTimeout(std::chrono::milliseconds(20)))),
            "acquiring semaphore for concurrent blob copies: context deadline exceeded");
}

}  // namespace
}  // namespace copy
