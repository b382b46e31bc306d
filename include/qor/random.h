/* Random streams: a stream runs one basic generator and gives numbers to whoever asks, always from where the last call
   stopped.

     #include <qor/random.h>
     #include <stdio.h>

     int main(void) {
       uint32_t seed = 7;
       double r[1000];
       StreamState* stream;
       __kadNewStreamEx(&stream, BrngMT19937, 1, &seed);
       _kaddRngUniform(0, stream, 1000, r, 0, 1);
       printf("%g %g\n", r[0], r[999]);
       __kadDeleteStream(&stream);
     }

     0.323833 0.651534

   One thread at a time may use a stream. Give each parallel job its own, made from the words {seed, job}: such streams
   are independent, and results don't depend on which thread runs a job.

     uint32_t words[] = {seed, job};
     __kadNewStreamEx(&stream, BrngPHILOX4X32X10, 2, words);

   ARS5, MT19937, SFMT19937 and each member of MT2203 serve as well. Over others such streams depend on each other.
   Where you also draw from the stream of {seed}, count jobs from 1: over PHILOX4X32X10 and ARS5 it is that of job 0.

   A call costs as much as ten to twenty of its numbers, so ask for many. Functions return 0 or a negative status if
   nothing else is said. */
#ifndef QOR_RANDOM_H
#define QOR_RANDOM_H
#include <stdint.h>

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

enum RngStatus {
  RngOk = 0,
  RngErrorAction = -2, /* a generator was asked for an action that doesn't exist */
  RngErrorArgument = -3,
  RngErrorMemory = -4,
  RngErrorNull = -5,             /* an address is missing: a function, a buffer, a stream's data */
  RngErrorGenerator = -1000,     /* no such generator */
  RngErrorLeapfrog = -1002,      /* the generator can't leapfrog */
  RngErrorSkipAhead = -1003,     /* ... or can't skip ahead so far */
  RngErrorLongSkipAhead = -1004, /* ... or not by a count of several words */
  RngErrorRegistryFull = -1007,
  RngErrorStateSize = -1008,
  RngErrorWordSize = -1009,
  RngErrorSeedCount = -1010,
  RngErrorBitCount = -1011,
  RngErrorPeriod = -1012, /* the quasi-random sequence ends */
  RngErrorStreamCount = -1013,
  RngErrorNoBits = -1014, /* the generator's words aren't uniform bits */
  RngErrorFileClose = -1100,
  RngErrorFileOpen = -1101,
  RngErrorFileWrite = -1102,
  RngErrorFileRead = -1103,
  RngErrorFileFormat = -1110,
  RngErrorFileVersion = -1111,
  RngErrorRefill = -1120,      /* a refill callback returned a bad count */
  RngErrorRefillEmpty = -1121, /* ... or no numbers */
  RngErrorElementType = -1122, /* an abstract stream holds numbers of another type */
  RngErrorNoHardware = -1130,  /* the processor has no source of random numbers */
  RngErrorHardwareFailed = -1131,
  RngErrorNoAes = -1140,
  RngErrorProbabilities = -1150,
  RngErrorStuck = -1160,        /* the stream's numbers aren't random: a distribution could take none of thousands */
  RngErrorMemoryFormat = -1200, /* no saved stream lies there */
  RngErrorSharedKey = -3000,
  RngErrorSharedTableFull = -3001
};

typedef struct StreamChunk StreamChunk;

/* The head of a stream. The state of its generator follows. */
typedef struct StreamState {
  uint32_t BrngId;
  uint32_t RecordKind; /* 1 */
  StreamChunk* Chunks; /* what distributions and quasi-random generators keep between calls, newest first */
} StreamState;

/* Generators ------------------------------------------------------------------------------------------------------- */

/* BrngMCG31M1 and so on. WH and MT2203 have members: BrngMT2203 + m for member m. */
enum {
#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members) Brng##name = id,
#include <qor/random_generators.def>
};

/* Actions of a generator's InitStream; params and n depend on them. */
enum InitStreamMethod {
  BrngSeed = 0,         /* n seed words */
  BrngLeapfrog = 1,     /* the number of this stream, out of n streams */
  BrngSkipAhead = 2,    /* a 64-bit count of numbers, low word first */
  BrngLongSkipAhead = 3 /* a count of n 64-bit words, lowest first */
};

typedef struct BrngProperties {
  int32_t StateSize; /* bytes of a stream over this generator, its head included */
  int32_t SeedCount;
  int32_t IncludesZero;
  int32_t WordSize; /* bytes of one number of the integer fill: 4, 8 or 16 */
  int32_t BitCount; /* significant bits in it */
  int32_t (*InitStream)(int32_t method, StreamState* stream, int32_t n, const uint32_t* params);
  int32_t (*sBRng)(StreamState* stream, int32_t n, float* r, float a, float b);
  int32_t (*dBRng)(StreamState* stream, int32_t n, double* r, double a, double b);
  int32_t (*iBRng)(StreamState* stream, int32_t n, uint32_t* r);
} BrngProperties;

/* The functions of the built-in generators. Fills write n numbers between a and b, which rounding can reach, or n raw
   numbers of WordSize bytes. One long call gives the numbers of many short ones, but for the last bits of two: WH's in
   calls for fewer than 8, and quasi-random floats and doubles in calls so large that threads take part. */
#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members)                                       \
  int32_t __kadBRng##name##InitStream(int32_t method, StreamState* stream, int32_t n, const uint32_t* params); \
  int32_t __kadsBRng##name(StreamState* stream, int32_t n, float* r, float a, float b);                        \
  int32_t __kaddBRng##name(StreamState* stream, int32_t n, double* r, double a, double b);                     \
  int32_t __kadiBRng##name(StreamState* stream, int32_t n, uint32_t* r);
#include <qor/random_generators.def>

/* The registered generators, and the same under their old numbers 0 to 278. */
extern BrngProperties __RegBrngsNew[512], __RegBrngs[512];

/* Adds a generator of the caller and returns its identifier. Register from one thread at a time. */
int32_t __kadRegisterBrng(const BrngProperties* properties);
int32_t __kadGetBrngProperties(uint32_t id, BrngProperties* properties);
int32_t __kadGetNumRegBrngs(void);
/* Where an identifier leads: the table, the index in it, the member. It may not exist: ask the second function. */
const BrngProperties* __kadGetBrngBaseOffset(uint32_t id, int32_t* index, int32_t* sub);
int32_t __kadIsBrngValid(const BrngProperties* table, int32_t index, int32_t sub);

/* Streams ---------------------------------------------------------------------------------------------------------- */

/* Makes a stream from n seed words. When only the seeding fails, the stream is there but can't be used: delete it.

     MCG31M1               the first number; 1 if it is missing or 0
     MCG59                 the same as two words, the lower one first
     WH                    the same for each of its four generators
     MRG32K3A              three terms of each recurrence, oldest first; 1 in place of those missing
     R250                  250 words, or one that they are made from
     MT19937, MT2203,      a key of any length, by the published initialisation from an array; none is as good as the
       SFMT19937             word 1
     PHILOX4X32X10         two words of the key and four of the counter, lowest first; 0 in place of those missing
     ARS5                  the same with four words of the key
     TRNG                  in the second word, how often to ask the processor for a number before a call fails; 10 if it
                             is missing or 0
     Sobol, Niederr        the dimension: 1 to 40, or 1 to 318. Any other, and none, is taken as 1, with status 0

   Over the first five, streams from different words depend on each other, and over the first four small words begin
   with numbers next to 0 or 1. Members of WH or MT2203 begin alike when they are made from the same words.

   Quasi-random streams hand out one coordinate of a point after the other, and leave out point 0, which is zero. So
   skipping k times the dimension leads k points on. They serve the distributions that make a number of one coordinate:
   Uniform, Exponential, Weibull, Rayleigh, Gumbel, Cauchy, Bernoulli, Geometric, PoissonV, method 2 of Gaussian and
   GaussianMV, and method 1 of Lognormal and Poisson. Others give wrong variances, with status 0.
   The first points of Niederr in many dimensions lie near the diagonal: from a hundred dimensions on, random numbers
   integrate better than a million points.

   Both also take tables of the caller, from the words d, 1, form, data, for any dimension d where nothing else is said.
   Bit p of a polynomial is the coefficient of x^p. Words that don't fit their form count as the dimension alone.

     Sobol    1    a primitive polynomial for each coordinate but the first; d up to 40, degrees up to 8
              2    a width w, and w initial numbers for each coordinate but the first, as many of them read as its
                   built-in polynomial has degrees; d up to 40
              3    the polynomials as in form 1, of any degree, then the initial numbers as in form 2
              11   the same for the first coordinate too
              4    32 direction numbers for each coordinate, as fractions of 2^32
     Niederr  1    an irreducible polynomial for each coordinate
              4    32 direction numbers for each coordinate */
int32_t __kadNewStreamEx(StreamState** stream, uint32_t id, int32_t n, const uint32_t* params);
int32_t __kadDeleteStream(StreamState** stream);
int32_t __kadCopyStream(StreamState** newstream, const StreamState* src);
/* Between streams over the same generator. Abstract streams aren't copied: two would read one buffer. */
int32_t __kadCopyStreamState(StreamState* dst, const StreamState* src);
int32_t __kadGetStreamStateBrng(const StreamState* stream);

/* The next three split a sequence, when each part begins as a copy of one stream. Copy it before any number is drawn: a
   normal or gamma number that a call left for the next one would stay in all copies. */

/* Makes the stream number k (from 0) of nstreams that share one sequence in turns: MCG31M1, MCG59 and WH. With nstreams
   0x7FFFFFFF a quasi-random stream gives coordinate k alone. */
int32_t __kadLeapfrogStream(StreamState* stream, uint32_t k, int32_t nstreams);
/* Skips so many numbers. Streams over R250, MT2203 and TRNG can't, nor abstract ones. Parts that lie 2^30 apart over
   MCG31M1, or 2^54 and more over MCG59, depend on each other. */
int32_t __kadSkipAheadStream(StreamState* stream, uint64_t nskip);
/* By a count of n words, lowest first: MRG32K3A, ARS5 and PHILOX4X32X10. */
int32_t __kadSkipAheadStreamEx(StreamState* stream, int32_t n, const uint64_t* nskip);

/* Saved streams, in a file (a negative namelength: the name ends with a zero byte) or in memory, where one takes
   __kadGetStreamSize bytes. */
int32_t __kadSaveStreamF(const StreamState* stream, const char* name, int32_t namelength);
int32_t __kadLoadStreamF(StreamState** stream, const char* name, int32_t namelength);
int32_t __kadSaveStreamM(const StreamState* stream, char* memory);
int32_t __kadLoadStreamM(StreamState** stream, const char* memory);
int32_t __kadGetStreamSize(const StreamState* stream);

/* Abstract streams hand out numbers of the caller, from a buffer that is a ring of n numbers. When it runs dry, the
   callback writes up to nmax numbers from number idx of the ring on, nmin of them if it can, and returns how many. The
   numbers lie between a and b.
   Distributions of floats and doubles take streams of their own type; others answer RngErrorElementType. Of those of
   integers UniformBits takes integers, Uniform takes doubles, and Bernoulli, PoissonV and method 1 of Poisson take
   floats. Geometric takes floats, and doubles for p below 2^-16. Poisson, Binomial, Hypergeometric and Negbinomial take
   doubles for small means and floats for large ones. Multinomial needs both, and Negbinomial too where a is small and
   the mean large: no abstract stream serves them. */
typedef int32_t (*iAbstractRefillFn)(StreamState* stream, int32_t* n, uint32_t* buffer, int32_t* nmin, int32_t* nmax,
                                     int32_t* idx);
typedef int32_t (*dAbstractRefillFn)(StreamState* stream, int32_t* n, double* buffer, int32_t* nmin, int32_t* nmax,
                                     int32_t* idx);
typedef int32_t (*sAbstractRefillFn)(StreamState* stream, int32_t* n, float* buffer, int32_t* nmin, int32_t* nmax,
                                     int32_t* idx);
int32_t __kadiNewAbstractStream(StreamState** stream, int32_t n, uint32_t* ibuf, iAbstractRefillFn callback);
int32_t __kaddNewAbstractStream(StreamState** stream, int32_t n, double* dbuf, double a, double b,
                                dAbstractRefillFn callback);
int32_t __kadsNewAbstractStream(StreamState** stream, int32_t n, float* sbuf, float a, float b,
                                sAbstractRefillFn callback);

/* Whether the processor has the instructions that ARS5 and TRNG need, and vector forms of the first. */
int32_t __kadCPUisAES(void);
int32_t __kadCPUisRDRAND(void);
int32_t __kadCPUisVAES(void);

/* Functions that distributions and summary statistics share -------------------------------------------------------- */

double __kaddFloor(double x);
double __kaddSqrt(double x);
/* The natural logarithm; of 0 that of the smallest subnormal number. */
double __kaddLn(double x);
float __kadsLn(float x);
/* ln |gamma(x)| */
double __kaddLGamma(double x);
/* The chi-square distribution with k degrees of freedom: probability of at most x, density, and x for a probability. */
double __kaddChi2CDF(double k, double x);
double __kaddChi2PDF(double k, double x);
double __kaddChi2ICDF(double k, double p);

/* Sorts n numbers that lie side by side or stride apart. */
int32_t __kaddQSort(int64_t n, double* a);
int32_t __kadsQSort(int64_t n, float* a);
int32_t __kaddQSortStep(int64_t n, double* a, int64_t stride);
int32_t __kadsQSortStep(int64_t n, float* a, int64_t stride);
/* Returns the number that sorting would bring to a[k], and leaves a in another order. */
double __kaddQSortSelect(int64_t n, double* a, int64_t k);
float __kadsQSortSelect(int64_t n, float* a, int64_t k);

/* For a symmetric p x p matrix; both return a status of summary statistics. The first tells whether the matrix is
   positive definite, and raises the diagonal of one that is nearly so, for variances of about 1: scale others before.
   Above the diagonal it leaves other numbers. The second replaces the lower triangle by that of the inverse. */
int32_t __kaddTestCovRank(int64_t p, double* a);
int32_t __kadsTestCovRank(int64_t p, float* a);
int32_t __kaddInvCov(int64_t p, double* a);
int32_t __kadsInvCov(int64_t p, float* a);

/* Distributions ---------------------------------------------------------------------------------------------------- */

/* Each fills r with n numbers, from where the stream stands. The numbers of one long call are those of several short
   ones. `method` is 0 where nothing else is said; with RngAccurate added, results of Uniform, Exponential, Rayleigh,
   Weibull, Lognormal, Gamma and Beta keep within their bounds where rounding would leave them.

   Equal seeds give equal numbers on all processors, but for two kinds of last bits. Those of GaussianMV may change with
   the BLAS, which may itself have other code for another processor. And long calls for quasi-random points of 64 and
   more coordinates keep 32 bits of each on several threads, but 31 on a machine with one processor.
   Uniform doubles have the random bits of one word, 32 over most generators, and other doubles some eight right digits.
   Uniform floats can be b itself, once in some 30 million.

   The laws, for z = (x - a) / beta: the probability of a number up to x, or where that is no elementary function its
   slope but for a factor:

     Uniform      (x - a) / (b - a)
     Gaussian     slope exp(-((x - a) / sigma)^2 / 2): mean a, standard deviation sigma
     Exponential  1 - exp(-z)
     Laplace      slope exp(-|z|)
     Weibull      1 - exp(-z^alpha)
     Cauchy       1/2 + atan(z) / pi
     Rayleigh     1 - exp(-z^2): beta is the usual sigma times the root of 2
     Gumbel       1 - exp(-exp(z)): the law of minima. That of maxima has -x, drawn with -a
     Gamma        slope z^(alpha - 1) exp(-z)
     Lognormal    of b + beta exp(g), g being Gaussian with a and sigma
     Beta         slope z^(p - 1) (1 - z)^(q - 1) from a to a + beta
     ChiSquare    of the sum of nu squares of Gaussian numbers with 0 and 1

   Binomial, Hypergeometric and Negbinomial refuse impossible parameters with RngErrorArgument, Multinomial with
   RngErrorProbabilities. Gamma and Beta give NaNs for shapes that aren't positive. Nothing else is checked, and gives
   senseless numbers. Geometric and Poisson numbers too large for an integer are INT32_MIN, those of Negbinomial
   2147483520. */
enum { RngAccurate = 0x40000000 };

#define QOR_REAL_DISTRIBUTIONS(t, T)                                                                                  \
  int32_t _kad##t##RngUniform(int32_t method, StreamState* stream, int32_t n, T* r, T a, T b);                        \
  /* Methods: 0 and 1 from pairs of uniform numbers, of which 0 gives one number and 1 gives two; 2 by the inverse of \
     the distribution, one number from one, which is the fastest and serves quasi-random streams. */                  \
  int32_t _kad##t##RngGaussian(int32_t method, StreamState* stream, int32_t n, T* r, T a, T sigma);                   \
  /* n vectors mean + F z, z being normal numbers made by a method of Gaussian. F is the Cholesky factor of their     \
     covariance matrix F F': a lower triangle, stored whole and by rows (storage 0) or packed by columns (1), or a    \
     diagonal of standard deviations (2). */                                                                          \
  int32_t _kad##t##RngGaussianMV(int32_t method, StreamState* stream, int32_t n, T* r, int32_t dimension,             \
                                 int32_t storage, const T* mean, const T* factor);                                    \
  int32_t _kad##t##RngExponential(int32_t method, StreamState* stream, int32_t n, T* r, T a, T beta);                 \
  int32_t _kad##t##RngLaplace(int32_t method, StreamState* stream, int32_t n, T* r, T a, T beta);                     \
  int32_t _kad##t##RngWeibull(int32_t method, StreamState* stream, int32_t n, T* r, T alpha, T a, T beta);            \
  int32_t _kad##t##RngCauchy(int32_t method, StreamState* stream, int32_t n, T* r, T a, T beta);                      \
  int32_t _kad##t##RngRayleigh(int32_t method, StreamState* stream, int32_t n, T* r, T a, T beta);                    \
  int32_t _kad##t##RngGumbel(int32_t method, StreamState* stream, int32_t n, T* r, T a, T beta);                      \
  int32_t _kad##t##RngGamma(int32_t method, StreamState* stream, int32_t n, T* r, T alpha, T a, T beta);              \
  /* From numbers by method 1 of Gaussian for 0, else by method 2. */                                                 \
  int32_t _kad##t##RngLognormal(int32_t method, StreamState* stream, int32_t n, T* r, T a, T sigma, T b, T beta);     \
  int32_t _kad##t##RngBeta(int32_t method, StreamState* stream, int32_t n, T* r, T p, T q, T a, T beta);              \
  int32_t _kad##t##RngChiSquare(int32_t method, StreamState* stream, int32_t n, T* r, int32_t nu);
QOR_REAL_DISTRIBUTIONS(s, float)
QOR_REAL_DISTRIBUTIONS(d, double)
#undef QOR_REAL_DISTRIBUTIONS

/* Integers from a to b - 1. Some are more frequent than others by (b - a) / 2^32 of their share; for any 32 bits take
   UniformBits32. */
int32_t _kadiRngUniform(int32_t method, StreamState* stream, int32_t n, int32_t* r, int32_t a, int32_t b);
/* n raw numbers of the generator, each of its WordSize bytes. */
int32_t _kadiRngUniformBits(int32_t method, StreamState* stream, int32_t n, void* r);
/* Words of random bits; RngErrorNoBits when the generator's numbers don't give any, or it is the caller's. */
int32_t _kadiRngUniformBits32(int32_t method, StreamState* stream, int32_t n, uint32_t* r);
int32_t _kadiRngUniformBits64(int32_t method, StreamState* stream, int32_t n, uint64_t* r);
/* 1 with probability p. */
int32_t _kadiRngBernoulli(int32_t method, StreamState* stream, int32_t n, int32_t* r, double p);
/* Failures before the first success, each trial having the probability p of one: k with probability p (1 - p)^k. And
   before success number a, which needn't be whole; the mean is a (1 - p) / p. */
int32_t _kadiRngGeometric(int32_t method, StreamState* stream, int32_t n, int32_t* r, double p);
int32_t _kadiRngNegbinomial(int32_t method, StreamState* stream, int32_t n, int32_t* r, double a, double p);
/* Successes in ntrial trials of probability p. */
int32_t _kadiRngBinomial(int32_t method, StreamState* stream, int32_t n, int32_t* r, int32_t ntrial, double p);
/* Marked ones in a sample of s out of l, of which m are marked. */
int32_t _kadiRngHypergeometric(int32_t method, StreamState* stream, int32_t n, int32_t* r, int32_t l, int32_t s,
                               int32_t m);
/* With the mean lambda; one below 0 counts as 0. Method 0 is exact, 1 transforms normal numbers, which gives up to 6 in
   10,000 another value; PoissonV does so with a mean for every number. */
int32_t _kadiRngPoisson(int32_t method, StreamState* stream, int32_t n, int32_t* r, double lambda);
int32_t _kadiRngPoissonV(int32_t method, StreamState* stream, int32_t n, int32_t* r, const double* lambda);
/* n rows of k counts: how often each category, of probability p, comes up in ntrial trials. */
int32_t _kadiRngMultinomial(int32_t method, StreamState* stream, int32_t n, int32_t* r, int32_t ntrial, int32_t k,
                            const double* p);

/* For authors of generators and distributions ---------------------------------------------------------------------- */

/* A record of StateSize bytes with its head filled, the rest zero. */
int32_t __kadAllocateStream(StreamState** stream, const BrngProperties* table, uint32_t id, int32_t index, int32_t sub);

/* Data that a stream carries. It is the stream's own, or shared by all streams that have it under the same key. */
struct StreamChunk {
  uint32_t Id, Size;
  void* Data;
  StreamChunk* Next;
  uint64_t Key[2]; /* zero for a stream's own data */
};
/* The stream takes over the data, made with the core library's allocation. A null key makes them its own; a key that is
   in use makes it share the data under that key. */
int32_t __kadAddChunk(StreamState* stream, uint32_t id, const uint64_t* key, void* data, uint32_t size);
void* __kadSearchChunk(const StreamState* stream, uint32_t id);
int32_t __kadGetNumChunks(const StreamState* stream);
void __kadDeleteChunksById(StreamState* stream, uint32_t id);
void __kadDeleteChunks(StreamState* stream);
/* Adds copies of all chunks of src, or none when it fails. */
int32_t __kadCopyChunks(StreamState* dst, const StreamState* src);

/* The table of shared data, which is freed with its last reference. An entry's address stays valid until an entry is
   removed. */
typedef struct GlobRODataTableEntry {
  uint64_t Key[2];
  uint32_t RefCount;
  uint32_t Size; /* 0: not known */
  void* Data;
} GlobRODataTableEntry;
int32_t __kadGenerateNewGlobalRODataTableEntryId(uint64_t* key, uint64_t second);
int32_t __kadFindGlobRODataTableEntry(GlobRODataTableEntry** entry, const uint64_t* key);
int32_t __kadCreateGlobRODataTableEntry(GlobRODataTableEntry** entry, const uint64_t* key, void* data);
void __kadRegisterGlobRODataReference(StreamChunk* chunk, const uint64_t* key);
void __kadUnregisterGlobRODataReference(const uint64_t* key);

/* Skipping ahead in a generator whose step F is linear modulo 2, by F^count = r(F), r the remainder of t^count by the
   characteristic polynomial of F. That has nterms terms, whose exponents go up to the degree.
   States are summed in records of recordSize bytes, which the generator's functions understand:
     zero     clears a record; not called, may be null
     add      dst += src modulo 2
     copy     dst = src
     step     r = F(r)
     finish   puts the resulting state into the stream
     prepare  skips what the stream has at hand and returns 0 when that was all, else leaves the steps to do in count;
              finish also gets the phase
   SWin takes eight bits of r at a time, which pays for long counts. nwords is the number of 32-bit words for a
   polynomial below the degree, as __kadPolyRem writes the remainder of t^n. */
typedef void (*JumpZeroFn)(StreamState* r);
typedef void (*JumpAddFn)(StreamState* dst, const StreamState* src, int32_t flag);
typedef void (*JumpCopyFn)(StreamState* dst, const StreamState* src, int32_t flag);
typedef void (*JumpStepFn)(StreamState* r);
typedef void (*JumpFinishFn)(StreamState* stream, const StreamState* result, uint32_t phase);
typedef int32_t (*JumpPrepareFn)(StreamState* stream, uint64_t* count, uint32_t* phase);
int32_t __kad_SkipAheadHorner(StreamState* stream, JumpZeroFn zero, JumpAddFn add, JumpCopyFn copy, JumpStepFn step,
                              JumpFinishFn finish, JumpPrepareFn prepare, uint64_t count, int32_t nwords,
                              int32_t degree, int32_t recordSize, int32_t nterms, const uint32_t* exponents);
int32_t __kad_SkipAheadSWin(StreamState* stream, JumpZeroFn zero, JumpAddFn add, JumpCopyFn copy, JumpStepFn step,
                            JumpFinishFn finish, JumpPrepareFn prepare, uint64_t count, int32_t nwords, int32_t degree,
                            int32_t recordSize, int32_t nterms, const uint32_t* exponents);
int32_t __kadPolyRem(uint64_t n, int64_t degree, int32_t nterms, const uint32_t* exponents, int32_t nwords,
                     uint32_t* out);

/* Powers in modular arithmetic: a to the power e. */
uint32_t __kadiPowMod(uint32_t a, uint64_t e, uint32_t m);
uint32_t __kadiPowMod2P31M1(uint32_t a, uint64_t e); /* modulo 2^31 - 1, a below it */
uint64_t __kadiPowMod2P59(uint64_t a, uint64_t e);   /* modulo 2^59 */
/* Advance x, three successive terms of x(k) = q[0] x(k-1) + q[1] x(k-2) + q[2] x(k-3) modulo m, by e terms. Where e is
   an array, it has n 64-bit words, lowest first. The forms with a table take the matrix of 2^j terms from its row j and
   the modulus of the first or second recurrence of MRG32K3A. */
int32_t __kadiVect3PowMod(uint32_t x[3], const uint32_t q[3], uint32_t m, uint64_t e);
int32_t __kadiVect3PowArrayMod(uint32_t x[3], const uint32_t q[3], uint32_t m, int32_t n, const uint64_t* e);
void __kadiVect3PowArrayMod_M1(uint32_t x[3], int32_t n, const uint32_t* e, const uint32_t* table);
void __kadiVect3PowArrayMod_M2(uint32_t x[3], int32_t n, const uint32_t* e, const uint32_t* table);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop
#endif
