// The catalogue of messages that the libraries of this set print on standard error.
#include <cstdarg>
#include <cstdio>

#include "core/exports.hpp"

namespace {

struct Message {
  std::int32_t number;
  const char* text;  // its conversions name the arguments that come with it
};

constexpr Message catalogue[] = {
    {748, "%s: bad argument at element %d"},
    {749, "%s: a file cannot be accessed"},
    {750, "%s: argument outside the function's domain"},
    {751, "%s: singularity"},
    {752, "%s: the result overflows"},
    {753, "%s: the result underflows"},
    {754, "%s: unknown error"},
    // The values of one failing element: one argument and one result, ...
    {755, "  argument[%d] = %.17g"},
    {756, "  result[%d]   = %.17g"},
    // ... one argument and two results, ...
    {757, "  argument[%d]      = %.17g"},
    {758, "  first result[%d]  = %.17g"},
    {759, "  second result[%d] = %.17g"},
    // ... two arguments and one result, ...
    {760, "  first argument[%d]  = %.17g"},
    {761, "  second argument[%d] = %.17g"},
    {762, "  result[%d]          = %.17g"},
    // ... two of each.
    {763, "  first argument[%d]  = %.17g"},
    {764, "  second argument[%d] = %.17g"},
    {765, "  first result[%d]    = %.17g"},
    {766, "  second result[%d]   = %.17g"},
    {773, "There is no memory for the vector-math state of a thread"},
};

}  // namespace

// Prints one line. Returns its length, or -1 when there is no such message.
std::int32_t qor_serv_print(std::int32_t, std::int32_t number, std::int32_t count, ...) {
  for (const Message& message : catalogue) {
    if (message.number != number) continue;
    char line[512];
    std::va_list arguments;
    va_start(arguments, count);
    const int length = std::vsnprintf(line, sizeof line, message.text, arguments);
    va_end(arguments);
    std::fprintf(stderr, "%s\n", line);
    return length;
  }
  return -1;
}
