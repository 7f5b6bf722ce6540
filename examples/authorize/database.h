#pragma once

#include <sqlite3.h>

#include <initializer_list>
#include <memory>
#include <string>
#include <variant>

// A connection to an SQLite file. One thread at a time may use it: what another one changed would
// end up in the same transaction.
class Database {
public:
   using Value = std::variant<int64_t, std::string>;

   // The rows of a query. Errors are exceptions.
   class Rows {
   public:
      bool Next();
      int32_t Number(int column) const { return sqlite3_column_int(_statement.get(), column); }
      std::string Text(int column) const;

   private:
      friend class Database;
      Rows(sqlite3* connection, const char* sql, std::initializer_list<Value> values);

      struct Finalize {
         void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
      };
      sqlite3* const _connection;
      std::unique_ptr<sqlite3_stmt, Finalize> _statement;
   };

   explicit Database(const std::string& path);

   Rows Query(const char* sql, std::initializer_list<Value> values = {});
   // False when the file refuses the change: it is locked, full, or a rule forbids it.
   bool Change(const char* sql, std::initializer_list<Value> values = {});
   // Runs several statements.
   void Run(const char* sql);

private:
   struct Close {
      void operator()(sqlite3* connection) const { sqlite3_close_v2(connection); }
   };
   std::unique_ptr<sqlite3, Close> _connection;
};
