import { expect, test } from "vitest";
import { allAsksAfterWait, asksAfterWait } from "./frontAfterWait.mjs";

test.each([
  ["async () => { await read(); frontDrawing(); }", [1]],
  ["async () => { const drawing = frontDrawing();\nawait read();\nreturn op('Turn', turn); }", [3]],
  ["async () => { await read(); if (frontDrawing() !== drawing) return; }", []],
  ["async () => { await read(); return op('Turn', turn, { of: drawing }); }", []],
  ["async () => { await read(); await currentAdapter().savePdfReport({ picture }); }", []],
  [
    "() => changeDrawing('Turn', turn, { read: async () => { await load(); return engineInFront().documentBytes(); } })",
    [],
  ],
  ["() => op('Turn', async () => { await read(); frontDrawing(); })", []],
  ["async (turn: Turn) => { await read(); frontDrawing(); }", []],
  ["async () => { if (isOff) { await read(); return; } frontDrawing(); }", []],
  ["async () => { for (const page of pages) {\nengineInFront().goTo(page);\nawait pause(); } }", [2]],
  ["() => void setTimeout(() => callEngine('Turn', turn))", [1]],
])("%s", (code, lines) => expect(asksAfterWait(code, "ts")).toEqual(lines));

/**
 * By then another drawing may be in front: it is told at the beginning, and `engineFor`, `op` and `workOn` keep to it. These were
 * looked at one by one: they run inside a turn that isn't seen from there, check their drawing, or mean whatever is in front.
 * There may only be fewer.
 */
const KNOWN: { readonly [file: string]: number } = {
  "src/collab/session/view/joinSession.ts": 1,
  "src/commands/drawing-set/open-set/setDrawings.ts": 1,
  "src/commands/drawing-set/open-set/visiting.ts": 1,
  "src/commands/ocr/ocrPages.ts": 2,
  "src/commands/pages/media/documentMedia.ts": 1,
  "src/markuplist/comments/replyDrafts.ts": 1,
  "src/ui/panels/comments/editor/NoteHover.tsx": 1,
  "src/ui/panels/side/object-data/GeoReadout.tsx": 1,
  "src/ui/panels/side/pages/thumbnailsAhead.ts": 2,
  "src/ui/shell/accessibility/keyboardDrawing.ts": 1,
  "src/widgets/late-views/firstPicture.ts": 1,
};

test("nobody asks after a wait which drawing is in front", () => {
  const late = Object.entries(allAsksAfterWait()).filter(([file, lines]) => lines.length > (KNOWN[file] ?? 0));
  expect(late).toEqual([]);
});
