#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/journal/jrnl_exception.h"
#include "tarvex/journal/persistence_provider.h"
#include "tarvex/lib/file/file_io.h"

namespace Tarvex::Service {

// The file could not be opened or read, so nobody knows whether it holds a journal.
TARVEX_EXCEPTION(JrnlIOException, JrnlException, "");
// The file to be created is there already.
TARVEX_EXCEPTION(JrnlFileExistsException, JrnlException, "");

// Keeps the records in a file, behind a text of 23 bytes that marks it as a journal. A crash in the
// middle of a write leaves a torn record at the end: it is no record when the file is read, and is
// cut off before the next one is appended, or its length would swallow that. Who writes keeps
// others from writing.
class JrnlFilePersistenceProvider : public ObjectImpl, public virtual JrnlPersistenceProvider {
public:
   // For an existing file, which must be a journal. Keeps none open. Without a logger the default
   // one hears of errors.
   JrnlFilePersistenceProvider(const std::string& path, Logger* logger);
   // Makes the file, which must not exist. It gets its name when this framed record is in it.
   JrnlFilePersistenceProvider(const std::string& path, Logger* logger, const std::string& first);

   std::string GetJournalID() override { return _path; }
   void WriteRecord(const std::string& record) override;
   bool ReadRecord(std::string& payload, bool& eof) override;
   void RewindToStart() override;
   bool DeleteJournal() override;
   bool GetRecords(std::vector<std::string>& payloads) override;
   void Close() override;

   // Whether the file is there and begins as a journal does.
   bool IsJournalFile();

protected:
   ~JrnlFilePersistenceProvider() override { Close(); }

private:
   // An open file that closes itself.
   class OpenFile {
   public:
      OpenFile() { FileIO_Invalidate(&_file); }
      OpenFile(const OpenFile&) = delete;
      OpenFile& operator=(const OpenFile&) = delete;
      ~OpenFile() { Close(); }

      bool IsOpen() const { return FileIO_IsValid(&_file); }
      FileIODescriptor* Get() { return &_file; }
      void Close();

   private:
      FileIODescriptor _file;
   };

   void Open(OpenFile& file, const char* mode, uint32_t flags, FileIOOpenAction action);
   bool HasMagic(OpenFile& file);
   void Create(const std::string& first);
   // Writes and syncs. False, with the reason, when either has failed.
   bool Write(OpenFile& file, const std::string& data, std::string& fault);
   bool Read(OpenFile& file, void* buffer, size_t length, bool& eof);
   // Takes off what is behind the last good record. While that fails, nothing more is written.
   bool CutBack(OpenFile& file, int64_t end);
   // Where the last whole record of the file ends; -1 when that cannot be read.
   int64_t FindEnd(OpenFile& file);
   // Whether a crash or a power cut has left only a part of a record, whose length has just been
   // read; nothing when that cannot be told.
   std::optional<bool> IsTorn(OpenFile& file, int64_t start, uint32_t length, int64_t size);
   // Where the zeros begin with which the file ends; -1 when that cannot be read.
   int64_t FindZeros(OpenFile& file, int64_t size);

   const std::string _path;
   const Ref<Logger> _logger;
   OpenFile _reader;
   int64_t _position = 0;     // of the reader
   int64_t _zerosOf = -1;     // the size of the file when its last zeros were looked for
   int64_t _zeros = 0;        // where they begin
   bool _isEndKnown = false;  // the file has been seen to hold only whole records
   int64_t _cutTo = -1;       // where a failed write began that is still to be taken off
};

}  // namespace Tarvex::Service
