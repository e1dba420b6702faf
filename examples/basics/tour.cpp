// A walk through the library, one stop a manager.

#include <lumenfold/lumenfold.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

using namespace lumenfold;

static void showMemory() {
  const Handle block = AllocateHandle(100);
  std::printf("memory    a handle of %d bytes, %d bytes free\n", GetHandleLength(block),
              GetFreeMemoryBytes());
  DestroyHandle(block);
}

static void showTime() {
  std::uint32_t seconds = 0;
  GetLocalSecondsSince1904(&seconds);
  CalendarDate date;
  SecondsToDate(seconds, &date);

  // The timer's procedure is a lambda without captures, so it can name this variable because it is
  // static. Atomic, as the procedure may run on another thread while the loop below waits for a
  // value other than zero.
  static std::atomic<std::uint32_t> rang;
  TimerTask alarm = {.procedure = [](TimerTask*) { rang = GetTickCount60(); }};
  InstallTimerTask(&alarm);
  // Read before the timer is primed, so that the difference covers the whole wait. At 60 ticks a
  // second, 50 ms are 3 ticks.
  const std::uint32_t start = GetTickCount60();
  PrimeTimerTask(&alarm, 50);  // milliseconds
  while (rang == 0) DelayTicks(1, nullptr);
  std::printf("time      %d-%02d-%02d %02d:%02d, a timer of 50 ms ran after %u ticks\n", date.year,
              date.month, date.day, date.hour, date.minute, rang - start);
}

static void showNumbers() {
  const double rate = 44100;
  Extended80 stored;
  DoubleToExtended80(&rate, &stored);
  CountedString text;
  FormatExtendedNumber(&stored, nullptr, nullptr, text);
  // 44100 is 0xAC44 and lies between 2^15 and 2^16, so its biased exponent is 16383 + 15 = 0x400E
  // and the bytes are 40 0E AC 44.
  std::printf("numbers   %.*s Hz as sound files store it begins with %02X %02X %02X %02X\n",
              text.bytes[0], text.view().data(), stored.bytes[0], stored.bytes[1], stored.bytes[2],
              stored.bytes[3]);
}

static void showMatrices() {
  TransformMatrix matrix;
  MakeIdentityMatrix(&matrix);
  RotateMatrixAbout(&matrix, 30 * fixedOne, 0, 0);
  // The vertical coordinate comes first: this is h = 100, v = 0. Turned by 30 degrees, its
  // coordinates have the sizes 100 * cos 30 = 86.6 and 100 * sin 30 = 50.
  PointVH point{0, 100};
  MapShortPoints(&matrix, &point, 1);
  std::printf("matrices  (100, 0) turned by 30 degrees is (%d, %d)\n", point.h, point.v);
}

static void showCapabilities() {
  std::int32_t version = 0;
  GetCapability("lfim"_4cc, &version);
  // The top byte is the major number and the next one the minor: 0x02010000 prints as 2.1.
  std::printf("version   %d.%d\n", version >> 24, version >> 16 & 0xFF);
}

static void showResources() {
  char folder[] = "/tmp/lumenfold-XXXXXX";
  // mkdtemp writes the folder's real name over the X's, so the array must be writable, and
  // remove_all can use it at the end.
  const CountedString path(std::string(mkdtemp(folder)) + "/greetings");
  CreateResourceFileByName(path);
  ResourceFileRef file = OpenResourceFileByName(path);
  AddResourceToCurrentFile(NewStringHandle(CountedString("Good day")), "STR "_4cc, 128,
                           CountedString("polite"));
  CloseResourceFile(file);  // writes it

  file = OpenResourceFileByName(path);
  const Handle greeting = LoadResourceByName("STR "_4cc, CountedString("polite"));
  if (greeting) {
    // The handle holds a length and then the letters. The copy in a std::string has the closing
    // zero that %s needs.
    const std::string text(textOf(static_cast<ConstCountedText>(*greeting)));
    std::printf("resources \"%s\" comes back from a file\n", text.c_str());
  }
  CloseResourceFile(file);
  std::filesystem::remove_all(folder);
}

int main() {
  if (const int error = LibraryInitialize(0)) {
    std::printf("The library did not start: %d\n", error);
    return 1;
  }
  showCapabilities();
  showMemory();
  showTime();
  showNumbers();
  showMatrices();
  showResources();
  LibraryTerminate();
  return 0;
}
