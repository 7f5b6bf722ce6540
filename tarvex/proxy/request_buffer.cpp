#include "tarvex/proxy/request_buffer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "tarvex/http/message/exceptions.h"

namespace Tarvex::Http {

RequestBuffer::RequestBuffer(const Settings& settings)
      : _settings(settings),
        _capacity(settings.frontReserve + settings.initialSize),
        _start(settings.frontReserve),
        _end(settings.frontReserve) {
   _memory = std::make_unique_for_overwrite<char[]>(_capacity);
}

std::span<char> RequestBuffer::GetReadSpace(bool mayGrow) {
   const bool isEmpty = _start == _end;
   if (!_isWriting && _start > _settings.frontReserve && (isEmpty || _end == _capacity)) {
      MoveToFront();
   }
   if (isEmpty && _isReadFull) {
      _isReadFull = false;
      Grow();  // long bodies move faster in large pieces
   } else if (isEmpty && !_isHeadComplete && GetSize() > _settings.initialSize) {
      Resize(_settings.initialSize);  // the client may be silent for hours
   } else if (_end == _capacity && mayGrow) {
      Grow();
   }
   return {_memory.get() + _end, _capacity - _end};
}

void RequestBuffer::EndRead(size_t count) {
   _end += count;
   _isReadFull = _end == _capacity;
}

void RequestBuffer::MoveToFront() {
   memmove(_memory.get() + _settings.frontReserve, _memory.get() + _start, _end - _start);
   _end -= _start - _settings.frontReserve;
   _start = _settings.frontReserve;
}

void RequestBuffer::Grow() {
   const size_t grown =
         std::min(_settings.maxSize,
                  static_cast<size_t>(static_cast<double>(GetSize()) * _settings.growRatio));
   if (grown > GetSize()) {
      Resize(grown);
   }
}

void RequestBuffer::Resize(size_t size) {
   const size_t capacity = _settings.frontReserve + size;
   auto memory = std::make_unique_for_overwrite<char[]>(capacity);
   // The run stays behind, in the memory from which it is being written.
   const size_t from = _start + std::exchange(_runLength, 0);
   const size_t start = std::min(from, _settings.frontReserve);
   memcpy(memory.get() + start, _memory.get() + from, _end - from);
   _memory.swap(memory);
   if (_isWriting && !_written) {
      _written = std::move(memory);
   }
   _capacity = capacity;
   _end = start + (_end - from);
   _start = start;
}

RequestBuffer::HeadState RequestBuffer::ScanHead() {
   if (_isHeadComplete) {
      return HeadState::kComplete;
   }
   if (!_scanner) {
      _scanner.emplace(HeadScanner::Kind::kRequest, _settings.maxSize);
      _scanned = 0;
   }
   try {
      const std::string_view next = GetData().substr(_scanned);
      _scanned += _scanner->Feed(next.data(), next.size());
   } catch (const MalformedHeaderException&) {
      return HeadState::kMalformed;
   }
   if (_scanner->IsComplete()) {
      _start += _scanner->GetLeadingLength();
      _headLength = _scanned - _scanner->GetLeadingLength();
      _isHeadComplete = true;
      return HeadState::kComplete;
   }
   if (_scanned == _scanner->GetLeadingLength()) {
      _start += _scanned;
      _scanner.reset();
      return HeadState::kIncomplete;
   }
   return _scanner->IsTooLong() ? HeadState::kTooLong : HeadState::kIncomplete;
}

void RequestBuffer::Drop() {
   _end = _start;
   _headLength = 0;
}

bool RequestBuffer::ReplaceHead(std::string_view head) {
   const size_t headEnd = _start + _headLength;
   if (head.size() > headEnd) {
      return false;
   }
   _start = headEnd - head.size();
   memcpy(_memory.get() + _start, head.data(), head.size());
   _headLength = head.size();
   return true;
}

std::string_view RequestBuffer::BeginWrite(BodyFollower& body) {
   const std::string_view data = GetData();
   const size_t run = _headLength + body.Follow(data.substr(_headLength));
   if (run == 0 || body.IsBroken()) {
      return {};
   }
   _headLength = 0;
   _runLength = run;
   _isWriting = true;
   _isLastRun = body.IsComplete();
   return data.substr(0, run);
}

void RequestBuffer::EndWrite() {
   _start += std::exchange(_runLength, 0);
   _written.reset();
   _isWriting = false;
   if (_isLastRun) {
      _scanner.reset();
      _isHeadComplete = false;
   }
}

}  // namespace Tarvex::Http
