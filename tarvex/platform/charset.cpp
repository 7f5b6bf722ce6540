#include "tarvex/platform/charset.h"

#include <iconv.h>

#include <cerrno>
#include <cstdlib>

namespace Tarvex::Platform {
namespace {

const iconv_t kNone = reinterpret_cast<iconv_t>(-1);

class Converter {
public:
   // An empty name would mean the character set of the C library's locale.
   Converter(const char* to, const char* from)
         : _handle(*to != '\0' && *from != '\0' ? iconv_open(to, from) : kNone) {}
   ~Converter() {
      if (IsOpen()) {
         iconv_close(_handle);
      }
   }
   Converter(const Converter&) = delete;
   Converter& operator=(const Converter&) = delete;

   bool IsOpen() const { return _handle != kNone; }

   bool Convert(std::string_view in, std::string& out) {
      char* next = const_cast<char*>(in.data());
      size_t left = in.size();
      // A final call without input writes what a stateful encoding still owes.
      return Step(&next, &left, out) && Step(nullptr, nullptr, out);
   }

private:
   bool Step(char** next, size_t* left, std::string& out) {
      char buffer[4096];
      for (;;) {
         char* end = buffer;
         size_t room = sizeof buffer;
         const size_t replaced = iconv(_handle, next, left, &end, &room);
         const int error = errno;
         out.append(buffer, end);
         if (replaced == 0) {
            return true;
         }
         if (replaced != static_cast<size_t>(-1) || error != E2BIG) {
            return false;
         }
      }
   }

   iconv_t _handle;
};

}  // namespace

std::string CurrentCharset() {
   for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
      const char* value = getenv(name);
      if (value != nullptr && *value != '\0') {
         const std::string_view locale = value;
         const size_t dot = locale.find('.');
         if (dot == std::string_view::npos) {
            break;
         }
         return std::string(locale.substr(dot + 1, locale.find('@', dot) - dot - 1));
      }
   }
   return "UTF-8";
}

bool IsCharsetKnown(const std::string& charset) {
   return Converter("UTF-16LE", charset.c_str()).IsOpen();
}

bool DecodeCharset(const std::string& charset, std::string_view bytes, std::u16string& out) {
   Converter converter("UTF-16LE", charset.c_str());
   std::string units;
   if (!converter.IsOpen() || !converter.Convert(bytes, units)) {
      return false;
   }
   const size_t size = out.size();
   out.resize(size + units.size() / 2);
   units.copy(reinterpret_cast<char*>(out.data() + size), units.size());
   return true;
}

bool EncodeCharset(const std::string& charset, std::u16string_view text, std::string& out) {
   Converter converter(charset.c_str(), "UTF-16LE");
   std::string bytes;
   if (!converter.IsOpen() ||
       !converter.Convert({reinterpret_cast<const char*>(text.data()), text.size() * 2}, bytes)) {
      return false;
   }
   out += bytes;
   return true;
}

}  // namespace Tarvex::Platform
