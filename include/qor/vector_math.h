/* Vector math: a function of every element of an array. The results may take the place of an argument: r may be x.

     #include <qor/vector_math.h>
     #include <stdio.h>

     int main(void) {
       double x[3] = {0, 0.5, 1}, r[3];
       _zemdExp(3, x, r);                     // or with an increment behind each array: _zemdExpI(3, x, 1, r, 1)
       printf("%g %g\n", r[1], r[2]);
     }

     1.64872 2.71828

   A function <t><F> (dExp: t = d, F = Exp) has these entry points; <t> is s float, d double, c complex float, z complex
   double, and vector_math_functions.def lists the functions:

     _zem<t><F>, _zem<t><F>_HA                high accuracy: about half a unit in the last place
     _zem<t><F>_21 (s, c), _50 (d, z)         low accuracy: the last one or two bits may be wrong
     _zem<t><F>_11 (s, c), _26 (d, z)         enhanced performance: about half of the bits are right

   Each also has a strided form, with an I behind <F> and an increment behind each array. Element i is x[i * increment],
   so a negative increment counts back from the pointer. (BLAS takes the other end: with its pointer, elements before
   the array would be read.) Increment 0 repeats one number. With increments other than 1, last bits of results may
   differ.

   Behind an entry point stands one slot of the function's dispatch table qor_zem_kernel_<t><F>_ttab (0 LA, 1 HA, 2 EP),
   which can be called directly. */
#ifndef QOR_VECTOR_MATH_H
#define QOR_VECTOR_MATH_H
#include <stdint.h>

#ifdef __cplusplus
#include <complex>
typedef std::complex<float> ZemComplexFloat;
typedef std::complex<double> ZemComplexDouble;
extern "C" {
#else
#include <complex.h>
typedef float _Complex ZemComplexFloat;
typedef double _Complex ZemComplexDouble;
#endif

/* What went wrong with an element; a thread keeps the last one. Ask _zemGetErrStatus for it, not <fenv.h>: formulas
   that run over all elements may raise flags that none of them deserves.

   ZEM_OK doesn't promise finite results. Complex functions report overflow at most. These real ones keep silent about
     overflow   sums, products and quotients, Inv, Sqr, Fdim, Hypot, Pow3o2, Powx, Erfcx, Y1 and Yn
     poles      Tanpi, Tand, Powr, Y0, Y1 and Yn
     NaN        sums, products and quotients, Remainder, Sinpi, Cospi, SinCospi, Powr, Y0, Y1 and Yn */
enum { ZEM_OK = 0, ZEM_DOMAIN = 1, ZEM_SINGULARITY = 2, ZEM_OVERFLOW = 3, ZEM_UNDERFLOW = 4 };

/* The mode word of a thread. Setting a mode replaces the fields that are not zero in it and keeps the others. A thread's
   first mode comes from the environment variable QOR_ZEM_MODE, for example "ZEM_EP,ZEM_ERRMODE_STDERR"; without it, or
   with a wrong word or a space in it, the mode is ZEM_HA | ZEM_ERRMODE_DEFAULT. */
enum {
  /* accuracy, for those who choose a table's slot by it; an entry point has its own, whatever the mode */
  ZEM_LA = 0x1,
  ZEM_HA = 0x2,
  ZEM_EP = 0x3,
  /* what happens when an element fails; these can be combined */
  ZEM_ERRMODE_IGNORE = 0x100,    /* alone: only the thread's status is kept */
  ZEM_ERRMODE_ERRNO = 0x200,     /* errno becomes EDOM or ERANGE */
  ZEM_ERRMODE_STDERR = 0x400,    /* a message on standard error */
  ZEM_ERRMODE_EXCEPT = 0x800,    /* the x87 exception flag is raised; with its trap bit, a floating-point signal */
  ZEM_ERRMODE_CALLBACK = 0x1000, /* the thread's callback is called */
  ZEM_ERRMODE_NOERR = 0x2000,    /* alone: nothing at all */
  ZEM_ERRMODE_DEFAULT = ZEM_ERRMODE_CALLBACK | ZEM_ERRMODE_EXCEPT | ZEM_ERRMODE_ERRNO,
  /* subnormal numbers in arguments and results */
  ZEM_FTZDAZ_ON = 0x280000, /* count as zero */
  ZEM_FTZDAZ_OFF = 0x140000,
  /* which exceptions ZEM_ERRMODE_EXCEPT turns into a signal (SIGFPE; a handler that returns is called again for ever) */
  ZEM_TRAP_INVALID = 0x1000000,
  ZEM_TRAP_DIVBYZERO = 0x2000000,
  ZEM_TRAP_OVERFLOW = 0x4000000,
  ZEM_TRAP_UNDERFLOW = 0x8000000
};

/* Describes one failing element to the error callback. The callback may change the results. */
typedef struct ZemErrorContext {
  int32_t status;
  int32_t index;
  double arg1, arg2; /* real parts; arg2 equals arg1 for functions of one argument */
  double res1, res2;
  char name[64]; /* as messages have it: "vdLn" for _zemdLn */
  int32_t name_length;
  double arg1_im, arg2_im, res1_im, res2_im;
} ZemErrorContext;

/* Returns 0 to go on with the other error modes and store the context's results, anything else to end it there. */
typedef int32_t (*ZemErrorCallBack)(ZemErrorContext* context);

/* Each also exists as qor_zem_kernel_<Service>. All concern the calling thread only. */
uint32_t _zemSetMode(uint32_t mode); /* returns the mode before */
uint32_t _zemGetMode(void);
int32_t _zemSetErrStatus(int32_t status); /* returns the status before, like the next two */
int32_t _zemGetErrStatus(void);
int32_t _zemClearErrStatus(void);
ZemErrorCallBack _zemSetErrorCallBack(ZemErrorCallBack callback); /* returns the callback before */
ZemErrorCallBack _zemGetErrorCallBack(void);
ZemErrorCallBack _zemClearErrorCallBack(void);
/* When a long vector is computed in parts: its beginning, so that reports count elements from there, until a null
   pointer ends it. Returns the new address, not the one before. */
const void* _zemSetInterfInputVectorPointer(const void* base);

uint32_t qor_zem_kernel_SetMode(uint32_t mode);
uint32_t qor_zem_kernel_GetMode(void);
int32_t qor_zem_kernel_SetErrStatus(int32_t status);
int32_t qor_zem_kernel_GetErrStatus(void);
int32_t qor_zem_kernel_ClearErrStatus(void);
ZemErrorCallBack qor_zem_kernel_SetErrorCallBack(ZemErrorCallBack callback);
ZemErrorCallBack qor_zem_kernel_GetErrorCallBack(void);
ZemErrorCallBack qor_zem_kernel_ClearErrorCallBack(void);
const void* qor_zem_kernel_SetInterfInputVectorPointer(const void* base);

/* The table slot of the thread's accuracy, and that of a mode word (the first argument is not read). */
int32_t qor_zem_kernel_GetTTableIndex(void);
int32_t qor_zem_kernel_GetTTableIndexM(const void* unused, uint32_t mode);

int32_t dll_cpu_version(void);

/* The parameters of each form; T is the element type, R the real type of its precision. */
#define QOR_TYPE_s float
#define QOR_TYPE_d double
#define QOR_TYPE_c ZemComplexFloat
#define QOR_TYPE_z ZemComplexDouble
#define QOR_REAL_s float
#define QOR_REAL_d double
#define QOR_REAL_c float
#define QOR_REAL_z double
#define QOR_FORM_unary(T, R) (int n, const T* a, T* r)
#define QOR_FORM_to_real(T, R) (int n, const T* a, R* r)
#define QOR_FORM_from_real(T, R) (int n, const R* a, T* r)
#define QOR_FORM_binary(T, R) (int n, const T* a, const T* b, T* r)
#define QOR_FORM_scalar(T, R) (int n, const T* a, T b, T* r)
#define QOR_FORM_two_results(T, R) (int n, const T* a, T* r1, T* r2)
#define QOR_FORM_linear_fraction(T, R) \
  (int n, const T* a, const T* b, T scalea, T shifta, T scaleb, T shiftb, T* r)
#define QOR_FORMI_unary(T, R) (int n, const T* a, int inca, T* r, int incr)
#define QOR_FORMI_to_real(T, R) (int n, const T* a, int inca, R* r, int incr)
#define QOR_FORMI_from_real(T, R) (int n, const R* a, int inca, T* r, int incr)
#define QOR_FORMI_binary(T, R) (int n, const T* a, int inca, const T* b, int incb, T* r, int incr)
#define QOR_FORMI_scalar(T, R) (int n, const T* a, int inca, T b, T* r, int incr)
#define QOR_FORMI_two_results(T, R) (int n, const T* a, int inca, T* r1, int inc1, T* r2, int inc2)
#define QOR_FORMI_linear_fraction(T, R)                                                                           \
  (int n, const T* a, int inca, const T* b, int incb, T scalea, T shifta, T scaleb, T shiftb, T* r, int incr)
#define QOR_FORM_pack_increment(T, R) (int n, const T* a, int inca, T* y)   /* y[i] = a[i * inca] */
#define QOR_FORM_pack_mask(T, R) (int n, const T* a, const int* mask, T* y) /* the a[i] with a mask that is not 0 */
#define QOR_FORM_pack_index(T, R) (int n, const T* a, const int* index, T* y)
#define QOR_FORM_unpack_increment(T, R) (int n, const T* a, T* y, int incy)
#define QOR_FORM_unpack_mask(T, R) (int n, const T* a, T* y, const int* mask)
#define QOR_FORM_unpack_index(T, R) (int n, const T* a, T* y, const int* index)
/* The kernels in the tables of pack and unpack: counts, increments, masks and indices have 32 bits when wide is 1, else 64. */
#define QOR_KERNEL_pack_increment(T) (int64_t n, const T* a, int64_t inca, T* y, int wide)
#define QOR_KERNEL_pack_mask(T) (int64_t n, const T* a, const void* mask, T* y, int wide)
#define QOR_KERNEL_pack_index(T) (int64_t n, const T* a, const void* index, T* y, int wide)
#define QOR_KERNEL_unpack_increment(T) (int64_t n, const T* a, T* y, int64_t incy, int wide)
#define QOR_KERNEL_unpack_mask(T) (int64_t n, const T* a, T* y, const void* mask, int wide)
#define QOR_KERNEL_unpack_index(T) (int64_t n, const T* a, T* y, const void* index, int wide)

#define QOR_LOW_s(name) name##_21
#define QOR_LOW_c(name) name##_21
#define QOR_LOW_d(name) name##_50
#define QOR_LOW_z(name) name##_50
#define QOR_FAST_s(name) name##_11
#define QOR_FAST_c(name) name##_11
#define QOR_FAST_d(name) name##_26
#define QOR_FAST_z(name) name##_26

#define QOR_DECLARE_ENTRIES(t, entry, parameters) \
  void entry parameters;                          \
  void entry##_HA parameters;                     \
  void QOR_LOW_##t(entry) parameters;             \
  void QOR_FAST_##t(entry) parameters;
#define QOR_DECLARE_TABLES(function, parameters)       \
  extern void(*qor_zem_kernel_##function##_ttab[3]) parameters; \
  extern float qor_zem_kernel_##function##_ctab[3];

#define QOR_FUNCTION(t, F, form, levels, la, ha, ep)                                    \
  QOR_DECLARE_ENTRIES(t, _zem##t##F, QOR_FORM_##form(QOR_TYPE_##t, QOR_REAL_##t))       \
  QOR_DECLARE_ENTRIES(t, _zem##t##F##I, QOR_FORMI_##form(QOR_TYPE_##t, QOR_REAL_##t))   \
  QOR_DECLARE_TABLES(t##F, QOR_FORM_##form(QOR_TYPE_##t, QOR_REAL_##t))                 \
  QOR_DECLARE_TABLES(t##F##I, QOR_FORMI_##form(QOR_TYPE_##t, QOR_REAL_##t))
#define QOR_PACK(t, F, form)                                                            \
  QOR_DECLARE_ENTRIES(t, _zem##t##F, QOR_FORM_##form(QOR_TYPE_##t, QOR_REAL_##t))       \
  QOR_DECLARE_TABLES(t##F, QOR_KERNEL_##form(QOR_TYPE_##t))
#include <qor/vector_math_functions.def>
#undef QOR_FUNCTION
#undef QOR_PACK

#ifdef __cplusplus
}
#endif
#endif
