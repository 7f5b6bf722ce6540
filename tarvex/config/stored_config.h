#pragma once

#include "tarvex/config/config_backend.h"
#include "tarvex/config/config_base.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Service {

// A configuration that is kept as text. Derived classes know the form.
class StoredConfig : public ConfigBase {
public:
   explicit StoredConfig(ConfigBackend* backend) : _backend(backend) {}

   void Load() override;
   // Refuses what Load could not read back, and, after a Load that failed, to replace a text that
   // nobody has read.
   bool Flush() override;

protected:
   // Fills an empty tree.
   virtual void ReadTree(Reader* reader, Node& tree) = 0;
   virtual void WriteTree(Writer* writer, const Node& tree) = 0;
   // Whether a tree would come back from its text as it is. Empty nodes don't count.
   virtual bool ReadsBack(const Node& tree);

private:
   void CheckReadsBack(const Node& tree);

   const Ref<ConfigBackend> _backend;
   Platform::Mutex _storing;  // held while the text is read or written
   bool _isUnread TARVEX_GUARDED_BY(_storing) = false;
};

}  // namespace Tarvex::Service
