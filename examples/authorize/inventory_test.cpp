#include "inventory.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>

#include "commands.h"

namespace {

class InventoryTest : public testing::Test {
protected:
   InventoryTest() { _folder = mkdtemp(_folder.data()); }
   ~InventoryTest() override { std::filesystem::remove_all(_folder); }

   std::string File() const { return _folder + "/inventory.db"; }
   std::unique_ptr<Commands> Start() const { return Start(Tarvex::MakeRef<Inventory>(File())); }
   static std::unique_ptr<Commands> Start(Ref<Inventory> inventory) {
      const auto directory = Tarvex::MakeRef<Tarvex::Authorize::UserDirectoryWindows>();
      EXPECT_TRUE(directory->Init(false, false, "", ""));
      return std::make_unique<Commands>(std::move(inventory), directory);
   }

   std::string _folder = testing::TempDir() + "inventory.XXXXXX";
};

using Dialogue = std::vector<std::pair<std::string, std::string>>;

void Expect(Commands& commands, const Dialogue& dialogue) {
   for (const auto& [command, answer] : dialogue) {
      EXPECT_EQ(commands.Run(command), answer) << command;
   }
}

}  // namespace

TEST_F(InventoryTest, AnswersFromItsFileAfterARestart) {
   const Dialogue rights{{"connect s daemon", "welcome daemon"},
                         {"check s web Service.Restart", "yes"},
                         {"check s mail Service.Restart", "no"},
                         {"check s mail System.View", "no"},
                         {"check s inventory System.View", "yes"},
                         {"roles web", "daemon Operator+, sudo (group) Admin+"}};
   auto commands = Start();
   Expect(*commands, {{"connect s daemon", "welcome daemon"},
                      {"check s web Service.Restart", "no"},
                      {"grant rack1 daemon Operator propagate", "granted"}});
   Expect(*commands, rights);
   commands.reset();
   commands = Start();
   Expect(*commands, rights);
   Expect(*commands, {{"move web mail", "moved"},
                      {"move mail web", "refused"},
                      {"check s web Service.Restart", "yes"},
                      {"revoke rack1 daemon", "revoked"},
                      {"check s web Service.Restart", "no"},
                      {"revoke inventory sudo", "refused: nobody else may do everything"},
                      {"disconnect s", "goodbye"},
                      {"check s web Service.Restart", "refused: no session s"}});
}

TEST_F(InventoryTest, GivesTheRightsOfGroups) {
   const auto commands = Start();
   Expect(*commands, {{"connect s daemon", "welcome daemon"},
                      {"grant services nogroup Operator propagate", "granted"},
                      {"check s web Service.Restart", "no"},
                      {"connect n nobody", "welcome nobody"},
                      {"check n web Service.Restart", "yes"},
                      {"roles services", "nogroup (group) Operator+, sudo (group) Admin+"}});
}

TEST_F(InventoryTest, RefusesChangesAndKeepsAnsweringWhileTheFileIsLocked) {
   const auto commands = Start();
   Expect(*commands, {{"connect s daemon", "welcome daemon"},
                      {"grant services daemon Operator propagate", "granted"}});
   Database other(File());
   other.Run("BEGIN EXCLUSIVE");
   Expect(*commands, {{"grant mail daemon NoAccess", "refused: the file cannot be changed"},
                      {"revoke services daemon", "refused: the file cannot be changed"},
                      {"move web machines", "refused"},
                      {"check s web Service.Restart", "yes"},
                      {"check s mail Service.Restart", "yes"}});
   other.Run("COMMIT");
   Expect(*commands,
          {{"grant mail daemon NoAccess", "granted"}, {"check s mail Service.Restart", "no"}});
}

// Others change the tree while the manager changes rights.
TEST_F(InventoryTest, KeepsAMoveWhenAChangeOfRightsIsUndone) {
   const auto inventory = Tarvex::MakeRef<Inventory>(File());
   const auto commands = Start(inventory);
   ASSERT_TRUE(inventory->BeginTransaction());
   const bool moved = inventory->Move("web", "machines");
   ASSERT_TRUE(inventory->AbortTransaction());
   {
      Database file(File());
      auto stored = file.Query("SELECT parent FROM entity WHERE id = 'web'");
      ASSERT_TRUE(stored.Next());
      EXPECT_EQ(stored.Text(0), moved ? "machines" : "services");
   }
   EXPECT_TRUE(inventory->Move("web", "machines"));
}

TEST_F(InventoryTest, DoesNotStartWithAPartOfItsFile) {
   const Dialogue rights{{"roles mail", "daemon NoAccess, sudo (group) Admin+"}};
   auto commands = Start();
   Expect(*commands, {{"grant mail daemon NoAccess", "granted"}});
   Expect(*commands, rights);
   commands.reset();
   std::filesystem::copy(File(), File() + ".whole");
   std::filesystem::resize_file(File(), std::filesystem::file_size(File()) - 1000);
   EXPECT_THROW(Start(), Tarvex::Exception);
   std::filesystem::rename(File() + ".whole", File());
   Database(File()).Run("PRAGMA foreign_keys = OFF; DELETE FROM entity WHERE id = 'inventory'");
   EXPECT_THROW(Start(), Tarvex::Exception);
   Database(File()).Run("INSERT INTO entity VALUES ('inventory', NULL, NULL)");
   Expect(*Start(), rights);
}

TEST_F(InventoryTest, DropsWhatSomebodySpoiled) {
   Start();
   Database(File()).Run(R"(
      PRAGMA foreign_keys = OFF;
      INSERT INTO permission VALUES (10, 'gone', 'daemon', 0, -1, 1, 0),
         (11, 'web', 'daemon', 0, 77, 1, 0), (12, 'mail', 'daemon', 0, 1, 1, 0))");
   const auto commands = Start();
   Expect(*commands, {{"connect s daemon", "welcome daemon"},
                      {"check s web Service.Restart", "no"},
                      {"check s mail Service.Restart", "yes"}});
   auto left = Database(File()).Query("SELECT group_concat(id) FROM permission WHERE id >= 10");
   ASSERT_TRUE(left.Next());
   EXPECT_EQ(left.Text(0), "12");
}
