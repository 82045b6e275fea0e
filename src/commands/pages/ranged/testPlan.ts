/*
 * Builds a four-page PDF in memory from fixed object bodies, for tests that need many catalog
 * features in one file. The page contents are added as streams under numbers that the page objects
 * already name. The caller chooses whether the file ends with a cross-reference table or a
 * cross-reference stream; the objects before it are the same.
 */
import { TestFile } from "@quorvel/pdf/objects/testFiles";

/**
 * Pages 10 and 11 inherit a quarter turn from node 3, and all four pages their size from node 2.
 * Page 11 has its own resources, which replace the inherited ones, so it must name the font again.
 */
const OBJECTS: Readonly<Record<number, string>> = {
  1: `<< /Type /Catalog /Pages 2 0 R /Outlines 30 0 R /Dests 35 0 R /PageLabels << /Nums [0 << /P (A-) /S /D >>] >>
    /Names << /Dests 36 0 R >> /AcroForm << /Fields [40 0 R] >>
    /OCProperties << /OCGs [50 0 R 51 0 R] /D << /OFF [50 0 R] /Order [50 0 R 51 0 R] >> >> >>`,
  2: "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 4 /MediaBox [0 0 200 100] /Resources << /Font 8 0 R >> >>",
  3: "<< /Type /Pages /Parent 2 0 R /Kids [10 0 R 11 0 R] /Count 2 /Rotate 90 >>",
  4: "<< /Type /Pages /Parent 2 0 R /Kids [12 0 R 13 0 R] /Count 2 >>",
  8: "<< /F1 9 0 R >>",
  9: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
  10: "<< /Type /Page /Parent 3 0 R /Contents 20 0 R /Annots [60 0 R 61 0 R] >>",
  11: "<< /Type /Page /Parent 3 0 R /Contents 21 0 R /Annots [62 0 R] /Resources << /Font 8 0 R /Properties << /L 50 0 R >> >> >>",
  12: "<< /Type /Page /Parent 4 0 R /Contents 22 0 R /Annots [40 0 R] >>",
  13: "<< /Type /Page /Parent 4 0 R /Contents 23 0 R >>",
  30: "<< /Type /Outlines /First 31 0 R /Last 33 0 R /Count 3 >>",
  31: "<< /Title (First) /Parent 30 0 R /Next 32 0 R /Dest [10 0 R /Fit] >>",
  32: "<< /Title (Second) /Parent 30 0 R /Prev 31 0 R /Next 33 0 R /Dest (second) /First 34 0 R /Last 34 0 R /Count -1 >>",
  33: "<< /Title (Fourth) /Parent 30 0 R /Prev 32 0 R /Dest [13 0 R /Fit] >>",
  34: "<< /Title (Third) /Parent 32 0 R /Dest /old >>",
  35: "<< /old [12 0 R /Fit] >>",
  36: "<< /Names [(first) [10 0 R /Fit] (second) [11 0 R /Fit]] >>",
  40: "<< /Type /Annot /Subtype /Widget /FT /Tx /T (owner) /V (Ann) /Rect [0 0 50 20] /P 12 0 R >>",
  50: "<< /Type /OCG /Name (Survey) >>",
  51: "<< /Type /OCG /Name (Pipes) >>",
  60: "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /Dest (second) >>",
  61: "<< /Type /Annot /Subtype /Text /Contents (Check) /Rect [80 80 98 98] /P 10 0 R >>",
  62: "<< /Type /Annot /Subtype /Square /NM (theirs) /Rect [10 10 60 60] /P 11 0 R >>",
};

/**
 * Four sheets with labels, bookmarks, names, a field, layers and marks of other programs. The note on the first has no
 * name; only the second is on a layer, which is hidden.
 */
export function planWithAll(end: "table" | "stream" = "table"): Uint8Array {
  const file = new TestFile();
  for (const [num, body] of Object.entries(OBJECTS)) file.object(Number(num), body);
  // Sheet 1 becomes stream 20 and sheet 4 stream 23, as /Contents of pages 10 to 13 expects.
  for (const page of [1, 2, 3, 4]) file.stream(19 + page, "", `BT /F1 12 Tf 10 50 Td (Sheet ${page}) Tj ET`);
  const used = [...file.offsets.keys()];
  if (end === "table") return file.table(used, "/Size 63 /Root 1 0 R").bytes();
  const start = file.text.length;
  // The cross-reference stream is object 63 and lists itself. It has no recorded offset yet, so it
  // gets `start`, where it is about to be written.
  const rows = [...used, 63].map((num) => [num, 1, file.offsets.get(num) ?? start, 0] as const);
  return file.crossReferences(63, rows, "/Size 64 /Root 1 0 R").end(start).bytes();
}
