/*
 * Composes the header line from the local time, the process id and the name, version and build of
 * the application, or of the product while there is no application yet.
 */
#include "tarvex/logging/log_header.h"

#include "tarvex/core/app.h"
#include "tarvex/lib/host/product_state.h"
#include "tarvex/platform/process.h"
#include "tarvex/system/clock.h"
#include "tarvex/system/date_time.h"

namespace Tarvex::Service {

void WriteLogHeader(Writer* out) {
   const System::DateTime now = System::GetLocalDateTime();
   // Sixteen bytes hold a date such as 2024-05-06 or a clock with milliseconds, each with its
   // terminating null.
   char date[16];
   char time[16];
   // Before there is an application, the product tells what it will be called.
   const AppInfo info =
         GetApp() ? GetApp()->GetAppInfo()
                  : AppInfo{.name = ProductState_GetName(),
                            .version = ProductState_GetVersion(),
                            .build = static_cast<int32_t>(ProductState_GetBuildNumber())};
   // Date, "T", clock and zone follow each other without spaces, as in the prefix of ordinary
   // lines.
   Print(out,
         "%1T%2%3 - time the service was last started, Section for %4, pid=%5, version=%6, "
         "build=%7, option=%8\n",
         now.ToShortStringDate(date, sizeof date), now.ToShortStringTime(time, sizeof time),
         now.ToShortStringBias(), info.name, Platform::GetProcessId(), info.version, info.build,
         "Release");
}

}  // namespace Tarvex::Service
