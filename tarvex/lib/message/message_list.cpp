/*
 * Builds lists of messages whose text is put together only when it is needed. MsgList_VAppend
 * splits the id from the format, copies both and captures the arguments, so a node needs nothing
 * of its caller's later on. New nodes go to the head, so MsgList_Log prints the newest first.
 */
#include <cstring>

#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/lib/message/message_id.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"

void MsgList_VAppend(MsgList** list, const char* format, va_list arguments) {
   if (list == nullptr) {
      return;
   }
   const char* text = SkipMessageId(format);
   if (text == format) {
      // As an argument, the text keeps its percent signs unread. The format here has an id, so the
      // call comes back only once.
      MsgList_Append(list, "@&!*@*@(msg.literal)%s", format);
      return;
   }
   auto* node = static_cast<MsgList*>(Util_CallocOrPanic(1, sizeof(MsgList)));
   const char* id = format + kMessageMarker.size();
   // In "@&!*@*@(msg.a)%s" the id begins at 8 and the text at 14: 14 - 1 - 8 = 5 bytes, "msg.a".
   node->id = Util_StrndupOrPanic(id, text - 1 - id);
   node->format = Util_StrdupOrPanic(text);
   char* error = nullptr;
   if (!MsgFmt_GetArgs(text, arguments, &node->arguments, &node->count, &error)) {
      Log("%s error: %s\nformat <%s>\n", "MsgList_VAppend", error, format);
      Panic("PANIC %s:%d\n", __FILE_NAME__, __LINE__);
   }
   node->next = *list;
   *list = node;
}

void MsgList_Append(MsgList** list, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   MsgList_VAppend(list, format, arguments);
   va_end(arguments);
}

void MsgList_Free(MsgList* list) {
   while (list != nullptr) {
      MsgList* next = list->next;
      free(list->id);
      free(list->format);
      MsgFmt_FreeArgs(list->arguments, list->count);
      free(list);
      list = next;
   }
}

void MsgList_Log(const MsgList* list) {
   for (; list != nullptr; list = list->next) {
      size_t length = 0;
      const Util_Owned<> text(MsgFmt_Asprintf(&length, list->format, list->arguments, list->count));
      // Arguments that give no text leave the bare format to be logged.
      const char* shown = text != nullptr ? text.get() : list->format;
      const size_t shownLength = strlen(shown);
      const bool ended = shownLength > 0 && shown[shownLength - 1] == '\n';
      Log("[%s] %s%s", list->id, shown, ended ? "" : "\n");
   }
}
