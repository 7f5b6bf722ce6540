/*
 * Keeps cookies in a hash map by name behind a read-write lock. References are copied or swapped
 * under the lock, while the text of the cookies is written after it is released.
 * `CreateCookieStore` fills a new store through the parser's sink before it hands the store out.
 */
#include <unordered_map>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/http/message/cookie.h"

namespace Tarvex::Http {

namespace {

class CookieStoreImpl : public System::RWLockableObjectImpl, public virtual CookieStore {
public:
   void AddCookie(Cookie* cookie) override {
      if (!cookie) {
         return;
      }
      const std::string name = cookie->GetName();
      Ref<Cookie> added(cookie);  // afterwards the one that it replaces, released without the lock
      const System::WriteHolder lock(this);
      // A new name gets an empty `Ref` first, so the swap leaves `added` null. `lock` is declared
      // after `added` and is therefore destroyed before it.
      _cookies[name].Swap(added);
   }

   bool GetCookie(const std::string& name, Ref<Cookie>& out) override {
      // Keeps the cookie alive once the lock is gone, even if another thread replaces it.
      Ref<Cookie> found;
      {
         const System::ReadHolder lock(this);
         const auto entry = _cookies.find(name);
         if (entry == _cookies.end()) {
            return false;
         }
         found = entry->second;
      }
      out = found;
      return true;
   }

   void GetAllCookies(std::list<Ref<Cookie>>& out) override {
      const System::ReadHolder lock(this);
      for (const auto& [name, cookie] : _cookies) {
         out.push_back(cookie);
      }
   }

   std::string& FormatCookies(std::string& out) override {
      std::list<Ref<Cookie>> cookies;
      GetAllCookies(cookies);
      std::string text;
      for (const Ref<Cookie>& cookie : cookies) {
         text += text.empty() ? "" : "; ";
         text += cookie->ToString();
      }
      return out = std::move(text);
   }

private:
   // The key is the name at the time of adding; a later `SetName` does not move the entry.
   std::unordered_map<std::string, Ref<Cookie>> _cookies TARVEX_GUARDED_BY(this);
};

}  // namespace

void CreateCookieStore(const std::string& cookies, Ref<CookieStore>& out) {
   const Ref<CookieStore> store(new CookieStoreImpl);
   if (!cookies.empty()) {
      // The last cookie arrives first, so of "x=1; x=2" the store keeps x=1.
      ParseSetCookieHeader(cookies.data(), static_cast<int>(cookies.size()),
                           [&store](Cookie* cookie) { store->AddCookie(cookie); });
   }
   out = store;
}

}  // namespace Tarvex::Http
