// Runs in a thread of the host, which gives it the drawing that the page is about to open.
import "./builtins";
import { parentPort, workerData } from "node:worker_threads";
import { WorkerMessageHandler } from "pdfjs-dist/build/pdf.worker.min.mjs";
import { limitParsing } from "../parsingLimits";
import { askAhead } from "./askAhead";
import { packAnswers } from "./packing";

// Nothing but scripts may touch the file here, where no browser guards the computer from it. The renderer can do without.
Object.assign(globalThis, { DecompressionStream: undefined, WebAssembly: undefined });
limitParsing(() => process.exit());

askAhead(workerData, WorkerMessageHandler)
  .then((answers) => {
    const packed = packAnswers(answers);
    parentPort!.postMessage(packed, [packed.buffer]);
  })
  .catch(() => process.exit()); // the page asks its own worker
