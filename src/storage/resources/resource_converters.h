// Resources are stored big-endian, and their text in the library's character set. Each type that
// holds numbers or text has a converter, which a resource goes through when it is read and written.
#pragma once

#include <lumenfold/resources.h>

#include <span>

namespace lumenfold {

/// After an error the data is neither the one nor the other.
ErrorCode convertResource(FourCharacterCode type, Handle data, ResourceDirection direction);
bool hasResourceConverter(FourCharacterCode type);

/// The types with a converter of their own, for tests.
std::span<const FourCharacterCode> builtInConverterTypes();

/// Forgets the converters that clients installed.
void forgetInstalledConverters();

}  // namespace lumenfold
