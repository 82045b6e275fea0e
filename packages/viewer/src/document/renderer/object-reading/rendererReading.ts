import { WorkQueue } from "@quorvel/core/events/workQueue";
import type { DrawnObjects } from "@quorvel/pdf/objects/drawnObjects";
import type { PdfName, PdfRef, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { latin1Bytes, utf8OrLatin1 } from "@quorvel/pdf/objects/syntax/text";
import type { StandardDecryptor } from "@quorvel/pdf/security/standard-handler/standardDecryptor";
import { version } from "pdfjs-dist/package.json";
import { REPLY, type WorkerMessage } from "../answers-ahead/answers";

/** The first member that is given to the renderer's own reader of a file, before it reads anything. */
const FIRST_MEMBER = "startXRefQueue";

/** What we use of the renderer's own reader. */
interface InnerReader {
  readonly stream: InnerStream;
  readonly pdfManager?: { readonly pdfDocument?: { readonly linearization?: { readonly pageFirst: number } | null } };
  readonly trailer: InnerDict;
  encrypt?: unknown;
  fetch(ref: unknown): unknown;
}
interface InnerDict {
  has(key: string): boolean;
  get(key: string): unknown;
  set(key: string, value: unknown): void;
  getRaw(key: string): unknown;
  getRawEntries(): Iterable<[string, unknown]>;
}
interface InnerStream {
  readonly dict?: InnerDict;
  /** Of a stream that unpacks another one. */
  readonly stream?: InnerStream;
  readonly bytes?: Uint8Array;
  readonly start?: number;
  readonly end?: number;
  getBytes(): Uint8Array;
}
interface InnerRef {
  readonly num: number;
  readonly gen: number;
}

/** Where the stored data of a stream stands in the file. */
interface Span {
  readonly start: number;
  readonly end: number;
}

/** The renderer's parsing side. */
export interface Parser {
  initializeFromPort(port: EventTarget): void;
}

/** Two at once would get each other's readers. */
const readings = new WorkQueue();

/** Reads a file with the renderer's own reader, exactly as it reads what it draws. */
export function rendererReading(bytes: Uint8Array, parser: Parser, key?: StandardDecryptor): Promise<DrawnObjects> {
  return readings.run(() => read(bytes, parser, key));
}

async function read(bytes: Uint8Array, parser: Parser, key: StandardDecryptor | undefined): Promise<DrawnObjects> {
  let reader: InnerReader | null = null;
  const encrypted: EncryptedParts = { spans: new WeakMap() };
  Object.defineProperty(Object.prototype, FIRST_MEMBER, {
    configurable: true,
    set(this: InnerReader, value: unknown) {
      Reflect.deleteProperty(Object.prototype, FIRST_MEMBER);
      Object.assign(this, { [FIRST_MEMBER]: value });
      if (key) decryptWith(key, this, encrypted);
      reader = this;
    },
  });
  try {
    const page = new PageSide(parser);
    const pageCount = await page.open(bytes.slice()); // it would take all of a buffer that holds more than the file
    if (!reader) throw new Error("The renderer's reader was not found");
    return new RendererObjects(reader, page, pageCount, encrypted);
  } finally {
    Reflect.deleteProperty(Object.prototype, FIRST_MEMBER);
  }
}

/** What the renderer's own values no longer tell of an encrypted file. */
interface EncryptedParts {
  encryption?: unknown;
  /** The places of streams, by their dictionaries. */
  readonly spans: WeakMap<InnerDict, Span>;
}

/**
 * Without it the renderer would ask for the password. It makes a cipher of its own as soon as it has read the trailer, so that
 * is when it gets this one, and a trailer that asks for none.
 */
function decryptWith(key: StandardDecryptor, reader: InnerReader, parts: EncryptedParts): void {
  const createCipherTransform = (num: number, gen: number) => ({
    decryptString: (text: string) => text,
    createStream(stream: InnerStream & { readonly dict: InnerDict }) {
      const { dict, start = 0, end = 0 } = stream;
      parts.spans.set(dict, { start, end });
      const type = dict.get("Type") as { readonly name?: string } | undefined;
      if (type?.name !== "ObjStm") return stream; // nobody looks at its data
      const Stream = stream.constructor as new (
        data: Uint8Array,
        start: number,
        end: number,
        dict: InnerDict,
      ) => object;
      const data = key.decryptStream(num, gen, stream.getBytes());
      return new Stream(data, 0, data.length, dict);
    },
  });
  let trailer: InnerDict | undefined;
  Object.defineProperty(reader, "trailer", {
    get: () => trailer,
    set(dict: InnerDict) {
      trailer = dict;
      if (!dict.has("Encrypt")) return;
      parts.encryption = dict.getRaw("Encrypt");
      dict.set("Encrypt", null);
      reader.encrypt = { createCipherTransform };
    },
  });
}

/** The page's side of the channel to the parser. */
class PageSide extends EventTarget {
  readonly #parser: Parser;
  #answer: (message: WorkerMessage) => void = () => {};

  constructor(parser: Parser) {
    super();
    this.#parser = parser;
  }

  /** The parser sends its messages here. */
  postMessage(message: WorkerMessage): void {
    if (message.callback === REPLY.data && message.callbackId === OPENING) this.#tell({ action: "Ready", data: null });
    else this.#answer(message);
  }

  /** Gives the number of pages. */
  open(data: Uint8Array): Promise<number> {
    const opened = new Promise<number>((resolve, reject) => {
      this.#answer = ({ action, callback, data: told }) => {
        if (action === "GetDoc") resolve((told as OpenedFile).pdfInfo.numPages);
        else if (callback || action === "DocException" || action === "PasswordRequest")
          reject(new Error("The renderer can't read the file"));
      };
    });
    this.#parser.initializeFromPort(this);
    const sides = { sourceName: "main", targetName: "worker" };
    this.#tell({ ...sides, action: "configure", data: { verbosity: 0 } });
    const file = { docId: "reading", apiVersion: version, data, enableXfa: false, evaluatorOptions: {} };
    this.#tell({ ...sides, action: "GetDocRequest", callbackId: OPENING, data: file });
    return opened;
  }

  /** Undefined for a sheet that can't be found. One is asked for at a time. */
  pageAt(pageIndex: number): Promise<InnerRef | undefined> {
    const answer = new Promise<InnerRef | undefined>((resolve) => {
      this.#answer = ({ callbackId, data }) => {
        if (callbackId === FINDING) resolve((data as { readonly ref?: InnerRef } | undefined)?.ref);
      };
    });
    this.#tell({ action: "GetPage", callbackId: FINDING, data: { pageIndex } });
    return answer;
  }

  #tell(message: WorkerMessage): void {
    const data = { sourceName: "reading", targetName: "reading_worker", ...message };
    this.dispatchEvent(Object.assign(new Event("message"), { data }));
  }
}

interface OpenedFile {
  readonly pdfInfo: { readonly numPages: number };
}

/** The numbers of the two questions. */
const OPENING = 1;
const FINDING = 2;

/** The renderer's references by ours: it fetches nothing for others. */
const innerRefs = new WeakMap<PdfRef, InnerRef>();

function refOf(inner: InnerRef): PdfRef {
  const ref: PdfRef = { kind: "ref", num: inner.num, gen: inner.gen };
  innerRefs.set(ref, inner);
  return ref;
}

class RendererObjects implements DrawnObjects {
  constructor(
    private readonly reader: InnerReader,
    private readonly page: PageSide,
    readonly pageCount: number,
    private readonly encrypted: EncryptedParts,
  ) {}

  get encryption(): PdfValue | undefined {
    return this.#value(this.encrypted.encryption ?? this.reader.trailer.getRaw("Encrypt"));
  }

  get namedPage(): number {
    return this.reader.pdfManager?.pdfDocument?.linearization?.pageFirst ?? 0;
  }

  async pageAt(index: number): Promise<PdfValue | undefined> {
    const ref = await this.page.pageAt(index);
    return ref && refOf(ref);
  }

  get root(): PdfValue | undefined {
    return this.#value(this.reader.trailer.getRaw("Root"));
  }

  get(ref: PdfRef): PdfValue | undefined {
    const inner = innerRefs.get(ref);
    if (!inner) throw new TypeError("Not a reference that the renderer gave");
    try {
      return this.#value(this.reader.fetch(inner), ref);
    } catch {
      return undefined; // it draws nothing there
    }
  }

  #value(value: unknown, holder?: PdfRef): PdfValue | undefined {
    if (value === null || typeof value === "number" || typeof value === "boolean") return value;
    if (typeof value === "string") return { kind: "string", bytes: latin1Bytes(value) };
    if (Array.isArray(value)) return value.map((item) => this.#value(item) ?? null);
    if (typeof value !== "object") return undefined;
    if ("name" in value) return nameOf(value.name as string);
    if ("num" in value) return refOf(value as InnerRef);
    if ("getRawEntries" in value) return { kind: "dict", entries: this.#entries(value as InnerDict) };
    const { dict } = value as InnerStream;
    if (!dict || !holder) return undefined;
    const span = this.encrypted.spans.get(dict) ?? this.#span(value as InnerStream);
    return { kind: "dict", entries: this.#entries(dict), stream: { ...span, ...holder } };
  }

  #entries(dict: InnerDict): Map<string, PdfValue> {
    const entries = new Map<string, PdfValue>();
    for (const [key, value] of dict.getRawEntries()) entries.set(nameOf(key).name, this.#value(value) ?? null);
    return entries;
  }

  /** A stream that the renderer can't unpack draws as little as an empty one. */
  #span(stream: InnerStream): Span {
    let stored = stream;
    while (stored.stream) stored = stored.stream;
    const { bytes, start = 0, end = 0 } = stored;
    if (!bytes?.length || start === end) return { start: 0, end: 0 };
    // A stream inside an object stream has no place of its own, and is never like another one.
    return bytes.buffer === this.reader.stream.bytes?.buffer ? { start, end } : { start: Number.NaN, end: Number.NaN };
  }
}

function nameOf(text: string): PdfName {
  if (!/[^\0-\x7f]/.test(text)) return { kind: "name", name: text };
  const raw = latin1Bytes(text);
  return { kind: "name", name: utf8OrLatin1(raw), raw };
}
