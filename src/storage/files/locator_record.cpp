/*
 * Turns paths into colon form and back, and reads and writes the binary record of a locator.
 * Reading checks the fixed fields first and then walks the items for the path. Writing computes
 * the size beforehand and fills the fields strictly in order, so the size formula, the zero runs
 * and the offsets that readLocator seeks must change together. The two level counts that
 * writeLocator stores let relativeTarget find the target from another base.
 */
#include "storage/files/locator_record.h"

#include <algorithm>

#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::size_t shortestRecord = 156;
constexpr std::size_t itemsStart = 150;
constexpr std::size_t longestVolumeName = 27;
constexpr std::size_t longestFileName = 63;
constexpr int mostItems = 10;

constexpr std::uint16_t folderNameTag = 0;
constexpr std::uint16_t pathTag = 2;
constexpr std::uint16_t endTag = 0xFFFF;

bool isLetter(char character) {
  return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z');
}

// Swaps both characters instead of replacing one, so a second call undoes the first and a colon
// inside a name survives the way there and back.
void exchangeSeparators(std::string& path, std::size_t from) {
  for (char& each : std::span(path).subspan(std::min(from, path.size())))
    each = each == '\\' ? ':' : each == ':' ? '\\' : each;
}

// Answers at least one part, even for an empty path. X:a:b gives X, a and b; a colon at the end
// gives an empty last part.
std::vector<std::string_view> components(std::string_view path) {
  std::vector<std::string_view> parts;
  while (true) {
    const std::size_t colon = path.find(':');
    parts.push_back(path.substr(0, colon));
    if (colon == path.npos) return parts;
    path.remove_prefix(colon + 1);
  }
}

/// An item's data; none when it is absent or reaches beyond the record.
std::span<const std::uint8_t> findItem(std::span<const std::uint8_t> record, std::uint16_t wanted) {
  BigEndianReader in(record);
  in.seek(itemsStart);
  for (int i = 0; i < mostItems; ++i) {
    const std::uint16_t tag = in.u16();
    const std::uint16_t length = in.u16();
    const auto data = in.take(length);
    // Checked after the data is taken, so a length that points beyond the record ends the search
    // instead of yielding a cut item.
    if (in.failed() || tag == endTag) break;
    if (tag == wanted) return data;
    in.skip(length % 2);
  }
  return {};
}

std::size_t itemSize(std::string_view text) { return 4 + text.size() + text.size() % 2; }

void writeItem(BigEndianWriter& out, std::uint16_t tag, std::string_view text) {
  out.u16(tag);
  out.u16(static_cast<std::uint16_t>(text.size()));
  out.bytes(bytesOf(text));
  out.zeros(text.size() % 2);
}

/// A counted text in a field of its own, cut to the field's size.
void writeName(BigEndianWriter& out, std::string_view name, std::size_t longest) {
  name = name.substr(0, longest);
  out.u8(static_cast<std::uint8_t>(name.size()));
  out.bytes(bytesOf(name));
  out.zeros(longest - name.size());
}

struct Levels {
  std::int16_t up = -1, down = -1;
};

// Counts the parts behind the common beginning. From X:a:b to X:a:c:d the common parts are X and
// a, so it is 1 up and 2 down. Without a common first part both stay -1.
Levels levelsBetween(std::string_view base, std::string_view target) {
  if (base.empty()) return {};
  const auto from = components(base);
  const auto to = components(target);
  const auto [upper, lower] = std::ranges::mismatch(from, to);
  if (upper == from.begin()) return {};
  return {static_cast<std::int16_t>(from.end() - upper),
          static_cast<std::int16_t>(to.end() - lower)};
}

}  // namespace

std::string colonPath(std::string_view windowsPath) {
  std::string path(windowsPath);
  if (path.size() >= 3 && isLetter(path[0]) && path[1] == ':' && path[2] == '\\') {
    // Only the backslash goes, the drive's colon stays: X:\a\b becomes X:a\b, and the exchange
    // from index 2 makes it X:a:b.
    path.erase(2, 1);
    exchangeSeparators(path, 2);
  } else if (path.starts_with("\\\\")) {
    path[0] = '*';
    exchangeSeparators(path, 1);
  } else {
    exchangeSeparators(path, 0);
  }
  return path;
}

std::string windowsPathOfColonPath(std::string_view colonPath) {
  std::string path(colonPath);
  if (path.size() >= 2 && isLetter(path[0]) && path[1] == ':') {
    exchangeSeparators(path, 2);
    path.insert(2, 1, '\\');
  } else {
    // Asked before the exchange, which turns the colon behind the asterisk into a backslash.
    // *:server:share becomes *\server\share and then \\server\share.
    const bool isNetwork = path.starts_with("*:");
    exchangeSeparators(path, 0);
    if (isNetwork) path[0] = '\\';
  }
  return path;
}

std::optional<LocatorRecord> readLocator(std::span<const std::uint8_t> bytes) {
  if (bytes.size() < shortestRecord) return std::nullopt;
  BigEndianReader in(bytes);
  const std::uint32_t userType = in.u32();
  const std::size_t size = in.u16();
  const std::uint16_t version = in.u16();
  const std::uint16_t kind = in.u16();
  const std::uint8_t volumeLength = in.u8();
  in.seek(50);
  const std::uint8_t nameLength = in.u8();
  if (size < shortestRecord || version < 2 || kind > 1 || volumeLength < 1 ||
      volumeLength > longestVolumeName || nameLength > longestFileName)
    return std::nullopt;
  in.seek(130);
  // Braces evaluate from left to right, so the first number at 130 is the levels up. The size is
  // cut to the bytes at hand, and items are sought only within it.
  LocatorRecord record = {userType, std::min(size, bytes.size()), in.i16(), in.i16(), ""};
  const auto path = findItem(bytes.first(record.size), pathTag);
  record.path.assign(path.begin(), path.end());
  return record;
}

std::string storedPath(std::span<const std::uint8_t> bytes) {
  const auto record = readLocator(bytes);
  return record ? windowsPathOfColonPath(record->path) : std::string();
}

std::vector<std::uint8_t> writeLocator(std::string_view base, std::string_view target,
                                       std::uint32_t userType, std::int32_t directory) {
  const auto parts = components(target);
  // The folder is what stands between the last two colons.
  const std::string_view folder = parts.size() > 2 ? parts[parts.size() - 2] : "";
  // The sum exceeds what is written, and the rest stays zero. For X:a:b it is 150 + 14 + 6 + 10 +
  // 8 = 188 bytes, of which 170 are written.
  const std::size_t size = itemsStart + 14 + (folder.empty() ? 0 : itemSize(folder)) +
                           itemSize(target) + 4 * (parts.size() - 1);
  const Levels levels = levelsBetween(base, target);
  const bool isFolder = target.ends_with(':');

  std::vector<std::uint8_t> record(size);
  BigEndianWriter out(record);
  out.u32(userType);
  out.u16(static_cast<std::uint16_t>(size));
  out.u16(2);
  out.u16(isFolder);
  writeName(out, parts.front(), longestVolumeName);
  out.zeros(6);
  out.u16(0xFFFF);
  out.u16(static_cast<std::uint16_t>(directory));
  out.zeros(2);
  writeName(out, parts.back(), longestFileName);
  out.zeros(16);
  out.i16(levels.up);
  out.i16(levels.down);
  out.zeros(16);
  if (!folder.empty()) writeItem(out, folderNameTag, folder);
  writeItem(out, pathTag, target);
  writeItem(out, endTag, "");
  return record;
}

std::string relativeTarget(const LocatorRecord& record, std::string_view base) {
  const auto from = components(base);
  const auto to = components(record.path);
  // At least one part of the base must remain, while the target may be taken whole. With 1 up and
  // 2 down, the base Y:p:q and the path X:a:c:d give Y:p:c:d.
  if (record.path.empty() || record.levelsUp < 0 || record.levelsDown < 0 ||
      static_cast<std::size_t>(record.levelsUp) >= from.size() ||
      static_cast<std::size_t>(record.levelsDown) > to.size())
    return "";
  std::string path;
  const auto append = [&path](std::string_view part) {
    if (!path.empty()) path += ':';
    path += part;
  };
  std::for_each(from.begin(), from.end() - record.levelsUp, append);
  std::for_each(to.end() - record.levelsDown, to.end(), append);
  return path;
}

}  // namespace lumenfold
