// Checks what the comments in src/vm/kernels say about polynomials, and fits them anew. A comment like
//
//   // r + r^3 p ~ sin(r) with z = r^2, |r| <= pi/2, relative error 2^-27
//   const auto p = polynomial(z, -0.1666..., 0.0083...);
//
// calls things by their names in the code beside it; `polynomial` alone is the next call of that function. The error is
// absolute unless it says "relative", and rounded up.
//
//   polynomials          every polynomial: its error, and the least that its degree allows
//   polynomials WORD     those with the word in their file's name or comment, with new coefficients
//
// Fails if a comment is wrong.
#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <numeric>
#include <regex>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "erf_inverse.hpp"
#include "minimax.hpp"

namespace {

// In the comment's variable, lowest coefficient first. Coefficients of more than ten binary places were fitted.
struct Coefficient {
  Real value = 0;
  bool fitted = false;
};
using Polynomial = std::vector<Coefficient>;

// The shorter one counts as having zeros beyond its end. A coefficient is fitted if either of its
// parts is.
Polynomial operator+(Polynomial a, const Polynomial& b) {
  a.resize(std::max(a.size(), b.size()));
  for (std::size_t i = 0; i < b.size(); ++i) a[i].value += b[i].value, a[i].fitted |= b[i].fitted;
  return a;
}
Polynomial operator*(const Polynomial& a, const Polynomial& b) {
  Polynomial r(a.size() + b.size() - 1);
  for (std::size_t i = 0; i < a.size(); ++i) {
    for (std::size_t k = 0; k < b.size(); ++k) {
      // A product with zero must not mark its power as fitted. With z = x^2, held as 0, 0, 1, the
      // term c z is fitted at x^2 alone; without this line x^0 and x^1 would be marked too, and
      // Claim::best would fit them.
      if (a[i].value == 0 || b[k].value == 0) continue;
      r[i + k].value += a[i].value * b[k].value;
      r[i + k].fitted |= a[i].fitted || b[k].fitted;
    }
  }
  return r;
}
Real at(const Polynomial& p, const Real& x) {
  Real sum = 0;
  for (std::size_t i = p.size(); i-- > 0;) sum = sum * x + p[i].value;
  return sum;
}

// What formulas give: a number, a polynomial or a quotient of two.
struct Value {
  Polynomial top, bottom{{1}};

  // A number of at most ten binary places times 1024 is an integer: 0.75 gives 768 and stays
  // fixed, 0.1666 gives 170.6 and is fitted. Computed numbers pass through here too, so x / 2 has
  // a fixed coefficient and x / 3 a fitted one.
  Value(const Real& number) : top{{number, !(floor(number * 1024) == number * 1024)}} {}
  Value(Polynomial top, Polynomial bottom) : top(std::move(top)), bottom(std::move(bottom)) {}
  bool is_polynomial() const { return bottom.size() == 1; }
  Real number() const {
    // Goes by the length and not by the values, so x - x, held as 0, 0, still counts as containing
    // the variable.
    if (top.size() > 1 || !is_polynomial()) throw std::runtime_error("needs a number where the variable stands");
    return top[0].value / bottom[0].value;
  }
};
Value operator*(const Value& a, const Value& b) { return {a.top * b.top, a.bottom * b.bottom}; }
// A constant divisor becomes a factor, so that a polynomial over 2 is still a polynomial. Any
// other divisor is turned over, which makes a quotient.
Value operator/(const Value& a, const Value& b) {
  return b.top.size() == 1 && b.is_polynomial() ? a * Value(1 / b.number()) : a * Value(b.bottom, b.top);
}
Value operator+(const Value& a, const Value& b) {
  if (a.is_polynomial() && b.is_polynomial()) return {a.top + b.top, a.bottom};
  return {a.top * b.bottom + b.top * a.bottom, a.bottom * b.bottom};
}
Value operator-(const Value& a) { return Value(Real(-1)) * a; }

// The mean of exp(-u s - v s^2) for s from 0 to 1, for small u and v.
Real mean(const Real& u, const Real& v) {
  // Expands both exponentials: outer is (-v)^k / k!, term is that times (-u)^i / i!, and the mean
  // of s^(i + 2k) is 1 / (i + 2k + 1). For u = v = 0 only the first term is left, which is 1. The
  // numbers of terms are fixed, hence the need for small u and v.
  Real sum = 0, outer = 1;
  for (int k = 0; k < 12; outer *= -v / ++k) {
    Real term = outer;
    for (int i = 0; i < 40; term *= -u / ++i) sum += term / (i + 2 * k + 1);
  }
  return sum;
}

using Numbers = std::vector<Real>;
// The type of the parameter picks the overload for Real where a name such as sqrt has several.
template <Real (*function)(const Real&)>
Real of_one(const Numbers& x) {
  return function(x.at(0));
}
// Reader::call looks here last, after the arrays and functions of the code.
const std::map<std::string, Real (*)(const Numbers&)> functions = {
    {"sqrt", of_one<sqrt>},
    {"cbrt", of_one<cbrt>},
    {"exp", of_one<exp>},
    {"exp2", of_one<exp2>},
    {"exp10", of_one<exp10>},
    {"log", of_one<log>},
    {"log2", of_one<log2>},
    {"log10", of_one<log10>},
    {"sin", of_one<sin>},
    {"cos", of_one<cos>},
    {"tan", of_one<tan>},
    {"asin", of_one<asin>},
    {"atan", of_one<atan>},
    {"sinh", of_one<sinh>},
    {"cosh", of_one<cosh>},
    {"acosh", of_one<acosh>},
    {"erfcx", of_one<erfcx>},
    {"expint1", of_one<expint1>},
    {"lgamma", of_one<lgamma>},
    {"erfinv", [](const Numbers& x) { return x.at(0) * erf_inverse_ratio((1 - x[0]).quad()); }},
    {"erfcinv", [](const Numbers& x) { return (1 - x.at(0)) * erf_inverse_ratio(x[0].quad()); }},
    {"mean", [](const Numbers& x) { return mean(x.at(0), x.at(1)); }}};

// Computes formulas of comments and of the code around them.
class Reader {
 public:
  using Values = std::map<std::string, Value>;
  Reader(Values values, std::string above = "", std::string below = "")
      : values_(std::move(values)), above_(std::move(above)), below_(std::move(below)) {}

  // Stops at the first character that can't continue the formula and ignores the rest. So named
  // and call may pass all the code that follows an = or a return, and reading ends at the
  // semicolon.
  Value read(const std::string& formula) {
    const char* at = formula.c_str();
    return sum(at);
  }

 private:
  // Skips spaces even when c isn't there, so that after a failed take the callers can test *at
  // directly.
  static bool take(const char*& at, char c) {
    while (std::isspace(*at)) ++at;
    return *at == c && ++at;
  }
  [[noreturn]] static void fail(const char* what, const std::string& where) {
    throw std::runtime_error(what + (" '" + where.substr(0, 20) + "'"));
  }

  Value sum(const char*& at) {
    Value value = product(at);
    for (;;) {
      if (take(at, '+')) {
        value = value + product(at);
      } else if (take(at, '-')) {
        value = value + -product(at);
      } else {
        return value;
      }
    }
  }
  // Factors are taken from left to right, whether a sign joins them or they only stand side by
  // side: 1 / 2 x is (1 / 2) x.
  Value product(const char*& at) {
    if (take(at, '-')) return -product(at);
    Value value = power(at);
    for (;;) {
      if (take(at, '/')) {
        value = value / power(at);
      } else if (take(at, '*') || std::isalnum(*at) || *at == '(') {  // "2 x" too
        value = value * power(at);
      } else {
        return value;
      }
    }
  }
  // The minus applies after the power, so -x^2 is -(x^2). The exponent has to be an integer in
  // plain digits; strtol also moves the position past it.
  Value power(const char*& at) {
    if (take(at, '-')) return -power(at);
    const Value base = atom(at);
    if (!take(at, '^')) return base;
    const bool inverse = take(at, '-');
    Value power(Real(1));
    for (long n = std::strtol(at, const_cast<char**>(&at), 10); n > 0; --n) power = power * base;
    return inverse ? Value(Real(1)) / power : power;
  }
  Value atom(const char*& at) {
    if (take(at, '(')) return list(at, ')').at(0);
    if (std::isdigit(*at)) return literal(at);
    // The last part of a member's name; of x.high, x_high.
    std::string word, before;
    for (; std::isalnum(*at) || *at == '_' || *at == '.'; ++at) {
      if (*at == '.') {
        // Each dot starts the word anew and keeps only the part just before it: a.b.c ends as c,
        // but a.b.high as b_ and high, which are joined after the loop.
        before = std::exchange(word, "") + "_";
      } else {
        word += *at;
      }
    }
    if (word == "high" || word == "low") word = before + word;
    if (word.empty()) fail("can't read", at);
    // The bracket has to follow the name at once: f(x) is a call, but x (1 + x) is a product.
    if (*at == '(') return call(word, list(++at, ')'));
    if (*at == '{') {  // a struct of numerator and denominator
      const std::vector<Value> parts = list(++at, '}');
      return parts.at(0) / parts.at(1);
    }
    return named(word);
  }
  // Reads the number in the type that its suffix gives, so that the error is that of the constant
  // in the kernel: 0.1f is the float nearest to 0.1, not the double. The first strtold finds the
  // suffix and gives the value for L.
  static Value literal(const char*& at) {
    char* end;
    const long double precise = std::strtold(at, &end);
    const char suffix = *end;
    const Real value = suffix == 'f' ? Real(std::strtof(at, &end)) : suffix == 'L' ? precise : std::strtod(at, &end);
    at = end + (suffix == 'f' || suffix == 'L');
    return value;
  }
  // Begins behind the opening bracket and ends behind the closing one. It needs at least one
  // formula, and another after each comma, or atom fails.
  std::vector<Value> list(const char*& at, char end) {
    std::vector<Value> values;
    do {
      values.push_back(sum(at));
    } while (take(at, ','));
    if (!take(at, end)) fail("can't read", at);
    return values;
  }

  // The next match in the code below the comment, or else the last one above.
  std::smatch find(const std::string& pattern) const {
    std::smatch found;
    // Formulas of the comment itself are read without code, so their names can only be given
    // values, constants, known functions or powers such as x2.
    if (above_.empty() && below_.empty()) return found;
    // The boundary keeps p from being found at the end of exp. The match points into above_ or
    // below_, so it must not outlive this Reader.
    const std::regex regex("\\b" + pattern);
    if (std::regex_search(below_, found, regex)) return found;
    for (std::sregex_iterator i(above_.begin(), above_.end(), regex), end; i != end; ++i) found = *i;
    return found;
  }

  Value call(const std::string& word, const std::vector<Value>& arguments) {
    if (word == "polynomial") {
      // The variable comes first, then the coefficients from the lowest: polynomial(z, a, b, c)
      // starts with c and gives (c z + b) z + a.
      Value value = arguments.back();
      for (std::size_t i = arguments.size() - 1; i-- > 1;) value = value * arguments[0] + arguments[i];
      return value;
    }
    // An array of coefficients, or a function of the code.
    if (const std::smatch array = find(word + R"(\[\] = \{)"); !array.empty()) {
      const std::string text = array.suffix();
      const char* at = text.c_str();
      std::vector<Value> all = list(at, '}');
      // With an array p in the code, p(z) is read as polynomial(z, ...) with the array's entries.
      all.insert(all.begin(), arguments.at(0));
      return call("polynomial", all);
    }
    std::string parameters;
    // Each group takes the last word before a comma or the bracket, which is the parameter's name:
    // x in "const T& x". So group i + 1 belongs to argument i, and a function with another number
    // of parameters doesn't match.
    for (std::size_t i = 0; i < arguments.size(); ++i) parameters += (i ? "," : "") + std::string(R"([^(),]*\b(\w+))");
    if (const std::smatch function = find(word + R"(\()" + parameters + R"(\)[^;{]*\{)"); !function.empty()) {
      Values values = values_;
      // Parameters hide the caller's names. The text from the body on then serves as the code
      // below, so local variables are found there first, and the result is the formula after the
      // first return.
      for (std::size_t i = 0; i < arguments.size(); ++i) values.insert_or_assign(function[i + 1], arguments[i]);
      const std::string body = function.suffix();
      const std::size_t result = body.find("return ");
      if (result != std::string::npos) return Reader(values, above_, body).read(body.substr(result + 7));
    }
    const auto known = functions.find(word);
    if (known == functions.end()) fail("finds no function", word);
    Numbers numbers;
    // Throws for sin(x) on the left side, where x is the variable; on the right side x is a
    // number.
    for (const Value& argument : arguments) numbers.push_back(argument.number());
    return known->second(numbers);
  }

  Value named(const std::string& word) {
    const auto given = [&](std::size_t less) { return values_.find(word.substr(0, word.size() - less)); };
    if (given(0) != values_.end()) return given(0)->second;
    if (word == "pi") return Real::pi();
    if (word == "ln2") return Real::ln2();
    // x_high and x_low are two parts of x.
    if (word.ends_with("_high") && given(5) != values_.end()) return given(5)->second;
    // x_high stood for the whole of x, so x_low has nothing to add.
    if (word.ends_with("_low") && given(4) != values_.end()) return Real(0);

    if (const std::smatch found = find(word == "polynomial" ? word + R"(\()" : word + R"(\{)"); !found.empty()) {
      // Starts at the name again, so that atom sees the bracket behind it and reads the call or
      // the struct.
      const char* at = &*found[0].first;
      return atom(at);
    }
    // The space required after = rules out ==. This comes before the rule for squares, so an x2
    // that the code defines keeps its own value.
    if (const std::smatch found = find(word + R"(\s*=\s)"); !found.empty()) return read(found.suffix());
    if (std::isdigit(word.back()) && word.size() > 1) {  // x2 is the square of x
      return read(word.substr(0, word.size() - 1) + "^" + word.back());
    }
    fail("finds no", word);
  }

  Values values_;
  std::string above_, below_;
};

// What a comment says.
struct Claim {
  std::string left, right, variable;
  // In the order of the comment, as a later formula may use an earlier name.
  std::vector<std::pair<std::string, std::string>> others;  // names and what they stand for
  Real from, to;
  bool relative;
  int bits;

  explicit Claim(const std::string& text) {
    static const std::regex form(
        R"((.*?) ~ (.*?)(?: with (.*))?, (?:(.*) <= (\w+)|\|(\w+)\|) <= (.*), (relative )?error 2\^-(\d+))");
    std::smatch part;
    if (!std::regex_match(text, part, form))
      throw std::runtime_error("isn't of the form LEFT ~ RIGHT, RANGE, error 2^-N");
    // The range is written either FROM <= x <= TO or |x| <= TO, so one of the two groups is empty.
    left = part[1], right = part[2], variable = part[5].str() + part[6].str();
    to = Reader({}).read(part[7]).number();
    from = part[4].matched ? Reader({}).read(part[4]).number() : -to;
    relative = part[8].matched, bits = std::stoi(part[9]);
    static const std::regex name(R"((\w+) = (.*?)(?: and |$))");
    const std::string given = part[3];
    for (std::sregex_iterator i(given.begin(), given.end(), name), end; i != end; ++i)
      others.emplace_back((*i)[1], (*i)[2]);
  }

  // x is a number, or the variable itself as a polynomial; in that case z = r^2 becomes the
  // coefficients 0, 0, 1.
  Reader::Values values(const Value& x) const {
    Reader::Values values{{variable, x}};
    for (const auto& [name, formula] : others) values.insert_or_assign(name, Reader(values).read(formula));
    return values;
  }
  Real exact(const Real& x) const { return Reader(values(x)).read(right).number(); }
  Real unit(const Real& x) const { return relative ? abs(exact(x)) : Real(1); }

  // The largest error, as its logarithm to base 2.
  double error(const Value& p) const {
    constexpr int points = 300;
    Real worst = 0;
    for (int i = 0; i < points; ++i) {
      // The points crowd towards the ends without touching them. Their number is even, so the
      // middle is left out too, where the relative error of sin over |x| <= pi/2 would be 0 / 0.
      const Real x = from + (to - from) * (1 - std::cos(M_PI * (i + 0.5) / points)) / 2, value = exact(x);
      const Real error = abs((at(p.top, x) / at(p.bottom, x) - value) / (relative ? value : Real(1)));
      if (!(error < worst)) worst = error;
    }
    return log2(worst).to<double>();
  }

  // The polynomial with the best coefficients in place of the fitted ones.
  Polynomial best(Polynomial p) const {
    std::vector<int> powers;
    for (std::size_t i = 0; i < p.size(); ++i) {
      if (p[i].fitted) powers.push_back(int(i));
    }
    if (powers.empty()) return p;
    // p = the others + x^first q(x^step)
    int step = 0;
    // For r + r^3 (a + b r^2) the fitted powers are 3 and 5, so step is 2, first is 3 and degree
    // is 1. A single fitted power leaves 0 here, which the next line makes 1, as it is divided by.
    for (int power : powers) step = std::gcd(step, power - powers[0]);
    step = std::max(step, 1);
    const int first = powers[0], degree = (powers.back() - first) / step;
    // With zeros here, at(p, x) is the fixed part alone during the fit. A power in between that
    // wasn't fitted becomes so.
    for (int k = 0; k <= degree; ++k) p[first + k * step] = {0, true};

    const auto raised = [](const Real& x, int n) { return pow(x, Real(n)); };
    // Where x^first vanishes at an end, the fit begins beside it.
    const Real high = raised(to, step), end = step == 1 ? from : from > 0 ? raised(from, step) : 0;
    // For step 2 and |x| <= pi/2, x^step runs from 0 to about 2.467, and low is 2.467e-9, as the
    // fit divides by x^first.
    const Real low = end == 0 ? high * 1e-9 : end;
    const Real centre = (low + high) / 2;
    const auto place = [&](Quad t) { return step > 1 ? pow(centre + t, Real(1) / step) : centre + t; };
    // q stands for what the fixed part lacks, divided by x^first. An error in q counts x^first
    // times in p, so the unit of the error is divided by it as well.
    std::vector<Real> q = minimax(
        [&](Quad t) {
          const Real x = place(t);
          return ((exact(x) - at(p, x)) / raised(x, first)).quad();
        },
        degree, ((high - low) / 2).quad(),
        [&](Quad t) {
          const Real x = place(t);
          return abs(unit(x) / raised(x, first)).quad();
        },
        20);
    // Turns powers of x^step - centre into powers of x^step. For degree 1 this is the single step
    // q[0] -= centre * q[1].
    for (int i = 0; i < degree; ++i) {
      for (int k = degree; k-- > i;) q[k] -= centre * q[k + 1];
    }
    for (int k = 0; k <= degree; ++k) p[first + k * step].value = q[k];
    return p;
  }
};

// Prints how good the polynomial is, and new coefficients if asked.
void examine(const std::string& comment, const std::string& above, const std::string& below, bool coefficients) {
  const Claim claim(comment);
  // The variable goes in as 0 + 1 x over 1, so the left side comes out as coefficients of its
  // powers, with the fitted ones marked.
  const Value own = Reader(claim.values({{{0}, {1}}, {{1}}}), above, below).read(claim.left);
  const double error = claim.error(own);
  std::printf("  error 2^%.1f", error);
  if (own.is_polynomial()) {
    const Polynomial best = claim.best(own.top);
    std::printf(", at best 2^%.1f", claim.error({best, own.bottom}));
    for (std::size_t i = 0; coefficients && i < best.size(); ++i) {
      // These belong to powers of the claim's variable, not of a z in the formula. Seventeen
      // digits give the same double back.
      if (best[i].fitted) std::printf("\n    %.17g %s^%zu", best[i].value.to<double>(), claim.variable.c_str(), i);
    }
  }
  std::puts("");
  // Rounds the error up: 2^-27.4 has to be called 2^-27. A comment that claims too little fails
  // like one that claims too much.
  const int bits = -int(std::ceil(error));
  if (bits != claim.bits) throw std::runtime_error("should say error 2^-" + std::to_string(bits));
}

}  // namespace

int main(int count, char** arguments) {
  const std::string word = count > 1 ? arguments[1] : "";
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(QOR_KERNELS)) {
    if (entry.is_regular_file()) files.push_back(entry.path());
  }
  // The iterator promises no order; sorting keeps the output the same from run to run.
  std::sort(files.begin(), files.end());

  std::string wrong;
  for (const auto& file : files) {
    const std::string name = std::filesystem::relative(file, QOR_KERNELS);
    std::ifstream stream(file);
    std::vector<std::string> lines, code;  // code is without comments and template arguments
    // Without its template arguments a call polynomial<T>(z, ...) is found as polynomial(z, ...),
    // and their commas can't be taken for those between parameters.
    static const std::regex others("//.*|<[^<>;(){}]*>");
    for (std::string line; std::getline(stream, line); lines.push_back(line)) {
      code.push_back(std::regex_replace(line, others, "") + "\n");
    }
    for (std::size_t i = 0; i < lines.size(); ++i) {
      const std::size_t begin = lines[i].find("// ");
      if (begin == std::string::npos || lines[i].find(" ~ ", begin) == std::string::npos) continue;
      const std::string comment = lines[i].substr(begin + 3),
                        place = name + ":" + std::to_string(i + 1) + ": " + comment;
      if (place.find(word) == std::string::npos) continue;
      std::puts(place.c_str());
      // The comment's own line belongs to the code below, so a comment at the end of a line can
      // speak of that line.
      const auto here = code.begin() + long(i);
      try {
        examine(comment, std::accumulate(code.begin(), here, std::string()),
                std::accumulate(here, code.end(), std::string()), !word.empty());
      } catch (const std::exception& problem) {
        // Unreadable comments are collected like wrong ones, and the rest are still checked.
        wrong += place + "\n  " + problem.what() + "\n";
      }
    }
  }
  if (!wrong.empty()) std::printf("\nWrong comments:\n%s", wrong.c_str());
  return wrong.empty() ? 0 : 1;
}
