/*
 * Brings PNG and JPEG files into a page, swaps a chosen image for another, and hands a chosen
 * image out as a file. Both ways in share one path: a reader turns the picked file into a picture
 * or into a sentence to show, and a callback then edits the document. Picking and reading take
 * time, so each callback first compares what was noted before the picker opened with the present
 * state, and drops the picture if they differ. Saving changes nothing in the document.
 */
import { keepFile } from "@app/drawings/exporting/downloads";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { turnedSize, uprightWay } from "@quorvel/core/pictures/jpegOrientation";
import { listPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import {
  addPicture,
  type ExtractedPicture,
  replacePicture,
  savePictureAsFile,
} from "@quorvel/editing/content/pictures/pagePictures";
import { imageHeaderSize, WATERMARK_PICTURE_LIMITS } from "@quorvel/editing/pages/output/stamps/stampPicture";
import { pickFiles } from "../../drawing-set/pickFiles";
import { objectAnchor, runContentCommand } from "../contentCommands";
import { openContentHandle } from "../contentHandle";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { pictureFileName, uprightPicture } from "./pictureFiles";

const PICTURES = "image/png,image/jpeg";
const NO_PICTURE = "Pick a PNG or JPEG image.";
const INLINE = "This picture is written inline in the page and cannot be replaced; delete it and add the new one.";

const refuse = (reason: string) => showToast(reason, "error");

/** Asks for a picture and puts it into a box of a page. */
export function pickImageToAdd(page: PageIndex, box: Rect): void {
  // Noted before the picker opens, because `page` is a mere index and means the same page only
  // while this list stays the same.
  const pageIds = frontDrawing()?.pageIds;
  const turn = engineInFront().readerSpace(page + 1)?.turn ?? 0;
  pickPicture(readPicture, async (picture) => {
    if (frontDrawing()?.pageIds !== pageIds) {
      refuse("The picture was not added: another drawing was opened, or its pages have changed.");
      return;
    }
    // The box is measured on the unturned page. Seen at a turn of 90, a 200 by 100 picture is
    // therefore fitted as 100 by 200, and the matrix turns it back upright.
    const place = uprightPicture(box, picture, turn);
    await runContentCommand("Add image", (document) => addPicture(document, page, picture, place));
  });
}

/** Asks for a picture and puts it in the place of the chosen one. */
export function replaceSelectedImage(): void {
  const { selected } = pageEditStore.get();
  if (selected?.object.kind !== "image") return;
  const { page, object } = selected;
  // Refused before the picker opens, so that nobody looks for a file in vain.
  if (object.inline) {
    refuse(INLINE);
    return;
  }
  // Taken from the old object while it is still at hand, as the command replaces it.
  const reselect = { page, at: objectAnchor(object) };
  pickPicture(readSmallPicture, async (picture) => {
    // Compares the object itself and not its id: `object.id` is used below and has to come from
    // the listing that is still current.
    if (pageEditStore.get().selected?.object !== object) {
      refuse("The picture was not replaced: it is no longer chosen, or its page has changed.");
      return;
    }
    await runContentCommand("Replace image", (document) => replacePicture(document, page, object.id, picture), {
      reselect,
    });
  });
}

/** Its size is that of the upright picture. */
interface PickedPicture {
  readonly type: "png" | "jpg";
  readonly data: Uint8Array;
  /**
   * Already swapped for a photo that is stored sideways, while `data` keeps the bytes as they were
   * in the file.
   */
  readonly width: number;
  readonly height: number;
}

/** A sentence when it can't be taken. */
type PictureReader = (file: File) => Promise<PickedPicture | string>;

/**
 * Closing the picker without a file does nothing. A string from `read` is shown as an error, and
 * `use` then never runs.
 */
function pickPicture(read: PictureReader, use: (picture: PickedPicture) => Promise<void>): void {
  pickFiles({ accept: PICTURES }, async ([file]) => {
    if (!file) return;
    const picture = await read(file);
    if (typeof picture === "string") refuse(picture);
    else await use(picture);
  });
}

async function readPicture(file: File): Promise<PickedPicture | string> {
  // A failed read becomes null here, so that callers get a sentence and not a rejected promise.
  const data = await file.arrayBuffer().then(
    (buffer) => new Uint8Array(buffer),
    () => null,
  );
  if (!data) return "The picture could not be read.";
  const header = imageHeaderSize(data);
  if (!header || header.width === 0 || header.height === 0) return NO_PICTURE;
  // The order of the spreads matters: the turned size must overwrite that of the header. A header
  // of 4000 by 3000 with a quarter turn gives 3000 by 4000.
  return { ...header, ...turnedSize(header, uprightWay(data)), data };
}

async function readSmallPicture(file: File): Promise<PickedPicture | string> {
  // Checked before the file is loaded into memory. The sentence spells out the limit, so the two
  // have to change together.
  if (file.size > WATERMARK_PICTURE_LIMITS.bytes) return "That picture is too large (over 20 MB).";
  const picture = await readPicture(file);
  if (typeof picture === "string") return picture;
  const { width, height } = picture;
  // Either limit is enough to refuse: a long thin strip can fail by its side alone, a large square
  // by its pixels alone.
  const isLarge =
    Math.max(width, height) > WATERMARK_PICTURE_LIMITS.side || width * height > WATERMARK_PICTURE_LIMITS.pixels;
  return isLarge ? "That picture has too many pixels to place." : picture;
}

/** Gives the chosen picture as a file, to be changed in another program. */
export async function saveSelectedImage(): Promise<void> {
  const { selected } = pageEditStore.get();
  if (selected?.object.kind !== "image" || sessionRefuses("saveCopy")) return; // a scan is the whole sheet
  const { page, object } = selected;
  // The drawing and its name are noted before the first await, so the file still goes by them if
  // another drawing comes to the front meanwhile.
  const drawing = frontDrawing();
  const drawingName = appStore.get().doc.name;
  try {
    const document = await openContentHandle();
    const picture = await savePictureAsFile(document, page, object.id);
    if (picture.kind === "unsupported") {
      refuse(picture.reason);
      return;
    }
    const pictures = listPageObjects(document, page).filter(({ kind }) => kind === "image");
    // Counts among the images only: in a page of text, image, image, the last has place 1 and is
    // named "image 2". An id that isn't found gives -1, which is raised to 0.
    const place = Math.max(
      0,
      pictures.findIndex(({ id }) => id === object.id),
    );
    const { data, type, extension, word } = await fileOf(picture);
    const name = pictureFileName(drawingName, page, place, extension);
    // When the file wasn't kept there is no message of success.
    if (!(await keepFile(data, name, type, drawing))) return;
    showToast(`Picture saved as a ${word} file. Edit it, then use Replace image to put it back.`);
  } catch (error) {
    // Something thrown that is no Error, or has an empty message, falls back to the general
    // sentence.
    refuse((error instanceof Error && error.message) || "The picture could not be saved.");
  }
}

/**
 * JPEG bytes go out as they are, without a second loss of quality. Other pictures come as pixels
 * and are written as PNG, which loses none of their detail by compression.
 */
async function fileOf(picture: Exclude<ExtractedPicture, { kind: "unsupported" }>) {
  if (picture.kind === "jpeg") return { data: picture.bytes, type: "image/jpeg", extension: "jpg", word: "JPEG" };
  const { width, height, data } = picture;
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("The picture could not be written as a PNG file.");
  // ImageData throws unless there are four bytes for each pixel: 10 by 5 needs exactly 200.
  context.putImageData(new ImageData(new Uint8ClampedArray(data), width, height), 0, 0);
  const file = await canvas.convertToBlob({ type: "image/png" }).catch(() => null);
  if (!file) throw new Error("The picture could not be written as a PNG file.");
  return { data: file, type: "image/png", extension: "png", word: "PNG" };
}
