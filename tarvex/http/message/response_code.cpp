/*
 * Looks up a status by its code with a binary search over kAll, which works only while that array
 * is sorted by code.
 */
#include "tarvex/http/message/response_code.h"

#include <algorithm>
#include <iterator>

#include "tarvex/core/exception.h"

namespace Tarvex::Http::ResponseCode {

const Info* FindInfo(int32_t code) {
   const auto* const found =
         std::lower_bound(std::begin(kAll), std::end(kAll), code,
                          [](const Info* info, int32_t wanted) { return info->code < wanted; });
   // lower_bound gives the first code not below the wanted one: 418 stops at 429, which differs,
   // and 999 reaches the end, so both give null.
   return found != std::end(kAll) && (*found)->code == code ? *found : nullptr;
}

const Info& GetInfo(int32_t code) {
   if (const Info* const info = FindInfo(code)) {
      return *info;
   }
   throw NotFoundException(ASPrint("HTTP Response code: %1", code));
}

Formatter::Formatter(const Info& info) : PrintFormatter(Format, FormatValue{.pointer = &info}) {}

void Formatter::Format(Writer* writer, const FormatValue& value, const char*) {
   const auto& info = *static_cast<const Info*>(value.pointer);
   Tarvex::Print(writer, "HTTP Status:%1 '%2'", info.code, info.reason);
}

}  // namespace Tarvex::Http::ResponseCode
