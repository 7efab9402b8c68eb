#pragma once

#include "krString/IString.h"

// A list of items as file browsers pass them around: each begins with its size in bytes as 16 bits,
// which counts itself, and a size of 0 ends the list. There is nothing but these bytes.
struct ITEMIDLIST;

namespace krSupport {

// The user's special folders, where the desktop's conventions (XDG) put them, and item lists.
class ShellHelper {
 public:
  using IString = krString::IString;

  // The folders that all users share do not exist here.
  enum SpecialFolder {
    kDocuments = 5,
    kDesktop = 16,
    kCommonDesktop = 25,
    kLocalAppData = 28,
    kCommonDocuments = 46
  };
  static constexpr unsigned kMaxPath = 260;  // characters, with the terminator

  // The path of `subDir`, which may be empty, in a special folder. With `create`, all that is
  // missing of it is made. Empty when the folder is unknown or can't be made.
  static IString GetFolderPathAndSubDir(int folder, const IString& subDir, bool create);
  // The same into kMaxPath characters; false also when they are too few.
  static bool GetFolderPathAndSubDir(int folder, const char16_t* subDir, char16_t* out,
                                     bool create);
  static bool IsSpecialFolder(const char16_t* path, int folder);
  static bool IsDesktopFolder(const char16_t* path);

  // Makes the folder and its missing parents; true if it is there afterwards.
  static bool CreateFolders(const IString& path);

  // The lists that these return are the caller's, for `Free`. Null comes back for null.
  static ITEMIDLIST* Duplicate(const ITEMIDLIST* list);
  static ITEMIDLIST* DuplicateSingleItemID(const ITEMIDLIST* list);  // its first item
  static ITEMIDLIST* Append(const ITEMIDLIST* first, const ITEMIDLIST* second);
  static void Free(void* list);

  static ITEMIDLIST* GetNextItemID(const ITEMIDLIST* list);       // the rest; null if it is empty
  static unsigned GetSize(const ITEMIDLIST* list);                // with the end mark; 0 for null
  static bool IsEqual(const ITEMIDLIST* a, const ITEMIDLIST* b);  // null equals an empty list
};

}  // namespace krSupport
