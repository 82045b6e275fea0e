import type { SheetElements } from "@app/state/keptSheet";
import { tailStartxref } from "@quorvel/pdf/objects/syntax/startxref";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { endFirstSheet, showFirstSheet } from "./firstSheet";
import { openShownFile, type ShownFile } from "./shownFile";

export { startLook } from "./firstSheet";

/** Bytes that the renderer opens while the page still finds out whether they can be shown as they are. */
class BytesAhead {
  readonly #end = new AbortController();
  readonly #opening: Promise<ShownFile>;
  #tellWanted = () => {};

  constructor(bytes: Uint8Array, name: string, signal?: AbortSignal, firstAnswers?: Uint8Array) {
    const isWanted = new Promise<void>((resolve) => {
      this.#tellWanted = resolve;
    });
    const end = signal ? AbortSignal.any([signal, this.#end.signal]) : this.#end.signal;
    this.#opening = openShownFile(bytes, { name, signal: end, isWanted, firstAnswers });
    this.#opening.catch(() => {}); // whoever takes it is told
  }

  /** Shows the first sheet before the application does. Settles when it is on the screen, or can't be. */
  async showFirstSheet(isSmall: boolean): Promise<SheetElements | undefined> {
    const { backend } = await this.#opening;
    this.#end.signal.throwIfAborted();
    return showFirstSheet(backend, isSmall);
  }

  take(): Promise<ShownFile> {
    this.#tellWanted();
    return this.#opening;
  }

  /** Leaves nothing open or on the screen. The caller needn't wait for it. */
  drop(): void {
    this.#end.abort();
    endFirstSheet();
    this.#opening.then(({ backend }) => backend.destroy()).catch(() => {}); // it wasn't opened at all
  }
}

/** No sheet of a file of this size keeps the page's thread from the application for long. */
const SMALL_BYTES = 2 ** 20;

/** The page's first drawing: the renderer opens it, and draws its first sheet, while the application is still being read. */
let first: { readonly bytes: Uint8Array; readonly ahead: BytesAhead } | null = null;
/** The application may be there before the file is. */
let isTooLate = false;

/** Settles when its sheet is on the screen, or can't be before the application is there. */
export async function openFirstBytes(
  bytes: Uint8Array,
  name: string,
  answers?: Uint8Array,
): Promise<SheetElements | undefined> {
  if (first || isTooLate || !looksReadable(bytes)) return undefined;
  const ahead = new BytesAhead(bytes, name, undefined, answers);
  first = { bytes, ahead };
  return ahead.showFirstSheet(bytes.length <= SMALL_BYTES).catch(() => undefined); // the application tells what is wrong
}

/** Has the renderer open bytes that can probably be shown as they are; null for others. */
export function openAhead(bytes: Uint8Array, name: string, signal?: AbortSignal): BytesAhead | null {
  if (first?.bytes !== bytes) {
    dropFirstBytes();
    return looksReadable(bytes) ? new BytesAhead(bytes, name, signal) : null;
  }
  const { ahead } = first;
  first = null;
  return ahead;
}

/** The page's first drawing has been opened by now, unless the person went on to something else. */
export function dropFirstBytes(): void {
  isTooLate = true;
  if (!first) return;
  first.ahead.drop();
  first = null;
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
