/*
 * Follows one sound through deleting pages and undoing that, with a real drawing open. The file is
 * read for media once; after that, only the listing is done again.
 */
import { undo } from "@app/drawings/undo-timeline/undoing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { deletePages } from "../pageOrder";
import { openForCommands } from "../testCommands";
import { listDocumentMedia, refreshDocumentMedia } from "./documentMedia";

test("a sound goes along with its page, and comes back with it", async () => {
  const sound = "<< /Type /Annot /Subtype /Sound /Rect [9 9 29 29] /Contents (Door) /Sound 6 0 R >>";
  const bytes = testPdf({
    3: testPage(""),
    4: testPage("/Annots [5 0 R]"),
    5: sound,
    6: testStream("abcd", "/R 8000"),
  });
  const { adapter, end } = await openForCommands(bytes);
  await refreshDocumentMedia(adapter.engineHandles()!);
  // Listing anew before each look is needed, since the store keeps the former places until then.
  const pages = () => {
    listDocumentMedia();
    return viewerStore.get().media.sounds.map(({ name, page }) => `${name} on ${page + 1}`);
  };
  expect(pages()).toEqual(["Door on 2"]);
  // Pages are counted from one here: the empty first sheet goes, and the sound moves up from page
  // 2 to page 1.
  await deletePages([1]);
  expect(pages()).toEqual(["Door on 1"]);
  await undo();
  // Now the sound's own page goes. It leaves the list, but what was read is kept, so the undo
  // below can bring it back.
  await deletePages([2]);
  expect(pages()).toEqual([]);
  await undo();
  expect(pages()).toEqual(["Door on 2"]);
  await end();
});
