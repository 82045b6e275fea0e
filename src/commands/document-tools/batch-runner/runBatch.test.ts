/*
 * Runs batches over small PDFs made in memory and looks at the records that come back and at the
 * PDFs they hold. Failures are put in where a batch meets the outside: in what `load` gives, in
 * what `save` throws and, for reading text, in a replaced method of the OCR pool. The last tests
 * need no batch: they give made-up sizes, records and times to the file limits, the reports and
 * the estimate of the time left.
 */
import { countText } from "@app/model/wording";
import { joinBytes } from "@quorvel/core/bytes";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { drawnContents } from "@quorvel/editing/pages/output/testContent";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test, vi } from "vitest";
import { Cancelled } from "../steps/cancelled";
import { PageOcrPool } from "../steps/ocrPool";
import { newStep, type StepKind, type StepOptions, toolByKind } from "../steps/stepTools";
import { batchReportCsv, batchSummary, batchTextReport } from "./batchRecords";
import { type BatchOptions, checkBatchFiles, runBatch } from "./runBatch";
import { TimeLeft } from "./timeLeft";

/**
 * Pages take the object numbers from 3 on, so the first page is object 3, which the cut-off update
 * further down writes again.
 */
const pages = (count: number) =>
  testPdf(Object.fromEntries(Array.from({ length: count }, (_, i) => [3 + i, testPage()])));
/**
 * A bare signature dictionary that no field refers to is enough for the Bates step to take the
 * drawing for a signed one and refuse it.
 */
const signed = testPdf({ 3: testPage(), 4: "<< /Type /Sig /ByteRange [0 1 2 3] /Contents <00> >>" });
/**
 * `load` hands out the very array it was given. Tests can therefore tell by identity whether a
 * file was passed on untouched, and would notice if it were written to.
 */
const file = (name: string, bytes: Uint8Array) => ({ name, size: bytes.length, load: async () => bytes });
const step = (kind: StepKind, options?: StepOptions) => newStep(toolByKind(kind)!, options);
const run = (files: readonly ReturnType<typeof file>[], options?: BatchOptions, steps = [step("bates")]) =>
  runBatch({ steps }, files, options);

test("a file that fails is named, and the rest goes on", async () => {
  const locked = protectWithPasswords(pages(1), { openPassword: "secret" });
  const unread = { name: "gone.pdf", size: 5, load: () => Promise.reject(new Error("gone")) };
  const damaged = new TextEncoder().encode("no PDF");
  const before = pages(2);
  // A copy to compare with afterwards, since the batch works from the array itself and a change
  // made in place would show in both names.
  const kept = before.slice();
  const records = await run([
    file("locked.pdf", locked),
    unread,
    file("damaged.pdf", damaged),
    file("signed.pdf", signed),
    file("Plan.PDF", before),
  ]);
  // A file that can't be opened has "Open" as its first step, while the signed one opens and fails
  // in the step itself. The name at the end also shows that an ending in capitals is accepted.
  expect(records.map(({ name, status, steps }) => [name, status, steps[0].step, steps[0].note])).toEqual([
    ["locked.pdf", "failed", "Open", "Password protected: save an unprotected copy first"],
    ["gone.pdf", "failed", "Open", "Could not be read"],
    ["damaged.pdf", "failed", "Open", "Could not be read as a PDF"],
    ["signed.pdf", "failed", "Bates numbers", expect.stringContaining("This drawing is signed")],
    ["Plan.PDF", "done", "Bates numbers", "Bates numbers added"],
  ]);
  expect(records.map(({ output }) => output !== undefined)).toEqual([false, false, false, false, true]);
  expect(records[4].outName).toBe("Plan (batch).pdf");
  expect((await loadPdf(records[4].output!)).getPageCount()).toBe(2);
  expect(before).toEqual(kept);
  expect(batchSummary(records)).toBe("1 of 5 files finished, 4 failed");
});

test("markups that another program leaves to others to draw are drawn by the steps that need their looks", async () => {
  const square = "/Type /Annot /Subtype /Square /Rect [10 10 60 60] /C [1 0 0]";
  const unknown = "/Type /Annot /Subtype /TrapNet /Rect [10 10 60 60]";
  // Three markups with three fates: the plain square is flattened, the one with flag 2 is hidden
  // and stays, and the TrapNet has no look that could be drawn, which the note tells.
  const plan = testPdf({ 3: testPage(`/Annots [<< ${square} >> << ${square} /F 2 >> << ${unknown} >>]`) });
  const [{ output, steps }] = await run([file("theirs.pdf", plan)], {}, [step("flatten")]);
  expect(steps).toEqual([
    { step: "Flatten", status: "done", note: expect.stringMatching("Flattened 1 item on 1 page; 1 item could") },
  ]);
  const [{ node }] = (await loadPdf(output!)).getPages();
  expect(node.Annots()?.size()).toBe(2); // the hidden one, and one that nobody here can draw
  // Flag 4 marks the square for printing, as PDF/A asks of markups. It still has no appearance of
  // its own, so the conversion can only succeed once one has been drawn.
  const seen = testPdf({ 3: testPage(`/Annots [<< ${square} /F 4 >>]`) });
  const [archived] = await run([file("theirs.pdf", seen)], {}, [step("pdfa")]);
  expect(archived.steps).toEqual([{ step: "PDF/A", status: "done", note: "Converted to PDF/A-2b" }]);
});

test("a file that was cut off is told to be damaged, since pages may be missing", async () => {
  const whole = pages(3);
  // The end of a PDF tells where its objects are, so without it the file has to be pieced together
  // from what is left. How many pages survive is left open here, and the last check compares the
  // note with the pages really in the result.
  const [record] = await run([file("cut.pdf", whole.slice(0, whole.length - 300))]);
  expect(record).toMatchObject({ status: "done", isDamaged: true });
  expect(record.steps[0].note).toMatch(/^The file is damaged: the result has what could be read, \d pages?$/);
  expect(batchSummary([record])).toBe("1 of 1 file finished, 1 damaged: check the result");
  expect(faultsOf(record.output!)).toBe(""); // lost pages leave no places behind
  expect(record.steps[0].note).toContain(countText((await loadPdf(record.output!)).getPageCount(), "page"));
});

test("an update that was cut off is left out, and told", async () => {
  const whole = pages(1);
  // Writes page object 3 again with a size of 100 by 100, and breaks off inside object 9, its
  // contents. Had the update been taken over, the page would have the new size; the check wants
  // that of the whole file.
  const update =
    "3 0 obj\n<< /Type /Page /Parent 2 0 R /MediaBox [0 0 100 100] /Contents 9 0 R >>\nendobj\n9 0 obj\n<<";
  const [record] = await run([file("cut.pdf", joinBytes([whole, new TextEncoder().encode(update)]))]);
  expect(record).toMatchObject({ status: "done", isDamaged: true });
  const [page] = (await loadPdf(record.output!)).getPages();
  expect(page.getSize()).toEqual((await loadPdf(whole)).getPages()[0].getSize());
});

test("files named after their numbers carry on where the last one ended", async () => {
  const bad = [file("bad.pdf", new Uint8Array(9)), file("signed.pdf", signed)];
  const files = [file("a.pdf", pages(3)), ...bad, file("b.pdf", pages(2))];
  const numbered = [step("bates", { prefix: "ABC", start: 5, digits: 3 })];
  // The names follow the numbering of the step, not the "x" given here. a.pdf takes 5 to 7,
  // bad.pdf can't be read and takes none, signed.pdf fails but uses up 8 for its one page, and
  // b.pdf goes on with 9 and 10.
  const records = await run(files, { bates: { prefix: "x", start: 1, digits: 6 } }, numbered);
  expect(records.map(({ outName }) => outName)).toEqual([
    "ABC005-ABC007.pdf",
    "bad (batch).pdf",
    "ABC008.pdf",
    "ABC009-ABC010.pdf",
  ]);
  expect(records[2].steps.at(-1)).toEqual({ step: "Bates numbers", status: "used up", note: "No page has ABC008" });
  expect((await drawnContents(records[3].output!))[0]).toContain("(ABC009)");
  // Without the `bates` option the count doesn't run on, so the last file starts at 5 again.
  const [, , , alone] = await run(files, {}, numbered);
  expect((await drawnContents(alone.output!))[0]).toContain("(ABC005)");
});

test("text is read without the stamps before it, and written over them", async () => {
  const word = { text: "HALL", x: 10, y: 10, dx: 1, dy: 0, width: 40, size: 12, conf: 90 };
  // Replaced on the prototype, because the batch makes its pool itself and the test never gets
  // hold of it. The answer is one word on page 0.
  const readFile = vi
    .spyOn(PageOcrPool.prototype, "readFile")
    .mockResolvedValue({ found: new Map([[0, [word]]]), hadText: 0, read: 1, pages: 1 });
  const before = pages(1);
  const [record] = await run([file("a.pdf", before)], {}, [step("watermark"), step("bates"), step("ocr")]);
  // Compared by identity: the OCR step comes third, yet it reads the file as it was loaded,
  // without the watermark and the number.
  expect(readFile.mock.lastCall![0]).toBe(before);
  readFile.mockRestore();
  expect(record.steps.at(-1)).toMatchObject({ status: "done", note: "Read 1 of 1 page, 1 word" });
  // The text must go into the stamped drawing. Had it been written into the file that was read,
  // the number would be gone.
  expect((await drawnContents(record.output!))[0]).toContain("(000001)");
});

test("stopping keeps what is saved, and a file that can't be saved fails alone", async () => {
  const saved: string[] = [];
  const files = ["a", "b", "c", "d", "e"].map((name) => file(`${name}.pdf`, pages(1)));
  const records = await run(files, {
    async save(name) {
      // An ordinary error costs this file alone, and "c" is still saved. Cancelled, which "d"
      // throws, ends the run, so "e" is marked as cancelled without being saved.
      if (name.startsWith("b")) throw new Error("The disk is full");
      if (name.startsWith("d")) throw new Cancelled();
      saved.push(name);
      return name;
    },
  });
  expect(records.map(({ status }) => status)).toEqual(["done", "failed", "done", "cancelled", "cancelled"]);
  // With a `save` function the records don't hold on to the bytes, not even for the files that
  // failed or were cancelled.
  expect(records.every(({ output }) => output === undefined)).toBe(true);
  expect(saved).toEqual(["a (batch).pdf", "c (batch).pdf"]);
  expect(records[1].steps.at(-1)).toEqual({ step: "Save", status: "failed", note: "The disk is full" });
  expect(records[3].steps.at(-1)).toEqual({ step: "Save", status: "skipped", note: "Cancelled" });
  expect(batchSummary(records)).toBe("2 of 5 files finished, 2 not run (cancelled), 1 failed");
});

test.each([
  ["watermark", { text: "" }, "No Watermark text set"],
  ["header", { footerText: "" }, "No Header and footer text set"],
  ["header", { footerText: "", logoPosition: "top-left" }, "No logo picture chosen"],
  ["replaceText", {}, "No text to find"],
  ["flatten", {}, "Nothing to flatten"],
] as const)("%s with %j has nothing to do", async (kind, options, note) => {
  const bytes = pages(1);
  const [record] = await run([file("a.pdf", bytes)], {}, [step(kind, options)]);
  expect(record).toMatchObject({ status: "done", steps: [{ status: "skipped", note }] });
  // The same array comes back, not an equal one: when no step has anything to do, the file isn't
  // written anew.
  expect(record.output).toBe(bytes);
});

test("how many files, and how large", () => {
  const sized = (size: number, count = 1) => Array.from({ length: count }, () => ({ name: "a.pdf", size }));
  expect(checkBatchFiles([])).toBe("Choose at least one PDF");
  expect(checkBatchFiles(sized(1, 501))).toBe("At most 500 files at a time");
  expect(checkBatchFiles(sized(2 ** 30 + 1))).toBe("a.pdf is larger than 1 GB");
  // Three files of exactly 1 GB pass the limit for one file, so it is their sum of 3 GB that is
  // refused.
  expect(checkBatchFiles(sized(2 ** 30, 3))).toBe("The files together are larger than 2 GB");
  expect(checkBatchFiles(sized(2 ** 30))).toBeNull();
});

test("the reports tell every step, and no cell is a formula", () => {
  const steps = [{ step: "OCR", status: "skipped", note: "=SUM(A1)" }] as const;
  const records = [
    { name: "a.pdf", outName: "", before: 2048, after: 1_572_864, status: "done", steps },
    { name: "b.pdf", outName: "", before: 9, after: 9, status: "cancelled", steps: [] },
  ] as const;
  // The apostrophe before "=SUM(A1)" makes a spreadsheet show it as text. A file without steps
  // still gets a row, with its step cells empty, and no size after since it has no result. The
  // empty last entry comes from the line break that ends the table.
  expect(batchReportCsv(records).split("\r\n").slice(1)).toEqual([
    "a.pdf,done,OCR,skipped,'=SUM(A1),2048,1572864",
    "b.pdf,cancelled,,,,9,",
    "",
  ]);
  // The text report isn't read by a spreadsheet, so the note stands there unchanged. 1,572,864
  // bytes are 1.5 times 1,048,576, hence 1.5 MB.
  expect(batchTextReport("Issue", records).split("\n")).toEqual([
    "Batch action: Issue",
    "",
    "a.pdf: done (2.0 KB to 1.5 MB)",
    "  OCR: skipped - =SUM(A1)",
    "",
    "b.pdf: cancelled (9 B to no output)",
    "",
  ]);
});

test("the time that is left moves only when it is well off", () => {
  const left = new TimeLeft();
  // Plays the start of the given file out of 101, so one less than `number` are finished.
  const at = (number: number, elapsed: number) =>
    left.text({ file: number, files: 101, step: 1, steps: 1, name: "" }, elapsed);
  // One finished file is too little for an estimate, however long it took, and so are ten files
  // after only 4 seconds.
  expect(at(2, 100)).toBe("");
  expect(at(11, 4)).toBe("");
  // Ten files in 20 seconds make 2 seconds a file. The 91 that remain need 182 seconds, which is
  // about 3 minutes.
  expect(at(11, 20)).toBe("about 3 min left");
  expect(at(12, 22)).toBe("about 3 min left");
  expect(at(91, 100)).toBe("about 2 min left");
});
