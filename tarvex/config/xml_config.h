#pragma once

#include <string>

#include "tarvex/config/stored_config.h"

namespace Tarvex::Service {

// Settings as elements below one root element; an index is the element's attribute "id". Comments
// and other attributes are not kept.
class XmlConfigImpl : public StoredConfig {
public:
   // A restricted configuration takes its text from outside and keeps to the parser's limits.
   XmlConfigImpl(ConfigBackend* backend, bool indented, bool restricted)
         : StoredConfig(backend), _indented(indented), _restricted(restricted) {}

protected:
   void ReadTree(Reader* reader, Node& tree) override;
   void WriteTree(Writer* writer, const Node& tree) override;

private:
   std::string _rootName = "ConfigRoot";  // as the file has it
   const bool _indented;
   const bool _restricted;
};

}  // namespace Tarvex::Service
