#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/lib/ssl/authority_file.h"

namespace Tarvex::Ssl {

// The revocation lists that lie beside the authorities of a store. Each verification looks whether
// their files have changed, and the newest list that an authority has signed is in force.
//
// It stays so when its file is damaged, replaced by an older list or by somebody else's, or gone:
// nobody gets in again, and nobody is shut out before that list's own end. A warning names the
// file, once for each change.
class RevocationLists {
public:
   RevocationLists() = default;
   RevocationLists(const RevocationLists&) = delete;
   RevocationLists& operator=(const RevocationLists&) = delete;

   // From now on verifications by the store use these lists, which live as long as it does.
   static void Attach(X509_STORE* store, std::shared_ptr<RevocationLists> lists);
   // Null when there are none.
   static RevocationLists* Of(const X509_STORE* store);

   void AddFile(const std::string& path, std::shared_ptr<AuthorityFile> file);
   // Folders of hashed names, joined by colons.
   void AddFolders(std::string_view paths);
   // Somebody may put lists into the store itself, or have it look for them.
   void IncludeOthers() { _hasOthers = true; }

private:
   struct Source {
      std::shared_ptr<AuthorityFile> file;
      uint64_t lastReading = 0;
      bool hadLists = false;
   };
   // Not in force so far: its day or its authority has yet to come.
   struct Candidate {
      CrlHandle list;
      std::string path;  // empty when the store itself holds it
      // Authorities of the right name that did not sign it.
      std::vector<X509Handle> strangers = {};
   };
   struct InForce {
      CrlHandle list;
      X509Handle authority;
   };

   static STACK_OF(X509_CRL) * LookUp(const X509_STORE_CTX* context, const X509_NAME* issuer);

   STACK_OF(X509_CRL) * Find(X509_STORE_CTX* context, const X509_NAME* issuer);
   void ReadFiles(const X509_NAME* issuer);
   void ReadFile(const std::string& path);
   std::vector<Candidate> GetCandidates(X509_STORE_CTX* context, const X509_NAME* issuer);
   void Judge(Candidate& candidate, const std::vector<X509Handle>& authorities);
   // Why the list does not count, or null.
   const char* PutInForce(X509_CRL* list, X509* authority) TARVEX_REQUIRES(_mutex);

   std::atomic<bool> _hasOthers{false};
   Platform::Mutex _mutex;
   std::vector<std::string> _files TARVEX_GUARDED_BY(_mutex);
   std::vector<std::string> _folders TARVEX_GUARDED_BY(_mutex);
   // By path, of the files and of what the folders hold. Strangers ask for lists of any name, so
   // what does not exist leaves no trace here.
   std::map<std::string, Source> _sources TARVEX_GUARDED_BY(_mutex);
   std::vector<Candidate> _candidates TARVEX_GUARDED_BY(_mutex);
   std::vector<InForce> _inForce TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::Ssl
