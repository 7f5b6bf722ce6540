// A host that calls what no example does.

#include "tarvex/ostrel.h"
#include "tarvex/tarvex.h"

#if defined(VERIFY) || defined(NOT_REACHED)
#error "Hosts have macros of their own."
#endif

using namespace Tarvex;

namespace {

class OwnSession : public System::LockableObjectImpl, public SessionMixin {
protected:
   void FinalDecRef() override { NotifySessionClosed(); }
};

// No va_end follows, because control does not come back from Vpanic; the [[noreturn]] promise
// rests on that.
[[noreturn]] void End(const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Vpanic(format, arguments);
}

// Needs a manager, which needs a host's storage.
bool LetAuditorsView(Authorize::AuthorizeManager& manager, Authorize::AuthEntity* entity) {
   manager.CreateACE(entity, "auditors", true, Authorize::kReadOnlyRole, true);
   Ref<Authorize::UserData> user;
   return manager.GetUserData(nullptr, user) ||
          manager.HasEntityPrivilege(user.Get(), entity, "System.View") ||
          manager.HasEntityPrivilege(nullptr, entity, "System.View");
}

// Time problems come first: a mask with both kSSLProblemTime and kSSLProblemSelfSigned gives
// "expired". The refusal's own text is used when neither group has a bit set.
std::string Explain(const Ssl::SSLVerifyException& refusal) {
   const uint64_t problems = refusal.GetProblemMask();
   if (problems & (kSSLProblemTime | kSSLProblemChainTime)) {
      return "expired";
   }
   constexpr uint64_t kUnknown =
         kSSLProblemSelfSigned | kSSLProblemUntrustedRoot | kSSLProblemIncompleteChain;
   return problems & kUnknown ? "from an unknown authority" : refusal.GetProblemText();
}

// Compares addresses at the end: the reference has to lead to the very node that the signature was
// created for, not to an equal one.
bool CanSign() {
   using namespace Xml::Security;
   Ref<Xml::ElementNode> root;
   Xml::CreateElementNode("", "order", root);
   Ref<Signature> signature;
   CreateBlankSignature(root.Get(), kExclusiveCanonicalization, kRsaSha256, "", signature);
   Ref<SignatureReference> reference;
   signature->AddReference("", kSha256, reference);
   return reference->GetReferent() == root.Get();
}

}  // namespace

int main(int count, char**) {
   Ref<Authorize::AuthorizeManager> manager;
   Authorize::AuthorizeManager::GetInstance(manager);
   // Without a manager the right-hand side is not evaluated, so a null Ref is not dereferenced and
   // the other checks still run.
   if (manager && LetAuditorsView(*manager, nullptr)) {
      End("%d", count);
   }
   char line[] = "Written by the host\n";
   BaseLogFunc(112, line);
   // A null result is the expected one. A token that does come is closed before the panic.
   if (Platform::Identity* nobody = Auth_AuthenticateUser("nobody\n", "")) {
      Auth_CloseToken(nobody);
      Panic("Logged on without an account");
   }
   System::CheckThreadLimits({}, {});
   System::CompressFile("missing", "missing.gz", 1);
   System::DecompressFile("missing.gz", "missing");
   unsigned char digest[32];
   // With a length of 0 no input is read, so the uninitialised digest can be both input and
   // output. SHA-256 of no bytes begins with 0xe3, which the return statement checks.
   ostrel_SHA256(digest, 0, digest);
   const bool differ = MakeRef<OwnSession>()->GetId() != MakeRef<DummySession>()->GetId();
   const Ssl::SSLVerifyException refusal("", "", "", nullptr, false, kSSLProblemTime, "");
   return differ && digest[0] == 0xe3 && CanSign() && Explain(refusal) == "expired" ? 0 : 1;
}
