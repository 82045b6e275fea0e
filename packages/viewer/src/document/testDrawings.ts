import { TestFile } from "@quorvel/pdf/objects/testFiles";

interface TestDrawingOptions {
  readonly width?: number;
  readonly height?: number;
  /** Entries that every page has besides its content, such as `/Annots [100 0 R]`. */
  readonly pageEntries?: string;
  /** Writes further objects, numbered from 100. */
  readonly more?: (file: TestFile) => void;
}

/** A drawing for tests: one page for each content stream, with Helvetica as its font `F1`. */
export function testDrawing(contents: readonly string[], options: TestDrawingOptions = {}): Uint8Array {
  const { width = 200, height = 100, pageEntries = "", more } = options;
  const file = new TestFile();
  const pages = contents.map((_, index) => 4 + index * 2);
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((num) => `${num} 0 R`).join(" ")}] >>`);
  file.object(3, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  contents.forEach((content, index) => {
    const num = pages[index];
    file.object(
      num,
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${width} ${height}] /Contents ${num + 1} 0 R
      /Resources << /Font << /F1 3 0 R >> >> ${pageEntries} >>`,
    );
    file.stream(num + 1, "", content);
  });
  more?.(file);
  const used = [...file.offsets.keys()];
  return file.table(used, `/Size ${Math.max(...used) + 1} /Root 1 0 R`).bytes();
}
