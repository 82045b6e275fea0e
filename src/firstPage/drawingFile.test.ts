/*
 * Drives DrawingFile through opening and repeated saving, with the desktop bridge replaced by
 * stubs on a global `window` that stand for the disk. Some stubs keep the bytes they are given, so
 * a test can reopen or parse what a save produced. Questions to the person go to an `ask`
 * function, where null means refusal and a string means consent or a password. Together the tests
 * cover rewriting a file, appending to it, saving elsewhere and saving markups alone.
 */
import { DEFAULT_COUNT_STYLE } from "@quorvel/annotations/model/data-records/countStyle";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading";
import { bytesAsBlob, countingSource } from "@quorvel/pdf/files/byteRangeSources";
import type { TestFile } from "@quorvel/pdf/objects/testFiles";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection";
import { joinBytes } from "@quorvel/pdf/security/standard-handler/bytes";
import { plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test, vi } from "vitest";
import { DrawingFile } from "./drawingFile";

test("an encrypted drawing keeps its markups through save after save", async () => {
  const drawing = {
    name: "plan.pdf",
    token: "1",
    bytes: protectWithPasswords(plainFile(SITE_PLAN), { openPassword: "a" }),
  };
  // Puts the written bytes back into the record that is opened again below, so the second opening
  // reads the result of the last save.
  const save = async (_: string, bytes: Uint8Array) => {
    drawing.bytes = bytes;
    return { ok: true };
  };
  // Only `save` exists here, so a save that tried to go elsewhere would fail the test.
  vi.stubGlobal("window", { quorvelDesktop: { save } });
  const file = await DrawingFile.open(drawing, async () => "a");
  const box = { x1: 1, y1: 1, x2: 9, y2: 9 };
  const markups = ["a", "b", "c"].map((id) => createAnnotation("square", { id, page: 0, box, rotation: 0 }));
  // `save` takes the full list of markups, not just the new ones, so the lists grow from one to
  // three.
  for (const count of [1, 2, 3]) await file.save(markups.slice(0, count), { fonts: null });
  const { plain } = await DrawingFile.open(drawing, async () => "a");
  expect((await readPdfAnnotations(plain as Uint8Array)).xfdf?.match(/name="."/g)).toEqual([
    'name="a"',
    'name="b"',
    'name="c"',
  ]);
});

test("markups that no file can take are saved alone", async () => {
  const saveAs = vi.fn(async (..._: unknown[]) => ({ name: "plan.xfdf", token: "2" }));
  vi.stubGlobal("window", { quorvelDesktop: { saveAs } });
  const ask = vi.fn(async (): Promise<string | null> => null);
  const file = await DrawingFile.open({ name: "plan.pdf", token: "1", bytes: plainFile(SITE_PLAN) }, ask);
  const box = { x1: 1, y1: 1, x2: 9, y2: 9 };
  // Pages count from 0, so page 2 is the "page 3" of the message.
  const stray = createAnnotation("square", { id: "stray", page: 2, box, rotation: 0 });
  const reason = "plan.pdf could not be saved: there are markups on page 3, which the file doesn't have";
  // The first answer is null: the offer to save the markups alone is refused, and the reason comes
  // out as the error.
  await expect(file.save([stray], { fonts: null })).rejects.toThrow(reason);
  ask.mockResolvedValue("");
  // Null although a file was written, because the drawing itself is still unsaved.
  expect(await file.save([stray], { fonts: null })).toBeNull();
  const [bytes, ...others] = saveAs.mock.calls[0];
  expect(others).toEqual(["plan.xfdf", "xfdf", null]);
  expect(new TextDecoder().decode(bytes as Uint8Array)).toContain('name="stray"');
});

test("a big drawing is added to, without being read whole or written again", async () => {
  const square = (id: string) =>
    createAnnotation("square", { id, page: 0, box: { x1: 1, y1: 1, x2: 9, y2: 9 }, rotation: 0 });
  // Puts a markup into the original file itself, as object 100, which the page lists among its
  // annotations.
  const foreign = (file: TestFile) => file.object(100, "<< /Subtype /Circle /NM (theirs) /Rect [0 0 9 9] /F 4 >>");
  const original = testDrawing(["%".repeat(500_000)], { pageEntries: "/Annots [100 0 R]", more: foreign });
  let onDisk = original;
  const counting = countingSource(bytesAsBlob(original));
  const appendUpdate = vi.fn(async (_: string, size: number, update: Uint8Array) => {
    // An update is built for a file of an exact length, so the size passed along must be that of
    // the file as it is now, including earlier updates.
    expect(size).toBe(onDisk.length);
    onDisk = joinBytes([onDisk, update]);
    return { ok: true, size: onDisk.length };
  });
  const saveAs = vi.fn(async (bytes: Uint8Array) => {
    onDisk = bytes;
    return { name: "other.pdf", token: "2" };
  });
  vi.stubGlobal("window", { quorvelDesktop: { appendUpdate, saveAs, save: vi.fn(async () => ({ ok: true })) } });
  const drawing = { name: "plan.pdf", token: "1", bytes: new Uint8Array(), file: counting.src };
  const file = await DrawingFile.open(drawing, async () => "");
  const theirs = { ...square("theirs"), author: "Somebody" };
  // Without this the markup wouldn't count as untouched, and a save couldn't tell it from one that
  // was made here.
  file.noteRead([theirs]);
  const heldIds = new Set(["theirs", "a", "b", "1", "2", "3", "4"]);
  const save = (...markups: Annotation[]) => file.save([theirs, ...markups], { fonts: null, heldIds });
  const namesOnDisk = async () => (await readPdfAnnotations(onDisk)).xfdf?.match(/name="[^"]+"/g);

  const [a, b] = [square("a"), square("b")];
  // The third list equals the second, so that save has nothing to write and still reports success.
  for (const markups of [[a], [a, b], [a, b], [b]]) expect(await save(...markups)).toBe("plan.pdf is saved.");
  expect(await namesOnDisk()).toEqual(['name="theirs"', 'name="b"']);
  // Four saves make three updates, because the repeated list gives an empty one. Fewer than
  // 100,000 bytes were read of a file that holds over 500,000.
  expect([appendUpdate.mock.calls.length, counting.read < 100_000]).toEqual([3, true]);
  // The original bytes still stand unchanged at the front, as they must when a file is only added
  // to.
  expect(Buffer.compare(onDisk.subarray(0, original.length), original)).toBe(0);

  const doors = ["1", "2", "3", "4"].map((id) =>
    createAnnotation("text", {
      id,
      page: 0,
      position: { x: 20, y: 20 },
      icon: "Check",
      open: false,
      state: null,
      stateModel: null,
      count: { group: "Doors" },
      data: { "takeoff.countStyle": { ...DEFAULT_COUNT_STYLE, numbered: true } },
    }),
  );
  // The first save writes markers 1 to 3 and the second brings marker 4.
  for (const markers of [doors.slice(0, 3), doors]) await save(b, ...markers);
  // Latin-1 maps each byte to one character, so a pattern can search the binary file.
  const numbers = Buffer.from(onDisk)
    .toString("latin1")
    .matchAll(/QuorvelShown (\d)/g);
  // Each number occurs once in the whole file: the second save counted on to 4 without writing the
  // first three again.
  expect(Array.from(numbers, ([, number]) => number)).toEqual(["1", "2", "3", "4"]);

  // One refused update, together with consent from `ask`, sends the whole file to `saveAs`.
  appendUpdate.mockResolvedValueOnce({ ok: false, error: "It is read-only." } as never);
  expect(await save(a, b)).toBe("Saved as other.pdf.");
  expect(await namesOnDisk()).toEqual(['name="theirs"', 'name="a"', 'name="b"']);
  // The drawing is now held whole, so this goes through `save` and no longer through
  // `appendUpdate`.
  expect(await save(b)).toBe("other.pdf is saved.");
});

test.each([
  ["an empty file", "", "plan.pdf could not be opened: the file is empty."],
  [
    "a damaged one",
    "%PDF-1.7",
    "plan.pdf could not be opened. Check the file is a PDF that opens elsewhere, then try again.",
  ],
])("%s is told of in a sentence", async (_name, text, sentence) => {
  const bytes = new TextEncoder().encode(text);
  // The same content is given once as bytes and once as a file, and both ways must end in the same
  // sentence.
  for (const drawing of [{ bytes }, { bytes: new Uint8Array(), file: bytesAsBlob(bytes) }]) {
    const opening = DrawingFile.open({ name: "plan.pdf", token: "", ...drawing }, async () => null);
    await expect(opening).rejects.toThrow(sentence);
  }
});

test("a drawing that can't be saved where it came from is saved elsewhere", async () => {
  // Token "1" is refused and "2" accepted, so the last save succeeds only if the token from
  // `saveAs` was taken over.
  const save = vi.fn(async (token: string) => ({ ok: token === "2", error: "The disk is full." }));
  const saveAs = vi.fn(async () => ({ name: "other.pdf", token: "2" }));
  vi.stubGlobal("window", { quorvelDesktop: { save, saveAs } });
  const ask = vi.fn(async (): Promise<string | null> => null);
  const file = await DrawingFile.open({ name: "plan.pdf", token: "1", bytes: plainFile(SITE_PLAN) }, ask);
  const box = { x1: 1, y1: 1, x2: 9, y2: 9 };
  const markups = [createAnnotation("square", { page: 0, box, rotation: 0 })];
  // Succeeds although token "1" would be refused, since `save` isn't called for an unchanged file.
  expect(await file.save([], { fonts: null })).toBe("plan.pdf is saved."); // there was nothing to write
  // Refusing to save elsewhere gives null, and `saveAs` is never reached.
  expect([await file.save(markups, { fonts: null }), saveAs.mock.calls.length]).toEqual([null, 0]);
  ask.mockResolvedValue("");
  expect(await file.save(markups, { fonts: null })).toBe("Saved as other.pdf.");
  expect(await file.save(markups, { fonts: null })).toBe("other.pdf is saved.");
});
