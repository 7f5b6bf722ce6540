#include "database.h"

#include <tarvex/tarvex.h>

namespace {

[[noreturn]] void Fail(sqlite3* connection) {
   throw Tarvex::IOException(sqlite3_errmsg(connection));
}

}  // namespace

Database::Rows::Rows(sqlite3* connection, const char* sql, std::initializer_list<Value> values)
      : _connection(connection) {
   sqlite3_stmt* statement = nullptr;
   if (sqlite3_prepare_v2(connection, sql, -1, &statement, nullptr) != SQLITE_OK) {
      Fail(connection);
   }
   _statement.reset(statement);
   int index = 0;
   for (const Value& value : values) {
      ++index;
      if (const auto* const text = std::get_if<std::string>(&value)) {
         sqlite3_bind_text(statement, index, text->data(), static_cast<int>(text->size()),
                           SQLITE_TRANSIENT);
      } else {
         sqlite3_bind_int64(statement, index, std::get<int64_t>(value));
      }
   }
}

bool Database::Rows::Next() {
   switch (sqlite3_step(_statement.get())) {
      case SQLITE_ROW:
         return true;
      case SQLITE_DONE:
         return false;
      default:
         Fail(_connection);
   }
}

std::string Database::Rows::Text(int column) const {
   const unsigned char* const text = sqlite3_column_text(_statement.get(), column);
   return text ? reinterpret_cast<const char*>(text) : "";
}

Database::Database(const std::string& path) {
   sqlite3* connection = nullptr;
   const int result =
         sqlite3_open_v2(path.c_str(), &connection,
                         SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr);
   _connection.reset(connection);
   if (result != SQLITE_OK) {
      Fail(connection);
   }
   // Nobody waits long for a file that is locked: changes are made under the manager's lock.
   sqlite3_busy_timeout(connection, 100);
   Run("PRAGMA foreign_keys = ON");
}

Database::Rows Database::Query(const char* sql, std::initializer_list<Value> values) {
   return Rows(_connection.get(), sql, values);
}

bool Database::Change(const char* sql, std::initializer_list<Value> values) {
   try {
      Query(sql, values).Next();
      return true;
   } catch (const Tarvex::IOException& exception) {
      Tarvex::Service::LogDefault(Tarvex::Service::Logger::kWarning, "%1: %2", sql,
                                  exception.what());
      return false;
   }
}

void Database::Run(const char* sql) {
   if (sqlite3_exec(_connection.get(), sql, nullptr, nullptr, nullptr) != SQLITE_OK) {
      Fail(_connection.get());
   }
}
