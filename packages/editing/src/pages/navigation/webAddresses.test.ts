import { dictEntry, dictsEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { expect, test } from "vitest";
import { combinePdfs } from "../files/combineFiles";
import { addressEntry } from "../frame/dictionaryEntries";
import { loadPdf } from "../frame/loadAndSavePdf";
import { applyPlan } from "../sequence/apply-plan/applyPlan";
import { planInsertFrom } from "../sequence/pagePlan";
import { testPage, testPdf } from "../testPdfs";

const link = (uri: string) => `<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /A << /S /URI /URI (${uri}) >> >>`;
const linked = (catalog: string) =>
  testPdf({ 3: testPage(`/Annots [${link("doors/a b.html#2")} ${link("mailto:a@b.c")}]`) }, catalog);
const BASED = linked("/URI << /Base (https://plans.test/house/index.html) >>");

async function addressesOf(bytes: Uint8Array) {
  const nodes = (await loadPdf(bytes)).getPages().map(({ node }) => node);
  return nodes.flatMap((node) =>
    Array.from(dictsEntry(node, "Annots"), (annotation) => addressEntry(dictEntry(annotation, "A")!, "URI")),
  );
}

test("relative web links keep their target when their pages go into another file", async () => {
  const whole = ["https://plans.test/house/doors/a%20b.html#2", "mailto:a@b.c"];
  const relative = ["doors/a b.html#2", "mailto:a@b.c"];
  const combined = await combinePdfs([
    { name: "a", bytes: BASED },
    { name: "b", bytes: linked("") },
  ]);
  expect(await addressesOf(combined.bytes)).toEqual([...whole, ...relative]);
  const { bytes } = await applyPlan(testPdf({ 3: testPage() }), planInsertFrom(1, 1, 0, [0]), [BASED]);
  expect(await addressesOf(bytes)).toEqual(whole);
});
