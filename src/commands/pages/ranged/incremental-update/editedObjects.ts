import type { CopiedObject } from "@quorvel/pdf/files/page-copy/objectCopier";
import { type PageCopySource, resolveValue, type SourceObject } from "@quorvel/pdf/files/page-copy/pageCopySource";
import type { PdfRef, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { isDictValue as isDict, isRefValue as isRef, refValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { ByteSink } from "@quorvel/pdf/security/document-security/byteSink";
import type { WrittenObject } from "@quorvel/pdf/security/document-security/crossReferenceSection";
import { pdfValueText } from "@quorvel/pdf/security/document-security/pdfValueText";
import type { ObjectValue } from "../../bookmarks/outlineObjects";

/** The objects of a file as an edit leaves them. What the edit changes is kept here until it is written. */
export class EditedObjects implements PageCopySource {
  readonly #changed = new Map<number, ObjectValue>();
  readonly #copied: CopiedObject[] = [];

  /** `next` is the first free number. */
  constructor(
    private readonly file: PageCopySource,
    public next: number,
  ) {}

  get isChanged(): boolean {
    return this.#changed.size + this.#copied.length > 0;
  }

  async get(num: number): Promise<SourceObject | undefined> {
    const changed = this.#changed.get(num);
    return changed ? { value: changed.value } : this.file.get(num);
  }

  put(...objects: readonly ObjectValue[]): void {
    for (const object of objects) this.#changed.set(object.num, object);
  }

  readonly newRef = (): PdfRef => refValue(this.next++);

  add(value: PdfValue): PdfRef {
    const ref = this.newRef();
    this.put({ ...ref, value });
    return ref;
  }

  /** Takes objects that were copied out of another file, under their numbers. */
  addCopies(copies: readonly CopiedObject[]): void {
    this.#copied.push(...copies);
  }

  /** The entries of a dictionary, to be changed; null for anything else. */
  async entriesOf(value: PdfValue | undefined): Promise<Map<string, PdfValue> | null> {
    const found = await resolveValue(this, value);
    return isDict(found) && !found.stream ? new Map(found.entries) : null;
  }

  /** Changes an entry of a dictionary: in its own object where it has one. */
  setWithin(holder: Map<string, PdfValue>, key: string, value: PdfValue): void {
    const stored = holder.get(key);
    if (isRef(stored)) this.put({ ...stored, value });
    else holder.set(key, value);
  }

  /** Null when they take more than `maxText` characters. */
  write(sink: ByteSink, start: number, maxText: number): WrittenObject[] | null {
    const written: WrittenObject[] = [];
    let characters = 0;
    for (const { num, gen, value } of this.#changed.values()) {
      const text = `${num} ${gen} obj\n${pdfValueText(value)}\nendobj\n`;
      characters += text.length;
      if (characters > maxText) return null;
      written.push({ num, gen, offset: start + sink.length });
      sink.text(text);
    }
    for (const { num, text, stream } of this.#copied) {
      if (this.#changed.has(num)) continue; // it was changed once more
      written.push({ num, gen: 0, offset: start + sink.length });
      sink.text(text);
      if (!stream) continue;
      for (const part of stream.parts) if (part instanceof Uint8Array) sink.bytes(part);
      sink.text("\nendstream\nendobj\n");
    }
    return written;
  }
}
