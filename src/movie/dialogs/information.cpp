// A movie's information box.
#include <lumenfold/absent_services.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_presentation.h>
#include <lumenfold/pictures.h>
#include <lumenfold/user_data.h>

#include <optional>

#include "components/answers.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "storage/byte_order.h"
#include "storage/resources/library_resources.h"

namespace lumenfold {
namespace {

// Gives nothing both when memory is short and when the movie has no such item in that language.
// The 1 picks the first item of its type.
std::optional<CountedString> textOfItem(Movie movie, FourCharacterCode type,
                                        std::int16_t language) {
  const OwnedHandle text(AllocateHandle(0));
  if (!text || UserDataCopyText(MovieGetUserData(movie), text, type, 1, language)) return {};
  return CountedString(charactersOf(bytesOf(text)));
}

ErrorCode showInformation(MovieRecord& movie, ModalFilter filter, Word reference) {
  // Octal 251 is the same byte as hexadecimal A9. The octal form is needed before "cpy" because a
  // hexadecimal escape would take the c as one more digit.
  constexpr FourCharacterCode name = "\xA9nam"_4cc, rights = "\251cpy"_4cc,
                              information = "\xA9inf"_4cc;
  constexpr std::int16_t languageSetting = 40, titlesId = -19103, titleIndex = 5;
  const OwnedInstance box(OpenFirstMatchingInstance(aboutBoxType, 0));
  if (!box) return memoryFullError;

  auto language = static_cast<std::int16_t>(GetTextServicesSetting(languageSetting));
  // The name decides the language of all three texts: without a name in the user's language,
  // rights and information are looked up in language 0 as well.
  if (!textOfItem(movie.self, name, language)) language = 0;
  const auto text = [&](FourCharacterCode type) {
    return textOfItem(movie.self, type, language).value_or(CountedString());
  };
  const CountedString title(LibraryResourcesScope().text(titlesId, titleIndex));
  // A movie without a poster still gets its box, so a null picture is passed on and only its
  // disposal is skipped.
  RecordedPicture** const poster =
      withoutReports([&] { return MovieGetPosterPicture(movie.self); });
  const std::int32_t answer = AboutBoxShow(box, poster, text(name), text(rights), text(information),
                                           title, filter, reference);
  // The picture is ours, and it must last until the box has closed.
  if (poster) DisposePicture(poster);
  return errorOf(answer);
}

constexpr Implementation operations[] = {reporting<MovieShowInformation, showInformation>()};
const OperationList informationOperations{operations};

}  // namespace
}  // namespace lumenfold
