// Runs in a process beside the host, which sends it the drawing that the page is about to open.
import "./builtins";
import { WorkerMessageHandler } from "pdfjs-dist/build/pdf.worker.min.mjs";
import { limitParsing } from "../parsingLimits";
import { askAhead } from "./askAhead";
import { packAnswers } from "./packing";

// Nothing but scripts may touch the file here, where no browser guards the computer from it. The renderer can do without.
Object.assign(globalThis, { DecompressionStream: undefined, WebAssembly: undefined });
limitParsing(() => process.exit());

process.once("message", (message) => {
  const bytes = (message as Uint8Array).slice(); // the renderer takes the memory behind them for the file
  askAhead(bytes, WorkerMessageHandler)
    .then((answers) => process.send!(packAnswers(answers), () => process.exit()))
    .catch(() => process.exit()); // the page asks its own worker
});
