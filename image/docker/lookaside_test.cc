/*
 * Checks how putting and deleting signatures changes the numbered files of one manifest in a
 * scratch folder. The tests write a signature as a short text: Make turns it into a message and
 * records the pair, Put hands such messages to the code under test, and Stored reads the files
 * back and looks up their texts. So an expectation is a plain list in file order, also after
 * failures and concurrent signing.
 */
#include "image/docker/lookaside.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <map>

#include "base/file.h"
#include "base/openpgp/packet.h"
#include "base/path.h"
#include "base/task.h"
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
      // The key ID is the first letter eight times, and the whole text is the file name of the
      // literal packet. So "A app:1 again" has the key and image name of "A app:1" but other
      // bytes.
      message = openpgp::MakePacket(openpgp::kOnePassSignature, "\x03..." + std::string(8, text[0])) +
                openpgp::MakePacket(openpgp::kLiteral, "b" + std::string(1, static_cast<char>(text.size())) +
                                                           text + "time" +
                                                           *payload.Encode(signature::kSimpleSigningPayload));
    }
    texts_[message] = text;
    return SimpleSigning{message};
  }
  std::string Put(const std::string& texts, const Time& start = Time::Now()) {
    std::vector<Signature> signatures;
    for (const std::string& text : Split(texts, ", ")) signatures.push_back(Make(text));
    return MessageOf(putSignaturesToLookaside({}, base_, kManifest, signatures, start));
  }
  // Fails at the first file that is larger than `room`.
  std::string PutOnFullDisk(const std::string& texts, size_t room) {
    // Only the soft limit is lowered, so that it can be raised again; it binds the whole process,
    // hence the reset before returning.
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
    // Reading stops at the first missing number, so a gap hides what lies behind it and shows as a
    // loss.
    std::vector<std::string> texts;
    while (const auto message = ReadFile(File(texts.size() + 1), 1 << 20)) texts.push_back(texts_[*message]);
    return Join(texts, ", ");
  }

  const Scratch scratch_;
  const Url base_ = Url::Parse("file://" + scratch_.Path("app")).value();
  std::map<std::string, std::string> texts_;
};

TEST_F(Lookaside, ChangesTheSignaturesOfSomeNames) {
  // The steps share one folder, each starting from what the last one left. Freed numbers are
  // filled from behind: when D app:1 takes file 1, A app:1 again leaves file 3 and C other:1 again
  // moves there from file 6, while z, no signature, goes away.
  const struct {
    std::string puts, deletes, want;
  } steps[] = {
      {"A app:1", "", "A app:1"},
      {"A app:2", "", "A app:1, A app:2"},
      {"A app:1 again", "", "A app:1 again, A app:2"},
      {"B app:1", "", "B app:1, A app:2"},
      {"B app:1, A app:1", "", "B app:1, A app:2, A app:1"},
      // A copy in place brings the old ones along, and somebody else signs meanwhile.
      {"B app:1, A app:2, A app:1, A app:1 again", "", "B app:1, A app:2, A app:1 again"},
      {"B app:1, A app:2, A app:3", "", "B app:1, A app:2, A app:1 again, A app:3"},
      {"C other:1, C other:1 again, C other:1", "",
       "B app:1, A app:2, A app:1 again, A app:3, C other:1, C other:1 again"},
      {"x, y", "", "B app:1, A app:2, A app:1 again, A app:3, C other:1, C other:1 again, x, y"},
      {"z", "", "B app:1, A app:2, A app:1 again, A app:3, C other:1, C other:1 again, z"},
      {"D app:1", "", "D app:1, A app:2, C other:1 again, A app:3, C other:1"},
      {"", "reg.test/app", "C other:1 again, C other:1"},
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

// Whoever signs a name beside others has not read their signatures.
TEST_F(Lookaside, KeepsWhatOthersSignAtOnce) {
  const Time start;  // before all of them
  for (const char* texts : {"A app:1", "B app:1", "C app:2", "A app:1 again"})
    EXPECT_EQ(Put(texts, start), "");
  // With this start, B app:1 does not displace A app:1 as it does in the steps above. Key A's own
  // newer signature for the name still does.
  EXPECT_EQ(Stored(), "A app:1 again, B app:1, C app:2");
}

TEST_F(Lookaside, LosesNoneOnFailure) {
  ASSERT_EQ(Put("A app:1"), "");
  ASSERT_TRUE(MkdirAll(File(2) + "/in the way", 0755));
  EXPECT_NE(Put("A app:2, A app:3"), "");
  EXPECT_EQ(Stored(), "A app:1");
}

TEST_F(Lookaside, LosesNoneWhenTheDiskIsFull) {
  for (const char* texts : {"A app:1, B app:1", "A app:2", "A app:3 is longer"}) ASSERT_EQ(Put(texts), "");
  // C app:1 makes a message as long as that of A app:1 in file 1, so one byte less is too little
  // room.
  EXPECT_NE(PutOnFullDisk("C app:1", ReadFile(File(1), 1 << 20)->size() - 1), "");
  EXPECT_EQ(Stored(), "A app:1, B app:1, A app:2, A app:3 is longer");
  ASSERT_TRUE(AtomicWriteFile(File(5), *ReadFile(File(3), 1 << 20), 0644));  // one that is there twice
  EXPECT_EQ(Put("C app:1"), "");
  // C app:1 takes file 1 and B app:1 goes as well, being for the same name; A app:2, found in
  // files 3 and 5, remains once.
  EXPECT_EQ(Stored(), "C app:1, A app:3 is longer, A app:2");
}

// On a slow disk many can have to go without the lock; here, since they may not read the folder.
TEST_F(Lookaside, ThreadsWithoutTheLockLoseNone) {
  std::vector<std::string> texts = {"A app:1"};
  ASSERT_EQ(Put(texts[0]), "");
  ASSERT_EQ(chmod(scratch_.Path().c_str(), 0711), 0);
  ASSERT_EQ(chmod(path::Dir(File(1)).c_str(), 0333), 0);
  // All messages are made before the threads start, because Make changes texts_, which has no
  // lock. Each thread gets five names of its own, the first one app:100, app:120 and so on to
  // app:180, so that none replaces another's.
  std::vector<std::vector<Signature>> signatures(20);
  for (int i = 100; i < 200; ++i)
    signatures[i % 20].push_back(Make(texts.emplace_back(fmt::format("A app:{}", i))));
  std::vector<Task> signers;
  for (const auto& own : signatures) {
    signers.emplace_back([&]() -> Status {
      // Root could read the folder whatever its mode.
      if (geteuid() == 0) setfsuid(65534);  // of this thread alone
      for (const Signature& one : own)
        TRY(putSignaturesToLookaside({}, base_, kManifest, {one}, Time::Now()));
      return {};
    });
  }
  for (Task& signer : signers) EXPECT_EQ(MessageOf(signer.Join()), "");
  ASSERT_EQ(chmod(path::Dir(File(1)).c_str(), 0755), 0);
  std::vector<std::string> stored = Split(Stored(), ", ");
  std::ranges::sort(stored);
  EXPECT_EQ(stored, texts);
}

TEST_F(Lookaside, HasNoMoreThanCanBeRead) {
  std::vector<Signature> large;
  // These 17 messages of 4 MiB make 68 MiB, so it is their size and not their number that is
  // refused.
  for (char c = 'a'; c <= 'q'; ++c) large.push_back(SimpleSigning{std::string(4 << 20, c)});
  EXPECT_NE(MessageOf(putSignaturesToLookaside({}, base_, kManifest, large, Time::Now())), "");
  std::vector<std::string> texts;
  for (int i = 0; i < 128; ++i) texts.push_back(fmt::format("A app:{}", i));
  EXPECT_NE(Put(Join(texts, ", ")), "");
  EXPECT_EQ(Stored(), "");
  // 127 go in, one fewer than kMostSignatures.
  texts.pop_back();
  ASSERT_EQ(Put(Join(texts, ", ")), "");
  EXPECT_NE(Put("A app:new"), "");
  EXPECT_EQ(Stored(), Join(texts, ", "));
  EXPECT_NE(PutOnFullDisk("A app:126 is longer", ReadFile(File(127), 1 << 20)->size()), "");
  EXPECT_EQ(Stored(), Join(texts, ", "));
  // Replacing a signature needs no further number, so it works even with all 127 taken.
  EXPECT_EQ(Put("B app:126"), "");
  texts.back() = "B app:126";
  EXPECT_EQ(Stored(), Join(texts, ", "));
}

}  // namespace
}  // namespace docker
