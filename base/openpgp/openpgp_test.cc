// Against GnuPG, in both directions.
#include <gtest/gtest.h>

#include "base/openpgp/key.h"
#include "base/openpgp/message.h"
#include "base/openpgp/packet.h"
#include "base/text.h"
#include "base/time.h"
#include "tests/support/scratch.h"

namespace openpgp {
namespace {

// A GnuPG home of its own, with its agent.
class Gpg {
 public:
  // The loopback pinentry lets gpg take passphrases from its command line, and the low count keeps
  // key derivation quick. The file has to be there before the first gpg call starts the agent.
  Gpg() { scratch_.Write("gpg-agent.conf", "allow-loopback-pinentry\ns2k-count 65536\n"); }
  // The agent outlives the gpg commands, so it is stopped here, while scratch_ still exists.
  ~Gpg() { Run("gpgconf --kill gpg-agent"); }

  // A script in that home, where "gpg" asks nothing.
  std::string Run(const std::string& script, const std::string& input = "") {
    // The shell function adds the options to plain "gpg" calls, and `command` keeps it from
    // calling itself. GNUPGHOME is right only because the script starts in the scratch directory.
    return scratch_.Run(
        "export GNUPGHOME=$PWD; gpg() { command gpg --batch --yes --quiet --no-tty --trust-model always "
        "--pinentry-mode loopback \"$@\"; }; " +
            script,
        input);
  }
  // The values are pasted into GnuPG's parameter text as they are, so one may carry further lines:
  // "RSA\nKey-Length: 1024" sets both the type and the length.
  void Generate(const std::string& primary, const std::string& subkey, const std::string& name,
                const std::string& passphrase, const std::string& expire = "0") {
    Run("gpg --gen-key", "Key-Type: " + primary + "\nKey-Usage: sign\nSubkey-Type: " + subkey +
                             "\nSubkey-Usage: encrypt\nName-Real: " + name + "\nName-Email: " + name +
                             "@example.org\nExpire-Date: " + expire + "\n" +
                             (passphrase.empty() ? "%no-protection" : "Passphrase: " + passphrase) +
                             "\n%commit\n");
  }

 private:
  Scratch scratch_;
};

std::optional<Recipient> recipient(const std::vector<Entity>& ring, int64_t now = Time::Now().Unix()) {
  return ring.empty() ? std::nullopt : AsRecipient(ring[0], now);
}

TEST(OpenPgp, ExchangesMessagesWithGnuPg) {
  // The last row's preferences leave out AES, which drives commonCipher to its last choice,
  // kCast5.
  const struct {
    std::string primary, subkey, passphrase;
  } cases[] = {
      {"RSA\nKey-Length: 1024", "RSA\nSubkey-Length: 1024", ""},
      {"RSA\nKey-Length: 1024", "RSA\nSubkey-Length: 1024", "a b"},
      {"EDDSA\nKey-Curve: ed25519", "ECDH\nSubkey-Curve: cv25519", "secret"},
      {"ECDSA\nKey-Curve: nistp384", "ECDH\nSubkey-Curve: nistp521", ""},
      {"DSA\nKey-Length: 1024\nPreferences: cast5 sha1", "ELG-E\nSubkey-Length: 1024", "secret"},
  };
  Gpg gpg;
  int number = 0;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.primary + " " + c.subkey);
    const std::string name = "user" + std::to_string(number++);
    gpg.Generate(c.primary, c.subkey, name, c.passphrase);
    const std::string option = " --passphrase \"" + c.passphrase + "\" ";
    const auto ring = ReadKeyRing(gpg.Run("gpg --export " + name)).value();
    const auto secret = ReadKeyRing(gpg.Run("gpg" + option + "--export-secret-keys " + name)).value();
    const auto to = recipient(ring);
    ASSERT_TRUE(to && to->key);
    EXPECT_EQ(to->user_ids, std::vector<std::string>{name + " <" + name + "@example.org>"});

    // More than 8384 bytes, so that MakePacket has to write the long form of the length.
    const std::string text = "for " + name + std::string(9000, 'x');
    const std::string ours = Encrypt({*to}, Secret(text)).value();
    EXPECT_EQ(gpg.Run("gpg" + option + "--decrypt", ours), text);
    EXPECT_EQ(RecipientIds(ours).value(), std::vector<uint64_t>{to->key->Id()});

    for (const char* compression : {"none", "zip", "zlib", "bzip2"}) {
      // A hidden recipient has the id 0, so Decrypt can't pick the key by its id. With a
      // passphrase the key is named instead, which covers the other path.
      const std::string theirs = gpg.Run("gpg --encrypt --compress-algo " + std::string(compression) +
                                             (c.passphrase.empty() ? " --hidden-recipient " : " -r ") + name,
                                         text);
      const auto read = Decrypt({}, theirs, secret, Secret(c.passphrase));
      // On failure the error's text is compared, so that the test's report shows the reason.
      EXPECT_EQ(read ? read->Reveal() : read.error().Message(), text) << compression;
    }

    std::string changed = ours;
    // This byte lies among the x's, behind the session key and before the sum, so it is the hash
    // check that has to notice.
    changed[changed.size() - 4000] ^= 1;
    EXPECT_EQ(Decrypt({}, changed, secret, Secret(c.passphrase)).error().Message(),
              "openpgp: wrong key, or the data were changed");
    EXPECT_FALSE(Decrypt({}, ours, ring, Secret(c.passphrase)));
    if (!c.passphrase.empty()) {
      EXPECT_EQ(Decrypt({}, ours, secret, Secret("wrong")).error().Message(),
                "openpgp: the passphrase doesn't open the secret key");
    }
  }

  const std::string symmetric = gpg.Run("gpg --passphrase word --symmetric", "text");
  EXPECT_EQ(Decrypt({}, symmetric, {}, Secret("word")).value().Reveal(), "text");
  EXPECT_FALSE(Decrypt({}, symmetric, {}, Secret("other")));

  // The primary key is the one made for signing, so its id is expected and not the subkey's.
  const auto is_signed = ReadUnverified(gpg.Run("gpg --sign -u user0", "text")).value();
  EXPECT_EQ(is_signed.contents, "text");
  EXPECT_EQ(is_signed.signer, ReadKeyRing(gpg.Run("gpg --export user0")).value()[0].key.Id());
  EXPECT_EQ(ReadUnverified(gpg.Run("gpg --store", "text")).value().signer, std::nullopt);
}

// The sender says what a try costs, up to a tenth of a second.
TEST(OpenPgp, TriesOnlyAFewPassphrasePackets) {
  Gpg gpg;
  const std::string message = gpg.Run("gpg --symmetric --passphrase word", "text");
  // There is no encrypted key in it, so the passphrase's own key becomes the session key, which
  // then fails on the data. The length is given because of the zero inside.
  const std::string decoy = MakePacket(kPassphraseSessionKey, std::string("\4\x09\0\x08", 4));
  std::string decoys;
  for (int i = 0; i < 40; ++i) decoys += decoy;
  // One decoy leaves tries for the real packet; forty use them up, and then even the right
  // passphrase doesn't help.
  EXPECT_TRUE(Decrypt({}, decoy + message, {}, Secret("word")));
  EXPECT_FALSE(Decrypt({}, decoys + message, {}, Secret("word")));
}

TEST(OpenPgp, LeavesOutWhatIsNotValid) {
  Gpg gpg;
  const std::string rsa = "RSA\nKey-Length: 1024", sub = "RSA\nSubkey-Length: 1024";
  gpg.Generate(rsa, sub, "good", "");
  gpg.Generate(rsa, sub, "short", "", "seconds=1000");
  // Naming a revoker takes a signature about the key itself, which says nothing about its end.
  gpg.Generate(rsa, sub, "watched", "", "seconds=1000\nRevoker: 1:" + std::string(40, 'A'));
  gpg.Generate(rsa, sub, "gone", "");
  // GnuPG puts a colon before the first line of the revocation certificate it makes with a key,
  // against importing it by accident. sed takes the colon away.
  gpg.Run(
      "F=$(gpg --list-keys --with-colons gone | grep ^fpr | head -1 | cut -d: -f10); "
      "sed -i \"s/^:---/---/\" openpgp-revocs.d/$F.rev; gpg --import openpgp-revocs.d/$F.rev");
  // Taken after the keys were made, so that now + 1000 is at or past the end of those that last
  // 1000 seconds.
  const int64_t now = Time::Now().Unix();
  const std::string data = gpg.Run("gpg --export good");
  const auto good = ReadKeyRing(data).value(), brief = ReadKeyRing(gpg.Run("gpg --export short")).value(),
             watched = ReadKeyRing(gpg.Run("gpg --export watched")).value();
  EXPECT_TRUE(recipient(good, now + 1'000'000'000));
  EXPECT_TRUE(recipient(brief, now));
  EXPECT_FALSE(recipient(brief, now + 1000));
  EXPECT_TRUE(recipient(watched, now));
  EXPECT_FALSE(recipient(watched, now + 1000));
  EXPECT_FALSE(recipient(ReadKeyRing(gpg.Run("gpg --export gone")).value(), now));

  // A user ID and a subkey of somebody else, with their signatures, hung on a good key.
  std::vector<Entity> forged = good;
  forged[0].user_ids.push_back(brief[0].user_ids[0]);
  // Replaces the good key's own subkey, so nothing that it has signed for encryption is left.
  forged[0].subkeys = brief[0].subkeys;
  const auto to = recipient(forged, now);
  EXPECT_EQ(to->user_ids.size(), 1u);
  EXPECT_EQ(to->key, nullptr);
  EXPECT_EQ(
      Encrypt({*to}, Secret("x")).error().Message(),
      "openpgp: cannot encrypt a message to \"good <good@example.org>\" because it has no valid encryption "
      "keys");

  EXPECT_TRUE(ReadKeyRing("").value().empty());
  // The first lacks the high bit of a tag byte, the second ends inside a packet, and the third
  // starts in the middle of a header.
  for (const std::string& bad : {std::string("text"), data.substr(0, data.size() - 1), data.substr(1)}) {
    EXPECT_FALSE(ReadKeyRing(bad));
  }
}

}  // namespace
}  // namespace openpgp
