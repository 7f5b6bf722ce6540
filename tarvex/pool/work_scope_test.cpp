#include "tarvex/pool/work_scope.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <latch>

#include "tarvex/core/reader_writer.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/library_binding.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/pool/work_item.h"

using namespace Tarvex;
using namespace Tarvex::PerfCounter;

// Items record without locks; when they have ended, the map has it all.
TEST(WorkScope, PublishesWhatItemsRecord) {
   // Lives until the process ends.
   static auto* const pool = new Ref<System::ThreadPool>;
   System::GetSystemFactorySafe()->CreateThreadPool(nullptr, *pool);
   std::latch done(100);
   for (int i = 0; i < 100; ++i) {
      (*pool)->GetIoQueue()->Post([&done] {
         GetPublishedAccumulatorMap()->GetTlsMapBuilder().Insert("Items", 1);
         done.count_down();
      });
   }
   done.wait();
   // The last scopes end with the workers at the latest.
   ASSERT_TRUE((*pool)->StopAndWait(10'000'000));
   const auto items = GetPublishedAccumulatorMap()->Find("/Items");
   ASSERT_TRUE(items);
   DescribedValues values;
   items->GetValues(values);
   EXPECT_EQ(values[0].second.value, 100);
   GetPublishedAccumulatorMap()->Remove("/Items");
}

TEST(WorkScope, TakesTheThreadBackFromAUserWhomItsItemLeftBehind) {
   constexpr uint32_t kNobody = 65534;
   const Platform::Identity user{getuid() == 0 ? kNobody : getuid(), getgid(), {}};
   const System::WorkItem item{};
   {
      const System::WorkScope scope(item);
      ASSERT_TRUE(Platform::Impersonate(user));
   }
   EXPECT_FALSE(Platform::IsImpersonating());
   EXPECT_EQ(Platform::GetThreadIdentity().user, getuid());
   // An item that finds its thread impersonating is not the one that forgot it.
   ASSERT_TRUE(Platform::Impersonate(user));
   { const System::WorkScope scope(item); }
   EXPECT_TRUE(Platform::IsImpersonating());
   EXPECT_TRUE(Platform::StopImpersonating());
}

TEST(WorkScope, ForgetsCryptoErrorsOfTheItemBefore) {
   const System::WorkItem item{};
   const bool loaded = SSLAreLibrariesLoaded();
   { const System::WorkScope scope(item); }
   EXPECT_EQ(SSLAreLibrariesLoaded(), loaded) << "by an item that does not need it";
   ERR_raise(ERR_LIB_USER, 1);
   const System::WorkScope scope(item);
   EXPECT_EQ(ERR_peek_error(), 0u);
}
