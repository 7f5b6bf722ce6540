#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/config.h"

// Makes configurations. None is loaded yet: call Load for the stored text. A file that does not
// exist is an empty configuration; only a compressed one must be there, or Load throws
// SystemException.
namespace Tarvex::Service {

enum XmlConfigFlags : uint32_t {
   kXmlConfigCompact = 1,     // writes no line breaks and indentation
   kXmlConfigCompressed = 2,  // keeps the file with gzip, as the file name and ".gz"
};

// Lives in memory only.
TARVEX_API void CreateScratchConfig(Ref<Config>& out);

// A root element with an element for each name of a key. Siblings of one name need an attribute
// "id" each, which is their index. A negative buffer size means 32768.
TARVEX_API void CreateXmlFileConfig(const std::string& fileName, int32_t bufferSize, uint32_t flags,
                                    Ref<Config>& out);
// A string must live as long as its configuration; Flush replaces its text. `restricted` is for
// text from outside: no entities, and the limits of the XML parser.
TARVEX_API void CreateXmlStringConfig(std::string& text, Ref<Config>& out, bool restricted);

// A line for each setting: key = "value". Another separator than "/" is for readers that want it:
// Load does not split keys at it.
TARVEX_API void CreateFlatFileConfig(const std::string& fileName, Ref<Config>& out);
TARVEX_API void CreateFlatFileConfig(const std::string& fileName, const std::string& separator,
                                     Ref<Config>& out);
TARVEX_API void CreateFlatFileConfig(const std::string& fileName, int32_t bufferSize,
                                     Ref<Config>& out);
TARVEX_API void CreateFlatStringConfig(std::string& text, Ref<Config>& out);

// Lines of key=value with backslash escapes. Cannot be saved.
TARVEX_API void CreatePropertiesFileConfig(const std::string& fileName, Ref<Config>& out);
TARVEX_API void CreatePropertiesFileConfig(const std::string& fileName, int32_t bufferSize,
                                           Ref<Config>& out);

}  // namespace Tarvex::Service
