/** The files that pages are taken from. */
import { lossText, readableBytes } from "@app/adapter/documents/lifecycle/fileBytes";
import { presentBytes, withLayersOfTab } from "@app/drawings/exporting/presentFiles";
import { findTabOf } from "@app/drawings/tabs/pickedFile";
import { isPdfFile } from "@app/model/pdfFiles";
import { shortenName } from "@app/model/wording";
import type { InsertSource } from "@app/state/panel-stores/pagePanelStore";
import { limitFilePick } from "@app/widgets/view-aids/limitFilePick";
import { messageOf } from "@quorvel/core/messageOf";
import { IMPOSE_LIMITS } from "@quorvel/editing/pages/output/impositionLimits";
import { joinFiles } from "../joinFiles";

/** Of one pick. */
const SOURCE_LIMITS = { files: 12, eachBytes: 1_073_741_824, totalBytes: 2_147_483_648 } as const;

/**
 * Holds for the first name alone: "and 2 more" is added after the shortening and so stays whole.
 */
const MAX_FIRST_NAME = 40;

/** Reads a PDF, whose password the person is asked for, or makes a page of a picture. Fails with a sentence. */
export async function readSource(file: File): Promise<InsertSource> {
  const { name, size } = file;
  if (isPicture(file)) {
    // Checked before the bytes are read, so that a picture over the limit is never loaded.
    if (size > IMPOSE_LIMITS.imageBytes) throw new Error(`${name} is too large (over 40 MB)`);
    const { imagePagePdf } = await import("@quorvel/editing/pages/output/picturePages");
    return { name, bytes: (await imagePagePdf(await bytesOf(file))).bytes, pageCount: 1 };
  }
  if (!isPdfFile(file)) {
    throw new Error(`${name} is not a PDF or a PNG or JPEG picture`);
  }
  // Stands before the `try` because the error of `bytesOf` names the file already.
  const stored = await bytesOf(file);
  try {
    const readable = await readableBytes(stored, name);
    const { lock } = readable;
    const bytes = await withLayersOfTab(file, readable.bytes);
    const pageCount = await pageCountOf(bytes);
    // A file without a tab gets an empty list. The ids are passed on only if there are as many as
    // pages: 3 ids for 4 pages are left out, since they couldn't be matched by place.
    const { pageIds = [] } = (await findTabOf(file))?.drawing ?? {};
    return {
      name,
      bytes,
      pageCount,
      ...(pageIds.length === pageCount && { pageIds }),
      isUnlocked: lock !== null,
      loss: lossText(name, readable),
    };
  } catch (error) {
    const reason = messageOf(error);
    // `readSources` puts several messages into one note, so each has to name its file, but not
    // twice.
    throw new Error(reason.includes(name) ? reason : `${name}: ${reason}`, { cause: error });
  }
}

/** Joins the files that were picked together, and tells which of them were left out. */
export async function readSources(
  files: readonly File[],
): Promise<{ readonly source: InsertSource; readonly note: string | null }> {
  const { kept, note: limitNote } = limitFilePick(files, SOURCE_LIMITS);
  const notes = limitNote ? [limitNote] : [];
  const read: { readonly source: InsertSource; readonly size: number }[] = [];
  // One after the other, so that the sources keep the order of the pick, which is also the order
  // of the joined pages handed on below. A file that fails leaves its sentence in the notes and
  // the others are still read.
  for (const file of kept) {
    try {
      const source = await readSource(file);
      read.push({ source, size: file.size });
      if (source.loss) notes.push(source.loss);
    } catch (error) {
      notes.push((error as Error).message);
    }
  }
  const note = notes.length > 0 ? notes.join(" ") : null;
  // The note is null here only if nothing was left to read and no limit was reported. Otherwise
  // the error carries the reasons collected so far.
  if (read.length === 0) throw new Error(note ?? "Choose at least one file");
  const [{ source: first }] = read;
  // A single file is returned as `readSource` made it, with its `pageIds` and `loss`. The joined
  // source has neither, and its losses are told in the note alone.
  if (read.length === 1) return { source: first, note };

  const { bytes } = await joinFiles(read.map(({ source }) => source));
  // Counts the files that were read, not those picked: of 4 files with one failing, the name ends
  // in "and 2 more" and `fileCount` is 3.
  const source = {
    name: `${shortenName(first.name, MAX_FIRST_NAME)} and ${read.length - 1} more`,
    bytes,
    pageCount: await pageCountOf(bytes),
    isUnlocked: read.some(({ source: { isUnlocked } }) => isUnlocked),
    fileCount: read.length,
    parts: read.map(({ source: { name, pageCount }, size }) => ({ name: shortenName(name), pages: pageCount, size })),
  };
  return { source, note };
}

function isPicture({ name, type }: Pick<File, "name" | "type">): boolean {
  // Either is enough, as a file can come without a type or with a name that has no ending.
  return isPictureName(name) || isPictureType(type);
}

export function isPictureName(name: string): boolean {
  // Only the end of the name counts, in any case: "Plan.JPG" is a picture, "plan.png.pdf" isn't.
  return /\.(png|jpe?g)$/i.test(name);
}

export function isPictureType(type: string): boolean {
  return type === "image/png" || type === "image/jpeg";
}

async function bytesOf(file: File): Promise<Uint8Array> {
  try {
    return await presentBytes(file);
  } catch (error) {
    throw new Error(`${file.name} can't be read`, { cause: error });
  }
}

async function pageCountOf(bytes: Uint8Array): Promise<number> {
  const { readPageInfo } = await import("@quorvel/editing/pages/sequence/pageGeometry");
  return (await readPageInfo(bytes)).length;
}
