/*
 * Adds certificates, CRLs and OCSP responses to a PDF's DSS dictionary through an appended update.
 * The bytes are opened twice: PdfObjects reads what the store holds already, while the pdfLibrary
 * document is the copy that gets edited. StoreWriter makes the edits and gathers in `changed` the
 * references that appendObjects is told to write. The general lists go in before the records of
 * single signatures, so a record can point to streams that the store has by then.
 */
import { sameBytes } from "@quorvel/core/bytes";
import { hexText } from "@quorvel/core/hexText";
import {
  loadPdfAsIs,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isRefValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { appendObjects, reserveNumbers } from "../update/objectsUpdate";
import { pdfDate } from "../update/pdfDate";
import { storedItems, type ValidationLists, vriKeys } from "./readDss";

export interface DssAdditions extends ValidationLists {
  readonly signatures?: readonly {
    /** As it stands in the file, its padding included. */
    readonly contents: Uint8Array;
    readonly entry: ValidationLists;
  }[];
  /** When the data was gathered, in milliseconds. */
  readonly time?: number;
}

/**
 * Adds to the file's store of validation data in one update, which no signature minds. Gives the same bytes when all of it is
 * there already.
 */
export async function writeDss(bytes: Uint8Array, additions: DssAdditions): Promise<Uint8Array> {
  const objects = PdfObjects.open(bytes);
  if (objects.encrypted) throw new Error("Encrypted PDFs cannot take validation data here");
  const document = await loadPdfAsIs(bytes, objects);
  reserveNumbers(document, bytes);
  const writer = new StoreWriter(document, objects);
  writer.addLists(additions);
  for (const { contents, entry } of additions.signatures ?? []) {
    const [key] = await vriKeys(contents);
    writer.addRecord(key!, entry, additions.time);
  }
  return writer.changed.size === 0 ? bytes : appendObjects(bytes, document, [...writer.changed]);
}

/** A dictionary and the object that has to be written when it changes. */
interface Place {
  readonly dict: PDFDict;
  /**
   * For a dictionary that stands inline, this is the reference of the object around it, as it
   * can't be written on its own.
   */
  readonly object: PDFRef;
}

const STORE_KEYS = { certs: "Certs", crls: "CRLs", ocsps: "OCSPs" } as const;
const RECORD_KEYS = { certs: "Cert", crls: "CRL", ocsps: "OCSP" } as const;
type ListKind = keyof typeof STORE_KEYS;
const KINDS = ["certs", "crls", "ocsps"] as const;

class StoreWriter {
  readonly changed = new Set<PDFRef>();
  /** The streams of the store, so that none is written twice. */
  readonly #stored: Record<ListKind, { readonly data: Uint8Array; readonly ref: PDFRef }[]>;
  #store: Place | null = null;

  constructor(
    private readonly document: PDFDocument,
    objects: PdfObjects,
  ) {
    const catalog = objects.dict(objects.trailer?.entries.get("Root"));
    const store = objects.dict(catalog?.entries.get("DSS"));
    // Items that are no reference are left out, since a record needs one to point to; equal data
    // is then stored as a new stream.
    const stored = (kind: ListKind) =>
      storedItems(objects, store?.entries.get(STORE_KEYS[kind])).flatMap(({ item, data }) =>
        isRefValue(item) ? [{ data, ref: PDFRef.of(item.num, item.gen) }] : [],
      );
    this.#stored = { certs: stored("certs"), crls: stored("crls"), ocsps: stored("ocsps") };
  }

  addLists(lists: ValidationLists): void {
    for (const kind of KINDS) for (const der of lists[kind]) this.#refOf(kind, der);
  }

  addRecord(key: string, lists: ValidationLists, time = Date.now()): void {
    const records = this.#dictIn(this.#storePlace(), "VRI");
    // Read before #dictIn runs, which would make the record and so let a new one pass for an old
    // one.
    const isNew = !(records.dict.lookup(PDFName.of(key)) instanceof PDFDict);
    const record = this.#dictIn(records, key);
    for (const kind of KINDS) {
      for (const der of lists[kind]) this.#addTo(record, RECORD_KEYS[kind], this.#refOf(kind, der));
    }
    // An earlier record may have gained entries above, but its TU stays as it was.
    if (!isNew) return;
    const text = new TextEncoder().encode(pdfDate(time));
    record.dict.set(PDFName.of("TU"), PDFHexString.of(hexText(text)));
    this.changed.add(record.object);
  }

  /** The stream that holds the value, which joins the store if it has to. */
  #refOf(kind: ListKind, der: Uint8Array): PDFRef {
    const known = this.#stored[kind].find(({ data }) => sameBytes(data, der));
    if (known) return known.ref;
    const { context } = this.document;
    const ref = context.register(context.flateStream(der));
    this.changed.add(ref);
    // Later lookups find it here, so a certificate given for two signatures is written once.
    this.#stored[kind].push({ data: der, ref });
    this.#addTo(this.#storePlace(), STORE_KEYS[kind], ref);
    return ref;
  }

  #storePlace(): Place {
    const { catalog, context } = this.document;
    const { Root } = context.trailerInfo;
    if (!(Root instanceof PDFRef)) throw new Error("This PDF could not be read");
    // Made on first need, so additions without data or signatures leave the catalog alone.
    this.#store ??= this.#dictIn({ dict: catalog, object: Root }, "DSS", true);
    return this.#store;
  }

  /** The dictionary under a key, made where it is missing. */
  #dictIn(holder: Place, key: string, isOwnObject = false): Place {
    const name = PDFName.of(key);
    const value = holder.dict.get(name);
    const found = holder.dict.lookup(name);
    if (found instanceof PDFDict) return { dict: found, object: value instanceof PDFRef ? value : holder.object };
    const { context } = this.document;
    const dict = context.obj({});
    const object = isOwnObject ? context.register(dict) : holder.object;
    holder.dict.set(name, isOwnObject ? object : dict);
    // With the catalog at 1 0 and a new store at 12 0, both are marked: one gained an entry, the
    // other is new. A VRI then made in that store stands inline, so holder and object are both 12
    // 0.
    this.changed.add(holder.object).add(object);
    return { dict, object };
  }

  #addTo(holder: Place, key: string, ref: PDFRef): void {
    const name = PDFName.of(key);
    const value = holder.dict.get(name);
    const list = holder.dict.lookup(name);
    // Where Certs is 7 0 R and leads to a stream, adding 9 0 R gives [7 0 R 9 0 R].
    if (!(list instanceof PDFArray)) {
      // A single stream may stand where a list belongs.
      holder.dict.set(
        name,
        this.document.context.obj(value instanceof PDFRef && list && value !== ref ? [value, ref] : [ref]),
      );
    } else if (list.asArray().includes(ref)) {
      return;
    } else {
      list.push(ref);
    }
    // A list with its own object is written by itself, as its holder keeps the same reference. A
    // list made above stands inline, so the holder is written.
    this.changed.add(list instanceof PDFArray && value instanceof PDFRef ? value : holder.object);
  }
}
