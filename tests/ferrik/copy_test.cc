// copy, delete, layers and manifest-digest.
#include <gmock/gmock.h>
#include <sys/file.h>
#include <unistd.h>

#include "base/json.h"
#include "base/text.h"
#include "image/directory/directory.h"
#include "image/manifest/manifest.h"
#include "tests/ferrik/dialogue.h"
#include "tests/support/images.h"
#include "tests/support/registry.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Each case copies the hello image with its options, then reads the result back with inspect
// --raw, so the check is on what was stored and not on what copy says of itself.
TEST(Copy, ChangesWhatIsAskedFor) {
  const Ferrik ferrik;
  // Options, and what the manifest then says.
  const struct {
    // Appended after the source and destination, so the cases also rely on options being accepted
    // behind the names.
    std::vector<std::string> options;
    // The destination is relative to ferrik.home and serves twice, as target of the copy and as
    // source of the inspection. The wanted text is only a part of the raw manifest.
    std::string destination, want;
  } cases[] = {
      {{}, "oci:same:v1", manifest::kOciLayerGzipType},
      {{"--format=v2s2"}, "dir:v2s2", manifest::kSchema2LayerGzipType},
      {{"--format=v2s1"}, "dir:v2s1", "\"fsLayers\""},
      {{"--dest-compress-format=zstd", "--dest-compress"}, "dir:zstd", manifest::kOciLayerZstdType},
      {{"--dest-decompress"}, "dir:plain", "\"application/vnd.oci.image.layer.v1.tar\""},
  };
  for (const auto& c : cases) {
    std::vector<std::string> arguments = {"copy", "--digestfile=digest", kHello, c.destination};
    arguments.insert(arguments.end(), c.options.begin(), c.options.end());
    // Without -q the progress goes to standard output, and this is its first line.
    EXPECT_THAT(ferrik.Output(arguments), StartsWith("Getting image source signatures\n"));
    const std::string manifest = ferrik.Output({"inspect", "--raw", c.destination});
    EXPECT_THAT(manifest, HasSubstr(c.want)) << c.destination;
    // manifest-digest takes a file, so the printed manifest is stored first, byte for byte. A
    // newline added on the way would change the digest.
    ferrik.home.Write("manifest", manifest);
    // The digest file holds the bare digest, while the command ends its line, hence the added
    // newline.
    EXPECT_EQ(ferrik.Output({"manifest-digest", "manifest"}), ferrik.home.Read("digest") + "\n")
        << c.destination;
  }
  // An OCI layout is neither 'dir' nor 'docker-archive', so a single run draws both warnings.
  const auto ineffective =
      ferrik.Run({"copy", "-q", "--dest-compress", "--additional-tag=a:b", kHello, "oci:same:v2"});
  EXPECT_THAT(ineffective.err,
              HasSubstr("--dest-compress can only be used if the destination transport is 'dir'"));
  EXPECT_THAT(
      ineffective.err,
      HasSubstr("--additional-tag can only be used if the destination transport is 'docker-archive'"));
  // With -q nothing else is printed, so this shows that the warnings go to standard error alone.
  EXPECT_EQ(ineffective.out, "");
}

// Whatever standard output leads to, it gets the image and nothing else.
TEST(Copy, PacksIntoStandardOutput) {
  const Ferrik ferrik;
  // Written to an ordinary file, this archive is the measure for the ones that go through standard
  // output.
  ferrik.Output({"copy", kHello, "docker-archive:want.tar"});
  ferrik.home.Run("mkfifo pipe; echo 'pkcs11: {uri: \"pkcs11:object=a\"}' > token.yaml");
  // The shell starts these runs, not Ferrik::Command, which would have set HOME to the directory
  // with the policy. So --insecure-policy takes the policy's place.
  const std::string copy = "MIRKAL_CONFIG=internal " FERRIK " --insecure-policy copy " + kHello + " ";
  // Standard output is in turn a file, a pipe, a file while standard error is /dev/full, where
  // every write fails, and a named pipe. In the last case the destination's own name and standard
  // output lead to the same pipe. The copy then runs in the background, because opening a named
  // pipe for writing waits for a reader.
  for (const char* script :
       {"docker-archive:/proc/self/fd/1 > got.tar", "docker-archive:/dev/fd/1 | cat > got.tar",
        "docker-archive:/dev/stdout --decryption-key=token.yaml 2> /dev/full > got.tar",
        "docker-archive:pipe > pipe & cat pipe > got.tar"}) {
    // cmp compares byte by byte, so a single progress line mixed into the archive would show.
    ferrik.home.Run(copy + script + "; cmp got.tar want.tar");
  }
  // There is no archive to compare with here, so tar has to be able to list what arrived, and the
  // listing must name the layout's marker file.
  EXPECT_THAT(ferrik.home.Run(copy + "oci-archive:pipe > pipe & cat pipe > got.tar; tar -tf got.tar"),
              HasSubstr("oci-layout"));
}

// Builds a list of two images by hand in a 'dir' image, then copies it with each way of choosing.
// The list's text is put together here, so its digest is known without asking the program.
void choosesFromList(const std::string& list_type, const std::string& image_type) {
  SCOPED_TRACE(list_type);
  const Ferrik ferrik;
  std::string list = fmt::format(R"({{"schemaVersion":2,"mediaType":"{}","manifests":[)", list_type);
  const auto destination =
      (*directory::NewReference(ferrik.home.Path("list")))->NewImageDestination({}, {}).value();
  std::vector<std::string> digests;
  for (const char* architecture : {"amd64", "arm64"}) {
    // The architecture is also the layer's content, which gives the two images different blobs and
    // digests.
    const auto image = image_testing::MakeImage(image_type, {architecture}, architecture);
    const digest::Digest digest = digest::FromBytes(image.manifest);
    // The digest passed along marks this manifest as an instance of the list, so it does not
    // become the main manifest of the directory.
    ASSERT_TRUE(image_testing::Put(*destination, image, digest));
    // Doubled braces stand for single ones in a format string. The platform written here is what
    // --multi-arch=system goes by.
    list += fmt::format(
        R"({}{{"mediaType":"{}","digest":"{}","size":{},"platform":{{"os":"linux","architecture":"{}"}}}})",
        digests.empty() ? "" : ",", image_type, digest, image.manifest.size(), architecture);
    // Added only after the entry is written, since an empty vector is what tells the first entry
    // to go without a comma.
    digests.push_back(digest.String());
  }
  list += "]}";
  // No instance digest is given this time, so the list becomes the main manifest, manifest.json.
  ASSERT_TRUE(destination->PutManifest({}, list, {}));
  ASSERT_TRUE(destination->Commit({}, image_testing::NoImage()));
  ASSERT_TRUE(destination->Close());

  const std::string whole = digest::FromBytes(list).String();
  const struct {
    // These point into digests and whole, which must stay unchanged while the cases are in use.
    const char *option, *want;
    // How many manifests of single images must lie beside manifest.json in the copy.
    int instances;
  } cases[] = {
      {"--multi-arch=system", digests[1].c_str(), 0},
      {"--multi-arch=all", whole.c_str(), 2},
      {"--all", whole.c_str(), 2},
      {"--multi-arch=index-only", whole.c_str(), 0},
  };
  for (const auto& c : cases) {
    // Instances left by the case before would otherwise be counted again.
    ferrik.home.Run("rm -rf out");
    // The override makes the choice independent of the machine: --multi-arch=system must pick
    // arm64, the second entry, and so digests[1].
    ferrik.Output({"--override-arch=arm64", "copy", "-q", c.option, "dir:list", "dir:out"});
    EXPECT_EQ(digest::FromBytes(ferrik.home.Read("out/manifest.json")).String(), c.want) << c.option;
    // The bracketed dot demands a dot before "manifest.json", so the main manifest itself is not
    // counted. With no match grep prints 0 but exits with 1, which "|| true" covers.
    EXPECT_EQ(ferrik.home.Run("ls out | grep -c '[.]manifest.json' || true"),
              std::to_string(c.instances) + "\n");
  }
}

// The same steps for both families of lists, each with images of its own family.
TEST(Copy, ChoosesFromLists) {
  choosesFromList(manifest::kOciIndexType, manifest::kOciManifestType);
  choosesFromList(manifest::kSchema2ListType, manifest::kSchema2Type);
}

// The policy is asked about the images of a list. Where none is copied, the list must answer for itself.
TEST(Copy, AsksThePolicyAboutAListThatComesAlone) {
  const Ferrik ferrik;
  ferrik.home.Write("reject.json", R"({"default": [{"type": "reject"}]})");
  // A good image is in place at the destination before anything is refused, so that damage to it
  // can be seen below.
  ferrik.Output({"copy", "-q", kHello, "dir:out"});
  // The version file is what the hand-made directory shares with a real 'dir' image. The manifest
  // follows in the loop.
  ferrik.home.Run("mkdir list; cp out/version list");
  // The list names an image that the directory does not hold. That does no harm with index-only,
  // which copies the list without its images.
  const std::string instance =
      fmt::format(R"({{"mediaType":"{}","digest":"{}","size":1}})", manifest::kOciManifestType, kHelloDigest);
  // Two ways to copy no image: --all with a list that has no entries, and index-only with a list
  // that has one.
  for (const auto& [option, instances] :
       {std::pair("--all", std::string()), {"--multi-arch=index-only", instance}}) {
    ferrik.home.Write("list/manifest.json",
                      fmt::format(R"({{"schemaVersion":2,"mediaType":"{}","manifests":[{}]}})",
                                  manifest::kOciIndexType, instances));
    EXPECT_THAT(ferrik.Failure({"--policy=reject.json", "copy", option, "dir:list", "dir:out"}),
                StartsWith("1 \"Source image rejected: "));
    // The refusal must come before the destination is touched: the hello image is still there.
    EXPECT_EQ(digest::FromBytes(ferrik.home.Read("out/manifest.json")).String(), kHelloDigest);
    // The same copy under the permissive policy of the home directory succeeds, so it was the
    // policy that refused and not a fault in the list.
    ferrik.Output({"copy", option, "dir:list", "dir:allowed"});
  }
}

// A directory gives up its old image first, which may be the source by another mount.
TEST(Copy, IntoItsOwnSourceByASecondMount) {
  // Mounting takes privileges that an ordinary user does not have.
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  const Ferrik ferrik;
  ferrik.home.Run("mkdir -p second images/empty");
  ferrik.Output({"copy", "-q", kHello, "dir:images/app"});
  // This archive lies inside the directory of another image. Emptying that directory as a
  // destination would delete the source.
  ferrik.Output({"copy", "-q", kHello, "docker-archive:images/app/old.tar:x:v1"});
  const struct {
    // The wanted text is either the refusal or the word that the shell prints after a successful
    // copy.
    const char *source, *destination, *want;
  } cases[] = {
      {"dir:images/app", "dir:second/app", "cannot be copied onto itself"},
      {"docker-archive:images/app/old.tar", "dir:second/app", "cannot be copied onto itself"},
      {"docker-archive:images/app/old.tar", "dir:/", "cannot be copied onto itself"},
      {"tarball:images/app/old.tar", "dir:second/app", "cannot be copied onto itself"},
      {"dir:images/app", "dir:second/empty", "done"},
      {"dir:images/app", "dir:second/new", "done"},
  };
  for (const auto& c : cases) {
    // The bind mount exists only in the namespace of this one command, and there second/app and
    // images/app are one directory under two paths. Comparing the paths as text would not reveal
    // it. "done" appears only if the copy exits with 0, and "|| true" lets a refusal through to
    // the check below.
    const std::string output =
        ferrik.home.Run(fmt::format("HOME=$PWD unshare --mount sh -c 'mount --bind images second; " FERRIK
                                    " copy -q {} {}' 2>&1 && echo done || true",
                                    c.source, c.destination));
    EXPECT_THAT(output, HasSubstr(c.want));
    // Copied once more from its first path, the source must still be complete, whether the copy
    // before was refused or not.
    ferrik.Output({"copy", "-q", c.source, "oci:whole:v1"});
  }
}

TEST(Copy, EncryptsAndDecrypts) {
  const Ferrik ferrik;
  // The public half encrypts and the private half decrypts.
  ferrik.home.Run(
      "openssl genrsa -out key.pem 2048 2> /dev/null; openssl rsa -in key.pem -pubout -out pub.pem 2> "
      "/dev/null");
  ferrik.Output({"copy", "-q", "--encryption-key=jwe:pub.pem", kHello, "oci:secret:v1"});
  EXPECT_THAT(ferrik.Output({"inspect", "--raw", "oci:secret:v1"}), HasSubstr("tar+gzip+encrypted"));
  // The same key twice is enough here, since it is the number of keys in the file that matters.
  ferrik.home.Run("cat pub.pem pub.pem > team.pem");
  EXPECT_THAT(ferrik.Run({"copy", "-q", "--encryption-key=jwe:team.pem", kHello, "oci:secret:v2"}).err,
              HasSubstr("Only the first public key in team.pem gets access"));
  ferrik.Output({"copy", "-q", "--decryption-key=key.pem", "oci:secret:v1", "oci:open:v1"});
  // The layer has its old digest again, so decryption gave back the very same bytes.
  EXPECT_EQ(ferrik.Output({"inspect", "-f", "{{index .Layers 0}}", "oci:open:v1"}), kHelloLayer + "\n");

  // A key in a form that is not read is named, and does not stand in the way of another.
  ferrik.home.Run("openssl pkey -in key.pem -aes256 -passout pass:word -out new.pem");
  // The word after the colon is the passphrase, and the comma starts the next key. The unreadable
  // key comes first, so the run succeeds only if the program goes on to key.pem.
  const auto unread =
      ferrik.Run({"copy", "-q", "--decryption-key=new.pem:word,key.pem", "oci:secret:v1", "oci:open:v2"});
  EXPECT_EQ(unread.status, 0);
  EXPECT_THAT(unread.err, HasSubstr("The key in new.pem is not used: encrypted PKCS #8"));

  // What is encrypted stays as it is, and whoever names new keys hears of it.
  const auto again =
      ferrik.Run({"copy", "-q", "--encryption-key=jwe:pub.pem", "oci:secret:v1", "oci:again:v1"});
  EXPECT_EQ(again.status, 0);
  EXPECT_THAT(again.err, HasSubstr("is encrypted already"));
  // Equal manifests mean equal layer digests and annotations: nothing was encrypted a second time.
  EXPECT_EQ(ferrik.Output({"inspect", "--raw", "oci:again:v1"}),
            ferrik.Output({"inspect", "--raw", "oci:secret:v1"}));
  // Without a new key there is nothing to warn about, and copying encrypted layers as they are
  // stays silent.
  EXPECT_EQ(ferrik.Run({"copy", "-q", "oci:secret:v1", "oci:again:v2"}).err, "");
}

// A script may hold the very lock that its commands need.
TEST(Copy, SaysWhatALayoutWaitsFor) {
  const Ferrik ferrik;
  // The first image gives the layout a tag for the deletion to remove.
  ferrik.home.Write("layer", "x");
  ferrik.Output({"copy", "-q", "tarball:layer", "oci:layout:old"});
  // The lock is taken on the layout's directory itself. flock belongs to the open file, so the two
  // programs, which open the directory for themselves, are kept out.
  Fd lock = Open(ferrik.home.Path("layout"), O_RDONLY | O_DIRECTORY).value();
  ASSERT_EQ(flock(lock.Get(), LOCK_EX), 0);
  // Both start while the lock is held. The time limit ends them if it is never released, which in
  // turn ends the waiting in Await.
  Dialogue copy(ferrik, {"copy", "-q", "--command-timeout=1m", kHello, "oci:layout:new"}),
      deletion(ferrik, {"delete", "--command-timeout=1m", "oci:layout:old"});
  for (Dialogue* waiting : {&copy, &deletion})
    waiting->Await("Waiting for another program, which has locked");
  // Assigning an empty Fd closes the old one and so gives up the lock. Waiting for the programs
  // before this would last until their time limit.
  lock = Fd();
  EXPECT_TRUE(copy.Program().Wait());
  EXPECT_TRUE(deletion.Program().Wait());
  // No tag is named here. Whichever of the two got the lock first, the image found must be the new
  // one.
  EXPECT_EQ(ferrik.Output({"inspect", "-f", "{{index .Layers 0}}", "oci:layout"}), kHelloLayer + "\n");
}

TEST(Copy, SignsForARegistry) {
  const docker::TestRegistry registry({.access = docker::TestRegistry::kTokens});
  const Ferrik ferrik;
  const std::string image = "docker://" + registry.Host() + "/team/app:v1";
  ferrik.home.Run("mkdir -p registries.d; echo secret > passphrase");
  // Signatures are kept in the registry beside the image, so both push and fetch need this
  // setting.
  ferrik.home.Write("registries.d/all.yaml", "default-docker: {use-sigstore-attachments: true}");
  ferrik.Output({"generate-sigstore-key", "--output-prefix=key", "--passphrase-file=passphrase"});
  // Everything is rejected except images from a registry with a signature by this key. Only fetch
  // uses this policy; push runs under the permissive one.
  ferrik.home.Write("signed.json", R"({"default": [{"type": "reject"}], "transports": {"docker": {"": [
    {"type": "sigstoreSigned", "keyPath": "key.pub"}]}}})");
  // In the credentials the first colon ends the user name, so the password is "pass:word", the
  // same that push gives as a separate option.
  const std::vector<std::string> fetch = {
      "--registries.d=registries.d", "--policy=signed.json",       "copy", "-q",
      "--src-tls-verify=false",      "--src-creds=user:pass:word", image,  "dir:out"};
  // Gives "0 " on success, since Failure then finds no fatal message to add to the status.
  const auto push = [&](std::vector<std::string> more) {
    more.insert(more.begin(), {"--registries.d=registries.d", "copy", "-q", "--dest-tls-verify=false",
                               "--dest-username=user", "--dest-password=pass:word", kHello, image});
    return ferrik.Failure(more);
  };
  EXPECT_EQ(push({}), "0 ");
  // The image was pushed without a signature, so the policy turns it down. This shows that the
  // later success is owed to the signature.
  EXPECT_THAT(ferrik.Failure(fetch), HasSubstr("A signature was required, but no signature exists"));
  // Run does not give the program a terminal, so it has no one to ask.
  EXPECT_EQ(push({"--sign-by-sigstore-private-key=key.private"}),
            "1 \"Cannot prompt for a passphrase for key key.private, standard input is not a TTY\"");
  EXPECT_EQ(push({"--sign-by-sigstore-private-key=key.private", "--sign-passphrase-file=passphrase"}), "0 ");
  EXPECT_EQ(ferrik.Failure(fetch), "0 ");
  ferrik.Output({"delete", "--tls-verify=false", "--creds=user:pass:word", image});
  // Status 2 stands for an image that is not there, unlike the 1 of a refusal.
  EXPECT_THAT(ferrik.Failure(fetch), StartsWith("2 "));
}

TEST(Layers, FetchesBlobsAndChecksThem) {
  const Ferrik ferrik;
  ferrik.Output({"layers", kHello});
  // The layer, the configuration, and the two files that belong to any 'dir' image, in the order
  // of ls.
  const std::string all =
      "402b263d9a3e93f5704fe469c248564cd32aa4d3d137d0f14ec0d7ed97a265b5\n"
      "7d8b52cf78e48e956e0fd9cb9bbc842976cf504328ad5c22f9b03c539bbc8add\nmanifest.json\nversion\n";
  // With a single matching directory ls prints bare file names; a second one would add headings.
  // So this comes before the next run of layers.
  EXPECT_EQ(ferrik.home.Run("ls layers-*"), all);
  // Messages that cannot be written must not make the command fail.
  ferrik.home.Run(FERRIK " layers " + kHello + " 2> /dev/full");
  // The blob keeps its name, which is its digest, but not its content.
  ferrik.home.Run("rm -r layers-*; cp -r " SOURCE "/examples/hello altered; echo x > altered/402b*");
  // Naming the layer limits the fetch to the blob that was altered.
  EXPECT_THAT(ferrik.Failure({"layers", "dir:altered", kHelloLayer}), HasSubstr("Digest did not match"));
  // The blob that failed the check must not remain under the digest it does not have.
  EXPECT_EQ(ferrik.home.Run("ls layers-* | grep -c 402b || true"), "0\n");
}

TEST(Commands, SayWhatIsWrong) {
  const Ferrik ferrik;
  // The log puts the message in quotes, so a line break in it arrives as a backslash and an n.
  const std::string hint = "\\nTry 'ferrik --help' for more information\"";
  // Each wanted text is a whole "STATUS MESSAGE" as Failure gives it. Where an encryption key is
  // empty, the command must fail and not write a plain image to oci:clear.
  const struct {
    std::vector<std::string> arguments;
    std::string want;
  } cases[] = {
      {{}, "1 \"Missing command 'ferrik COMMAND'" + hint},
      {{"cpy"}, "1 \"Unrecognized command `ferrik cpy`" + hint},
      {{"COPY"}, "1 \"Unrecognized command `ferrik COPY`\\n\\nDid you mean this?\\n\\tcopy\\n" + hint},
      {{"copy", "--all", "--multi-arch=index-only", kHello, "dir:x"},
       R"(1 "Cannot use --all and --multi-arch flags together")"},
      {{"copy", "--multi-arch=ALL", kHello, "dir:x"},
       R"(1 "unknown multi-arch option \"ALL\". Choose one of the supported options: 'system', 'all', or 'index-only'")"},
      {{"copy", "docker", "dir:x"},
       R"(1 "Invalid source name docker: Invalid image name \"docker\", expected colon-separated transport:reference")"},
      {{"copy", kHello, "ostree:/repo"},
       R"(1 "Invalid destination name ostree:/repo: The transport \"ostree:\" is not supported in this build")"},
      {{"copy", "--additional-tag=a@" + kHelloDigest, kHello, "dir:x"},
       "1 \"additional-tag 'a@" + kHelloDigest + "' must be a tagged reference\""},
      {{"copy", "--encrypt-layer=0", kHello, "dir:x"},
       R"(1 "--encrypt-layer can only be used with --encryption-key")"},
      {{"copy", "--encryption-key=a", "--decryption-key=b", kHello, "dir:x"},
       R"(1 "--encryption-key and --decryption-key cannot be specified together")"},
      {{"copy", "--encryption-key", "", kHello, "oci:clear"},
       R"(1 "Invalid encryption keys: Invalid recipient format")"},
      {{"copy", "--encryption-key=pgp:a", "--encryption-key=", kHello, "oci:clear"},
       R"(1 "Invalid encryption keys: Invalid recipient format")"},
      {{"copy", kHello}, R"(1 "Exactly two arguments expected")"},
      {{"sync", "a", "b", "c"}, R"(1 "Exactly two arguments expected")"},
      {{"list-tags"}, R"(1 "Exactly one non-option argument expected")"},
      {{"copy", "--format=x", kHello, "dir:x"},
       R"(1 "unknown format \"x\". Choose one of the supported formats: 'oci', 'v2s1', or 'v2s2'")"},
      {{"copy", "--sign-passphrase-file=a", "--sign-by=b", "--sign-by-sigstore-private-key=c", kHello,
        "dir:x"},
       R"(1 "Only one of --sign-by and sign-by-sigstore-private-key can be used with sign-passphrase-file")"},
      {{"copy", "--dest-compress-format=x", kHello, "dir:x"}, R"(1 "cannot find compressor for \"x\"")"},
      {{"inspect", "--creds=a", "--no-creds", "--username=b", kHello},
       R"(1 "creds and no-creds cannot be specified at the same time")"},
      {{"inspect", "--username=b", kHello}, R"(1 "password must be specified when username is specified")"},
      {{"inspect", "--creds=", kHello}, R"(1 "credentials can't be empty")"},
      {{"inspect", "--creds=:p", kHello}, R"(1 "username can't be empty")"},
      {{"--policy=nosuch", "copy", kHello, "dir:x"},
       R"(1 "Error loading trust policy: open nosuch: no such file or directory")"},
      {{"--command-timeout=1ns", "copy", kHello, "dir:x"}, "1 \"copying layer: context deadline exceeded\""},
      {{"delete", "a", "b"}, R"(1 "Usage: delete imageReference")"},
      {{"layers"}, R"(1 "Usage: layers imageReference [layer...]")"},
      {{"layers", kHello, "abc"}, R"(1 "invalid digest length")"},
      {{"manifest-digest"}, R"(1 "Usage: ferrik manifest-digest manifest")"},
  };
  for (const auto& c : cases) EXPECT_EQ(ferrik.Failure(c.arguments), c.want);
  // A wrong number of arguments also brings up the usage, on standard output and apart from the
  // error.
  EXPECT_THAT(ferrik.Run({"copy", "a"}).out, HasSubstr("Usage:\n  ferrik copy [command options]"));
}

}  // namespace
