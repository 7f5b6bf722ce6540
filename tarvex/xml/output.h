#pragma once

#include <array>
#include <string_view>
#include <utility>

#include "tarvex/core/reader_writer.h"

namespace Tarvex::Xml {

// Joins the many short pieces of a document, so that the writer gets few of some length. What has
// been put is with the writer after Flush.
class Output {
public:
   explicit Output(Writer* writer) : _writer(writer) {}
   Output(const Output&) = delete;
   Output& operator=(const Output&) = delete;

   void Put(std::string_view text) {
      if (text.size() > _buffer.size() - _size) {
         Flush();
         if (text.size() > _buffer.size()) {
            Write(text);
            return;
         }
      }
      text.copy(_buffer.data() + _size, text.size());
      _size += text.size();
   }

   void Flush() {
      if (_size > 0) {
         Write({_buffer.data(), std::exchange(_size, 0)});
      }
   }

private:
   void Write(std::string_view text) {
      _writer->Write(text.data(), static_cast<int32_t>(text.size()));
   }

   Writer* const _writer;
   size_t _size = 0;
   std::array<char, 2048> _buffer;
};

}  // namespace Tarvex::Xml
