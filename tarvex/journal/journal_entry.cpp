/*
 * Turns journal entries into the bytes of a payload and back. Writing and reading keep the same
 * order: the timestamp first, then the fields of the entry. On the way back one JournalPayload
 * passes from the base constructor to the derived one, and each Take shortens it from the front.
 * Numbers are copied as they lie in memory, so a payload is bound to the byte order of the machine
 * that wrote it.
 */
#include "tarvex/journal/journal_entry.h"

#include <cstring>
#include <ctime>

namespace Tarvex::Service {

namespace {

template <typename T>
uint64_t Put(Writer* writer, T value) {
   writer->Write(reinterpret_cast<const char*>(&value), sizeof value);
   return sizeof value;
}

// Writes a count that includes the NUL, then the text with it: "abc" gives the count 4, three
// letters and a NUL, 8 bytes in all, which is length + 5.
uint64_t PutString(Writer* writer, const std::string& text) {
   constexpr size_t kLongestText = size_t{1} << 29;  // a record stays below 2 GB
   // Who reads it takes no more, and a record that ends in many zeros would pass for torn.
   const size_t length = strlen(text.c_str());
   // Two texts at the limit, a name and its value, come to about 1 GiB. A longer one throws when
   // earlier fields are already in the writer.
   if (length > kLongestText) {
      throw JrnlException("Serializing Invalid Journal Entry");
   }
   Put(writer, static_cast<uint32_t>(length + 1));
   writer->Write(text.c_str(), static_cast<int32_t>(length + 1));
   return length + 5;
}

void Require(bool isValid) {
   if (!isValid) {
      throw JrnlException("Serializing Invalid Journal Entry");
   }
}

// PutString would cut a path at its NUL without notice, and TakePath refuses an empty one.
void RequirePath(const std::string& path) {
   Require(!path.empty() && path.find('\0') == path.npos);
}

}  // namespace

void JournalPayload::TakeBytes(void* out, size_t size) {
   if (size > _rest.size()) {
      throw JrnlException("Buffer is too small for deserialization");
   }
   memcpy(out, _rest.data(), size);
   _rest.remove_prefix(size);
}

// The view includes the closing NUL and points into the payload's bytes, so it must not outlive
// them. A count of 0 passes as an empty view.
std::string_view JournalPayload::TakeCounted() {
   const auto count = Take<uint32_t>();
   if (count > _rest.size()) {
      throw JrnlException("Buffer is too small for string deserialization");
   }
   const std::string_view counted = _rest.substr(0, count);
   if (!counted.empty() && counted.back() != '\0') {
      throw JrnlException("Record is corrupt -- journal might be corrupt");
   }
   _rest.remove_prefix(count);
   return counted;
}

std::string JournalPayload::TakeString() {
   const std::string_view counted = TakeCounted();
   return std::string(counted.substr(0, counted.find('\0')));
}

std::string JournalPayload::TakePath() {
   const std::string_view counted = TakeCounted();
   // The first NUL must be the last byte: "a/b" with its NUL has size 4 and finds it at 3. Below 2
   // there is no room for a letter and the NUL.
   if (counted.size() < 2 || counted.find('\0') != counted.size() - 1) {
      throw JrnlException("Record is corrupt -- journal might be corrupt");
   }
   return std::string(counted.substr(0, counted.size() - 1));
}

BaseJrnlEntry::BaseJrnlEntry(Logger* logger) : _timestamp(time(nullptr)), _logger(logger) {}

BaseJrnlEntry::BaseJrnlEntry(Logger* logger, JournalPayload& payload)
      : _timestamp(payload.Take<int64_t>()), _logger(logger) {}

uint64_t BaseJrnlEntry::BaseSerialize(Writer* writer) const {
   return Put(writer, _timestamp);
}

void JrnlBeginEntry::PrintEntry() {
   LogTo(GetLogger(), Logger::kInfo, "\t\tPrinting JrnlBeginEntry");
}

// Takes exactly 9 bytes: 8 for the timestamp, 1 for the status. The conditional yields payload
// itself, no copy, so _status reads the ninth byte after the base has taken eight.
JrnlEndEntry::JrnlEndEntry(Logger* logger, JournalPayload payload)
      : BaseJrnlEntry(logger, payload.GetSize() == 9
                                    ? payload
                                    : throw JrnlException("Buffer is too small to have a full "
                                                          "record. Journal might be corrupt")),
        _status(payload.Take<uint8_t>() != 0) {}

uint64_t JrnlEndEntry::Serialize(Writer* writer) {
   return BaseSerialize(writer) + Put<uint8_t>(writer, _status);
}

void JrnlEndEntry::PrintEntry() {
   LogTo(GetLogger(), Logger::kInfo, "\t\tPrinting JrnlEndEntry: success: %1", _status);
}

// Needs at least 8 bytes of timestamp and 4 of position; more are tolerated.
JrnlUndoFormerEntry::JrnlUndoFormerEntry(Logger* logger, JournalPayload payload)
      : BaseJrnlEntry(logger,
                      payload.GetSize() >= 12
                            ? payload
                            : throw JrnlException("Buffer is too small to have a valid entry")),
        _position(payload.Take<int32_t>()) {}

uint64_t JrnlUndoFormerEntry::Serialize(Writer* writer) {
   return BaseSerialize(writer) + Put(writer, _position);
}

void JrnlUndoFormerEntry::PrintEntry() {
   LogTo(GetLogger(), Logger::kInfo, "\t\tPrinting JrnlUndoFormerEntry: %1", _position);
}

JrnlDirEntry::JrnlDirEntry(Logger* logger, JournalPayload payload)
      : BaseJrnlEntry(logger, payload) {
   _isCreate = payload.Take<uint8_t>() != 0;
   _path = payload.TakePath();
}

uint64_t JrnlDirEntry::Serialize(Writer* writer) {
   // Checked before anything is written. The path "/a" then gives 8 + 1 + 7 = 16 bytes.
   RequirePath(_path);
   const uint64_t size = BaseSerialize(writer) + Put<uint8_t>(writer, _isCreate);
   return size + PutString(writer, _path);
}

void JrnlDirEntry::PrintEntry() {
   LogTo(GetLogger(), Logger::kInfo, "\t\tPrinting JrnlDirEntry: dirpath: %1, isCreate: %2", _path,
         _isCreate);
}

JrnlFileEntry::JrnlFileEntry(Logger* logger, JournalPayload payload)
      : BaseJrnlEntry(logger, payload) {
   _isCreate = payload.Take<uint8_t>() != 0;
   _type = static_cast<JrnlFileType>(payload.Take<uint32_t>());
   _path = payload.TakePath();
}

uint64_t JrnlFileEntry::Serialize(Writer* writer) {
   RequirePath(_path);
   uint64_t size = BaseSerialize(writer) + Put<uint8_t>(writer, _isCreate);
   size += Put(writer, static_cast<uint32_t>(_type));
   return size + PutString(writer, _path);
}

// The decoder casts whatever number the record holds, so an unknown type is found here.
bool JrnlFileEntry::CheckIntegrity() {
   return (_type == JrnlFileType::kRegularFile || _type == JrnlFileType::kDiskFile) &&
          !_path.empty();
}

void JrnlFileEntry::PrintEntry() {
   LogTo(GetLogger(), Logger::kInfo,
         "\t\tPrinting JrnlFileEntry: filetype: %1, filepath: %2, isCreate: %3",
         static_cast<uint32_t>(_type), _path, _isCreate);
}

// The name goes ahead of the value because the base constructor reads it before the derived one
// takes the value.
uint64_t BaseJrnlFieldEntry::Serialize(Writer* writer) {
   Require(!_name.empty());
   const uint64_t size = BaseSerialize(writer) + PutString(writer, _name);
   return size + SerializeValue(writer);
}

void BaseJrnlFieldEntry::PrintEntry() {
   LogTo(GetLogger(), Logger::kInfo, "\t\tPrinting JrnlFieldEntry: fieldname: %1, value: %2", _name,
         FormatValue());
}

uint64_t JrnlIntFieldEntry::SerializeValue(Writer* writer) const {
   return Put(writer, _value);
}

std::string JrnlIntFieldEntry::FormatValue() const {
   // Shown as signed: 4294967295 is logged as -1.
   return std::to_string(static_cast<int32_t>(_value));
}

uint64_t JrnlLongFieldEntry::SerializeValue(Writer* writer) const {
   return Put(writer, _value);
}

std::string JrnlLongFieldEntry::FormatValue() const {
   return std::to_string(_value);
}

uint64_t JrnlStringFieldEntry::SerializeValue(Writer* writer) const {
   return PutString(writer, _value);
}

// Gives the same bytes under the same op code as JrnlStringFieldEntry, so it can be read back as
// one.
uint64_t JrnlStringRefFieldEntry::SerializeValue(Writer* writer) const {
   return PutString(writer, *_value);
}

}  // namespace Tarvex::Service
