/*
 * Keeps the parsed contents of a PEM file and hands them out as shared, constant objects, so a
 * caller may go on using an old reading after a new one has replaced it. Get compares the file's
 * status with that of the last reading, lets one thread read without holding the mutex, and
 * publishes the result under it.
 */
#include "tarvex/lib/ssl/authority_file.h"

#include <utility>

#include "tarvex/lib/report/wait_scope.h"

using namespace Tarvex;

namespace {

using InfoHandle = std::unique_ptr<STACK_OF(X509_INFO), void (*)(STACK_OF(X509_INFO)*)>;

// Nobody is at the terminal to answer for an encrypted key that lies in the file.
int HasNoPassPhrase(char*, int, int, void*) {
   return -1;
}

void Read(const std::string& path, AuthorityFile::Contents& contents) {
   const CryptoErrorScope errors;
   const BioHandle file(BIO_new_file(path.c_str(), "r"));
   contents.isOpened = file != nullptr;
   const InfoHandle read(
         file ? PEM_X509_INFO_read_bio(file.get(), nullptr, HasNoPassPhrase, nullptr) : nullptr,
         [](STACK_OF(X509_INFO) * infos) { sk_X509_INFO_pop_free(infos, X509_INFO_free); });
   if (!read) {
      char text[256];
      ERR_error_string_n(ERR_get_error(), text, sizeof text);
      contents.failure = text;
      return;
   }
   for (int i = 0; i < sk_X509_INFO_num(read.get()); ++i) {
      X509_INFO* const info = sk_X509_INFO_value(read.get(), i);
      if (info->x509) {
         // The pointer is taken out of the entry, which would otherwise free the certificate along
         // with the stack.
         contents.certificates.emplace_back(std::exchange(info->x509, nullptr));
      }
      if (info->crl) {
         contents.lists.emplace_back(std::exchange(info->crl, nullptr));
      }
   }
   if (contents.certificates.empty() && contents.lists.empty()) {
      contents.failure = "no certificate or revocation list found";
   }
}

bool IsSame(const Platform::FileStatus& a, const Platform::FileStatus& b) {
   // Inode and device tell a file that was moved into place from the old one, even when size and
   // time agree.
   return a.inode == b.inode && a.device == b.device && a.size == b.size &&
          a.modified == b.modified;
}

}  // namespace

std::shared_ptr<const AuthorityFile::Contents> AuthorityFile::Get() {
   // From before the reading: what is written meanwhile makes another one.
   Platform::FileStatus status = {};
   Platform::GetFileStatus(_path, status);
   bool isReader = false;
   auto contents = std::make_shared<Contents>();
   {
      const Platform::MutexLock lock(_mutex);
      if (_contents && (_isBeingRead || (_contents->isOpened && IsSame(status, _status)))) {
         return _contents;
      }
      // The first thread to find the flag unset becomes the reader.
      isReader = !std::exchange(_isBeingRead, true);
      contents->number = _contents ? _contents->number + 1 : 1;
   }
   // Only a thread that found no contents at all gets here; the others already left with the old
   // ones.
   if (!isReader) {
      const WaitScope scope;
      const Platform::MutexLock lock(_mutex);
      while (!_contents) {
         _wasRead.Wait(_mutex);
      }
      return _contents;
   }
   try {
      Read(_path, *contents);
   } catch (const std::exception& exception) {
      // Half a reading is not shown. The exception must end here, or `_isBeingRead` would stay set
      // and the waiting threads would never wake.
      contents->certificates.clear();
      contents->lists.clear();
      contents->failure = exception.what();
   }
   const Platform::MutexLock lock(_mutex);
   _isBeingRead = false;
   _status = status;
   // The same failure once more is no other reading, which would be told again.
   if (!_contents || contents->isOpened || contents->failure != _contents->failure) {
      // When the file fails to open with the same words again, the old object stays, and its
      // number with it.
      _contents = contents;
   }
   _wasRead.NotifyAll();
   return _contents;
}
