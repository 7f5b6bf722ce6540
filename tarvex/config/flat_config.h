#pragma once

#include <string>

#include "tarvex/config/stored_config.h"

namespace Tarvex::Service {

// Settings as lines, each with a key and a value. Lines that are no setting are skipped.
class FlatConfigBase : public StoredConfig {
public:
   using StoredConfig::StoredConfig;

   virtual bool IsComment(const std::string& line) = 0;
   // False when the line is no setting.
   virtual bool ParseLine(const std::string& line, std::string& key, std::string& value) = 0;
   // Writes the node and all below it, with `prefix` before each key.
   virtual void WriteNode(Writer* writer, const std::string& prefix, const Node& node) = 0;

protected:
   void ReadTree(Reader* reader, Node& tree) override;
   void WriteTree(Writer* writer, const Node& tree) override { WriteNode(writer, "", tree); }
};

// key = "value", with nothing escaped.
class FlatConfigImpl : public FlatConfigBase {
public:
   // The separator joins the names of a written key. Only "/" is read back.
   explicit FlatConfigImpl(ConfigBackend* backend, const std::string& separator = "/")
         : FlatConfigBase(backend), _separator(separator) {}

   bool IsComment(const std::string& line) override { return line.empty(); }
   bool ParseLine(const std::string& line, std::string& key, std::string& value) override;
   void WriteNode(Writer* writer, const std::string& prefix, const Node& node) override;

protected:
   bool ReadsBack(const Node& tree) override;

private:
   std::string _separator;
};

// key=value with backslash escapes, and comments that begin with "#". Read only.
class PropertiesConfigImpl : public FlatConfigBase {
public:
   using FlatConfigBase::FlatConfigBase;

   bool IsComment(const std::string& line) override { return line.empty() || line[0] == '#'; }
   bool ParseLine(const std::string& line, std::string& key, std::string& value) override;
   void WriteNode(Writer* writer, const std::string& prefix, const Node& node) override;
};

}  // namespace Tarvex::Service
