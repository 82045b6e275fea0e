import { expect, test } from "vitest";
import { allAsksAfterWait, asksAfterWait } from "./frontAfterWait.mjs";

test.each([
  ["async () => { await read(); frontDrawing(); }", [1]],
  ["async () => { const drawing = frontDrawing();\nawait read();\nreturn op('Turn', turn); }", [3]],
  ["async () => { await read(); if (frontDrawing() !== drawing) return; }", []],
  ["async () => { await read(); return op('Turn', turn, { of: drawing }); }", []],
  ["() => op('Turn', async () => { await read(); frontDrawing(); })", []],
  ["async (turn: Turn) => { await read(); frontDrawing(); }", []],
  ["async () => { if (isOff) { await read(); return; } frontDrawing(); }", []],
  ["async () => { for (const page of pages) {\nsess().read(page);\nawait pause(); } }", [2]],
  ["() => void setTimeout(() => callEngine('Turn', turn))", [1]],
])("%s", (code, lines) => expect(asksAfterWait(code, "ts")).toEqual(lines));

/**
 * By then another drawing may be in front: it is told at the beginning, and `engineFor`, `op` and `workOn` keep to it. These were
 * looked at one by one: they run inside a turn that isn't seen from there, check their drawing, or mean whatever is in front.
 * There may only be fewer.
 */
const KNOWN: { readonly [file: string]: number } = {
  "src/collab/session/view/joinSession.ts": 1,
  "src/collab/shared-folder/review/FolderReview.ts": 1,
  "src/commands/content/contentHandle.ts": 1,
  "src/commands/content/redaction-check/runRedactionCheck.ts": 1,
  "src/commands/content/redaction-marks/applying.ts": 1,
  "src/commands/content/redaction-marks/shownMarks.ts": 1,
  "src/commands/content/redactionSearch.ts": 2,
  "src/commands/document-tools/batch-runner/runOnOpenDrawing.ts": 1,
  "src/commands/document-tools/commands/flattening.ts": 1,
  "src/commands/document-tools/commands/remainingMarkups.ts": 1,
  "src/commands/document-tools/commands/sanitising.ts": 1,
  "src/commands/drawing-set/open-set/sheetNumbers.ts": 1,
  "src/commands/drawing-set/open-set/visiting.ts": 2,
  "src/commands/ocr/ocrPages.ts": 2,
  "src/commands/pages/in-place/inPlace.ts": 1,
  "src/commands/pages/insert-replace-extract/bringPages.ts": 1,
  "src/commands/pages/long-page/makeLongPage.ts": 2,
  "src/commands/pages/media/documentMedia.ts": 1,
  "src/desktop/host/opening/openFromShell.ts": 1,
  "src/drawings/exporting/presentFiles.ts": 1,
  "src/drawings/opening/openUrl.ts": 1,
  "src/drawings/save-state/pageKeeper.ts": 1,
  "src/drawings/undo-timeline/keepView.ts": 1,
  "src/markuplist/comments/replyDrafts.ts": 1,
  "src/search/added-files/openFoundPage.ts": 2,
  "src/search/compare/comparison/comparedSide.ts": 1,
  "src/search/compare/comparison/saveChangeList.ts": 1,
  "src/search/symbols/dialog/findCopies.ts": 2,
  "src/ui/panels/comments/editor/NoteHover.tsx": 1,
  "src/ui/panels/side/object-data/GeoReadout.tsx": 1,
  "src/ui/panels/side/pages/thumbnailsAhead.ts": 2,
  "src/ui/shell/accessibility/keyboardDrawing.ts": 1,
  "src/ui/shell/frame/firstPicture.ts": 1,
  "src/ui/shell/start/startPage.tsx": 1,
};

test("nobody asks after a wait which drawing is in front", () => {
  const late = Object.entries(allAsksAfterWait()).filter(([file, lines]) => lines.length > (KNOWN[file] ?? 0));
  expect(late).toEqual([]);
});
