#include "tarvex/platform/pam.h"

#include <security/pam_appl.h>
#include <string.h>

#include <cstdlib>

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

namespace {

void Free(pam_response* responses, int count) {
   for (int i = 0; i < count; ++i) {
      if (responses[i].resp) {
         explicit_bzero(responses[i].resp, strlen(responses[i].resp));
         free(responses[i].resp);
      }
   }
   free(responses);
}

// Gives the password to whoever asks for a secret. Other questions nobody could answer.
int Converse(int count, const pam_message** messages, pam_response** answer, void* password) {
   auto* const responses = static_cast<pam_response*>(calloc(count, sizeof(pam_response)));
   if (!responses) {
      return PAM_BUF_ERR;
   }
   for (int i = 0; i < count; ++i) {
      const int style = messages[i]->msg_style;
      if (style == PAM_PROMPT_ECHO_OFF) {
         responses[i].resp = strdup(static_cast<const char*>(password));
      }
      if (style == PAM_PROMPT_ECHO_ON || (style == PAM_PROMPT_ECHO_OFF && !responses[i].resp)) {
         Free(responses, count);
         return PAM_CONV_ERR;
      }
   }
   *answer = responses;  // the caller's from here on
   return PAM_SUCCESS;
}

void DoNotDelay(int, unsigned, void*) {}

}  // namespace

int32_t CheckWithPam(const std::string& account, const char* password, const char* folder) {
   const pam_conv conversation{Converse, const_cast<char*>(password ? password : "")};
   pam_handle_t* handle = nullptr;
   if (pam_start_confdir("tarvex", account.c_str(), &conversation, folder, &handle) !=
       PAM_SUCCESS) {
      return kErrorLogonFailure;
   }
   void (*const delay)(int, unsigned, void*) = DoNotDelay;
   pam_set_item(handle, PAM_FAIL_DELAY, reinterpret_cast<const void*>(delay));
   int32_t error = kErrorLogonFailure;
   int result = pam_authenticate(handle, PAM_SILENT | PAM_DISALLOW_NULL_AUTHTOK);
   if (result == PAM_SUCCESS) {
      result = pam_acct_mgmt(handle, PAM_SILENT | PAM_DISALLOW_NULL_AUTHTOK);
      switch (result) {
         case PAM_SUCCESS:
            error = kErrorNone;
            break;
         case PAM_NEW_AUTHTOK_REQD:
            error = kErrorPasswordMustChange;
            break;
         case PAM_ACCT_EXPIRED:
            error = kErrorAccountExpired;
            break;
         case PAM_PERM_DENIED:
            error = kErrorLogonTypeNotGranted;
            break;
      }
   }
   pam_end(handle, result);
   return error;
}

}  // namespace Tarvex::Platform
