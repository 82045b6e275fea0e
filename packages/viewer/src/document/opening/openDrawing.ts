import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { deviceMemoryBudget, LAZY_OPEN_MIN_BYTES } from "../../rendering/memoryBudget";
import { DEFAULT_RECYCLE_PLAN } from "../../rendering/recycling/rendererRecycler";
import { AbortError } from "../abortError";
import { answerAhead } from "../renderer/answers-ahead/answerAhead";
import { unpackAnswers } from "../renderer/answers-ahead/packing";
import { watchContentSize } from "../renderer/contentSize";
import { parsingWorkerOf, rendererWorkerOf } from "../renderer/innerState";
import { handOverInSlices } from "../renderer/listHandover";
import { loadRenderer } from "../renderer/loadRenderer";
import type { LoadingTask, MainWorker, RendererLibrary, RendererOptions } from "../renderer/rendererLibrary";
import { dataFolders } from "./dataFolders";
import type {
  CreateDocument,
  DeriveDocument,
  DrawingSource,
  OpenDrawingOptions,
  OpenedDocument,
} from "./openingOptions";
import { promptForPassword } from "./passwordPrompt";
import { type RendererSource, rendererSource } from "./rendererSource";
import { takeSpareWorker } from "./spareWorker";
import { withWorkerScript, workerMaker } from "./workerScript";

/**
 * Gives the function that opens drawings as the documents that `create` makes. It fails with `AbortError`, with
 * `PasswordCancelledError` or with the renderer's error, and leaves nothing running then.
 */
export function documentOpener<Opened extends OpenedDocument>(create: CreateDocument<Opened>) {
  return async (source: DrawingSource, options: OpenDrawingOptions = {}): Promise<Opened> => {
    const opening = new Opening(create, options);
    try {
      return await opening.open(source);
    } catch (error) {
      opening.giveUp();
      throw options.signal?.aborted ? new AbortError() : error;
    } finally {
      opening.forgetSignal();
    }
  };
}

/** What one opening has started so far, so that it can be taken back. */
class Opening<Opened extends OpenedDocument> {
  readonly #create: CreateDocument<Opened>;
  readonly #options: OpenDrawingOptions;
  readonly #aborted: Promise<never>;
  #onAbort = () => {};
  #spareWorker: MainWorker | null = null;
  #source: RendererSource | null = null;
  #task: LoadingTask | null = null;
  #creating: Promise<Opened> | null = null;

  constructor(create: CreateDocument<Opened>, options: OpenDrawingOptions) {
    this.#create = create;
    this.#options = options;
    this.#aborted = new Promise((_, reject) => {
      this.#onAbort = () => reject(new AbortError());
    });
    this.#aborted.catch(() => {}); // an abort may find nobody waiting
    options.signal?.addEventListener("abort", this.#onAbort);
    if (options.signal?.aborted) this.#onAbort();
  }

  async open(drawing: DrawingSource): Promise<Opened> {
    const options = this.#options;
    options.signal?.throwIfAborted();
    const library = options.lib ?? (await this.#unlessAborted(loadRenderer()));
    if (options.spareWorker) this.#spareWorker = takeSpareWorker();
    const shared = sharedOptions(options, this.#spareWorker);
    const source = await this.#unlessAborted(rendererSource(library, drawing, options));
    this.#source = source;
    const { port } = this.#spareWorker ?? {};
    if (port && source.bytes && options.firstAnswers) answerAhead(port, unpackAnswers(options.firstAnswers));

    const task = withWorkerScript(library, options.rendererSrc, () =>
      library.getDocument({ ...shared, ...source.options, password: options.password }),
    );
    this.#task = task;
    const prompt = promptForPassword(task, options);
    const webLength = watchLength(task);
    const [document, objects] = await this.#unlessAborted(
      Promise.all([Promise.race([task.promise, prompt.cancelled]), source.bytes && readObjects(source.bytes, options)]),
    );
    const drawingWorker = rendererWorkerOf(document);
    if (drawingWorker) handOverInSlices(drawingWorker);
    if (options.onContentTooLarge) watchContentSize(document, options.onContentTooLarge);

    this.#creating = this.#create(document, {
      ...source.documentOptions(webLength()),
      objects: prompt.password === options.password ? objects : undefined,
      password: prompt.password,
      derive: deriver(library, task, { ...shared, password: prompt.password }),
      cMapUrl: options.cMapUrl,
      reportScripts: options.reportScripts,
      glyphAdvances: options.glyphAdvances,
      maxReadBytes: options.maxReadBytes,
    });
    prompt.password = undefined;
    const opened = await this.#unlessAborted(this.#creating);
    if (this.#spareWorker) opened.adoptWorker(this.#spareWorker);
    if (options.rendererSrc && recyclesWorkers(source.size(webLength()))) {
      // biome-ignore lint/correctness/useHookAtTopLevel: a method of the document, no hook
      opened.useRendererRecycling(workerMaker(library, options.rendererSrc), DEFAULT_RECYCLE_PLAN);
    }
    showToProbe(opened);
    return opened;
  }

  /** Ends all that was started. The caller needn't wait for it, since a worker may be busy for long. */
  async giveUp(): Promise<void> {
    const ignore = () => {}; // the opening has failed already, with an error of its own
    this.#source?.abort();
    this.#creating?.then((document) => document.destroy()).catch(ignore);
    await this.#task?.destroy().catch(ignore);
    this.#spareWorker?.destroy();
  }

  forgetSignal(): void {
    this.#options.signal?.removeEventListener("abort", this.#onAbort);
  }

  #unlessAborted<Result>(step: Promise<Result>): Promise<Result> {
    return Promise.race([step, this.#aborted]);
  }
}

/** While the parsing worker reads the file, too. */
async function readObjects(bytes: Uint8Array, { password }: OpenDrawingOptions): Promise<PdfObjects> {
  await yieldToLoop(); // until then the worker hasn't been told
  return PdfObjects.open(bytes, { password });
}

function sharedOptions(options: OpenDrawingOptions, worker: MainWorker | null): RendererOptions {
  const shared: RendererOptions = {
    ...dataFolders(options.cMapUrl),
    enableXfa: false,
    fontExtraProperties: true,
    canvasMaxAreaInBytes: deviceMemoryBudget().imageMaxAreaBytes,
  };
  if (options.standardFontDataUrl) shared.standardFontDataUrl = options.standardFontDataUrl;
  if (isWebKitOnly(userAgent())) shared.isImageDecoderSupported = false;
  if (worker) shared.worker = worker;
  return shared;
}

/** Further documents share the worker that parses the first, since another one takes long to start. */
function deriver(library: RendererLibrary, task: LoadingTask, options: RendererOptions): DeriveDocument {
  const { worker = parsingWorkerOf(task) } = options;
  return (bytes) =>
    library.getDocument({ ...options, worker, data: bytes.slice(), disableWorkerRendering: true }).promise;
}

/** The length of a web file as the renderer reports it while it reads. */
function watchLength(task: LoadingTask): () => number | undefined {
  let length: number | undefined;
  task.onProgress = ({ total }) => {
    if (total && Number.isFinite(total) && total > 0) length = total;
  };
  return () => length;
}

function recyclesWorkers(fileSize: number | undefined): boolean {
  return (fileSize ?? 0) >= LAZY_OPEN_MIN_BYTES && /Chrome\/\d/.test(userAgent());
}

/** Safari and its kin, whose image decoder can't be relied on. */
function isWebKitOnly(agent: string): boolean {
  return agent.includes("AppleWebKit") && !/(Chrome|Chromium|Edg|OPR)\//.test(agent);
}

function userAgent(): string {
  return globalThis.navigator?.userAgent ?? "";
}

/** Gives memory figures to whoever looks into the page. */
function showToProbe(document: OpenedDocument): void {
  const { __peakProbe: probe } = globalThis as { __peakProbe?: { lists?: unknown; transfer?: unknown } };
  if (!probe) return;
  probe.lists = () => document.drawingListPages();
  probe.transfer = () => document.listTransferStats();
}
