// Writes a PDF with markups of every kind, to be looked at in other programs:
// node scripts/makeMarkupSheet.mjs [sheet.pdf]
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { createServer } from "vite";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const FONTS = new URL("../public/fonts/pdf/", import.meta.url);
const target = process.argv[2] ?? "sheet.pdf";

const server = await createServer({
  root: ROOT,
  appType: "custom",
  logLevel: "error",
  server: { middlewareMode: true, watch: null },
});
try {
  const { PDFDocument, savePdf } = await server.ssrLoadModule("/packages/pdf/src/library/pdfLibrary.ts");
  const { SHEET, sampleMarkups } = await server.ssrLoadModule("/packages/annotations/src/pdf/testMarkups.ts");
  const { pdfWithMarkups } = await server.ssrLoadModule("/packages/annotations/src/pdf/writing/index.ts");
  const document = await PDFDocument.create();
  document.addPage([SHEET.width, SHEET.height]);
  const fonts = async (file) => (existsSync(new URL(file, FONTS)) ? readFileSync(new URL(file, FONTS)) : null);
  writeFileSync(target, await pdfWithMarkups(await savePdf(document), sampleMarkups(), { fonts }));
  console.error(`Wrote ${target}.`);
} finally {
  await server.close();
}
