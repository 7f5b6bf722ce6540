/*
 * Loads and saves a tree of settings through a backend, while derived classes turn the tree into
 * text and back. Load fills a tree of its own and swaps it in at the end, so a failure leaves the
 * old settings. Flush copies the current tree, tries in memory whether its text can be read back,
 * and only then opens the backend, with Commit as the last step. The trees' lock is held just for
 * the swap or the copy, so slow storage doesn't hold up users of the settings.
 */
#include "tarvex/config/stored_config.h"

#include <utility>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/functor.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/error.h"

namespace Tarvex::Service {

namespace {

// Whether every value of the tree is in the other one as well.
bool HasValuesOf(const ConfigNode& tree, const ConfigNode& other) {
   // A list instead of recursion keeps deep trees off the stack. A null second half means that the
   // other tree lacks the node, which matters only where a value is found.
   std::vector<std::pair<const ConfigNode*, const ConfigNode*>> pending{{&tree, &other}};
   while (!pending.empty()) {
      const auto [node, same] = pending.back();
      pending.pop_back();
      if (node->Value() && (!same || same->Value() != node->Value())) {
         return false;
      }
      for (const auto& [name, child] : node->GetChildren()) {
         pending.emplace_back(&child, same ? same->FindChild(KeyPart(name)) : nullptr);
      }
   }
   return true;
}

}  // namespace

void StoredConfig::Load() {
   const WaitScope wait;  // for whoever saves
   const Platform::MutexLock lock(_storing);
   Node tree;
   // Set before anything can fail, so that an exception leaves Flush barred. A missing file clears
   // it again, as there is no text to lose.
   _isUnread = true;
   ScopeGuard close([this] { _backend->Close(); });
   try {
      Ref<Reader> reader;
      _backend->Open(reader);
      ReadTree(reader.Get(), tree);
   } catch (const FileIONotFoundException&) {
      // Saved for the first time later.
   } catch (const SystemException& error) {
      _isUnread = error.ErrorId() != Platform::kErrorFileNotFound &&
                  error.ErrorId() != Platform::kErrorPathNotFound;
      throw;
   }
   _isUnread = false;
   // The old tree is destroyed after the lock is released.
   System::WriteHolder treeLock(_trees->GetLock());
   _trees->main.SwapContent(tree);
}

bool StoredConfig::Flush() {
   // The time begins before the lock: whoever waits for others, waits for their time as well.
   const WaitScope wait;
   const Platform::Deadline deadline(Platform::ReplacementFile::kPatience);
   const Platform::MutexLock lock(_storing);
   if (_isUnread) {
      throw InvalidStateException("The stored configuration could not be read and is not replaced");
   }
   Node tree;
   {
      System::ReadHolder treeLock(_trees->GetLock());
      tree.CopyFrom(_trees->main);
   }
   CheckReadsBack(tree);
   ScopeGuard close([this] { _backend->Close(); });
   Ref<Writer> writer;
   _backend->Open(writer, deadline);
   WriteTree(writer.Get(), tree);
   _backend->Commit();
   return true;
}

bool StoredConfig::ReadsBack(const Node& tree) {
   const Ref<StringWriter> text = CreateStringWriter();
   WriteTree(text.Get(), tree);
   Ref<StringReader> reader;
   CreateStringReader(text->GetString(), reader);
   Node read;
   try {
      ReadTree(reader.Get(), read);
   } catch (const Exception&) {
      return false;
   }
   return HasValuesOf(tree, read);
}

void StoredConfig::CheckReadsBack(const Node& tree) {
   if (ReadsBack(tree)) {
      return;
   }
   // Looks for the node that is to blame, for the message.
   std::vector<const Node*> pending{&tree};
   while (!pending.empty()) {
      const Node* node = pending.back();
      pending.pop_back();
      for (const auto& [name, child] : node->GetChildren()) {
         Node alone;
         // Children are left out, so a node fails by its own name or value. One without a value is
         // tried with an empty one, for its name's sake.
         alone.Add(name).SetValue(child.Value().value_or(""));
         if (!ReadsBack(alone)) {
            throw InvalidArgumentException("The form of this configuration cannot hold " +
                                           child.GetKey());
         }
         pending.push_back(&child);
      }
   }
   throw InvalidArgumentException("The form of this configuration cannot hold these settings");
}

}  // namespace Tarvex::Service
