#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "tarvex/core/logger.h"
#include "tarvex/core/object.h"
#include "tarvex/journal/jrnl_exception.h"

// What a journal holds: intents to create or delete files, named values, and marks. An entry is
// made from values, or decoded from a record's payload behind its op code. One thread at a time.
namespace Tarvex::Service {

enum class JrnlFileType : uint32_t { kRegularFile = 1, kDiskFile = 2 };

// The number of a written entry in its journal. Numbers count from 0, in the order of GetEntries,
// all but JrnlEndEntry: behind such a mark they are no indexes of that list.
class EntryInsertionResult {
public:
   EntryInsertionResult() = default;
   explicit EntryInsertionResult(uint32_t number) : _number(number) {}
   uint32_t GetNumber() const { return _number; }

private:
   uint32_t _number = 0;
};

// Reads the fields of a payload one after another. Throws JrnlException when one does not fit.
class TARVEX_API JournalPayload {
public:
   explicit JournalPayload(std::string_view bytes) : _rest(bytes) {}

   template <typename T>
   T Take() {
      T value;
      TakeBytes(&value, sizeof value);
      return value;
   }
   // The text up to its first NUL.
   std::string TakeString();
   // The text of a path, which is damaged when it is empty or holds a NUL: read as a shorter one,
   // it would name somebody else's file.
   std::string TakePath();
   size_t GetSize() const { return _rest.size(); }

private:
   void TakeBytes(void* out, size_t size);
   std::string_view TakeCounted();

   std::string_view _rest;
};

class TARVEX_API BaseJrnlEntry : public virtual Object {
public:
   virtual int32_t GetOp() const = 0;
   // Writes the payload and returns its size. Throws JrnlException for an entry that may not be
   // written.
   virtual uint64_t Serialize(Writer* writer) = 0;
   virtual bool CheckIntegrity() = 0;
   // Logs what the entry says, at level info.
   virtual void PrintEntry() = 0;

   // Seconds since 1970.
   int64_t GetTimestamp() const { return _timestamp; }
   void SetTimestamp(int64_t timestamp) { _timestamp = timestamp; }
   Logger* GetLogger() const { return _logger.Get(); }

protected:
   explicit BaseJrnlEntry(Logger* logger);
   BaseJrnlEntry(Logger* logger, JournalPayload& payload);
   ~BaseJrnlEntry() = default;

   uint64_t BaseSerialize(Writer* writer) const;

private:
   int64_t _timestamp;
   Ref<Logger> _logger;
};

class TARVEX_API JrnlBeginEntry : public ObjectImpl, public BaseJrnlEntry {
public:
   explicit JrnlBeginEntry(Logger* logger) : BaseJrnlEntry(logger) {}
   JrnlBeginEntry(Logger* logger, JournalPayload payload) : BaseJrnlEntry(logger, payload) {}

   int32_t GetOp() const override { return 1; }
   uint64_t Serialize(Writer* writer) override { return BaseSerialize(writer); }
   bool CheckIntegrity() override { return true; }
   void PrintEntry() override;
};

class TARVEX_API JrnlEndEntry : public ObjectImpl, public BaseJrnlEntry {
public:
   JrnlEndEntry(Logger* logger, bool status) : BaseJrnlEntry(logger), _status(status) {}
   JrnlEndEntry(Logger* logger, JournalPayload payload);

   int32_t GetOp() const override { return 2; }
   uint64_t Serialize(Writer* writer) override;
   bool CheckIntegrity() override { return true; }
   void PrintEntry() override;

   // Whether all that the journal planned was done.
   bool GetStatus() const { return _status; }
   void SetStatus(bool status) { _status = status; }

private:
   bool _status;
};

// Takes an earlier entry back.
class TARVEX_API JrnlUndoFormerEntry : public ObjectImpl, public BaseJrnlEntry {
public:
   JrnlUndoFormerEntry(Logger* logger, EntryInsertionResult former)
         : BaseJrnlEntry(logger), _position(static_cast<int32_t>(former.GetNumber())) {}
   JrnlUndoFormerEntry(Logger* logger, JournalPayload payload);

   int32_t GetOp() const override { return 3; }
   uint64_t Serialize(Writer* writer) override;
   bool CheckIntegrity() override { return _position >= 0; }
   void PrintEntry() override;

   // The number of that entry (EntryInsertionResult).
   int32_t GetPos() const { return _position; }

private:
   int32_t _position;
};

class TARVEX_API JrnlDirEntry : public ObjectImpl, public BaseJrnlEntry {
public:
   JrnlDirEntry(Logger* logger, const std::string& path, bool isCreate)
         : BaseJrnlEntry(logger), _path(path), _isCreate(isCreate) {}
   JrnlDirEntry(Logger* logger, JournalPayload payload);

   int32_t GetOp() const override { return 4; }
   uint64_t Serialize(Writer* writer) override;
   bool CheckIntegrity() override { return !_path.empty(); }
   void PrintEntry() override;

   virtual void SetIsCreate(bool isCreate) { _isCreate = isCreate; }
   virtual bool IsCreate() const { return _isCreate; }
   virtual void SetDirpath(const std::string& path) { _path = path; }
   virtual const std::string& GetDirpath() const { return _path; }

private:
   std::string _path;
   bool _isCreate;
};

class TARVEX_API JrnlFileEntry : public ObjectImpl, public BaseJrnlEntry {
public:
   JrnlFileEntry(Logger* logger, JrnlFileType type, const std::string& path, bool isCreate)
         : BaseJrnlEntry(logger), _type(type), _path(path), _isCreate(isCreate) {}
   JrnlFileEntry(Logger* logger, JournalPayload payload);

   int32_t GetOp() const override { return 5; }
   uint64_t Serialize(Writer* writer) override;
   bool CheckIntegrity() override;
   void PrintEntry() override;

   virtual JrnlFileType GetFiletype() const { return _type; }
   virtual void SetFiletype(JrnlFileType type) { _type = type; }
   virtual void SetFilepath(const std::string& path) { _path = path; }
   virtual const std::string& GetFilepath() const { return _path; }
   virtual void SetIsCreate(bool isCreate) { _isCreate = isCreate; }
   virtual bool IsCreate() const { return _isCreate; }

private:
   JrnlFileType _type;
   std::string _path;
   bool _isCreate;
};

// A named value.
class TARVEX_API BaseJrnlFieldEntry : public ObjectImpl, public BaseJrnlEntry {
public:
   uint64_t Serialize(Writer* writer) override;
   bool CheckIntegrity() override { return !_name.empty(); }
   void PrintEntry() override;

   virtual void SetFieldname(const std::string& name) { _name = name; }
   virtual const std::string& GetFieldname() const { return _name; }
   virtual uint64_t SerializeValue(Writer* writer) const = 0;
   virtual std::string FormatValue() const = 0;

protected:
   BaseJrnlFieldEntry(Logger* logger, const std::string& name)
         : BaseJrnlEntry(logger), _name(name) {}
   BaseJrnlFieldEntry(Logger* logger, JournalPayload& payload)
         : BaseJrnlEntry(logger, payload), _name(payload.TakeString()) {}

private:
   std::string _name;
};

class TARVEX_API JrnlIntFieldEntry : public BaseJrnlFieldEntry {
public:
   JrnlIntFieldEntry(Logger* logger, uint32_t value, const std::string& name)
         : BaseJrnlFieldEntry(logger, name), _value(value) {}
   JrnlIntFieldEntry(Logger* logger, JournalPayload payload)
         : BaseJrnlFieldEntry(logger, payload), _value(payload.Take<uint32_t>()) {}

   int32_t GetOp() const override { return 6; }
   uint64_t SerializeValue(Writer* writer) const override;
   std::string FormatValue() const override;

   virtual void SetValue(uint32_t value) { _value = value; }
   virtual uint32_t GetValue() const { return _value; }

private:
   uint32_t _value;
};

class TARVEX_API JrnlLongFieldEntry : public BaseJrnlFieldEntry {
public:
   JrnlLongFieldEntry(Logger* logger, int64_t value, const std::string& name)
         : BaseJrnlFieldEntry(logger, name), _value(value) {}
   JrnlLongFieldEntry(Logger* logger, JournalPayload payload)
         : BaseJrnlFieldEntry(logger, payload), _value(payload.Take<int64_t>()) {}

   int32_t GetOp() const override { return 8; }
   uint64_t SerializeValue(Writer* writer) const override;
   std::string FormatValue() const override;

   virtual void SetValue(int64_t value) { _value = value; }
   virtual int64_t GetValue() const { return _value; }

private:
   int64_t _value;
};

class TARVEX_API JrnlStringFieldEntry : public BaseJrnlFieldEntry {
public:
   JrnlStringFieldEntry(Logger* logger, std::string value, const std::string& name)
         : BaseJrnlFieldEntry(logger, name), _value(std::move(value)) {}
   JrnlStringFieldEntry(Logger* logger, JournalPayload payload)
         : BaseJrnlFieldEntry(logger, payload), _value(payload.TakeString()) {}

   int32_t GetOp() const override { return 7; }
   bool CheckIntegrity() override {
      return BaseJrnlFieldEntry::CheckIntegrity() && !_value.empty();
   }
   uint64_t SerializeValue(Writer* writer) const override;
   std::string FormatValue() const override { return _value; }

   virtual void SetStringValue(std::string value) { _value = std::move(value); }
   virtual const std::string& GetStringValue() const { return _value; }

private:
   std::string _value;
};

// The same over a text of the caller's, which must outlive the entry: for writing without a copy.
class TARVEX_API JrnlStringRefFieldEntry : public BaseJrnlFieldEntry {
public:
   JrnlStringRefFieldEntry(Logger* logger, const std::string* value, const std::string& name)
         : BaseJrnlFieldEntry(logger, name), _value(value) {}

   int32_t GetOp() const override { return 7; }
   bool CheckIntegrity() override {
      return BaseJrnlFieldEntry::CheckIntegrity() && !_value->empty();
   }
   uint64_t SerializeValue(Writer* writer) const override;
   std::string FormatValue() const override { return *_value; }

private:
   const std::string* _value;
};

}  // namespace Tarvex::Service
