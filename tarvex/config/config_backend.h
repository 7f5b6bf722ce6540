#pragma once

#include <string>

#include "tarvex/core/reader_writer.h"
#include "tarvex/platform/replacement_file.h"

namespace Tarvex::Service {

// Where a configuration keeps its text. One reader or writer is open at a time; Close follows each
// use, also one that failed. One thread at a time.
class ConfigBackend : public virtual Object {
public:
   // Waits for others who write there, at most until the deadline.
   virtual void Open(Ref<Writer>& out, const Platform::Deadline& deadline) = 0;
   virtual void Open(Ref<Reader>& out) = 0;
   // Puts what was written in the place of the old text, in one step.
   virtual void Commit() = 0;
   // Drops the open reader or writer. What was written and not committed has no effect.
   virtual void Close() = 0;
};

// A file, compressed or plain. The new text is written beside the old file and takes its place when
// it has reached the disk, with the old file's permissions, access list and owner: whatever
// happens, one of the two is there, whole.
class FileConfigBackend : public ObjectImpl, public virtual ConfigBackend {
public:
   enum Flags : uint32_t { kCompressed = 2 };

   // A negative buffer size means 32768. The name is resolved against the current directory now.
   FileConfigBackend(const std::string& fileName, int32_t bufferSize, uint32_t flags);

   void Open(Ref<Writer>& out, const Platform::Deadline& deadline) override;
   void Open(Ref<Reader>& out) override;
   void Commit() override;
   void Close() override;

private:
   bool IsCompressed() const { return _flags & kCompressed; }
   void RequireIdle() const;
   void OpenReplacement(const Platform::Deadline& deadline);
   bool TakeOverPermissions();

   const std::string _path;
   const std::string _dataPath;  // with the extension of a compressed file
   const int32_t _bufferSize;
   const uint32_t _flags;
   bool _readPlainFile = false;  // for want of a compressed one; the next commit removes it
   Ref<Reader> _reader;
   Ref<Writer> _writer;
   Platform::ReplacementFile _replacement;  // while writing
   std::string _target;  // what it replaces: the data, or what a link there names
};

// A text of the caller's, which must live as long as the backend.
class StringConfigBackend : public ObjectImpl, public virtual ConfigBackend {
public:
   explicit StringConfigBackend(std::string* text) : _text(text) {}

   void Open(Ref<Writer>& out, const Platform::Deadline& deadline) override;
   void Open(Ref<Reader>& out) override;
   void Commit() override;
   void Close() override;

private:
   void RequireIdle() const;

   std::string* const _text;
   Ref<Reader> _reader;
   Ref<StringWriter> _writer;
};

}  // namespace Tarvex::Service
