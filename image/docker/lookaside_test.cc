#include "image/docker/lookaside.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <map>

#include "base/file.h"
#include "base/openpgp/packet.h"
#include "base/text.h"
#include "image/signature/common/payload.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace docker {
namespace {

const digest::Digest kManifest = digest::FromBytes("manifest");

class Lookaside : public testing::Test {
 protected:
  // "A app:1" is what key A signs, and more text makes it another signature; one word is none.
  Signature Make(const std::string& text) {
    for (const auto& [message, known] : texts_) {
      if (known == text) return SimpleSigning{message};  // a new one could have another time
    }
    const std::vector<std::string> words = Split(text, " ");
    std::string message = "=" + text;
    if (words.size() > 1) {
      const auto payload = signature::UntrustedPayload::New(signature::kSimpleSigningPayload, kManifest,
                                                            "reg.test/" + words[1]);
      message = openpgp::MakePacket(openpgp::kOnePassSignature, "\x03..." + std::string(8, text[0])) +
                openpgp::MakePacket(openpgp::kLiteral, "b" + std::string(1, static_cast<char>(text.size())) +
                                                           text + "time" +
                                                           *payload.Encode(signature::kSimpleSigningPayload));
    }
    texts_[message] = text;
    return SimpleSigning{message};
  }
  std::string Put(const std::string& texts) {
    std::vector<Signature> signatures;
    for (const std::string& text : Split(texts, ", ")) signatures.push_back(Make(text));
    return MessageOf(putSignaturesToLookaside({}, base_, kManifest, signatures));
  }
  // Fails at the first file that is larger than `room`.
  std::string PutOnFullDisk(const std::string& texts, size_t room) {
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{.rlim_cur = room, .rlim_max = before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    std::string failure = Put(texts);
    setrlimit(RLIMIT_FSIZE, &before);
    return failure;
  }
  std::string File(size_t number) const {
    return fmt::format("{}@sha256={}/signature-{}", base_.path, kManifest.Encoded(), number);
  }
  // What readers find.
  std::string Stored() {
    std::vector<std::string> texts;
    while (const auto message = ReadFile(File(texts.size() + 1), 1 << 20)) texts.push_back(texts_[*message]);
    return Join(texts, ", ");
  }

  const Scratch scratch_;
  const Url base_ = Url::Parse("file://" + scratch_.Path("app")).value();
  std::map<std::string, std::string> texts_;
};

TEST_F(Lookaside, ChangesTheSignaturesOfSomeNames) {
  const struct {
    std::string puts, deletes, want;
  } steps[] = {
      {"A app:1", "", "A app:1"},
      {"A app:2", "", "A app:2, A app:1"},
      {"A app:1 again", "", "A app:1 again, A app:2"},
      {"B app:1", "", "B app:1, A app:2"},
      {"B app:1, A app:1", "", "A app:1, B app:1, A app:2"},
      // A copy in place brings the old ones along, and somebody else signs meanwhile.
      {"B app:1, A app:2, A app:1, A app:1 again", "", "A app:1 again, B app:1, A app:2"},
      {"B app:1, A app:2, A app:3", "", "A app:3, A app:1 again, B app:1, A app:2"},
      {"C other:1, C other:1 again", "",
       "C other:1, C other:1 again, A app:3, A app:1 again, B app:1, A app:2"},
      {"x, y", "", "x, y, C other:1, C other:1 again, A app:3, A app:1 again, B app:1, A app:2"},
      {"z", "", "z, C other:1, C other:1 again, A app:3, A app:1 again, B app:1, A app:2"},
      {"D app:1", "", "D app:1, C other:1, C other:1 again, A app:3, A app:2"},
      {"", "reg.test/app", "C other:1, C other:1 again"},
      {"", "reg.test/other", ""},
      {"", "reg.test/other", ""},
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(step.puts + step.deletes);
    if (step.deletes.empty()) {
      EXPECT_EQ(Put(step.puts), "");
    } else {
      EXPECT_EQ(MessageOf(deleteSignaturesFromLookaside({}, base_, kManifest, step.deletes)), "");
    }
    EXPECT_EQ(Stored(), step.want);
  }
}

TEST_F(Lookaside, LosesNoneOnFailure) {
  ASSERT_EQ(Put("A app:1"), "");
  ASSERT_TRUE(MkdirAll(File(3) + "/in the way", 0755));
  EXPECT_NE(Put("A app:2, A app:3"), "");
  EXPECT_EQ(Stored(), "A app:1");
}

TEST_F(Lookaside, LosesNoneWhenTheDiskIsFull) {
  for (const char* texts : {"A app:1, B app:1", "A app:2", "A app:3 is longer"}) ASSERT_EQ(Put(texts), "");
  EXPECT_NE(PutOnFullDisk("C app:1", ReadFile(File(1), 1 << 20)->size() - 1), "");
  EXPECT_EQ(Stored(), "A app:3 is longer, A app:2, A app:2, A app:1, B app:1");
  EXPECT_EQ(Put("C app:1"), "");
  EXPECT_EQ(Stored(), "C app:1, A app:3 is longer, A app:2");
}

TEST_F(Lookaside, HasNoMoreThanCanBeRead) {
  const std::vector<Signature> large(17, SimpleSigning{std::string(4 << 20, '=')});
  EXPECT_NE(MessageOf(putSignaturesToLookaside({}, base_, kManifest, large)), "");
  std::vector<std::string> texts;
  for (int i = 0; i < 128; ++i) texts.push_back(fmt::format("A app:{}", i));
  EXPECT_NE(Put(Join(texts, ", ")), "");
  EXPECT_EQ(Stored(), "");
  texts.pop_back();
  ASSERT_EQ(Put(Join(texts, ", ")), "");
  EXPECT_NE(Put("A app:new"), "");
  EXPECT_EQ(Stored(), Join(texts, ", "));
  // Not even for a moment: what is replaced goes first, and no other.
  EXPECT_NE(PutOnFullDisk("A app:126 is longer", ReadFile(File(127), 1 << 20)->size()), "");
  texts.pop_back();
  EXPECT_EQ(Stored(), "A app:0, " + Join(texts, ", "));
  EXPECT_EQ(Put("B app:126"), "");
  EXPECT_EQ(Stored(), "B app:126, " + Join(texts, ", "));
}

}  // namespace
}  // namespace docker
