// The program on machines that lack something: a home, the HTTP library, a name server that answers.
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include "tests/ferrik/ferrik.h"
#include "tests/support/http_server.h"

namespace {

using testing::HasSubstr;

// All that a script prints, and then its status. It has mounts of its own, and the program as ./ferrik.
std::string runAsRoot(const Ferrik& ferrik, const std::string& script) {
  // A file spares the script a further level of shell quoting, and "sh -e" ends it at the first
  // command that fails, whose status is then printed.
  ferrik.home.Write("script", script);
  // The touched file is there because a bind mount needs a target. The outer shell expands PATH
  // and HOME before "env -i" clears the rest, and "chmod 755 ." lets in the other user that some
  // scripts switch to. The mounts vanish with the namespace.
  return ferrik.home.Run(
      "chmod 755 .; touch ferrik; env -i PATH=$PATH HOME=$PWD unshare --mount sh -c 'mount --bind " FERRIK
      " ferrik && sh -e script' 2>&1 && echo 0 || echo $?");
}

// The only tag is called "reached", so that word in the output proves that the TLS connection was
// trusted and the list was read.
struct Registry {
  Registry() {
    server.On("GET /v2/", {http::TestAnswer()});
    server.On("GET /v2/r/tags/list", {{.body = R"({"tags":["reached"]})"}});
  }
  // The leading blank lets callers append this straight to a variable assignment or to "env".
  std::string ListTags() const { return " ./ferrik list-tags docker://" + server.Host() + "/r"; }
  http::TestServer server{{.tls = true}};
};

TEST(Machine, WithoutTheHttpLibrary) {
  const Ferrik ferrik;
  // An empty file is no valid library. With LD_LIBRARY_PATH=. the loader meets it before the real
  // one, and loading fails.
  ferrik.home.Write("libcurl.so.4", "");
  const std::string run = "LD_LIBRARY_PATH=. " FERRIK " --insecure-policy ";
  EXPECT_THAT(ferrik.home.Run(run + "inspect docker://127.0.0.1:1/r 2>&1 || echo status $?"),
              testing::ContainsRegex("cannot load the HTTP library.*status 1\n"));
  // The layout is made with the real library in place. Only the inspection after it, which stays
  // on the disk, runs with the broken one.
  ferrik.Output({"copy", kHello, "oci:layout"});
  ferrik.home.Run(run + "inspect oci:layout");
}

TEST(Machine, WithoutAHomeTheWorkingDirectoryIsNone) {
  // Mount namespaces, bind mounts and the change of user in the script need root.
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  const Ferrik ferrik;
  const Registry registry;
  const std::string certificates = ".config/vantor/certs.d/" + registry.server.Host();
  ferrik.home.Run("mkdir -p .config/vantor/registries.d " + certificates);
  ferrik.home.Write(certificates + "/ca.crt", registry.server.Root());
  // The text ends in "env ", so a caller can add the command at once or put "-u HOME" before it.
  // The X in a+rX opens folders for searching without making plain files executable.
  const std::string stranger =
      "chmod -R a+rX .config; setpriv --reuid 54321 --regid 54321 --clear-groups env ";
  EXPECT_THAT(runAsRoot(ferrik, stranger + registry.ListTags()), HasSubstr("reached"));
  // Written only after the first run, which does use this folder as its home's. If the second run
  // took the working directory for a home, it would trust the certificate or stumble over this
  // file, and either way miss the expected message.
  ferrik.home.Write(".config/vantor/registries.d/broken.yaml", "{");
  EXPECT_THAT(runAsRoot(ferrik, stranger + "-u HOME" + registry.ListTags()),
              HasSubstr("SSL certificate problem"));
}

TEST(Machine, EachVariableReplacesItsOwnRoots) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  const Ferrik ferrik;
  const Registry registry;
  ferrik.home.Write("root.pem", registry.server.Root());
  ferrik.home.Write("other.pem", http::MakeTestCertificate({"other"}).certificate);
  // "openssl rehash" adds the links named by hash through which a certificate is looked up in a
  // folder. "bundled" has just the single bundle file and no such links.
  ferrik.home.Run(
      "mkdir empty hashed bundled; cp root.pem hashed; openssl rehash hashed; cp root.pem "
      "bundled/ca-certificates.crt");
  // SSL_CERT_FILE takes the place of the bundle alone, and SSL_CERT_DIR that of the folder alone.
  // With "hashed" mounted, SSL_CERT_FILE=other.pem leaves the root to be found through its link,
  // whereas SSL_CERT_DIR=empty hides it.
  const struct {
    std::string system, variable;
    bool trusted;
  } cases[] = {
      {"hashed", "SSL_CERT_FILE=other.pem", true},   {"hashed", "SSL_CERT_DIR=empty", false},
      {"bundled", "SSL_CERT_FILE=other.pem", false}, {"bundled", "SSL_CERT_DIR=empty", true},
      {"empty", "SSL_CERT_FILE=root.pem", true},     {"empty", "SSL_CERT_DIR=hashed", true},
  };
  for (const auto& c : cases) {
    const std::string output = runAsRoot(
        ferrik, "mount --bind " + c.system + " /etc/ssl/certs; " + c.variable + registry.ListTags());
    EXPECT_THAT(output, HasSubstr(c.trusted ? "reached" : "SSL certificate problem"))
        << c.system << " " << c.variable;
  }
}

// Where no file can be put in its place, an archive is overwritten with what was made of its image.
TEST(Machine, AnArchiveThatOnlyTakesNewContent) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  // Each `before` runs as root and rules out a replacement in its own way: the user cannot create
  // a file in the folder, a new file would change the owner, or the path is a mount point, which
  // cannot be renamed over.
  const struct {
    const char *name, *before;
  } cases[] = {
      {"in a closed folder", "chown 54321 folder/image.tar"},
      {"of another user", "chmod 777 folder; chmod 666 folder/image.tar"},
      {"mounted by itself",
       "chown -R 54321:54321 folder; touch twin; mount --bind folder/image.tar twin; "
       "mount --bind twin folder/image.tar"},
  };
  for (const auto& c : cases) {
    // A fresh home for each case, as the changes of owner and mode outlast the namespace.
    const Ferrik ferrik;
    ferrik.home.Run("mkdir folder; mkdir -m 777 temporary");
    ferrik.Output({"copy", kHello, "oci-archive:folder/image.tar:old"});
    // The copy reads from the very archive that it overwrites. Inode, owner and mode are noted
    // after the preparation and compared at the end; cmp is silent when they agree, so the output
    // is the bare status 0.
    EXPECT_EQ(runAsRoot(ferrik, std::string(c.before) +
                                    "; stat -c '%i %u %a' folder/image.tar > before; "
                                    "setpriv --reuid 54321 --regid 54321 --clear-groups ./ferrik "
                                    "--insecure-policy --tmpdir=temporary copy -q "
                                    "oci-archive:folder/image.tar:old oci-archive:folder/image.tar:new; "
                                    "stat -c '%i %u %a' folder/image.tar | cmp - before"),
              "0\n")
        << c.name;
    ferrik.Output({"inspect", "oci-archive:folder/image.tar:new"});
  }
}

TEST(Machine, ASilentNameServerHoldsNothingUp) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  const Ferrik ferrik;
  // The socket is bound but never read. Queries to a port without a socket would be rejected at
  // once, and the resolver would not have to wait.
  const Fd silent(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  // The base is 127.128.0.0. A process number on Linux has at most 22 bits and stays below the bit
  // that is set here: 4660, or 0x1234, gives 127.128.18.52.
  const in_addr own{htonl(0x7f800000 | static_cast<uint32_t>(getpid()))};  // one of loopback's for each run
  const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(53), .sin_addr = own};
  ASSERT_EQ(bind(silent.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
  // Left to itself, the resolver would wait 30 seconds on its first try, longer than the 25 after
  // which the program is killed.
  ferrik.home.Write("resolv.conf",
                    fmt::format("nameserver {}\noptions timeout:30 attempts:5\n", inet_ntoa(own)));
  const std::string output = runAsRoot(ferrik,
                                       "mount --bind resolv.conf /etc/resolv.conf; timeout -s KILL 25 "
                                       "./ferrik --command-timeout 1s list-tags docker://silent.test/r");
  // A killed run would end in 137, so the status 1 shows that the program gave up by itself.
  EXPECT_THAT(output, testing::EndsWith("\n1\n"));
  EXPECT_THAT(output, HasSubstr("deadline exceeded"));
}

}  // namespace
