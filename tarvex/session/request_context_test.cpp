#include "tarvex/session/request_context.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"

using namespace Tarvex;

namespace {

class Context : public System::LockableObjectImpl, public virtual RequestContextMixin {};

Ref<Xml::Node> Lookup(const Ref<Context>& context, const std::string& key) {
   Ref<Xml::Node> node;
   context->LookupObject(key, node);
   return node;
}

}  // namespace

TEST(RequestContext, KeepsNodesUnderKeysThatCopiesShare) {
   Ref<Xml::TextNode> node, other;
   Xml::CreateTextNode(node);
   Xml::CreateTextNode(other);
   const auto context = MakeRef<Context>();
   context->SetObject("a", nullptr);
   context->SetObject("a", node.Get());
   context->SetObject("b", other.Get());
   EXPECT_THROW(context->SetObject("a", other.Get()), AlreadyExistsException);
   EXPECT_FALSE(context->IsLocked());
   context->SetUserAgent("agent");
   context->SetOstrelClient("client");

   const auto copy = MakeRef<Context>(*context);
   const auto assigned = MakeRef<Context>();
   assigned->SetObject("old", node.Get());
   *assigned = *context;
   context->SetObject("a", nullptr);
   EXPECT_FALSE(Lookup(context, "a"));
   for (const auto& each : {copy, assigned}) {
      EXPECT_EQ(Lookup(each, "a"), node);
      EXPECT_FALSE(Lookup(each, "old"));
      std::set<std::string> keys = {"z"};
      each->GetObjectKeys(keys);
      EXPECT_EQ(keys, (std::set<std::string>{"a", "b", "z"}));
      each->Clear();
      EXPECT_FALSE(Lookup(each, "b"));
      EXPECT_EQ(each->GetUserAgent(), "agent");
      EXPECT_EQ(each->GetOstrelClient(), "client");
   }
   EXPECT_EQ(Lookup(context, "b"), other);
}
