#pragma once

#include <filesystem>

#include "tarvex/tarvex.h"

// The demo's SOAP service, which wsdl/echo.wsdl describes: it echoes texts, and knows who has
// logged in. "soap" in the configuration says where and who may; the folder of documents is seen
// from the given one. Throws when the port cannot be had.
Tarvex::Ref<Tarvex::Soap::SoapSvc> StartSoapService(const std::filesystem::path& folder);
