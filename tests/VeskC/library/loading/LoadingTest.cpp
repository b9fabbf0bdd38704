/*
 * Loads the built library with dlopen, as an application would at run time, and looks its
 * functions up by name. The tests compare the exports with the header, check the log that traced
 * calls leave behind, and unload the library while a thread that used it still runs. The real
 * functions appear only inside decltype, which gives the pointer types without calling or linking
 * them.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <stdlib.h>

#include <fstream>
#include <future>
#include <iterator>
#include <regex>
#include <string>
#include <thread>

#include "VeskC/VeskC.h"
#include "support/TemporaryFolder.h"

namespace {

std::string Read(const char* path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST(Library, OffersWhatItsHeaderDeclares) {
  void* const library = dlopen(VESK_LIBRARY, RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();
  const std::string header = Read(VESK_HEADER);
  // Neither a semicolon nor a parenthesis may come between the export macro and the name, which
  // keeps a match inside one declaration. Line breaks are allowed there, so the return type may
  // stand on a line of its own.
  const std::regex declaration("VESK_EXPORT[^;(]*\\b(Vesk\\w+)\\(");
  int functions = 0;
  for (std::sregex_iterator found(header.begin(), header.end(), declaration), end; found != end; ++found) {
    EXPECT_TRUE(dlsym(library, found->str(1).c_str())) << found->str(1);
    ++functions;
  }
  // Without a fixed number, an expression that finds nothing would pass. The number has to change
  // along with the functions that the header declares.
  EXPECT_EQ(functions, 88);
  dlclose(library);
}

TEST(Library, TracesCalls) {
  const vesk::test::TemporaryFolder folder;
  // The folder and the level are set before dlopen. OSTREL_VERBOSE follows between the calls, so
  // one log holds lines in both styles: the first call's with a line number alone, the later ones'
  // with the file name in front.
  setenv("OSTREL_LOGDIR", folder.c_str(), 1);
  setenv("OSTREL_LOG_LEVEL", "trace", 1);
  void* const library = dlopen(VESK_LIBRARY, RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();
  const auto get = reinterpret_cast<decltype(&VeskGetVersion)>(dlsym(library, "VeskGetVersion"));
  const auto close = reinterpret_cast<decltype(&VeskCloseConnection)>(dlsym(library, "VeskCloseConnection"));
  VESK_VERSION version;
  // The version of the client library can be had without a connection, hence the null. The later
  // call passes null for the result as well, to get a failure into the log.
  EXPECT_EQ(get(nullptr, eVeskVersionPart_ClientLibrary, &version), eVeskRS_Success);
  EXPECT_EQ(+version.major, 6);
  setenv("OSTREL_VERBOSE", "1", 1);
  get(nullptr, eVeskVersionPart_ClientLibrary, nullptr);
  close(nullptr);
  dlclose(library);
  unsetenv("OSTREL_VERBOSE");

  // Each line tells the line of the source that it is about.
  const std::string log = Read((folder / "veskc_log.txt").c_str());
  // The first pattern wants two neighbouring lines, since a dot doesn't match a line break. The
  // lookahead (?!\1:) rejects a return line that repeats the number of the entry line. The other
  // two cover a returned failure and an exception.
  const char* const lines[] = {
      R"(\] (\d+): VeskGetVersion\(\) \.\.\.\n.*\] (?!\1:)\d+: VeskGetVersion\(\) return 0\n)",
      R"(\] Connections\.cpp,\d+: VeskGetVersion\(\) return -503250943\n)",
      R"(\] Connections\.cpp,(\d+): VeskCloseConnection\(\) exception\n)"};
  for (const char* const line : lines)
    EXPECT_TRUE(std::regex_search(log, std::regex(line))) << line << "\n" << log;
}

TEST(Library, GoesWhileAThreadThatUsedItLives) {
  void* const library = dlopen(VESK_LIBRARY, RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();
  // Two signals fix the order: the thread sets used after its last call into the library, and the
  // main thread sets gone after the library is unloaded and the check is done. The thread ends
  // only after that.
  std::promise<void> used, gone;
  std::thread thread([&] {
    const auto create =
        reinterpret_cast<decltype(&VeskCreateConnection)>(dlsym(library, "VeskCreateConnection"));
    const auto open = reinterpret_cast<decltype(&VeskOpenConnection)>(dlsym(library, "VeskOpenConnection"));
    const auto poll = reinterpret_cast<decltype(&VeskPollConnection)>(dlsym(library, "VeskPollConnection"));
    const auto destroy =
        reinterpret_cast<decltype(&VeskDestroyConnection)>(dlsym(library, "VeskDestroyConnection"));
    VESK_CONNECTION connection;
    VESK_CONNECTION_MESSAGE message;
    EXPECT_EQ(create(nullptr, &connection), eVeskRS_Success);
    EXPECT_EQ(open(connection), eVeskRS_Success);
    poll(connection, 10, &message);  // this machine may run a service or not
    destroy(connection);
    used.set_value();
    gone.get_future().wait();
  });
  used.get_future().wait();
  dlclose(library);
  // With glibc, a thread_local destructor that is still pending keeps its library mapped after
  // dlclose, so the name would still be listed here.
  EXPECT_THAT(Read("/proc/self/maps"), testing::Not(testing::HasSubstr("libVeskC")));
  gone.set_value();
  thread.join();
}

}  // namespace
