/*
 * Opens a drawing from bytes or from a file read by parts, and later writes it back with its
 * markups. `open` settles damage and passwords before it hands out an instance. `save` then takes
 * one of two routes: a drawing held in memory is written as a whole, while one read by parts gets
 * an update appended. Both end in `#handOver`, which chooses between the drawing's own file,
 * another file and a browser download. The `drawing` record carries the token, name, state and
 * content from one save to the next, so a save that succeeds has to update it.
 */
import { makeDrawing, type Drawing as OpenedDrawing } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { MarkupWriteOptions } from "@quorvel/annotations/pdf/writing";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { AppendResult, QuorvelDesktop, SaveResult } from "@quorvel/core/bridge/index";
import { type BlobLike, withAppendedBytes } from "@quorvel/pdf/files/byteRangeSources";
import { newestWholeState, withLostEnd, withoutLostPages } from "@quorvel/pdf/files/lostEnd";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
import { decryptWithPassword, type PasswordResult } from "@quorvel/pdf/security/document-security";
import { damagedText, wholeBytes } from "../adapter/documents/lifecycle/fileBytes";
import { readableByParts } from "../adapter/documents/lifecycle/shownFile";
import { appendPlan } from "../adapter/documents/saving/appending";
import { isAsRead, noteAsRead } from "../adapter/documents/saving/asRead";
import { saveReport } from "../adapter/documents/saving/wholeFiles";
import type { Drawing } from "./firstDrawing";
import type { Talk } from "./talk";

/** The bytes of the open drawing, and the way back to where they came from. */
export class DrawingFile {
  /** Its end is lost, as after a download that broke off. */
  breaksOff = false;
  /** The file on the disk is no longer the one that was opened. */
  #isWritten = false;

  private constructor(
    private readonly drawing: OpenedDrawing,
    /** What the viewer reads. */
    readonly shown: Uint8Array | BlobLike,
    private readonly ask: Talk["ask"],
  ) {}

  static async open(given: Drawing, ask: Talk["ask"]): Promise<DrawingFile> {
    const { name, file, token, state: seen = null } = given;
    const shown = file && (await readableByParts(file));
    // A file that can be read by parts skips the steps below. Its drawing holds no bytes, which
    // later sends `save` down the appending route.
    if (shown) return new DrawingFile(makeDrawing({ name, token, seen, file, pageIds: [] }), shown, ask);
    const readWhole = (big: BlobLike) =>
      wholeBytes(big).catch((error: Error) => {
        throw new Error(`${name} could not be opened: ${error.message}.`);
      });
    const all = file ? await readWhole(file) : given.bytes;
    if (all.length === 0) throw new Error(`${name} could not be opened: the file is empty.`);
    const whole = newestWholeState(all);
    const objects = PdfObjects.open(whole);
    if (!objects.trailer) throw new Error(damagedText(name)); // the renderer would look through it for minutes
    const ended = withLostEnd(whole, objects);
    // The first try is made without a password, so the person is asked only if the file can't be
    // opened that way.
    let result: PasswordResult = objects.encrypted ? decryptWithPassword(ended) : { status: "plain" };
    for (let text = `${name} needs a password`; result.status === "password"; ) {
      const password = await ask({ text, field: "password", agree: "Open" });
      if (password === null) throw new Error(`${name} needs a password.`);
      result = decryptWithPassword(ended, password);
      text = "That is not the password. Try again";
    }
    if (result.status === "unsupported") throw new Error(`${name} can't be opened: ${result.reason}.`);
    const [plain, lock] = result.status === "plain" ? [ended, null] : [result.bytes, result.lock];
    // The parsed objects belong to `whole` and can be used again only if `plain` is that same
    // array; after mending or decrypting it has to be parsed anew.
    const bytes = withoutLostPages(plain, plain === whole ? objects : PdfObjects.open(plain));
    // Kept only if nothing was mended or dropped. For an encrypted file it pairs the bytes on the
    // disk with the decrypted ones.
    const disk = ended === all && bytes === plain ? { bytes: all, plain, from: bytes } : null;
    const opened = new DrawingFile(makeDrawing({ name, token, seen, bytes, lock, disk, pageIds: [] }), bytes, ask);
    // True if an end had to be made up, or if bytes after the newest whole state were left out.
    opened.breaksOff = ended !== whole || whole.length < all.length;
    return opened;
  }

  get name(): string {
    return this.drawing.name;
  }

  /** Never encrypted. A big file isn't held, and only ever added to. */
  get plain(): Uint8Array | BlobLike {
    // One of the two is there: `open` sets either, and `#addTo` puts the other in its place when
    // it has read the file whole.
    return this.drawing.bytes ?? this.drawing.file!;
  }

  /** Tells which markups the file brought along. */
  noteRead(markups: readonly Annotation[]): void {
    noteAsRead(this.drawing, markups, []);
  }

  /** Gives what to tell the person; null when they changed their mind. Fails with a sentence, and the file as it was. */
  async save(markups: readonly Annotation[], options: MarkupWriteOptions): Promise<string | null> {
    const { drawing } = this;
    const untouched = (markup: Annotation) => isAsRead(drawing, markup);
    const picture: SavePicture = {
      ...{ drawing, token: drawing.token, bytes: this.plain, markups, changes: 0 },
      options: { ...options, untouched },
    };
    try {
      // The `await` matters: without it a rejected save would pass by the catch below, and the
      // markups would never be offered alone.
      return await (drawing.bytes ? this.#saveWhole(picture) : this.#addTo(picture, drawing.file!));
    } catch (error) {
      return this.#saveMarkups(markups, `${this.name} could not be saved: ${(error as Error).message}`);
    }
  }

  async #saveWhole(picture: SavePicture): Promise<string | null> {
    const { drawing } = this;
    const { bytes, breaks } = await saveReport(picture);
    if (breaks.length > 0) {
      const text = `This save breaks the signatures in ${this.name}: ${breaks.join(", ")}`;
      // Asked before anything is written, so a refusal leaves the file with its signatures.
      if ((await this.ask({ text, agree: "Save" })) === null) return null;
    }
    // Compares identity, not content: the very array that was opened needs no writing. That holds
    // only until the first write. If a markup is saved, then deleted and saved again, the bytes
    // may be the opened ones once more while the disk still holds the markup.
    const isOnDisk = !this.#isWritten && bytes === drawing.disk?.bytes;
    return this.#handOver(
      async (desktop) => (isOnDisk ? null : desktop.save(drawing.token!, bytes, drawing.seen)),
      async () => bytes,
    );
  }

  async #addTo(picture: SavePicture, file: BlobLike): Promise<string | null> {
    const { drawing } = this;
    const plan = await appendPlan(picture);
    if (!plan) throw new Error("nothing can be added to it");
    const { baseSize, update } = plan;
    const added = withAppendedBytes(file, update);
    // Filled only if `#handOver` asks for the whole content, for a download or another file;
    // saving in place never reads the big file.
    let whole: Uint8Array | null = null;
    const message = await this.#handOver(
      async (desktop) =>
        update.length === 0 ? null : desktop.appendUpdate(drawing.token!, baseSize, update, drawing.seen),
      async () => {
        whole = await wholeBytes(added);
        return whole;
      },
    );
    // Null means that the person changed their mind, so the drawing stays as it was. Otherwise the
    // next update must build on the file with this one in it. Once the whole was read, the drawing
    // is held in memory and later saves take the other route.
    if (message !== null) Object.assign(drawing, whole ? { bytes: whole, file: null } : { file: added });
    return message;
  }

  /** Saves into the drawing's own file, or else the whole of it elsewhere. In place there may be nothing to write. */
  async #handOver(
    saveInPlace: (desktop: QuorvelDesktop) => Promise<SaveResult | AppendResult | null>,
    whole: () => Promise<Uint8Array>,
  ): Promise<string | null> {
    const { drawing } = this;
    const desktop = window.quorvelDesktop;
    if (!desktop) {
      download(await whole(), this.name, "application/pdf");
      return `${this.name} was handed to the browser's downloads.`;
    }
    if (drawing.token) {
      const answer = await saveInPlace(desktop);
      if (answer?.ok) {
        // The state of the file after this write, which goes along with the next save.
        drawing.seen = answer.state;
        this.#isWritten = true;
      }
      // No answer means that there was nothing to write, which counts as saved.
      if (!answer || answer.ok) return `${this.name} is saved.`;
      if ((await this.ask({ text: answer.error, agree: "Save as" })) === null) return null;
    }
    // The whole content is made only at this point, after consent, since it may mean reading a big
    // file.
    const saved = await desktop.saveAs(await whole(), this.name, "pdf", drawing.token || null);
    if (!saved) return null;
    // From here on saves go to the new file, under its name.
    Object.assign(drawing, { token: saved.token, seen: saved.state, name: saved.name });
    this.#isWritten = true;
    return `Saved as ${saved.name}.`;
  }

  /** Where no file can be made of the drawing, its markups still have somewhere to go. They stay unsaved in it. */
  async #saveMarkups(markups: readonly Annotation[], reason: string): Promise<null> {
    const answer = await this.ask({ text: `${reason}. Its markups can be saved alone`, agree: "Save markups" });
    // After a refusal the caller gets the original reason as the error.
    if (answer === null) throw new Error(reason);
    const bytes = new TextEncoder().encode(writeXfdf(markups));
    // Turns "plan.pdf" into "plan.xfdf"; a name without the ending, such as "plan", just gets
    // ".xfdf" added.
    const name = this.name.replace(/(\.pdf)?$/i, ".xfdf");
    const desktop = window.quorvelDesktop;
    if (desktop) await desktop.saveAs(bytes, name, "xfdf", null);
    else download(bytes, name, "application/xml");
    return null;
  }
}

/**
 * Clicks a link that carries a file name, which makes the browser store the bytes as a download.
 */
function download(bytes: Uint8Array, name: string, type: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }));
  link.download = name;
  link.click();
  // The browser reads the address a moment later.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
