/*
 * Times an update for one changed markup and measures its length, on two files that hold the same
 * 10,000 markups. The second file is made from the first: its markups are read and written again
 * by `pdfWithMarkups`. Both then go through the same trial, which reads a file once and makes the
 * same update in several rounds. The results stand against fixed limits, not against another
 * program.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { markupsAsUpdate } from "@quorvel/annotations/pdf/save-update/markupUpdate";
import { pdfWithMarkups } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { readXfdfTree } from "@quorvel/annotations/xfdf/documents";
import { sheetWithMarkups } from "./manyMarkups";
import { medianOf, type Result } from "./timing";

const MARKUPS = 10_000;
const ROUNDS = 5;
const MOST_MS = 300;
const MOST_BYTES = 4096;

/** Saving one changed markup among thousands: by another program, and our own. */
export async function run(): Promise<Result[]> {
  const foreign = sheetWithMarkups(MARKUPS);
  const { tree } = await readPdfAnnotations(foreign);
  const { annotations } = await readXfdfTree(tree!, {}, async () => {});
  const own = await pdfWithMarkups(foreign, annotations, { fonts: null });
  return [...(await saveOneOf("markups by another program", foreign)), ...(await saveOneOf("own markups", own))];
}

async function saveOneOf(kind: string, bytes: Uint8Array): Promise<Result[]> {
  const { tree, appearances } = await readPdfAnnotations(bytes);
  if (!tree) throw new Error("no markups were read");
  const { annotations } = await readXfdfTree(tree, {}, async () => {});
  // Leads from a markup's id to its object in the PDF, which the update asks for through
  // `objectOf` and `keepOwn`.
  const objects = new Map(appearances.map(({ id, pdfId }) => [id, pdfId]));
  // Membership goes by object identity, not by id. The copy made below keeps its id but is not in
  // this set, so it alone counts as touched.
  const asRead = new Set<Annotation>(annotations);
  const markups = annotations.with(7, { ...annotations[7], contents: "Changed" });
  const times: number[] = [];
  let size = 0;
  for (let round = 0; round < ROUNDS; round++) {
    const started = performance.now();
    const update = await markupsAsUpdate(bytes, markups, {
      fonts: null,
      heldIds: new Set(markups.map(({ id }) => id)),
      untouched: (markup) => asRead.has(markup),
      keepOwn: (markup) => asRead.has(markup) && objects.has(markup.id),
      objectOf: (id) => objects.get(id),
    });
    times.push(performance.now() - started);
    if (!update) throw new Error("no update could be made");
    // The size is that of the last round, while the time is the median of all.
    size = update.length;
  }
  const name = `Save one changed of ${MARKUPS.toLocaleString("en")} ${kind}`;
  return [
    { name, ours: medianOf(times), reference: MOST_MS },
    { name: `${name}: what is added`, ours: size, reference: MOST_BYTES, unit: "bytes" },
  ];
}
