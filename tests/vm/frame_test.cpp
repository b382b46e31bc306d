// Modes, reports and tables: what all kernels share.
#include <fenv.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <csetjmp>
#include <cstdlib>
#include <thread>

#include "support/vector_math.hpp"

using namespace test;

namespace {

// Runs the body on a thread of its own, whose mode is read from the environment.
template <class Body>
void on_new_thread(const char* mode, Body body) {
  // The variable is set before the thread starts, so that the thread finds it when it first needs
  // its mode. A null pointer stands for an unset variable, which is a different case from an empty
  // one.
  if (mode)
    setenv("QOR_ZEM_MODE", mode, 1);
  else
    unsetenv("QOR_ZEM_MODE");
  // Joining here keeps the variable in place until the body is done, and lets bodies capture the
  // test's locals by reference.
  std::thread(body).join();
  unsetenv("QOR_ZEM_MODE");
}

std::vector<ZemErrorContext> seen;
// Stores a copy of the report for the test to look at after the kernel has returned. The 0 it
// returns lets the result in the context stand.
int32_t record(ZemErrorContext* context) {
  seen.push_back(*context);
  return 0;
}

}  // namespace

TEST(Mode, ComesFromTheEnvironment) {
  const std::string too_long = "ZEM_HA" + std::string(300, ',');
  // Pairs the text of the variable with the mode it must give. Accepted words are joined bit by
  // bit: ZEM_LA with ZEM_HA gives the low bits 3, the same as ZEM_EP. A rejected text gives
  // 0x1A02, just like an unset variable.
  const std::pair<const char*, uint32_t> cases[] = {
      {nullptr, 0x1A02},
      {"ZEM_EP,ZEM_ERRMODE_STDERR", 0x403},
      {"ZEM_TRAP_INVALID", 0x1001A02},
      {"ZEM_LA,ZEM_HA", 0x1A03},
      {"ZEM_DEFAULT_PRECISION", 0x1A02},
      {"ZEM_ERRMODE_NOERR", 0x2002},
      {"ZEM_DOUBLE_CONSISTEN", 0x1A22},
      {"ZEM_DOUBLE_CONSISTENT,ZEM_EP", 0x1A02},  // one bad word voids all
      {"ZEM_EP,", 0x1A02},
      {",ZEM_EP", 0x1A02},
      {"ZEM_EP, ZEM_EP", 0x1A02},
      {"zem_ep", 0x1A02},
      {"", 0x1A02},
      {too_long.c_str(), 0x1A02},
  };
  for (const auto& [text, mode] : cases) {
    on_new_thread(text, [&, text = text, mode = mode] {
      EXPECT_EQ(_zemGetMode(), mode) << (text ? text : "unset");
      // The two low bits hold the accuracy, and the values 1 to 3 stand for the table slots 0 to
      // 2.
      EXPECT_EQ(qor_zem_kernel_GetTTableIndex(), int(mode & 3) - 1);
    });
  }
}

TEST(Mode, ChangesOnlyTheFieldsThatAreSet) {
  on_new_thread("ZEM_DOUBLE_CONSISTEN", [] {
    // _zemSetMode returns the mode before the change, so each line checks what the line above it
    // did. ZEM_ERRMODE_STDERR turns 0x1A22 into 0x422: the error field is replaced, while the
    // accuracy 2 and the bit 0x20 stay.
    EXPECT_EQ(_zemSetMode(0), 0x1A22u);
    EXPECT_EQ(_zemSetMode(ZEM_ERRMODE_STDERR), 0x1A22u);
    EXPECT_EQ(_zemSetMode(ZEM_FTZDAZ_ON | ZEM_EP), 0x422u);
    EXPECT_EQ(_zemSetMode(7), 0x280423u);  // no such accuracy
    EXPECT_EQ(qor_zem_kernel_GetTTableIndex(), 2);
  });
  EXPECT_EQ(qor_zem_kernel_GetTTableIndexM(nullptr, 0x1A03), 2);
  EXPECT_EQ(qor_zem_kernel_GetTTableIndexM(nullptr, 0), 1);
}

TEST(Mode, FollowsTheCallback) {
  on_new_thread(nullptr, [] {
    // Registering returns the callback that was there before, and clearing does the same. Clearing
    // also takes the bit 0x1000 out of the mode, and registering puts it back. The qor_zem_kernel_
    // functions work on the same state.
    EXPECT_EQ(_zemSetErrorCallBack(record), nullptr);
    EXPECT_EQ(_zemGetMode(), 0x1A02u);
    EXPECT_EQ(_zemClearErrorCallBack(), record);
    EXPECT_EQ(_zemGetMode(), 0xA02u);
    EXPECT_EQ(qor_zem_kernel_SetErrorCallBack(record), nullptr);
    EXPECT_EQ(qor_zem_kernel_GetMode(), 0x1A02u);
  });
}

TEST(Reports, DescribeEachFailingElementInOrder) {
  on_new_thread(nullptr, [] {
    double a[20], b[40];
    // Puts a minus zero at the indices 3, 10 and 17, which gives the three reports expected below.
    for (int i = 0; i < 20; ++i) a[i] = i % 7 == 3 ? -0.0 : i + 1;
    _zemSetErrorCallBack(record);
    seen.clear();
    _zemdInv(20, a, a);  // in place: the argument is reported all the same
    ASSERT_EQ(seen.size(), 3u);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(seen[i].index, 7 * i + 3);
    EXPECT_EQ(seen[0].status, ZEM_SINGULARITY);
    EXPECT_TRUE(same(seen[0].arg1, -0.0) && same(seen[0].arg2, -0.0));
    EXPECT_TRUE(seen[0].res1 == -inf && seen[0].res2 == -inf);
    EXPECT_STREQ(seen[0].name, "vdInv");
    EXPECT_EQ(seen[0].name_length, 5);

    for (int i = 0; i < 40; ++i) b[i] = i % 10 == 0 ? 0 : 1;
    // From here on, indices count from b and not from the vector that is passed to the kernel.
    _zemSetInterfInputVectorPointer(b);
    seen.clear();
    // The divisors are b[10], b[12] and so on, with zeros at b[10] and b[20], so elements 0 and 5
    // fail. The index follows the dividend, which starts 10 after b: 10 + 0 and 10 + 5.
    _zemdDivI(10, b + 10, 1, b + 10, 2, a, 1);  // as a part of a longer vector
    ASSERT_EQ(seen.size(), 2u);
    EXPECT_EQ(seen[0].index, 10);
    EXPECT_EQ(seen[1].index, 15);
    seen.clear();
    const double c[] = {1, 0, 1};
    // Only element 1 has a zero divisor. Its index is 2 + 1 = 3 although the stride of the
    // dividend is 0, so elements are counted and not steps in memory. Its result lands on b[2],
    // the dividend itself.
    _zemdDivI(3, b + 2, 0, c, 1, b + 1, 1);  // the results overwrite the number that is divided
    ASSERT_EQ(seen.size(), 1u);
    EXPECT_EQ(seen[0].index, 3);
    // One setting served both divisions above. The call that replaces it by null is expected to
    // return null and not b.
    EXPECT_EQ(_zemSetInterfInputVectorPointer(nullptr), nullptr);
  });
}

TEST(Reports, ShowBothArguments) {
  on_new_thread(nullptr, [] {
    const float a[] = {1, 2, 3}, b[] = {1, 1, 1000};
    float r[2];
    _zemSetErrorCallBack(record);
    // Both ways of reporting are on, so the same failure must reach the callback and the error
    // stream.
    _zemSetMode(ZEM_ERRMODE_CALLBACK | ZEM_ERRMODE_STDERR);
    _zemSetInterfInputVectorPointer(a);
    seen.clear();
    testing::internal::CaptureStderr();
    // Computes 2^1 and 3^1000, and the second is too large for a float. It is element 1 of vectors
    // that start one after a, hence index 2 in the record and in the printed text.
    _zemsPow(2, a + 1, b + 1, r);
    const std::string printed = testing::internal::GetCapturedStderr();
    ASSERT_EQ(seen.size(), 1u);
    EXPECT_TRUE(seen[0].index == 2 && seen[0].arg1 == 3 && seen[0].arg2 == 1000);
    EXPECT_NE(printed.find("second argument[2] = 1000\n  result[2]"), std::string::npos) << printed;
  });
}

TEST(Reports, LetTheCallbackChangeTheResult) {
  on_new_thread(nullptr, [] {
    const float a[] = {1, 0, 2, 0, 4};
    float r[5];
    // The two zeros, at 1 and 3, both ask for 42. The callback returns 0 for the first, so r[1]
    // becomes 42, and 1 for the second, so r[3] keeps its infinity.
    _zemSetErrorCallBack([](ZemErrorContext* context) -> int32_t {
      context->res1 = 42;
      return context->index == 3;  // the change is dropped, and errno stays
    });
    errno = 0;
    _zemsInv_21(5, a, r);
    EXPECT_EQ(r[1], 42);
    EXPECT_EQ(r[3], inf);
    EXPECT_EQ(errno, ERANGE);
    errno = 0;
    // The same zero is now element 0 of the vector, so the callback returns 0 and its 42 is kept.
    _zemsInv_21(1, a + 3, r);
    EXPECT_EQ(r[0], 42);
  });
}

// What one failing element of each kind leaves behind.
TEST(Reports, DoWhatTheModeSays) {
  // Static, because a lambda that is passed as a plain function pointer can't capture anything.
  static int called;
  struct Left {
    int status, called, number, flags;
    std::string printed;
  };
  using Kernel = decltype(_zemdInv);
  // Runs one failing element in the given mode and collects the traces it leaves: status,
  // callback, errno, x87 flags and printed text. All of them are reset before the call, so nothing
  // carries over from one mode to the next.
  const auto leaves = [](Kernel* function, double x, uint32_t mode) {
    constexpr int invalid = 1, division = 4, overflow = 8, underflow = 16;
    uint16_t flags;
    double r;
    _zemSetErrorCallBack([](ZemErrorContext* context) { return called = context->status, 0; });
    // Must follow the registration of the callback, which switches the callback on in the mode by
    // itself.
    _zemSetMode(mode);
    _zemClearErrStatus();
    called = errno = 0;
    // Clears the flags of the x87 unit. SSE arithmetic keeps its flags in another register, so the
    // ones read below don't stem from the SSE steps of a computation.
    asm volatile("fnclex");
    testing::internal::CaptureStderr();
    function(1, &x, &r);
    // Saved at once, since reading back the captured text works with files and may change errno.
    const int number = errno;
    asm volatile("fnstsw %0" : "=m"(flags));
    return Left{_zemGetErrStatus(), called, number, flags & (invalid | division | overflow | underflow),
                testing::internal::GetCapturedStderr()};
  };
  constexpr uint32_t modes[] = {ZEM_ERRMODE_NOERR,
                                ZEM_ERRMODE_IGNORE,
                                ZEM_ERRMODE_ERRNO,
                                ZEM_ERRMODE_STDERR,
                                ZEM_ERRMODE_EXCEPT,
                                ZEM_ERRMODE_CALLBACK,
                                ZEM_ERRMODE_DEFAULT,
                                ZEM_ERRMODE_NOERR | ZEM_ERRMODE_ERRNO,
                                ZEM_ERRMODE_STDERR | ZEM_ERRMODE_ERRNO};
  on_new_thread(nullptr, [&] {
    const struct {
      Kernel* function;
      double x;
      int status, number, flag;
      const char* name;
    } failures[] = {{_zemdLn, -1, ZEM_DOMAIN, EDOM, 1, "vdLn"},
                    {_zemdInv, 0, ZEM_SINGULARITY, ERANGE, 4, "vdInv"},
                    {_zemdExp, 1000, ZEM_OVERFLOW, ERANGE, 8, "vdExp"},
                    {_zemdExp, -1000, ZEM_UNDERFLOW, ERANGE, 16, "vdExp"}};
    for (const auto& [function, x, status, number, flag, name] : failures) {
      for (const uint32_t mode : modes) {
        SCOPED_TRACE(std::string(name) + " in mode " + std::to_string(mode));
        const Left left = leaves(function, x, mode);
        // Compares the whole mode and doesn't test a bit: ZEM_ERRMODE_NOERR keeps the status at 0
        // only when it stands alone. Joined with ZEM_ERRMODE_ERRNO, the failure is recorded.
        EXPECT_EQ(left.status, mode == ZEM_ERRMODE_NOERR ? 0 : status);
        EXPECT_EQ(left.called, mode & ZEM_ERRMODE_CALLBACK ? status : 0);
        EXPECT_EQ(left.number, mode & ZEM_ERRMODE_ERRNO ? number : 0);
        EXPECT_EQ(left.flags, mode & ZEM_ERRMODE_EXCEPT ? flag : 0);
        EXPECT_EQ(left.printed.find(name) != std::string::npos, bool(mode & ZEM_ERRMODE_STDERR)) << left.printed;
      }
    }
  });
}

// Without a listener the last failing element decides the status and errno, and the flags of all are raised.
TEST(Reports, AddUp) {
  on_new_thread(nullptr, [] {
    // The -1 is a domain error and the 0 a singularity. The 0 comes later, so it decides status
    // and errno, while both flags remain.
    const double a[] = {-1, 1, 0, 1, 2};
    double r[5];
    uint16_t flags;
    errno = 0;
    asm volatile("fnclex");
    _zemdLn(5, a, r);
    const int number = errno;
    asm volatile("fnstsw %0" : "=m"(flags));
    EXPECT_EQ(_zemGetErrStatus(), ZEM_SINGULARITY);
    EXPECT_EQ(number, ERANGE);
    // The mask 0x1D leaves out the bits for subnormal operands, 0x02, and for inexact results,
    // 0x20, which say nothing about failing elements.
    EXPECT_EQ(flags & 0x1D, 0x01 | 0x04);  // invalid and division by zero
  });
}

// At namespace scope because the signal handler, a lambda without captures, has to reach it.
sigjmp_buf back;
TEST(Reports, RaiseTheTrappedException) {
  on_new_thread("ZEM_ERRMODE_EXCEPT,ZEM_TRAP_DIVBYZERO", [] {
    struct sigaction action {
    }, before;
    static int code;
    code = 0;
    action.sa_flags = SA_SIGINFO;
    action.sa_sigaction = [](int, siginfo_t* info, void*) {
      code = info->si_code;
      // Returning from the handler would run the trapping instruction again, so it jumps back to
      // the test instead.
      siglongjmp(back, 1);
    };
    sigaction(SIGFPE, &action, &before);
    fenv_t environment;
    // The jump skips whatever the kernel would do on its way out. Restoring this environment
    // afterwards masks the exceptions again and drops the raised flags.
    fegetenv(&environment);
    const double zero = 0;
    double r;
    // sigsetjmp returns 0 at first, and the kernel runs. After the jump it returns 1, so the call
    // is skipped. The second argument saves the signal mask, without which SIGFPE would stay
    // blocked after the jump.
    if (!sigsetjmp(back, 1)) _zemdInv(1, &zero, &r);
    fesetenv(&environment);
    EXPECT_EQ(code, FPE_FLTDIV);
    sigaction(SIGFPE, &before, nullptr);
  });
}

// The caller who has unmasked an exception must not be stopped by a flag that a report left behind.
TEST(Reports, LeaveNothingPending) {
  on_new_thread(nullptr, [] {
    const double zero = 0;
    double r;
    feenableexcept(FE_DIVBYZERO);
    _zemdInv(1, &zero, &r);
    // Makes the x87 unit deliver a pending unmasked exception now. If the report had left its flag
    // set, SIGFPE would end the test here.
    asm volatile("fwait");
    fedisableexcept(FE_ALL_EXCEPT);
    feclearexcept(FE_ALL_EXCEPT);
    EXPECT_EQ(r, inf);
  });
}

// Walks through the tables by address. An entry takes 48 bytes: three kernel pointers of 8 bytes,
// then from byte 24 three costs of 4 bytes, then 12 bytes of filling. A change to the order of the
// list or to the size of an entry shows up here.
TEST(Tables, LieBackToBackInTheListsOrder) {
  // The list is included twice. The first pass names the contiguous form of functions and packs,
  // the second the strided form, whose name ends in I, and there packs expand to nothing.
  const struct {
    const char* name;
    const void* kernels;
    const float* costs;
  } tables[] = {
#define TABLE(function) {#function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##_ctab},
#define QOR_FUNCTION(t, F, form, levels, la, ha, ep) TABLE(t##F)
#define QOR_PACK(t, F, form) TABLE(t##F)
#include <qor/vector_math_functions.def>
#undef QOR_FUNCTION
#undef QOR_PACK
#define QOR_FUNCTION(t, F, form, levels, la, ha, ep) TABLE(t##F##I)
#define QOR_PACK(t, F, form)
#include <qor/vector_math_functions.def>
  };
  const char* place = static_cast<const char*>(tables[0].kernels);
  for (const auto& [name, kernels, costs] : tables) {
    EXPECT_EQ(kernels, place) << name;
    EXPECT_EQ(static_cast<const void*>(costs), place + 24) << name;
    for (int slot = 0; slot < 3; ++slot) EXPECT_GT(costs[slot], 0) << name;
    place += 48;
  }
  EXPECT_EQ(_zemsCeil, _zemsCeil_HA);
}
