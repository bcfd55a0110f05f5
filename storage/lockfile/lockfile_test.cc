/*
 * Checks the lock from both sides: through LockFile in this process, and through Python programs
 * that take fcntl locks on the same file. The tests cover sharing and release, waiting and tokens,
 * recovery of a missing file, and the panics on misuse.
 */
#include "storage/lockfile/lockfile.h"

#include <gtest/gtest.h>

#include "tests/support/scratch.h"

namespace storage::lockfile {
namespace {

// Which kinds of lock another program would get now.
std::string ForeignChances(const Scratch& scratch) {
  // Tries each kind without waiting and prints those it gets: "read " means that a shared lock is
  // in place, an empty answer an exclusive one.
  return scratch.Run("python3 -", R"(
import fcntl
for name, kind in ("read", fcntl.LOCK_SH), ("write", fcntl.LOCK_EX):
    with open("d/lock", "r+b") as f:
        try:
            fcntl.lockf(f, kind | fcntl.LOCK_NB)
            print(name, end=" ")
        except OSError:
            pass
)");
}

TEST(LockFile, KeepsOtherProgramsOutUntilItsLastHolderLeaves) {
  const Scratch scratch;
  const auto lock = GetLockFile(scratch.Path("d/lock")).value();
  // The lock file is gone before the first RLock, which has to make it and its directory again.
  scratch.Run("rm -r d");
  ASSERT_TRUE(lock->RLock());
  ASSERT_TRUE(lock->TryRLock());
  // Refused by rwMutex_ inside the process; the kernel would see no conflict between locks of one
  // process.
  EXPECT_EQ(lock->TryLock().error().Errno(), EAGAIN);
  lock->Unlock();
  // Asking again opens no second descriptor, whose closing would drop the lock.
  EXPECT_EQ(GetLockFile(scratch.Path("d/../d/./lock")).value(), lock);
  EXPECT_EQ(ForeignChances(scratch), "read ");
  lock->Unlock();

  Held held = lock->Hold().value();
  EXPECT_EQ(ForeignChances(scratch), "");
  // Another thread than the taker releases, by assigning an empty Held.
  std::thread([&] { held = Held(); }).join();
  EXPECT_EQ(ForeignChances(scratch), "read write ");
  EXPECT_EQ(GetROLockFile(scratch.Path("d/lock")).error().Message(),
            "lock \"" + scratch.Path("d/lock") + "\" is not a read-only lock");
}

TEST(LockFile, WaitsForAnotherProgramAndSeesItsToken) {
  const Scratch scratch;
  const auto lock = GetLockFile(scratch.Path("lock")).value();
  ASSERT_TRUE(lock->Lock());
  EXPECT_TRUE(lock->GetLastWrite().value() == LastWrite());
  EXPECT_TRUE(lock->Modified().value());
  ASSERT_TRUE(lock->Touch());
  EXPECT_FALSE(lock->Modified().value());
  EXPECT_TRUE(lock->TouchedSince(Time::FromUnix(1)));
  const LastWrite ours = lock->GetLastWrite().value();
  lock->Unlock();
  // The token fills 64 bytes, and the process number follows the 8 bytes of time and 8 of counter,
  // hence the offset 16.
  EXPECT_EQ(scratch.Run("stat -c %s lock; od -An -j16 -N4 -tu4 lock | tr -d ' '"),
            fmt::format("64\n{}\n", getpid()));

  DescriptorPipe in = MakeDescriptorPipe().value(), out = MakeDescriptorPipe().value();
  const char* script = R"(
import fcntl, os, sys
fd = os.open("lock", os.O_RDWR)
fcntl.lockf(fd, fcntl.LOCK_EX)
os.write(1, b"!")
os.read(0, 1)
os.pwrite(fd, b"x" * 64, 0)
)";
  const auto holder = Process::Start({.program = "python3",
                                      .arguments = {"python3", "-c", script},
                                      .directory = scratch.Path(),
                                      .in = in.read.Get(),
                                      .out = out.write.Get()});
  // With our copy of the write end closed, the read below ends rather than hangs if the program
  // dies early.
  out.write = Fd();
  char holding;
  // The byte arrives only after the program has its lock, so the two attempts that follow must
  // fail.
  ASSERT_EQ(read(out.read.Get(), &holding, 1), 1);
  EXPECT_FALSE(lock->TryLock());
  EXPECT_FALSE(lock->TryRLock());
  // The end of its input lets the program write its token and exit, and Hold waits for that.
  in.write = Fd();
  const Held held = lock->Hold().value();
  EXPECT_TRUE(lock->ModifiedSince(ours).value().modified);
  EXPECT_TRUE(lock->Modified().value());
}

TEST(LockFile, IsMadeAgainOrFailsAndStaysFree) {
  const Scratch scratch;
  const auto lock = GetLockFile(scratch.Path("d/lock")).value();
  scratch.Run("rm -r d; touch d");
  // A plain file in the directory's place gives ENOTDIR, which openLock does not try to mend.
  EXPECT_EQ(lock->Lock().error().Errno(), ENOTDIR);
  scratch.Run("rm d");
  // Succeeds only if the failed Lock gave rwMutex_ back.
  ASSERT_TRUE(lock->TryLock());
  lock->Unlock();
}

TEST(LockFileDeathTest, MisuseEndsTheProgram) {
  const Scratch scratch;
  const auto lock = GetLockFile(scratch.Path("a")).value(),
             read_only = GetROLockFile(scratch.Path("b")).value();
  EXPECT_DEATH(lock->Unlock(), "calling Unlock on unlocked lock");
  EXPECT_DEATH((void)read_only->Lock(), "can't take write lock on read-only lock file");
  // Being locked is not enough for RecordWrite: a reader is turned away too.
  const Held held = lock->HoldForReading().value();
  EXPECT_DEATH((void)lock->RecordWrite(), "lock is not held for writing");
}

}  // namespace
}  // namespace storage::lockfile
