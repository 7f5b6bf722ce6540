#include "tarvex/http/server/response_framing.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

template <typename Number>
void AppendNumber(std::string& out, Number number, int base = 10) {
   char digits[24];
   char* const end = std::to_chars(digits, std::end(digits), number, base).ptr;
   std::transform(digits, end, digits, Ascii_ToUpper);
   out.append(digits, end);
}

}  // namespace

void ResponseFraming::Reset() {
   _announced = -1;
   _taken = 0;
   _held.clear();
   _block.clear();
}

int64_t ResponseFraming::Take(const char* data, int64_t length) {
   if (_announced >= 0) {
      length = std::min(length, _announced - _taken);  // more would be read as the next response
   }
   if (IsHeld()) {
      Hold(data, length);
   } else if (!_isDropped) {
      // One that was held until its length came can be longer.
      const size_t room = _held.empty() ? _blockSize - std::min(_block.size(), _blockSize) : 0;
      length = std::min(length, static_cast<int64_t>(room));
      _block.append(data, static_cast<size_t>(length));
   }
   _taken += length;
   return length;
}

void ResponseFraming::Hold(const char* data, int64_t length) {
   constexpr size_t kPiece = 262'144;
   std::string_view rest(data, static_cast<size_t>(std::max<int64_t>(length, 0)));
   while (!rest.empty()) {
      if (_block.size() >= kPiece) {
         _held.push_back(std::exchange(_block, std::string()));
      }
      const size_t count = std::min(rest.size(), kPiece - _block.size());
      _block.append(rest.substr(0, count));
      rest.remove_prefix(count);
   }
}

int64_t ResponseFraming::GetDirectLength(int64_t length) const {
   if (_kind != Kind::kPlain || _isDropped || !_held.empty() || !_block.empty()) {
      return 0;
   }
   return _announced >= 0 ? std::min(length, _announced - _taken) : length;
}

void ResponseFraming::Decide(Header& fields, bool canGoOn) {
   constexpr char kConnection[] = "Connection";
   const bool isLong = !_isOver && !_isDropped;
   const bool isChunked = isLong && _client.UnderstandsChunking && _announced < 0;
   _kind = isChunked ? Kind::kChunked : Kind::kPlain;
   // What was announced stays announced: only so can the client tell that the rest is missing.
   const bool isCutShort = _isOver && !_isDropped && _taken < _announced;
   canGoOn = canGoOn && _client.CanKeepAlive && !isCutShort;
   std::string given;
   if (const bool isPlain = isLong && !isChunked;
       isPlain || !canGoOn || !fields.GetField(kConnection, given)) {
      canGoOn = canGoOn && (!isPlain || _announced >= 0);
      fields.SetField(kConnection, canGoOn ? "Keep-Alive" : "close");
   }
   if (isChunked) {
      fields.SetField("Transfer-Encoding", "chunked");
   }
   _canGoOn = fields.IsConnectionKeepAlive();
}

void ResponseFraming::BuildHead(const ResponseCode::Info& status, std::string_view date,
                                Header& fields, bool canGoOn) {
   const bool allowsBody = ResponseCode::AllowsBody(status.code);
   if (!allowsBody) {
      _isDropped = true;
      _held.clear();
      _block.clear();
   }
   Decide(fields, canGoOn);
   if (_isOver && allowsBody && _announced < 0) {
      _announced = _taken;
   }
   const bool hasLength =
         _announced >= 0 && (allowsBody || status.code == ResponseCode::NotModified.code);

   constexpr size_t kUsualHead = 512;
   _wire.reserve(kUsualHead + std::min(_block.size(), _blockSize));
   _wire = "HTTP/1.1 ";
   AppendNumber(_wire, status.code);
   _wire += ' ';
   _wire += status.reason;
   _wire += "\r\n";
   _wire += date;
   for (const Ref<Cookie>& cookie : fields.GetCookies()) {
      _wire += "Set-Cookie: " + cookie->ToString() + "\r\n";
   }
   fields.AppendFields(_wire);
   if (hasLength) {
      _wire += "Content-Length: ";
      AppendNumber(_wire, _announced);
      _wire += "\r\n";
   }
   _wire += "\r\n";
   _isHeadNext = true;
}

std::string_view ResponseFraming::Next() {
   const bool withHead = std::exchange(_isHeadNext, false);
   if (withHead && (!_held.empty() || _block.size() > _blockSize)) {
      return _wire;  // the long body follows by itself
   }
   if (!_held.empty()) {
      _wire = std::move(_held.front());
      _held.pop_front();
      return _wire;
   }
   if (!withHead) {
      _wire.clear();
      if (_kind == Kind::kPlain) {
         std::swap(_wire, _block);
         return _wire;
      }
   }
   const bool isChunk = _kind == Kind::kChunked && !_block.empty();
   if (isChunk) {
      AppendNumber(_wire, _block.size(), 16);
      _wire += "\r\n";
   }
   _wire += _block;
   _wire += isChunk ? "\r\n" : "";
   _block.clear();
   if (_kind == Kind::kChunked && _isOver) {
      _wire += "0\r\n\r\n";
      _kind = Kind::kPlain;  // and empty
   }
   return _wire;
}

}  // namespace Tarvex::Http
