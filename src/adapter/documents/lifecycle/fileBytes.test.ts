/*
 * Checks what readableBytes makes of whole, locked, broken and empty files, and which of them the
 * quick look of looksReadable lets through. Much turns on the disk field: it is there when saves
 * can build on the stored file, and null once the bytes were mended and no longer match it. The
 * small files are built in memory, and passwords are answered through the prompt's own state.
 */
import { answerPassword, passwordPrompt } from "@app/state/engine-access/passwordPrompt";
import { joinBytes } from "@quorvel/core/bytes";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { refValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { expect, test } from "vitest";
import { looksReadable } from "./bytesAhead";
import { readableBytes } from "./fileBytes";

const PLAN = plainFile(SITE_PLAN);
const textBytes = (text: string) => new TextEncoder().encode(text);

test("saves build on the file as it was opened", async () => {
  expect(await readableBytes(PLAN, "plan.pdf")).toEqual({
    ...{ bytes: PLAN, lock: null, hasPassword: false, isCutOff: false, isRebuilt: false },
    disk: { bytes: PLAN, plain: PLAN, from: PLAN },
  });
  const locked = protectWithPasswords(PLAN, { openPassword: "a" });
  // The answer waits for a microtask, so that the prompt has finished telling its subscribers of
  // the request before it is answered. The subscription ends after the opening; otherwise it would
  // answer later prompts as well.
  const stop = passwordPrompt.subscribe(
    () => passwordPrompt.get().request && queueMicrotask(() => answerPassword("a")),
  );
  const { bytes, lock, hasPassword, disk } = await readableBytes(locked, "plan.pdf");
  stop();
  expect([lock !== null, hasPassword]).toEqual([true, true]);
  // The stored bytes stay locked, while the other two are the unlocked ones that are shown.
  expect(disk).toEqual({ bytes: locked, plain: bytes, from: bytes });
  expect(PdfObjects.open(bytes).encrypted).toBe(false);
});

test("the renderer is given no file ahead that is protected or has lost its end", () => {
  // The third file lacks its last 20 bytes, and with them the way to its index; the fourth is a
  // header alone.
  const files = [PLAN, protectWithPasswords(PLAN, { openPassword: "a" }), PLAN.subarray(0, -20), textBytes("%PDF-1.7")];
  expect(files.map(looksReadable)).toEqual([true, false, false, false]);
});

test("an update that broke off is left out; the file before it is sound", async () => {
  const broken = joinBytes([PLAN, textBytes("\n90 0 obj\n<< /Type /Ann")]);
  const { bytes, disk } = await readableBytes(broken, "plan.pdf");
  // The same array, not just an equal one: the cut state counts as the stored file, so a save
  // leaves the broken update behind.
  expect(disk?.bytes).toBe(bytes);
  // Only the line end after the file's last mark may go with the update.
  expect(PLAN.length - bytes.length).toBeLessThan(3);
});

test.each(["plain", "locked"])(
  "a %s drawing that lacks a page shows the others, and saves start afresh",
  async (kind) => {
    const objects = {
      1: "<< /Type /Catalog /Pages 2 0 R >>",
      2: "<< /Type /Pages /Count 3 /Kids [3 0 R 5 0 R 4 0 R] >>",
      3: "<< /Type /Page /Parent 2 0 R >>",
      4: "<< /Type /Page /Parent 2 0 R >>",
    };
    const original = plainFile(objects, "/Root 1 0 R");
    // With a permissions password alone, the file opens without a question, so nothing here has to
    // answer a prompt.
    const file = kind === "locked" ? protectWithPasswords(original, { permissionsPassword: "a" }) : original;
    const { bytes, disk } = await readableBytes(file, "plan.pdf");
    // Object 5 doesn't exist, so it goes from the list of three, and the other two keep their
    // order.
    expect(PdfObjects.open(bytes).dict(refValue(2))?.entries.get("Kids")).toEqual([refValue(3), refValue(4)]);
    expect(disk).toBeNull();
  },
);

test("two sheets that are one page in the file can be drawn on by themselves", async () => {
  const objects = {
    1: "<< /Type /Catalog /Pages 2 0 R >>",
    2: "<< /Type /Pages /Count 2 /Kids [3 0 R 3 0 R] >>",
    3: "<< /Type /Page /Parent 2 0 R >>",
  };
  const { bytes, disk } = await readableBytes(plainFile(objects, "/Root 1 0 R"), "plan.pdf");
  // The second mention of page 3 becomes a page of its own under the next number, 4. Otherwise a
  // markup on one sheet would stand on both.
  expect(PdfObjects.open(bytes).dict(refValue(2))?.entries.get("Kids")).toEqual([refValue(3), refValue(4)]);
  expect(disk).toBeNull();
});

// The empty file is refused by its length, before it is parsed; the bare header is refused because
// no trailer is found.
test.each([
  ["", "plan.pdf could not be opened: the file is empty."],
  ["%PDF-1.7", "plan.pdf could not be opened. Check the file is a PDF that opens elsewhere, then try again."],
])("a file of %j is told of in a sentence", async (text, sentence) => {
  await expect(readableBytes(textBytes(text), "plan.pdf")).rejects.toThrow(sentence);
});
