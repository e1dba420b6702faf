// "file:" addresses and the Windows paths that they stand for:
//
//   <URL:file://localhost/C|/dir/a%20b.mov;type=i>   is   C:\dir\a b.mov
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace lumenfold {

/// None for another scheme or another host. The text may go on behind a zero byte.
std::optional<std::string> pathOfFileUrl(std::string_view url);
std::string fileUrlOfPath(std::string_view path);

}  // namespace lumenfold
