import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { type MarkupWriteOptions, markupsAsUpdate, pdfWithMarkups } from "@quorvel/annotations/pdf/writing";
import {
  type DocumentSecurity,
  decryptWithHandler,
  decryptWithPassword,
  encryptedUpdate,
} from "@quorvel/pdf/security/document-security";
import { joinBytes } from "@quorvel/pdf/security/standard-handler/bytes";
import type { Drawing } from "./firstDrawing";
import type { Talk } from "./talk";

/** The bytes of the open drawing, and the way back to where they came from. */
export class DrawingFile {
  name: string;
  /** Never encrypted. */
  plain: Uint8Array;
  #token: string;
  #stored: Uint8Array;
  readonly #lock: DocumentSecurity | null;

  private constructor(
    { name, token, bytes }: Drawing,
    plain: Uint8Array,
    lock: DocumentSecurity | null,
    private readonly ask: Talk["ask"],
  ) {
    this.name = name;
    this.plain = plain;
    this.#token = token;
    this.#stored = bytes;
    this.#lock = lock;
  }

  static async open(drawing: Drawing, ask: Talk["ask"]): Promise<DrawingFile> {
    const { bytes } = drawing;
    let result = decryptWithPassword(bytes);
    for (let text = `${drawing.name} needs a password`; result.status === "password"; ) {
      const password = await ask({ text, field: "password", agree: "Open" });
      if (password === null) throw new Error(`${drawing.name} needs a password.`);
      result = decryptWithPassword(bytes, password);
      text = "That is not the password. Try again";
    }
    if (result.status === "unsupported") throw new Error(`${drawing.name} can't be opened: ${result.reason}.`);
    if (result.status === "plain") return new DrawingFile(drawing, bytes, null, ask);
    return new DrawingFile(drawing, result.bytes, result.lock, ask);
  }

  /** Gives what to tell the person; null when they changed their mind. Fails with a sentence, and the file as it was. */
  async save(markups: readonly Annotation[], options: MarkupWriteOptions): Promise<string | null> {
    const { plain, stored } = await this.#bytesWith(markups, options).catch((error: Error) => {
      throw new Error(`${this.name} could not be saved: ${error.message}`);
    });
    const message = await this.#handOver(stored);
    if (message !== null) {
      this.plain = plain;
      this.#stored = stored;
    }
    return message;
  }

  async #bytesWith(markups: readonly Annotation[], options: MarkupWriteOptions) {
    const update = await markupsAsUpdate(this.plain, markups, options);
    const plain = update ? joinBytes([this.plain, update]) : await pdfWithMarkups(this.plain, markups, options);
    if (!this.#lock) return { plain, stored: plain };
    const stored = encryptedUpdate(this.#stored, this.plain, plain, this.#lock);
    // The update gave numbers of its own to the objects, and the next one has to go on from those.
    const decrypted = decryptWithHandler(stored, this.#lock);
    if (!decrypted) throw new Error("it could not be read again once it was encrypted");
    return { plain: decrypted, stored };
  }

  async #handOver(bytes: Uint8Array): Promise<string | null> {
    const desktop = window.quorvelDesktop;
    if (!desktop) {
      download(bytes, this.name);
      return `${this.name} was handed to the browser's downloads.`;
    }
    if (this.#token) {
      const answer = await desktop.save(this.#token, bytes);
      if (answer.ok) return `${this.name} is saved.`;
      if ((await this.ask({ text: answer.error, agree: "Save as" })) === null) return null;
    }
    const saved = await desktop.saveAs(bytes, this.name, "pdf", this.#token || null);
    if (!saved) return null;
    this.#token = saved.token;
    this.name = saved.name;
    return `Saved as ${saved.name}.`;
  }
}

function download(bytes: Uint8Array, name: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: "application/pdf" }));
  link.download = name;
  link.click();
  // The browser reads the address a moment later.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
