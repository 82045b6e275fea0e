/** Opens a file, draws on it, saves it twice and reads it again, as the application does. */
import "./newerNode";
import { type ReadableBytes, readableBytes } from "@app/adapter/documents/lifecycle/fileBytes";
import { appendPlan } from "@app/adapter/documents/saving/appending";
import { saveReport } from "@app/adapter/documents/saving/wholeFiles";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { answerPassword, needsPasswordText, passwordPrompt } from "@app/state/engine-access/passwordPrompt";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { joinBytes } from "@quorvel/core/bytes";
import { limitParsing } from "@quorvel/viewer/document/renderer/parsingLimits";
import type { RendererLibrary } from "@quorvel/viewer/document/renderer/rendererLibrary";
import type { Variant } from "./damage";

const MOST_PAGES = 8;
const MARKUP_SIZE = 47;
/** Here the renderer works on the same thread. What keeps it busy for long isn't looked at again and again. */
const MOST_LOOKING_MS = 4000;
/** The step in which the renderer sees a file for the first time. */
export const FIRST_LOOK = "show";

limitParsing(() => {});
// Nobody is there to type one.
passwordPrompt.subscribe(() => answerPassword(null));

/** The one that runs in Node. */
const renderer = import("pdfjs-dist/legacy/build/pdf.mjs") as unknown as Promise<RendererLibrary>;

/** What a person sees of a page. */
interface ShownPage {
  /** Counted from 0. */
  readonly page: number;
  /** The annotations, each by its kind and place. */
  readonly annotations: readonly string[];
  readonly operations: number;
}

export type Outcome = "saved" | "refused" | "not shown" | "slow";

/** Tells what is done now, so that a hang is found. */
type Tell = (step: string) => void;

/** Throws with the fault when something was lost. */
export async function trySaving({ name, bytes }: Variant, tell: Tell): Promise<Outcome> {
  tell(FIRST_LOOK);
  const begun = performance.now();
  const given = await shown(bytes);
  if (performance.now() - begun > MOST_LOOKING_MS) return "slow";
  tell("open");
  const opened = await opening(bytes, name);
  if (!opened) return "refused";
  const { isCutOff: _, ...readable } = opened;
  const unmended = readable.bytes === bytes || readable.lock ? [] : given;
  const before = await shown(readable.bytes);
  expectAll(unmended, before, -1, 0, "mended");
  if (before.length === 0) return "not shown";
  const { page } = before.at(-1)!;

  tell("read");
  const read = await readDrawing(readable, name, page + 1);
  const { drawing } = read;

  for (const [index, id] of ["first", "second"].entries()) {
    drawSquare(drawing, id, page, index);
    tell(`save ${id}`);
    const saved = await save(read);
    tell(`open the ${id} save`);
    const again = await opening(saved, name);
    if (!again) throw new Error(`the ${id} save can't be opened`);
    expectAll(before, await shown(again.bytes), page, index + 1, `${id} save`);
    const { xfdf } = await readPdfAnnotations(again.bytes);
    const found = xfdf ? readXfdf(xfdf).annotations : [];
    const wanted = drawing.store.all();
    const isThere = found.some((markup) => markup.id === id);
    if (!isThere || found.length < wanted.length) {
      throw new Error(`${id} save: our reader finds ${found.length} of ${wanted.length} markups`);
    }
  }
  return "saved";
}

/** A drawing with the markups that its file has, and how they are written again. */
export interface ReadDrawing {
  readonly drawing: Drawing;
  readonly options: SavePicture["options"];
}

export async function readDrawing(
  readable: Pick<ReadableBytes, "bytes" | "disk" | "lock">,
  name: string,
  pageCount: number,
): Promise<ReadDrawing> {
  const read = await readPdfAnnotations(readable.bytes);
  const markups = read.xfdf ? readXfdf(read.xfdf).annotations : [];
  const drawing = makeDrawing({ ...readable, name, pageIds: newPageIds(pageCount) });
  drawing.store.add(markups, { origin: "import", keepDates: true });
  const asRead = new Set(drawing.store.all());
  const objects = new Map(read.appearances.map(({ id, pdfId }) => [id, pdfId]));
  const options: SavePicture["options"] = {
    fonts: null,
    heldIds: drawing.heldIds,
    untouched: (markup) => asRead.has(markup),
    keepOwn: (markup) => asRead.has(markup) && objects.has(markup.id),
    objectOf: (id) => objects.get(id),
  };
  return { drawing, options };
}

export function drawSquare({ store }: Drawing, id: string, page: number, index: number): void {
  const place = 11 + index * 61;
  const box = { x1: place, y1: place, x2: place + MARKUP_SIZE, y2: place + MARKUP_SIZE };
  store.add([createAnnotation("square", { id, page, box, rotation: 0 })]);
}

/** Null for a file that is refused in a sentence or asks for a password. */
export async function opening(bytes: Uint8Array, name: string) {
  try {
    return await readableBytes(bytes, name, undefined, { library: await renderer });
  } catch (error) {
    if (error instanceof Error && (/opened/.test(error.message) || error.message === needsPasswordText)) return null;
    throw error;
  }
}

/** What a save leaves on the disk. */
export async function save({ drawing, options }: ReadDrawing): Promise<Uint8Array> {
  const bytes = drawing.bytes!;
  const markups: readonly Annotation[] = drawing.store.all();
  const picture: SavePicture = { drawing, token: null, bytes, markups, options, changes: 0 };
  const plan = await appendPlan(picture);
  const file = plan
    ? joinBytes([drawing.disk!.bytes.subarray(0, plan.baseSize), plan.update])
    : (await saveReport(picture)).bytes;
  if (!drawing.lock) drawing.disk = { bytes: file, plain: file, from: bytes };
  return file;
}

function expectAll(
  before: readonly ShownPage[],
  after: readonly ShownPage[],
  drawnOn: number,
  added: number,
  where: string,
): void {
  const filled = before.filter(({ annotations, operations }) => annotations.length + operations > 0);
  // The renderer makes up empty pages in place of those that it can't find.
  if (drawnOn < 0 && filled.length < before.length && after.length === filled.length) {
    expectAll(filled, after, drawnOn, added, where);
    return;
  }
  if (after.length < before.length) throw new Error(`${where}: ${after.length} of ${before.length} pages are shown`);
  // Mended files can show pages that couldn't be read.
  const same = after.filter(({ page }) => before.some((former) => former.page === page));
  for (const [index, { page, annotations, operations }] of before.entries()) {
    const now = (same.length === before.length ? same : after)[index];
    const left = [...now.annotations];
    // A mended file may show a newer state, in which they stand elsewhere.
    const isSame = (one: string, other: string) =>
      drawnOn < 0 ? one.split(" ")[0] === other.split(" ")[0] : one === other;
    const lost = annotations.filter((annotation) => {
      const at = left.findIndex((other) => isSame(other, annotation));
      if (at >= 0) left.splice(at, 1);
      return at < 0;
    });
    const sheet = `${where}: page ${page + 1}`;
    if (lost.length > 0) throw new Error(`${sheet} lacks ${lost.length} annotations: ${lost.slice(0, 3)}`);
    // A font that can be read now takes other steps.
    const least = drawnOn < 0 ? Math.min(1, operations) : 0.9 * operations;
    if (now.operations < least) throw new Error(`${sheet} shows ${now.operations} of ${operations} operations`);
    const drawn = left.filter((annotation) => annotation.startsWith("Square")).length;
    const expected = page === drawnOn ? added : 0;
    if (drawn < expected || (drawn > expected && drawnOn >= 0)) {
      throw new Error(`${sheet} has ${drawn} of ${expected} new markups`);
    }
  }
}

/** The pages that can be read; none of a file that can't be opened. */
async function shown(bytes: Uint8Array): Promise<ShownPage[]> {
  const { getDocument } = await renderer;
  const task = getDocument({ data: bytes.slice() });
  try {
    const document = await task.promise.catch(() => null);
    const pages: ShownPage[] = [];
    for (let page = 0; page < Math.min(MOST_PAGES, document?.numPages ?? 0); page++) {
      const opened = await document!.getPage(page + 1).catch(() => null);
      if (!opened) continue;
      const annotations = await opened.getAnnotations().catch(() => []);
      const operations = await opened.getOperatorList().catch(() => null);
      pages.push({
        page,
        annotations: annotations
          .filter(({ subtype }) => subtype && subtype !== "Popup") // they show nothing by themselves
          .map(({ subtype, rect }) => `${subtype} at ${rect.map(Math.round).join(" ")}`),
        operations: operations?.fnArray.length ?? 0,
      });
    }
    return pages;
  } finally {
    await task.destroy();
  }
}
