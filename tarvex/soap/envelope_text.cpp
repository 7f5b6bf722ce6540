/*
 * Gathers the text of an envelope in pieces of memory, hands them to the parser, and goes on with
 * the source itself once they are used up. ReadAhead is meant to run before the first Read. Both
 * report the size of text and document to the share, which can make the thread wait or throw
 * TimeoutException.
 */
#include "tarvex/soap/envelope_text.h"

#include <algorithm>
#include <cstring>

#include "tarvex/xml/document_handler.h"

namespace Tarvex::Soap {

namespace {

constexpr size_t kFirstPiece = 16'384;
constexpr size_t kPiece = 262'144;
constexpr size_t kMostAhead = 64 << 20;

}  // namespace

void EnvelopeText::UpdateShare() {
   const int64_t size =
         static_cast<int64_t>(_length) + (_handler ? Xml::GetDocumentSize(_handler) : 0);
   _largest = std::max(_largest, size);
   _share.Update(size, _length <= kPiece);
}

void EnvelopeText::ReadAhead() {
   while (!_isAtEnd && _length < kMostAhead) {
      if (_pieces.empty() || _pieces.back().length == _pieces.back().capacity) {
         const size_t capacity = _pieces.empty() ? kFirstPiece : kPiece;
         // Comes before the new piece is allocated, so that a thread which has to wait does so
         // without it.
         UpdateShare();
         _pieces.push_back({std::make_unique_for_overwrite<char[]>(capacity), capacity});
      }
      Piece& piece = _pieces.back();
      const int32_t count = _source->Read(piece.data.get() + piece.length,
                                          static_cast<int32_t>(piece.capacity - piece.length));
      _isAtEnd = count < 0;
      piece.length += static_cast<size_t>(std::max(count, 0));
      _length += static_cast<size_t>(std::max(count, 0));
   }
}

int32_t EnvelopeText::Read(char* buffer, int32_t length) {
   UpdateShare();
   while (!_pieces.empty()) {
      const Piece& piece = _pieces.front();
      // The last piece can be empty, when the source ended just after a full one; the count is
      // then 0 and the piece is dropped.
      const size_t count = std::min(piece.length - _taken, static_cast<size_t>(length));
      if (count > 0) {
         memcpy(buffer, piece.data.get() + _taken, count);
         _taken += count;
         return static_cast<int32_t>(count);
      }
      _pieces.pop_front();  // still counted, since the parser keeps what it cannot use yet
      _taken = 0;
   }
   if (_isAtEnd) {
      return -1;
   }
   const int32_t count = _source->Read(buffer, length);
   _isAtEnd = count < 0;
   return count;
}

}  // namespace Tarvex::Soap
