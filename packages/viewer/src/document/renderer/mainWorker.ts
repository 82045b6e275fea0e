// The script of the parsing worker. The renderer's own script bounds its pictures by `canvasMaxAreaInBytes` alone and
// raises an error for messages that it doesn't know, so the memory hints end here, before it hears of them.
import rendererScript from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { packListsOnDemand } from "./listPacking";
import { isMemoryHint } from "./memoryHints";

addEventListener("message", (event) => {
  if (isMemoryHint(event.data)) event.stopImmediatePropagation();
});

packListsOnDemand(globalThis);

await import(/* @vite-ignore */ rendererScript);
