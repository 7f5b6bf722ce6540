/*
 * Puts a configuration together from two parts: a backend that knows where the text is, a file or
 * a string, and a class that knows the format. The factory functions choose the pair and pass the
 * options on. The scratch configuration has no backend and keeps its trees in memory.
 */
#include "tarvex/config/config_factory.h"

#include "tarvex/config/flat_config.h"
#include "tarvex/config/xml_config.h"
#include "tarvex/core/exception.h"

namespace Tarvex::Service {

namespace {

class ScratchConfigImpl : public ConfigBase {
public:
   // There is nothing to load from or save to, so both calls throw; IsScratch lets a caller ask
   // first.
   void Load() override { throw NotSupportedException(); }
   bool Flush() override { throw NotSupportedException(); }
   bool IsScratch() override { return true; }
};

Ref<ConfigBackend> FileBackend(const std::string& fileName, int32_t bufferSize = -1,
                               uint32_t flags = 0) {
   return Ref<ConfigBackend>(new FileConfigBackend(fileName, bufferSize, flags));
}

// Hands over the address of the caller's string, not a copy, which is why the string must outlive
// the configuration.
Ref<ConfigBackend> StringBackend(std::string& text) {
   return Ref<ConfigBackend>(new StringConfigBackend(&text));
}

}  // namespace

void CreateScratchConfig(Ref<Config>& out) {
   out = new ScratchConfigImpl;
}

void CreateXmlFileConfig(const std::string& fileName, int32_t bufferSize, uint32_t flags,
                         Ref<Config>& out) {
   // The flag for compact text is turned round: flags 2 give true and so line breaks, flags 3 give
   // false. Compression is left to the backend, which gets all the flags. The text of a file is
   // not read as restricted.
   out = new XmlConfigImpl(FileBackend(fileName, bufferSize, flags).Get(),
                           !(flags & kXmlConfigCompact), false);
}

void CreateXmlStringConfig(std::string& text, Ref<Config>& out, bool restricted) {
   out = new XmlConfigImpl(StringBackend(text).Get(), true, restricted);
}

void CreateFlatFileConfig(const std::string& fileName, Ref<Config>& out) {
   out = new FlatConfigImpl(FileBackend(fileName).Get());
}

void CreateFlatFileConfig(const std::string& fileName, const std::string& separator,
                          Ref<Config>& out) {
   out = new FlatConfigImpl(FileBackend(fileName).Get(), separator);
}

void CreateFlatFileConfig(const std::string& fileName, int32_t bufferSize, Ref<Config>& out) {
   out = new FlatConfigImpl(FileBackend(fileName, bufferSize).Get());
}

void CreateFlatStringConfig(std::string& text, Ref<Config>& out) {
   out = new FlatConfigImpl(StringBackend(text).Get());
}

void CreatePropertiesFileConfig(const std::string& fileName, Ref<Config>& out) {
   out = new PropertiesConfigImpl(FileBackend(fileName).Get());
}

void CreatePropertiesFileConfig(const std::string& fileName, int32_t bufferSize, Ref<Config>& out) {
   out = new PropertiesConfigImpl(FileBackend(fileName, bufferSize).Get());
}

}  // namespace Tarvex::Service
