import { storedText, storeText } from "@app/state/browserStorage";
import type { Size } from "@quorvel/core/geometry";
import { tailStartxref } from "@quorvel/pdf/files/byteRangeSources";
import { latin1Text } from "@quorvel/pdf/objects/syntax";
import { openShownFile, type ShownFile } from "./shownFile";

/** Round every sheet, in pixels. */
export const SHEET_MARGIN = 4;

/** Bytes that the renderer opens while the page still finds out whether they can be shown as they are. */
export class BytesAhead {
  readonly #end = new AbortController();
  readonly #opening: Promise<ShownFile>;
  #tellWanted = () => {};

  constructor(bytes: Uint8Array, name: string, signal?: AbortSignal) {
    const isWanted = new Promise<void>((resolve) => {
      this.#tellWanted = resolve;
    });
    const end = signal ? AbortSignal.any([signal, this.#end.signal]) : this.#end.signal;
    this.#opening = openShownFile(bytes, { name, signal: end, isWanted });
    this.#opening.catch(() => {}); // whoever takes it is told
  }

  /** For a window that leaves the sheet this much room. Settles when that has begun. */
  async drawFirstPage(room: Size): Promise<void> {
    const { backend } = await this.#opening;
    backend.drawFirstPage(room, SHEET_MARGIN);
  }

  take(): Promise<ShownFile> {
    this.#tellWanted();
    return this.#opening;
  }

  /** Leaves nothing open. The caller needn't wait for it. */
  drop(): void {
    this.#end.abort();
    this.#opening.then(({ backend }) => backend.destroy()).catch(() => {}); // it wasn't opened at all
  }
}

/** The page's first drawing: the renderer opens it, and draws its first sheet, while the application is still being read. */
let first: { readonly bytes: Uint8Array; readonly ahead: BytesAhead } | null = null;

/** Settles when the workers have all that they need for it. */
export async function openFirstBytes(bytes: Uint8Array, name: string): Promise<void> {
  if (first || !looksReadable(bytes)) return;
  const ahead = new BytesAhead(bytes, name);
  first = { bytes, ahead };
  await ahead.drawFirstPage(sheetRoom()).catch(() => {}); // showing it tells what is wrong
}

/** Has the renderer open bytes that can probably be shown as they are; null for others. */
export function openAhead(bytes: Uint8Array, name: string, signal?: AbortSignal): BytesAhead | null {
  const known = first;
  first = null;
  if (known?.bytes === bytes) return known.ahead;
  known?.ahead.drop();
  return looksReadable(bytes) ? new BytesAhead(bytes, name, signal) : null;
}

/** What bars and panels left of the window when a drawing was last opened, so that the next start knows how large its sheet will be. */
const ROOM_KEY = "quorvel.roomBesideSheet";

export function noteSheetRoom({ clientWidth, clientHeight }: HTMLElement): void {
  const taken = `${innerWidth - clientWidth} ${innerHeight - clientHeight}`;
  if (taken !== storedText(ROOM_KEY)) storeText(ROOM_KEY, taken);
}

function sheetRoom(): Size {
  const [width = 0, height = 0] = (storedText(ROOM_KEY) ?? "").split(" ").map((taken) => Number(taken) || 0);
  return { width: innerWidth - width, height: innerHeight - height };
}

/** As much of a file's index as its entries for the whole file are looked for in. */
const INDEX_HEAD_BYTES = 1024;

/** A first look: whether the end of a file leads to its index, and nothing there says that the file is protected. */
export function looksReadable(bytes: Uint8Array): boolean {
  const start = tailStartxref(bytes);
  if (start === null) return false;
  const head = latin1Text(bytes.subarray(start, start + INDEX_HEAD_BYTES));
  const tail = latin1Text(bytes.subarray(-INDEX_HEAD_BYTES));
  return /^\s*(xref|\d+\s+\d+\s+obj)\b/.test(head) && !(head + tail).includes("/Encrypt");
}
