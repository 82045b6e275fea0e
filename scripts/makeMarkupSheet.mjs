// Writes a PDF with markups of every kind, texts in several scripts and measurements on pages that are shown turned, to be
// looked at in other programs:
// node scripts/makeMarkupSheet.mjs [sheet.pdf]
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "vite";
import { PAGE_ASSETS } from "./pageAssets.mjs";
import { ROOT } from "./setup.mjs";

const FONTS = new URL("../public/fonts/pdf/", import.meta.url);
const ROTATIONS = [0, 90, 180, 270];
const target = process.argv[2] ?? "sheet.pdf";

const server = await createServer({
  root: ROOT,
  appType: "custom",
  logLevel: "error",
  server: { middlewareMode: true, watch: null },
});
try {
  const { PDFDocument, savePdf } = await server.ssrLoadModule("/packages/pdf/src/library/pdfLibrary.ts");
  const { SHEET, sampleMarkups, sampleTexts } = await server.ssrLoadModule(
    "/packages/annotations/src/pdf/testMarkups.ts",
  );
  const { sampleMeasures } = await server.ssrLoadModule("/packages/annotations/src/pdf/testMeasures.ts");
  const { pdfWithMarkups } = await server.ssrLoadModule("/packages/annotations/src/pdf/writing/pdfWithMarkups.ts");
  const document = await PDFDocument.create();
  for (const angle of [0, 0, ...ROTATIONS]) {
    document.addPage([SHEET.width, SHEET.height]).setRotation({ type: "degrees", angle });
  }
  const fonts = async (file) => {
    const path = PAGE_ASSETS.get(`fonts/pdf/${file}`) ?? new URL(file, FONTS);
    return existsSync(path) ? readFileSync(path) : null;
  };
  const measures = ROTATIONS.flatMap((_, index) => sampleMeasures(2 + index));
  const markups = [...sampleMarkups(), ...sampleTexts(1), ...measures];
  writeFileSync(target, await pdfWithMarkups(await savePdf(document), markups, { fonts }));
  console.error(`Wrote ${target}.`);
} finally {
  await server.close();
}
