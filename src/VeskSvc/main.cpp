#include "VeskSvc/ServiceInterface.h"

int main(int argc, char** argv) { return vesk::ServiceInterface().Main(argc, argv); }
