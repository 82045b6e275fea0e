import type { Worker as EngineWorker, PSM } from "tesseract.js";
import type { RecognisedBlock } from "../recognisedText";
import type { OcrMode } from "./pageKind";

const POINTS_PER_INCH = 72;
/** The engine takes lower resolutions for a mistake. */
const LEAST_RESOLUTION = 70;

/** How the engine looks for text in a picture; as it takes them. */
export interface OcrEngineParams {
  readonly tessedit_pageseg_mode: PSM;
  readonly user_defined_dpi: string;
}

/** On a drawing: as much text as there is, in any order. On a page of text: columns and paragraphs. */
const SEGMENTATION = { drawing: "11", document: "3", word: "8" } as const;

/** For a picture with so many pixels for a point of paper. */
export function ocrEngineParams(scale: number, mode: OcrMode | "word" = "document"): OcrEngineParams {
  return {
    tessedit_pageseg_mode: SEGMENTATION[mode] as PSM,
    user_defined_dpi: String(Math.max(LEAST_RESOLUTION, Math.round(scale * POINTS_PER_INCH))),
  };
}

/** The engine with its data comes from the application itself. */
function ocrFolderUrl(): string {
  return new URL("ocr/", document.baseURI).href;
}

/** Reads text in pictures, one at a time, in a worker of its own. Whoever starts one ends it. */
export class OcrEngine {
  readonly #ended: Promise<never>;
  #end: (reason: Error) => void = () => {};
  #isEnded = false;

  constructor(
    private readonly worker: EngineWorker,
    signal?: AbortSignal,
  ) {
    this.#ended = new Promise((_, reject) => {
      this.#end = reject;
    });
    this.#ended.catch(() => {}); // it may end with nobody waiting
    signal?.addEventListener("abort", () => void this.end());
  }

  /** Fails when the engine ends meanwhile. */
  async recognise(picture: OffscreenCanvas, params: OcrEngineParams): Promise<readonly RecognisedBlock[]> {
    const read = async () => {
      const file = await picture.convertToBlob({ type: "image/png" });
      if (this.#isEnded) return []; // nobody waits any more, and the worker fails where nobody hears it
      await this.worker.setParameters({ ...params });
      if (this.#isEnded) return [];
      const { data } = await this.worker.recognize(file, {}, { text: false, blocks: true });
      return data.blocks ?? [];
    };
    try {
      return await Promise.race([read(), this.#ended]);
    } catch (error) {
      throw asError(error); // the engine's own failures are plain texts
    }
  }

  async end(): Promise<void> {
    this.#isEnded = true;
    this.#end(new Error("the OCR engine was stopped"));
    await this.worker.terminate().catch(() => {}); // it is of no more use in any case
  }
}

/** `signal` ends it; `onProgress` hears how much of a picture is read, from 0 to 1. */
export async function startOcrEngine(
  language: string,
  { signal, onProgress }: { signal?: AbortSignal; onProgress?: (share: number) => void } = {},
): Promise<OcrEngine> {
  const { createWorker, OEM } = await import("tesseract.js");
  const folder = ocrFolderUrl();
  return new Promise((resolve, reject) => {
    const fail = (reason: unknown) =>
      reject(new Error(`the OCR engine could not be loaded (${asError(reason).message})`));
    createWorker(language, OEM.LSTM_ONLY, {
      workerPath: `${folder}worker.min.js`,
      corePath: `${folder}core`,
      langPath: `${folder}lang`,
      workerBlobURL: false,
      cacheMethod: "none",
      gzip: true,
      logger: ({ status, progress }) => {
        if (status === "recognizing text") onProgress?.(progress);
      },
      errorHandler: fail, // some failures of a start are told nowhere else
    }).then((worker) => resolve(new OcrEngine(worker, signal)), fail);
  });
}

function asError(reason: unknown): Error {
  if (reason instanceof Error) return reason;
  return new Error(String(reason ?? "no reason was given").replace(/^\w*Error: /, ""));
}
