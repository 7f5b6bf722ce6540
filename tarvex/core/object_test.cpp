/*
 * Tests the life of counted objects, weak links to them, the atomic reference slot and the Functor
 * alias. Counted reports its last hook and its destruction to a Counts of the test, while Weak can
 * refuse its first reference or try its own link in its last hook. The tests then compare these
 * records with the reference counts. Two of them race real threads against the release of an
 * object.
 */
#include "tarvex/core/object.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include "tarvex/core/functor.h"
#include "tarvex/core/weak_link.h"

using namespace Tarvex;

namespace {

// Atomic because the slot test may destroy an object on the reader's thread. Each Counted keeps a
// plain reference to it, so it has to be declared before the objects and outlive them.
struct Counts {
   std::atomic<int> final{0};
   std::atomic<int> destroyed{0};
};

class Counted : public ObjectImpl {
public:
   explicit Counted(Counts& counts) : _counts(counts) {}
   Ref<Counted> next;

protected:
   ~Counted() override { ++_counts.destroyed; }
   // The local Ref raises the count and drops it again inside the hook. That second drop must not
   // start another final round, which the tests check by expecting one final call and one
   // destruction.
   void FinalDecRef() override {
      ++_counts.final;
      // What a last hook may do: pass itself to code that holds it for a moment.
      Ref<Counted> self(this);
   }

private:
   Counts& _counts;
};

}  // namespace

TEST(Object, IsDestroyedOnceWhenTheLastReferenceGoes) {
   Counts counts;
   auto* object = new Counted(counts);
   EXPECT_EQ(object->GetRefCount(), 0);
   Ref<Counted> first(object);
   Ref<Counted> second = first;
   EXPECT_EQ(object->GetRefCount(), 2);
   first.Reset();
   // Releasing before taking the new reference would destroy the object here, as this is the only
   // reference left.
   second = second;
   EXPECT_EQ(object->GetRefCount(), 1);
   EXPECT_EQ(counts.final, 0);
   second = nullptr;
   EXPECT_EQ(counts.final, 1);
   EXPECT_EQ(counts.destroyed, 1);
}

TEST(Object, AssigningWhatOnlyTheOldObjectKeepsAliveIsSafe) {
   Counts counts;
   Ref<Counted> head = MakeRef<Counted>(counts);
   head->next = MakeRef<Counted>(counts);
   // The second object is held only by a field of the first. The assignment has to take its new
   // reference before it drops the old one; then the first object goes with its `next`, which
   // leaves a count of 1.
   head = head->next;
   EXPECT_EQ(counts.destroyed, 1);
   EXPECT_EQ(head->GetRefCount(), 1);
}

TEST(Object, TextNamesTheClassAndTheAddress) {
   Counts counts;
   Ref<Object> object(new Counted(counts));
   const std::string text = object->ToString();
   EXPECT_EQ(text.rfind("[(anonymous namespace)::Counted:0x", 0), 0u) << text;
   // sizeof includes the terminating null, hence the - 1; 16 digits and one closing character
   // follow the prefix.
   EXPECT_EQ(text.size(), sizeof("[(anonymous namespace)::Counted:0x") - 1 + 16 + 1);
}

namespace {

class Weak : public WeakLinkableImpl<ObjectImpl> {
public:
   Ref<WeakLink> seenInFinal;
   bool* resolvedInFinal = nullptr;
   bool refuse = false;

protected:
   void FirstIncRef() override {
      if (refuse) {
         throw std::runtime_error("no first reference");
      }
   }
   void FinalDecRef() override {
      if (resolvedInFinal) {
         Ref<Object> object;
         *resolvedInFinal = seenInFinal->Resolve(object);
      }
   }
};

}  // namespace

TEST(WeakLink, ResolvesOnlyWhileTheTargetLives) {
   Ref<WeakLink> link;
   // Starts as true, so the check below passes only if the last hook ran and failed to resolve.
   bool resolvedInFinal = true;
   {
      Ref<Weak> target(new Weak);
      target->GetLink(link);
      target->seenInFinal = link;
      target->resolvedInFinal = &resolvedInFinal;
      EXPECT_TRUE(target->HasLink(link.Get()));
      EXPECT_FALSE(target->HasLink(nullptr));
      Ref<Object> object;
      EXPECT_TRUE(link->Resolve(object));
      EXPECT_EQ(target->GetRefCount(), 2);
   }
   EXPECT_FALSE(resolvedInFinal);
   EXPECT_TRUE(link->IsExpired());
   // Holds another object on purpose: a failed Resolve has to empty its result, not leave the old
   // reference in it.
   Ref<Object> object(new Weak);
   EXPECT_FALSE(link->Resolve(object));
   EXPECT_FALSE(object);
}

TEST(WeakLink, IsClearedWhenTheFirstReferenceFails) {
   auto* target = new Weak;
   target->refuse = true;
   Ref<WeakLink> link;
   target->GetLink(link);
   // The Ref takes the first reference and FirstIncRef throws, so no Ref remains. From here on the
   // test uses only the link, not `target`.
   EXPECT_THROW(Ref<Weak>{target}, std::runtime_error);
   Ref<Object> object;
   EXPECT_FALSE(link->Resolve(object));
}

TEST(WeakLink, NeverResolvesToADyingTargetUnderRace) {
   for (int round = 0; round < 300; ++round) {
      Ref<Weak> target(new Weak);
      Ref<WeakLink> link;
      target->GetLink(link);
      std::atomic<bool> go{false};
      std::vector<std::thread> threads;
      for (int i = 0; i < 3; ++i) {
         // Each thread has its own reference to the link but none to the target, so the last
         // release may fall to any thread that has just resolved it.
         threads.emplace_back([&, link] {
            while (!go) {
            }
            Ref<Object> object;
            // Ends only when the link stops resolving; a link that outlived its target's death
            // would hang the join.
            while (link->Resolve(object)) {
               EXPECT_GE(object->GetRefCount(), 1);
               object.Reset();
            }
         });
      }
      go = true;
      target.Reset();
      for (auto& thread : threads) {
         thread.join();
      }
   }
}

TEST(StaticAtomicRef, ReadersAlwaysGetALivingObject) {
   Counts counts;
   constexpr int kWrites = 20000;
   {
      StaticAtomicRef<Counted> slot;
      std::atomic<bool> done{false};
      std::thread reader([&] {
         while (!done) {
            Ref<Counted> object = slot.Read();
            if (object) {
               EXPECT_GE(object->GetRefCount(), 1);
            }
         }
      });
      for (int i = 0; i < kWrites; ++i) {
         slot.Write(MakeRef<Counted>(counts));
      }
      done = true;
      reader.join();
      Ref<Counted> late = MakeRef<Counted>(counts);
      // The slot still holds the last object written, so it refuses; once emptied, it accepts the
      // same object.
      EXPECT_FALSE(slot.SetIfEmpty(late.Get()));
      slot.Write(nullptr);
      EXPECT_TRUE(slot.SetIfEmpty(late.Get()));
      slot.Write(nullptr);
   }
   // The inner block has ended, so neither the slot nor `late` holds anything: 20000 objects from
   // the loop and `late` make 20001.
   EXPECT_EQ(counts.destroyed, kWrites + 1);
}

TEST(Functor, LeavesOutThePlacesThatAreNil) {
   static_assert(std::is_same_v<Functor<int, char, int, Nil, Nil>, std::function<int(char, int)>>);
   static_assert(std::is_same_v<Functor<void, Nil>, std::function<void()>>);
}
