/*
 * Runs the whole round of batch links: scan a drawing, add links, save, open the file again, then
 * update and remove them. The helpers build a two-sheet PDF whose sheets name each other, and read
 * links back from whichever drawing is in front. Both tests use the same front drawing and viewer
 * store, so each ends what it opened before the next begins. The second adds a drawing set, to see
 * how links into other files are judged.
 */
import { BATCH_ATTRIBUTE } from "@app/model/sheets/batchMarks";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { type LinkRecord, linkFromXfdf } from "@quorvel/core/links/linkRecord";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { makeLinkMarkup } from "../../markup-and-view/linkMarkup";
import { openForCommands } from "../../pages/testCommands";
import { closeDrawingSet, SetMember, showDrawingSet } from "../open-set/openSet";
import { addBatchLinks, removeBatchLinks, updateBatchLinks } from "./batchLinkMarkups";
import { scanBatchLinks } from "./scanBatchLinks";

const FONT = "/Resources << /Font << /F1 9 0 R >> >>";
/**
 * Notes start at y 260 and step down by 30; the title block with the sheet's own number stands
 * apart at the lower right.
 */
const sheet = (number: string, ...notes: string[]) =>
  testStream(
    `BT /F1 12 Tf 40 260 Td ${notes.map((note) => `(${note}) Tj 0 -30 Td`).join(" ")} ET ` +
      `BT /F1 10 Tf 260 40 Td (SHEET TITLE Plan of ${number}) Tj 0 -14 Td (SHEET NO ${number}) Tj ET`,
  );
const drawingOf = (second: string) =>
  testPdf({
    3: testPage(`${FONT} /Contents 5 0 R`, "0 0 400 300"),
    4: testPage(`${FONT} /Contents 6 0 R`, "0 0 400 300"),
    5: sheet("A-101", `See 3/${second}`, `and ${second}.`),
    6: sheet(second, "3 DETAIL 1:10", "see A-101"),
    9: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
  });

const links = () => {
  const markups = frontDrawing()!.store.all();
  return markups.flatMap((markup): LinkRecord[] => {
    const link = markup.type === "unknown" ? linkFromXfdf(markup.element) : null;
    return link ? [{ ...link, page: markup.page }] : [];
  });
};

async function scan() {
  const found = await scanBatchLinks({
    ...{ withTitles: false, signal: new AbortController().signal, onProgress: () => {} },
    // Hands the scan the links as they are now, so places already linked are passed over.
    readLinks: async (page) => links().filter((link) => link.page === page),
  });
  return found!;
}

test("links the sheet numbers of a drawing, finds them again in the saved file, and follows what changed", async () => {
  const first = await openForCommands(drawingOf("A-102"));
  const found = await scan();
  expect(found.candidates.map(({ text, page, target }) => [text, page, target])).toEqual([
    ["3/A-102", 0, 1],
    ["A-102.", 0, 1],
    ["A-101", 1, 0],
  ]);
  const added = await addBatchLinks(found, found.candidates);
  // Only "3/A-102" names a detail, so only its link leads to a spot; `closeTo` with -1 allows less
  // than 5 off.
  expect(links().map(({ target }) => target)).toEqual([
    { kind: "page", page: 1, at: { x: 0, y: expect.closeTo(431, -1), zoom: null } },
    { kind: "page", page: 1, at: null },
    { kind: "page", page: 0, at: null },
  ]);
  // Saved before the links are removed, so the file keeps all three, with the ids that `added`
  // knows.
  const saved = await engineInFront().savePdf();
  expect([await removeBatchLinks(added), links()]).toEqual([{ count: 3, left: [] }, []]);
  await first.end();

  const second = await openForCommands(saved);
  // `found` was read from the first drawing, and its page numbers may not be used on another.
  await expect(addBatchLinks(found, found.candidates)).rejects.toThrow("another drawing was opened");
  const away = { kind: "remote", file: "other.pdf", page: 0 } as const;
  const place = { page: 0, rect: { x1: 0, y1: 0, x2: 9, y2: 9 } };
  // No sheet here is S-1, and the run didn't make this link: it must survive both the scan and the
  // removal.
  frontDrawing()!.store.add(makeLinkMarkup(place, away, [[BATCH_ATTRIBUTE, "number|S-1"]]));
  const again = await scan();
  expect([again.candidates, again.skipped, again.marked, again.changes]).toEqual([[], 3, 3, []]);
  const link = { id: links()[0]!.id, page: 0, mark: { via: "number", text: "A-102" }, target: 1 } as const;
  // With a null target the link goes, and the next scan offers its text again.
  expect(await updateBatchLinks(again, [{ link, target: null }])).toEqual({ repointed: 0, removed: 1 });
  expect((await scan()).candidates.map(({ text }) => text)).toEqual(["3/A-102"]);
  expect([await removeBatchLinks(added), links().map(({ target }) => target)]).toEqual([
    { count: 2, left: [] },
    [away],
  ]);
  await second.end();

  const copy = await openForCommands(saved);
  // The drawing that was asked about is closed; the copy has links with the same ids, which must
  // stay.
  await expect(removeBatchLinks(added, second.drawing)).rejects.toThrow("no longer in front");
  expect(links()).toHaveLength(3);
  await copy.end();
});

test("a link that can't lead to its sheet goes only when the person was told so", async () => {
  const { drawing, end } = await openForCommands(drawingOf("A-102"));
  const { id, name } = drawing;
  viewerStore.set({ tabs: { tabs: [{ id, name, drawing, dirty: false }], active: id } });
  const members = [new SetMember(new File([], name)), new SetMember(null)];
  members[0]!.tabId = id;
  // Puts the second file beside the first with "plans", or in another folder, which links can't
  // reach.
  const showSet = (folder: string) =>
    showDrawingSet(
      {
        name: "Set",
        entries: [
          { path: "plans/a.pdf", pages: 2, sheets: [{ page: 2, number: "Layout2" }] },
          { path: `${folder}/s.pdf`, pages: 1, sheets: [{ page: 1, number: "S-1" }] },
        ],
      },
      members,
    );
  const place = { page: 0, rect: { x1: 0, y1: 0, x2: 9, y2: 9 } };
  const wrong = { kind: "page", page: 1, at: null } as const;
  drawing.store.add(makeLinkMarkup(place, wrong, [[BATCH_ATTRIBUTE, "number|S-1"]]));

  showSet("plans");
  const near = await scan();
  expect(near.candidates.map(({ text, target }) => [text, target])).toEqual([
    ["3/A-102", 1],
    ["A-102.", 1],
    ["A-101", 0],
  ]);
  // Sheets are counted through the set: a.pdf has 0 and 1, so S-1 is 2.
  expect(near.changes).toEqual([{ link: expect.objectContaining({ target: 1 }), target: 2 }]);
  // The file has two pages, so this link leads to no sheet and its target reads as null.
  const toPageThatWent = { kind: "remote", file: "a.pdf", page: 7 } as const;
  const [lost] = drawing.store.add([makeLinkMarkup(place, toPageThatWent, [[BATCH_ATTRIBUTE, "number|A-102"]])]);
  expect((await scan()).changes[1]).toEqual({
    link: expect.objectContaining({ id: lost!.id, target: null }),
    target: 1,
  });
  drawing.store.remove([lost!.id]);
  showSet("details");
  const far = await scan();
  expect(far.changes).toEqual([{ ...near.changes[0], isOutOfReach: true }]);
  // `near.changes` lack `isOutOfReach`, so the link stays though no new one can be made; with
  // `far.changes` it goes.
  expect(await updateBatchLinks(far, near.changes)).toEqual({ repointed: 0, removed: 0 });
  expect(links()).toHaveLength(1);
  expect(await updateBatchLinks(far, far.changes)).toEqual({ repointed: 0, removed: 1 });
  closeDrawingSet();
  viewerStore.set({ tabs: { tabs: [], active: null } });
  await end();
});
