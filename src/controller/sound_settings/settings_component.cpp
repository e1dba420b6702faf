// The settings one by one, as a block of records, as atoms and as a text.

#include <lumenfold/component_tables.h>

#include "controller/dialog_tools.h"
#include "controller/sound_settings/rate_text.h"
#include "controller/sound_settings/settings.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/dialogs/texts.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

using Settings = SoundSettingsStorage;
using Bytes = Settings::Bytes;
using ByteSpan = std::span<const std::uint8_t>;

// Copies the bytes out, so the data needs no alignment, but it must hold a whole T, and T must be
// trivially copyable.
template <typename T>
T readFrom(const void* data) {
  T value;
  std::memcpy(&value, data, sizeof value);
  return value;
}

// Returns noError so that a case of the switches below can write and answer in one statement. The
// data needs room for a whole T.
template <typename T>
ErrorCode writeTo(void* data, const T& value) {
  std::memcpy(data, &value, sizeof value);
  return noError;
}

// ---- Numbers, whatever their width

struct NumberSetting {
  FourCharacterCode code;
  // In bytes. Number treats 2 as 16 bits and whatever else as 32, so a setting of another width
  // needs changes there too.
  std::int32_t size;
};
constexpr NumberSetting rateSetting{soundSetting::rate, 4},
    sizeSetting{soundSetting::sampleSize, 2}, channelsSetting{soundSetting::channelCount, 2},
    formatSetting{soundSetting::format, 4}, preferencesSetting{soundSetting::preferences, 4};

/// One of them in host order, with room for the widest.
struct Number {
  // A two-byte setting fills the first two bytes and leaves the others 0.
  alignas(4) std::uint8_t bytes[4] = {};

  std::uint32_t value(const NumberSetting& of) const {
    return of.size == 2 ? readFrom<std::uint16_t>(bytes) : readFrom<std::uint32_t>(bytes);
  }
  /// Between the host's order and big-endian, either way.
  Number swapped(const NumberSetting& of) const {
    // One function serves both ways because swapping the same width twice gives the first bytes
    // again. On a little-endian host the sample size 16 is 10 00 in hex and becomes 00 10.
    Number other;
    of.size == 2 ? storeBigEndian(other.bytes, readFrom<std::uint16_t>(bytes))
                 : storeBigEndian(other.bytes, readFrom<std::uint32_t>(bytes));
    return other;
  }
};

// Asks through the component's own call, not settings.sound, so the answer comes from getSetting
// with defaults in place of unset fields. It needs settings.self, which open() sets. The error is
// dropped; a number that wasn't written stays 0.
Number numberOf(const Settings& settings, const NumberSetting& setting) {
  Number number;
  StdSoundSettingsGetSetting(settings.self, setting.code, number.bytes);
  return number;
}

// ---- The block of records

constexpr std::uint32_t recordHeaderSize = 8;

// A record is its whole size, its code and its data, the header in host order. The size counts the
// header too: a sample size takes 8 + 2 = 10 bytes.
void appendRecord(Bytes& block, FourCharacterCode code, ByteSpan data) {
  const std::uint32_t header[] = {static_cast<std::uint32_t>(recordHeaderSize + data.size()), code};
  const auto* headerBytes = reinterpret_cast<const std::uint8_t*>(header);
  block.insert(block.end(), headerBytes, headerBytes + sizeof header);
  block.insert(block.end(), data.begin(), data.end());
}

// Holds the four sound fields as getSetting resolves them, so an unset sample size is saved as 16
// and not as 0. Preferences, procedures and allowed formats are left out.
Bytes stateOf(const Settings& settings) {
  Bytes block;
  // The span points into a temporary Number, which lives until the call ends; appendRecord has
  // copied the bytes by then.
  for (const NumberSetting& each : {rateSetting, sizeSetting, channelsSetting, formatSetting})
    appendRecord(block, each.code, ByteSpan(numberOf(settings, each).bytes, each.size));
  if (settings.compressorSettings)
    appendRecord(block, soundSetting::compressorSettings, *settings.compressorSettings);
  // Four zero bytes close the block. They are fewer than a record header, so setState stops in
  // front of them.
  block.resize(block.size() + sizeof(std::uint32_t));
  return block;
}

/// A block may come from a file: it sets no procedure and names no handle.
void takeRecord(Settings& settings, FourCharacterCode code, ByteSpan data) {
  // Stored directly, since the setter would take these bytes for a pointer to a handle.
  if (code == soundSetting::compressorSettings)
    settings.compressorSettings.emplace(data.begin(), data.end());
  for (const NumberSetting& each :
       {rateSetting, sizeSetting, channelsSetting, formatSetting, preferencesSetting}) {
    // Data shorter than the setting is passed over, because the setter reads the full width
    // without knowing the length. Surplus bytes are ignored. A value the setter refuses leaves its
    // field as it was.
    if (each.code == code && std::ssize(data) >= each.size)
      StdSoundSettingsSetSetting(settings.self, code, data.data());
  }
}

// The sound is cleared first, so a field that the block doesn't name, or names with a refused
// value, reads as its default afterwards. Without a block the two byte lists go as well, while
// preferences and procedures stay.
void setState(Settings& settings, const std::optional<Bytes>& block) {
  settings.sound = {};
  if (!block) {
    settings.allowedFormats.reset();
    settings.compressorSettings.reset();
    return;
  }
  for (ByteSpan rest = *block; rest.size() >= recordHeaderSize;) {
    const auto size = readFrom<std::uint32_t>(rest.data());
    // A size below the header's would make the subspan below start past its end, and 0 would never
    // advance the loop. Records taken before a bad one stay in force.
    if (size < recordHeaderSize || size > rest.size()) break;
    takeRecord(settings, readFrom<FourCharacterCode>(&rest[4]),
               rest.first(size).subspan(recordHeaderSize));
    rest = rest.subspan(size);
  }
}

// ---- One by one

ErrorCode giveHandle(void* data, const std::optional<Bytes>& bytes) {
  // Stays null for a setting that isn't there, which is still noError. Otherwise the caller gets a
  // new handle with a copy; nothing here keeps hold of it.
  Handle copy = nullptr;
  const ErrorCode error = bytes ? newHandleWith(*bytes, &copy) : noError;
  writeTo(data, copy);
  return error;
}

// The data points to a handle, it isn't one itself. A null pointer and a null handle both mean
// "not set". The bytes are copied, so the caller's handle remains the caller's.
std::optional<Bytes> givenHandle(const void* data) {
  const Handle handle = data ? readFrom<Handle>(data) : nullptr;
  if (!handle) return std::nullopt;
  const auto bytes = bytesOf(handle);
  return Bytes(bytes.begin(), bytes.end());
}

std::int32_t getSetting(Settings& settings, FourCharacterCode code, void* data) {
  if (!data) return parameterError;
  // Unset fields are filled in for reading only; settings.sound keeps its zeros, so "not set"
  // survives a get.
  const Settings::Sound sound = settings.sound.over(Settings::defaults);
  switch (code) {
    case soundSetting::rate:
      return writeTo(data, sound.rate);
    case soundSetting::sampleSize:
      return writeTo(data, sound.sampleSize);
    case soundSetting::channelCount:
      return writeTo(data, sound.channelCount);
    case soundSetting::format:
      return writeTo(data, sound.format);
    case soundSetting::preferences:
      return writeTo(data, settings.preferences);
    case soundSetting::procedures:
      return writeTo(data, settings.procedures);
    case soundSetting::compressorSettings:
      return giveHandle(data, settings.compressorSettings);
    case soundSetting::allowedFormats:
      return giveHandle(data, settings.allowedFormats);
    case soundSetting::state:
      // stateOf comes back into this function for its numbers. That ends there, as it asks for no
      // state.
      return giveHandle(data, stateOf(settings));
    default:
      return extensionNotFoundError;
  }
}

// Takes one of the two values, or 0 to make the field unset again. A refused value leaves the
// field untouched.
ErrorCode setOneOf(std::uint16_t& field, const void* data, int first, int second) {
  const auto value = readFrom<std::uint16_t>(data);
  if (value != 0 && value != first && value != second) return parameterError;
  field = value;
  return noError;
}

ErrorCode setFormat(Settings& settings, FourCharacterCode format) {
  // Must come before the check, which knows uncompressed sound by this one code. The later getter
  // therefore answers offsetBinarySound for it.
  if (format == uncompressedSound) format = offsetBinarySound;
  // 0 unsets the format and uncompressed sound needs no codec; other formats are taken only if a
  // compressor for them is installed.
  if (format != 0 && format != offsetBinarySound && !findComponentOf(soundCompressorType, format))
    return noComponentError;
  settings.sound.format = format;
  return noError;
}

// The data must hold the setting's full width, as no length comes with it. The rate and the
// preferences are stored without a check of their range.
ErrorCode setPlainSetting(Settings& settings, FourCharacterCode code, const void* data) {
  if (!data) return parameterError;
  switch (code) {
    case soundSetting::rate:
      return writeTo(&settings.sound.rate, readFrom<SampleRate>(data));
    case soundSetting::sampleSize:
      return setOneOf(settings.sound.sampleSize, data, 8, 16);
    case soundSetting::channelCount:
      return setOneOf(settings.sound.channelCount, data, 1, 2);
    case soundSetting::format:
      return setFormat(settings, readFrom<FourCharacterCode>(data));
    case soundSetting::preferences:
      return writeTo(&settings.preferences, readFrom<std::uint32_t>(data));
    case soundSetting::procedures:
      return writeTo(&settings.procedures, readFrom<SoundSettingsProcedures>(data));
    default:
      return extensionNotFoundError;
  }
}

// The first three settings come by handle, and for them null data is a valid request to clear. The
// plain ones answer null with parameterError.
std::int32_t setSetting(Settings& settings, FourCharacterCode code, const void* data) {
  if (code == soundSetting::compressorSettings) {
    settings.compressorSettings = givenHandle(data);
  } else if (code == soundSetting::allowedFormats) {
    settings.allowedFormats = givenHandle(data);
  } else if (code == soundSetting::state) {
    setState(settings, givenHandle(data));
  } else {
    return setPlainSetting(settings, code, data);
  }
  return noError;
}

// ---- Atoms

constexpr FourCharacterCode settingsAtom = "soun"_4cc;
constexpr NumberSetting numberAtoms[] = {formatSetting, rateSetting, sizeSetting, channelsSetting};

// Puts the values as children under one settings atom. The numbers are swapped to big-endian; the
// compressor's bytes go in as they are.
ErrorCode fillAtoms(const Settings& settings, AtomContainer atoms) {
  AtomReference parent = 0;
  ErrorCode error = AtomInsertChild(atoms, rootAtom, settingsAtom, 1, 0, 0, nullptr, &parent);
  const auto add = [&](FourCharacterCode code, std::size_t size, const void* data) {
    // After the first failure the remaining calls do nothing, so the first error is the one
    // returned and no child is added under a parent that wasn't made.
    if (error != noError) return;
    error =
        AtomInsertChild(atoms, parent, code, 1, 0, static_cast<std::int32_t>(size), data, nullptr);
  };
  for (const NumberSetting& each : numberAtoms)
    add(each.code, each.size, numberOf(settings, each).swapped(each).bytes);
  if (const auto& own = settings.compressorSettings)
    add(soundSetting::compressorSettings, own->size(), own->data());
  return error;
}

std::int32_t getAtoms(Settings& settings, AtomContainer* out) {
  if (!out) return parameterError;
  // Owns the container until release(), so a half-filled one is disposed of when filling fails,
  // and the caller then gets null.
  OwnedHandle atoms;
  ErrorCode error = AtomContainerNew(atoms.place());
  if (error == noError) error = fillAtoms(settings, atoms);
  *out = error == noError ? atoms.release() : nullptr;
  return error;
}

// What the container lacks stays as it is, and a container without the settings atom is no error.
// The values go through the setter and meet its checks. The first error ends the call, with the
// settings taken before it kept.
std::int32_t setAtoms(Settings& settings, AtomContainer atoms) {
  const AtomReference parent = AtomFindChildById(atoms, rootAtom, settingsAtom, 1, nullptr);
  if (parent == 0) return noError;
  const auto find = [&](FourCharacterCode code) {
    return AtomFindChildById(atoms, parent, code, 1, nullptr);
  };
  for (const NumberSetting& each : numberAtoms) {
    const AtomReference atom = find(each.code);
    if (atom == 0) continue;
    Number stored;
    std::int32_t error = AtomCopyDataOut(atoms, atom, false, each.size, stored.bytes, nullptr);
    if (error == noError)
      error = StdSoundSettingsSetSetting(settings.self, each.code, stored.swapped(each).bytes);
    if (error != noError) return error;
  }
  const AtomReference atom = find(soundSetting::compressorSettings);
  if (atom == 0) return noError;
  // The setter expects a pointer to a handle and copies its bytes, so this one stays owned here
  // and goes at the end of the call.
  OwnedHandle data(AllocateHandle(0));
  if (const ErrorCode error = AtomCopyDataToHandle(atoms, atom, data)) return error;
  return StdSoundSettingsSetSetting(settings.self, soundSetting::compressorSettings, data.place());
}

// ---- The text

constexpr std::int16_t descriptionStrings = -19176;
// The values are places in the string list, counted from 1, so they must follow the resource's
// order and not that of the lines in describe().
enum DescriptionString { formatLine = 1, uncompressedName, sizeLine, channelsLine, rateLine };

std::string lineOf(DescriptionString pattern, const std::string& value) {
  return filledIn(listedString(descriptionStrings, pattern), "^0", value) + '\r';
}

// The compressor's name comes first; a format with just a decompressor gets that one's name. With
// neither, it is called uncompressed.
std::string nameOfFormat(FourCharacterCode format) {
  for (const FourCharacterCode type : {soundCompressorType, soundDecompressorType})
    if (const ComponentReference codec = findComponentOf(type, format))
      return nameOfComponent(codec);
  return listedString(descriptionStrings, uncompressedName);
}

std::int32_t describe(Settings& settings, Handle* out) {
  if (!out) return noError;
  *out = nullptr;
  // The patterns and names are read from the component's own resources, so this has to be open
  // before the first lineOf. If it can't be opened, the caller gets a null handle and noError.
  const ComponentResourcesScope resources(settings.self);
  if (!resources.isOpen()) return noError;
  const auto valueOf = [&](const NumberSetting& setting) {
    return numberOf(settings, setting).value(setting);
  };
  const std::string text = lineOf(formatLine, nameOfFormat(valueOf(formatSetting))) +
                           lineOf(rateLine, shortKilohertzText(valueOf(rateSetting))) +
                           lineOf(sizeLine, std::to_string(valueOf(sizeSetting))) +
                           lineOf(channelsLine, std::to_string(valueOf(channelsSetting)));
  newHandleWith(bytesOf(text), out);
  return noError;
}

}  // namespace

// The component's entry point, with C linkage and default visibility so that it can be found by
// name. The table leads each call to the function paired with it, with SoundSettingsStorage as the
// instance's storage. Calls made through settings.self by the code above arrive here too.
extern "C" [[gnu::visibility("default")]] Word StdSoundComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      Settings, 0x30001, Answers<StdSoundSettingsRunDialog, runSoundSettingsDialog>,
      Answers<StdSoundSettingsGetSetting, getSetting>,
      Answers<StdSoundSettingsSetSetting, setSetting>, Answers<StdSoundSettingsDescribe, describe>,
      Answers<StdSoundSettingsGetAtoms, getAtoms>, Answers<StdSoundSettingsSetAtoms, setAtoms>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
