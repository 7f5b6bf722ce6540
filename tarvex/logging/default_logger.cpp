#include "tarvex/core/logger.h"
#include "tarvex/logging/log_writer.h"

namespace Tarvex::Service {

namespace {

constexpr int32_t kEarlySize = 64 * 1024;

// Keeps what is logged before the process has real writers, which get its text form.
class EarlyWriter : public ObjectImpl, public virtual Writer {
public:
   EarlyWriter() { CreateRingStringWriter(kEarlySize, _ring); }

   // Whole lines: the oldest of a full ring may have lost its beginning.
   std::string ToString() const override {
      std::string text = _ring->ToString();
      if (_written > kEarlySize) {
         text.erase(0, text.find('\n') + 1);
      }
      return text;
   }

   void Write(const char* data, int32_t length) override {
      if (length <= kEarlySize) {
         Put(data, length);
         return;
      }
      // Of a record that is longer than the ring the beginning is worth most.
      Put(data, kEarlySize / 2);
      Put("\r\n", 2);
   }

   void Close() override { _ring->Close(); }

private:
   void Put(const char* data, int32_t length) {
      _ring->Write(data, length);
      _written += length;
   }

   Ref<RingBufferWriter> _ring;
   int64_t _written = 0;
};

Logger* MakeDefaultLogger() {
   const Ref<Logger> logger = CreateLogger(
         {{"EarlyInit", CreateLogWriter(new EarlyWriter, Logger::kTrivia)}}, "Default");
   logger->IncRef();  // for the life of the process
   logger->SetLevel(Logger::kInfo);
   return Logger::sDefaultLogger = logger.Get();
}

}  // namespace

Logger* GetDefaultLoggerSafe() {
   if (Logger::sDefaultLogger) [[likely]] {
      return Logger::sDefaultLogger;
   }
   static Logger* const made = MakeDefaultLogger();
   return made;
}

namespace {

// The library is still loading, so there is one thread.
[[maybe_unused]] Logger* const madeAtLoad = GetDefaultLoggerSafe();

}  // namespace

}  // namespace Tarvex::Service
