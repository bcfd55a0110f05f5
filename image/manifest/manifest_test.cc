/*
 * Checks the rules for manifests of one image: guessing the type, digests of signed documents,
 * reuse of compressed blobs, parsing and writing, layer edits, artifacts, inspection and the
 * legacy chain of schema 1. Many tests run a table of cases in which an empty error text means
 * success. Two helpers build input: signatureMember writes a signature by hand with any length and
 * tail, which allows documents that no signer would make, and schema1 turns pairs of IDs into a
 * manifest with one layer for each record.
 */
#include "image/manifest/manifest.h"

#include <gtest/gtest.h>

#include "base/json.h"
#include "base/text.h"
#include "image/manifest/list.h"
#include "image/manifest/oci.h"
#include "image/manifest/schema1.h"
#include "image/manifest/schema2.h"
#include "keylon/key.h"
#include "tests/support/message.h"

namespace manifest {
namespace {

using compression::Algorithm;
// kChunked has zstd as its base, which matters wherever a variant may stand in for it. kXz is a
// compression that none of the manifest formats here can express.
constexpr Algorithm kGzip("gzip", "gzip", "", nullptr, nullptr), kZstd("zstd", "zstd", "", nullptr, nullptr),
    kChunked("zstd:chunked", "zstd", "", nullptr, nullptr), kXz("Xz", "Xz", "", nullptr, nullptr);

// 64 characters is the length of a SHA-256 in hexadecimal, which schema 1 demands of its image IDs
// too.
std::string id(char c) { return std::string(64, c); }
digest::Digest sha(char c) { return digest::Digest("sha256:" + id(c)); }

TEST(Manifest, GuessesTypes) {
  // The rows follow the steps of the guess. A version given as a string fails the first decoding,
  // and a configuration given as a list fails only the second. Null signatures count as absent and
  // empty ones as present. A schema 1 media type beside version 2 is passed over, so that document
  // ends up as an OCI manifest.
  const struct {
    std::string document, type;
  } cases[] = {
      {"", ""},
      {"[]", ""},
      {R"({"schemaVersion":"2"})", ""},
      {R"({"schemaVersion":3})", ""},
      {R"({"schemaVersion":1})", kSchema1Type},
      {R"({"schemaVersion":1,"signatures":null})", kSchema1Type},
      {R"({"schemaVersion":1,"signatures":[]})", kSignedSchema1Type},
      {R"({"schemaVersion":1,"mediaType":"application/vnd.oci.image.index.v1+json"})", kOciIndexType},
      {R"({"schemaVersion":2,"mediaType":"application/vnd.docker.distribution.manifest.v1+json"})",
       kOciManifestType},
      {R"({"schemaVersion":2,"config":[]})", ""},
      {R"({"schemaVersion":2,"config":{"mediaType":"application/vnd.docker.container.image.v1+json"}})",
       kSchema2Type},
      {R"({"schemaVersion":2,"config":{"mediaType":"T"},"manifests":[{}]})", "T"},
      {R"({"schemaVersion":2,"config":{"mediaType":"T"},"manifests":[]})", kOciManifestType},
      {R"({"schemaVersion":2,"manifests":[{}]})", kOciIndexType},
      {R"({"schemaVersion":2,"manifests":{}})", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(GuessMIMEType(c.document), c.type) << c.document;
  EXPECT_EQ(NormalizedMIMEType(""), kSignedSchema1Type);
  EXPECT_EQ(NormalizedMIMEType(kOciIndexType), kOciIndexType);
}

std::string signatureMember(std::string_view tail, size_t length) {
  // These two values decide which text counts as signed: the first so many bytes of the document,
  // then the tail. Both travel encoded, the tail once more inside the encoded header.
  const std::string header =
      fmt::format(R"({{"formatLength":{},"formatTail":"{}","time":"2016-01-01T00:00:00Z"}})", length,
                  keylon::joseBase64UrlEncode(tail));
  // The signature "AA" is a mere filler. The honest document below is accepted with it, since a
  // digest depends on the length and the tail. The doubled braces are the escapes of fmt for
  // single ones.
  return fmt::format(R"("signatures":[{{"header":{{"alg":"ES256"}},"signature":"AA","protected":"{}"}}])",
                     keylon::joseBase64UrlEncode(header));
}

// A server must not be able to pass off one manifest under the digest of another.
TEST(Manifest, DigestsOfSignedManifestsCannotBeForged) {
  // The two texts end differently, one in a bare brace and one in a brace between line breaks. The
  // signed text must come back to the byte in both cases.
  const std::string compact = R"({"schemaVersion":1,"name":"a"})",
                    indented = "{\n   \"schemaVersion\": 1\n}\n";
  for (const std::string& text : {compact, indented}) {
    const auto document = AddDummyV2S1Signature(text);
    ASSERT_TRUE(document) << document.error().Message();
    // Makes sure that something was added; otherwise the equal digests below would prove nothing.
    ASSERT_NE(*document, text);
    EXPECT_EQ(*Digest(*document), digest::FromBytes(text));
    EXPECT_TRUE(*MatchesDigest(*document, digest::FromBytes(text)));
  }

  // The manifest under whose digest the documents below try to pass.
  const std::string victim = R"({"schemaVersion":2,"config":{},"layers":[]})";
  // Left without its closing brace, so that the signatures can follow as a further member. Its
  // size is the honest length.
  const std::string head = R"({"schemaVersion":1,"config":{"digest":"evil"})";
  // The number 18 is the length of {"schemaVersion":1, so the part behind it starts with the
  // comma. In the first row the length is 0 and the text would be the victim itself, but the rest
  // of the document then starts with a brace instead of a comma.
  const std::string forged[] = {
      // The whole genuine text as the tail of nothing.
      head + "," + signatureMember(victim, 0) + "}",
      // Members behind the part that was signed.
      R"({"schemaVersion":1,"layers":["evil"],)" + signatureMember("}", 18) + "}",
      R"({"schemaVersion":1,)" + signatureMember("}", 18) + R"(,"layers":["evil"]})",
      // A tail that brings members of its own.
      head + "," + signatureMember(R"(,"layers":[]})", head.size()) + "}",
      R"({"schemaVersion":1,"signatures":[]})",
  };
  for (const std::string& document : forged) {
    // Without this guess Digest would hash all the bytes and never come to the signature.
    EXPECT_EQ(GuessMIMEType(document), kSignedSchema1Type);
    EXPECT_FALSE(Digest(document)) << document;
    // A Result is false when it holds an error. The forged document must fail here, not merely be
    // reported as different.
    EXPECT_FALSE(MatchesDigest(document, digest::FromBytes(victim)));
  }
  // White space around the comma and the brace is allowed. The signed text ends as the tail says,
  // with a line break behind the brace, though the document itself ends without one.
  const std::string honest = head + " , " + signatureMember("\n}\n", head.size()) + "\n}";
  EXPECT_EQ(*Digest(honest), digest::FromBytes(head + "\n}\n"));
  EXPECT_EQ(*Digest(victim), digest::FromBytes(victim));
}

TEST(Manifest, ReuseConditions) {
  using Formats = std::optional<std::vector<std::string>>;
  // Absent formats and an empty list are different cases: {} admits any compression, while the
  // spelled-out empty vector admits uncompressed blobs only. The last three rows leave the formats
  // open and test the required compression alone.
  const struct {
    Formats formats;
    const Algorithm *required, *candidate;
    bool matches;
  } cases[] = {
      {{}, nullptr, &kGzip, true},
      {std::vector<std::string>(), nullptr, &kGzip, false},
      {std::vector<std::string>(), nullptr, nullptr, true},
      {Formats({kSchema2Type}), nullptr, &kZstd, false},
      {Formats({kSchema2Type, kOciManifestType}), nullptr, &kZstd, true},
      {Formats({kOciManifestType}), nullptr, &kXz, false},
      {{}, &kZstd, &kChunked, true},
      {{}, &kChunked, &kZstd, false},
      {{}, &kGzip, nullptr, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(CandidateCompressionMatchesReuseConditions(c.formats, c.required, c.candidate), c.matches);
  }
}

// Documents of every format: read under the type, written again to the byte, or refused.
TEST(Manifest, ParsesAndSerializes) {
  const std::string d = sha('a').String();
  // Written in the order in which the serializer puts the members, size before digest, and with
  // the & escaped, because the output is compared byte for byte. The OCI text below has digest
  // before size.
  const std::string schema2 = R"({"schemaVersion":2,"mediaType":")" + std::string(kSchema2Type) +
                              R"(","config":{"mediaType":"c","size":7,"digest":")" + d +
                              R"("},"layers":[{"mediaType":")" + kSchema2LayerGzipType +
                              R"(","size":1,"digest":")" + d + R"(","urls":["http://x/?a=1\u0026b"]}]})";
  // The data decodes to the bytes 00 and FF, which are not text and must survive all the same. The
  // layers stay null, and the annotations are sorted by byte value, which puts "B" before "a".
  const std::string oci = R"({"schemaVersion":2,"artifactType":"t","config":{"mediaType":"c","digest":")" +
                          d + R"(","size":7,"data":"AP8="},"layers":null,"annotations":{"B":"1","a":"2"}})";
  // The second row replaces a known member by an unknown one: the unknown one is dropped and the
  // missing type is written as "". "Manifests" with a capital letter is still recognised as a
  // foreign member. "text/plain" is read as schema 1, which is why version 2 is refused there.
  const struct {
    const char* type;
    std::string document, written, error;
  } cases[] = {
      {kSchema2Type, schema2, schema2, ""},
      {kSchema2Type, ReplaceAll(schema2, "\"mediaType\":\"c\"", "\"x\": 1"),
       ReplaceAll(schema2, "\"mediaType\":\"c\"", "\"mediaType\":\"\""), ""},
      {kSchema2Type, R"({"schemaVersion":2,"layers":[]})", "", R"(unsupported docker v2s2 media type: "")"},
      {kSchema2Type, R"({"manifests":[],"fsLayers":[],"history":null})", "",
       R"(rejecting ambiguous manifest, unexpected fields []string{"fsLayers", "manifests"} in supposedly )" +
           std::string(kSchema2Type)},
      {kOciManifestType, oci, oci, ""},
      {kOciManifestType, R"({"layers":[],"Manifests":[1]})", "",
       R"(rejecting ambiguous manifest, unexpected fields []string{"manifests"} in supposedly )" +
           std::string(kOciManifestType)},
      {kOciIndexType, "{}", "", "Treating manifest lists as individual manifests is not implemented"},
      {"text/plain", R"({"schemaVersion":2})", "", "unsupported schema version 2"},
      {"", R"({"schemaVersion":1})", "", "no FSLayers in manifest"},
  };
  for (const auto& c : cases) {
    const auto manifest = FromBlob(c.document, c.type);
    EXPECT_EQ(MessageOf(manifest), c.error);
    if (manifest) {
      EXPECT_EQ(*(*manifest)->Serialize(), c.written);
    }
  }
}

TEST(Manifest, LayerTypesFollowTheEdits) {
  using enum LayerCompression;
  // A row gives a layer's type and one edit. Where the edit is possible the result is the whole
  // new type. Asking for compression without naming an algorithm leaves a plain schema 2 layer
  // plain. An encrypted layer can be decrypted or kept, but not decompressed or encrypted again.
  const struct {
    const char* format;
    std::string type;
    LayerCompression operation;
    const Algorithm* algorithm;
    LayerCrypto crypto;
    std::string result;  // the new type, or the end of the message
  } cases[] = {
      {kSchema2Type, kSchema2ForeignLayerGzipType, kDecompress, nullptr, LayerCrypto::kKeep,
       kSchema2ForeignLayerType},
      {kSchema2Type, kSchema2LayerType, kCompress, &kGzip, LayerCrypto::kKeep, kSchema2LayerGzipType},
      {kSchema2Type, kSchema2LayerType, kCompress, nullptr, LayerCrypto::kKeep, kSchema2LayerType},
      {kSchema2Type, kSchema2LayerType, kCompress, &kChunked, LayerCrypto::kKeep,
       "zstd compression is not supported for type \"" + std::string(kSchema2LayerType) + "\""},
      {kSchema2Type, kSchema2LayerType, kKeep, nullptr, LayerCrypto::kEncrypt,
       "is not supported in schema2 manifests"},
      {kOciManifestType, kOciLayerType, kCompress, &kChunked, LayerCrypto::kKeep, kOciLayerZstdType},
      {kOciManifestType, kOciLayerType, kCompress, &kXz, LayerCrypto::kKeep,
       "unknown compressed with algorithm Xz variant for type \"" + std::string(kOciLayerType) + "\""},
      {kOciManifestType, kOciLayerGzipType, kCompress, &kZstd, LayerCrypto::kEncrypt,
       std::string(kOciLayerZstdType) + "+encrypted"},
      {kOciManifestType, std::string(kOciLayerGzipType) + "+encrypted", kKeep, nullptr, LayerCrypto::kDecrypt,
       kOciLayerGzipType},
      {kOciManifestType, std::string(kOciLayerGzipType) + "+encrypted", kKeep, nullptr, LayerCrypto::kKeep,
       std::string(kOciLayerGzipType) + "+encrypted"},
      {kOciManifestType, std::string(kOciLayerGzipType) + "+encrypted", kKeep, nullptr, LayerCrypto::kEncrypt,
       "encryption specified but no counterpart for mediatype: \"" + std::string(kOciLayerGzipType) +
           "+encrypted\""},
      {kOciManifestType, std::string(kOciLayerGzipType) + "+encrypted", kDecompress, nullptr,
       LayerCrypto::kKeep,
       "unsupported MIME type for decompression: \"" + std::string(kOciLayerGzipType) + "+encrypted\""},
      {kOciManifestType, kOciLayerType, kKeep, nullptr, LayerCrypto::kDecrypt,
       "decryption specified but original mediatype is not encrypted: \"" + std::string(kOciLayerType) +
           "\""},
      {kOciManifestType, "", kDecompress, nullptr, LayerCrypto::kKeep, "cannot update unknown MIME type"},
      // As some builders write them.
      {kOciManifestType, kSchema2LayerGzipType, kDecompress, nullptr, LayerCrypto::kKeep, kOciLayerType},
      {kOciManifestType, kSchema2ForeignLayerType, kCompress, &kZstd, LayerCrypto::kKeep,
       kOciForeignLayerZstdType},
      {kOciManifestType, kSchema2LayerGzipType, kKeep, nullptr, LayerCrypto::kKeep, kSchema2LayerGzipType},
  };
  for (const auto& c : cases) {
    // Digest and size differ from those the layer starts with, so the check below can tell that
    // they were replaced.
    const BlobInfo info{.Digest = sha('b'),
                        .Size = 5,
                        .Annotations = {{"k", "v"}},
                        .CompressionOperation = c.operation,
                        .CompressionAlgorithm = c.algorithm,
                        .CryptoOperation = c.crypto};
    std::unique_ptr<Manifest> manifest;
    // This compares addresses, not text. It works because the table holds the constant itself; the
    // same type written out as a literal would not match.
    if (c.format == kSchema2Type) {
      manifest = std::make_unique<Schema2>(Schema2FromComponents({}, {{{c.type, 1, sha('a'), {}}}}));
    } else {
      manifest = std::make_unique<OCI1>(OCI1FromComponents({}, {{Descriptor{.MediaType = c.type}}}));
    }
    const Status status = manifest->UpdateLayerInfos({info});
    if (status) {
      const LayerInfo layer = manifest->LayerInfos()[0];
      EXPECT_EQ(layer.MediaType, c.result);
      EXPECT_TRUE(layer.Digest == sha('b') && layer.Size == 5);
    } else {
      // The messages have a beginning that the table leaves out, so only the end is compared.
      EXPECT_TRUE(status.error().Message().ends_with(c.result)) << status.error().Message();
      // Callers tell by this type that another format may do. Among the refused rows it belongs to
      // those with zstd:chunked or Xz; the encryption and unknown type errors must not carry it.
      EXPECT_EQ(status.error().As<ManifestLayerCompressionIncompatibilityError>() != nullptr,
                c.algorithm == &kChunked || c.algorithm == &kXz);
    }
    // Runs after refused edits too: what is written must still be readable in its own format.
    EXPECT_EQ(MessageOf(FromBlob(*manifest->Serialize(), c.format)), "");
  }
  // The number of layers is fixed by the manifest, so one entry for two layers is refused.
  OCI1 two = OCI1FromComponents({}, {{Descriptor{}, Descriptor{}}});
  EXPECT_EQ(MessageOf(two.UpdateLayerInfos({{}})),
            "Error preparing updated manifest: layer count changed from 2 to 1");
}

TEST(Manifest, RefusesEndlessDescriptors) {
  // Lists count empty objects: for 3, "xx" becomes "{},{}," and the last {} follows. The count
  // must be at least 1, as it is unsigned and 0 would wrap around. The members "x" and "y" stand
  // in front so that the counting has to step over a nested list and a number.
  const auto listing = [](const char* name, size_t count) {
    return fmt::format(R"({{"schemaVersion":2,"x":[[1],{{}}],"y":5,"{}":[{}{{}}]}})", name,
                       ReplaceAll(std::string(count - 1, 'x'), "x", "{},"));
  };
  // Exactly the limit, which is still allowed; one more is refused below.
  EXPECT_EQ(MessageOf(FromBlob(listing("layers", 50'000), kOciManifestType)), "");
  // The name appears in the message as the document spells it. The same message for three formats
  // shows that the lengths are checked before anything particular to a format.
  for (const char* type : {kOciManifestType, kSchema2Type, kSchema1Type})
    EXPECT_EQ(MessageOf(FromBlob(listing("Layers", 50'001), type)), "\"Layers\" has more than 50000 entries");
  for (const char* type : {kOciIndexType, kSchema2ListType})
    EXPECT_FALSE(ListFromBlob(listing("manifests", 50'001), type));
}

TEST(Manifest, Artifacts) {
  // There is no artifact type yet, so the error takes the configuration's type, and the Docker one
  // has a message of its own.
  OCI1 artifact = OCI1FromComponents({.MediaType = kSchema2ConfigType}, {});
  // Fetching succeeds, so the refusal must come from the type and not from a missing
  // configuration.
  auto config = [](const BlobInfo&) -> Result<std::string> { return std::string("{}"); };
  EXPECT_TRUE(artifact.Inspect(config).error().As<NonImageArtifactError>());
  EXPECT_EQ(
      MessageOf(artifact.ImageID({})),
      R"(invalid mixed OCI image with Docker v2s2 config ("application/vnd.docker.container.image.v1+json"))");
  // Now the artifact type decides, although the Docker configuration is still there.
  artifact.ArtifactType = "chart";
  EXPECT_EQ(MessageOf(artifact.ImageID({})),
            R"(unsupported image-specific operation on artifact with type "chart")");
  // The layer type is an ordinary one; the answer is no because the manifest as a whole is not an
  // image.
  EXPECT_FALSE(artifact.CanChangeLayerCompression(kOciLayerType));
}

TEST(Manifest, Inspection) {
  // "Cmd" is a single word here, a form that the Docker reader accepts and the OCI reader refuses.
  // The loop below swaps in a list for OCI.
  const std::string config =
      R"({"created":"2020-01-02T03:04:05Z","author":"me","architecture":"arm64","os":"linux",
      "variant":"v8","docker_version":"20.1","config":{"Env":["A=1"],"Labels":{"l":"1"},"Cmd":"sh","Entrypoint":null}})";
  auto get = [&](const BlobInfo&) -> Result<std::string> { return config; };
  const Schema2 schema2 = Schema2FromComponents({}, {{{kSchema2LayerGzipType, 1, sha('a'), {}}}});
  const OCI1 oci =
      OCI1FromComponents({.MediaType = kOciConfigType}, {{Descriptor{.Digest = sha('a'), .Size = 1}}});
  // OCI configurations have lists only, the Docker ones also single words.
  EXPECT_FALSE(oci.Inspect(get));
  // Both are held as pointers to the base so that one loop serves them and the getter can tell by
  // the address which one is asking.
  for (const Manifest* manifest :
       {static_cast<const Manifest*>(&schema2), static_cast<const Manifest*>(&oci)}) {
    const auto info = manifest->Inspect([&](const BlobInfo&) -> Result<std::string> {
      return manifest == &oci ? ReplaceAll(config, "\"sh\"", "[\"sh\"]") : config;
    });
    ASSERT_TRUE(info) << info.error().Message();
    EXPECT_EQ(info->Created->Text(), "2020-01-02T03:04:05Z");
    // Joined into one text to compare five fields at once: me, arm64, linux, v8 and 20.1.
    EXPECT_EQ(info->Author + info->Architecture + info->Os + info->Variant + info->DockerVersion,
              "mearm64linuxv820.1");
    EXPECT_EQ(info->Labels->at("l") + info->Env->at(0) + info->Layers.at(0), "1A=1" + sha('a').String());
  }
}

// A chain of legacy records, newest first: each entry is {ID, parent}.
std::string schema1(const std::vector<std::pair<std::string, std::string>>& chain) {
  Schema1 manifest;
  manifest.SchemaVersion = 1;
  for (size_t i = 0; i < chain.size(); ++i) {
    // The digest shows the position: the newest layer is '0', the next '1'. This gives valid
    // digests for up to ten records.
    manifest.FSLayers.push_back({sha(static_cast<char>('0' + i))});
    Schema1V1Compatibility entry{.ID = chain[i].first, .Parent = chain[i].second};
    entry.ContainerConfig.Cmd = {"run", chain[i].first.substr(0, 1)};
    // Schema 1 stores each record as JSON text inside the JSON document, hence the encoding here
    // and once more below.
    manifest.History.push_back({json::Encode(entry)});
  }
  return json::Encode(manifest);
}

TEST(Schema1, ChecksTheChain) {
  const std::string a = id('a'), b = id('b'), c = id('c');
  // A record that repeats the one right before it is dropped, so three records leave two layers.
  // An ID that comes back later is an error. The base record must have no parent, each other one
  // must name the next record, and an ID of 63 characters is refused.
  const struct {
    std::string document, error;
    size_t layers = 0;
  } cases[] = {
      {schema1({{a, b}, {b, ""}}), "", 2},
      {schema1({{a, b}, {a, b}, {b, ""}}), "", 2},
      {schema1({{a, b}, {b, a}, {a, ""}}), "ID " + a + " appears multiple times in manifest"},
      {schema1({{a, b}, {b, c}}), "Invalid parent ID in the base layer of the image"},
      {schema1({{a, c}, {b, ""}}), "Invalid parent ID. Expected " + b + ", got \"" + c + "\""},
      {schema1({{a.substr(1), b}, {b, ""}}), "image ID \"" + a.substr(1) + "\" is invalid"},
      {ReplaceAll(schema1({{a, ""}}), "\"history\":[", "\"history\":[{},"),
       "length of history not equal to number of layers"},
  };
  for (const auto& c : cases) {
    const auto manifest = FromBlob(c.document, kSchema1Type);
    EXPECT_EQ(MessageOf(manifest), c.error);
    if (!manifest) continue;
    const auto layers = (*manifest)->LayerInfos();
    EXPECT_EQ(layers.size(), c.layers);
    // LayerInfos gives the base first, so the newest layer is at the back. The document of more
    // than 900 characters is the one with the repeated record: its first entry is dropped, which
    // leaves '1' as the newest.
    EXPECT_EQ(layers.back().Digest,
              sha(static_cast<char>(c.layers == 2 && c.document.size() > 900 ? '1' : '0')));
    // The signature changes each time, the digest does not.
    const auto once = *(*manifest)->Serialize(), twice = *(*manifest)->Serialize();
    EXPECT_NE(once, twice);
    EXPECT_EQ(*Digest(once), *Digest(twice));
    // What was written carries a signature and must parse again under the signed type.
    EXPECT_TRUE(FromBlob(once, kSignedSchema1Type));
  }
}

// The image ID is the digest of this very text.
TEST(Schema1, ConfigurationKeepsWhatWasStored) {
  // Each member tests a rule. "z" is unknown and must keep the very text 1.50; "id", "parent",
  // "Size" and "throwaway" must go; "Id" stays, because here names are compared with regard to
  // case.
  const std::string record = R"({"z":1.50, "Size":9,"id":"i","Id":"kept","parent":"p","throwaway":true,
      "docker_version":"VERSION","created":"2020-01-01T00:00:00Z","config":{"Cmd":["<a>"]}})";
  auto configOf = [&](const char* version) {
    const std::string text = ReplaceAll(record, "VERSION", version);
    const auto manifest = Schema1FromComponents({}, {{sha('a')}}, {{text}}, "amd64");
    return *manifest->ToSchema2Config({sha('d')});
  };
  // The throwaway mark comes back as empty_layer in the history.
  const std::string common =
      R"("history":[{"created":"2020-01-01T00:00:00Z","empty_layer":true}],"rootfs":{"type":"layers","diff_ids":[")" +
      sha('d').String() + R"("]})";
  // Versions are compared number by number: as text, "1.10" would sort before "1.8.3" and be taken
  // for an old one.
  for (const char* version : {"1.8.3", "1.10", ""}) {
    // Members are sorted by byte value, so "Id" precedes "config", and the angle brackets are
    // escaped. A change in either would change the image ID.
    EXPECT_EQ(
        configOf(version),
        R"({"Id":"kept","config":{"Cmd":["\u003ca\u003e"]},"created":"2020-01-01T00:00:00Z","docker_version":")" +
            std::string(version) + R"(",)" + common + R"(,"z":1.50})");
  }
  // A version before 1.8.3 takes another way: the record is read into known fields and written
  // anew. Empty fields such as "Hostname" therefore appear, and the unknown "z" is lost.
  const std::string old = configOf("1.8.2-dev");
  EXPECT_TRUE(old.starts_with(R"({"config":{"Hostname":"","Domainname":"","User":"","AttachStdin":false,)"))
      << old;
  EXPECT_NE(old.find(R"("Env":null,"Cmd":["\u003ca\u003e"],"Image":"","Volumes":null,"WorkingDir":"")"),
            old.npos);
  EXPECT_EQ(old.find("\"z\""), old.npos);
}

TEST(Schema1, Edits) {
  auto manifest = *Schema1FromManifest(schema1({{id('a'), id('b')}, {id('b'), ""}}));
  EXPECT_EQ(MessageOf(manifest.UpdateLayerInfos({{.Digest = sha('x')}})),
            "Error preparing updated manifest: layer count changed from 2 to 1");
  const BlobInfo plain{.Digest = sha('c'), .CompressionOperation = LayerCompression::kDecompress};
  // The entries come base first while FSLayers has the newest first, so the second entry, d, ends
  // up in FSLayers[0].
  ASSERT_TRUE(manifest.UpdateLayerInfos({plain, {.Digest = sha('d')}}));
  EXPECT_EQ(manifest.FSLayers[0].BlobSum, sha('d'));
  const BlobInfo zstd{.CompressionOperation = LayerCompression::kCompress, .CompressionAlgorithm = &kChunked};
  // Two entries again, so that the count is right and the refusal comes from the compression.
  EXPECT_TRUE(
      manifest.UpdateLayerInfos({zstd, plain}).error().As<ManifestLayerCompressionIncompatibilityError>());
}

}  // namespace
}  // namespace manifest
