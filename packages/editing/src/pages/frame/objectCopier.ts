import { objectBytes } from "@quorvel/pdf/library/objectBytes";
import {
  PDFArray,
  PDFCatalog,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFInvalidObject,
  PDFName,
  PDFNull,
  type PDFObject,
  PDFPageLeaf,
  PDFPageTree,
  PDFRawStream,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { refuseDamaged } from "./loadAndSavePdf";
import { annotationsOf, settleInheritedAttributes } from "./pageTree";

/** Streams of this many bytes are shared with the source's file; smaller ones are copied, to let go of that file. */
const LARGE_STREAM_BYTES = 16_384;

/** Where the pages of a source and their annotations stand. */
export class SourcePageRefs {
  readonly refs: readonly PDFRef[];
  readonly #holders = new Map<PDFRef, PDFRef[]>();

  constructor(source: PDFDocument) {
    const pages = source.getPages();
    this.refs = pages.map(({ ref }) => ref);
    for (const { ref, node } of pages) {
      for (const annotation of annotationsOf(node)) {
        const holders = this.#holders.get(annotation);
        if (holders) holders.push(ref);
        else this.#holders.set(annotation, [ref]);
      }
    }
    for (const ref of this.refs) this.#holders.set(ref, [ref]);
  }

  /** The page itself, or those that have the annotation; none for any other object. */
  pagesOf(ref: PDFRef): readonly PDFRef[] {
    return this.#holders.get(ref) ?? [];
  }
}

/**
 * Copies pages and other objects from one document into another, each object once, however many others share it: use one
 * copier for all that comes from a source.
 *
 * Only the chosen pages come along. Annotations and links refer to the pages of their file, and through such a reference
 * the whole file would follow, unseen: a reference to any other page, or to an annotation of one, becomes null. What was embedded in the source has to
 * be flushed before.
 */
export class ObjectCopier {
  readonly #copies = new Map<PDFObject, PDFObject>();
  /** References that were given out while what they lead to waits to be copied. */
  readonly #pending: PDFRef[] = [];
  readonly #source: PDFContext;
  readonly #target: PDFContext;
  readonly #chosen: ReadonlySet<PDFRef>;

  /** `chosen` are the indices of the pages that may be copied. Hand over `pages` when many copiers share a source. */
  constructor(
    source: PDFDocument,
    target: PDFDocument,
    chosen: Iterable<number>,
    private readonly pages = new SourcePageRefs(source),
  ) {
    refuseDamaged(source);
    this.#source = source.context;
    this.#target = target.context;
    this.#chosen = new Set(Array.from(chosen, (index) => pages.refs[index]));
  }

  /** The copy of a page, the same one each time. It isn't among the target's pages yet: see `setPages`. */
  copyPage(index: number): PDFRef {
    const copy = this.copy(this.pages.refs[index]);
    if (copy instanceof PDFRef) return copy;
    throw new RangeError(`page ${index} is not among those to copy`);
  }

  /** The copy of a value. That of a reference is a reference, or null where it led to a page that stays behind. */
  copy(value: PDFObject): PDFObject {
    const copy = this.#copyOf(value);
    for (let ref = this.#pending.pop(); ref; ref = this.#pending.pop()) {
      const object = this.#source.lookup(ref);
      if (object) this.#target.assign(this.#copies.get(ref) as PDFRef, this.#copyOf(object));
    }
    return copy;
  }

  /** Lets an object that the target has already be the copy of another one, which wasn't copied yet. */
  takeAsCopy(value: PDFObject, copy: PDFObject): void {
    this.#copies.set(value, copy);
  }

  /** The copy that an object has by now, if it came along with something else. */
  copyMade(value: PDFObject): PDFRef | null {
    const copy = this.#copies.get(value);
    return copy instanceof PDFRef ? copy : null;
  }

  #copyOf(value: PDFObject): PDFObject {
    const known = this.#copies.get(value);
    if (known) return known;
    if (value instanceof PDFRef) return this.#copyRef(value);
    if (value instanceof PDFStream) return this.#copyStream(value);
    if (value instanceof PDFDict) return this.#copyDict(value);
    if (value instanceof PDFArray) return this.#copyArray(value);
    return value instanceof PDFInvalidObject ? this.#copyUnreadable(value) : value.clone();
  }

  #copyRef(ref: PDFRef): PDFObject {
    const object = this.#source.lookup(ref);
    const isTree = object instanceof PDFPageTree || object instanceof PDFCatalog;
    const isLeftBehind = !object || isTree || this.#isOfOtherPages(ref);
    const copy = isLeftBehind ? PDFNull : this.#target.nextRef();
    this.#copies.set(ref, copy);
    if (!isLeftBehind) this.#pending.push(ref);
    return copy;
  }

  /** The field of a form leads to all its places, on whichever pages they are. */
  #isOfOtherPages(ref: PDFRef): boolean {
    const pages = this.pages.pagesOf(ref);
    return pages.length > 0 && !pages.some((page) => this.#chosen.has(page));
  }

  #copyStream(stream: PDFStream): PDFRawStream {
    const contents = stream.getContents();
    const isShared = contents.length >= LARGE_STREAM_BYTES;
    return PDFRawStream.of(this.#copyDict(stream.dict), isShared ? contents : contents.slice());
  }

  #copyDict(dict: PDFDict): PDFDict {
    const isPage = dict instanceof PDFPageLeaf;
    if (isPage) settleInheritedAttributes(dict);
    const copy = isPage ? PDFPageLeaf.fromMapWithContext(new Map(), this.#target) : PDFDict.withContext(this.#target);
    this.#copies.set(dict, copy);
    for (const [key, value] of dict.entries()) {
      if (!isPage || key !== PDFName.Parent) copy.set(key, this.#copyOf(value));
    }
    return copy;
  }

  #copyArray(array: PDFArray): PDFArray {
    const copy = PDFArray.withContext(this.#target);
    this.#copies.set(array, copy);
    for (const item of array.asArray()) copy.push(this.#copyOf(item));
    return copy;
  }

  /** The library keeps an object that it can't parse as bytes. They name other objects by their numbers all the same. */
  #copyUnreadable(object: PDFInvalidObject): PDFInvalidObject {
    const text = latin1Text(objectBytes(object)).replace(/(\d{1,10})\s+(\d{1,5})\s+R\b/g, (_, num, gen) =>
      String(this.#copyOf(PDFRef.of(Number(num), Number(gen)))),
    );
    return PDFInvalidObject.of(Uint8Array.from(text, (character) => character.charCodeAt(0)));
  }
}
