#pragma once

#include "tarvex/lib/lock/lock_core.h"
#include "tarvex/lib/lock/lock_header.h"

struct MXUserExclLock : MXUserHeader {
   using MXUserHeader::MXUserHeader;
   MXUserLockCore core;
};

struct MXUserRecLock : MXUserHeader {
   using MXUserHeader::MXUserHeader;
   MXUserLockCore core;
   std::atomic<uint32_t> references{1};
};
