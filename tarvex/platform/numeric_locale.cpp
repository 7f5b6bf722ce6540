#include "tarvex/platform/numeric_locale.h"

#include <langinfo.h>

namespace Tarvex::Platform {

// Not localeconv: its result is one record that all threads share and overwrite.
NumericLocale CurrentNumericLocale() {
   return {*nl_langinfo(RADIXCHAR), *nl_langinfo(THOUSEP), nl_langinfo(GROUPING)};
}

}  // namespace Tarvex::Platform
