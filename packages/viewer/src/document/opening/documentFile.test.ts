import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { MemoryRangeSource } from "@quorvel/pdf/files/byte-ranges/memoryRangeSource";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { describe, expect, test, vi } from "vitest";
import { testDrawing } from "../testDrawings";
import { type AdoptingDocument, adoptBytes } from "./adoptBytes";
import { DocumentFile } from "./documentFile";
import type { DocumentOptions } from "./openingOptions";
import { readWholeBytes } from "./wholeBytes";

const PLAN = testDrawing(["0 0 50 50 re f"]);
/**
 * It is only stored here, never called. It has to exist, though, since `adoptRanged` refuses a
 * file that can't derive documents.
 */
const derive: NonNullable<DocumentOptions["derive"]> = () => Promise.reject(new Error("not in this test"));
const ranges = () => {
  const source = new MemoryRangeSource(PLAN);
  return { length: source.length, read: async (start: number, end: number) => source.read(start, end)! };
};

describe("what a drawing knows of its file", () => {
  test("a picked file is read once, for whoever wants its objects first", async () => {
    const blob = new Blob([PLAN as Uint8Array<ArrayBuffer>]);
    const read = vi.spyOn(blob, "slice");
    const file = new DocumentFile(null, null, { blob, derive });
    // Both calls run before the blob has been read, so the second must find the promise that the
    // first one left.
    const [first, second] = await Promise.all([file.whenObjects(), file.whenObjects()]);
    expect(first?.trailer).not.toBeNull();
    expect(second).toBe(first);
    expect(await file.wholeFileBytes()).toEqual(PLAN);
    expect(read).toHaveBeenCalledOnce();
    // Adopting ranges lets go of the blob and its bytes, hence the null that follows.
    expect(file.adoptRanged(ranges())).toBe(true);
    expect(file.wholeFileBytes()).toBeNull();
  });

  test("whoever waits for objects hears of ranges, of an abort and of the end", async () => {
    // Without a blob or objects, `whenObjects` parks its caller. The change comes after that, so
    // it must wake someone who waits already.
    const waits = (change: (file: DocumentFile, aborter: AbortController) => unknown) => {
      const [file, aborter] = [new DocumentFile(null, null, { derive }), new AbortController()];
      const objects = file.whenObjects(aborter.signal);
      change(file, aborter);
      return objects;
    };
    // Null means here that no whole-file objects came; the waiter is let go to try the ranges.
    expect(await waits((file) => file.adoptRanged(ranges()))).toBeNull();
    expect(await waits((_file, aborter) => aborter.abort())).toBeNull();
    expect(await waits((file) => file.destroy())).toBeNull();
    const objects = PdfObjects.open(PLAN);
    expect(await waits((file) => file.adoptObjects(objects, PLAN))).toBe(objects);
  });

  test("ranges are adopted once, and read until the whole file comes", async () => {
    const file = new DocumentFile(null, null, { derive });
    expect(await file.rangedObjects()).toBeNull();
    expect([file.adoptRanged(ranges()), file.adoptRanged(ranges())]).toEqual([true, false]);
    expect((await file.rangedObjects())?.trailer).toBeTruthy();
    expect(file.derivation).toEqual({ derive, bytes: null });
    file.adoptObjects(PdfObjects.open(PLAN), PLAN);
    expect(await file.rangedObjects()).toBeNull();
    expect(file.derivation).toEqual({ derive, bytes: PLAN });
    expect(file.adoptRanged(ranges())).toBe(false);
  });
});

describe("adopting the whole file", () => {
  const page = (width: number) => makePageGeometry(0, { x1: 0, y1: 0, x2: width, y2: 100 });

  // `shown` is what the drawing displays, `stored` what the file is said to hold. The objects
  // passed to `geometryFrom` are ignored.
  function preview(shown: PageGeometry, stored: PageGeometry, isRead = true) {
    const document = {
      destroyed: false as boolean,
      file: new DocumentFile(null, null, {}),
      geometry: [shown],
      isRead: () => isRead,
      geometryFrom: async () => [stored],
      takeGeometry: vi.fn(),
    } satisfies AdoptingDocument;
    return document;
  }

  // Widths are compared exactly, so 200 against 200.0000001 refuses the file. With `isRead` false
  // the comparison is skipped, and even 300 against 200 is accepted.
  test.each([
    ["the same page", page(200), page(200), true, true],
    ["a page that differs by a hair", page(200), page(200.0000001), true, false],
    ["another page that isn't certain yet", page(200), page(300), false, true],
  ])("%s", async (_name, shown, stored, isRead, adopts) => {
    const document = preview(shown, stored, isRead);
    expect(await adoptBytes(document, PLAN)).toBe(adopts);
    expect(document.file.objects !== null).toBe(adopts);
    expect(document.takeGeometry).toHaveBeenCalledTimes(adopts ? 1 : 0);
    // Refused either way: an adopted file has its objects already, and a differing page still
    // differs.
    expect(await adoptBytes(document, PLAN)).toBe(false);
  });

  test("a file that can't be read, or a drawing closed meanwhile, changes nothing", async () => {
    const document = preview(page(200), page(200));
    expect(await adoptBytes(document, new Uint8Array(9))).toBe(false);
    // The call runs up to its wait for the geometry, so the drawing closes in the middle and the
    // check after that wait has to notice.
    const adopting = adoptBytes(document, PLAN);
    document.destroyed = true;
    expect(await adopting).toBe(false);
    expect(document.file.objects).toBeNull();
  });
});

test.each([
  ["within the limit", { fileLength: PLAN.length }, PLAN],
  ["with a length known at once", {}, PLAN],
  ["beyond the limit", { fileLength: PLAN.length, maxReadBytes: 1 }, null],
  ["never", { fileLength: PLAN.length, maxReadBytes: 0 }, null],
])("reads the renderer's file whole: %s", async (_name, options, bytes) => {
  const document = { getData: async () => PLAN, getDownloadInfo: async () => ({ length: PLAN.length }) };
  expect(await readWholeBytes(document, options)).toBe(bytes);
});

test("doesn't wait for a length that comes only when all is loaded", async () => {
  // This length never arrives, so waiting for it without a limit would hang the test.
  const document = { getData: async () => PLAN, getDownloadInfo: () => new Promise<never>(() => {}) };
  expect(await readWholeBytes(document)).toBeNull();
});
