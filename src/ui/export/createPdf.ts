/*
 * Turns picked images, or one Office file, into a PDF and opens it as a new drawing. `pdfOf` reads
 * and sorts the files and passes them to the background work, while `showNotices` offers a way to
 * cancel through an abort signal. Success, cancelling and failure each end in a message of their
 * own. The converter is imported on demand, so it loads only when someone creates a PDF.
 */
import { pickFiles } from "@app/commands/drawing-set/pickFiles";
import { openNewFile } from "@app/drawings/opening/openBytes";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { CREATE_ENDINGS, createKind, OFFICE_PROGRAMS } from "@quorvel/convert/create/createKinds";
import type { CreatedPdf } from "@quorvel/convert/create/creating";

const FIRST_NOTICE_MS = 300;
/** A notice goes after a while, but the work may go on. */
const NEXT_NOTICE_MS = 5000;

/** The fonts for characters that the standard fonts of PDF lack. */
const FONTS = {
  r: "LiberationSans-Regular.ttf",
  b: "LiberationSans-Bold.ttf",
  i: "LiberationSans-Italic.ttf",
  bi: "LiberationSans-BoldItalic.ttf",
} as const;

export function pickFilesForCreatePdf(): void {
  pickFiles({ accept: CREATE_ENDINGS, multiple: true }, (files) => void createPdfFromFiles(files));
}

/** Opens pictures, or one Office file, as a new drawing. */
export async function createPdfFromFiles(files: readonly File[]): Promise<void> {
  const [first] = files;
  if (!first) return;
  const control = new AbortController();
  const endNotices = showNotices(() => control.abort());
  try {
    const { bytes, leftOut } = await pdfOf(files, control.signal);
    // Ended before opening, or the timer could put the notice up again over the new drawing.
    endNotices();
    // Only the last ending goes: "Contract v.2.docx" becomes "Contract v.2.pdf". Several images
    // take the name of the first.
    const name = `${first.name.replace(/\.[^.]*$/, "")}.pdf`;
    if (await openNewFile(bytes, name)) tellCreated(name, leftOut);
  } catch (error) {
    // Asked first, because cancelling makes the work fail too, and that isn't an error to report.
    if (control.signal.aborted) {
      showToast("No PDF was created.");
      return;
    }
    const { CreateError } = await import("@quorvel/convert/create/source-files/sourceFileLimits");
    if (error instanceof CreateError) showToast(error.message, "error");
    else reportEngineFailure("Create PDF", error);
  } finally {
    // Covers the failures. A second call does no harm: the timer is gone, and a newer toast has
    // another id.
    endNotices();
  }
}

function tellCreated(name: string, leftOut: CreatedPdf["leftOut"]): void {
  const missing = Array.from(leftOut, ([kind, count]) =>
    kind === "end of a text" ? `the ends of ${countText(count, "long text")}` : countText(count, kind),
  );
  if (missing.length === 0) showToast(`Created ${name}`);
  // Errors stay longer, and this has to be read.
  else showToast(`Created without ${missing.join(", ")}: ${name}`, "error");
}

async function pdfOf(files: readonly File[], signal: AbortSignal): Promise<CreatedPdf> {
  const [{ createInBackground }, { CreateError }] = await Promise.all([
    import("@quorvel/convert/create/creating"),
    import("@quorvel/convert/create/source-files/sourceFileLimits"),
  ]);
  const read = [];
  // Read one after another, which keeps the images in the order they were picked.
  for (const file of files) read.push({ name: file.name, bytes: new Uint8Array(await file.arrayBuffer()) });
  const kinds = read.map(({ name, bytes }) => createKind(name, bytes));
  const [kind] = kinds;
  // Comes before the check for an unknown kind, so that one below is reached with a single file
  // only.
  if (files.length > 1 && kinds.some((one) => one !== "image")) {
    throw new CreateError("Choose images, or one Office file.");
  }
  if (!kind) {
    const programs = new Intl.ListFormat("en-GB", { type: "disjunction" }).format(Object.values(OFFICE_PROGRAMS));
    throw new CreateError(`${files[0]!.name} is not a ${programs} file or a PNG or JPEG image.`);
  }
  // Made absolute, so the addresses don't depend on where the fonts are loaded from.
  const address = (name: string) => new URL(`standard_fonts/${name}`, document.baseURI).href;
  const fonts = { r: address(FONTS.r), b: address(FONTS.b), i: address(FONTS.i), bi: address(FONTS.bi) };
  return createInBackground({ kind, files: read, fonts }, signal);
}

/** Tells of work that takes a while, until the function that it gives is called. */
function showNotices(cancel: () => void): () => void {
  // Work that ends within 300 ms shows no notice at all.
  let next = setTimeout(show, FIRST_NOTICE_MS);
  let shown: number | undefined;
  function show(): void {
    const stop = () => {
      clearTimeout(next);
      cancel();
    };
    showToast("Creating a PDF...", "info", { label: "Cancel", run: stop });
    // Remembered so that ending the notices removes this toast and not another message that has
    // replaced it.
    shown = appStore.get().toast?.id;
    next = setTimeout(show, NEXT_NOTICE_MS);
  }
  return () => {
    clearTimeout(next);
    const { toast } = appStore.get();
    if (toast && toast.id === shown) appStore.set({ toast: null });
  };
}
