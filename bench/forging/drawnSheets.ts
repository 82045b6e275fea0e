import "@quorvel/viewer/document/renderer/answers-ahead/builtins";

const MOST_SHEETS = 3;

/** What the renderer draws of a file's first sheets, and how many it has, as a text; null where it can't show the file. */
export async function drawnSheets(bytes: Uint8Array): Promise<string | null> {
  const { getDocument } = await import("pdfjs-dist");
  const task = getDocument({ data: bytes.slice(), verbosity: 0, disableFontFace: true });
  try {
    const file = await task.promise;
    const drawn: unknown[] = [file.numPages];
    for (let number = 1; number <= Math.min(file.numPages, MOST_SHEETS); number++) {
      const page = await file.getPage(number);
      const { fnArray, argsArray } = await page.getOperatorList({ annotationMode: 0 });
      drawn.push(page.view, page.rotate, fnArray, argsArray);
    }
    const plain = (_: string, value: unknown) => (ArrayBuffer.isView(value) ? [...(value as Uint8Array)] : value);
    return JSON.stringify(drawn, plain).replaceAll(/_d\d+_/g, "_d_"); // names count the files that were opened
  } catch {
    return null;
  } finally {
    await task.destroy().catch(() => {});
  }
}
