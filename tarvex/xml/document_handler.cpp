/*
 * Builds a document tree from a parser's events and stops parses that grow beyond limits.
 * StartDocument resets the counts and gives the tree to the caller; each later event counts its
 * size, then links a node below the innermost open one. Text is gathered first and enters the tree
 * when another node begins or the open one ends. Limits hold only in restricted parses. They come
 * from the settings, whose last reading all threads share under a mutex.
 */
#include "tarvex/xml/document_handler.h"

#include <algorithm>

#include "tarvex/core/app_settings.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/rare_line.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/xml/node_impl.h"

namespace Tarvex::Xml {

namespace {

using Service::LogDefault;
using Service::Logger;

struct Limits {
   int64_t maxChars = 64 << 20;
   int64_t maxNodes = 1 << 20;
   int64_t maxDepth = 8192;
};

// What nodes and attributes take besides their texts. Of an attribute, a part counts as characters.
constexpr int64_t kNodeSize = 200;
constexpr int64_t kAttributeSize = 64;
// Counted with the characters, so that maxChars also bounds many tiny attributes. GetSize adds the
// other 64 - 32 = 32.
constexpr int64_t kAttributeChars = 32;

// Builds a document. The limits stay as they were when the handler was made.
class XMLDocHandlerImpl final : public XMLHandler, public ObjectImpl {
public:
   explicit XMLDocHandlerImpl(const Limits& limits) : _limits(limits) {}

   void StartDocument(Ref<Object>& result) override { StartDocument(false, result); }
   void StartDocument(bool restricted, Ref<Object>& result) override {
      _restricted = restricted;
      _nodes = 0;
      _chars = 0;
      _attributeCount = 0;
      _depth = 0;
      _document = new DocumentImpl;
      _open = _document;
      result = _document;
   }

   void EndDocument() override {
      _open = nullptr;
      _document = nullptr;
      // An idle handler keeps no memory.
      _text.clear();
      _text.shrink_to_fit();
      _attributes.clear();
      _attributes.shrink_to_fit();
   }

   void StartElement(const std::string& name, int32_t line, int32_t column,
                     const char** attributes) override {
      // Counted before anything is copied, so a name that is too long never becomes a node.
      CountNode(name.size());
      _attributes.clear();
      // The array holds names and values in turn and ends with a null name.
      for (; *attributes; attributes += 2) {
         const auto& [attribute, value] = _attributes.emplace_back(attributes[0], attributes[1]);
         CountChars(attribute.size() + value.size() + kAttributeChars);
      }
      _attributeCount += static_cast<int64_t>(_attributes.size());
      // ElementNodeImpl takes the attributes in this order and finds them by binary search.
      std::sort(_attributes.begin(), _attributes.end());
      Add(new ElementNodeImpl(name, line, column, _attributes), true);
   }
   void EndElement(const std::string&) override { Leave(); }

   void StartCData() override {
      CountNode(0);
      Add(new CDataNodeImpl, true);
   }
   void EndCData() override { Leave(); }

   void Comment(const std::string& text) override {
      CountNode(text.size());
      auto* comment = new CommentNodeImpl;
      // Linked before it gets its text: the tree then owns the node, and the plain pointer stays
      // good.
      Add(comment, false);
      comment->SetText(text);
   }

   void ProcessingInstruction(const std::string& target, const std::string& data) override {
      CountNode(target.size() + data.size());
      auto* instruction = new ProcessingInstructionNodeImpl;
      Add(instruction, false);
      instruction->SetTarget(target);
      instruction->SetData(data);
   }

   // Runs that nothing stands between make one node.
   void Characters(const char* data, int32_t length) override {
      // The first piece counts the node, later ones only their length: "ab" and then "cd" are one
      // node and 4 characters.
      if (_text.empty()) {
         CountNode(length);
      } else {
         CountChars(length);
      }
      _text.append(data, length);
   }

   void XmlDeclaration(const std::string& version, const std::string& encoding) override {
      CountChars(version.size() + encoding.size());
      _document->SetVersion(version);
      _document->SetEncoding(encoding);
   }

   // A restricted parse of <a b="cd">xyz</a> has 1 + (1 + 2 + 32) + 3 = 39 characters, 2 nodes and
   // 1 attribute, which makes 39 + 400 + 32 = 471. The counts outlast EndDocument until the next
   // document starts.
   int64_t GetSize() const {
      return static_cast<int64_t>(_chars) + _nodes * kNodeSize +
             _attributeCount * (kAttributeSize - kAttributeChars);
   }

private:
   void CountChars(size_t count) {
      if (!_restricted) {
         return;
      }
      _chars += count;
      // A negative limit is none.
      if (_chars > static_cast<uint64_t>(_limits.maxChars)) {
         static constinit Service::RareLine line;
         Abort(line, "XML document too long: %1 (max: %2)", _chars, _limits.maxChars);
      }
   }

   void CountNode(size_t count) {
      CountChars(count);
      // Signed, unlike the characters: a negative limit stops the parse at the first node.
      if (_restricted && ++_nodes > _limits.maxNodes) {
         static constinit Service::RareLine line;
         Abort(line, "XML document has too many nodes: %1 (max: %2)", _nodes, _limits.maxNodes);
      }
   }

   template <typename Count>
   [[noreturn]] static void Abort(Service::RareLine& line, const char* format, Count count,
                                  int64_t limit) {
      LogDefault(line.GetLevel(Logger::kWarning, Logger::kVerbose), format, count, limit);
      throw ParsingAbortedException();
   }

   void Add(Ref<NodeImpl> newNode, bool staysOpen) {
      // Text that came before the new node must also stand before it in the tree.
      FinishText();
      NodeImpl* node = newNode.Get();
      Link(std::move(newNode));
      if (staysOpen) {
         _open = node;
         ++_depth;
      }
   }

   void Link(Ref<NodeImpl> node) {
      // Throws before the tree has changed if the open node does not take such a child.
      _open->CheckChild(node.Get());
      _open->LinkNew(std::move(node));
      // _depth does not include the new node yet. With maxDepth 2, a third nested element is
      // linked at depth 2 and passes; a fourth comes at depth 3 and aborts.
      if (_restricted && _depth > _limits.maxDepth) {
         static constinit Service::RareLine line;
         Abort(line, "XML document too deep: %1 (max: %2)", _depth, _limits.maxDepth);
      }
   }

   void Leave() {
      // The text belongs to the node that ends, so it is linked before _open moves up.
      FinishText();
      _open = _open->Parent();
      --_depth;
   }

   void FinishText() {
      if (!_text.empty()) {
         // The room of short texts is used again; a long one is not there twice.
         constexpr size_t kLong = 65'536;
         Link(_text.size() < kLong ? new TextNodeImpl(_text) : new TextNodeImpl(std::move(_text)));
         // A string that was moved from may hold anything, and Characters relies on an empty one
         // to begin a new node.
         _text.clear();
      }
   }

   const Limits _limits;
   // Plain pointers: the result of the running parse holds the tree.
   DocumentImpl* _document = nullptr;
   NodeImpl* _open = nullptr;  // the innermost node that still takes children
   std::string _text;          // what has come of the text that is not in the tree yet
   ElementNodeImpl::ParsedAttributes _attributes;  // of the element that begins; reused
   int64_t _depth = 0;                             // open nodes, without the document
   int64_t _nodes = 0;
   uint64_t _chars = 0;
   int64_t _attributeCount = 0;
   bool _restricted = false;
};

// Strangers decide how many documents there are: what is wrong with a setting is logged for the
// first one only.
Limits ReadLimits(Service::Config::View* view) {
   if (!view) {
      return {};
   }
   constexpr char kMaxChars[] = "tarvex/xml/doc/maxChars";
   constexpr char kMaxNodes[] = "tarvex/xml/doc/maxNodes";
   constexpr char kMaxDepth[] = "tarvex/xml/doc/maxDepth";
   struct Known {
      std::string settings;
      Limits limits;
   };
   // Never destroyed, so threads that still parse while the process exits can use them.
   static auto& mutex = *new Platform::Mutex;
   // Three empty settings, each followed by its comma, stand for the defaults.
   static auto& known = *new Known{",,,", {}};

   Known now;
   for (const char* const key : {kMaxChars, kMaxNodes, kMaxDepth}) {
      std::string text;
      view->Get(key, text);
      now.settings += text + ',';
   }
   {
      const Platform::MutexLock lock(mutex);
      // The texts are compared as they are, so ReadSetting runs only when one has changed. The
      // lock is not held during that reading; two threads may both do it, and the later result is
      // kept.
      if (known.settings == now.settings) {
         return known.limits;
      }
   }
   const auto read = [view](const char* key, auto& limit) {
      limit = Service::ReadSetting(view, key, limit);
   };
   read(kMaxChars, now.limits.maxChars);
   read(kMaxNodes, now.limits.maxNodes);
   read(kMaxDepth, now.limits.maxDepth);
   const Platform::MutexLock lock(mutex);
   known = now;
   return now.limits;
}

}  // namespace

int64_t GetDocumentSize(XMLHandler* handler) {
   const auto* const own = dynamic_cast<const XMLDocHandlerImpl*>(handler);
   return own ? own->GetSize() : 0;
}

uint64_t GetLongestText(Service::Config::View* view) {
   const Limits limits = ReadLimits(view);
   const auto chars = static_cast<uint64_t>(limits.maxChars);  // a negative limit is none
   const auto nodes = static_cast<uint64_t>(std::max<int64_t>(limits.maxNodes, 0));
   // Keeps the sum below from overflowing: 2 * 2^59 + 8 * 2^59 is less than 2^63. The default
   // limits give 2 * 67,108,864 + 8 * 1,048,576 = 142,606,336 bytes.
   constexpr uint64_t kMost = uint64_t{1} << 59;
   return 2 * std::min(chars, kMost) + 8 * std::min(nodes, kMost);
}

void CreateXMLDocumentHandler(Ref<XMLHandler>& out) {
   out = new XMLDocHandlerImpl(ReadLimits(Service::GetAppSettings().Get()));
}

}  // namespace Tarvex::Xml
