#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// The only code that knows what paths look like. A path keeps the form in which it was given:
//
//  - Native: "/" separates and a leading "/" is absolute. A backslash is a character like others.
//  - Drive: begins with a letter, ":" and a separator, or with two backslashes; a relative path
//  with
//    a backslash and no slash is in this form too. "\" joins, either separator splits.
//
// Unless said otherwise these functions work on the text alone and never ask the file system.
namespace Tarvex::Platform {

enum class PathForm { kNative, kDrive };

PathForm GetPathForm(std::string_view path);

// The character that joins further names to this path.
char PathSeparator(std::string_view path);
bool IsPathSeparator(PathForm form, char character);

// The place of the last separator, npos without one.
size_t FindLastPathSeparator(std::string_view path);

bool IsAbsolutePath(std::string_view path);

// The length of the part that names where the path starts, its separator included: 1 for "/a",
// 3 for "C:\a", the server and share of "\\server\share\a", 0 for a relative path.
size_t PathRootLength(std::string_view path);

// The length of the volume's name in front: "C:" or "\\server\share". 0 for a native path, and for
// a server without a share.
size_t PathVolumeLength(std::string_view path);

// The last component, without trailing separators; empty for a root.
std::string_view PathName(std::string_view path);

// What holds the last component, without trailing separators. The parent of a root is that root;
// the parent of "a" is empty.
std::string_view ParentPath(std::string_view path);

// Drops trailing separators, but never a root's own.
std::string_view StripPathSeparators(std::string_view path);

// Both with exactly one separator of the first path between them. An empty path gives the name.
std::string JoinPath(std::string_view path, std::string_view name);

// Folds repeated separators, "." and "..", and writes the form's own separator. Links are not
// looked at: "link/.." names the folder that holds the link.
std::string NormalisePath(std::string_view path);

// Normalised, with a relative path resolved against the current directory. It names the same file:
// "link/.." is the folder that holds what the link names. Empty on failure.
std::string AbsolutePath(std::string_view path);

// True for a path on another machine by its text: "\\server\share". Devices ("\\.\x") and long
// local paths ("\\?\C:\x") are not.
bool IsNetworkPath(std::string_view path);

// The drive form holds at most 259 UTF-16 units, unless it begins with "\\?\". Native paths are
// bound by the file system only.
bool ExceedsPathLimit(std::string_view path);

// The path as system calls take it. A native path passes unchanged; a drive is looked up in the
// drive table. Fails with 3 for an unknown drive, 53 for a network path, 2 for a device, 206 past
// the limit above, 87 for a text with a zero byte in it.
bool ToNativePath(std::string_view path, std::string& native);

// Puts a drive into the table, or removes it (an empty directory). C: is "/" from the start; other
// drives do not exist. Any thread may call.
void MapDrive(char letter, const std::string& nativeDirectory);

}  // namespace Tarvex::Platform
