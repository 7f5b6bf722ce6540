#include <vector>

#include "tarvex/lib/dict/dictionary_internal.h"
#include "tarvex/lib/unicode/codeset.h"

Util_Owned<> EscapedText(std::string_view text) {
   return Util_Owned<>(Unicode_EscapeBuffer(text.data(), text.size(), kEncodingUtf8));
}

char* DecodeDictionaryText(const char* text, int32_t encoding) {
   return UnicodeAllocInternal(text, strlen(text), encoding, true);
}

void ReportBadText(const Dictionary& dictionary, const char* text, const char* name,
                   int32_t encoding, MsgList** messages) {
   Report(dictionary, messages,
          "@&!*@*@(msg.dictionary.badEncodedInput)File \"%s\" line %d: Value \"%s\" for variable "
          "\"%s\" is not valid in encoding \"%s\".\n",
          "@&!*@*@(msg.dictionary.badEncodedInputNoLine)File \"%s\": Value \"%s\" for variable "
          "\"%s\" is not valid in encoding \"%s\".\n",
          "@&!*@*@(msg.dictionary.badEncodedInputNoFile)Value \"%s\" for variable \"%s\" is not "
          "valid in encoding \"%s\".\n",
          EscapedText(text).get(), name, Unicode_EncodingEnumToName(encoding));
}

bool SetDictionaryEncoding(Dictionary& dictionary, const char* name, MsgList** messages) {
   const int32_t encoding = Unicode_EncodingNameToEnum(name);
   if (encoding != kEncodingUnknown) {
      return SetDictionaryEncoding(dictionary, encoding, messages);
   }
   Report(dictionary, messages,
          "@&!*@*@(msg.dictionary.unknownEncoding)File \"%s\" (line %d) specifies a character "
          "encoding (%s) that is not supported.\n",
          "@&!*@*@(msg.dictionary.unknownEncodingNoLine)File \"%s\": Character encoding \"%s\" is "
          "not supported.\n",
          "@&!*@*@(msg.dictionary.unknownEncodingNoFile)Character encoding \"%s\" is not "
          "supported.\n",
          name);
   return false;
}

bool SetDictionaryEncoding(Dictionary& dictionary, int32_t encoding, MsgList** messages) {
   if (!Unicode_IsEncodingValid(encoding)) {
      return SetDictionaryEncoding(dictionary, CodeSet_GetCurrentCodeSet(), messages);
   }
   if (dictionary._encoding == encoding) {
      return true;
   }
   if (dictionary._encoding != kEncodingUnknown) {
      Report(dictionary, messages,
             "@&!*@*@(msg.dictionary.hasEncoding)File \"%s\" (line %d) already has encoding "
             "\"%s\".\n",
             "@&!*@*@(msg.dictionary.hasEncodingNoLine)File \"%s\" already has encoding \"%s\".\n",
             "@&!*@*@(msg.dictionary.hasEncodingNoFile)The dictionary already has encoding "
             "\"%s\".\n",
             Unicode_EncodingEnumToName(dictionary._encoding));
      return false;
   }
   // All texts are decoded before any is replaced: after a failure another encoding may be tried.
   std::vector<DictionaryText> decoded;
   for (const DictionaryEntry& entry : dictionary._entries) {
      if (entry._encoded) {
         decoded.emplace_back(DecodeDictionaryText(entry._text.get(), encoding));
         if (decoded.back() == nullptr) {
            ReportBadText(dictionary, entry._text.get(), entry._name.get(), encoding, messages);
            return false;
         }
      }
   }
   auto next = decoded.begin();
   for (DictionaryEntry& entry : dictionary._entries) {
      if (entry._encoded) {
         entry._text = std::move(*next++);
         entry._encoded = false;
      }
   }
   dictionary._encoding = encoding;
   return true;
}
