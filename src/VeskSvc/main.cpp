#include <cstdlib>

#include "VeskSvc/ServiceInterface.h"
#include "log/Background.h"

int main(int argc, char** argv) {
  const int code = vesk::ServiceInterface().Main(argc, argv);
  if (!zorvalith::log::finish_writing()) std::_Exit(code);  // `exit` would wait for the same output
  return code;
}
