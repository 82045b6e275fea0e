/*
 * Redacts the middle of the first page of up to 400 PDF files from a local folder, saves the
 * results and logs time and counts for each. It asserts nothing: a file that throws gets a log
 * line with its error, and the loop goes on.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { test } from "vitest";
import { loadPdf, savePdf } from "../../pages/frame";
import { pageByIndex } from "../stream/streamData";
import { redactPage } from "./page-redaction";

test("real", async () => {
  const dir = "/work/shared/pdfs/";
  const files = (readdirSync(dir, { recursive: true }) as string[])
    .filter((f) => f.endsWith(".pdf") && statSync(dir + f).size < 6e6)
    .slice(0, 400);
  const log: string[] = [];
  for (const file of files) {
    const start = Date.now();
    // The results go into one flat folder, so the slashes of nested paths have to go.
    const name = file.replaceAll("/", "_");
    try {
      const document = await loadPdf(readFileSync(dir + file));
      const box = pageByIndex(document, 0).MediaBox().asRectangle();
      const rect = {
        x1: box.x + box.width * 0.4,
        x2: box.x + box.width * 0.6,
        y1: box.y + box.height * 0.4,
        y2: box.y + box.height * 0.6,
      };
      const c = await redactPage(document, 0, [{ rects: [rect], fill: { r: 0, g: 0, b: 0, a: 1 } }]);
      writeFileSync(`/tmp/red2/real/${name}`, await savePdf(document));
      log.push(
        `${file}\t${name}\t${Date.now() - start}\t${c.glyphsRemoved} ${c.pathsRemoved} ${c.pathsCut} ${c.imagesRemoved} ${c.imagesCleared} f${c.formsRewritten}`,
      );
    } catch (error) {
      log.push(`${file}\t-\t${Date.now() - start}\t${String(error).slice(0, 400)}`);
    }
    // Written anew after each file, so that a run cut short still leaves its log.
    writeFileSync("/tmp/red2/real.log", log.join("\n"));
  }
}, 500000);
