/*
 * Writes a one-page PDF as numbered objects. Objects 1 to 4 are the catalog, the page tree, the
 * page and its drawing; from 10 on, each markup takes two numbers, its annotation and then the
 * form that draws it. Nothing is random, so the same count gives the same sheet.
 */
import { TestFile } from "@quorvel/pdf/objects/testFiles";

const PAGE = { width: 2384, height: 1684 };

/** A sheet with so many markups as another program writes them: squares, lines, polygons and ink, each with its look. */
export function sheetWithMarkups(count: number): Uint8Array {
  const file = new TestFile();
  const first = 10;
  // Markup 3 is object 16 and its form is object 17. The loop below has to use the same sum, or
  // the page would point at the wrong objects.
  const refs = Array.from({ length: count }, (_, index) => `${first + 2 * index} 0 R`);
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Count 1 /Kids [3 0 R] >>");
  file.object(
    3,
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${PAGE.width} ${PAGE.height}] /Contents 4 0 R /Resources << >> /Annots [${refs.join(" ")}] >>`,
  );
  file.stream(4, "", "0.5 w 100 100 900 700 re S 300 100 m 300 800 l S");
  for (let index = 0; index < count; index++) addMarkup(file, first + 2 * index, index);
  const numbers = [...file.offsets.keys()];
  // Size is one above the highest number in use: one markup takes 10 and 11, and Size is 12.
  return file.table(numbers, `/Size ${first + 2 * count} /Root 1 0 R`).bytes();
}

function addMarkup(file: TestFile, num: number, index: number): void {
  // The remainders scatter the markups and keep them on the page: x is at most 2263 and the width
  // at most 59, which ends at 2322 of 2384.
  const [x, y] = [50 + ((index * 137) % (PAGE.width - 170)), 50 + ((index * 71) % (PAGE.height - 130))];
  const [width, height] = [15 + (index % 45), 10 + (index % 30)];
  const rect = `[${x} ${y} ${x + width} ${y + height}]`;
  const points = [
    [x + 1, y + 1],
    [x + width - 1, y + height / 3],
    [x + width / 2, y + height - 1],
    [x + width / 5, y + height / 2],
  ];
  const numbers = points.flat().join(" ");
  const path = points.map(([px, py], at) => `${px} ${py} ${at === 0 ? "m" : "l"}`).join(" ");
  const line = points.slice(0, 2).flat().join(" ");
  const kinds = [
    ["/Subtype /Square", `${x + 1} ${y + 1} ${width - 2} ${height - 2} re S`],
    [`/Subtype /Line /L [${line}] /LE [/None /OpenArrow]`, `${path.split(" l")[0]} l S`],
    [`/Subtype /Polygon /Vertices [${numbers}]`, `${path} s`],
    [`/Subtype /Ink /InkList [[${numbers}]]`, `${path} S`],
  ];
  const [own, drawn] = kinds[index % kinds.length];
  const date = "(D:20260101120000Z)";
  const common = `/Type /Annot /Rect ${rect} /C [1 0 0] /F 4 /NM (m${index}) /T (Reviewer) /Contents (Remark ${index}) /M ${date}`;
  file.object(num, `<< ${common} /P 3 0 R /BS << /W 1 >> ${own} /AP << /N ${num + 1} 0 R >> >>`);
  // The form's box equals the annotation's rectangle, so the form is drawn unscaled and its path
  // can use page coordinates.
  file.stream(num + 1, `/Type /XObject /Subtype /Form /BBox ${rect} /Resources << >>`, `1 0 0 RG 1 w ${drawn}`);
}
