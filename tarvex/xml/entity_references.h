#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace Tarvex::Xml {

// Finds attributes that refer to entities without a declaration. In a document that names a DTD
// outside of it, the C library leaves them out of the attribute without a word, since that DTD,
// which is not read, may declare them.
class EntityReferences {
public:
   void Clear();

   // An entity of the document, and its text as declared.
   void Declare(std::string_view name, std::string_view text);
   // The default value of an attribute, as written in the document.
   void AddDefault(std::string_view markup);

   // Whether a start tag, as written in the document, refers to what nothing is known of, be it by
   // an entity. What is no start tag is a reference whose entity holds one.
   bool LacksEntityFor(std::string_view markup);

private:
   enum class Answer { kNotAsked, kNo, kYes };

   bool TextsLackEntity();

   std::set<std::string> _names;
   std::vector<std::string> _texts;
   Answer _textsLackEntity = Answer::kNotAsked;
   bool _defaultsRefer = false;
};

}  // namespace Tarvex::Xml
