/*
 * Runs takeAnswers in a browser against drawings opened from small PDFs, to fix what is brought in
 * from a changed copy of the same file. Each test opens a drawing, builds or saves a second
 * version of it, takes the answers and compares the store and the returned count. Taking the same
 * bytes again must give 0 and leave the store as it was. The screen's adapter is set as the
 * current one before a drawing is opened, and the screen is ended last.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { setMarkupLayers } from "@app/commands/markup-and-view/layers";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test } from "vitest";
import { takeAnswers } from "./fileAnswers";

/**
 * Each annotation gets the same author and time, in both versions of a file, so a changed comment
 * can't be recognised by a later date.
 */
const BY_KARL = "/T (Karl) /M (D:20270102030000Z) /F 4";

/** The last page is turned, and has markups of another program, which names none of them. */
function plan(pageCount: number, ...annotations: readonly string[]): Uint8Array {
  const file = new TestFile();
  const refs = (first: number, count: number) =>
    Array.from({ length: count }, (_, at) => `${first + at} 0 R`).join(" ");
  // Pages are objects 3 to last and annotations start at 10, so more than seven pages would run
  // into them. With one page, last is 3 and the loop below adds nothing.
  const last = 2 + pageCount;
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, `<< /Type /Pages /Kids [${refs(3, pageCount)}] /Count ${pageCount} /MediaBox [0 0 400 300] >>`);
  for (let id = 3; id < last; id++) file.object(id, "<< /Type /Page /Parent 2 0 R >>");
  file.object(last, `<< /Type /Page /Parent 2 0 R /Rotate 90 /Annots [${refs(10, annotations.length)}] >>`);
  for (const [at, text] of annotations.entries()) file.object(10 + at, `<< /Type /Annot ${BY_KARL} ${text} >>`);
  // The size is one above the highest annotation number: 15 for five annotations.
  return file.table([...file.offsets.keys()], `/Size ${10 + annotations.length} /Root 1 0 R`).bytes();
}

test("answers of another program come into the drawing once, whatever becomes of them there", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  const square = "/Subtype /Square /Rect [10 10 60 40] /Contents (Which bolt?)";
  const drawing = await screen.open(plan(1, square));
  // The square is the second annotation here, hence object 11, which both /IRT entries point to.
  // It was the first in the opened file, so it has to be recognised by something other than its
  // place or object number.
  const answered = plan(
    1,
    "/Subtype /Text /Rect [70 10 90 30] /Contents (Late)",
    square,
    "/Subtype /Text /Rect [10 10 30 30] /IRT 11 0 R /Contents (M20)",
    "/Subtype /Line /Rect [100 200 180 230] /L [102 202 178 228]",
    "/Subtype /Text /Rect [10 10 30 30] /IRT 11 0 R /State (Accepted) /StateModel (Review)",
  );
  const take = () => takeAnswers(drawing, answered, () => false);
  const told = () => drawing.store.all().map(({ type, contents, inReplyTo }) => [type, contents, inReplyTo]);
  // Three new markups and the accepted state make four; the square was there already and doesn't
  // count.
  expect(await take()).toBe(4);
  const asked = drawing.store.all()[0]!;
  // The state ends up in the data of the square it answers, not as a markup of its own, which is
  // why the list below has four entries for five annotations.
  expect(asked.data[MARKUP_DATA_KEYS.status]).toBe("accepted");
  const all = [
    ["square", "Which bolt?", null],
    ["text", "Late", null],
    ["text", "M20", asked.id],
    ["line", "", null],
  ];
  // Array elements are evaluated from left to right, so told() reads the store after the take has
  // finished.
  expect([await take(), told()]).toEqual([0, all]);
  const [, late, , line] = drawing.store.all();
  drawing.store.update(late!.id, { contents: "Later" });
  drawing.store.remove(line!.id);
  // The reworded text isn't set back to "Late", and the removed line doesn't return.
  expect([await take(), told()]).toEqual([0, [all[0], ["text", "Later", null], all[2]]]);

  // Somebody has put a cover in front.
  expect([await takeAnswers(drawing, plan(2, square), () => false), drawing.store.size]).toEqual([null, 3]);
  await screen.end();
});

test("a comment that another program changed in the file is taken, unless it was changed here later", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  const square = (name: string, words: string) =>
    `/Subtype /Square /NM (${name}) /Rect [10 10 60 40] /Contents (${words})`;
  const bytes = plan(1, square("a", "Which bolt?"), square("b", "Which nut?"));
  const drawing = await screen.open(bytes);
  // What the file held when both sides still agreed. Against it, a has changed only in the file,
  // while b has changed in the file and here.
  drawing.disk = { bytes, plain: bytes, from: bytes };
  drawing.store.update("b", { contents: "Which washer?" });
  const changed = plan(1, square("a", "M20"), square("b", "M24"));
  const told = () => drawing.store.all().map(({ contents, inReplyTo }) => [contents, inReplyTo]);
  // Both changes count: M20 replaces the words of a, while M24 becomes a reply to b, so that
  // "Which washer?" isn't lost.
  expect(await takeAnswers(drawing, changed, () => false)).toBe(2);
  const all = [
    ["M20", null],
    ["Which washer?", null],
    ["M24", "b"],
  ];
  expect([told(), await takeAnswers(drawing, changed, () => false), told()]).toEqual([all, 0, all]);
  await screen.end();
});

test("what a colleague saved with this program, and was changed here since, is no answer", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  const drawing = await screen.open(plan(1));
  const box = { x1: 9, y1: 9, x2: 90, y2: 90 };
  const [markup] = drawing.store.add([createAnnotation("square", { page: 0, box, rotation: 0 })]);
  const savedWith = async (contents: string) => {
    drawing.store.update(markup!.id, { contents });
    return (await screen.adapter.savePdfReport()).bytes;
  };
  // The saves must run one after the other, since each first changes the one markup in the store:
  // the first bytes hold "Weld", the second "Weld 5 mm".
  const [bytes, byColleague] = [await savedWith("Weld"), await savedWith("Weld 5 mm")];
  drawing.disk = { bytes, plain: bytes, from: drawing.bytes! };
  drawing.store.update(markup!.id, { contents: "Weld 6 mm" });
  // Both sides differ from the "Weld" on disk, as with b in the test before, yet here nothing is
  // added as a reply.
  expect(await takeAnswers(drawing, byColleague, () => true)).toBe(0);
  expect(drawing.store.all().map(({ contents }) => contents)).toEqual(["Weld 6 mm"]);
  await screen.end();
});

test("what a colleague has hidden in the file stays hidden, beside others on a layer of that name", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  const box = { x1: 9, y1: 9, x2: 90, y2: 90 };
  const onLayer = (id: string) => {
    return { ...createAnnotation("square", { id, page: 0, box, rotation: 0 }), data: { layer: "Internal" } };
  };
  const theirs = await screen.open(plan(1));
  theirs.store.add(onLayer("price"));
  setMarkupLayers([{ name: "Internal", visible: false, locked: false }]);
  const { bytes } = await screen.adapter.savePdfReport();
  const drawing = await screen.open(plan(1));
  drawing.store.add(onLayer("mine"), { origin: "import" });
  expect(await takeAnswers(drawing, bytes, () => false)).toBe(1);
  const shown = new Map(appStore.get().layers.map(({ name, visible }) => [name, visible]));
  // Looks up the layer that the markup is on now. Visibility is kept by layer name, so one shown
  // and one hidden means that the two are no longer on the same layer.
  const isShown = (id: string) => shown.get(String(drawing.store.get(id)?.data.layer));
  expect([isShown("mine"), isShown("price")]).toEqual([true, false]);
  await screen.end();
});
