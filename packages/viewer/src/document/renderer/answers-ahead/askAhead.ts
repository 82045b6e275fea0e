import type { WorkerMessageHandler } from "pdfjs-dist/build/pdf.worker.min.mjs";
import { version } from "pdfjs-dist/package.json";
import { OPERATION } from "../operations";
import {
  type AnswersAhead,
  PICTURE_INTENT,
  questionKey,
  REPLY,
  type SheetAnswers,
  STREAM,
  type WorkerMessage,
} from "./answers";
import { pathTexts } from "./pathTexts";

/** Names the document to the renderer, and begins the names of its fonts. The page's own documents have numbers. */
const DOCUMENT = "ahead";
/** As many as the page reads before a drawing counts as open. */
const FIRST_PAGES = 4;
/** Of a thousand operations. A longer list is drawn by the page's drawing worker. */
const MOST_PIECES = 20;

/** Of the messages that the worker sends unasked, those that the page can do without. */
const NEEDLESS = new Set<unknown>(["ready", "DataLoaded", STREAM.started]);

/** As the page itself opens files. It decodes pictures, and fetches what a file names and doesn't hold. */
const EVALUATOR_OPTIONS = {
  maxImageSize: -1,
  canvasMaxAreaInBytes: -1,
  disableFontFace: false,
  useSystemFonts: true,
  fontExtraProperties: false,
  ignoreErrors: false,
  isOffscreenCanvasSupported: false,
  isImageDecoderSupported: false,
  useWasm: false,
  useWorkerFetch: false,
};

/**
 * Asks the renderer's parsing side all that the page asks before it shows a drawing's first sheet. Fails for a sheet that
 * needs more than its fonts, or takes long to draw.
 */
export async function askAhead(bytes: Uint8Array, parser: typeof WorkerMessageHandler): Promise<AnswersAhead> {
  const page = new PageSide();
  parser.initializeFromPort(page);
  const opened = await page.open(bytes);
  const { pdfInfo } = opened.data as { readonly pdfInfo: { readonly numPages: number } };
  const questions = [
    ...Array.from({ length: Math.min(pdfInfo.numPages, FIRST_PAGES) }, (_, pageIndex) => ["GetPage", { pageIndex }]),
    ["GetPageLabels", null],
    ["GetOptionalContentConfig", null],
  ] as [string, unknown][];
  const replies = questions.map(async ([action, data]) => [questionKey(action, data), await page.ask(action, data)]);
  return { opened, replies: Object.fromEntries(await Promise.all(replies)), ...(await page.askForList()) };
}

/** The page's side of the channel to the parsing worker. */
class PageSide extends EventTarget {
  readonly #fonts: WorkerMessage[] = [];
  readonly #list: WorkerMessage[] = [];
  readonly #paths: Record<number, Uint8Array> = {};
  #length = 0;
  /** The names of what has to be there before the list can be drawn. */
  readonly #needed: unknown[] = [];
  /** What waits for the reply with this number, or for the end of the list. */
  readonly #waiting = new Map<number | "list", (reply: unknown) => void>();
  #tellOpened: (message: WorkerMessage) => void = () => {};
  #fail: (error: Error) => void = () => {};
  readonly #failure = new Promise<never>((_, reject) => {
    this.#fail = reject;
  });
  #questions = 0;

  /** The parsing side sends its messages here. */
  postMessage(message: WorkerMessage): void {
    const { action, callback, callbackId = 0, data, stream } = message;
    if (callback === REPLY.data) this.#waiting.get(callbackId)?.(data);
    else if (action === "GetDoc") this.#tellOpened(message);
    else if (action === "commonobj" && !callbackId && (data as unknown[])[1] === "Font") this.#fonts.push(message);
    else if (action === "StartRenderPage") this.#list.push(message);
    else if (stream === STREAM.piece) this.#addPiece(message as ListPiece);
    else if (stream === STREAM.end) this.#waiting.get("list")?.(null);
    else if (!NEEDLESS.has(action ?? stream)) this.#fail(new Error(`only the page can answer ${action ?? "an error"}`));
  }

  async open(bytes: Uint8Array): Promise<WorkerMessage> {
    const opened = new Promise<WorkerMessage>((resolve) => {
      this.#tellOpened = resolve;
    });
    const worker = { sourceName: "main", targetName: "worker" };
    this.#tell({ ...worker, action: "configure", data: { verbosity: 0 } }); // the page tells what is wrong with a file
    const file = { docId: DOCUMENT, apiVersion: version, data: bytes, enableXfa: false };
    await this.ask("GetDocRequest", { ...file, evaluatorOptions: EVALUATOR_OPTIONS }, worker);
    this.#tell({ action: "Ready", data: null });
    return this.#unlessFailed(opened);
  }

  ask(action: string, data: unknown, sides?: Pick<WorkerMessage, "sourceName" | "targetName">): Promise<unknown> {
    const callbackId = ++this.#questions;
    const reply = new Promise<unknown>((resolve) => this.#waiting.set(callbackId, resolve));
    this.#tell({ ...sides, action, data, callbackId });
    return this.#unlessFailed(reply);
  }

  async askForList(): Promise<SheetAnswers> {
    const isWhole = new Promise<unknown>((resolve) => this.#waiting.set("list", resolve));
    const page = { pageId: 0, pageIndex: 0, pageProxyId: 0, cacheKey: "" };
    const data = { ...page, intent: PICTURE_INTENT, annotationStorage: null, modifiedIds: new Set() };
    this.#tell({ action: "GetOperatorList", data, streamId: 1, desiredSize: Number.POSITIVE_INFINITY });
    await this.#unlessFailed(isWhole);
    // Pictures may come after the list.
    const fonts = new Set(this.#fonts.map((font) => (font.data as unknown[])[0]));
    if (this.#needed.some((name) => !fonts.has(name))) throw new Error("the sheet has pictures");
    return { fonts: this.#fonts, list: this.#list, paths: this.#paths };
  }

  /** The renderer empties the arrays once they are sent. */
  #addPiece(message: ListPiece): void {
    const { fnArray, argsArray } = message.chunk;
    const piece: ListPiece = {
      ...message,
      chunk: { ...message.chunk, fnArray: [...fnArray], argsArray: [...argsArray] },
    };
    this.#list.push(piece);
    Object.assign(this.#paths, pathTexts(fnArray, argsArray, this.#length));
    this.#length += fnArray.length;
    this.#needed.push(...fnArray.flatMap((code, index) => (code === OPERATION.dependency ? argsArray[index] : [])));
    if (this.#list.length > MOST_PIECES) this.#fail(new Error("the sheet takes long to draw"));
  }

  #tell(message: WorkerMessage): void {
    const data = { sourceName: DOCUMENT, targetName: `${DOCUMENT}_worker`, ...message };
    // For a `MessageEvent` Node would first load its whole web client.
    this.dispatchEvent(Object.assign(new Event("message"), { data }));
  }

  #unlessFailed<Result>(step: Promise<Result>): Promise<Result> {
    return Promise.race([step, this.#failure]);
  }
}

interface ListPiece extends WorkerMessage {
  readonly chunk: { readonly fnArray: readonly number[]; readonly argsArray: readonly unknown[] };
}
