/*
 * Opens a journal folder below a symbolic link and expects refusal for reading as well as writing,
 * even though nothing exists there yet and a read could simply find no journal.
 */
#include <gtest/gtest.h>

#include "core/mech/store.h"
#include "tests/core/mech/support.h"
#include "tests/support/temporary_folder.h"

TEST(OperationStoreOpener, RefusesAFolderBehindALink) {
  const TemporaryFolder home;
  std::filesystem::create_directory_symlink(home.path(), home.path() / "link");
  const OperationStoreOpener opener{home.path() / "link" / "journal"};
  for (const bool writable : {false, true})
    EXPECT_EQ(journal_error([&] { opener.open(writable); }),
              "operation_storage_invalid_path: Operation storage cannot traverse links, junctions or non-directories.");
}
