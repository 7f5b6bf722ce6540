#pragma once

#include <cstddef>
#include <deque>
#include <memory>

#include "tarvex/core/reader_writer.h"
#include "tarvex/soap/parse_memory.h"
#include "tarvex/xml/parser.h"

namespace Tarvex::Soap {

// The text of an envelope. All of it is read before the parser gets the first piece, so that a slow
// client holds no half of a document.
class EnvelopeText : public ObjectImpl, public virtual Reader {
public:
   // The client may be null, see ParseShare.
   EnvelopeText(Reader* source, ParseMemory* memory, System::Stream* client)
         : _source(source), _share(memory, client) {}

   // Reads to the end, or as much as is kept of one text; the rest is read while it is parsed.
   void ReadAhead();
   // Who builds the document from it, and takes memory for that.
   void SetHandler(Xml::XMLHandler* handler) { _handler = handler; }
   // The most that text and document have taken together.
   int64_t GetLargestSize() const { return _largest; }

   int32_t Read(char* buffer, int32_t length) override;
   void Close() override { _source->Close(); }

private:
   struct Piece {
      std::unique_ptr<char[]> data;
      size_t capacity = 0;
      size_t length = 0;
   };

   void UpdateShare();

   Reader* const _source;
   Xml::XMLHandler* _handler = nullptr;
   std::deque<Piece> _pieces;  // those that the parser has not used up
   size_t _taken = 0;          // of the first
   size_t _length = 0;         // of the text, as far as it has been read ahead
   bool _isAtEnd = false;
   int64_t _largest = 0;
   ParseShare _share;
};

}  // namespace Tarvex::Soap
