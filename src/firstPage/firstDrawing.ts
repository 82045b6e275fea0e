import type { FileState, OpenedFile } from "@quorvel/core/bridge/files";
import { type BlobLike, HttpRangeReader, readByteRange, readerAsBlob } from "@quorvel/pdf/files/byteRangeSources";
import { LAZY_OPEN_MIN_BYTES } from "@quorvel/viewer/rendering/memoryBudget";

/** A drawing without a token has no file yet that it could be saved to. */
export interface Drawing extends Pick<OpenedFile, "name" | "bytes" | "token"> {
  /** A big one, which is read part by part: `bytes` are empty. */
  readonly file?: BlobLike;
  /** What its file on the disk held when it was opened. */
  readonly state?: FileState;
}

/** From this size on a drawing is read from its server part by part. */
const WEB_RANGED_MIN_BYTES = 4_194_304;

/** How long the shell has to hand over the drawing that the application was started with. */
const FIRST_DRAWING_MS = 300;

type ShowDrawing = (drawing: Promise<Drawing>) => void;
let show: ShowDrawing = () => {};

/** Hands over the drawing that the application was started with, or the sample plan, and then each that is opened. */
export function followDrawings(showDrawing: ShowDrawing): void {
  show = showDrawing;
  window.addEventListener("dragover", (event) => {
    if (event.dataTransfer?.types.includes("Files")) event.preventDefault(); // it may be dropped
  });
  window.addEventListener("drop", (event) => {
    const file = event.dataTransfer?.files[0];
    if (!file) return;
    event.preventDefault();
    openFile(file);
  });
  const desktop = window.quorvelDesktop;
  if (!desktop) {
    show(servedDrawing());
    return;
  }
  const showSample = setTimeout(() => show(servedDrawing()), FIRST_DRAWING_MS);
  desktop.onOpen((drawing) => {
    clearTimeout(showSample);
    show(Promise.resolve(fromDesktop(drawing)));
  });
  desktop.ready();
}

/** Lets the person pick the next drawing. */
export function chooseDrawing(): void {
  const desktop = window.quorvelDesktop;
  if (desktop) {
    desktop.openDialog();
    return;
  }
  const field = document.createElement("input");
  field.type = "file";
  field.accept = ".pdf,application/pdf";
  field.addEventListener("change", () => field.files?.[0] && openFile(field.files[0]));
  field.click();
}

/** The desktop opens a file of the disk itself, so that it can be saved there. */
function openFile(file: File): void {
  if (!window.quorvelDesktop?.openPicked(file)) show(readFile(file));
}

async function readFile(file: File): Promise<Drawing> {
  const { name, type, size } = file;
  if (!/\.pdf$/i.test(name) && type !== "application/pdf")
    throw new Error(`${name} is not a PDF. Pick a .pdf drawing.`);
  if (size >= LAZY_OPEN_MIN_BYTES) return { token: "", name, bytes: new Uint8Array(), file };
  return { token: "", name, bytes: await readByteRange(file, 0, size) };
}

function fromDesktop({ token, name, bytes, ranged, state }: OpenedFile): Drawing {
  if (!ranged) return { token, name, bytes, state };
  const read = async (start: number, end: number) => {
    const part = await window.quorvelDesktop?.readRange(token, start, end - start, state);
    if (!part) throw new Error("the file was moved, or it changed");
    return part;
  };
  return { token, name, bytes, state, file: readerAsBlob({ length: ranged.size, read }) };
}

async function servedDrawing(): Promise<Drawing> {
  const served = new URLSearchParams(location.search).get("drawing");
  const address = served?.startsWith("/drawings/") ? served : "/samples/sample-plan.pdf";
  const name = address.slice(address.lastIndexOf("/") + 1);
  const response = await fetch(address).catch(() => null);
  if (!response?.ok) throw new Error(`${name} could not be read.`);
  const size = rangedSize(response);
  if (size < WEB_RANGED_MIN_BYTES) return { token: "", name, bytes: new Uint8Array(await response.arrayBuffer()) };
  void response.body?.cancel();
  const tag = response.headers.get("ETag");
  // A server gives no part of a file that has changed since. Weak tags tell nothing of the bytes.
  const headers = tag?.startsWith('"') ? { "If-Range": tag } : undefined;
  const file = readerAsBlob(new HttpRangeReader(address, size, { headers }));
  return { token: "", name, bytes: new Uint8Array(), file };
}

/** The size of a file of which the server gives parts; 0 for any other, and for one that it packs. */
function rangedSize({ headers }: Response): number {
  const isRanged = headers.get("Accept-Ranges") === "bytes" && !headers.has("Content-Encoding");
  return isRanged ? Number(headers.get("Content-Length")) : 0;
}
