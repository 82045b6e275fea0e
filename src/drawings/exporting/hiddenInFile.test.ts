/*
 * Checks that a PDF meant for other people loses its hidden markups, and that a file comes back as
 * the very same array when there is nothing to take out or nobody can tell. The tests build small
 * PDFs, pass them through `withoutHiddenMarkups` or `withoutDeleted`, and read the ids and raw
 * text of the result. For damaged files the mocked dialog decides between handing the file back
 * and an error.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { pdfWithMarkups } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { joinBytes } from "@quorvel/core/bytes";
import { makeElement } from "@quorvel/core/guardedXml";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { contract, signAs, signFile } from "@quorvel/forms/digital/test-files/signedFiles";
import { latin1Bytes, latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { expect, test, vi } from "vitest";
import { hiddenInsideText, withoutDeleted, withoutHiddenMarkups } from "./hiddenInFile";

const askInDialog = vi.hoisted(() => vi.fn(async () => true));
vi.mock("@app/state/dialogQuestion", () => ({ askInDialog }));

const box = { page: 0, box: { x1: 100, y1: 100, x2: 160, y2: 150 }, rotation: 0 };
const door = createAnnotation("square", { ...box, id: "door" });
/**
 * A copy of the flags, so that `door` itself stays visible.
 */
const flags = { ...door.flags, hidden: true };
const price = { ...createAnnotation("square", { ...box, id: "price" }), flags, contents: "Ours: 900" };
/**
 * Nothing in the markup says that it is hidden. That comes from the "Internal" layer, which the
 * element below lists as not visible.
 */
const remark = createAnnotation("square", { ...box, id: "remark", data: { layer: "Internal" } });
const layers = makeElement(
  "quorvel-layers",
  [],
  [JSON.stringify([{ name: "Internal", visible: false, locked: false }])],
);

/** A sheet by another program: a note that shows, a hidden one with its answer, and one on a layer that is hidden. */
const SHEET = testPdf(
  {
    3: testPage("/Annots [5 0 R 6 0 R 7 0 R 8 0 R]"),
    5: "<< /Type /Annot /Subtype /Text /NM (note) /Rect [10 10 30 30] /F 4 >>",
    6: "<< /Type /Annot /Subtype /Text /NM (secret) /Rect [10 40 30 60] /F 2 /Contents (Bid at 900) >>",
    7: "<< /Type /Annot /Subtype /Text /NM (answer) /Rect [10 40 30 60] /F 4 /IRT 6 0 R /Contents (Or at 950) >>",
    8: "<< /Type /Annot /Subtype /Square /NM (inner) /Rect [70 70 90 90] /F 4 /OC 10 0 R >>",
    10: "<< /Type /OCG /Name (Prices) >>",
  },
  "/OCProperties << /OCGs [10 0 R] /D << /OFF [10 0 R] >> >>",
);

async function idsIn(file: Uint8Array) {
  const { xfdf } = await readPdfAnnotations(file);
  return xfdf ? readXfdf(xfdf).annotations.map(({ id }) => id) : [];
}

test("a file for other people has no hidden markups, whoever wrote them, and no trace of them", async () => {
  const marked = await pdfWithMarkups(SHEET, [door, price, remark], {
    heldIds: new Set(),
    other: [layers],
    fonts: null,
  });
  // Five of these six are hidden: "secret" by its flag, "answer" because it replies to "secret",
  // "inner" through a layer that is off, "price" by its flag and "remark" by its layer. "door"
  // shows.
  expect(await idsIn(marked)).toEqual(expect.arrayContaining(["secret", "answer", "inner", "door", "price", "remark"]));
  // A portfolio takes files as they are: nobody could clean them there.
  expect(await hiddenInsideText("plan.pdf", marked)).toBe("plan.pdf has 5 hidden markups that others can show again.");
  const shared = await withoutHiddenMarkups(marked, "plan.pdf");
  expect(await hiddenInsideText("plan.pdf", shared)).toBeNull();
  expect(await idsIn(shared)).toEqual(["note", "door"]);
  // Searches the bytes themselves, as contents could remain in the file after the annotation is
  // gone. The pattern covers both bids, the text of `price` and the layer's name.
  expect(latin1Text(shared)).not.toMatch(/at 9[05]0|Ours|Internal/);
  // `toBe` asks for the same array: a second pass finds nothing and doesn't write the file anew.
  expect(await withoutHiddenMarkups(shared, "plan.pdf")).toBe(shared);
});

test("files without hidden markups stay as they are, signed and locked ones too", async () => {
  const plain = testPdf({ 3: testPage() });
  const signed = (await signFile(contract(), (content) => signAs("rsa", content))).bytes();
  // Made from `SHEET`, which has three hidden markups, yet a file that needs a password to open
  // comes back as it is.
  const locked = protectWithPasswords(SHEET, { openPassword: "a" });
  for (const file of [plain, signed, locked]) expect(await withoutHiddenMarkups(file, "plan.pdf")).toBe(file);
});

test("a damaged file in which nobody can tell what is hidden, or take out what was deleted, waits for the person's yes", async () => {
  // A catalog without pages, so the markups can't be looked up.
  const damaged = testPdf({ 1: "<< /Type /Catalog >>" });
  expect(await withoutHiddenMarkups(damaged, "plan.pdf")).toBe(damaged);
  // A second end of file, as a PDF has after changes were appended to it. Earlier contents may
  // then still be inside.
  const updated = joinBytes([damaged, latin1Bytes("\nstartxref\n9\n%%EOF")]);
  expect(await withoutDeleted(updated, "plan.pdf")).toBe(updated);
  // From here the person says no. Both functions reject instead of returning the file, so a caller
  // can't go on with it by mistake.
  askInDialog.mockResolvedValue(false);
  await expect(withoutDeleted(updated, "plan.pdf")).rejects.toThrow("plan.pdf was not added.");
  await expect(withoutHiddenMarkups(damaged, "plan.pdf")).rejects.toThrow("plan.pdf was not shared.");
});
