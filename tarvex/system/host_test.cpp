#include "tarvex/system/host.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::System;

TEST(Host, TellsItsNameAndPaths) {
   EXPECT_NE(GetHostName(), "");
   EXPECT_EQ(GetCanonicalPath("/"), "/");
   EXPECT_THROW(GetCanonicalPath(""), SystemException);
}
