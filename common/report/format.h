// printf for values whose type is known only at run time.
#pragma once

#include <string>
#include <string_view>

#include "common/report/functions.h"

namespace report {

// %v %s %q %d %x %X %o %b %c %U %t %e %f %g %%, with the flags + - # 0 and blank, a width, a precision, and *
// for either. Lists and maps are formatted item by item. What does not fit is named in the result instead of
// failing: "%!d(string=x)", "%!s(MISSING)", "%!(EXTRA int=1)".
std::string Format(std::string_view format, Arguments arguments);

}  // namespace report
