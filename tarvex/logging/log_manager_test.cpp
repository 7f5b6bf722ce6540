/*
 * Exercises the shared log manager through its public pointer: levels are set by name, by prefix
 * or from XML and read back from loggers. Settings outlive the loggers and the tests, so the two
 * tests use different name beginnings, Mgr and Cfg.
 */
#include "tarvex/logging/log_manager.h"

#include <gtest/gtest.h>

#include "tarvex/config/config_factory.h"

using namespace Tarvex;
using namespace Tarvex::Service;

TEST(LogManager, SetsLevelsByNameAndPrefix) {
   LogManager& manager = *LogManager::sInstance;
   const Ref<Logger> root = CreateLogger("Mgr");
   root->SetLevel(Logger::kInfo);
   const Ref<Logger> quiet = root->CreateLogger("MgrNetSvc");
   const Ref<Logger> client = root->CreateLogger("MgrNet.Client");
   quiet->SetLevel(Logger::kQuiet);

   manager.SetLogLevel("MgrNet", "Verbose", true);  // no level name
   EXPECT_EQ(client->GetLevel(), Logger::kInfo);
   manager.SetLogLevel("MgrNet", "verbose", true);
   EXPECT_EQ(client->GetLevel(), Logger::kVerbose);
   EXPECT_EQ(quiet->GetLevel(), Logger::kQuiet);
   EXPECT_EQ(root->GetLevel(), Logger::kInfo);
   // The quiet logger was passed over, but a new one of the same name takes the stored prefix
   // setting.
   EXPECT_EQ(root->CreateLogger("MgrNetSvc")->GetLevel(), Logger::kVerbose);

   // The exact setting decides for its name, whatever comes after.
   manager.SetLogLevel("MgrNetSvc", "error", false);
   // Unlike a prefix, an exact name reaches a quiet logger.
   EXPECT_EQ(quiet->GetLevel(), Logger::kError);
   // Case counts, so no logger here begins with this prefix. The next call, with the shorter
   // "MgrNet", drops the setting again.
   manager.SetLogLevel("MgrNets", "trivia", true);
   manager.SetLogLevel("MgrNet", "warning", true);
   EXPECT_EQ(root->CreateLogger("MgrNetSvc")->GetLevel(), Logger::kError);

   const std::vector<std::pair<std::string, std::string>> levels{{"MgrNet.Client", "warning"},
                                                                 {"MgrNetSvc", "warning"}};
   EXPECT_EQ(manager.GetLogLevels("MgrNet"), levels);

   // A shorter prefix replaces the longer ones, and forgetting it leaves what loggers have.
   manager.SetLogLevel("MgrN", "panic", true);
   manager.RemoveLogLevel("MgrN", true);
   EXPECT_EQ(client->GetLevel(), Logger::kPanic);
   // "MgrN" had erased "MgrNet", so after its removal no prefix is left and the level of the root
   // applies.
   EXPECT_EQ(root->CreateLogger("MgrNet.Other")->GetLevel(), Logger::kInfo);
   manager.RemoveLogLevel("MgrNetSvc", false);
}

TEST(LogManager, TakesLevelsFromTheConfiguration) {
   std::string text = R"(<config>
      <level id="1"><logName>CfgNet</logName><logLevel>trivia</logLevel><prefix>true</prefix></level>
      <level id="2"><logName>CfgNet.Client</logName></level>
      <level id="3"><logName>CfgDisk</logName><logLevel>error</logLevel></level>
   </config>)";
   Ref<Config> config;
   CreateXmlStringConfig(text, config, false);
   config->Load();
   const Ref<Logger> client = CreateLogger("CfgNet.Client");
   LogManager::sInstance->Configure(nullptr);
   LogManager::sInstance->Configure(config.Get());
   // Comes from the prefix in node 1, as node 2 has no level and is skipped.
   EXPECT_EQ(client->GetLevel(), Logger::kTrivia);
   EXPECT_EQ(CreateLogger("CfgDisk")->GetLevel(), Logger::kError);
   // Node 3 has no prefix flag, so it is exact and does not reach the longer name.
   EXPECT_NE(CreateLogger("CfgDisk2")->GetLevel(), Logger::kError);
}
