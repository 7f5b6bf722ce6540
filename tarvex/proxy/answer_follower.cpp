#include "tarvex/proxy/answer_follower.h"

#include <algorithm>

#include "tarvex/http/message/exceptions.h"
#include "tarvex/http/message/field_reader.h"
#include "tarvex/http/message/response_code.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

constexpr size_t kMaxHead = 65536;

// 0 when the line is no status line.
int ReadStatusCode(std::string_view line) {
   constexpr size_t kCodeAt = 9;
   const std::string_view code = line.substr(std::min(line.size(), kCodeAt), 3);
   if (!line.starts_with("HTTP/1.") || code.size() < 3 || line[kCodeAt - 1] != ' ' ||
       (line.size() > kCodeAt + 3 && line[kCodeAt + 3] != ' ')) {
      return 0;
   }
   const std::optional<int64_t> parsed = ParseLength(code);
   return parsed && *parsed >= 100 ? static_cast<int>(*parsed) : 0;
}

// For a parser that knows one end of a line.
std::string WithCarriageReturns(std::string_view head) {
   std::string text;
   text.reserve(head.size() + 16);
   for (const char c : head) {
      if (c == '\n' && !text.ends_with('\r')) {
         text += '\r';
      }
      text += c;
   }
   return text;
}

// How the fields frame the body; nothing when that makes no sense. Changes the text.
std::optional<BodyFraming> ReadFraming(char* text, size_t length) {
   using Kind = BodyFraming::Kind;
   std::optional<int64_t> contentLength;
   std::optional<Kind> coding;
   ResponseFieldReader reader(text, length);
   for (FieldLine field; reader.Next(field);) {
      if (Ascii_EqualIgnoringCase(field.name, "Content-Length")) {
         const std::optional<int64_t> parsed = ParseLength(field.value);
         if (!parsed || (contentLength && *contentLength != *parsed)) {
            return std::nullopt;
         }
         contentLength = parsed;
      } else if (Ascii_EqualIgnoringCase(field.name, "Transfer-Encoding") &&
                 !Ascii_EqualIgnoringCase(field.value, "identity")) {
         // The last coding is the one that frames.
         const std::string_view last = field.value.substr(field.value.find_last_of(", \t") + 1);
         coding = Ascii_EqualIgnoringCase(last, "chunked") ? Kind::kChunked : Kind::kUntilClose;
      }
   }
   if (coding) {
      return BodyFraming{*coding, 0};
   }
   return contentLength ? BodyFraming{Kind::kLength, *contentLength}
                        : BodyFraming{Kind::kUntilClose, 0};
}

}  // namespace

size_t AnswerFollower::Follow(std::string_view received) {
   size_t taken = 0;
   while (taken < received.size() && !_requests.empty()) {
      if (EndsWithConnection() || _state == State::kUpgraded) {
         return received.size();
      }
      const std::string_view rest = received.substr(taken);
      if (_state == State::kHead) {
         taken += FollowHead(rest);
         continue;
      }
      taken += _body.Follow(rest);
      if (_body.IsBroken()) {
         _state = State::kLost;
      } else if (_body.IsComplete()) {
         _state = EndAnswer();
      }
   }
   return taken;
}

size_t AnswerFollower::FollowHead(std::string_view received) {
   if (!_scanner) {
      _scanner.emplace(HeadScanner::Kind::kOddResponse, kMaxHead);
   }
   size_t taken = 0;
   try {
      taken = _scanner->Feed(received.data(), received.size());
      _head.append(received.substr(0, taken));
      if (_scanner->IsComplete()) {
         _state = ReadHead();
      } else if (_scanner->IsTooLong()) {
         _state = State::kLost;
      }
   } catch (const MalformedHeaderException&) {
      _state = State::kLost;
   }
   if (_state != State::kHead || _scanner->IsComplete()) {
      _head.clear();
      _scanner.reset();
   }
   return taken;
}

AnswerFollower::State AnswerFollower::ReadHead() {
   std::string head = WithCarriageReturns(_head);
   const size_t lineEnd = head.find("\r\n");
   const int code = ReadStatusCode(std::string_view(head).substr(0, lineEnd));
   if (code == 0) {
      return State::kLost;
   }
   if (code == ResponseCode::SwitchingProtocols.code) {
      return _requests.front() == Request::kWebSocket ? State::kUpgraded : State::kLost;
   }
   if (code < 200) {
      return State::kHead;
   }
   std::optional<BodyFraming> framing = BodyFraming{BodyFraming::Kind::kNone, 0};
   if (_requests.front() != Request::kHead && ResponseCode::AllowsBody(code)) {
      framing = ReadFraming(head.data() + lineEnd + 2, head.size() - lineEnd - 2);
   }
   if (!framing) {
      return State::kLost;
   }
   if (framing->kind == BodyFraming::Kind::kUntilClose) {
      return State::kUntilClose;
   }
   _body.Start(*framing);
   return _body.IsComplete() ? EndAnswer() : State::kBody;
}

AnswerFollower::State AnswerFollower::EndAnswer() {
   _requests.pop_front();
   return State::kHead;
}

}  // namespace Tarvex::Http
