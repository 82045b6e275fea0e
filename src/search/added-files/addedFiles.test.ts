/*
 * Sends a fake folder of 2005 empty PDFs through the folder walk into the catalogue search's
 * store; the walk stops at 2001, one more than is kept, which is enough for the message that some
 * were left out.
 */
import { expect, test } from "vitest";
import { addCatalogueFiles, catalogueSearchStore } from "../catalogues/catalogueSearch";
import { pdfsInFolder } from "./addedFiles";

test("who adds a folder with too many files is told that some are left out", async () => {
  const files = Array.from({ length: 2005 }, (_, number) => new File([], `${number}.pdf`));
  const entries = files.map((file) => ({ kind: "file", name: file.name, getFile: async () => file }));
  const folder = { name: "Job", values: () => entries.values() };
  addCatalogueFiles(await pdfsInFolder(folder as unknown as FileSystemDirectoryHandle));
  const { files: added, message } = catalogueSearchStore.get();
  expect([added.length, message]).toEqual([2000, "Only the first 2000 files were added."]);
});
