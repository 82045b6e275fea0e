import type { Drawing, FoundLook } from "@app/state/drawing/drawing";
import { withoutAppearance, withoutEmptiness } from "@quorvel/annotations/model/data-records/hatchSettings";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupPicture, StampMarkup } from "@quorvel/annotations/model/markupRecord";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { bytesToBase64 } from "@quorvel/core/bytes";
import { wait } from "@quorvel/core/events/wait";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { localName, textOf } from "@quorvel/core/guardedXml";
import { cmapBaseUrl } from "@quorvel/viewer/document/opening/dataFolders";
import { openPdfWithRenderer } from "@quorvel/viewer/document/opening/openPdfWithRenderer";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer/loadRenderer";
import type { MarkupAppearance } from "@quorvel/viewer/document/widgets/widgetRecords";
import { drawAppearances } from "../documents/readers/previewMarkupLister";
import type { Adapter } from "../engine/adapter";
import type { OpenDrawing } from "../engine/openDrawing";

/**
 * What another program has put on a stamp stands in its file alone. A copy takes it along as a picture: it may go into a
 * file that knows nothing of the stamp.
 */

/** Pixels per page unit, where the picture isn't too large then. */
const SHARPEST = 8;
const LONGEST_SIDE = 2400;
const DRAG_WAIT_MS = 100;
const MOST_KEPT = 30;

/** Copies of a stamp still say by which look it is known, also in another drawing. */
const lookIdOf = ({ data }: Annotation) => data[MARKUP_DATA_KEYS.ownLook];

function isUnpictured(markup: Annotation): markup is StampMarkup {
  return markup.type === "stamp" && !markup.image && lookIdOf(markup) !== undefined;
}

/** The pictures of stamps that were selected last. They are drawn ahead: whoever copies or keeps a stamp doesn't wait. */
export class StampPictures {
  readonly #drawn = new Map<unknown, Promise<MarkupPicture | null>>();
  readonly #ready = new Map<unknown, MarkupPicture>();

  draw(open: OpenDrawing, selected: readonly Annotation[]): void {
    if (selected.length > MOST_KEPT) return;
    for (const stamp of selected.filter(isUnpictured)) {
      const id = lookIdOf(stamp);
      if (this.#drawn.has(id)) continue;
      const drawn = pictureInFile(open, stamp);
      this.#drawn.set(id, drawn);
      void drawn.then((picture) => picture && this.#drawn.has(id) && this.#ready.set(id, picture));
    }
    for (const id of [...this.#drawn.keys()].slice(0, -MOST_KEPT)) {
      this.#drawn.delete(id);
      this.#ready.delete(id);
    }
  }

  of(stamp: StampMarkup): Promise<MarkupPicture | null> | undefined {
    return this.#drawn.get(lookIdOf(stamp));
  }

  /** The markup as it can be put down anywhere. */
  pictured(markup: Annotation): Annotation {
    const image = isUnpictured(markup) && this.#ready.get(lookIdOf(markup));
    return image ? { ...markup, image } : markup;
  }
}

/** Gives the copies that a person made the pictures of their originals. Saves wait for it. */
export function givePictures(adapter: Adapter, open: OpenDrawing, { origin, added }: StoreChange): void {
  if (origin !== "user") return;
  for (const markup of added) {
    if (!isUnpictured(markup) || open.drawing.looks.get(markup.id)?.appearance) continue;
    const picture = adapter.state.stampPictures.of(markup) ?? pictureInFile(open, markup);
    adapter.trackBackgroundWork(putOn(adapter, open, markup.id, picture), "reading");
  }
}

async function putOn(
  adapter: Adapter,
  open: OpenDrawing,
  id: string,
  drawn: Promise<MarkupPicture | null>,
): Promise<void> {
  const image = await drawn;
  // A drag would put the stamp back as it was when it began.
  while (adapter.state.doc === open && adapter.markupDragging()) await wait(DRAG_WAIT_MS);
  if (!image) return;
  // It belongs to the step that made the copy, whatever was done or undone since.
  open.drawing.history?.complete(id, (markup) => (isUnpictured(markup) ? { ...markup, image } : markup));
}

async function pictureInFile({ drawing, backend }: OpenDrawing, copy: StampMarkup): Promise<MarkupPicture | null> {
  const { markup, appearance } = originalOf(drawing, copy) ?? {};
  if (!appearance || markup?.type !== "stamp") return null;
  try {
    const drawn = await drawAppearances(backend, appearance.page, [appearance], scaleFor(appearance.rect));
    const picture = drawn.get(appearance.pdfId);
    return picture ? await pictureOf(picture, markup) : null;
  } catch (error) {
    console.warn("The picture of a stamp could not be copied:", error);
    return null;
  }
}

function scaleFor(rect: Rect): number {
  return Math.min(SHARPEST, LONGEST_SIDE / Math.max(rectWidth(rect), rectHeight(rect)));
}

function originalOf({ looks }: Drawing, copy: Annotation): FoundLook | undefined {
  return [...looks.values()].find(({ markup, appearance }) => appearance && lookIdOf(markup) === lookIdOf(copy));
}

/**
 * A stamp from XFDF with the picture that its element spells out. Those that this program made say by themselves what they
 * show, and those of the drawing's own file have their picture there.
 */
export async function withPictureFromXfdf({ drawing }: OpenDrawing, markup: Annotation): Promise<Annotation> {
  const element = markup.extras?.children.find(({ name }) => localName(name) === "appearance");
  if (markup.type !== "stamp" || !element) return markup;
  const isOthers =
    lookIdOf(markup) !== undefined ? !drawing.looks.has(markup.id) : Object.keys(markup.data).length === 0;
  const image = isOthers && !markup.image ? await drawnLook(textOf(element).trim(), markup.box) : null;
  const extras = markup.extras && withoutEmptiness(withoutAppearance(markup.extras));
  return { ...markup, extras, ...(image && { image }) };
}

async function drawnLook(look: string, box: Rect): Promise<MarkupPicture | null> {
  const { fileWithLook } = await import("@quorvel/annotations/pdf/stampLooks");
  const rect = { x1: 0, y1: 0, x2: rectWidth(box), y2: rectHeight(box) };
  const file = await fileWithLook(look, { width: rect.x2, height: rect.y2 });
  const document =
    file && (await openPdfWithRenderer(file.bytes, { cMapUrl: cmapBaseUrl(), rendererSrc: RENDERER_WORKER_SCRIPT }));
  if (!document) return null;
  try {
    const drawn = await drawAppearances(document, 0, [{ id: "", pdfId: file.pdfId, page: 0, rect }], scaleFor(rect));
    const picture = drawn.get(file.pdfId);
    return picture ? await pictureOf(picture, { box: rect, rotation: 0 }) : null;
  } finally {
    await document.destroy();
  }
}

/** What is seen in the stamp's box, upright. */
async function pictureOf(
  { canvas, rect, scale }: MarkupAppearance,
  { box, rotation }: Pick<StampMarkup, "box" | "rotation">,
): Promise<MarkupPicture | null> {
  const [width, height] = [rectWidth(box), rectHeight(box)].map((side) => Math.max(1, Math.round(side * scale)));
  const upright = new OffscreenCanvas(width, height);
  const context = upright.getContext("2d");
  if (!context) return null;
  const centre = rectCentre(box);
  context.translate(width / 2, height / 2);
  context.rotate(degToRad(rotation));
  context.drawImage(canvas, (rect.x1 - centre.x) * scale, (centre.y - rect.y2) * scale);
  const file = await upright.convertToBlob({ type: "image/png" });
  const dataBase64 = bytesToBase64(new Uint8Array(await file.arrayBuffer()));
  return { mimeType: "image/png", dataBase64, pixelWidth: width, pixelHeight: height };
}
