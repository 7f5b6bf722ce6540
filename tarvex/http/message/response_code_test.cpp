/*
 * Compares addresses, so GetInfo has to return the very constant of the table and not an equal
 * copy.
 */
#include "tarvex/http/message/response_code.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::Http;

TEST(ResponseCode, FindsEachByItsCode) {
   for (const ResponseCode::Info* info : ResponseCode::kAll) {
      EXPECT_EQ(&ResponseCode::GetInfo(info->code), info);
   }
   // One code before the first, two in gaps of the table and one behind the last.
   for (const int code : {0, 306, 418, 999}) {
      try {
         ResponseCode::GetInfo(code);
         ADD_FAILURE() << code;
      } catch (const NotFoundException& error) {
         EXPECT_EQ(error.what(), "HTTP Response code: " + std::to_string(code));
      }
   }
   EXPECT_EQ(ResponseCode::Formatter(ResponseCode::NotFound).ToString(),
             "HTTP Status:404 'Not Found'");
}
