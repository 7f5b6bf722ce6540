#include "tarvex/proxy/ssl_context_pool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <vector>

using namespace Tarvex;
using namespace Tarvex::Http;

TEST(SSLContextPool, LendsEachContextInTurnAndKeepsTen) {
   Ref<Crypto::KeyStore> store;
   Crypto::CreateKeyStore(nullptr, nullptr, {}, store);
   Ref<Ssl::SSLContext> original;
   Ssl::CreateSSLContext(store.Get(), false, original);
   const auto pool = MakeRef<SSLContextPool>(original.Get());

   std::vector<Ssl::SSLContext*> order;
   for (int i = 0; i < 20; ++i) {
      order.push_back(CtxLease(pool.Get(), nullptr).GetContext());
   }
   EXPECT_EQ(std::set(order.begin(), order.end()).size(), 10u);
   EXPECT_TRUE(std::equal(order.begin(), order.begin() + 10, order.begin() + 10));

   std::vector<Ref<Ssl::SSLContext>> lent(11);
   {
      std::vector<std::unique_ptr<CtxLease>> leases;
      for (auto& context : lent) {
         leases.push_back(std::make_unique<CtxLease>(pool.Get(), nullptr));
         context = leases.back()->GetContext();
      }
      EXPECT_TRUE(std::equal(order.begin(), order.begin() + 10, lent.begin(),
                             [](const auto* a, const auto& b) { return b == a; }));
      EXPECT_EQ(std::count(order.begin(), order.end(), lent[10].Get()), 0);
   }
   // The pool has references on ten of them.
   EXPECT_EQ(std::count_if(lent.begin(), lent.end(),
                           [](const auto& context) { return context->GetRefCount() == 2; }),
             10);

   // The single context of a proxy without a pool never gets into one.
   Ref<Ssl::SSLContext> single;
   Ssl::CreateSSLContext(store.Get(), false, single);
   EXPECT_EQ(CtxLease(pool.Get(), single.Get()).GetContext(), single.Get());
   EXPECT_EQ(single->GetRefCount(), 1);
   EXPECT_EQ(CtxLease(nullptr, nullptr).GetContext(), nullptr);
}
