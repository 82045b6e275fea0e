/*
 * Small PDFs are built in memory, then audited or reduced to a target size. The audit test checks
 * that no byte is lost between the rows and that each object lands in one category, then reads the
 * printed table. The reduction tests share a picture of noise, which packs badly and so leaves the
 * reduction real work to do. They cover targets that are reached, missed, already met, refused and
 * cancelled.
 */
import { zlibSync } from "fflate";
import { expect, test } from "vitest";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { formatAuditReport } from "./auditReport";
import { auditSpace } from "./auditSpace";
import { reduceToTarget } from "./reduceToTarget";

const MEGABYTE = 1024 * 1024;

test("the bytes of a file are shared out over what they are spent on", async () => {
  const widget = "<< /Subtype /Widget /AP << /N 7 0 R >> /P 3 0 R >>";
  const bytes = testPdf(
    {
      3: testPage(
        "/Contents 4 0 R /Annots [6 0 R 8 0 R] /Resources << /Font << /F 5 0 R >> /XObject << /I 9 0 R >> >>",
      ),
      4: testStream("q ".repeat(500)),
      5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
      6: widget,
      7: testStream("f ".repeat(100), "/Subtype /Form"),
      8: "<< /Subtype /Text /Contents (Hello) /Parent 6 0 R >>",
      9: testStream("i".repeat(2000), "/Subtype /Image"),
      10: "<< /Subtype /Type1 /BaseFont /Courier >>",
      11: "(nobody's)",
    },
    "/AcroForm << /Fields [6 0 R] /DR << /Font << /F 5 0 R /G 10 0 R >> >> >>",
  );
  const audit = await auditSpace(bytes);
  // Holds to the byte because whatever the objects don't account for becomes overhead, and an
  // excess from rounding is taken off the largest row.
  expect(audit.rows.reduce((sum, row) => sum + row.bytes, 0)).toBe(bytes.length);
  // Forms are the widget and its look, object 7. Font 10 is used only by the form's default
  // resources, yet counts as a font. Nothing refers to object 11, which leaves it in "other".
  expect(Object.fromEntries(audit.rows.map(({ category, objects }) => [category, objects]))).toEqual({
    images: 1,
    content: 1,
    forms: 2,
    fonts: 2,
    comments: 1,
    pages: 3,
    other: 1,
    overhead: 0,
  });
  const [title, facts, space, images] = formatAuditReport(audit, "plan.pdf").split("\n");
  expect([title, space]).toEqual(["Space usage of plan.pdf", ""]);
  expect(facts).toMatch(/^\d\.\d KB in 1 page and 11 objects$/);
  // The label is padded to the 40 characters of the overhead label, the size to 10 and the share
  // to 5, with two spaces between columns.
  expect(images).toMatch(/^Images {34} {2} {4}2\.0 KB {3}\d\d\.\d% {2}1 object$/);
});

/** A page that shows one picture of noise. */
function picturePdf(side: number, others: Record<number, string> = {}): Uint8Array {
  let seed = 1;
  const noise = Uint8Array.from({ length: side * side * 3 }, () => {
    // The same seed gives the same picture in every run. The product stays below 2^47, so the
    // arithmetic is exact; the first byte is 48271 & 255 = 143.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed & 255;
  });
  const packed = String.fromCharCode(...zlibSync(noise));
  const picture = `/Subtype /Image /Width ${side} /Height ${side} /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /FlateDecode`;
  // The picture is drawn 36 points, or half an inch, wide: a side of 150 pixels is 300 dpi, and a
  // side of 30 is 60 dpi.
  return testPdf({
    3: testPage("/Contents 4 0 R /Resources << /XObject << /I 5 0 R >> >>"),
    4: testStream("36 0 0 36 0 0 cm /I Do"),
    5: testStream(packed, picture),
    ...others,
  });
}

test("pictures get no smaller than the target asks", async () => {
  const bytes = picturePdf(150);
  const seen: string[] = [];
  const onProgress = (name: string, index: number, total: number) => seen.push(`${name} ${index}/${total}`);
  const easy = await reduceToTarget(bytes, { targetBytes: 30_000, onProgress });
  expect(easy).toMatchObject({ reached: true, shortBy: 0, splitParts: null, after: easy.bytes.length });
  expect(easy.steps).toHaveLength(seen.length);
  expect(seen.slice(0, 2)).toEqual(["free 0/7", "300 dpi, quality 85 1/7"]);
  // Fewer calls than the total of 7 show that the steps stop once the target is reached.
  expect(seen.length).toBeLessThan(7);
  // The added page makes a split possible. The one-page file below misses the same target and gets
  // no split advice.
  const hard = await reduceToTarget(picturePdf(150, { 6: testPage() }), { targetBytes: 1024 });
  expect(hard).toMatchObject({ reached: false, shortBy: hard.after - 1024, splitParts: 2 });
  expect(hard.steps).toHaveLength(7);
  expect(hard.message).toContain("Split so each part is under 0.00 MB? That makes about 2 parts.");
  const alone = await reduceToTarget(bytes, { targetBytes: 1024 });
  expect([alone.splitParts, alone.message]).toEqual([null, expect.stringMatching(/over the target of 0\.00 MB\.$/)]);
});

test("a file isn't changed by the step in which it was cancelled", async () => {
  const control = new AbortController();
  const { signal } = control;
  const bytes = picturePdf(150);
  // A target one byte below the file's size forces at least one step, and the first progress call
  // aborts while the reduction is under way.
  const reduced = reduceToTarget(bytes, { targetBytes: bytes.length - 1, signal, onProgress: () => control.abort() });
  await expect(reduced).rejects.toMatchObject({ code: "cancelled" });
});

test("a file under its target stays as it is, and what can't be reduced is refused", async () => {
  const bytes = picturePdf(30);
  const small = await reduceToTarget(bytes, { targetBytes: MEGABYTE });
  expect(small).toMatchObject({ bytes, reached: true, steps: [] });
  expect(small.message).toBe("The file is already under the target: 0.00 MB against 1.00 MB.");
  await expect(reduceToTarget(bytes, { targetBytes: 1023 })).rejects.toThrow("The size must be at least 1 KB.");
  const signal = AbortSignal.abort();
  await expect(reduceToTarget(bytes, { targetBytes: 1024, signal })).rejects.toMatchObject({ code: "cancelled" });
  // The target is far above this file's size, so the refusal shows that a signature counts even
  // where nothing would need reducing.
  const signed = testPdf({ 3: testPage(), 5: "<< /ByteRange [0 1 2 3] >>" });
  await expect(reduceToTarget(signed, { targetBytes: MEGABYTE })).rejects.toMatchObject({ code: "signed" });
});
