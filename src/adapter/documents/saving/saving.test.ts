/*
 * Checks what saves write by opening small PDF files made by hand, changing their markups and
 * reading the written bytes back. openPlan sets up a drawing with a partial adapter, and its save
 * function adds to the file or writes it whole, then renews the disk state, so that several saves
 * in a row build on one another. Tests of drawings that aren't held take the bytes and the disk
 * away and put a file in their place. Form hooks and the app store are shared by all tests here,
 * which is why the hooks are removed after each.
 */
import { appStore } from "@app/state/app-store/appStore";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { formHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { keepTyped, keepWhenTypingEnds } from "@app/state/textEditing";
import { DEFAULT_COUNT_STYLE } from "@quorvel/annotations/model/data-records/countStyle";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { joinBytes } from "@quorvel/core/bytes";
import { makeElement, makeJsonElement } from "@quorvel/core/guardedXml";
import { readClaims } from "@quorvel/editing/pages/standards/fileClaims";
import { toPdfA } from "@quorvel/editing/pages/standards/pdfA";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import { bytesAsBlob, countingSource } from "@quorvel/pdf/files/byte-ranges/blobs";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import type { TestFile } from "@quorvel/pdf/objects/testFiles";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { plainFile } from "@quorvel/pdf/security/testFiles";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, expect, onTestFinished, test } from "vitest";
import type { Adapter } from "../../engine/adapter";
import type { MarkupEngine } from "../../engine/openDrawing";
import { createOpenDrawing } from "../../engine/openDrawingRecord";
import { startingState } from "../../engine/startingState";
import { readableBytes } from "../lifecycle/fileBytes";
import { stampOwnLook } from "../readers/ownLook";
import { noteAsRead } from "./asRead";
import { savingOperations } from "./savingOperations";

const LOOK = "/Rect [10 10 60 30] /F 4 /AP << /N 5 0 R >>";
/** What colleagues left with other programs: a stamp whose review is done, a note and a link between them. */
const OBJECTS = {
  1: "<< /Type /Catalog /Pages 2 0 R >>",
  2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] /Annots [10 0 R 11 0 R 12 0 R 13 0 R] >>",
  5: "<< /Type /XObject /Subtype /Form /BBox [0 0 50 20] /Length 10 >>\nstream\n0 0 5 5 re\nendstream",
  10: `<< /Subtype /Stamp /NM (seal) /T (Ann) ${LOOK} >>`,
  11: "<< /Subtype /Link /Rect [0 0 9 9] >>",
  12: "<< /Subtype /Text /NM (note) /Contents (Check) /Rect [80 80 98 98] >>",
  13: "<< /Subtype /Text /IRT 10 0 R /T (Eve) /State (Accepted) /StateModel (Review) /Rect [0 0 9 9] >>",
};
/**
 * Object 13 answers the stamp through /IRT with a review state, so it is read as a decision on the
 * seal and not as a markup. The ids read from this file are therefore just seal and note.
 */
const PLAN = plainFile(OBJECTS, "/Root 1 0 R");
/**
 * SigFlags 3 says that there are signatures and that the file may only be appended to. The
 * signature's content is a single zero byte: the tests need a file that is treated as signed, not
 * one whose signature can be verified.
 */
const SIGNED = plainFile(
  {
    ...OBJECTS,
    1: "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [20 0 R] /SigFlags 3 >> >>",
    20: "<< /FT /Sig /T (owner) /V 21 0 R >>",
    21: "<< /Type /Sig /Filter /Adobe.PPKLite /SubFilter /adbe.pkcs7.detached /ByteRange [0 5 9 5] /Contents <00> >>",
  },
  "/Root 1 0 R",
);

const square = (id: string) =>
  createAnnotation("square", { id, page: 0, box: { x1: 100, y1: 100, x2: 160, y2: 150 }, rotation: 0 });

/** A drawing in front, read as the application reads one, over a file that saves go into. */
async function openPlan(file: Uint8Array, fields: Partial<Drawing> = {}) {
  // Split off so that it isn't spread into the new drawing with the rest.
  const { isCutOff: _, ...readable } = await readableBytes(file, "plan.pdf");
  const drawing = makeDrawing({ ...readable, name: "plan.pdf", pageIds: newPageIds(1) });
  Object.assign(drawing, fields);
  const { store } = drawing;
  const state = startingState();
  const open = createOpenDrawing(drawing, { pageCount: 1 } as never);
  const history = new MarkupHistory(store);
  open.mk = {
    store,
    history,
    takeoff: { viewports: { all: () => [] }, textLines: () => new Map() },
  } as unknown as MarkupEngine;
  state.doc = open;
  // The adapter hands out this same array at each call, so an element that a test pushes into it
  // later is among those reported from then on.
  const beside = [makeElement("scales")];
  const adapter = {
    state,
    requireEngine() {},
    settleBackgroundWork: async () => {},
    needDoc: () => open,
    keepInput: keepTyped,
    otherElements: () => beside,
    labelRecord: () => null,
    // Reads the field at each call, and so gives null once a test has taken the bytes away.
    readWhole: async () => drawing.bytes,
  } as unknown as Adapter;
  const saving = savingOperations(adapter);

  const read = await readPdfAnnotations(readable.bytes);
  const shown = new Map(read.appearances.map((appearance) => [appearance.id, appearance]));
  const markups = readXfdf(read.xfdf!).annotations.map((markup) => {
    // The last decision in the list counts. For the seal that is the one of object 13, "accepted".
    const status = read.decisions.get(markup.id)?.at(-1)?.status;
    const reviewed = status ? { ...markup, data: { ...markup.data, "review.status": status } } : markup;
    // Markups with an appearance of their own are stamped as such. In PLAN the seal has an /AP
    // entry and the note has none.
    return shown.has(markup.id) ? stampOwnLook(reviewed) : reviewed;
  });
  store.add(markups, { origin: "import", keepDates: true });
  for (const markup of store.all()) {
    const appearance = shown.get(markup.id);
    if (appearance) drawing.looks.set(markup.id, { markup, appearance, layers: null, isReplaced: false });
  }
  // The records are taken from the store, after they were added, so that isAsRead knows an
  // untouched markup by identity and needn't compare its XFDF. Without this call it would be false
  // for every markup.
  noteAsRead(drawing, store.all(), beside);
  drawing.ownMarkups = fields.ownMarkups ?? "read";

  let onDisk = file;
  /** Saves into the file as the shell does, and tells whether it was added to. */
  async function save(): Promise<"nothing" | "added" | "whole"> {
    // One picture serves the plan, the whole file and renewDisk. Taken anew for each, it could
    // hold other bytes or markups than those that were written.
    const picture = await saving.takeSavePicture();
    const plan = await saving.savePdfAppend({ picture });
    // An update fits only behind the bytes it was made for, as its offsets count from their start.
    // Where there is no plan, or one for another length, the whole file is written.
    const isFitting = plan !== null && plan.baseSize === onDisk.length;
    // The disk state isn't renewed here, as nothing was written.
    if (isFitting && plan.update.length === 0) return "nothing";
    onDisk = isFitting ? joinBytes([onDisk, plan.update]) : (await saving.savePdfReport({ picture })).bytes;
    renewDisk(drawing, picture, onDisk);
    return isFitting ? "added" : "whole";
  }
  return { drawing, store, history, saving, save, beside, file: () => onDisk };
}

/** What the road of every save does at its end. */
function renewDisk(drawing: Drawing, { bytes, markups, options }: SavePicture, file: Uint8Array): void {
  // A locked drawing keeps the disk state that it was opened with, and one that isn't held has no
  // bytes to renew it from.
  if (drawing.lock || !(bytes instanceof Uint8Array)) return;
  // After this, plain is no longer the same object as the drawing's bytes, by which appendPlan
  // tells a later save from the first. It also gives up unless disk.from is the very array in the
  // picture.
  drawing.disk = { bytes: file, plain: file, from: bytes };
  // A look counts as replaced when its markup was drawn anew or deleted. If an undo brings the
  // markup back as it was read, hasLostLook finds this mark and no update is made, because the old
  // look has to come from the drawing's own bytes.
  const kept = new Set(markups.filter((markup) => options.keepOwn?.(markup)).map(({ id }) => id));
  // Setting a key that a Map already has doesn't move it, so the loop visits each look once.
  for (const [id, look] of drawing.looks) drawing.looks.set(id, { ...look, isReplaced: !kept.has(id) });
}

async function markupsIn(file: Uint8Array): Promise<readonly Annotation[]> {
  const { xfdf } = await readPdfAnnotations(file);
  return xfdf ? readXfdf(xfdf).annotations : [];
}

const idsIn = async (file: Uint8Array) => (await markupsIn(file)).map(({ id }) => id);
/** The last state of an object, as text. */
const objectIn = (file: Uint8Array, num: number) =>
  latin1Text(file).split(`\n${num} 0 obj\n`).at(-1)!.split("\nendobj")[0];

// A hook that stayed behind would put the typed bytes of one test into the saves of the next.
afterEach(() => {
  for (const hook of ["beforeSave", "finishNeeded"] as const) delete formHooks[hook];
});

test("a file that nobody changed isn't written, and what others left in it stays as it is", async () => {
  const { store, save, file } = await openPlan(PLAN);
  expect(await save()).toBe("nothing");
  store.add([square("new")]);
  expect(await save()).toBe("added");
  // objectIn takes the last definition of an object, so this fails as soon as an update writes one
  // of the three in another form.
  expect([10, 12, 13].map((num) => objectIn(file(), num))).toEqual([OBJECTS[10], OBJECTS[12], OBJECTS[13]]);
  // The new square goes to the end of the list, and the link, object 11, keeps its place though it
  // isn't a markup.
  expect(objectIn(file(), 3)).toMatch(/\/Annots \[ 10 0 R 11 0 R 12 0 R 13 0 R \d+ 0 R \]/);
  expect(objectIn(file(), 1)).toBe(OBJECTS[1]);
  expect((await readPdfAnnotations(file())).decisions.get("seal")?.at(-1)?.status).toBe("accepted");
  // The save before has renewed the disk state, so the added square must not be written a second
  // time.
  expect(await save()).toBe("nothing");
  expect(faultsOf(file())).toBe("");
});

test.each([
  ["deleted", "seal", (drawing: Drawing, id: string) => drawing.store.remove(id)],
  ["changed", "seal", (drawing: Drawing, id: string) => drawing.store.update(id, { opacity: 0.5 })],
  ["deleted", "note", (drawing: Drawing, id: string) => drawing.store.remove(id)],
] as const)("what was %s, saved, undone and saved is as another program left it: %s", async (_, id, change) => {
  const { drawing, history, save, file } = await openPlan(PLAN);
  change(drawing, id);
  // The change has to be a step of the history before it can be undone below.
  history.flush();
  expect(await save()).toBe("added");
  // A deleted markup gives undefined here and a changed one 0.5, so one check serves all three
  // rows.
  expect((await markupsIn(file())).find((markup) => markup.id === id)?.opacity).not.toBe(1);
  history.undo();
  // How this save is written isn't checked, since it can differ between the rows: a seal whose
  // look was replaced can call for a whole file. What counts is the outcome.
  await save();
  const num = id === "seal" ? 10 : 12;
  expect(objectIn(file(), num)).toBe(OBJECTS[num]);
  expect(await idsIn(file())).toEqual(["seal", "note"]);
});

test("marks that PDF has no annotation for come back, also where the file's own markups weren't read", async () => {
  for (const ownMarkups of ["read", "failed"] as const) {
    const { store, save, file } = await openPlan(PLAN, { ownMarkups });
    const box = { x1: 1, y1: 1, x2: 9, y2: 9 };
    store.add([createAnnotation("redact", { id: "secret", page: 0, quads: [], box } as never)]);
    await save();
    expect(await idsIn(file())).toContain("secret");
    const next = await openPlan(file());
    // Opened again, the mark has to count as unchanged. If it came back as something slightly
    // different, this save would have something to write.
    expect(await next.save()).toBe("nothing");
    expect(latin1Text(await next.saving.savePlainPdf({ hideMarkups: "leave-out-all" }))).not.toContain("secret");
  }
});

test("a drawing that lacks a page is saved with the others", async () => {
  // There is no object 99, so the page tree names a page that can't be found, while /Count still
  // says 1.
  const kids = OBJECTS[2].replace("3 0 R", "3 0 R 99 0 R");
  for (const isLocked of [false, true]) {
    const damaged = plainFile({ ...OBJECTS, 2: kids }, "/Root 1 0 R");
    const { store, save, file } = await openPlan(
      isLocked ? protectWithPasswords(damaged, { permissionsPassword: "a" }) : damaged,
    );
    store.add([square("new")]);
    // The damaged page list isn't continued with an update, whether the file is protected or not.
    expect(await save()).toBe("whole");
    // Takes the protection off the locked variant, so that both can be read in the same way.
    const { bytes } = await readableBytes(file(), "plan.pdf");
    expect([await idsIn(bytes), (await loadPdfAsIs(bytes)).getPageCount()]).toEqual([["seal", "note", "new"], 1]);
  }
});

test("a protected drawing stays protected, and isn't written without a change", async () => {
  // With a permissions password alone the file can be opened without giving one, as
  // decryptWithPassword does below.
  const locked = protectWithPasswords(PLAN, { permissionsPassword: "a" });
  const { store, save, saving, file } = await openPlan(locked);
  // For a locked drawing the plan is cut from the finished report. With no change the report
  // equals the bytes on the disk, and the update is empty.
  expect(await save()).toBe("nothing");
  for (const count of [1, 2]) {
    store.add([square(`${count}`)]);
    // A plan for a locked file needs a report that begins with the bytes on the disk. Otherwise
    // the file is encrypted and written whole.
    expect(await save()).toBe("whole");
  }
  expect(latin1Text(file())).toContain("/Encrypt");
  const opened = decryptWithPassword(file());
  // If the file can't be unlocked, the left side is false and the comparison fails.
  expect(opened.status === "unlocked" && (await idsIn(opened.bytes))).toEqual(["seal", "note", "1", "2"]);
  expect(latin1Text(await saving.savePlainPdf())).not.toContain("/Encrypt");
  // No lock is passed, so lockBytes takes the one of the drawing in front.
  expect(decryptWithPassword(await saving.lockBytes(PLAN)).status).toBe("unlocked");
});

test.each([false, true])("a signed drawing is only ever continued (protected: %s)", async (isLocked) => {
  const original = isLocked ? protectWithPasswords(SIGNED, { permissionsPassword: "a" }) : SIGNED;
  const { store, saving } = await openPlan(original);
  store.add([square("new")]);
  const plan = (await saving.savePdfAppend())!;
  const report = await saving.savePdfReport();
  // A signature covers ranges of the file's bytes, so these must stay the start of whatever is
  // written, in their encrypted form too. The report has to begin with them for the same reason,
  // and appendPlan cuts its update off behind them.
  expect(plan.baseSize).toBe(original.length);
  expect(Buffer.compare(report.bytes.subarray(0, original.length), original)).toBe(0);
  const opened = decryptWithPassword(joinBytes([original, plan.update]));
  // Where there is nothing to unlock, the bytes of the report are read instead.
  expect(await idsIn(opened.status === "unlocked" ? opened.bytes : report.bytes)).toContain("new");
  expect(saving.leftOutStaysSigned(true)).toBe(true);
  expect(await saving.signedUpdate()).toBeNull();
  const continued = await saving.signedUpdate({ picture: await saving.takeSavePicture() });
  expect(await idsIn(continued!.bytes)).toContain("new");
});

test("typed values go into the saved file, which is then written whole", async () => {
  const { drawing, saving } = await openPlan(PLAN);
  // A PDF comment at the end is enough to tell these bytes from the drawing's own.
  const typed = joinBytes([PLAN, new TextEncoder().encode("% typed\n")]);
  Object.assign(formHooks, { beforeSave: async () => typed, finishNeeded: () => true });
  const picture = await saving.takeSavePicture();
  // The picture now holds the typed bytes and not those that disk.from names, so nothing can be
  // put behind the file.
  expect(await saving.savePdfAppend({ picture })).toBeNull();
  expect((await saving.savePdfReport({ picture })).bytes).toEqual(typed);
  // beforeSave is still set, but with nothing to finish the picture must hold the drawing's very
  // own array.
  formHooks.finishNeeded = () => false;
  expect((await saving.takeSavePicture()).bytes).toBe(drawing.bytes);
});

test("a save takes what is still being typed, and whoever only looks at the drawing lets the person type", async () => {
  const { store, saving, file } = await openPlan(PLAN);
  const stop = keepWhenTypingEnds(() => store.put([square("typed")]));
  // Also takes the listener away when an expectation fails, so that it can't add its square in a
  // later test.
  onTestFinished(stop);
  // The order matters: this report comes first, because taking a picture ends the typing and puts
  // the square into the store.
  expect(await idsIn((await saving.savePdfReport()).bytes)).toEqual(await idsIn(file()));
  expect((await saving.takeSavePicture()).markups.at(-1)?.id).toBe("typed");
});

test("page edits of a drawing that isn't held go behind the file with its markups", async () => {
  const edit = new TextEncoder().encode("% edited\n");
  const whole = withAppendedBytes(bytesAsBlob(PLAN), new Uint8Array());
  // The length that the file has on the disk. What a drawing's file holds beyond it counts as page
  // edits that the disk lacks.
  const seen = { size: PLAN.length } as Drawing["seen"];
  const { drawing, store, saving } = await openPlan(PLAN);
  // Without bytes the plan is made from ranges of the file.
  Object.assign(drawing, { bytes: null, disk: null, file: whole, seen });
  store.add([square("new")]);
  const plain = (await saving.savePdfAppend())!;
  // The file is now 9 bytes longer than the disk's. The base stays at the smaller of the two
  // sizes, and those 9 bytes lead the update, before the markups.
  drawing.file = withAppendedBytes(whole, edit);
  const { baseSize, update } = (await saving.savePdfAppend())!;
  expect([plain.baseSize, baseSize]).toEqual([PLAN.length, PLAN.length]);
  expect(Buffer.compare(update.subarray(0, edit.length), edit)).toBe(0);
  // Each update is laid behind the bare PLAN, since each has to be complete by itself.
  for (const added of [plain.update, update]) {
    expect(await idsIn(joinBytes([PLAN, added]))).toEqual(["seal", "note", "new"]);
  }
});

test("every save of a drawing that isn't held is added to its file, which is never read whole", async () => {
  const more = (file: TestFile) => file.object(100, "<< /Subtype /Circle /NM (theirs) /Rect [0 0 9 9] /F 4 >>");
  // The long page content makes a full read of the file stand out in the count of bytes below.
  const original = testDrawing(["%".repeat(500_000)], { pageEntries: "/Annots [100 0 R]", more });
  const { drawing, store, saving } = await openPlan(original);
  const counting = countingSource(bytesAsBlob(original));
  let onDisk = original;
  Object.assign(drawing, { bytes: null, disk: null, file: counting.src, seen: { size: original.length } });
  const save = async () => {
    const { baseSize, update } = (await saving.savePdfAppend())!;
    expect(baseSize).toBe(onDisk.length);
    onDisk = joinBytes([onDisk, update]);
    const seen = { size: onDisk.length } as Drawing["seen"];
    // Size and file have to grow together. If the seen size stayed behind, the next plan would
    // take the update before it for page edits and put it behind the file again.
    Object.assign(drawing, { file: withAppendedBytes(drawing.file!, update), seen });
    return update.length;
  };
  const position = { x: 20, y: 20 };
  const door = (id: string) =>
    createAnnotation("text", {
      ...{ id, page: 0, position, icon: "Check", open: false, state: null, stateModel: null },
      count: { group: "Doors" },
      data: { "takeoff.countStyle": { ...DEFAULT_COUNT_STYLE, numbered: true } },
    });
  const changes = [() => store.add([square("a")]), () => store.add([square("b")]), () => store.remove("a")];
  // Doors 1 and 2 come with one save and door 3 with the next, so the numbering has to go on
  // across saves.
  for (const change of [...changes, () => store.add(["1", "2"].map(door)), () => store.add([door("3")])]) {
    change();
    expect(await save()).toBeGreaterThan(0);
  }
  // Nothing has changed since the last round, so the update is empty.
  expect([await save(), await idsIn(onDisk)]).toEqual([0, ["theirs", "b", "1", "2", "3"]]);
  // This searches all updates behind the file, not just the last state. A door that was written
  // again with a later save would show its number twice.
  const numbers = latin1Text(onDisk).matchAll(/QuorvelShown (\d)/g);
  expect(Array.from(numbers, ([, number]) => number)).toEqual(["1", "2", "3"]);
  expect(Buffer.compare(onDisk.subarray(0, original.length), original)).toBe(0);
  // The limit holds for all six saves together. The page content alone has 500,000 characters, so
  // reading it even once would go past it.
  expect(counting.read).toBeLessThan(100_000);
});

test("a big drawing is copied with what is new in it, and never held whole", async () => {
  const end = latin1Text(PLAN).lastIndexOf("startxref");
  // The gap of 2 ** 27 zero bytes, 128 MiB, lies behind the cross-reference data and before
  // startxref. Offsets count from the start of the file, so they stay right.
  const gap = withAppendedBytes(bytesAsBlob(PLAN), new Uint8Array(2 ** 27));
  const counting = countingSource(withAppendedBytes(gap, PLAN.subarray(end)));
  const { drawing, store, saving } = await openPlan(PLAN);
  Object.assign(drawing, { bytes: null, disk: null, file: counting.src });
  store.add([square("new")]);
  const copy = (await saving.savedSource())!;
  const { size } = counting.src;
  expect(copy.size).toBeGreaterThan(size);
  // Just the part behind the old size is fetched, as the copy itself is too big to be turned into
  // text.
  expect(latin1Text(new Uint8Array(await copy.slice(size, copy.size).arrayBuffer()))).toContain(`name="new"`);
  // At most 4 MiB of more than 128 may be read.
  expect(counting.read).toBeLessThan(2 ** 22);

  store.remove("note");
  const onDisk = new Blob([PLAN as Uint8Array<ArrayBuffer>]);
  // rangedParts treats these differently: a real Blob becomes part of a new Blob, any other source
  // gets the update through withAppendedBytes.
  for (const file of [onDisk, bytesAsBlob(PLAN)]) {
    drawing.file = file;
    const { parts } = await saving.savePdfParts({ hideMarkups: "leave-out" });
    const download = new Uint8Array(await new Blob(parts as BlobPart[]).arrayBuffer());
    expect([await idsIn(download), faultsOf(download)]).toEqual([["seal", "new"], ""]);
    const plain = await saving.savePlainPdf({ hideMarkups: "leave-out" });
    // An update would leave the deleted note in the older bytes, so the text is searched for in
    // the whole file and not just among its markups.
    for (const copy of [download, plain]) expect(latin1Text(copy)).not.toMatch(/Check|\(note\)/);
  }
});

test("a copy leaves hidden markups out for good, or hides all of them without another look", async () => {
  const { store, saving, beside } = await openPlan(PLAN);
  const layers = ["Fees", "Markups"].map((name) => ({ name, visible: name !== "Fees", locked: true }));
  // Goes into the array that the adapter hands out, and so belongs to the drawing from here on.
  beside.push(makeJsonElement("quorvel-layers", layers));
  store.add([square("new")]);
  store.update("new", { flags: { ...store.get("new")!.flags, hidden: true } });
  // With false just the new square counts, which was hidden above. With true it is all three
  // markups.
  expect([saving.hiddenMarkupCount(false), saving.hiddenMarkupIds(true).size]).toEqual([1, 3]);
  const copy = (await saving.savePdfReport({ hideMarkups: "leave-out" })).bytes;
  expect(await idsIn(copy)).toEqual(["seal", "note"]);
  // With the s flag the dot also passes line ends, so this holds for the whole file: "Fees" is
  // nowhere in it, "Markups" somewhere.
  expect(latin1Text(copy)).toMatch(/^(?!.*Fees).*"Markups"/s);
  const without = await saving.savePlainPdf({ hideMarkups: "leave-out-all" });
  expect(latin1Text(without)).not.toMatch(/seal|Check/);
  const { parts } = await saving.savePdfParts({ hideMarkups: true });
  const hidden = joinBytes(parts as Uint8Array[]);
  expect((await markupsIn(hidden)).map(({ flags }) => flags.hidden)).toEqual([true, true, true]);
  // The stamp had /F 4, for printing. With the hidden bit, 2, that makes 6, and its look is still
  // object 5.
  expect(objectIn(hidden, 10)).toMatch(/\/F 6\b[\s\S]*\/N 5 0 R/);
});

test("copies and new files don't hold what was deleted, also before the drawing was opened", async () => {
  const former = await openPlan(PLAN);
  former.store.remove("note");
  expect(await former.save()).toBe("added");
  // The first drawing deleted the note itself. The second was opened from the saved file, where
  // the note remains only in older bytes, and has no record of it.
  for (const { drawing, store, saving } of [former, await openPlan(former.file())]) {
    // Hidden, the seal is left out of the copies made with "leave-out", while "all" still writes
    // it.
    store.update("seal", { flags: { ...store.get("seal")!.flags, hidden: true } });
    const whole = (await saving.savePdfReport({ hideMarkups: "all" })).bytes;
    const { parts } = await saving.savePdfParts({ hideMarkups: "leave-out" });
    const copies = [whole, await saving.savePlainPdf({ hideMarkups: "leave-out" }), joinBytes(parts as Uint8Array[])];
    expect(copies.map((copy) => /Check|\(note\)/.test(latin1Text(copy)))).toEqual([false, false, false]);
    expect([await idsIn(whole), faultsOf(whole)]).toEqual([["seal"], ""]);
    // Treats the whole file as if it had been saved over the drawing's own, so that the next plan
    // has to continue it although the bytes in memory are the older ones.
    renewDisk(drawing, await saving.takeSavePicture(), whole);
    store.add([square("later")]);
    const plan = await saving.savePdfAppend();
    const next = joinBytes([whole, plan!.update]);
    expect([plan!.baseSize, await idsIn(next), faultsOf(next)]).toEqual([whole.length, ["seal", "later"], ""]);
  }
});

test("others go on drawing the icon of a moved note by its name, while prints and tools get a look of it", async () => {
  // With an icon name and no /AP, the look of this note is up to the program that shows it.
  const named = OBJECTS[12].replace("/NM", "/Name /Star /NM");
  const { store, saving, save, file } = await openPlan(plainFile({ ...OBJECTS, 12: named }, "/Root 1 0 R"));
  const { forPrint, hidesUnseen, asSaved } = { forPrint: true, hidesUnseen: true, asSaved: true };
  const isDrawn = (bytes: Uint8Array) => objectIn(bytes, 12).includes("/AP");
  const copies = async () => {
    // The results below stand in this order: for print, for tools that hide what they can't see,
    // plain, and as saved.
    const options = [{ forPrint }, { hidesUnseen }, {}, { asSaved }];
    return Promise.all(options.map(async (option) => isDrawn(await saving.savePlainPdf(option))));
  };
  expect(await copies()).toEqual([true, true, false, false]);
  // Once moved, the note gets a look in the plain copy too, but not in the one that shows what a
  // save would write.
  store.update("note", { position: { x: 200, y: 200 } });
  expect(await copies()).toEqual([true, true, true, false]);
  expect([await save(), isDrawn(file()), await save()]).toEqual(["added", false, "nothing"]);
  expect(objectIn(file(), 12)).toContain("/Name /Star");
});

test("a saved file claims a standard only as long as its markups keep to it", async () => {
  // Cuts the list from the link on, so that "[10 0 R 11 0 R 12 0 R 13 0 R]" becomes "[10 0 R]" and
  // the seal is the only annotation left.
  const sealed = plainFile({ ...OBJECTS, 3: OBJECTS[3].replace(/ 11.*]/, "]") }, "/Root 1 0 R");
  const { store, saving, save, file } = await openPlan((await toPdfA(sealed, { part: "2b" })).bytes);
  // The default is worked out at each call, so it reads the file as it is on the disk by then.
  const claims = async (saved = file()) => (await readClaims(bytesAsBlob(saved)))?.standards;
  const hide = (id: string) => store.update(id, { flags: { ...store.get(id)!.flags, hidden: true } });
  const reviewed = { [MARKUP_DATA_KEYS.status]: "accepted" };
  store.add([{ ...square("new"), data: reviewed }]);
  expect(await claims((await saving.savePdfReport()).bytes)).toEqual(["PDF/A-2b"]);
  // The app store is shared, so a remark shown by an earlier test in this file would fail the
  // check for null.
  expect([await save(), await claims(), appStore.get().toast]).toEqual(["added", ["PDF/A-2b"], null]);
  expect(latin1Text(file())).toContain("/StateModel");
  // PDF/A doesn't allow hidden annotations, so this one flag breaks the claim.
  hide("new");
  expect(await claims((await saving.savePdfReport()).bytes)).toBeUndefined();
  expect(await claims(joinBytes((await saving.savePdfParts()).parts as Uint8Array[]))).toBeUndefined();
  // The entries are awaited from left to right: the claims are read between the two saves. The
  // second save has nothing to write, so the claim isn't withdrawn twice.
  expect([await save(), await claims(), await save()]).toEqual(["added", undefined, "nothing"]);
  // A drawing gets this remark once, so it can stem from the first report after the change and not
  // from the save.
  expect(appStore.get().toast?.text).toContain("is no longer PDF/A-2b");
  expect(faultsOf(file())).toBe("");
});
