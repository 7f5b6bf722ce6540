/*
 * Implements the views through which callers read and change a configuration. A view keeps a path
 * and not a node, and looks the path up under the lock at each call, so it may name a node that
 * does not exist yet or no longer does. Reads try the main tree, then the defaults, and convert
 * the stored text to the type asked for. Writes turn values into text and go to the view's own
 * tree. Work that needs no lock, such as building copies, is done before the write lock is taken.
 */
#include "tarvex/config/config_view.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <limits>

#include "tarvex/core/constants.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/string_util.h"
#include "tarvex/platform/numeric_locale.h"

namespace Tarvex::Service {

namespace {

// The conversions leave `out` alone and return a message when the text has another form.

const char* Convert(const std::string& text, std::string& out) {
   out = text;
   return nullptr;
}

const char* Convert(const std::string& text, bool& out) {
   const bool isTrue = StringUtil::CompareIgnoringCase(text, kTrue) == 0;
   if (!isTrue && StringUtil::CompareIgnoringCase(text, kFalse) != 0) {
      return "Config Value not a boolean";
   }
   out = isTrue;
   return nullptr;
}

// Settings have a decimal point whatever the host's locale says.
const char* Convert(const std::string& text, double& out) {
   // strtod expects the point of the current locale, so where that is a comma "1.5" is read as
   // "1,5".
   const char point = Platform::CurrentNumericLocale().decimalPoint;
   std::string localised;
   const std::string* number = &text;
   if (point != '.') {
      localised = text;
      std::replace(localised.begin(), localised.end(), '.', point);
      number = &localised;
   }
   char* stop = nullptr;
   const double value = strtod(number->c_str(), &stop);
   // The whole text must be used: "1.5s" is refused, while an empty text gives 0.
   if (stop != number->data() + number->size()) {
      return "Config value not a double";
   }
   out = value;
   return nullptr;
}

template <typename T>
const char* ConvertInteger(const std::string& text, int64_t least, int64_t most, T& out) {
   const char* const end = text.data() + text.size();
   int64_t value = 0;
   const auto plain = std::from_chars(text.data(), end, value);
   if (plain.ec != std::errc() || plain.ptr != end) {
      // Blanks or a plus sign in front, or too large. Slower.
      char* stop = nullptr;
      value = strtoll(text.c_str(), &stop, 10);
      // strtoll stops at the largest or smallest int64_t when the number is too large, which the
      // clamp then narrows. An empty text passes with 0.
      if (stop != end) {
         return "Config Value not an integer";
      }
   }
   // Out of range means the nearest bound and not an error: "3000000000" read as int32_t gives
   // 2147483647.
   out = static_cast<T>(std::clamp(value, least, most));
   return nullptr;
}

template <typename T>
constexpr int64_t kLeast = std::numeric_limits<T>::min();
template <typename T>
constexpr int64_t kMost = std::numeric_limits<T>::max();

const char* Convert(const std::string& text, int64_t& out) {
   return ConvertInteger(text, kLeast<int64_t>, kMost<int64_t>, out);
}

const char* Convert(const std::string& text, int32_t& out) {
   return ConvertInteger(text, kLeast<int32_t>, kMost<int32_t>, out);
}

// A negative number stands for the unsigned one of the same bits: -1 is the largest.
const char* Convert(const std::string& text, uint32_t& out) {
   // The range runs from -2147483648 to 4294967295, and the cast keeps the low 32 bits, so "-1"
   // becomes 4294967295.
   return ConvertInteger(text, kLeast<int32_t>, kMost<uint32_t>, out);
}

// The shortest text that reads back as the same number.
std::string ToText(double value) {
   // The longest result, such as -1.7976931348623157e+308, takes 24 characters. to_chars writes a
   // point in any locale.
   char text[32];
   const auto result = std::to_chars(text, std::end(text), value, std::chars_format::general);
   return std::string(text, result.ptr);
}

// The index that follows the last one in the order of siblings.
std::string NextIndex(const std::string& last) {
   constexpr size_t kDigits = 4;
   const size_t begin = last.size() - std::min(last.size(), kDigits);
   int32_t number = 0;
   const auto result = std::from_chars(last.data() + begin, last.data() + last.size(), number);
   // Four digits at the end are counted up: "item0041" gives "item0042". The test for "-" is there
   // because from_chars would take "-123" as a number.
   const bool isNumbered =
         last.size() >= kDigits && last[begin] != '-' && result.ptr == last.data() + last.size();
   if (!isNumbered || number == 9999) {
      // Longer text sorts behind its own beginning, so "9999" is followed by "99990000" and "7" by
      // "70000".
      return last + "0000";
   }
   const std::string digits = std::to_string(number + 1);
   return last.substr(0, begin) + std::string(kDigits - digits.size(), '0') + digits;
}

bool IsOnlySeparators(std::string_view key) {
   return key.find_first_not_of('/') == std::string_view::npos;
}

}  // namespace

// The caller must hold the lock for as long as it uses the result, which points into the tree. A
// node without a value in the main tree does not hide a default.
const std::string* ConfigBase::ViewBase::FindValue(std::string_view key) const {
   for (const Node* root : {_root, _defaults}) {
      const Node* own = root && !_path.empty() ? root->Find(_path) : root;
      const Node* node = own ? own->Find(key) : nullptr;
      if (node && node->Value()) {
         return &*node->Value();
      }
   }
   return nullptr;
}

template <typename T>
bool ConfigBase::ViewBase::Read(std::string_view key, T& out) const {
   const char* fault = nullptr;
   {
      // Covers the conversion too, since the text belongs to the tree. The warning is logged after
      // the lock is released.
      System::ReadHolder lock(_trees->GetLock());
      const std::string* text = FindValue(key);
      if (!text) {
         return false;
      }
      // A main value of the wrong form is an error; the default is not tried in its place.
      fault = Convert(*text, out);
   }
   if (fault) {
      const std::string path = _path + "/" + std::string(key);
      LogDefault(Logger::kWarning, "%1: %2", path.substr(path.find_first_not_of('/')), fault);
      throw NumberFormatException(fault);
   }
   return true;
}

// The body of Read is in this source only, so each type that other sources read needs a line here.
template bool ConfigBase::ViewBase::Read(std::string_view, std::string&) const;
template bool ConfigBase::ViewBase::Read(std::string_view, double&) const;
template bool ConfigBase::ViewBase::Read(std::string_view, bool&) const;
template bool ConfigBase::ViewBase::Read(std::string_view, int64_t&) const;
template bool ConfigBase::ViewBase::Read(std::string_view, uint32_t&) const;
template bool ConfigBase::ViewBase::Read(std::string_view, int32_t&) const;

bool ConfigBase::ViewBase::HasValue(std::string_view key) const {
   System::ReadHolder lock(_trees->GetLock());
   return FindValue(key) != nullptr;
}

ConfigBase::Node& ConfigBase::ViewBase::CreateOwnNode(std::string_view key) {
   KeyReader reader(key);
   // Reads the key to its end just to have a malformed one throw now, before the view's path is
   // created for nothing.
   for (KeyPart part; reader.Next(part);) {
   }
   return _root->Create(_path);
}

void ConfigBase::ViewBase::Set(const char* key, double value) {
   Store(key, ToText(value));
}

void ConfigBase::ViewBase::Set(const std::string& key, double value) {
   Store(key, ToText(value));
}

void ConfigBase::ViewBase::Store(std::string_view key, std::string value) {
   System::WriteHolder lock(_trees->GetLock());
   CreateOwnNode(key).Set(key, std::move(value));
}

bool ConfigBase::ViewBase::Remove(std::string_view key) {
   System::WriteHolder lock(_trees->GetLock());
   Node* node = const_cast<Node*>(GetNode(key));
   if (node) {
      // May also take away the view's own node, if that would be left empty. The view stays
      // usable, as Store creates the path again.
      node->Remove();
   }
   return node != nullptr;
}

bool ConfigBase::ViewBase::GetView(const std::string& key, Ref<View>& out) {
   // The path may begin with "/" or hold several in a row, because KeyReader skips them.
   out = new ViewBase(_trees.Get(), _root, _defaults, _path + "/" + key);
   System::ReadHolder lock(_trees->GetLock());
   return GetNode(key) != nullptr;
}

ConfigBase::ViewBase* ConfigBase::ViewBase::RequireOwnKind(View* view) {
   auto* own = dynamic_cast<ViewBase*>(view);
   // Only this kind of view gives access to its nodes. A null view ends here as well.
   if (!own) {
      throw InvalidArgumentException();
   }
   return own;
}

// Copied first, so that two configurations are never locked for it at once, and a view may take
// from its own tree.
void ConfigBase::ViewBase::CopySubtree(View* source, Node& out) {
   const ViewBase* view = RequireOwnKind(source);
   System::ReadHolder lock(view->_trees->GetLock());
   const Node* node = view->GetNode();
   if (!node) {
      throw InvalidArgumentException();
   }
   out.CopyFrom(*node);
}

void ConfigBase::ViewBase::Copy(const std::string& key, View* source) {
   Node content;
   CopySubtree(source, content);
   Node replacement;
   // Builds the new content before the lock, so a malformed key throws while the tree is still
   // whole. The key "/" has no components and stands for the view's own node.
   replacement.Create(key).SwapContent(content);
   System::WriteHolder lock(_trees->GetLock());
   if (Node* own = GetNode()) {
      // All that was below the view goes, not just what was at the key: copying to "b" in a view
      // of "x" leaves "x" with "b" alone. Emptied ancestors go too, and Create makes them again.
      own->Remove();
   }
   _root->Create(_path).SwapContent(replacement);
}

void ConfigBase::ViewBase::Merge(View* source, bool keepExisting) {
   Node content;
   CopySubtree(source, content);
   System::WriteHolder lock(_trees->GetLock());
   Node* own = GetNode();
   // Unlike Copy, Merge needs a node to merge into and does not create one.
   if (!own) {
      throw InvalidArgumentException();
   }
   own->MergeFrom(content, keepExisting);
}

bool ConfigBase::ViewBase::ListChildren(const std::string& key, const std::string* name,
                                        std::vector<std::string>& out) const {
   std::vector<std::string> found;
   {
      System::ReadHolder lock(_trees->GetLock());
      if (const Node* node = GetNode(key)) {
         auto [next, end] = name ? node->ChildrenCalled(*name) : node->AllChildren();
         for (; next != end; ++next) {
            found.push_back(next->first.ToString());
         }
      }
   }
   // Replaces the caller's list only once the new one is complete; it ends up empty when there is
   // no such node.
   out.swap(found);
   return !out.empty();
}

void ConfigBase::ViewBase::Import(const std::string& key, Config* source) {
   // Such a key names the view's own node, but the content needs a new node below it.
   if (IsOnlySeparators(key)) {
      throw InvalidArgumentException();
   }
   Ref<View> sourceView;
   source->GetRootView(sourceView);
   ViewBase* from = RequireOwnKind(sourceView.Get());
   if (from->_root == _root) {
      throw InvalidArgumentException();
   }
   System::MultiReadWriteSynchronized locks;
   locks.AddLockable(_trees->GetLock());
   // A view of the defaults may import the main tree of the same configuration. Both share one
   // lock, which must not be added twice.
   if (from->_trees.Get() != _trees.Get()) {
      locks.AddLockable(from->_trees->GetLock());
   }
   locks.WriteLock();
   bool created = false;
   // An existing node makes the call fail before anything has changed, because then the view's
   // path was there as well.
   Node& node = CreateOwnNode(key).Create(key, &created);
   if (!created) {
      throw AlreadyExistsException();
   }
   // Moves rather than copies: the new node is empty, so the source's main tree is empty
   // afterwards.
   node.SwapContent(*from->_root);
}

void ConfigBase::ViewBase::GenerateIndex(const std::string& key, std::string& out) {
   if (IsOnlySeparators(key)) {
      throw InvalidArgumentException();
   }
   // Cuts separators off the end, so "a/item//" becomes "a/item", with the parent "a/" and the
   // name "item".
   const std::string_view path = std::string_view(key).substr(0, key.find_last_not_of('/') + 1);
   const size_t name = path.rfind('/') + 1;  // 0 when there is no separator
   std::string index = "0000";
   {
      System::ReadHolder lock(_trees->GetLock());
      if (const Node* parent = GetNode(path.substr(0, name))) {
         const auto [first, end] = parent->ChildrenCalled(std::string(path.substr(name)));
         if (first != end) {
            // Siblings of one name are sorted by index, so the last has the greatest. It lacks an
            // index only when it is the sole child of that name.
            const std::optional<std::string>& last = std::prev(end)->first.index;
            if (!last) {
               throw InvalidArgumentException();
            }
            index = NextIndex(*last);
         }
      }
   }
   // Nothing is reserved: until a node with this index is stored, another call gets the same one.
   out = index;
}

}  // namespace Tarvex::Service
