/*
 * Keeps a journal as a marker text followed by length-prefixed records, and copes with a tail that
 * a crash or power cut has damaged. Writing opens the file for one record, finds where the good
 * records end, cuts off what is behind, appends and syncs. Reading uses one shared reader:
 * RewindToStart opens it and sets the position, ReadRecord moves on from there, and WriteRecord
 * closes it, so reading has to start over after a write. IsTorn decides for both sides whether a
 * record is whole.
 */
#include "tarvex/journal/file_persistence_provider.h"

#include <algorithm>
#include <string_view>

#include "tarvex/lib/file/file.h"
#include "tarvex/lib/log/error_text.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/unnamed_file.h"

namespace Tarvex::Service {

namespace {

constexpr std::string_view kMagic = "OSTREL.JOURNAL.VER.1.0.";
constexpr int64_t kDataStart = kMagic.size();
constexpr uint32_t kOpenWaitMs = 15'000;

// Who opens and closes which file; silent unless its level is raised.
StaticLogger ioLogger("journalIO", Logger::kQuiet);

// For FILEIO_ERROR the reason is the system's last error, so this must run before another call can
// replace it.
std::string ErrorText(FileIOResult result) {
   return result == FILEIO_ERROR ? Err_LastErrorString() : FileIO_MsgErrorText(result);
}

}  // namespace

void JrnlFilePersistenceProvider::OpenFile::Close() {
   if (IsOpen()) {
      FileIO_Close(&_file);
   }
}

JrnlFilePersistenceProvider::JrnlFilePersistenceProvider(const std::string& path, Logger* logger)
      : _path(path), _logger(logger ? logger : GetDefaultLoggerSafe()) {
   OpenFile file;
   Open(file, "read", FILEIO_FLAG_READ, FILEIO_ACTION_OPEN);
   if (!HasMagic(file)) {
      throw JrnlException("Not a journal file: " + path);
   }
}

JrnlFilePersistenceProvider::JrnlFilePersistenceProvider(const std::string& path, Logger* logger,
                                                         const std::string& first)
      : _path(path), _logger(logger ? logger : GetDefaultLoggerSafe()) {
   Create(first);
}

void JrnlFilePersistenceProvider::Open(OpenFile& file, const char* mode, uint32_t flags,
                                       FileIOOpenAction action) {
   LogTo(ioLogger, Logger::kVerbose, "Open[%1] %2", mode, _path);
   const FileIOResult result = FileIO_OpenRetry(file.Get(), _path.c_str(),
                                                flags | FILEIO_FLAG_REGULAR, action, kOpenWaitMs);
   if (result == FILEIO_SUCCESS) {
      return;
   }
   const std::string reason = ErrorText(result);
   const std::string message = ASPrint("Failed to open \"%1\" for %2: %3", _path, mode, reason);
   if (result == FILEIO_EXISTS) {
      throw JrnlFileExistsException(message);
   }
   LogTo(_logger.Get(), Logger::kError, "Error opening journal file %1 for %2: %3.", _path, mode,
         reason);
   throw JrnlIOException(message);
}

// A file shorter than the 23 bytes is readable and surely no journal, so it gives false; a read
// that fails otherwise throws.
bool JrnlFilePersistenceProvider::HasMagic(OpenFile& file) {
   char magic[kMagic.size()];
   bool eof = false;
   if (!Read(file, magic, sizeof magic, eof)) {
      if (!eof) {
         throw JrnlIOException("Not a journal file: " + _path);
      }
      return false;
   }
   return std::string_view(magic, sizeof magic) == kMagic;
}

void JrnlFilePersistenceProvider::Create(const std::string& first) {
   LogTo(ioLogger, Logger::kVerbose, "Create %1", _path);
   const std::string folder(Platform::ParentPath(_path));
   OpenFile file;
   // Where the file system has no files without a name, a process that is killed now leaves a
   // piece.
   Platform::FileDescriptor unnamed = Platform::CreateUnnamedFile(folder, 0666);
   const bool isUnnamed = static_cast<bool>(unnamed);
   if (isUnnamed) {
      file.Get()->handle = unnamed.Release();
   } else {
      Open(file, "write", FILEIO_FLAG_WRITE, FILEIO_ACTION_CREATE_NEW);
   }
   std::string fault;
   if (Write(file, std::string(kMagic) + first, fault)) {
      // If the path has been taken meanwhile, this throws the same type as Open does, so callers
      // handle one case.
      if (isUnnamed && !Platform::NameFile(static_cast<int>(file.Get()->handle), _path, false)) {
         const std::string message = "Failed to create \"" + _path + "\": " + Err_LastErrorString();
         if (Platform::GetLastError() == Platform::kErrorFileExists) {
            throw JrnlFileExistsException(message);
         }
         throw JrnlIOException(message);
      }
      if (Platform::SyncDirectory(folder)) {
         _isEndKnown = true;
         return;
      }
      fault = Err_LastErrorString();
   } else if (isUnnamed) {
      // Nothing of ours has a name yet, so a file at this path is somebody else's and must not be
      // unlinked.
      throw JrnlException("Failed to write header to \"" + _path + ": " + fault);
   }
   // Here the file has its name, but its write or the directory sync has failed. Left behind, it
   // would block a later attempt.
   file.Close();
   if (File_UnlinkIfPresent(_path.c_str()) != 0) {
      LogTo(_logger.Get(), Logger::kWarning, "Journal File %1 not deleted", _path);
   }
   throw JrnlException("Failed to write header to \"" + _path + ": " + fault);
}

bool JrnlFilePersistenceProvider::Write(OpenFile& file, const std::string& data,
                                        std::string& fault) {
   size_t done = 0;
   FileIOResult result = FileIO_Write(file.Get(), data.data(), data.size(), &done);
   if (result == FILEIO_SUCCESS) {
      // What the disk did not take is not written, whatever the write said.
      result = FileIO_Sync(file.Get());
   }
   if (result == FILEIO_SUCCESS) {
      return true;
   }
   fault = ASPrint("Error while %1 file. %2", "writing to", ErrorText(result));
   LogTo(_logger.Get(), Logger::kWarning, "[JrnlFilePersistenceProvider] %1", fault);
   return false;
}

// Sets eof at the end of the file but does not clear it, so it has to start out false for a caller
// to tell the end from an error.
bool JrnlFilePersistenceProvider::Read(OpenFile& file, void* buffer, size_t length, bool& eof) {
   size_t done = 0;
   const FileIOResult result = FileIO_Read(file.Get(), buffer, length, &done);
   if (result == FILEIO_SUCCESS) {
      return true;
   }
   if (result == FILEIO_EOF) {
      eof = true;
      LogTo(_logger.Get(), Logger::kVerbose, "[JrnlFilePersistenceProvider] %1",
            "Got EOF while reading file");
   } else {
      LogTo(_logger.Get(), Logger::kWarning, "[JrnlFilePersistenceProvider] %1",
            ASPrint("Error while %1 file. %2", "reading from", ErrorText(result)));
   }
   return false;
}

// Reads backwards until a piece holds something other than zero. The answer is kept by file size
// alone, so RewindToStart and FindEnd drop it in case the content has changed.
int64_t JrnlFilePersistenceProvider::FindZeros(OpenFile& file, int64_t size) {
   char buffer[4096];
   bool eof = false;
   if (size == _zerosOf) {
      return _zeros;
   }
   int64_t zeros = size;
   while (zeros > 0) {
      const auto length = std::min<int64_t>(sizeof buffer, zeros);
      if (FileIO_Seek(file.Get(), zeros - length, 0) < 0 ||
          !Read(file, buffer, static_cast<size_t>(length), eof)) {
         return -1;
      }
      const size_t last = std::string_view(buffer, length).find_last_not_of('\0');
      if (last != std::string_view::npos) {
         // With size 10000 the first piece starts at 5904. If its last non-zero byte has index
         // 4000, the zeros begin at 10000 + 4001 - 4096 = 9905.
         zeros += static_cast<int64_t>(last) + 1 - length;
         break;
      }
      zeros -= length;
   }
   _zerosOf = size;
   _zeros = zeros;
   return zeros;
}

// A length that reaches beyond the file is torn, and a record with bytes behind it is whole. Only
// a length of 0, or a record that ends exactly with the file, needs a look at the zeros.
std::optional<bool> JrnlFilePersistenceProvider::IsTorn(OpenFile& file, int64_t start,
                                                        uint32_t length, int64_t size) {
   // Disks take whole blocks; what they had not taken when the power went is zeros.
   constexpr int64_t kBlock = 512;
   // A long field entry of value 0 comes to nine: the NUL behind its name and the eight bytes of
   // the number.
   constexpr int64_t kMostZeros = 9;  // with which a whole record ends
   const int64_t end = start + 4 + length;
   if (length > 0 && end != size) {
      return end > size;
   }
   // FindZeros moves the offset, so it is put back behind the length, where ReadRecord goes on
   // with the payload.
   const int64_t zeros = FindZeros(file, size);
   if (zeros < 0 || FileIO_Seek(file.Get(), start + 4, 0) < 0) {
      return std::nullopt;
   }
   // Counts from the next block border, since zeros in a block that also has data can belong to
   // the record. With size 1500, zeros from 900 on give 1024, and 476 bytes are too many: torn.
   // Zeros from 1490 on give 1536, beyond the file: whole.
   const int64_t missing = (zeros + kBlock - 1) / kBlock * kBlock;
   // A length of 0 is torn when only zeros follow from its start on; with a later non-zero byte it
   // passes as an empty record.
   return length == 0 ? zeros <= start : size - missing > kMostZeros;
}

// Steps on by the lengths: a record of length 10 at 23 leads to 37. Stops before a torn record or
// a tail of fewer than 4 bytes, which cannot hold a length. A file shorter than the marker gives
// -1.
int64_t JrnlFilePersistenceProvider::FindEnd(OpenFile& file) {
   const int64_t size = FileIO_GetSize(file.Get());
   int64_t end = kDataStart;
   _zerosOf = -1;
   while (size - end >= 4) {
      uint32_t length = 0;
      bool eof = false;
      if (FileIO_Seek(file.Get(), end, 0) < 0 || !Read(file, &length, sizeof length, eof)) {
         return -1;
      }
      const std::optional<bool> isTorn = IsTorn(file, end, length, size);
      if (!isTorn) {
         return -1;
      }
      if (*isTorn) {
         break;
      }
      end += 4 + static_cast<int64_t>(length);
   }
   return size < end ? -1 : end;
}

void JrnlFilePersistenceProvider::WriteRecord(const std::string& record) {
   Close();
   OpenFile file;
   Open(file, "write", FILEIO_FLAG_READ | FILEIO_FLAG_WRITE | FILEIO_FLAG_DENY_WRITE,
        FILEIO_ACTION_OPEN);
   const int64_t size = FileIO_GetSize(file.Get());
   // A cut still owed comes first, then the file size if the end is known; otherwise the records
   // have to be searched.
   const int64_t end = _cutTo >= 0 ? _cutTo : _isEndKnown ? size : FindEnd(file);
   if (end < kDataStart) {
      throw JrnlException("Can not seek to the of file: " + _path);
   }
   // An owed cut is repeated even when the size already fits: the truncation may have worked and
   // its sync failed.
   if ((_cutTo >= 0 || end != size) && !CutBack(file, end)) {
      throw JrnlException("Failed to write to " + _path + ": " + Err_LastErrorString());
   }
   _isEndKnown = true;
   if (FileIO_Seek(file.Get(), end, 0) != end) {
      throw JrnlException("Can not seek to the of file: " + _path);
   }
   std::string fault;
   if (!Write(file, record, fault)) {
      // Some or all of the record may be in the file, and one reported as failed must not be read
      // later.
      CutBack(file, end);
      throw JrnlException("Failed to write to " + _path + ": " + fault);
   }
}

bool JrnlFilePersistenceProvider::CutBack(OpenFile& file, int64_t end) {
   const bool isCut = FileIO_Truncate(file.Get(), end) && FileIO_Sync(file.Get()) == FILEIO_SUCCESS;
   _cutTo = isCut ? -1 : end;
   return isCut;
}

bool JrnlFilePersistenceProvider::ReadRecord(std::string& payload, bool& eof) {
   uint32_t length = 0;
   if (!Read(_reader, &length, sizeof length, eof)) {
      return false;
   }
   // Asked before the resize, so a damaged length that reaches beyond the file ends the reading
   // instead of claiming that much memory.
   const std::optional<bool> isTorn =
         IsTorn(_reader, _position, length, FileIO_GetSize(_reader.Get()));
   if (!isTorn || *isTorn) {
      // A torn record counts as the regular end of the journal; if that could not be told, eof is
      // false and means an error.
      eof = isTorn.has_value();
      return false;
   }
   payload.resize(length);
   constexpr size_t kPiece = size_t{1} << 30;
   for (size_t done = 0; done < length; done += kPiece) {
      if (!Read(_reader, payload.data() + done, std::min(kPiece, length - done), eof)) {
         return false;
      }
   }
   _position += 4 + static_cast<int64_t>(length);
   return true;
}

void JrnlFilePersistenceProvider::RewindToStart() {
   if (!_reader.IsOpen()) {
      Open(_reader, "read", FILEIO_FLAG_READ, FILEIO_ACTION_OPEN);
   }
   _position = kDataStart;
   _zerosOf = -1;
   if (FileIO_Seek(_reader.Get(), kDataStart, 0) != kDataStart) {
      LogTo(_logger.Get(), Logger::kInfo, "Failed to rewind file %1: %2.", _path,
            Err_LastErrorString());
      Close();
      throw JrnlIOException("Failed to rewind file: " + _path);
   }
}

// Appends to payloads without emptying it. False means that a read failed; the records before that
// are still in the list.
bool JrnlFilePersistenceProvider::GetRecords(std::vector<std::string>& payloads) {
   RewindToStart();
   bool eof = false;
   for (std::string payload; ReadRecord(payload, eof); payload.clear()) {
      payloads.push_back(std::move(payload));
   }
   Close();
   return eof;
}

void JrnlFilePersistenceProvider::Close() {
   if (_reader.IsOpen()) {
      LogTo(ioLogger, Logger::kVerbose, "Close[%1] %2", "read", _path);
      _reader.Close();
   }
}

// Also false when the file cannot be opened or read, so false does not prove that there is no
// journal.
bool JrnlFilePersistenceProvider::IsJournalFile() {
   OpenFile file;
   try {
      Open(file, "read", FILEIO_FLAG_READ, FILEIO_ACTION_OPEN);
      return HasMagic(file);
   } catch (const JrnlException&) {
      return false;
   }
}

bool JrnlFilePersistenceProvider::DeleteJournal() {
   LogTo(_logger.Get(), Logger::kVerbose, "Deleting Journal %1.", _path);
   // It must not be back after a power failure, or somebody undoes what was finished.
   const bool deleted = File_UnlinkIfPresent(_path.c_str()) == 0 &&
                        Platform::SyncDirectory(std::string(Platform::ParentPath(_path)));
   if (deleted) {
      LogTo(_logger.Get(), Logger::kTrivia, "Journal File %1 deleted", _path);
      Close();
   } else {
      LogTo(_logger.Get(), Logger::kWarning, "Journal File %1 not deleted", _path);
   }
   return deleted;
}

}  // namespace Tarvex::Service
