/*
 * Gives the crypto library the revocation lists of an issuer while it verifies a chain, and
 * follows changes of the files without a restart. Attach ties the object to a certificate store;
 * from then on LookUp calls Find, which rereads the files, gathers the candidates of the issuer,
 * has Judge check their signatures and answers with those in force. A list that a trusted
 * authority signed moves from the candidates to those in force and stays there, even if its file
 * goes, until another replaces it. The mutex guards this state but is not held while files are
 * read, signatures checked or warnings written.
 */
#include "tarvex/ssl/revocation_lists.h"

#include <algorithm>
#include <cstdio>

#include "tarvex/core/logger.h"
#include "tarvex/lib/ssl/settings.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Ssl {

using Service::LogDefault;
using Service::Logger;

namespace {

using Owner = std::shared_ptr<RevocationLists>;

int StoreIndex() {
   // One index for the process. The callback runs when a store is freed and gives up that store's
   // share in the lists.
   static const int index =
         CRYPTO_get_ex_new_index(CRYPTO_EX_INDEX_X509_STORE, 0, nullptr, nullptr, nullptr,
                                 [](void*, void* owner, CRYPTO_EX_DATA*, int, long, void*) {
                                    delete static_cast<Owner*>(owner);
                                 });
   return index;
}

CrlHandle Share(X509_CRL* list) {
   // The handle releases one reference when it goes, so one is added first; the caller's own stays
   // untouched.
   X509_CRL_up_ref(list);
   return CrlHandle(list);
}

X509Handle Share(X509* certificate) {
   X509_up_ref(certificate);
   return X509Handle(certificate);
}

bool IsFrom(const X509_CRL* list, const X509_NAME* issuer) {
   return X509_NAME_cmp(X509_CRL_get_issuer(list), issuer) == 0;
}

// 0 is the crypto library's answer to a time that it cannot read.
bool HasBegun(const X509_CRL* list) {
   // A time that cannot be read gives 0 and so counts as not begun, which keeps such a list out of
   // force.
   return X509_cmp_current_time(X509_CRL_get0_lastUpdate(list)) < 0;
}

bool HasExpired(const X509_CRL* list) {
   const ASN1_TIME* const end = X509_CRL_get0_nextUpdate(list);
   // A list without an end does not expire. An end that cannot be read counts as expired, so here
   // too doubt goes against the list.
   return end && X509_cmp_current_time(end) <= 0;
}

// Below 0 when the first is older.
int CompareAge(const X509_CRL* a, const X509_CRL* b) {
   return ASN1_TIME_compare(X509_CRL_get0_lastUpdate(a), X509_CRL_get0_lastUpdate(b));
}

const ASN1_OCTET_STRING* GetExtension(const X509_CRL* list, int kind) {
   const int place = X509_CRL_get_ext_by_NID(list, kind, -1);
   // The data still belongs to the list and is valid as long as that is.
   return place < 0 ? nullptr : X509_EXTENSION_get_data(X509_CRL_get_ext(list, place));
}

bool HaveSame(int kind, const X509_CRL* a, const X509_CRL* b) {
   const ASN1_OCTET_STRING* const first = GetExtension(a, kind);
   const ASN1_OCTET_STRING* const second = GetExtension(b, kind);
   // Two lists that both lack the extension agree; if one has it and the other does not, they
   // differ.
   return first && second ? ASN1_STRING_cmp(first, second) == 0 : first == second;
}

bool IsDelta(const X509_CRL* list) {
   return GetExtension(list, NID_delta_crl) != nullptr;
}

// An authority may have one list for its users and another for the authorities below it, and
// neither stands for the other. Lists of what has changed since a full one (delta lists) stand only
// for those with the same beginning.
bool CanReplace(const X509_CRL* list, const X509_CRL* old) {
   // A full list may therefore replace a delta list but not the reverse: against an old list
   // without the extension HaveSame is false.
   return HaveSame(NID_issuing_distribution_point, list, old) &&
          (!IsDelta(list) || HaveSame(NID_delta_crl, list, old));
}

// An authority may have certificates and keys of several years under one name. Compares bytes,
// since the two may come from different contexts of the crypto library.
bool HaveSameKey(const X509* a, const X509* b) {
   return ASN1_STRING_cmp(X509_get0_pubkey_bitstr(a), X509_get0_pubkey_bitstr(b)) == 0;
}

bool IsInChain(const X509_STORE_CTX* context, const X509* authority) {
   const STACK_OF(X509)* const chain = X509_STORE_CTX_get0_chain(context);
   for (int i = 0; i < sk_X509_num(chain); ++i) {
      // Compares keys and not certificates, so an authority whose certificate was renewed with the
      // same key is still found.
      if (HaveSameKey(sk_X509_value(chain, i), authority)) {
         return true;
      }
   }
   return false;
}

// Whether the store trusts an authority that the peer has brought along.
bool IsTrusted(X509_STORE_CTX* handshake, X509* authority) {
   const std::unique_ptr<X509_STORE_CTX, CryptoReleaser<X509_STORE_CTX_free>> context(
         X509_STORE_CTX_new());
   if (!context || X509_STORE_CTX_init(context.get(), X509_STORE_CTX_get0_store(handshake),
                                       authority, X509_STORE_CTX_get0_untrusted(handshake)) != 1) {
      return false;
   }
   // The new context takes over the flags of the store. With the revocation checks left on, this
   // verification would ask for lists again and come back to Find.
   X509_VERIFY_PARAM_clear_flags(X509_STORE_CTX_get0_param(context.get()),
                                 X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);
   return X509_verify_cert(context.get()) == 1;
}

// The trusted ones of this name.
std::vector<X509Handle> FindAuthorities(X509_STORE_CTX* context, const X509_NAME* name) {
   std::vector<X509Handle> authorities;
   // Returns null when there is none; the count is then -1 and the loop does not run.
   STACK_OF(X509)* const own = X509_STORE_CTX_get1_certs(context, name);
   for (int i = 0; i < sk_X509_num(own); ++i) {
      authorities.emplace_back(sk_X509_value(own, i));
   }
   // The handles took over the references of the certificates, so the stack alone is freed.
   sk_X509_free(own);
   const STACK_OF(X509)* const chain = X509_STORE_CTX_get0_chain(context);
   for (int i = 0; i < sk_X509_num(chain); ++i) {
      X509* const next = sk_X509_value(chain, i);
      const auto isNext = [next](const X509Handle& known) {
         return X509_cmp(known.get(), next) == 0;
      };
      // The chain holds what the peer sent, so a certificate from it must prove itself. That takes
      // a whole verification and therefore comes last, after the name and the search for
      // duplicates.
      if (X509_NAME_cmp(X509_get_subject_name(next), name) == 0 &&
          std::ranges::none_of(authorities, isNext) && IsTrusted(context, next)) {
         authorities.push_back(Share(next));
      }
   }
   return authorities;
}

void WarnOf(const std::string& path, const X509_CRL* list, const char* problem) {
   char name[256];
   X509_NAME_oneline(X509_CRL_get_issuer(list), name, sizeof name);
   // The problem continues the sentence after "it", for instance "begins later".
   LogDefault(Logger::kWarning, "The revocation list of %1 in %2 does not count: it %3", name, path,
              problem);
}

void WarnIfExpired(const X509_CRL* list) {
   if (!HasExpired(list) || IsDelta(list)) {
      return;
   }
   const BioHandle text(BIO_new(BIO_s_mem()));
   BIO_puts(text.get(), "The revocation list of ");
   X509_NAME_print_ex(text.get(), X509_CRL_get_issuer(list), 0, XN_FLAG_RFC2253);
   BIO_puts(text.get(), " has expired on ");
   ASN1_TIME_print(text.get(), X509_CRL_get0_nextUpdate(list));
   BIO_puts(text.get(), ", and nobody whom it is for is trusted");
   char* line = nullptr;
   // The memory belongs to the BIO and has no terminating zero, so the text is copied by its
   // length while the BIO still exists.
   const long length = BIO_get_mem_data(text.get(), &line);
   SSLWarnOfSetting(std::string(line, static_cast<size_t>(length)));
}

}  // namespace

void RevocationLists::Attach(X509_STORE* store, std::shared_ptr<RevocationLists> lists) {
   auto owner = std::make_unique<Owner>(std::move(lists));
   // The store holds a shared pointer on the heap. The handle lets go of it once the store has it;
   // on failure it is deleted and the store keeps its own way of finding lists.
   if (X509_STORE_set_ex_data(store, StoreIndex(), owner.get()) == 1) {
      owner.release();
      // Installed last, because LookUp uses the result of Of without testing it.
      X509_STORE_set_lookup_crls(store, LookUp);
   } else {
      throw std::bad_alloc();
   }
}

RevocationLists* RevocationLists::Of(const X509_STORE* store) {
   const auto* const owner = static_cast<Owner*>(X509_STORE_get_ex_data(store, StoreIndex()));
   return owner ? owner->get() : nullptr;
}

void RevocationLists::AddFile(const std::string& path, std::shared_ptr<AuthorityFile> file) {
   {
      const Platform::MutexLock lock(_mutex);
      // A path that is already known keeps its first AuthorityFile and is not listed twice.
      if (_sources.try_emplace(path, Source{std::move(file)}).second) {
         _files.push_back(path);
      }
   }
   ReadFile(path);
}

void RevocationLists::AddFolders(std::string_view paths) {
   while (!paths.empty()) {
      const size_t end = std::min(paths.find(':'), paths.size());
      const std::string path(paths.substr(0, end));
      // With "/a:/b" the first round takes "/a" and drops 3 characters. In the second no colon is
      // left, so end is 2, and the limit keeps the removal from going past the text.
      paths.remove_prefix(std::min(end + 1, paths.size()));
      Platform::FileStatus status;
      if (!Platform::GetFileStatus(path, status) || status.type != Platform::FileType::kDirectory) {
         // The folder is added all the same: ReadFiles looks into it for each lookup, so it may
         // appear later.
         SSLWarnOfSetting("There is no folder of authorities at " + path + " so far");
      }
      const Platform::MutexLock lock(_mutex);
      if (std::ranges::find(_folders, path) == _folders.end()) {
         _folders.push_back(path);
      }
   }
}

// Called by the crypto library; no exception may cross it.
STACK_OF(X509_CRL) * RevocationLists::LookUp(const X509_STORE_CTX* context,
                                             const X509_NAME* issuer) {
   // Tries that fail, such as a signature by another key, leave errors in the queue of the thread.
   // The mark lets them be dropped, so that the handshake does not take them for its own.
   ERR_set_mark();
   STACK_OF(X509_CRL)* lists = nullptr;
   try {
      // The functions that it is handed to change only what is found, and take no constant.
      lists = Of(X509_STORE_CTX_get0_store(context))
                    ->Find(const_cast<X509_STORE_CTX*>(context), issuer);
   } catch (const std::exception& exception) {
      // The answer is then null, which to the crypto library means that there is no list, so a
      // certificate that needs one is not accepted.
      LogDefault(Logger::kError, "Failed to look for revocation lists: %1", exception.what());
   }
   ERR_pop_to_mark();
   return lists;
}

STACK_OF(X509_CRL) * RevocationLists::Find(X509_STORE_CTX* context, const X509_NAME* issuer) {
   ReadFiles(issuer);
   // These are copies with references of their own, so they can be judged without the lock while
   // other handshakes change the originals.
   std::vector<Candidate> candidates = GetCandidates(context, issuer);
   if (!candidates.empty()) {
      const std::vector<X509Handle> authorities = FindAuthorities(context, issuer);
      for (Candidate& candidate : candidates) {
         // One that begins later stays a candidate and is looked at again in later handshakes.
         if (HasBegun(candidate.list.get())) {
            Judge(candidate, authorities);
         }
      }
   }
   STACK_OF(X509_CRL)* const found = sk_X509_CRL_new_null();
   const auto add = [found](const CrlHandle& list) {
      // The stack that is returned owns its references. If the push fails, the handle drops the
      // one just added.
      CrlHandle shared = Share(list.get());
      if (sk_X509_CRL_push(found, shared.get()) > 0) {
         shared.release();
      }
   };
   // To the crypto library a delta list is a full one. So only those whom it revokes (1; 2 means
   // "no longer") find it, and nothing else: it keeps people out and lets nobody in.
   for (const bool isDelta : {true, false}) {
      const Platform::MutexLock lock(_mutex);
      for (const InForce& known : _inForce) {
         X509_CRL* const list = known.list.get();
         X509_REVOKED* entry = nullptr;
         if (IsDelta(list) == isDelta && IsFrom(list, issuer) &&
             IsInChain(context, known.authority.get()) &&
             (!isDelta ||
              X509_CRL_get0_by_cert(list, &entry, X509_STORE_CTX_get_current_cert(context)) == 1)) {
            add(known.list);
         }
      }
      if (sk_X509_CRL_num(found) != 0) {
         break;
      }
   }
   // The crypto library knows best what is wrong with the others.
   if (sk_X509_CRL_num(found) == 0) {
      for (const Candidate& candidate : candidates) {
         // A list with strangers has been tried with an authority's key that did not fit, so it is
         // left out and counts as missing. One that has not begun can be handed over, and the
         // crypto library then names its date as the problem.
         if (candidate.strangers.empty() && !IsDelta(candidate.list.get())) {
            add(candidate.list);
         }
      }
   }
   for (int i = 0; i < sk_X509_CRL_num(found); ++i) {
      WarnIfExpired(sk_X509_CRL_value(found, i));
   }
   return found;
}

void RevocationLists::ReadFiles(const X509_NAME* issuer) {
   std::vector<std::string> files, folders;
   {
      // Works on copies, because ReadFile takes the mutex itself and reads from the disk.
      const Platform::MutexLock lock(_mutex);
      files = _files;
      folders = _folders;
   }
   for (const std::string& path : files) {
      ReadFile(path);
   }
   if (folders.empty()) {
      return;
   }
   const unsigned long hash = X509_NAME_hash_ex(issuer, nullptr, nullptr, nullptr);
   for (const std::string& folder : folders) {
      for (int i = 0;; ++i) {
         char name[32];
         // The naming scheme of OpenSSL's hashed folders: a hash of 0x1a2b gives 00001a2b.r0, then
         // 00001a2b.r1, and so on up to the first number that is missing.
         snprintf(name, sizeof name, "%08lx.r%d", hash, i);
         const std::string path = Platform::JoinPath(folder, name);
         Platform::FileStatus status;
         const bool exists = Platform::GetFileStatus(path, status);
         {
            const Platform::MutexLock lock(_mutex);
            // A first file that is gone but was read before is still passed to ReadFile, so that
            // its loss gets noticed; the loop ends after it.
            if (!exists && (i > 0 || !_sources.contains(path))) {
               break;
            }
            std::shared_ptr<AuthorityFile>& file = _sources[path].file;
            // An existing AuthorityFile is kept, since ReadFile compares the number of its reading
            // with the last one seen.
            if (!file) {
               file = std::make_shared<AuthorityFile>(path);
            }
         }
         ReadFile(path);
         if (!exists) {
            break;
         }
      }
   }
}

void RevocationLists::ReadFile(const std::string& path) {
   std::shared_ptr<AuthorityFile> file;
   {
      const Platform::MutexLock lock(_mutex);
      file = _sources[path].file;
   }
   // Outside the lock, as this may read from the disk.
   const std::shared_ptr<const AuthorityFile::Contents> contents = file->Get();
   bool hasLostLists = false;
   {
      const Platform::MutexLock lock(_mutex);
      Source& source = _sources[path];
      // Another thread may have entered a later reading in the meantime, which an earlier one must
      // not undo. Contents that have not changed also end here, so their warnings are not
      // repeated.
      if (contents->number <= source.lastReading) {
         return;
      }
      source.lastReading = contents->number;
      if (contents->failure.empty()) {
         // The new reading replaces the candidates of this file together with the strangers noted
         // for them, so its lists are judged afresh. Those in force are not touched, and after a
         // failure the old candidates stay as well.
         std::erase_if(_candidates, [&](const Candidate& old) { return old.path == path; });
         for (const CrlHandle& list : contents->lists) {
            _candidates.push_back({Share(list.get()), path});
         }
         // True at the change from some lists to none, so a file that stays without lists is
         // reported once.
         hasLostLists =
               std::exchange(source.hadLists, !contents->lists.empty()) && contents->lists.empty();
      }
   }
   if (!contents->failure.empty()) {
      LogDefault(Logger::kWarning,
                 "The revocation lists in %1 cannot be read, and the earlier ones stand: %2", path,
                 contents->failure);
   } else if (hasLostLists) {
      LogDefault(Logger::kWarning, "%1 has no revocation list any more, and the earlier ones stand",
                 path);
   }
   for (const CrlHandle& list : contents->lists) {
      if (!HasBegun(list.get())) {
         WarnOf(path, list.get(), "begins later");
      }
   }
}

// The oldest first.
std::vector<RevocationLists::Candidate> RevocationLists::GetCandidates(X509_STORE_CTX* context,
                                                                       const X509_NAME* issuer) {
   std::vector<Candidate> candidates;
   // Lists that the store has from elsewhere. They carry no path, and the handles take over their
   // references, so that afterwards the stack alone is freed.
   STACK_OF(X509_CRL)* const others =
         _hasOthers ? X509_STORE_CTX_get1_crls(context, issuer) : nullptr;
   for (int i = 0; i < sk_X509_CRL_num(others); ++i) {
      candidates.push_back({CrlHandle(sk_X509_CRL_value(others, i)), ""});
   }
   sk_X509_CRL_free(others);
   const Platform::MutexLock lock(_mutex);
   // These lists are fetched anew for each lookup and have no entry in _candidates that could
   // remember a verdict. Dropping those that one in force already covers saves checking their
   // signatures each time. The signer is not known yet, so the key identifier stands in for it.
   std::erase_if(candidates, [this](const Candidate& other) TARVEX_REQUIRES(_mutex) {
      return std::ranges::any_of(_inForce, [list = other.list.get()](const InForce& known) {
         return IsFrom(list, X509_CRL_get_issuer(known.list.get())) &&
                HaveSame(NID_authority_key_identifier, list, known.list.get()) &&
                CanReplace(known.list.get(), list) && CompareAge(list, known.list.get()) <= 0;
      });
   });
   for (const Candidate& candidate : _candidates) {
      if (IsFrom(candidate.list.get(), issuer)) {
         Candidate& copy =
               candidates.emplace_back(Candidate{Share(candidate.list.get()), candidate.path});
         // Tells Judge which authorities have been tried in vain.
         for (const X509Handle& stranger : candidate.strangers) {
            copy.strangers.push_back(Share(stranger.get()));
         }
      }
   }
   // In this order each newer list replaces the one before it. The other way round, the older ones
   // would be reported as older than the one in force.
   std::ranges::stable_sort(candidates, [](const Candidate& a, const Candidate& b) {
      return CompareAge(a.list.get(), b.list.get()) < 0;
   });
   return candidates;
}

void RevocationLists::Judge(Candidate& candidate, const std::vector<X509Handle>& authorities) {
   X509_CRL* const list = candidate.list.get();
   X509* signer = nullptr;
   const size_t knownStrangers = candidate.strangers.size();
   for (const X509Handle& authority : authorities) {
      const auto isThis = [&](const X509Handle& known) {
         return X509_cmp(known.get(), authority.get()) == 0;
      };
      // The key of this authority did not fit in an earlier handshake, so the costly check is not
      // repeated.
      if (std::ranges::any_of(candidate.strangers, isThis)) {
         continue;
      }
      if (X509_CRL_verify(list, X509_get0_pubkey(authority.get())) == 1) {
         signer = authority.get();
         break;
      }
      candidate.strangers.push_back(Share(authority.get()));
   }
   // No authority was tried that had not been tried before, so there is nothing to record or
   // report.
   if (!signer && candidate.strangers.size() == knownStrangers) {
      return;
   }
   const char* problem = nullptr;
   bool isFirst = false;  // of the handshakes that judge the list at the same time
   {
      const Platform::MutexLock lock(_mutex);
      // Found by its address, since the copies share the list object. It may be missing: another
      // handshake has put the list in force, the file was read again, or the list came from the
      // store itself.
      const auto own = std::ranges::find_if(
            _candidates, [list](const Candidate& next) { return next.list.get() == list; });
      if (signer) {
         problem = PutInForce(list, signer);
         isFirst = own != _candidates.end();
         if (isFirst) {
            _candidates.erase(own);
         }
      } else if (own != _candidates.end() && own->strangers.size() < candidate.strangers.size()) {
         problem = "is signed by no authority known so far";
         isFirst = own->strangers.empty();
         own->strangers.clear();
         for (const X509Handle& stranger : candidate.strangers) {
            own->strangers.push_back(Share(stranger.get()));
         }
      }
   }
   if (problem && isFirst) {
      WarnOf(candidate.path, list, problem);
   }
}

const char* RevocationLists::PutInForce(X509_CRL* list, X509* authority) {
   // The caller holds the mutex. Name and key must both agree, so an authority with an old and a
   // new key has lists in force for each.
   const auto isFromHere = [&](const InForce& known) {
      return IsFrom(list, X509_CRL_get_issuer(known.list.get())) &&
             HaveSameKey(authority, known.authority.get());
   };
   for (const InForce& known : _inForce) {
      X509_CRL* const old = known.list.get();
      if (!isFromHere(known) || !CanReplace(old, list)) {
         continue;
      }
      // The same list again, perhaps from a second file: it is in force already, which is no
      // problem to report.
      if (X509_CRL_match(list, old) == 0) {
         return nullptr;
      }
      if (CompareAge(list, old) < 0) {
         // A delta list older than the full one is normal, as the full list already contains its
         // changes, so it is dropped without a word.
         return IsDelta(list) && !IsDelta(old) ? nullptr : "is older than the one in force";
      }
      // The newer list may end sooner. If it ended on 1 May and the old one runs until 30 June,
      // the old one stays in force on 15 May.
      if (HasExpired(list) && !HasExpired(old) && !IsDelta(list)) {
         return "has expired before the one in force";
      }
   }
   // The question is now whether the new list can replace the old, the reverse of the loop above.
   // A full list removes older full and delta lists, a delta list just those with the same
   // beginning, so a full list and its deltas stand side by side.
   std::erase_if(_inForce, [&](const InForce& known) {
      return isFromHere(known) && CanReplace(list, known.list.get()) &&
             CompareAge(known.list.get(), list) <= 0;
   });
   // Both get references of their own, since the list may leave the candidates and the authority
   // may belong to the chain of a handshake that ends.
   _inForce.push_back({Share(list), Share(authority)});
   return nullptr;
}

}  // namespace Tarvex::Ssl
