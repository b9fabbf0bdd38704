#include <cstdlib>

#include "VeskSvc/ServiceInterface.h"
#include "log/Background.h"

int main(int argc, char** argv) {
  const int code = vesk::ServiceInterface().Main(argc, argv);
  const bool written = zorvalith::log::finish_writing();
  // `exit` would wait for the output, and destroy what a client's request may still use.
  if (!written || vesk::ServerMain::HasLeftWork()) std::_Exit(code);
  return code;
}
