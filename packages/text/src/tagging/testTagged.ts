import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";

const FIRST_CONTENT = 20;
const FONT = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>";

/** For tests: a file with one page for each content, numbered from object 3 on, and more objects from 40 on. */
export function testContents(
  contents: readonly string[],
  { catalog = "", more = {} }: { readonly catalog?: string; readonly more?: Readonly<Record<number, string>> } = {},
): Uint8Array {
  const objects: Record<number, string> = { 39: FONT, ...more };
  contents.forEach((content, index) => {
    const stream = FIRST_CONTENT + index;
    const entries = `/Contents ${stream} 0 R /Resources << /Font << /F1 39 0 R >> /Properties << /L1 50 0 R >> >>`;
    objects[3 + index] = testPage(entries, "0 0 400 400");
    objects[stream] = testStream(content);
  });
  return testPdf(objects, catalog);
}

export const shownText = (text: string, x: number, y: number, size = 10) =>
  `BT /F1 ${size} Tf ${x} ${y} Td (${text}) Tj ET`;
