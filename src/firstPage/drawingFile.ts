import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { markupUpdateByRange } from "@quorvel/annotations/pdf/save-update";
import { type MarkupWriteOptions, markupsAsUpdate, pdfWithMarkups } from "@quorvel/annotations/pdf/writing";
import { updateTarget } from "@quorvel/annotations/pdf/writing/fileUpdate";
import type { AppendResult, FileState, QuorvelDesktop, SaveResult } from "@quorvel/core/bridge/index";
import { type BlobLike, blobByteReader, readByteRange, withAppendedBytes } from "@quorvel/pdf/files/byteRangeSources";
import { withLostEnd, withoutLostPages } from "@quorvel/pdf/files/lostEnd";
import { MARKUP_FILE_LIMITS, RangedPdfReader } from "@quorvel/pdf/files/ranged-reader";
import { withReachablePages } from "@quorvel/pdf/files/reachablePages";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
import {
  type DocumentSecurity,
  decryptWithHandler,
  decryptWithPassword,
  encryptedUpdate,
  type PasswordResult,
} from "@quorvel/pdf/security/document-security";
import { joinBytes } from "@quorvel/pdf/security/standard-handler/bytes";
import type { Drawing } from "./firstDrawing";
import type { Talk } from "./talk";

/** Browsers hold little more than this in one piece. */
const MAX_WHOLE_BYTES = 2 ** 30;

/** The bytes of the open drawing, and the way back to where they came from. */
export class DrawingFile {
  name: string;
  /** Never encrypted. A big file isn't held, and only ever added to. */
  plain: Uint8Array | BlobLike;
  /** What the viewer reads. */
  readonly shown: Uint8Array | BlobLike;
  /** Its end is lost, as after a download that broke off. */
  breaksOff = false;
  #token: string;
  /** The file on the disk as the shell last told of it. */
  #seen: FileState | null;
  #stored: Uint8Array;
  /** The same without its lock. */
  #unlocked: Uint8Array;
  readonly #lock: DocumentSecurity | null;
  #foreign: ReadonlySet<Annotation> = new Set();

  private constructor(
    { name, token, bytes, state }: Drawing,
    plain: Uint8Array | BlobLike,
    lock: DocumentSecurity | null,
    private readonly ask: Talk["ask"],
    shown = plain,
  ) {
    this.name = name;
    this.plain = plain;
    this.shown = shown;
    this.#token = token;
    this.#seen = state ?? null;
    this.#stored = bytes;
    this.#unlocked = bytes;
    this.#lock = lock;
  }

  static async open(drawing: Drawing, ask: Talk["ask"]): Promise<DrawingFile> {
    const { name, file } = drawing;
    const shown = file && (await readByParts(file));
    if (shown) return new DrawingFile(drawing, file, null, ask, shown);
    const readWhole = (big: BlobLike) =>
      wholeBytes(big).catch((error: Error) => {
        throw new Error(`${name} could not be opened: ${error.message}.`);
      });
    const whole = file ? await readWhole(file) : drawing.bytes;
    if (whole.length === 0) throw new Error(`${name} could not be opened: the file is empty.`);
    const objects = PdfObjects.open(whole);
    if (!objects.trailer) throw new Error(damagedMessage(drawing)); // the renderer would look through it for minutes
    const bytes = withLostEnd(whole, objects);
    const held = { ...drawing, bytes };
    let result: PasswordResult = objects.encrypted ? decryptWithPassword(bytes) : { status: "plain" };
    for (let text = `${name} needs a password`; result.status === "password"; ) {
      const password = await ask({ text, field: "password", agree: "Open" });
      if (password === null) throw new Error(`${name} needs a password.`);
      result = decryptWithPassword(bytes, password);
      text = "That is not the password. Try again";
    }
    if (result.status === "unsupported") throw new Error(`${name} can't be opened: ${result.reason}.`);
    const [unlocked, lock] = result.status === "plain" ? [bytes, null] : [result.bytes, result.lock];
    const plain = withoutLostPages(unlocked, unlocked === whole ? objects : PdfObjects.open(unlocked));
    const opened = new DrawingFile(held, plain, lock, ask);
    opened.#unlocked = unlocked;
    opened.breaksOff = bytes !== whole;
    return opened;
  }

  /** Tells which markups were read from annotations of other programs. */
  keepForeign(foreign: readonly Annotation[]): void {
    this.#foreign = new Set(foreign);
  }

  /** Gives what to tell the person; null when they changed their mind. Fails with a sentence, and the file as it was. */
  async save(markups: readonly Annotation[], options: MarkupWriteOptions): Promise<string | null> {
    const { plain } = this;
    const saving =
      plain instanceof Uint8Array ? this.#saveWhole(plain, markups, options) : this.#addTo(plain, markups, options);
    return saving.catch((error: Error) => {
      throw new Error(`${this.name} could not be saved: ${error.message}`);
    });
  }

  async #saveWhole(before: Uint8Array, markups: readonly Annotation[], options: MarkupWriteOptions) {
    const update = await markupsAsUpdate(before, markups, options);
    let plain = update ? joinBytes([before, update]) : await pdfWithMarkups(before, markups, options);
    let stored = plain;
    if (this.#lock) {
      stored = encryptedUpdate(this.#stored, this.#unlocked, plain, this.#lock);
      // The update gave numbers of its own to the objects, and the next one has to go on from those.
      const decrypted = decryptWithHandler(stored, this.#lock);
      if (!decrypted) throw new Error("it could not be read again once it was encrypted");
      plain = decrypted;
    }
    const message = await this.#handOver(
      (desktop) => desktop.save(this.#token, stored, this.#seen),
      async () => stored,
    );
    if (message !== null) {
      this.plain = plain;
      this.#unlocked = plain;
      this.#stored = stored;
    }
    return message;
  }

  async #addTo(file: BlobLike, markups: readonly Annotation[], options: MarkupWriteOptions) {
    const update = await updateOf(file, markups, options, this.#foreign);
    let plain: Uint8Array | BlobLike = withAppendedBytes(file, update);
    const message = await this.#handOver(
      async (desktop) =>
        update.length === 0 ? null : desktop.appendUpdate(this.#token, file.size, update, this.#seen),
      async () => {
        plain = await wholeBytes(plain as BlobLike);
        return plain;
      },
    );
    if (message !== null) this.plain = plain;
    return message;
  }

  /** Saves into the drawing's own file, or else the whole of it elsewhere. In place there may be nothing to write. */
  async #handOver(
    saveInPlace: (desktop: QuorvelDesktop) => Promise<SaveResult | AppendResult | null>,
    whole: () => Promise<Uint8Array>,
  ): Promise<string | null> {
    const desktop = window.quorvelDesktop;
    if (!desktop) {
      download(await whole(), this.name);
      return `${this.name} was handed to the browser's downloads.`;
    }
    if (this.#token) {
      const answer = await saveInPlace(desktop);
      if (answer?.ok) this.#seen = answer.state;
      if (!answer || answer.ok) return `${this.name} is saved.`;
      if ((await this.ask({ text: answer.error, agree: "Save as" })) === null) return null;
    }
    const saved = await desktop.saveAs(await whole(), this.name, "pdf", this.#token || null);
    if (!saved) return null;
    this.#token = saved.token;
    this.#seen = saved.state;
    this.name = saved.name;
    return `Saved as ${saved.name}.`;
  }
}

export function damagedMessage({ name }: Drawing): string {
  return `${name} could not be opened. Check the file is a PDF that opens elsewhere, then try again.`;
}

/** What the viewer reads of a file that needn't be held; null for one that can't be read, or added to, without that. */
async function readByParts(file: BlobLike): Promise<BlobLike | null> {
  const reader = await RangedPdfReader.open(blobByteReader(file), MARKUP_FILE_LIMITS);
  const end = reader?.isIndexWhole && !reader.encrypted ? await updateTarget(file, reader) : null;
  return reader && end && withReachablePages(file, reader, end);
}

/** What to append to a big file. Markups of other programs that nobody changed stay in it untouched. */
async function updateOf(
  file: BlobLike,
  markups: readonly Annotation[],
  options: MarkupWriteOptions,
  foreign: ReadonlySet<Annotation>,
): Promise<Uint8Array> {
  const { keepOwn, heldIds = [] } = options;
  const others = new Set(heldIds);
  const written = markups.filter((markup) => {
    const stays = foreign.has(markup) || keepOwn?.(markup) === true;
    if (stays) others.delete(markup.id);
    return !stays;
  });
  const found = await markupUpdateByRange(file, written, { ...options, keepOwn: undefined, heldIds: others });
  const update = found?.update ?? (await markupsAsUpdate(await wholeBytes(file), markups, options));
  if (!update) throw new Error("nothing can be added to it");
  return update;
}

export async function wholeBytes(file: BlobLike): Promise<Uint8Array> {
  if (file.size > MAX_WHOLE_BYTES) throw new Error("it is too large to be read whole");
  return readByteRange(file, 0, file.size);
}

function download(bytes: Uint8Array, name: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: "application/pdf" }));
  link.download = name;
  link.click();
  // The browser reads the address a moment later.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
